const navigation = () =>
  performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined
const resources = () => performance.getEntriesByType('resource') as PerformanceResourceTiming[]

/**
 * Whether an error comes from packages of two bundlings, such as two copies of React. The development server has the
 * page load anew right after that, and what is really broken fails there again.
 */
export function mixesBundlings(stack = ''): boolean {
  const versions = stack.matchAll(/\/\.vite\/deps\/[^?\s]+\?v=(\w+)/g).map(([, version]) => version)
  return new Set(versions).size > 1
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
  addEventListener('error', heard, true)
}
