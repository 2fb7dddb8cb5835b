import { userError } from '../coded-error.ts'
import { isLoopbackAddress } from './addresses.ts'

export interface ServiceOriginOptions {
  /** Also accept HTTP to a loopback IP address. */
  loopback?: boolean
  label?: string
}

const invalid = (sentence: string) => userError('INVALID_SERVICE_ORIGIN', sentence)

/** The URL of a configured service, which must be a bare origin. Whoever has set it is told what is wrong. */
export function parseServiceOrigin(
  value: string,
  { loopback = false, label = 'URL' }: ServiceOriginOptions = {},
): URL {
  const url = URL.parse(value)
  if (!url) throw invalid(`${label} is not a valid URL`)
  if (url.username || url.password || url.pathname !== '/' || url.search || url.hash) {
    throw invalid(`${label} must be an origin`)
  }
  const trusted =
    url.protocol === 'https:' || (loopback && url.protocol === 'http:' && isLoopbackAddress(url.hostname))
  if (!trusted) {
    throw invalid(`${label} must use HTTPS${loopback ? ' or HTTP to a loopback IP address' : ''}`)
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
