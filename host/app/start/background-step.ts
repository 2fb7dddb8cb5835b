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
