import type { Host } from './host.ts'

/** A terminal that is closed ends its programs with SIGHUP, and that is as much a wish to quit as the others. */
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

/** Has termination signals begin the orderly quit before anything else that listens for them. */
export function quitOnSignals({ lifecycle }: Host): void {
  for (const signal of SIGNALS) process.prependListener(signal, () => void lifecycle.quit())
}
