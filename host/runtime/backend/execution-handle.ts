/*
 * Runs one program in a guest and turns its event stream into a status, logs and one final result.
 * `run` gets the sandbox, starts the program and follows its events until the stream ends, while a
 * timeout, an exceeded limit or an outside caller cuts in through `cancel`. Both paths meet in
 * `#finish`, where the first final state wins. `#cancelReason` is set before a cancel waits for
 * anything, so a run that ends meanwhile reports that reason. `started` rejects when the program
 * never got going, but `result` is never rejected: failures are read from its status.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ExecEvent, ExecStream, RunningSandbox } from '../../../platform/sandbox/sandbox.ts'
import { withDeadline } from '../../core/async/deadline.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { redactText } from '../../core/redaction.ts'
import {
  type BackendState,
  ExecutionContractError,
  ExecutionHandle,
  type ExecutionResult,
  type ExecutionStatus,
  type FinalHandleState,
  type HandleKind,
  type HandleState,
  isFinalHandleState,
  makeExecutionResult,
  type PublishedEndpoint,
  type ValidAppOptions,
  type ValidCommandOptions,
} from '../contract/execution-contract.ts'
import { GUEST_BIND_HOST, GUEST_WORKSPACE, type GuestLayout, guestBaseEnv } from '../policy/guest-layout.ts'
import { quotaMessages } from '../policy/runtime-quotas.ts'
import type { SourceMeter } from '../source/source-meter.ts'
import type { BackendLimits } from './backend-options.ts'
import { ExecutionLogBuffer } from './execution-log-buffer.ts'

const SIGTERM = 15
/** A process that waits for a disk or a network that hangs can't be killed, only its guest. */
const EXIT_AFTER_KILL_MS = 10_000
const MAX_ERROR = 2000
/** Linux starts no program with a longer argument: the 128 KiB that it allows include the closing NUL. */
const MAX_ARGUMENT_BYTES = 131_071

/** What a piece of work asks of the backend that started it. */
export interface HandleBackend {
  readonly backendState: BackendState
  /**
   * Compared by identity with the sandbox a handle runs in, so that a handle left over from an
   * earlier guest doesn't stop its successor.
   */
  readonly sandbox: RunningSandbox | null
  readonly publishedEndpoint: PublishedEndpoint | null
  readonly guestLayout: GuestLayout
  readonly sourceMeter: SourceMeter
  readonly limits: BackendLimits
  sandboxFor(handle: MicrosandboxExecutionHandle): Promise<RunningSandbox>
  forceStop(reason: string): Promise<void>
  handleFinished(handle: MicrosandboxExecutionHandle): void
}

export type HandleWork = { argv: readonly string[] } & (
  | { kind: 'command'; options: ValidCommandOptions }
  | { kind: 'app'; options: ValidAppOptions }
)

/**
 * Tried in order against each decoded piece of output; the first match becomes the handle's error,
 * unless it has one already.
 */
const HINTS: [pattern: RegExp, message: (backend: HandleBackend) => string][] = [
  [/no space left on device|disk quota exceeded|edquot/i, quotaMessages.disk],
  [
    /resource temporarily unavailable|cannot fork|fork failed/i,
    ({ limits }) => quotaMessages.processes(limits.maxProcesses),
  ],
]

function describeError(error: unknown): string {
  return redactText(errorMessage(error), { maxLength: MAX_ERROR })
}

/**
 * Keeps the three reasons that are final states in themselves and turns everything else into
 * 'canceled', undefined and 'succeeded' included, so that no caller of `cancel` can declare a
 * success.
 */
function finalReason(reason: string | undefined): FinalHandleState {
  return reason === 'timed_out' || reason === 'stopped' || reason === 'failed' ? reason : 'canceled'
}

/** One command, or the app's server, in the guest: with its limits, and with an end that leaves nothing behind. */
export class MicrosandboxExecutionHandle extends ExecutionHandle {
  readonly id: string
  readonly kind: HandleKind
  readonly argv: readonly string[]
  readonly options: ValidCommandOptions | ValidAppOptions
  readonly logs: ExecutionLogBuffer
  readonly started: Promise<ExecutionStatus>
  readonly result: Promise<ExecutionResult>
  readonly startedAt = new Date().toISOString()
  state: HandleState = 'starting'
  processId: number | null = null
  finishedAt: string | null = null
  exitCode: number | null = null
  exitSignal: 'SIGTERM' | 'SIGKILL' | null = null
  error: string | null = null
  publishedEndpoint: PublishedEndpoint | null

  readonly #backend: HandleBackend
  readonly #work: HandleWork
  /**
   * One decoder for each stream: a character's bytes can be split between two events, and output
   * of the other stream may come in between.
   */
  readonly #decoders = { stdout: new TextDecoder(), stderr: new TextDecoder() }
  readonly #started = Promise.withResolvers<ExecutionStatus>()
  readonly #result = Promise.withResolvers<ExecutionResult>()
  #sandbox: RunningSandbox | null = null
  #exec: ExecStream | null = null
  #hasStarted = false
  /**
   * Once set, it outranks the exit code and any error in deciding the final state.
   */
  #cancelReason: FinalHandleState | null = null
  #cancelling: Promise<ExecutionResult> | null = null
  #timer: NodeJS.Timeout | undefined
  /**
   * Does nothing until `#running` replaces it, so `#finish` can call it for a handle that never
   * started.
   */
  #endWatch = () => {}
  #outputBytes = 0
  #outputLimitHit = false

  constructor(backend: HandleBackend, work: HandleWork) {
    super()
    this.#backend = backend
    this.#work = work
    this.kind = work.kind
    this.argv = work.argv
    this.options = work.options
    this.id = `microsandbox-${work.kind}-${randomUUID()}`
    this.publishedEndpoint = work.kind === 'app' ? backend.publishedEndpoint : null
    this.logs = new ExecutionLogBuffer({
      maxBytes: backend.limits.maxLogBytes,
      maxEntries: backend.limits.maxLogEntries,
    })
    this.started = this.#started.promise
    this.result = this.#result.promise
    this.started.catch(() => {
      // Whoever wants to know waits for it; the result tells everyone else.
    })
  }

  override getStatus(): ExecutionStatus {
    const { id, kind, state, processId, publishedEndpoint, startedAt, finishedAt, exitCode, error } = this
    return {
      id,
      kind,
      state,
      argv: [...this.argv],
      cwd: this.options.cwd,
      processId,
      publishedEndpoint: publishedEndpoint && { ...publishedEndpoint },
      startedAt,
      finishedAt,
      exitCode,
      signal: this.exitSignal,
      error,
    }
  }

  override getLogs(options?: { after?: number; limit?: number }) {
    return this.logs.list(options)
  }

  /** Called once by the backend, when it knows the handle. */
  async run(): Promise<void> {
    try {
      const sandbox = await this.#backend.sandboxFor(this)
      // Read again, since the endpoint may have changed while the handle waited for the sandbox.
      if (this.kind === 'app') this.publishedEndpoint = this.#backend.publishedEndpoint
      // A cancel during that wait had no program to kill; the run ends here, before one is
      // started.
      if (this.#cancelReason) return this.#finish(this.#cancelReason)
      this.#sandbox = sandbox
      await this.#follow(await this.#startExec(sandbox))
      // A process can end before its start is reported.
      if (!this.#cancelReason) this.#running()
      // A command killed for running too long ends as 'timed_out' this way, not as the 'failed'
      // that its exit code would give.
      this.#finish(this.#cancelReason ?? this.#outcome())
    } catch (error) {
      // After a forced stop has finished the handle, an error from its broken stream changes
      // nothing.
      if (isFinalHandleState(this.state)) return
      await this.#failed(error)
    }
  }

  #outcome(): FinalHandleState {
    // A server that ends by itself has failed, whatever it says.
    return this.kind === 'command' && this.exitCode === 0 ? 'succeeded' : 'failed'
  }

  async #failed(cause: unknown): Promise<void> {
    // Nobody can tell what still runs in a guest that doesn't answer. Another may have taken its place already.
    const isSilent = hasErrorCode(cause, 'TIMEOUT', 'sandboxNotRunning')
    // `#sandbox` is still null when the wait for the guest itself failed, so such a timeout stops
    // nothing here.
    if (isSilent && this.#sandbox !== null && this.#sandbox === this.#backend.sandbox) {
      await this.#backend.forceStop(`lost ${this.kind}: ${errorMessage(cause)}`)
    }
    this.error ??= describeError(cause)
    // Comes before `#finish` so that those who wait for the start get the original cause; a
    // promise settles once, and the later rejection there has no effect.
    if (!this.#hasStarted) this.#started.reject(cause)
    const timedOut = this.options.timeoutMs > 0 && hasErrorCode(cause, 'execTimeout')
    this.#finish(this.#cancelReason ?? (timedOut ? 'timed_out' : 'failed'))
  }

  async #startExec(sandbox: RunningSandbox): Promise<ExecStream> {
    // Counted in bytes, not characters: 70,000 times 'ä' makes 140,000 bytes and is refused. Index
    // 0 is the program itself.
    const tooLong = this.argv.findIndex((argument) => Buffer.byteLength(argument) > MAX_ARGUMENT_BYTES)
    if (tooLong >= 0) {
      throw new ExecutionContractError(
        `Argument ${tooLong} is longer than ${MAX_ARGUMENT_BYTES} bytes, the most that a program can be given`,
      )
    }
    const { cwd } = this.options
    const [program, ...args] = this.argv
    const starting = sandbox.execStreamWith(program!, {
      args,
      cwd: cwd === '.' ? GUEST_WORKSPACE : `${GUEST_WORKSPACE}/${cwd}`,
      user: 'quorlin',
      env: this.#environment(),
      stdin: 'null',
      maxProcesses: this.#backend.limits.maxProcesses,
    })
    try {
      this.#exec = await withDeadline(
        starting,
        this.#backend.limits.operationTimeoutMs,
        `${this.kind} exec startup`,
      )
    } catch (error) {
      // The deadline only ends the waiting, not the start. A program that comes up after it is
      // killed, and a late rejection is swallowed so that it doesn't go unhandled.
      starting.then(killQuietly, () => {})
      throw error
    }
    // A cancel during the start found no exec to kill, so the kill is made up for here. The stream
    // is still followed to its end, which finishes the run.
    if (this.#cancelReason) killQuietly(this.#exec)
    return this.#exec
  }

  #environment(): Record<string, string> {
    const { guestLayout, limits } = this.#backend
    const app =
      this.#work.kind === 'app'
        ? { HOST: GUEST_BIND_HOST, PORT: String(this.#work.options.guestPort) }
        : undefined
    // Later entries win: the caller's variables can replace those of the guest, but not the scope,
    // the process limit or an app's HOST and PORT.
    return {
      ...guestBaseEnv,
      ...guestLayout.environment,
      ...this.options.env,
      QUORLIN_EXEC_SCOPE: this.id,
      QUORLIN_MAX_PROCESSES: String(limits.maxProcesses),
      ...app,
    }
  }

  async #follow(exec: ExecStream): Promise<void> {
    for await (const event of exec) {
      this.#receive(event)
      // Output that has already arrived would hold the main loop until all of it is redacted and kept.
      await nextTurn()
    }
    // Flushes what the decoders still hold: a character cut off at the end comes out as a
    // replacement character. Without one the text is empty and `#append` drops it.
    this.#append('stdout', this.#decoders.stdout.decode())
    this.#append('stderr', this.#decoders.stderr.decode())
  }

  #receive(event: ExecEvent): void {
    switch (event.type) {
      case 'started':
        this.processId = event.pid
        this.#running()
        break
      case 'exited':
        // Only noted: the run lasts until the stream ends, so output that comes after this event
        // is still logged.
        this.exitCode = event.code
        break
      default:
        // With `stream: true` an unfinished character waits for its remaining bytes: 0xC3 alone
        // gives an empty text, and 0xA4 in the next event completes the 'ä'.
        this.#append(event.type, this.#decoders[event.type].decode(event.data, { stream: true }))
    }
  }

  /**
   * Reached from the 'started' event and again after the stream has ended, in case that event
   * never came; the flag lets only the first call through.
   */
  #running(): void {
    if (this.#hasStarted || isFinalHandleState(this.state)) return
    this.#hasStarted = true
    const { timeoutMs } = this.options
    if (timeoutMs > 0) {
      // Counted from the program's start, so the time that the guest takes to boot isn't charged
      // to it. Being unreferenced, the timer doesn't keep the host process alive.
      this.#timer = setTimeout(() => void this.cancel({ reason: 'timed_out' }), timeoutMs).unref()
    }
    this.#endWatch = this.#backend.sourceMeter.watch((message) => this.#exceeded(message))
    // A cancel may have come first; 'canceling' must not turn back into 'running'.
    if (this.state === 'starting') this.#move('running')
    const status = this.getStatus()
    this.#started.resolve(status)
    this.emit('spawn', status)
  }

  #append(stream: 'stdout' | 'stderr', text: string): void {
    if (text === '') return
    this.#outputBytes += Buffer.byteLength(text)
    this.#log(stream, text)
    this.error ??= HINTS.find(([pattern]) => pattern.test(text))?.[1](this.#backend) ?? null
    const limit = this.#backend.limits.maxCommandOutputBytes
    // With a limit of 1000, 990 bytes followed by 20 make 1010: the second piece is logged whole,
    // then the notice, and the command is cancelled as 'failed'. The flag keeps output that still
    // arrives from repeating this. Apps have no such limit.
    if (this.kind === 'app' || this.#outputLimitHit || this.#outputBytes <= limit) return
    this.#outputLimitHit = true
    const message = quotaMessages.output(this.#outputBytes, limit)
    this.#log('stderr', `\n${message}\n`)
    this.#exceeded(message)
  }

  #log(stream: 'stdout' | 'stderr', text: string): void {
    const entry = this.logs.append(stream, text, { source: this.options.source })
    if (entry) this.emit('log', entry)
  }

  #exceeded(message: string): void {
    if (isFinalHandleState(this.state) || this.#cancelReason) return
    // Replaces an earlier hint, because this is what ends the run. A handle that is already ending
    // keeps its first reason.
    this.error = message
    void this.cancel({ reason: 'failed' })
  }

  override cancel({ reason }: { reason?: string } = {}): Promise<ExecutionResult> {
    if (isFinalHandleState(this.state)) return this.result
    // Later callers share the first cancellation and its reason: a plain cancel after a timeout
    // still ends as 'timed_out'.
    this.#cancelling ??= this.#cancel(finalReason(reason))
    return this.#cancelling
  }

  /**
   * Goes from mild to harsh: SIGTERM for an app, then a kill, then a stop of the whole guest if no
   * result comes in time. Normally it is `run` that finishes the handle, when the stream ends;
   * this method only waits for that.
   */
  async #cancel(reason: FinalHandleState): Promise<ExecutionResult> {
    this.#cancelReason = reason
    this.#move('canceling')
    const { backendState, limits } = this.#backend
    try {
      if (this.#exec && (await this.#endsGracefully(this.#exec))) return await this.result
      if (this.#exec) {
        this.exitSignal = 'SIGKILL'
        killQuietly(this.#exec)
      } else if (backendState !== 'ready') {
        // `run` may still be waiting for a boot, so the handle is finished at once and the wait
        // below finds the result settled.
        this.#finish(reason)
      }
      // Without an exec, a start may still be under way, and that alone can take
      // `operationTimeoutMs` before `run` ends.
      const patience = this.#exec ? EXIT_AFTER_KILL_MS : limits.operationTimeoutMs + limits.stopTimeoutMs
      return await withDeadline(this.result, patience, `${this.kind} cancellation cleanup`)
    } catch (error) {
      this.error ??= describeError(error)
      await this.#backend.forceStop(`stuck ${this.kind} cancellation`)
      this.#finish(reason)
      return this.result
    }
  }

  async #endsGracefully(exec: ExecStream): Promise<boolean> {
    if (this.#work.kind !== 'app') return false
    // Set before the signal goes out, because the program can end, and the result be made, while
    // its delivery is still awaited.
    this.exitSignal = 'SIGTERM'
    try {
      const { operationTimeoutMs } = this.#backend.limits
      await withDeadline(exec.signal(SIGTERM), operationTimeoutMs, `${this.kind} stop signal`)
      await withDeadline(this.result, this.#work.options.stopTimeoutMs, `${this.kind} graceful stop`)
      return true
    } catch {
      // It had its chance; now it is killed.
      return false
    }
  }

  #finish(state: FinalHandleState): void {
    // Makes the end happen once: a forced stop in `#cancel` and the end of the stream in `run` can
    // both arrive here.
    if (isFinalHandleState(this.state)) return
    clearTimeout(this.#timer)
    this.#endWatch()
    // Must come before `#move`, whose 'status' event already carries the time of the end.
    this.finishedAt = new Date().toISOString()
    if (!this.#hasStarted) {
      const message = this.error ?? `Microsandbox ${this.kind} stopped before startup completed`
      this.#started.reject(new ExecutionContractError(message))
    }
    this.#move(state)
    const { id, kind, exitCode, exitSignal: signal, error, startedAt, finishedAt } = this
    const result = makeExecutionResult({
      id,
      kind,
      status: state,
      exitCode,
      signal,
      error,
      startedAt,
      finishedAt,
    })
    this.emit('exit', result)
    // Those who await the result continue only after this synchronous code is done, so the backend
    // has been told by then.
    this.#result.resolve(result)
    this.#backend.handleFinished(this)
  }

  #move(state: HandleState): void {
    this.state = state
    this.emit('status', this.getStatus())
  }
}

function killQuietly(exec: ExecStream): void {
  exec.kill().catch(() => {
    // It was meant to be gone; when its guest is, so is it.
  })
}
