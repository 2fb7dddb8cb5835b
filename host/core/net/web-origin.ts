/** The origin of a web address, where a socket counts as the page that opened it; null for any other scheme. */
export function webOrigin(url: URL): string | null {
  const secure = url.protocol === 'https:' || url.protocol === 'wss:'
  if (!secure && url.protocol !== 'http:' && url.protocol !== 'ws:') return null
  return `${secure ? 'https' : 'http'}://${url.hostname}:${url.port || (secure ? 443 : 80)}`
}
