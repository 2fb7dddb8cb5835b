import { setTimeout } from 'node:timers/promises'
import { z } from 'zod'
import { SYNC_DEADLINES, SYNC_WIRE_LIMITS, withDeadline } from '../../../runtime/app-sync/protocol/wire.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { CodedError } from '../../core/coded-error.ts'
import { tryParseJson } from '../../core/loose-values.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { CONNECT_CLOCK_SKEW_MS } from '../authority/revocation-snapshot.ts'
import { CONNECT_CODE, ConnectHttpError, classifyConnectError, connectDisposed } from './connect-errors.ts'

export const CONNECT_BACKOFF_BASE_MS = 2000
export const CONNECT_BACKOFF_MAX_MS = 60_000
const BACKOFF = { baseMs: CONNECT_BACKOFF_BASE_MS, maxMs: CONNECT_BACKOFF_MAX_MS }
const MAX_COUNTED_FAILURES = 32
const MAILBOX_PATH = '/v1/mailbox'

export interface ConnectHttpOptions {
  fetchImpl?: typeof fetch
  now?: () => number
  random?: () => number
  requestTimeoutMs?: number
}

export interface ConnectRequest {
  method: 'GET' | 'POST'
  path: string
  query?: Record<string, unknown>
  body?: unknown
  headers?: Record<string, string>
  /** Names the request when it times out. */
  label?: string
}

interface BackOff {
  operation: string
  failures: number
  retryAt: number
  error: unknown
}

/** Requests that wait together when one of them has failed. */
interface Lane {
  backOff: BackOff | null
  /** `probing`: one request is finding out whether the service is back. `proven`: it has answered since it failed. */
  recovery: 'unknown' | 'probing' | 'proven'
}

const openLane = (): Lane => ({ backOff: null, recovery: 'unknown' })

const errorAnswer = z.object({
  error: z.object({ code: z.string().regex(CONNECT_CODE), message: z.string(), retryable: z.boolean() }),
})

export function retryAfterDelayMs(header: string | null | undefined, now: number): number | null {
  if (!header) return null
  const delay = /^\d+$/.test(header)
    ? Number(header) * 1000
    : /[a-z]/i.test(header)
      ? Date.parse(header) - now
      : Number.NaN
  return Number.isNaN(delay) ? null : Math.min(Math.max(delay, 0), CONNECT_BACKOFF_MAX_MS)
}

/**
 * Requests to Connect with their deadline and size limits. An unreachable service gets one attempt per back-off period.
 * The mailbox waits for the service, but the service never for the mailbox: devices that are online need only the former.
 */
export class ConnectHttp {
  readonly #origin: string
  readonly #options: Required<ConnectHttpOptions>
  readonly #disposal = new AbortController()
  /** By how much the service's clock is ahead of this device's, as of its last answer. */
  #aheadMs = 0
  readonly #service = openLane()
  /** By operation: a mailbox that takes nothing more can still be read. */
  readonly #mailbox = new Map<string, Lane>()

  constructor(origin: string, options: ConnectHttpOptions) {
    const {
      fetchImpl = fetch,
      now = Date.now,
      random = Math.random,
      requestTimeoutMs = SYNC_DEADLINES.connectRequestMs,
    } = options
    this.#origin = origin
    this.#options = { fetchImpl, now, random, requestTimeoutMs }
  }

  /** Devices refuse what is signed at another time than the service's. */
  get clockIsWrong(): boolean {
    return Math.abs(this.#aheadMs) > CONNECT_CLOCK_SKEW_MS
  }

  /** The service's time, also where this device's clock is wrong. */
  time(): number {
    return this.#options.now() + this.#aheadMs
  }

  async request(request: ConnectRequest): Promise<unknown> {
    this.#disposal.signal.throwIfAborted()
    const body = serializeBody(request.body)
    const operation = `${request.method} ${request.path}`
    const lane = request.path.startsWith(MAILBOX_PATH)
      ? this.#mailbox.getOrInsertComputed(operation, openLane)
      : this.#service
    this.#assertOpen(this.#service)
    this.#assertOpen(lane)
    const found = lane.backOff
    const isProbe = found !== null && lane.recovery === 'unknown'
    if (isProbe) lane.recovery = 'probing'

    let response: Response | undefined
    let answered = false
    try {
      const exchange = async (signal: AbortSignal) => {
        response = await this.#send(request, body, signal)
        this.#aheadMs = Date.parse(response.headers.get('date') ?? '') - this.#options.now() || 0
        return readAnswer(response)
      }
      const label = request.label ?? `Connect ${operation}`
      // A signal of its own for each request: many listeners on one signal are reported as a leak.
      const answer = await withDeadline(
        exchange,
        this.#options.requestTimeoutMs,
        label,
        AbortSignal.any([this.#disposal.signal]),
      )
      answered = lane.backOff === found
      // Another operation's success keeps the count, so one that alone keeps failing is tried ever less often.
      if (answered && found?.operation === operation) lane.backOff = null
      return answer
    } catch (error) {
      if (classifyConnectError(error) === 'unreachable') this.#extendBackOff(lane, operation, error, response)
      else if (lane.backOff === found && response && !response.ok) lane.backOff = null
      throw error
    } finally {
      if (isProbe) lane.recovery = answered ? 'proven' : 'unknown'
    }
  }

  /** Ends the requests in flight, so that a silent service can't hold up quitting. */
  dispose(): void {
    this.#disposal.abort(connectDisposed())
  }

  #send(
    { method, path, query = {}, headers }: ConnectRequest,
    body: string | undefined,
    signal: AbortSignal,
  ) {
    const url = new URL(path, this.#origin)
    for (const [name, value] of Object.entries(query)) {
      if (value !== null && value !== undefined) url.searchParams.set(name, String(value))
    }
    return this.#options.fetchImpl(url, {
      method,
      headers: {
        accept: 'application/json',
        ...(body && { 'content-type': 'application/json' }),
        ...headers,
      },
      body,
      // Enrolment carries the token in its body, which a redirect would hand to another origin.
      redirect: 'error',
      signal,
    })
  }

  #assertOpen({ backOff, recovery }: Lane): void {
    if (backOff && (isBackedOff(backOff.retryAt, this.#options.now(), BACKOFF) || recovery === 'probing'))
      throw backOff.error
  }

  #extendBackOff(lane: Lane, operation: string, error: unknown, response: Response | undefined): void {
    const now = this.#options.now()
    const failures = Math.min((lane.backOff?.failures ?? 0) + 1, MAX_COUNTED_FAILURES)
    const longest = backOffMs(failures - 1, BACKOFF)
    const delay =
      retryAfterDelayMs(response?.headers.get('retry-after'), now) ?? this.#options.random() * longest
    lane.backOff = {
      operation,
      failures,
      error,
      retryAt: Math.min(Math.max(lane.backOff?.retryAt ?? 0, now + delay), now + CONNECT_BACKOFF_MAX_MS),
    }
    if (lane.recovery === 'proven') lane.recovery = 'unknown'
  }
}

function serializeBody(value: unknown): string | undefined {
  if (value === undefined) return undefined
  const body = JSON.stringify(value)
  if (Buffer.byteLength(body) > SYNC_WIRE_LIMITS.httpRequestBytes)
    throw new Error('Connect request is oversized')
  return body
}

async function readAnswer(response: Response): Promise<unknown> {
  const oversized = () => new Error('Connect response is oversized')
  const bytes = await readBoundedBody(response.body, SYNC_WIRE_LIMITS.httpResponseBytes, oversized)
  // A mailbox page holds megabytes: reading and parsing it are a turn of the loop each.
  await setTimeout()
  const answer = tryParseJson(bytes.toString() || '{}')
  if (!response.ok) {
    const { status } = response
    const refusal = errorAnswer.safeParse(answer).data?.error
    throw refusal
      ? new ConnectHttpError(status, refusal.code, refusal.message, refusal.retryable)
      : new ConnectHttpError(status, 'CONNECT_REQUEST_FAILED', `Connect request failed (${status})`)
  }
  if (answer === undefined) throw new CodedError('CONNECT_RESPONSE_INVALID', 'Connect response is malformed')
  return answer
}
