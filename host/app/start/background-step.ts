import type { Host, ReadyStep } from '../host.ts'

/**
 * Splits a step in two, so that the steps between `begin` and `finish` run while it waits. When it has failed,
 * `finish` closes the app that was opened meanwhile and fails the start.
 */
export function inBackground(step: ReadyStep): { begin: ReadyStep; finish: ReadyStep } {
  let running: Promise<unknown> | undefined
  return {
    begin(host: Host) {
      running = Promise.try(step, host)
      // `finish` reports the failure; until then it must not count as unhandled.
      running.catch(() => {})
    },
    async finish(host: Host) {
      try {
        await running
      } catch (error) {
        await host.apps?.shutdown()
        throw error
      }
    },
  }
}
