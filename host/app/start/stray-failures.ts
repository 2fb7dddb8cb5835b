import { describeFailure } from '../failure-dialogs.ts'
import type { Host } from '../host.ts'

/** A promise that failed with nobody waiting for it must not end the application and the person's work with it. */
export function reportStrayFailures(host: Host): void {
  process.on('unhandledRejection', (error) => {
    const message = describeFailure(error)
    console.error(message)
    host.apps?.open?.record({ kind: 'host', operation: 'stray-failure', level: 'error', message })
  })
}
