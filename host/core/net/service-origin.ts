import { isLoopbackAddress } from './addresses.ts'

export interface ServiceOriginOptions {
  /** Also accept HTTP to a loopback IP address. */
  loopback?: boolean
  label?: string
}

/** The URL of a configured service, which must be a bare origin. */
export function parseServiceOrigin(
  value: string,
  { loopback = false, label = 'URL' }: ServiceOriginOptions = {},
): URL {
  const url = URL.parse(value)
  if (!url) throw new Error(`${label} is not a valid URL`)
  if (url.username || url.password || url.pathname !== '/' || url.search || url.hash) {
    throw new Error(`${label} must be an origin`)
  }
  const trusted =
    url.protocol === 'https:' || (loopback && url.protocol === 'http:' && isLoopbackAddress(url.hostname))
  if (!trusted) {
    throw new Error(`${label} must use HTTPS${loopback ? ' or HTTP to a loopback IP address' : ''}`)
  }
  return url
}

export function requireTrustedHttpsUrl(value: string, allowedHosts: readonly string[], label: string): URL {
  const url = URL.parse(value)
  if (url?.protocol !== 'https:' || url.username || url.password || !allowedHosts.includes(url.hostname)) {
    throw new Error(`${label} is not trusted`)
  }
  return url
}
