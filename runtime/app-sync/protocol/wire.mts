import { codedError } from './coded-error.mts'
import { isSafeInteger } from './values.mts'

/**
 * Sizes in bytes, and counts of items, that sealed messages, requests and mailbox pages may reach. A device refuses
 * what exceeds its own limits, so raising one here ends the sync with every older device.
 */
export const SYNC_WIRE_LIMITS = Object.freeze({
  /** One message, and whatever else must fit into one: an operation, a batch, an answer of the app, a file's piece. */
  logicalPayloadBytes: 1_048_576,
  /** Operations in one batch, catch-up page or range. */
  batchOperations: 500,
  encryptedEnvelopeBytes: 2_097_152,
  httpRequestBytes: 3_145_728,
  mailboxItemBytes: 2_097_152,
  mailboxPageBytes: 3_145_728,
  httpResponseBytes: 5_242_880,
  mailboxPageItems: 500,
})

export const SYNC_DEADLINES = Object.freeze({
  connectRequestMs: 10_000,
  loopbackRequestMs: 10_000,
  serverHeadersMs: 10_000,
  serverRequestMs: 15_000,
})

export const CONNECT_ENROLLMENT_VERSION = 2

// A longer timer would fire at once.
const LONGEST_TIMER_MS = 2 ** 31 - 1

/**
 * Runs a task that must end within `limitMs`, or fails with `SYNC_DEADLINE`. The task's signal aborts at the
 * deadline and with `outerSignal`; an outer abort alone doesn't end the call, the task's answer to it does.
 */
export async function withDeadline<Result>(
  task: (signal: AbortSignal) => Result | PromiseLike<Result>,
  limitMs: number,
  label: string,
  outerSignal?: AbortSignal,
): Promise<Result> {
  if (!isSafeInteger(limitMs, 1)) throw new Error('Deadline is invalid')
  const inner = new AbortController()
  const followOuter = () => inner.abort(outerSignal?.reason)
  if (outerSignal?.aborted) followOuter()
  else outerSignal?.addEventListener('abort', followOuter, { once: true })

  const expired = Promise.withResolvers<never>()
  const timer = setTimeout(
    () => {
      const error = codedError('SYNC_DEADLINE', `${label} timed out after ${limitMs}ms`)
      // Rejected before the abort: else the task's own answer to the abort could win the race.
      expired.reject(error)
      inner.abort(error)
    },
    Math.min(limitMs, LONGEST_TIMER_MS),
  )
  try {
    return await Promise.race([Promise.resolve(inner.signal).then(task), expired.promise])
  } finally {
    clearTimeout(timer)
    outerSignal?.removeEventListener('abort', followOuter)
  }
}
