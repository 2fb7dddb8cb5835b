import { createRequire } from 'node:module'
import { runProgram } from './run-program.ts'

const preflights = new Map<string, Promise<void>>()

/** Loads a binding in a process of its own first: what the system does at a first load is done by then. */
export function preflightNativeAddon(path: string, { timeoutMs = 60_000 } = {}): Promise<void> {
  // A binding that is a script has no native library to load.
  if (!path.endsWith('.node')) return Promise.resolve()
  const known = preflights.get(path)
  if (known) return known
  const { NODE_OPTIONS, NODE_PATH, ...env } = process.env
  const program = 'for (const file of process.argv.slice(1)) try { require(file) } catch {} process.exit(0)'
  // The result doesn't matter: the real load follows and reports its own failure.
  const preflight = runProgram(process.execPath, ['-e', program, path], {
    env,
    timeoutMs,
    killAfterMs: 0,
  }).then(() => {})
  preflights.set(path, preflight)
  return preflight
}

type Pause = <T>(step: () => T) => T
let watchdogPause: Pause = (step) => step()

export function setWatchdogPauseHook(pause: Pause): void {
  watchdogPause = pause
}

/** A slow first load must not look like a main process that hangs. */
export function whileWatchdogPaused<T>(step: () => T): T {
  return watchdogPause(step)
}

export async function loadNativeAddon(path: string): Promise<unknown> {
  await preflightNativeAddon(path)
  return whileWatchdogPaused(() => createRequire(import.meta.url)(path))
}
