/*
 * Turns the untrusted request of an app into one that may be sent to a custom connection.
 * `parseProxiedRequest` checks shape and sizes and fills in defaults; `prepareProxiedRequest` then
 * needs that parsed result and the declaration to settle the URL, the headers and the body. The
 * credential is added later, by other code.
 */
import { z } from 'zod'
import type { CustomConnectionDeclaration } from '../../core/app-config/connection-declarations.ts'
import { plainObject } from '../../core/loose-values.ts'
import { parseOrThrow } from '../../core/schema-checks.ts'
import { connectionError } from '../connection-error.ts'

export const CONNECTION_BODY_LIMIT = 4 * 1024 * 1024

const METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE']
const HEADER_NAME = /^[A-Za-z0-9!#$%&'*+.^_`|~-]{1,100}$/
const MAX_HEADERS = 50
const MAX_TEXT_LENGTH = 8192

/**
 * Names are tested after lower-casing, so the pattern needs no case flag. These headers carry
 * credentials, steer the connection or frame the message, which is not for the app to decide.
 */
const PROXY_DROPPED_REQUEST_HEADERS =
  /^(?:authorization|proxy-.*|cookie|host|connection|content-length|transfer-encoding|te|trailer|upgrade|keep-alive|expect|accept-encoding)$/

/**
 * A line break could end the header and begin another one, so CR, LF and NUL are refused.
 */
const headerValue = z
  .string()
  .refine((value) => value.length <= MAX_TEXT_LENGTH && !/[\r\n\0]/.test(value), 'has an invalid value')

// Counted first: judging a frame full of headers one by one would hold the event loop for a second.
const requestHeaders = z
  .unknown()
  .refine((headers) => Object.keys(plainObject(headers)).length <= MAX_HEADERS, 'has too many headers')
  .pipe(
    z.record(z.string().regex(HEADER_NAME), headerValue, {
      error: ({ code }) => (code === 'invalid_key' ? 'is not a valid header name' : undefined),
    }),
  )

/**
 * Strict, so an unknown key is an error. The method is upper-cased before it is checked: `post`
 * passes as `POST`.
 */
const proxiedHttpRequest = z.strictObject({
  method: z
    .string()
    .toUpperCase()
    .refine((method) => METHODS.includes(method), 'is not a supported method')
    .default('GET'),
  url: z.string().max(MAX_TEXT_LENGTH).default('/'),
  headers: requestHeaders.default({}),
  body: z.string().optional(),
  bodyBase64: z
    .string()
    .regex(/^[A-Za-z0-9+/]*={0,2}$/, 'is not base64')
    .optional(),
})

export type ProxiedHttpRequest = z.output<typeof proxiedHttpRequest>

/** A request that may be sent, still without its credential. */
export interface PreparedRequest {
  method: string
  url: URL
  /**
   * Names are in lower case, which lets a later header replace an earlier one by plain key.
   */
  headers: Record<string, string>
  body?: Buffer
}

export function parseProxiedRequest(value: unknown): ProxiedHttpRequest {
  return parseOrThrow(proxiedHttpRequest, value, 'INVALID_REQUEST', 'Connection request')
}

export function prepareProxiedRequest(
  custom: CustomConnectionDeclaration,
  request: ProxiedHttpRequest,
): PreparedRequest {
  const url = approvedUrl(custom, request.url)
  // Two spellings of one name, such as `X-Tag` and `x-tag`, fall together here, and the later
  // value wins.
  const kept = Object.entries(request.headers)
    .map(([name, value]) => [name.toLowerCase(), value] as const)
    .filter(([name]) => !PROXY_DROPPED_REQUEST_HEADERS.test(name))
  // The answer is searched for the credential, which is simplest when it is not compressed.
  const headers = { ...Object.fromEntries(kept), 'accept-encoding': 'identity' }
  return { method: request.method, url, headers, body: requestBody(request) }
}

function approvedUrl({ origins, service }: CustomConnectionDeclaration, target: string): URL {
  // A path such as `/v1/items` is resolved against the first declared origin. A target such as
  // `//other/x` replaces the host, so the check below judges the resolved URL and not the text.
  const url = URL.parse(target, origins[0])
  if (!url) throw connectionError('INVALID_REQUEST', 'Connection request URL is invalid')
  // The comparison is exact, against the form `URL.origin` has: lower-case host, no default port,
  // no trailing slash.
  if (url.protocol !== 'https:' || url.username || url.password || !origins.includes(url.origin)) {
    throw connectionError(
      'ORIGIN_NOT_ALLOWED',
      `${url.origin} is not one of the addresses approved for ${service}`,
    )
  }
  url.hash = ''
  return url
}

function requestBody({ method, body, bodyBase64 }: ProxiedHttpRequest): Buffer | undefined {
  // `bodyBase64` wins when both are given. An empty string still counts as a body, so a GET with
  // one is refused.
  const text = bodyBase64 ?? body
  if (text === undefined) return undefined
  if (method === 'GET' || method === 'HEAD') {
    throw connectionError('INVALID_REQUEST', `${method} requests cannot have a body`)
  }
  const bytes = Buffer.from(text, bodyBase64 === undefined ? 'utf8' : 'base64')
  // Counts the decoded bytes: 4 MiB is 4,194,304 bytes, which take 5,592,408 characters as padded
  // base64.
  if (bytes.length > CONNECTION_BODY_LIMIT) {
    throw connectionError('INVALID_REQUEST', 'Connection request body exceeds 4 MiB')
  }
  return bytes
}
