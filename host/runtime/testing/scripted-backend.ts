/*
 * Plays a backend in which commands and apps run only in name. Each start gives a `ScriptedHandle`
 * and keeps it in `handles`, where a test can find it, end it with the status it wants, or see why
 * it was cancelled.
 */
import { ExecutionLogBuffer } from '../backend/execution-log-buffer.ts'
import {
  type CommandOptions,
  ExecutionBackend,
  ExecutionHandle,
  type ExecutionResult,
  type ExecutionStatus,
  type FinalHandleState,
  type HandleKind,
  makeExecutionResult,
  type PublishedEndpoint,
  validatePublishedEndpoint,
} from '../contract/execution-contract.ts'

/** Work that ends only when it is told to. */
export class ScriptedHandle extends ExecutionHandle {
  readonly id = 'handle'
  readonly state = 'running'
  readonly logs = new ExecutionLogBuffer()
  /**
   * This runs before the constructor's body has set `kind`, so `getStatus` must not depend on the
   * fields set there.
   */
  readonly started = Promise.resolve(this.getStatus())
  readonly reasons: (string | undefined)[] = []
  readonly kind: HandleKind
  readonly publishedEndpoint: PublishedEndpoint | null
  readonly #result = Promise.withResolvers<ExecutionResult>()
  readonly result = this.#result.promise

  constructor(kind: HandleKind, endpoint: PublishedEndpoint | null = null) {
    super()
    this.kind = kind
    this.publishedEndpoint = endpoint
  }

  override getStatus(): ExecutionStatus {
    return { processId: 7 } as ExecutionStatus
  }

  /**
   * Only the reason 'stopped' gives that status; any other, or none, counts as success.
   */
  override async cancel({ reason }: { reason?: string } = {}): Promise<ExecutionResult> {
    this.reasons.push(reason)
    this.end(reason === 'stopped' ? 'stopped' : 'succeeded')
    return this.result
  }

  /**
   * A promise settles once, so the first end decides: cancelling later records its reason but
   * returns the earlier result.
   */
  end(status: FinalHandleState, exitCode = 0): void {
    const { id, kind } = this
    this.#result.resolve(
      makeExecutionResult({ id, kind, status, exitCode, startedAt: new Date().toISOString() }),
    )
  }
}

/** Starts whatever it is asked to, but nothing real. Its apps answer on the port that they are given. */
export class ScriptedBackend extends ExecutionBackend {
  override readonly kind = 'microsandbox'
  readonly handles: ScriptedHandle[] = []
  readonly #appPort: number
  projectStops = 0

  /**
   * The port is only published, never listened on here; a test whose app must answer passes a real
   * server's port.
   */
  constructor(appPort = 9) {
    super()
    this.#appPort = appPort
  }

  override startShell(script: string, _options?: CommandOptions): ScriptedHandle {
    // This one script text lets a test see a start that fails: it throws at once and adds no
    // handle.
    if (script === 'refused') throw new Error('no room')
    return this.#add(new ScriptedHandle('command'))
  }

  override spawnApp(): ScriptedHandle {
    const endpoint = validatePublishedEndpoint({ port: this.#appPort, guestPort: 3000 })
    return this.#add(new ScriptedHandle('app', endpoint))
  }

  override stopApp(handle: ExecutionHandle): Promise<ExecutionResult> {
    return handle.stop()
  }

  /**
   * Only counts the call; the handles stay as they are, and a test ends them itself.
   */
  override async stopProject(): Promise<never> {
    this.projectStops++
    return undefined as never
  }

  #add(handle: ScriptedHandle): ScriptedHandle {
    this.handles.push(handle)
    return handle
  }
}
