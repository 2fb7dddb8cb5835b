import { type ChildProcess, spawn } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { scriptEnvironment } from '../script-environment.ts'
import {
  buildWatchdogConfig,
  encodeWatchdogConfig,
  type MainWatchdogConfig,
  type MainWatchdogOptions,
} from './watchdog-config.ts'

export interface MainWatchdog {
  readonly child: ChildProcess
  readonly config: MainWatchdogConfig
  /** Gives a sign of life now; false when nobody can hear it. */
  heartbeat(): boolean
  /** Announces an orderly exit. */
  disarm(): void
  /** Runs a step that may hold the event loop for long, without its silence being taken for a hang. */
  whilePaused<T>(run: () => T): T
}

/** Writes or removes a file beside the marker. Without it the application runs on, only less protected. */
function attempt(step: () => void): void {
  try {
    step()
  } catch {
    // The disk may be full or read-only; that must not stop what goes on here.
  }
}

/** Starts the process that brings the application back when this one hangs or crashes. It never waits for it. */
export function startMainWatchdog({
  module,
  ...options
}: MainWatchdogOptions & { module: string }): MainWatchdog {
  const config = buildWatchdogConfig(options)
  attempt(() => rmSync(config.pausePath, { force: true }))
  const child = spawn(process.execPath, [module, '--main-watchdog-worker', encodeWatchdogConfig(config)], {
    detached: true,
    windowsHide: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    env: scriptEnvironment(),
  })
  const input = child.stdin!
  const ignore = () => {}
  child.on('error', ignore)
  input.on('error', ignore)
  child.unref()
  // The pipe is a socket of this process, which would keep it running.
  ;(input as unknown as { unref?: () => void }).unref?.()

  let disarmed = false
  let pauses = 0

  function heartbeat(): boolean {
    if (disarmed || !input.writable) return false
    input.write('HEARTBEAT\n')
    return true
  }

  heartbeat()
  const timer = setInterval(heartbeat, config.heartbeatMs)
  timer.unref()
  child.on('exit', () => clearInterval(timer))

  return {
    child,
    config,
    heartbeat,
    disarm() {
      if (disarmed) return
      disarmed = true
      clearInterval(timer)
      attempt(() => writeFileSync(config.disarmPath, config.disarmToken, { mode: 0o600 }))
      input.end('DISARM\n')
    },
    whilePaused(run) {
      pauses += 1
      if (pauses === 1) attempt(() => writeFileSync(config.pausePath, '', { mode: 0o600 }))
      try {
        return run()
      } finally {
        pauses -= 1
        if (pauses === 0) attempt(() => rmSync(config.pausePath, { force: true }))
      }
    },
  }
}
