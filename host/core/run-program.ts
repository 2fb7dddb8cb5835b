import { type ExecFileException, execFile } from 'node:child_process'
import { CodedError } from './coded-error.ts'

export interface ProgramOptions {
  timeoutMs: number
  /** For each of standard output and standard error; a program that prints more is ended. */
  maxOutputBytes?: number
  /** How long a program that must end has between SIGTERM and SIGKILL. */
  killAfterMs?: number
  env?: NodeJS.ProcessEnv
  cwd?: string
  signal?: AbortSignal
}

export interface ProgramRun {
  /** Null when the process ended without an exit code. */
  status: number | null
  stdout: string
  stderr: string
  /** Why it could not run to its end (`ETIMEDOUT`, `ENOENT`, the abort's reason); an exit code is no such reason. */
  error?: Error
}

/** What a run has to say for itself, the reason of its failure first. */
export function runReport({ error, stderr, stdout, status }: ProgramRun, silent = `exit ${status}`): string {
  return error?.message || stderr.trim() || stdout.trim() || silent
}

export type RunProgram = (
  file: string,
  args: readonly string[],
  options: ProgramOptions,
) => Promise<ProgramRun>

/** Runs a program without input, with limits on time and output. Resolves when it has ended; never rejects. */
export const runProgram: RunProgram = (file, args, options) => {
  const { timeoutMs, maxOutputBytes = 16 * 1024 * 1024, killAfterMs = 5000, env, cwd, signal } = options
  if (signal?.aborted) return Promise.resolve({ status: null, stdout: '', stderr: '', error: signal.reason })
  return new Promise<ProgramRun>((resolve) => {
    let endedBecause: Error | undefined
    let forcedKill: NodeJS.Timeout | undefined
    const settings = { env, cwd, windowsHide: true, maxBuffer: maxOutputBytes }
    const child = execFile(file, args, settings, (failure, stdout, stderr) => {
      clearTimeout(timeout)
      clearTimeout(forcedKill)
      signal?.removeEventListener('abort', abort)
      resolve({ status: exitCode(failure), stdout, stderr, error: endedBecause ?? startError(failure) })
    })
    child.stdin?.destroy()

    function end(reason: Error): void {
      if (endedBecause) return
      endedBecause = reason
      child.kill()
      forcedKill = setTimeout(() => {
        child.kill('SIGKILL')
        // A process that it started may hold the pipes open for ever.
        child.stdout?.destroy()
        child.stderr?.destroy()
      }, killAfterMs)
    }
    const abort = () => end(signal?.reason)
    const timeout = setTimeout(() => end(new CodedError('ETIMEDOUT', `spawn ${file} ETIMEDOUT`)), timeoutMs)
    signal?.addEventListener('abort', abort)
  }).catch((error) => ({ status: null, stdout: '', stderr: '', error }))
}

function exitCode(failure: ExecFileException | null): number | null {
  if (!failure) return 0
  return typeof failure.code === 'number' ? failure.code : null
}

function startError(failure: ExecFileException | null): Error | undefined {
  return typeof failure?.code === 'string' ? failure : undefined
}
