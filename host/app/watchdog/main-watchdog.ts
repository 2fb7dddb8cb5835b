/*
 * Watches the main process from a separate process and starts the application again when it hangs
 * or dies without a goodbye. Heartbeats arrive as lines on standard input; a timer weighs them,
 * the pause file and the life of the parent. A verdict to intervene stops the timer, ends a
 * hanging process tree, leaves a recovery marker and relaunches if the restart budget allows. A
 * goodbye, as a line or as a token in a file, ends the watch without any of this.
 */
import { spawn } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { scriptEnvironment } from '../script-environment.ts'
import { linuxLogindClosing, linuxSessionEnding } from './linux-session.ts'
import { isProcessAlive, terminateMainProcessTree } from './process-tree.ts'
import type { RecoveryMarker } from './recovery-marker.ts'
import { claimRestartBudget } from './restart-budget.ts'
import { decodeWatchdogConfig, type MainWatchdogConfig } from './watchdog-config.ts'
import { waitForWindowsProcessExit } from './windows-processes.ts'

export interface WatchdogMoment {
  now: number
  lastTick: number
  lastHeartbeat: number
  timeoutMs: number
  parentAlive: boolean
}

type Intervention = 'heartbeat-timeout' | 'parent-exited'

export function mainWatchdogDecision({
  now,
  lastTick,
  lastHeartbeat,
  timeoutMs,
  parentAlive,
}: WatchdogMoment): 'timer-drift' | 'wait' | Intervention {
  // This process stood still itself, as in a sleep of the computer: it can't tell who was silent. After a sleep just
  // short of the time-out, the last heartbeat would already be too old.
  if (now - lastTick > timeoutMs / 2) return 'timer-drift'
  // A dead parent is reported before its silence is judged, as there is no longer a process tree
  // to end.
  if (!parentAlive) return 'parent-exited'
  return now - lastHeartbeat <= timeoutMs ? 'wait' : 'heartbeat-timeout'
}

export async function runMainWatchdogWorker(encodedConfig: string): Promise<void> {
  const config = decodeWatchdogConfig(encodedConfig)
  if (!config) process.exit(2)
  // Being told to end says nothing about the main process, so the watchdog leaves without a marker
  // or a relaunch.
  for (const signal of ['SIGTERM', 'SIGHUP', 'SIGINT'] as const) process.on(signal, () => process.exit(0))

  // Stays false until the login service has answered, and also when it can't tell.
  let closingAtStart = false
  if (process.platform === 'linux') {
    linuxLogindClosing().then((closing) => {
      closingAtStart = closing === true
    })
  }

  let lastHeartbeat = Date.now()
  let lastTick = Date.now()
  let parentGoneAt: number | null = null
  let saidGoodbye = false
  let connected = true

  process.stdin.setEncoding('utf8')
  process.stdin.on('data', (text: string) => {
    for (const line of text.split(/\r?\n/)) {
      if (line === 'HEARTBEAT') lastHeartbeat = Date.now()
      if (line === 'DISARM') saidGoodbye = true
    }
  })
  // Only the main process holds the other end. Its number alone may already belong to someone else.
  process.stdin.on('close', () => {
    connected = false
  })

  // The file is read anew at each call, so a late goodbye still counts. A file with another token
  // does not disarm this watchdog.
  const disarmed = () => saidGoodbye || readText(config.disarmPath) === config.disarmToken

  function check(): Intervention | null {
    const now = Date.now()
    const parentAlive = connected && isProcessAlive(config!.parentPid)
    // Keeps the moment when the parent was first found gone; later checks must not restart the
    // grace period.
    if (!parentAlive) parentGoneAt ??= now
    // A pause file that is young enough counts as a heartbeat at each check. Once it is older than
    // the limit it no longer helps, so a pause that was never ended can't hide a hang for good.
    if (pausedSince(config!.pausePath, now) <= config!.maxPauseMs) lastHeartbeat = now
    const decision = mainWatchdogDecision({
      now,
      lastTick,
      lastHeartbeat,
      timeoutMs: config!.timeoutMs,
      parentAlive,
    })
    // Set only after the decision, which needs the time of the previous check.
    lastTick = now
    // After a standstill the main process gets a full time-out to report again.
    if (decision === 'timer-drift') lastHeartbeat = now
    if (decision === 'timer-drift' || decision === 'wait') return null
    // A parent that quits on purpose may be seen gone before its goodbye is read. With a grace of
    // 200 ms, checks at 0 and 100 ms do nothing, and the timer looks for a goodbye before each of
    // them.
    const inGrace = decision === 'parent-exited' && now - (parentGoneAt ?? now) < config!.parentExitGraceMs
    return inGrace ? null : decision
  }

  const timer = setInterval(
    () => {
      if (disarmed()) process.exit(0)
      const reason = check()
      if (!reason) return
      // Intervening takes longer than one tick, and a second one must not begin meanwhile.
      clearInterval(timer)
      void intervene(reason)
    },
    Math.min(config.heartbeatMs, 1000),
  )

  async function intervene(reason: Intervention): Promise<void> {
    try {
      if (process.platform === 'linux' && (await linuxSessionEnding(closingAtStart))) return
      await relaunchMainProcess(config!, reason, disarmed)
    } finally {
      // Reached after the early return and after a failure too, so the watchdog does not stay
      // behind.
      process.exit(0)
    }
  }
}

async function relaunchMainProcess(
  config: MainWatchdogConfig,
  reason: Intervention,
  disarmed: () => boolean,
): Promise<void> {
  if (reason === 'heartbeat-timeout') await terminateMainProcessTree(config.parentPid)
  else if (process.platform === 'win32') await waitForWindowsProcessExit(config.parentPid)
  // It may have come to itself meanwhile and quit.
  if (disarmed()) return
  const now = Date.now()
  // Claimed only after the last look for a goodbye, so a quit uses up no attempt.
  const { allowed, attempt } = claimRestartBudget(config, now)
  const marker: RecoveryMarker = {
    version: 1,
    recoveredAt: new Date(now).toISOString(),
    reason: allowed ? reason : 'restart-budget-exhausted',
    heartbeatTimeoutMs: config.timeoutMs,
    relaunchAttempt: attempt,
  }
  // Written before the start, so that the new process can find it, and also when the budget
  // refuses one.
  writeJsonAtomic(config.markerPath, marker)
  if (allowed) await startApplication(config)
}

function startApplication({ executable, argv, cwd }: MainWatchdogConfig): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  // Detached and without shared streams, the application can outlive the watchdog, which exits as
  // soon as this promise settles.
  const child = spawn(executable, argv, { cwd, detached: true, stdio: 'ignore', env: scriptEnvironment() })
  child.on('spawn', resolve)
  // The marker stands already; the person finds it at the next start.
  child.on('error', () => resolve())
  child.unref()
  return promise
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    // A missing or unreadable file gives null, which equals no token and so means not disarmed.
    return null
  }
}

function pausedSince(path: string, now: number): number {
  const pause = statSync(path, { throwIfNoEntry: false })
  // Without a file the pause is infinitely old and exceeds any finite limit. The age runs from the
  // last change to the file, so writing it again renews the pause.
  return pause ? now - pause.mtimeMs : Infinity
}

const [mode, encodedConfig = ''] = process.argv.slice(2)
// Importing the module for its functions starts nothing; the argument makes this process a worker.
if (mode === '--main-watchdog-worker') await runMainWatchdogWorker(encodedConfig)
