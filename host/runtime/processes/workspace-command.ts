/*
 * Runs one program or Bash script through an execution backend and turns whatever happens into a
 * single result. The constructor checks the input; start asks the backend for a handle and follows
 * its logs, status and result. A normal exit, a timeout, an abort and a cancel all meet in
 * #finish, where the first to arrive settles the promise and the rest do nothing. A termination is
 * noted before the guest is told, so it outranks the status that the backend reports. Listeners
 * get a status event at each change of state.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { parseCommandArgv } from '../../core/app-config/app-runtime-config.ts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { ExecutionLogBuffer } from '../backend/execution-log-buffer.ts'
import {
  type ExecutionBackend,
  type ExecutionHandle,
  type ExecutionLogEntry,
  type ExecutionResult,
  type HandleState,
  isFinalHandleState,
  requireExecutionBackend,
  validateCwd,
} from '../contract/execution-contract.ts'

export type CommandState = 'idle' | HandleState
type Termination = 'canceled' | 'timed_out'

export interface CommandOptions {
  command: string | readonly string[]
  cwd?: string
  env?: Record<string, string>
  timeoutMs?: number
  signal?: AbortSignal
}

export interface ProjectCommandOptions extends CommandOptions {
  backend: ExecutionBackend
  shell?: boolean
  source?: string
  maxLogBytes?: number
  maxLogEntries?: number
}

export interface WorkspaceCommandResult {
  id: string
  command: string[]
  cwd: string
  pid: number | null
  status: CommandState
  stdout: string
  stderr: string
  exitCode: number | null
  signal: string | null
  timedOut: boolean
  cancelled: boolean
  error: string | null
  startedAt: string | null
  finishedAt: string | null
  durationMs: number | null
}

export interface CommandStatus {
  id: string
  state: CommandState
  command: string[]
  cwd: string
  pid: number | null
  startedAt: string | null
  finishedAt: string | null
  exitCode: number | null
  signal: string | null
  error: string | null
}

/**
 * A list of arguments counts as empty here and is refused. Trimming serves the check only; the
 * script is passed on as it was given.
 */
function shellScript(command: CommandOptions['command']): string {
  const script = typeof command === 'string' ? command : ''
  if (script.trim() === '' || script.includes('\0')) {
    throw new CodedError('INVALID_INPUT', 'Workspace Bash script must be non-empty and contain no NUL bytes')
  }
  return script
}

/** One program or Bash script in the guest, from its start to its one result. */
export class ProjectCommand extends EventEmitter<{ status: [CommandStatus]; log: [ExecutionLogEntry] }> {
  readonly id = randomUUID()
  readonly shell: boolean
  readonly shellScript: string | null
  readonly argv: string[]
  readonly cwd: string
  readonly env: Record<string, string>
  readonly timeoutMs: number
  readonly abortSignal: AbortSignal | undefined
  readonly source: string
  readonly logs: ExecutionLogBuffer
  state: CommandState = 'idle'
  pid: number | null = null
  exitCode: number | null = null
  exitSignal: string | null = null
  error: string | null = null
  startedAt: string | null = null
  finishedAt: string | null = null
  handle: ExecutionHandle | null = null
  /**
   * Only resolves: failures, timeouts and cancellations arrive as a status in the result, so
   * nobody has to catch it.
   */
  readonly result: Promise<WorkspaceCommandResult>
  readonly #backend: ExecutionBackend
  readonly #settle: (result: WorkspaceCommandResult) => void
  #termination: Termination | null = null
  #cancelling: Promise<unknown> | null = null
  #timer: NodeJS.Timeout | undefined
  /**
   * One function kept in a field, so that #finish can remove the same listener that start added.
   * Nobody awaits it, so the rejection of a failed cancel is swallowed here.
   */
  readonly #onAbort = () => void this.#terminate('canceled').catch(() => {})

  constructor(options: ProjectCommandOptions) {
    super()
    this.#backend = requireExecutionBackend(options.backend)
    this.shell = options.shell ?? false
    this.shellScript = this.shell ? shellScript(options.command) : null
    this.argv = this.shellScript
      ? ['/bin/bash', '-lc', this.shellScript]
      : [...parseCommandArgv(options.command, 'Workspace command')]
    this.cwd = validateCwd(options.cwd ?? '.')
    this.env = options.env ?? {}
    // Missing, zero, negative and non-numeric limits all become 0, which means no timer: -5 gives
    // 0, 250 stays 250.
    this.timeoutMs = Math.max(0, Number(options.timeoutMs) || 0)
    this.abortSignal = options.signal
    this.source = options.source ?? 'command'
    this.logs = new ExecutionLogBuffer({ maxBytes: options.maxLogBytes, maxEntries: options.maxLogEntries })
    const { promise, resolve } = Promise.withResolvers<WorkspaceCommandResult>()
    this.result = promise
    this.#settle = resolve
  }

  /**
   * A refusal by the backend does not throw here but ends the command as failed, so callers learn
   * of it from result.
   */
  start(): this {
    if (this.state !== 'idle') {
      throw new CodedError('INVALID_STATE', 'ProjectCommand can only be started once')
    }
    this.startedAt = new Date().toISOString()
    // Ends before the backend is asked, so handle stays null and nothing has run in the guest.
    if (this.abortSignal?.aborted) {
      this.#termination = 'canceled'
      this.#finish({ status: 'canceled' })
      return this
    }
    this.#move('starting')
    const handle = this.#startHandle()
    if (!handle) return this
    this.handle = handle
    this.pid = handle.getStatus().processId
    this.#follow(handle)
    if (this.timeoutMs > 0) {
      this.#timer = setTimeout(() => void this.#terminate('timed_out').catch(() => {}), this.timeoutMs)
    }
    this.abortSignal?.addEventListener('abort', this.#onAbort, { once: true })
    return this
  }

  /** Fails when the guest could not be told; the command ends all the same. */
  cancel(): Promise<WorkspaceCommandResult> {
    return this.#terminate('canceled')
  }

  status(): CommandStatus {
    const { id, state, cwd, pid, startedAt, finishedAt, exitCode, error } = this
    const command = [...this.argv]
    return { id, state, command, cwd, pid, startedAt, finishedAt, exitCode, signal: this.exitSignal, error }
  }

  getLogs(options?: { after?: number; limit?: number }): ExecutionLogEntry[] {
    return this.logs.list(options)
  }

  #startHandle(): ExecutionHandle | null {
    const { cwd, env, source, timeoutMs } = this
    // Only the sandbox keeps the same limit itself.
    const options = { cwd, env, source, ...(this.#backend.kind === 'microsandbox' ? { timeoutMs } : {}) }
    try {
      return this.shellScript === null
        ? this.#backend.startCommand(this.argv, options)
        : this.#backend.startShell(this.shellScript, options)
    } catch (error) {
      this.error = errorMessage(error)
      this.#finish({ status: 'failed' })
      return null
    }
  }

  #follow(handle: ExecutionHandle): void {
    handle.on('log', (entry) => this.emit('log', this.logs.adopt(entry, this.source)))
    const running = (pid: number | null) => {
      this.pid = pid ?? this.pid
      // Both the status event and started may report the start, and either may come late; the
      // check keeps them from turning canceling or a final state back to running.
      if (this.state === 'starting') this.#move('running')
    }
    handle.on('status', (status) => {
      if (status.state === 'running') running(status.processId)
      else this.pid = status.processId ?? this.pid
    })
    handle.started.then(
      (status) => running(status.processId),
      (error) => {
        // Only noted: the end comes from handle.result, and an earlier error is kept.
        this.error ??= errorMessage(error)
      },
    )
    handle.result.then(
      (result) => this.#finish(result),
      (error) => this.#finish({ status: 'failed', error: errorMessage(error) }),
    )
  }

  /**
   * The first kind wins. If the timeout fires and a cancel follows, the command still ends as
   * timed_out, and both callers wait for the same message to the guest.
   */
  async #terminate(kind: Termination): Promise<WorkspaceCommandResult> {
    if (isFinalHandleState(this.state)) return this.result
    if (this.#termination === null) {
      this.#termination = kind
      this.#move('canceling')
      this.#cancelling = this.#cancelHandle(kind)
    }
    await this.#cancelling
    return this.result
  }

  async #cancelHandle(kind: Termination): Promise<void> {
    try {
      await this.handle?.cancel({ reason: kind })
    } catch (error) {
      this.error ??= errorMessage(error)
      throw error
    } finally {
      // Runs even if the guest could not be told, so result settles all the same. Where the
      // handle's own result came first, this call changes nothing.
      this.#finish({ status: kind })
    }
  }

  #finish(result: Partial<ExecutionResult>): void {
    if (isFinalHandleState(this.state)) return
    clearTimeout(this.#timer)
    this.abortSignal?.removeEventListener('abort', this.#onAbort)
    const now = new Date().toISOString()
    this.exitCode = Number.isInteger(result.exitCode) ? result.exitCode! : null
    this.exitSignal = result.signal ?? null
    this.error = result.error ?? this.error
    this.startedAt = result.startedAt ?? this.startedAt ?? now
    this.finishedAt = result.finishedAt ?? now
    // A termination outranks the backend's status, and the exit code decides only if both are
    // missing: code 0 after a timeout is timed_out, code 0 with no status is succeeded, no code
    // and no status is failed. The other fields are set first because #move sends them to
    // listeners, and #describe comes last because it needs the final state.
    this.#move(this.#termination ?? result.status ?? (this.exitCode === 0 ? 'succeeded' : 'failed'))
    this.#settle(this.#describe())
  }

  #describe(): WorkspaceCommandResult {
    const { state, startedAt, finishedAt } = this
    // Takes state out, since the result carries it as status.
    const { state: _, ...status } = this.status()
    return {
      ...status,
      status: state,
      stdout: this.logs.text('stdout'),
      stderr: this.logs.text('stderr'),
      timedOut: state === 'timed_out',
      cancelled: state === 'canceled',
      durationMs: startedAt && finishedAt ? Date.parse(finishedAt) - Date.parse(startedAt) : null,
    }
  }

  #move(state: CommandState): void {
    this.state = state
    this.emit('status', this.status())
  }
}
