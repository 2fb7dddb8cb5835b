export interface Place {
  source: string
  line: number
  column: number
}

const ANSWER_WITHIN_MS = 400
/** As stacks name it, also once the app has changed its address. */
const PAGE = location.href.replace(/#.*/, '')

/** The first place in the app's own code that a stack names; its packages are served from `node_modules`. */
export function placeInApp(stack: string | undefined): Place | null {
  for (const [, source, line, column] of (stack ?? '').matchAll(/(https?:\/\/[^\s()]+?):(\d+):(\d+)/g))
    if (URL.parse(source!)?.origin === location.origin && !source!.includes('/node_modules/'))
      return { source: source!, line: Number(line), column: Number(column) }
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

function followMap(mappings: string, { line, column }: Place): { line: number; column: number } | null {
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

/** The place in the file that was written, where the served module says how it came from it. */
export async function placeInSource(place: Place): Promise<Place> {
  // A script in the page itself is served as it was written, and some servers count their visits.
  if (URL.parse(place.source)?.origin !== location.origin || place.source === PAGE) return place
  try {
    const answer = await fetch(place.source, {
      cache: 'force-cache',
      signal: AbortSignal.timeout(ANSWER_WITHIN_MS),
    })
    const map = /\/\/# sourceMappingURL=data:application\/json;(?:charset=[^;]+;)?base64,(\S+)\s*$/.exec(
      await answer.text(),
    )
    const written = map && followMap(JSON.parse(atob(map[1]!)).mappings, place)
    return written ? { source: place.source.replace(/\?.*/, ''), ...written } : place
  } catch {
    return place
  }
}
