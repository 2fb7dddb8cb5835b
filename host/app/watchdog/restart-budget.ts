import { readFileSync } from 'node:fs'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { finiteNumber, plainObject } from '../../core/loose-values.ts'
import type { MainWatchdogConfig } from './watchdog-config.ts'

export interface RestartClaim {
  allowed: boolean
  /** Relaunches in the current window, this one included when it is allowed. */
  attempt: number
}

function relaunchesSince(path: string, start: number): number[] {
  try {
    const { timestamps } = plainObject(JSON.parse(readFileSync(path, 'utf8')))
    const times = Array.isArray(timestamps) ? timestamps.map((time) => finiteNumber(time)) : []
    return times.filter((time) => time !== null && time > start) as number[]
  } catch {
    return []
  }
}

/** An application that hangs or crashes at every start must not be started for ever. */
export function claimRestartBudget(
  { budgetPath, restartWindowMs, maxRestarts }: MainWatchdogConfig,
  now: number,
): RestartClaim {
  const timestamps = relaunchesSince(budgetPath, now - restartWindowMs)
  if (timestamps.length >= maxRestarts) return { allowed: false, attempt: timestamps.length }
  timestamps.push(now)
  writeJsonAtomic(budgetPath, { version: 1, timestamps })
  return { allowed: true, attempt: timestamps.length }
}
