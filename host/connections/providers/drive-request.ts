/*
 * Sends requests to Google Drive, with a time limit for each attempt, a size limit for each body
 * and pauses between retries. A failed answer is first classified as an error that says whether it
 * may be retried, and the request loop acts on that. The JSON variant builds on the same call and
 * accepts nothing but an object.
 */
import { randomInt } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { backOffMs } from '../../core/async/back-off.ts'
import { abortError, CodedError } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject, tryParseJson } from '../../core/loose-values.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { requireTrustedHttpsUrl } from '../../core/net/service-origin.ts'
import type { ProviderCall } from './provider-adapter.ts'

export const DRIVE_HOST = 'www.googleapis.com'

const DRIVE_RESPONSE_MAX_BYTES = 6 * 1024 * 1024
/**
 * Counts the first try, so there are at most four pauses.
 */
const MAX_ATTEMPTS = 5
const RETRY_PAUSE = { baseMs: 250, maxMs: 8000 }
const ATTEMPT_TIMEOUT_MS = 20_000
/**
 * Typed as unknown so that includes accepts whatever value an answer holds as its reason.
 */
const RATE_LIMIT_REASONS: unknown[] = ['rateLimitExceeded', 'userRateLimitExceeded', 'quotaExceeded']

export type Wait = (ms: number, signal?: AbortSignal) => Promise<void>

/** Who asks, and how the time between attempts is spent. */
export interface DriveCaller extends Pick<ProviderCall, 'token' | 'signal'> {
  /**
   * Lets a caller replace the real pause, for instance with one that returns at once.
   */
  wait?: Wait
}

export interface DriveRequest {
  url: string
  query: Record<string, string>
  method?: string
  payload?: { contentType: string; body: Buffer | string }
  maxBytes?: number
}

const waitInRealTime: Wait = (ms, signal) => sleep(ms, undefined, { signal })

/** The one path of every call to Drive. Only a rate limit or a server error is tried again, never a lost request. */
export async function driveRequest(
  { token, signal, wait = waitInRealTime }: DriveCaller,
  { url, query, method = 'GET', payload, maxBytes = DRIVE_RESPONSE_MAX_BYTES }: DriveRequest,
): Promise<{ bytes: Buffer; contentType: string }> {
  const target = requireTrustedHttpsUrl(
    `${url}?${new URLSearchParams(query)}`,
    [DRIVE_HOST],
    'Google Drive endpoint',
  )
  const headers = {
    authorization: `${token.tokenType} ${token.accessToken}`,
    accept: 'application/json',
    ...(payload && { 'content-type': payload.contentType }),
  }
  try {
    // Has no end condition of its own: it leaves by a return or a throw.
    for (let attempt = 0; ; attempt += 1) {
      // Made anew for each attempt, or the pauses and earlier tries would use up its 20 seconds.
      // It also covers reading the body.
      const timeout = AbortSignal.timeout(ATTEMPT_TIMEOUT_MS)
      // A redirect makes fetch reject, so the authorization header goes to no host but the checked
      // one.
      const response = await fetch(target, {
        method,
        headers,
        body: payload?.body,
        redirect: 'error',
        signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
      })
      const oversized = () => new Error('Google Drive response is oversized')
      // Read for failures as well, since the classification needs the reasons in the body.
      const bytes = await readBoundedBody(response.body, maxBytes, oversized)
      if (response.ok) {
        return { bytes, contentType: response.headers.get('content-type') ?? 'application/octet-stream' }
      }
      const failure = driveFailure(response, bytes)
      // Attempts run from 0 to 4, so the fifth failure is thrown even if it could be retried.
      if (!failure.retryable || attempt === MAX_ATTEMPTS - 1) throw failure
      // The extra 0 to 99 ms keep clients that failed together from retrying together. The signal
      // can cut the pause short.
      await wait(backOffMs(attempt, RETRY_PAUSE) + randomInt(100), signal)
    }
  } catch (error) {
    // An abort by the caller may surface from fetch, the body or the pause; all become one
    // cancellation error. An attempt's own timeout is passed on unchanged and not retried.
    throw signal?.aborted ? abortError('Google Drive operation cancelled') : error
  }
}

export async function driveJson(
  caller: DriveCaller,
  request: DriveRequest,
): Promise<Record<string, unknown>> {
  const { bytes } = await driveRequest(caller, request)
  // An empty body counts as an empty object, because JSON.parse would throw on it.
  const value: unknown = bytes.length === 0 ? {} : JSON.parse(bytes.toString())
  if (plainObject(value) !== value) throw new Error('Google Drive response must be an object')
  return plainObject(value)
}

function driveFailure({ status, headers }: Response, bytes: Buffer): CodedError {
  const { message, errors } = plainObject(plainObject(tryParseJson(bytes)).error)
  const reasons = Array.isArray(errors) ? errors.map((entry) => plainObject(entry).reason) : []
  // Drive uses 403 both for missing rights and for limits, so only the listed reasons make it a
  // rate limit. A plain 403 is final, while 429 and 503 are retried.
  const rateLimited =
    status === 429 || (status === 403 && reasons.some((reason) => RATE_LIMIT_REASONS.includes(reason)))
  const failure = new CodedError(
    status === 401 ? 'REAUTH_REQUIRED' : rateLimited ? 'RATE_LIMITED' : 'PROVIDER_ERROR',
    `Google Drive request failed (${status}): ${nonEmptyString(message, 'request failed').slice(0, 500)}`,
    {
      retryable: rateLimited || status >= 500,
      userMessage: status === 401 ? 'Reconnect Google Drive in Settings → Connections.' : null,
    },
  )
  return Object.assign(failure, { retryAfter: headers.get('retry-after') })
}
