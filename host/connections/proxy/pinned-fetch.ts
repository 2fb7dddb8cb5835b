import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import type { IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { isIP } from 'node:net'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { abortError } from '../../core/coded-error.ts'
import { isPublicIp } from '../../core/net/addresses.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { PRODUCT_VERSION } from '../../core/product.ts'

export const CONNECTION_REQUEST_TIMEOUT_MS = 15_000

export type ResolveHostname = (hostname: string) => Promise<LookupAddress[]>

export interface PinnedInit {
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array
  signal?: AbortSignal
}

export interface PinnedOptions {
  maxBytes: number
  resolveHostname?: ResolveHostname
  /** The longest silence of the connection. */
  timeoutMs?: number
}

export interface PinnedResponse {
  status: number
  headers: Record<string, string>
  body: Buffer | null
}

const BODILESS_STATUSES = [204, 205, 304]

const resolveWithSystem: ResolveHostname = (hostname) => lookup(hostname, { all: true, order: 'verbatim' })
const cancelled = () => abortError('Connection request cancelled')
const unsupportedStatus = (status: number) =>
  new Error(`Connection target answered with unsupported HTTP status ${status}`)

/**
 * An HTTPS request to a host that an app has chosen. The name is resolved once and the request goes to the address
 * that was checked, so a name can't answer with a public address first and a private one next. No redirect is followed.
 */
export async function pinnedFetch(
  url: URL,
  init: PinnedInit,
  options: PinnedOptions,
): Promise<PinnedResponse> {
  const { signal } = init
  try {
    signal?.throwIfAborted()
    const address = await assertPublicResolution(url, options.resolveHostname ?? resolveWithSystem, signal)
    signal?.throwIfAborted()
    return await pinnedHttpsRequest(url, init, address, options)
  } catch (error) {
    throw signal?.aborted ? cancelled() : error
  }
}

async function assertPublicResolution(
  url: URL,
  resolveHostname: ResolveHostname,
  signal?: AbortSignal,
): Promise<LookupAddress> {
  const host = url.hostname.replace(/^\[|\]$/g, '')
  const family = isIP(host)
  const addresses = family ? [{ address: host, family }] : await untilAborted(resolveHostname(host), signal)
  const [first] = addresses
  if (!first || !addresses.every(({ address }) => isPublicIp(address))) {
    throw new Error('Connection target resolved to a private or restricted address')
  }
  return first
}

function pinnedHttpsRequest(
  url: URL,
  { method, headers, body, signal }: PinnedInit,
  address: LookupAddress,
  { maxBytes, timeoutMs = CONNECTION_REQUEST_TIMEOUT_MS }: PinnedOptions,
): Promise<PinnedResponse> {
  const { promise, resolve, reject } = Promise.withResolvers<PinnedResponse>()
  const request = httpsRequest(url, {
    method,
    headers: {
      // Node sends none by itself, and many services refuse such a request.
      'user-agent': `Quorlin/${PRODUCT_VERSION}`,
      ...headers,
      // Node sends the body of a DELETE without a length, and the server would read it as a second request.
      ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
    },
    signal,
    timeout: timeoutMs,
    // The global pool would reuse a socket by name, whatever address it leads to.
    agent: false,
    lookup: (_hostname, { all }, answer) =>
      process.nextTick(() => (all ? answer(null, [address]) : answer(null, address.address, address.family))),
  })
  request.on('error', reject)
  request.on('timeout', () => request.destroy(new Error('Connection request timed out')))
  request.on('upgrade', ({ statusCode = 101 }, socket) => {
    socket.destroy()
    reject(unsupportedStatus(statusCode))
  })
  request.on('response', (response) => readResponse(response, maxBytes).then(resolve, reject))
  request.end(body)
  return promise
}

async function readResponse(response: IncomingMessage, maxBytes: number): Promise<PinnedResponse> {
  const body = await readBoundedBody(response, maxBytes, () => new Error('Connection response is oversized'))
  const status = response.statusCode ?? 500
  if (status < 200 || status > 599) throw unsupportedStatus(status)
  const headers = Object.entries(response.headers).flatMap(([name, value]) =>
    value === undefined ? [] : [[name, [value].flat().join(',')]],
  )
  return {
    status,
    headers: Object.fromEntries(headers),
    body: BODILESS_STATUSES.includes(status) ? null : body,
  }
}
