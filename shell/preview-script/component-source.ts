import { placeInApp, placeInSource } from './source-place.ts'

/** As much of React's own record of an element as this reads. Its development build keeps where it was written. */
interface Fiber {
  type: unknown
  return: Fiber | null
  _debugStack?: { stack?: string }
}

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

/** Where in the app's source the element was written, as far as a React development build tells. */
export async function componentSource(element: Element) {
  const fiber = fiberOf(element)
  if (!fiber) return null
  const served = placeInApp(fiber._debugStack?.stack)
  const place = served && (await placeInSource(served))
  return {
    file: place ? new URL(place.source).pathname.slice(1) : undefined,
    line: place?.line,
    column: place?.column,
    componentStack: componentNames(fiber),
  }
}
