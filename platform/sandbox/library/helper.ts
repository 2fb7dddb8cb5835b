import { execFile } from 'node:child_process'
import { createRequire } from 'node:module'
import { setImmediate as nextTurn } from 'node:timers/promises'

let agentPath: string | null = null

/** The path of the agent, pid 1 of every guest. */
export function setRuntimeLibkrunfwPath(path: string): void {
  agentPath = path
}

export function guestAgentPath(): string {
  if (!agentPath) throw new Error('The file that guests start from was not set')
  return agentPath
}

export function helperPath(): string {
  const path = process.env.MSB_PATH
  if (!path) throw new Error('MSB_PATH names no helper')
  return path
}

/** The platform package's part of the library, which holds the running guests. */
export function loadBinding(): typeof import('./guest-link.ts') {
  const path = process.env.MSB_BINDING_PATH
  if (!path) throw new Error('MSB_BINDING_PATH names no binding')
  return createRequire(import.meta.url)(path)
}

let lastTurn: Promise<void> = Promise.resolve()

/** Runs the helper for work on files that belong to the guest's user ids; resolves with what it prints. */
export async function runHelper(...words: string[]): Promise<string> {
  // Each spawn holds the main loop, so those that are wanted at once get a turn each.
  lastTurn = lastTurn.then(() => nextTurn())
  await lastTurn
  return new Promise((resolve, reject) => {
    execFile(helperPath(), words, { maxBuffer: 1024 * 1024 }, (error, stdout, stderr) => {
      if (error) reject(new Error(stderr.trim() || error.message))
      else resolve(stdout)
    })
  })
}
