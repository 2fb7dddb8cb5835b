import { CodedError } from '../coded-error.ts'

export interface Deadline {
  ms: number
  /** Makes the error of a missed deadline; it is also the reason of the task's abort. */
  error: () => unknown
  /** Aborts the task early. The call then ends when the task does, or at the deadline. */
  signal?: AbortSignal
}

/** Runs a task for at most `ms`. At the deadline its signal aborts, and the call fails without waiting for it. */
export async function runWithDeadline<T>(
  task: (signal: AbortSignal) => PromiseLike<T>,
  { ms, error, signal }: Deadline,
): Promise<T> {
  const expiry = new AbortController()
  const expired = Promise.withResolvers<never>()
  const timer = setTimeout(() => {
    const reason = error()
    // Reject before aborting, or the task's own abort error could win the race.
    expired.reject(reason)
    expiry.abort(reason)
  }, ms).unref()
  try {
    const taskSignal = signal ? AbortSignal.any([signal, expiry.signal]) : expiry.signal
    return await Promise.race([task(taskSignal), expired.promise])
  } finally {
    clearTimeout(timer)
  }
}

/** Waits for a promise at most `ms`; a missed deadline fails with "<label> timed out after <ms>ms". */
export function withDeadline<T>(
  promise: PromiseLike<T>,
  ms: number,
  label: string,
  code = 'TIMEOUT',
): Promise<T> {
  const error = () => new CodedError(code, `${label} timed out after ${ms}ms`)
  return runWithDeadline(() => promise, { ms, error })
}
