import { addAbortListener } from 'node:events'

/** Waits for work that can't be cancelled. At an abort it fails with the signal's reason, and the work goes on. */
export async function untilAborted<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  const aborted = Promise.withResolvers<never>()
  using _onAbort = signal && addAbortListener(signal, () => aborted.reject(signal.reason))
  return await Promise.race([work, aborted.promise])
}
