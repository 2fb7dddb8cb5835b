import { listen } from './unfelt.ts'

const navigation = () =>
  performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined
const resources = () => performance.getEntriesByType('resource') as PerformanceResourceTiming[]

const PACKAGE = /\/\.vite\/deps\/([^?\s]+)\?v=(\w+)/g

/**
 * Whether an error comes from packages of two bundlings, such as two copies of React. The development server has the
 * page load anew right after that, and what is really broken fails there again. Different versions in the stack aren't
 * enough: the server gives each package one of its own until it starts again.
 */
export function mixesBundlings(stack = ''): boolean {
  if (new Set(stack.matchAll(PACKAGE).map(([, , version]) => version)).size < 2) return false
  const loaded = new Set(resources().flatMap(({ name }) => name.match(PACKAGE) ?? []))
  const files = new Set([...loaded].map((address) => address.split('?')[0]))
  return files.size < loaded.size
}

/**
 * The app's development server answers 504 for a package that it bundles anew while the page loads. It announces a
 * reload as well, but the page may not be listening yet, and would stay white.
 */
export function reloadWhenOutdated(): void {
  const heard = ({ target }: Event) => {
    if (!(target instanceof HTMLScriptElement) || navigation()?.type === 'reload') return
    if (resources().some(({ responseStatus }) => responseStatus === 504)) location.reload()
  }
  listen('error', heard, { capture: true })
}
