/*
 * Decides when the next automatic backup is due and arms one timer for it. Each check reads the
 * newest backup's time, then either waits for the rest of the day, defers because something is in
 * use, or takes the backup; its result carries the delay for which `runNow` arms the next timer.
 * Timer and manual calls share one check at a time. Nothing is armed before `start` or after
 * `stop`, though `runNow` still checks.
 */
import { backOffMs } from '../../core/async/back-off.ts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import { ensure } from '../stored-values.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const MAX_BACKOFF_EXPONENT = 8

const DEFAULT_DURATIONS = {
  initialDelayMs: MINUTE,
  dailyIntervalMs: 24 * HOUR,
  /** From this age on, a backup no longer waits for the person to be idle. */
  overdueMs: 72 * HOUR,
  busyRetryMs: 5 * MINUTE,
  retryBaseMs: 15 * MINUTE,
  retryMaxMs: 2 * HOUR,
}

type Durations = typeof DEFAULT_DURATIONS
type Listed = readonly { createdAt: string }[]
type BackupOutcome = { deferred?: boolean; reason?: string; created?: boolean }

/**
 * Each pair holds the reason to report and the option that is asked for it; the option types are
 * derived from this list, so a new input is added here.
 */
const BUSY_INPUTS = [
  ['runtime', 'isRuntimeBusy'],
  ['workspace-commands', 'hasActiveCommands'],
  ['assistant', 'isAssistantStreaming'],
  ['window-in-use', 'isWindowInUse'],
] as const

type BusyInputs = Partial<Record<(typeof BUSY_INPUTS)[number][1], () => boolean>>

export interface StateBackupSchedulerOptions extends BusyInputs, Partial<Durations> {
  /** Lists what exists, newest first. */
  backupService: { status(): Promise<{ backups?: Listed; points?: Listed }> }
  createAutomaticBackup: () => Promise<BackupOutcome>
  getIdleSeconds?: () => number | Promise<number>
  idleThresholdSeconds?: number
  createdAtMs?: number
  nowMs?: () => number
  setTimer?: (run: () => void, delayMs: number) => unknown
  clearTimer?: (timer: unknown) => void
  onError?: (error: unknown) => void
}

/**
 * A failure is also a deferral, marked by `failed`. A deferral with a `result` came from the
 * backup function itself, one without it from the busy inputs.
 */
export type ScheduleCheck = { nextInMs: number } & (
  | { due: false }
  | { due: true; deferred: false; result: BackupOutcome }
  | { due: true; deferred: true; reasons: string[]; result?: BackupOutcome }
  | { due: true; deferred: true; reasons: ['failed']; failed: true; error: unknown }
)

/**
 * A missing, negative or non-finite duration gives way to its default, and fractions are cut off.
 * Minimums apply last: a `busyRetryMs` of 0.5 becomes 0 and then 1, and a `retryMaxMs` below the
 * base is raised to the base, which is why the base is read first.
 */
function normalizeDurations(given: Partial<Durations>): Durations {
  const read = (name: keyof Durations, least = 0) => {
    const value = given[name] ?? Number.NaN
    return Math.max(least, Number.isFinite(value) && value >= 0 ? Math.trunc(value) : DEFAULT_DURATIONS[name])
  }
  const retryBaseMs = read('retryBaseMs', 1)
  return {
    initialDelayMs: read('initialDelayMs'),
    dailyIntervalMs: read('dailyIntervalMs', 1),
    overdueMs: read('overdueMs'),
    busyRetryMs: read('busyRetryMs', 1),
    retryBaseMs,
    retryMaxMs: read('retryMaxMs', retryBaseMs),
  }
}

/** Takes one automatic backup a day, at a moment when it is in nobody's way. */
export function createStateBackupScheduler(options: StateBackupSchedulerOptions) {
  const {
    nowMs = Date.now,
    createdAtMs = nowMs(),
    idleThresholdSeconds = 300,
    getIdleSeconds = () => Number.POSITIVE_INFINITY,
    setTimer = (run, delayMs) => setTimeout(run, delayMs).unref(),
    clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
  } = options
  ensure(
    Number.isFinite(idleThresholdSeconds) && idleThresholdSeconds >= 0,
    'State backup idle threshold is invalid',
  )
  const durations = normalizeDurations(options)
  const checking = new SingleFlight<ScheduleCheck>()
  let stopped = true
  // `at` is the end of the whole delay, which can be later than the moment the timer fires.
  let armed: { timer: unknown; at: number } | null = null
  let retries = 0
  let lastCompletedCheckAt: number | null = null

  function disarm(): void {
    if (armed) clearTimer(armed.timer)
    armed = null
  }

  function arm(delayMs: number): void {
    if (stopped) return
    disarm()
    const fire = () => {
      // The timer is spent, so it is forgotten before the check; until the check ends, no next run
      // is shown.
      armed = null
      void runNow()
    }
    // Timers stand still while the computer sleeps, so a day's wait is made of several.
    const timer = setTimer(fire, Math.min(delayMs, durations.retryMaxMs))
    armed = { timer, at: nowMs() + delayMs }
  }

  function nextBackoff(): number {
    // With the defaults, successive calls give 15, 30, 60 and then 120 minutes. `retries` goes on
    // counting, but the exponent stops at 8.
    const exponent = Math.min(retries++, MAX_BACKOFF_EXPONENT)
    return backOffMs(exponent, { baseMs: durations.retryBaseMs, maxMs: durations.retryMaxMs })
  }

  /** Times in the future (a clock set back, an imported point) would put off every backup until then. */
  async function lastBackupTime(): Promise<number | null> {
    const { backups, points } = await options.backupService.status()
    const times = (backups ?? points ?? []).map(({ createdAt }) => Date.parse(createdAt))
    const now = nowMs()
    const past = [...times, lastCompletedCheckAt ?? Number.NaN].filter((time) => time <= now)
    return past.length > 0 ? Math.max(...past) : null
  }

  async function busyReasons(overdue: boolean): Promise<string[]> {
    // A system that can't tell counts as one in use.
    const idle = overdue || (await Promise.try(getIdleSeconds).catch(() => 0)) >= idleThresholdSeconds
    // An input that wasn't given counts as not busy.
    const reasons = BUSY_INPUTS.filter(([, input]) => options[input]?.()).map(([reason]) => reason)
    return idle ? reasons : [...reasons, 'host-active']
  }

  async function check(): Promise<ScheduleCheck> {
    const last = await lastBackupTime()
    const age = nowMs() - (last ?? createdAtMs)
    // With no earlier backup the first is due at once; its age since `createdAtMs` then only
    // decides whether it is overdue.
    if (last !== null && age < durations.dailyIntervalMs) {
      retries = 0
      return { due: false, nextInMs: durations.dailyIntervalMs - age }
    }
    const reasons = await busyReasons(age >= durations.overdueMs)
    // Being busy has its own fixed delay and uses up no step of the back-off.
    if (reasons.length > 0) return { due: true, deferred: true, reasons, nextInMs: durations.busyRetryMs }
    const result = await options.createAutomaticBackup()
    if (result.deferred) {
      const reason = result.reason ?? 'maintenance'
      return { due: true, deferred: true, reasons: [reason], nextInMs: nextBackoff(), result }
    }
    retries = 0
    lastCompletedCheckAt = nowMs()
    return { due: true, deferred: false, nextInMs: durations.dailyIntervalMs, result }
  }

  function failed(error: unknown): ScheduleCheck {
    try {
      options.onError?.(error)
    } catch {
      // The next attempt must be armed all the same.
    }
    return { due: true, deferred: true, failed: true, reasons: ['failed'], nextInMs: nextBackoff(), error }
  }

  function runNow(): Promise<ScheduleCheck> {
    return checking.run(async () => {
      // A failed check becomes an ordinary outcome, so the next timer is armed in every case and
      // the timer callback can ignore the promise.
      const outcome = await check().catch(failed)
      arm(outcome.nextInMs)
      return outcome
    })
  }

  return Object.freeze({
    runNow,
    start(): void {
      // A second start leaves the armed timer alone instead of putting the check off again.
      if (!stopped) return
      stopped = false
      arm(durations.initialDelayMs)
    },
    stop(): void {
      // The flag also keeps a check that is still running from arming a timer when it ends.
      stopped = true
      disarm()
    },
    status: () =>
      Object.freeze({
        stopped,
        running: checking.current !== null,
        retries,
        nextRunAt: armed?.at ?? null,
        lastCompletedCheckAt,
      }),
  })
}

export type StateBackupScheduler = ReturnType<typeof createStateBackupScheduler>
