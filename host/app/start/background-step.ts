import { setTimeout as sleep } from 'node:timers/promises'
import type { Host, ReadyStep } from '../host.ts'

/** Splits a step in two, so that the steps between `begin` and `finish` run while it waits. `finish` reports its failure. */
export function inBackground(step: ReadyStep): { begin: ReadyStep; finish: ReadyStep } {
  let running: Promise<unknown> | undefined
  return {
    begin(host: Host) {
      running = Promise.try(step, host)
      // Until `finish` waits for it, a failure must not count as unhandled.
      running.catch(() => {})
    },
    finish: () => running,
  }
}

/** Makes one step of two: `other` begins `pauseMs` after the end of `first`, and at the latest after `limitMs`. */
export function withHeadStart(
  first: ReadyStep,
  other: ReadyStep,
  { pauseMs, limitMs }: { pauseMs: number; limitMs: number },
): ReadyStep {
  const { begin, finish } = inBackground(other)
  return async (host) => {
    const running = Promise.try(first, host)
    await Promise.race([running.then(() => sleep(pauseMs)), sleep(limitMs, undefined, { ref: false })])
    // The person may have quit meanwhile.
    if (!host.lifecycle.blocked) await begin(host)
    await running
    await finish(host)
  }
}
