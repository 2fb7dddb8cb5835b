/** As much of React's own record of an element as this reads. Its development build keeps where it was written. */
interface Fiber {
  type: unknown
  return: Fiber | null
  _debugStack?: { stack?: string }
}

interface Place {
  url: string
  line: number
  column: number
}

const ANSWER_WITHIN_MS = 400

function fiberOf(element: Element): Fiber | null {
  const key = Object.keys(element).find((name) => name.startsWith('__reactFiber$'))
  return key ? (element as unknown as Record<string, Fiber>)[key]! : null
}

function componentNames(fiber: Fiber): string[] {
  const names: string[] = []
  for (let each: Fiber | null = fiber; each; each = each.return) {
    const type = each.type as
      | { displayName?: string; name?: string; render?: { name?: string } }
      | string
      | null
    const name =
      typeof type === 'string' || !type ? undefined : (type.displayName ?? type.name ?? type.render?.name)
    if (name) names.push(name)
  }
  return names.slice(0, 12)
}

/** The app's own code comes after React's, which is served from `node_modules`. */
function writtenAt(fiber: Fiber): Place | null {
  for (const [, url, line, column] of (fiber._debugStack?.stack ?? '').matchAll(
    /(https?:\/\/[^\s()]+?):(\d+):(\d+)/g,
  ))
    if (!url!.includes('/node_modules/') && new URL(url!).origin === location.origin)
      return { url: url!, line: Number(line), column: Number(column) }
  return null
}

const DIGITS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'

function decodeSegment(segment: string): number[] {
  const numbers: number[] = []
  let value = 0
  let shift = 0
  for (const digit of segment) {
    const bits = DIGITS.indexOf(digit)
    value += (bits & 31) << shift
    shift += 5
    if (bits & 32) continue
    numbers.push(value & 1 ? -(value >> 1) : value >> 1)
    value = shift = 0
  }
  return numbers
}

/** Follows a source map from a line and column of the served module to those of the file that a person wrote. */
export function originalPlace(
  mappings: string,
  line: number,
  column: number,
): { line: number; column: number } | null {
  let found: { line: number; column: number } | null = null
  let sourceLine = 0
  let sourceColumn = 0
  for (const [index, group] of mappings.split(';').slice(0, line).entries()) {
    let servedColumn = 0
    for (const segment of group.split(',')) {
      const [step = 0, , lineStep, columnStep] = decodeSegment(segment)
      servedColumn += step
      if (lineStep === undefined || columnStep === undefined) continue
      sourceLine += lineStep
      sourceColumn += columnStep
      if (index === line - 1 && servedColumn < column)
        found = { line: sourceLine + 1, column: sourceColumn + 1 }
    }
  }
  return found
}

async function sourcePlace({ url, line, column }: Place) {
  const answer = await fetch(url, { signal: AbortSignal.timeout(ANSWER_WITHIN_MS) })
  const map = /\/\/# sourceMappingURL=data:application\/json;(?:charset=[^;]+;)?base64,(\S+)\s*$/.exec(
    await answer.text(),
  )
  return map && originalPlace(JSON.parse(atob(map[1]!)).mappings, line, column)
}

/** Where in the app's source the element was written, as far as a React development build tells. */
export async function componentSource(element: Element) {
  const fiber = fiberOf(element)
  if (!fiber) return null
  const place = writtenAt(fiber)
  const exact = place && (await sourcePlace(place).catch(() => null))
  return {
    file: place ? new URL(place.url).pathname.slice(1) : undefined,
    ...exact,
    componentStack: componentNames(fiber),
  }
}
