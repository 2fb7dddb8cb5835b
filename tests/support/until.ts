import type { ChildProcess } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'

/** How long a test waits for anything. Files run side by side, so only a failing test should come near it. */
export const PATIENCE_MS = 180_000

export interface Patience {
  seconds?: number
  /** Milliseconds between two looks. */
  every?: number
  /** Ends the wait at once with its reason, as when the process that is waited for has ended. */
  signal?: AbortSignal
}

/** Looks again and again until there is something (anything truthy), and returns it. */
export async function until<T>(
  what: string,
  look: () => T | Promise<T>,
  { seconds = PATIENCE_MS / 1000, every = 20, signal }: Patience = {},
): Promise<Exclude<NonNullable<T>, false>> {
  const deadline = performance.now() + seconds * 1000
  for (;;) {
    const found = await look()
    if (found) return found as Exclude<NonNullable<T>, false>
    if (signal?.aborted) throw new Error(`Waited in vain: ${what}`, { cause: signal.reason })
    if (performance.now() > deadline) throw new Error(`Waited in vain: ${what}`)
    await sleep(every)
  }
}

/** For `Patience.signal`: aborts when the process has ended. */
export function endOf(child: ChildProcess): AbortSignal {
  const ended = new AbortController()
  const abort = () =>
    ended.abort(new Error(`${child.spawnfile} ended with ${child.exitCode ?? child.signalCode}`))
  if ((child.exitCode ?? child.signalCode) === null) child.once('exit', abort)
  else abort()
  return ended.signal
}
