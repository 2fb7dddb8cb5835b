/*
 * Runs the page server as a child process and learns its address from what it prints.
 * `startShellDevServer` returns at once with `url` still null; `ready` resolves when the ready
 * line is found and rejects on a failed spawn, an early exit or the deadline. `close` ends the
 * child and gives up waiting after two seconds.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { runWithDeadline, withDeadline } from '../../core/async/deadline.ts'
import { CodedError } from '../../core/coded-error.ts'
import { scriptEnvironment } from '../script-environment.ts'

const READY_MS = 30_000
const CLOSE_MS = 2000
const KEPT_OUTPUT = 4000
/**
 * The slash after the digits keeps a port that was cut between two chunks from matching as a
 * shorter one.
 */
const READY_LINE = /SHELL_DEV_READY:(http:\/\/127\.0\.0\.1:\d+\/)\s/

export interface ShellDevServer {
  /** Null until the server answers. */
  readonly url: string | null
  readonly ready: Promise<void>
  close(): Promise<void>
}

/** The port for the page server of a development run; 0 lets it choose. */
export function readShellDevPort(environment: NodeJS.ProcessEnv): number {
  const given = environment.QUORLIN_SHELL_DEV_PORT
  if (!given) return 0
  const port = Number(given)
  // The digits are checked as well because `Number` alone would also take '1e3' as 1000.
  if (/^\d+$/.test(given) && port <= 65_535) return port
  throw new CodedError('INVALID_ARGUMENT', 'QUORLIN_SHELL_DEV_PORT must be a valid TCP port')
}

export interface ShellDevServerOptions {
  shellFolder: string
  port: number
  environment?: NodeJS.ProcessEnv
  script?: string
  readyTimeoutMs?: number
}

/** Serves the page from its sources, with live reloading, in a process of its own. */
export function startShellDevServer({
  shellFolder,
  port,
  environment = process.env,
  script = join(import.meta.dirname, 'serve-shell.ts'),
  readyTimeoutMs = READY_MS,
}: ShellDevServerOptions): ShellDevServer {
  const child = spawn(environment.QUORLIN_DEV_NODE || process.execPath, [script, shellFolder, String(port)], {
    cwd: shellFolder,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: scriptEnvironment(environment),
  })
  let url: string | null = null
  let closing: Promise<void> | null = null
  // `url` is set before `ready` resolves, so whoever has awaited `ready` finds the address there.
  const ready = readyUrl(child, readyTimeoutMs).then(
    (found) => {
      url = found
    },
    (error) => {
      // After a missed deadline the child may still be running, and nobody would use it.
      child.kill()
      throw error
    },
  )
  // The start-up looks at the outcome only when it needs the page.
  ready.catch(() => {})
  return {
    get url() {
      return url
    },
    ready,
    close() {
      closing ??= end(child)
      return closing
    },
  }
}

function readyUrl(child: ChildProcess, ms: number): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8').on('data', (text: string) => {
      // The ready line can arrive in pieces, so chunks are joined before the search; the cut
      // bounds memory and the error text.
      output = (output + text).slice(-KEPT_OUTPUT)
      const found = READY_LINE.exec(output)?.[1]
      if (found) resolve(found)
    })
  }
  child.on('error', reject)
  // Once the address was found this changes nothing, since a settled promise ignores a later
  // rejection.
  child.on('exit', (status, signal) =>
    reject(new Error(`The shell page server ended early (${status ?? signal}):\n${output}`)),
  )
  const error = () => new Error(`The shell page server did not answer within ${ms}ms:\n${output}`)
  return runWithDeadline(() => promise, { ms, error })
}

async function end(child: ChildProcess): Promise<void> {
  // A child that has ended, or never got a pid, might send no further exit to wait for.
  if (child.exitCode !== null || child.signalCode !== null || child.pid === undefined) return
  const exited = once(child, 'exit')
  child.kill()
  await withDeadline(exited, CLOSE_MS, 'Closing the shell page server').catch(() => {
    // It got its signal; the application doesn't wait longer for it.
  })
}
