import type { IncomingHttpHeaders } from 'node:http'

const OWN_HOST = /^(127\.0\.0\.1|localhost|\[::1\])(:\d{1,5})?$/

/**
 * False for a request that another site's page may have sent. Such a page reaches this port under `0.0.0.0`,
 * `[::ffff:127.0.0.1]` or a name of its own, and browsers send no `Sec-Fetch-Site` to those.
 */
export function isOwnAddress({ host = '', origin }: IncomingHttpHeaders): boolean {
  const address = host.toLowerCase()
  return OWN_HOST.test(address) && (origin === undefined || origin === `http://${address}`)
}
