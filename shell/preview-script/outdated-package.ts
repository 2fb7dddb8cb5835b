const navigation = () =>
  performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined
const resources = () => performance.getEntriesByType('resource') as PerformanceResourceTiming[]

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
