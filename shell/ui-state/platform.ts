/**
 * Looks at the user agent only where the platform is empty.
 */
export function isMacPlatform(): boolean {
  return /mac/i.test(navigator.platform || navigator.userAgent)
}
