import { CodedError, errorCode, errorMessage, hasErrorCode, userMessageOf } from '../../core/coded-error.ts'
import { plainObject } from '../../core/loose-values.ts'

export type ConnectErrorClass = 'unreachable' | 'stale' | 'rejected' | 'other'

const UNREACHABLE_CODES = new Set([
  'SYNC_DEADLINE',
  'CONNECT_UNAVAILABLE',
  'CONNECT_DISPOSED',
  'ECONNREFUSED',
  'ECONNRESET',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'ENOTFOUND',
])
const STALE_CODES = new Set(['MESH_CONTROL_RESTART_REQUIRED', 'MESH_CONTROL_UNAVAILABLE'])

export const WRONG_CLOCK =
  'This computer’s clock is wrong by more than five minutes, so other devices refuse what it sends. Set the clock, and syncing goes on.'

/** The form of the codes that Connect sends. */
export const CONNECT_CODE = /^[A-Z_]{1,80}$/

const isTransientStatus = (status: number) => status === 408 || status === 429 || status >= 500

/** A failure with an HTTP status: mostly an answer of Connect that is not 2xx. */
export class ConnectHttpError extends CodedError {
  readonly status: number

  constructor(status: number, code: string, message: string, retryable = isTransientStatus(status)) {
    super(code, message, { retryable })
    this.status = status
  }
}

export function connectDisposed(): ConnectHttpError {
  return new ConnectHttpError(503, 'CONNECT_DISPOSED', 'Connect is shutting down')
}

export function connectErrorCode(error: unknown): string {
  return errorCode(plainObject(error).cause) ?? errorCode(error) ?? ''
}

export function classifyConnectError(error: unknown): ConnectErrorClass {
  const { status, statusCode } = plainObject(error)
  if (isTransientStatus(Number(status ?? statusCode))) return 'unreachable'
  const code = connectErrorCode(error)
  if (UNREACHABLE_CODES.has(code) || code.startsWith('UND_ERR_')) return 'unreachable'
  if (STALE_CODES.has(code)) return 'stale'
  if (code === 'WORKSPACE_MEMBERSHIP_REQUIRED') return 'rejected'
  // This is how `fetch` reports every failed connection.
  return error instanceof TypeError && error.cause instanceof Error ? 'unreachable' : 'other'
}

export function isOfflineLike(error: unknown): boolean {
  const kind = classifyConnectError(error)
  return kind === 'unreachable' || kind === 'stale'
}

/** Without the keyring the device has no token, which is as good as having no connection. */
export function isConnectUnavailable(error: unknown): boolean {
  return classifyConnectError(error) === 'unreachable' || hasErrorCode(error, 'KEYRING_UNAVAILABLE')
}

/** Whether Connect has refused a request that it would refuse again. */
export function isRefusedForGood(error: unknown): boolean {
  return (
    error instanceof ConnectHttpError &&
    error.status >= 400 &&
    error.status !== 401 &&
    classifyConnectError(error) === 'other'
  )
}

/** Gives a failure to reach Connect its sentence for the person. */
export async function withConnectReachability<T>(task: () => Promise<T>): Promise<T> {
  try {
    return await task()
  } catch (error) {
    if (userMessageOf(error) || classifyConnectError(error) !== 'unreachable') throw error
    throw new CodedError('CONNECT_UNREACHABLE', errorMessage(error), {
      cause: error,
      retryable: true,
      userMessage:
        'Quorlin Connect can’t be reached right now. Your work stays on this device and syncs when it’s back.',
    })
  }
}

/** Turns an answer that carries an `error` into a failure with Connect's own text. */
export function unwrapConnectResult<Answer extends { error?: string; code?: unknown }>(
  answer: Answer,
): Answer {
  if (typeof answer.error !== 'string') return answer
  const code =
    typeof answer.code === 'string' && CONNECT_CODE.test(answer.code) ? answer.code : 'CONNECT_REFUSED'
  const message = answer.error || 'Quorlin Connect could not complete this request.'
  throw new CodedError(code, message, { userMessage: message })
}
