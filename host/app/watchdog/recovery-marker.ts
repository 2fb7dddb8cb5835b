import { readFileSync, rmSync } from 'node:fs'
import { plainObject } from '../../core/loose-values.ts'
import { clampInteger } from './watchdog-config.ts'

const REASONS = ['heartbeat-timeout', 'parent-exited', 'restart-budget-exhausted'] as const

/** What the watchdog leaves for the next start when it had to step in. */
export type RecoveryMarker = {
  version: 1
  recoveredAt: string
  reason: (typeof REASONS)[number]
  heartbeatTimeoutMs: number
  relaunchAttempt: number
}

export function parseRecoveryMarker(value: unknown): RecoveryMarker | null {
  const { version, recoveredAt, reason, heartbeatTimeoutMs, relaunchAttempt } = plainObject(value)
  const known = REASONS.find((name) => name === reason)
  if (version !== 1 || !known) return null
  if (typeof recoveredAt !== 'string' && typeof recoveredAt !== 'number') return null
  const time = new Date(recoveredAt)
  if (Number.isNaN(time.getTime())) return null
  return {
    version: 1,
    recoveredAt: time.toISOString(),
    reason: known,
    heartbeatTimeoutMs: clampInteger(heartbeatTimeoutMs, 20_000, 1000, 120_000),
    relaunchAttempt: clampInteger(relaunchAttempt, 0, 0, 2),
  }
}

/** Reads the marker once: it is gone afterwards, whatever was in it. */
export function consumeMainRecoveryMarker(path: string): RecoveryMarker | null {
  try {
    return parseRecoveryMarker(JSON.parse(readFileSync(path, 'utf8')))
  } catch {
    // Usually there is none.
    return null
  } finally {
    try {
      rmSync(path, { force: true })
    } catch {
      // A marker that can't be removed must not keep the application from starting.
    }
  }
}
