import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'

/** Between two signs of life. */
export const MAIN_WATCHDOG_HEARTBEAT_MS = 1000
/** Silence after which a live main process counts as hung. */
export const MAIN_WATCHDOG_TIMEOUT_MS = 20_000
/** How long an announced pause counts as a sign of life. */
export const MAIN_WATCHDOG_MAX_PAUSE_MS = 120_000
/** Wait after the main process has gone without a word. */
export const MAIN_WATCHDOG_PARENT_EXIT_GRACE_MS = 5000
/** Within this time only so many relaunches are made. */
export const MAIN_WATCHDOG_RESTART_WINDOW_MS = 300_000
export const MAIN_WATCHDOG_MAX_RESTARTS = 2

/** The usual value of each timing, and the range that a given one is brought into. */
const TIMINGS = {
  heartbeatMs: { usual: MAIN_WATCHDOG_HEARTBEAT_MS, min: 100, max: 10_000 },
  timeoutMs: { usual: MAIN_WATCHDOG_TIMEOUT_MS, min: 1000, max: 120_000 },
  maxPauseMs: { usual: MAIN_WATCHDOG_MAX_PAUSE_MS, min: 1000, max: 600_000 },
  parentExitGraceMs: { usual: MAIN_WATCHDOG_PARENT_EXIT_GRACE_MS, min: 0, max: 60_000 },
  restartWindowMs: { usual: MAIN_WATCHDOG_RESTART_WINDOW_MS, min: 10_000, max: 86_400_000 },
  maxRestarts: { usual: MAIN_WATCHDOG_MAX_RESTARTS, min: 0, max: 10 },
} as const

type Timing = keyof typeof TIMINGS
export type WatchdogTimings = Record<Timing, number>

const path = z.string().min(1)

const configSchema = z.object({
  parentPid: z.int().min(1),
  markerPath: path,
  budgetPath: path,
  pausePath: path,
  disarmPath: path,
  disarmToken: path,
  executable: path,
  argv: z.array(z.string()),
  cwd: z.string(),
})

export type MainWatchdogConfig = z.output<typeof configSchema> & WatchdogTimings

export type MainWatchdogOptions = Partial<MainWatchdogConfig> & { markerPath: string }

export function clampInteger(value: unknown, usual: number, min: number, max: number): number {
  const number = Math.trunc(Number(value))
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : usual
}

function clampTimings(given: Partial<Record<Timing, unknown>>): WatchdogTimings {
  const entries = Object.entries(TIMINGS).map(([name, { usual, min, max }]) => [
    name,
    clampInteger(given[name as Timing] ?? usual, usual, min, max),
  ])
  return Object.fromEntries(entries)
}

export function buildWatchdogConfig(options: MainWatchdogOptions): MainWatchdogConfig {
  const { markerPath } = options
  if (!markerPath) throw new CodedError('INVALID_ARGUMENT', 'Main watchdog requires a recovery marker path')
  return {
    parentPid: process.pid,
    budgetPath: `${markerPath}.budget`,
    pausePath: `${markerPath}.paused`,
    disarmPath: `${markerPath}.disarmed`,
    disarmToken: randomUUID(),
    executable: process.execPath,
    argv: process.argv.slice(1),
    cwd: process.cwd(),
    ...options,
    ...clampTimings(options),
  }
}

export function encodeWatchdogConfig(config: MainWatchdogConfig): string {
  return Buffer.from(JSON.stringify(config), 'utf8').toString('base64url')
}

/** Null when the text is no complete configuration. */
export function decodeWatchdogConfig(text: string): MainWatchdogConfig | null {
  try {
    const given = JSON.parse(Buffer.from(text, 'base64url').toString('utf8'))
    return { ...configSchema.parse(given), ...clampTimings(given) }
  } catch {
    return null
  }
}
