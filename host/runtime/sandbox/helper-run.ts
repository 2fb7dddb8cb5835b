import { type ExecFileException, execFile } from 'node:child_process'
import { CodedError } from '../../core/coded-error.ts'

const FORCED_KILL_AFTER_MS = 5000
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024

export interface HelperRun {
  /** Null when the process ended without an exit code. */
  status: number | null
  stdout: string
  stderr: string
  /** Why it could not run to its end; an exit code alone is no such reason. */
  error?: Error
}

/** What a run has to say for itself, the reason of its failure first. */
export function runReport({ error, stderr, stdout, status }: HelperRun, silent = `exit ${status}`): string {
  return error?.message || stderr.trim() || stdout.trim() || silent
}

export type RunHelper = (
  file: string,
  args: readonly string[],
  options: { timeoutMs: number; env?: Record<string, string> },
) => Promise<HelperRun>

/** Runs one of the system's or the sandbox's small programs to its end, whatever that is; never fails. */
export const runHelper: RunHelper = (file, args, { timeoutMs, env }) =>
  new Promise((resolve) => {
    let timedOut = false
    let forcedKill: NodeJS.Timeout | undefined
    const options = { env, windowsHide: true, maxBuffer: MAX_OUTPUT_BYTES }
    const child = execFile(file, args, options, (failure, stdout, stderr) => {
      clearTimeout(timeout)
      clearTimeout(forcedKill)
      const error = timedOut ? new CodedError('ETIMEDOUT', `spawn ${file} ETIMEDOUT`) : startError(failure)
      resolve({ status: exitCode(failure), stdout, stderr, error })
    })
    const timeout = setTimeout(() => {
      timedOut = true
      child.kill()
      forcedKill = setTimeout(() => {
        child.kill('SIGKILL')
        // What it started may hold its output open for ever.
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, FORCED_KILL_AFTER_MS)
    }, timeoutMs)
  })

function exitCode(failure: ExecFileException | null): number | null {
  if (!failure) return 0
  return typeof failure.code === 'number' ? failure.code : null
}

function startError(failure: ExecFileException | null): Error | undefined {
  return typeof failure?.code === 'string' ? failure : undefined
}
