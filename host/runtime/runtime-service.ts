import { join } from 'node:path'
import { runCleanUps } from '../core/async/clean-up.ts'
import { SerialQueue } from '../core/async/serial-queue.ts'
import { abortError, CodedError, errorCode, isAbortError } from '../core/coded-error.ts'
import type {
  AppProcessStatus,
  AppRuntimePhase,
  AppRuntimeStatus,
  RuntimeSetupStatus,
} from '../core/records/runtime-records.ts'
import { redactText } from '../core/redaction.ts'
import type { DiagnosticJournal } from '../workspaces/diagnostics/diagnostic-journal.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import {
  type ExecutionBackend,
  type GuestFilesystem,
  requireExecutionBackend,
  requireGuestFilesystem,
} from './contract/execution-contract.ts'
import { AppRuntime, type IntegrationEnvironment } from './processes/app-runtime.ts'
import { DependencyInstaller } from './processes/dependency-installer.ts'
import type { CommandOptions, ProjectCommand, WorkspaceCommandResult } from './processes/workspace-command.ts'
import { createWorkspaceCommands, type WorkspaceCommands } from './processes/workspace-commands.ts'
import { describeFailure, rootCauseText, wrapFailure } from './runtime-failure.ts'
import type { ReadinessGate, RuntimeSetup } from './setup/runtime-setup.ts'
import type { SourceWork } from './source/source-work.ts'

const MAX_ERROR = 2000
const MAX_TAIL = 8000

export type BackendKind = 'microsandbox' | 'unavailable'

export interface RuntimeOperation {
  intent: number
  name: string
  state: 'starting' | 'stopping' | 'restarting'
  phase: AppRuntimePhase
}

export interface RuntimeServiceOptions {
  paths: Pick<WorkspacePaths, 'sourceDir' | 'runtimeCacheDir'>
  backend: ExecutionBackend
  backendKind?: BackendKind
  runtimeSetup?: RuntimeSetup | null
  sourceWork: SourceWork
  integrationEnv?: IntegrationEnvironment
  diagnostics?: DiagnosticsRecorder
  journal?: DiagnosticJournal
  sendEvent?: (name: 'app-runtime-status', status: AppRuntimeStatus) => void
  onAppReady?: (status: AppRuntimeStatus) => void
  assertStartAllowed?: () => void
}

interface StartOptions {
  install?: boolean
  forceInstall?: boolean
}

/**
 * The runtime of one open app. Operations run one after another; each action of a person takes a new intent
 * number, and whatever an older intent still has in hand ends at its next step.
 */
export class RuntimeService {
  readonly backend: ExecutionBackend
  readonly backendKind: BackendKind
  readonly runtimeSetup: RuntimeSetup | null
  readonly readiness: ReadinessGate
  readonly appRuntime: AppRuntime
  readonly workspaceCommands: WorkspaceCommands
  intent = 0
  readonly #options: RuntimeServiceOptions
  readonly #sourceDir: string
  readonly #dependencies: DependencyInstaller
  #operation: RuntimeOperation | null = null
  readonly #chain = new SerialQueue()
  #bootstrapError: string | null = null
  #setupPreparation: AbortController | null = null
  #disposed = false
  #transition: { intent: number; name: string } | null = null
  #backendRestart: number | null = null

  constructor(options: RuntimeServiceOptions) {
    if (!options.backend) {
      throw new CodedError('INVALID_ARGUMENT', 'RuntimeService requires an execution backend')
    }
    this.#options = options
    this.#sourceDir = options.paths.sourceDir
    this.backend = requireExecutionBackend(options.backend)
    this.backendKind = options.backendKind ?? 'unavailable'
    const setup = options.runtimeSetup ?? null
    this.runtimeSetup = setup
    this.readiness = { assertReady: (label) => setup?.assertReady(label) ?? true }
    this.appRuntime = new AppRuntime({
      backend: this.backend,
      appRoot: this.#sourceDir,
      readiness: this.readiness,
      integrationEnv: options.integrationEnv ?? {},
      sourceSignature: () => this.#backendSignature(),
    })
    this.workspaceCommands = createWorkspaceCommands({ backend: this.backend, readiness: this.readiness })
    this.#dependencies = new DependencyInstaller({
      sourceDir: this.#sourceDir,
      unfinishedInstallPath: join(options.paths.runtimeCacheDir, 'unfinished-install'),
      backend: this.backend,
      commands: this.workspaceCommands,
      journal: options.journal,
    })
    this.appRuntime.on('status', (status) => this.#appChanged(status))
  }

  status(app: AppProcessStatus | undefined = this.appRuntime.status()): AppRuntimeStatus {
    const error = app.error ?? this.#bootstrapError
    return {
      ...app,
      state: this.#operation?.state ?? this.#appState(app),
      rawState: app.state,
      phase: this.#operation?.phase ?? null,
      url: app.previewUrl ?? null,
      error: error && redactText(error, { maxLength: MAX_ERROR }),
    }
  }

  setupStatus({ developmentMode = false } = {}): RuntimeSetupStatus {
    return (
      this.runtimeSetup?.status() ?? {
        state: 'ready',
        executionAllowed: true,
        doctor: null,
        error: null,
        remediation: null,
        developmentMode,
        updatedAt: new Date().toISOString(),
      }
    )
  }

  async prepareSetup({ onStatus = () => {} }: { onStatus?: (status: RuntimeSetupStatus) => void } = {}) {
    const setup = this.runtimeSetup
    if (!setup) return this.setupStatus()
    this.#setupPreparation?.abort()
    const preparation = new AbortController()
    this.#setupPreparation = preparation
    setup.on('status', onStatus)
    try {
      const status = await setup.prepare({ signal: preparation.signal })
      onStatus(status)
      return status
    } finally {
      setup.off('status', onStatus)
      if (this.#setupPreparation === preparation) this.#setupPreparation = null
    }
  }

  logs(limit: unknown = 300) {
    return this.appRuntime.logs({ limit: Math.min(2000, Math.max(1, Math.trunc(Number(limit)) || 300)) })
  }

  isBusy(): boolean {
    return this.#operation !== null || ['starting', 'stopping'].includes(this.rawState())
  }

  rawState(): AppProcessStatus['state'] {
    return this.appRuntime.status().state
  }

  async start({ install = true, forceInstall = false }: StartOptions = {}): Promise<AppRuntimeStatus> {
    const intent = this.nextIntent()
    await this.enqueue({ intent, name: 'start', state: 'starting', phase: 'preparing app' }, () =>
      this.startUnlocked({ install, forceInstall, intent }),
    )
    return this.status()
  }

  async stop(): Promise<AppRuntimeStatus> {
    const intent = this.nextIntent()
    this.closeForegroundCommands(intent, 'stopping')
    const stopped = this.requestOrderedStop()
    await this.enqueue(
      { intent, name: 'stop', state: 'stopping', phase: 'stopping app process' },
      () => stopped,
    )
    return this.status()
  }

  async restart(): Promise<AppRuntimeStatus> {
    const intent = this.nextIntent()
    this.closeForegroundCommands(intent, 'restarting')
    const stopped = this.requestOrderedStop()
    await this.enqueue(
      { intent, name: 'restart', state: 'restarting', phase: 'stopping app process' },
      async () => {
        await stopped
        this.assertIntent(intent)
        return this.startUnlocked({ intent })
      },
    )
    return this.status()
  }

  async restartIfBackendChanged(): Promise<AppRuntimeStatus | null> {
    const isLive = () => this.#transition === null && this.status().state === 'live'
    if (!isLive()) return null
    const signature = await this.#backendSignature()
    if (signature === this.appRuntime.startedSource || !isLive()) return null
    const restarting = this.restart()
    const { intent } = this
    this.#backendRestart = intent
    try {
      return await restarting
    } finally {
      if (this.#backendRestart === intent) this.#backendRestart = null
    }
  }

  async cancelBackendRestart(): Promise<AppRuntimeStatus | null> {
    return this.#backendRestart === this.intent ? this.stop() : null
  }

  /** Runs the step behind all earlier ones; a step whose intent is outdated by then is skipped. */
  enqueue<T>(operation: RuntimeOperation, step: () => Promise<T>): Promise<T | AppRuntimeStatus> {
    return this.serialize(async () => {
      const { intent, name } = operation
      if (intent !== this.intent) {
        this.reopenForegroundCommands(intent)
        return this.status()
      }
      this.#operation = { ...operation }
      const { backendKind: backend } = this
      const entry = this.#options.journal?.startOperation({
        subsystem: 'runtime',
        operation: name,
        message: `Runtime ${name}`,
        detail: { backend, intent },
      })
      this.#sendStatus()
      try {
        const result = await step()
        const state = (result as { state?: unknown } | null | undefined)?.state ?? this.status().state
        entry?.succeed({ message: `Runtime ${name} completed`, detail: { state } })
        return result
      } catch (error) {
        entry?.fail({
          message: `Runtime ${name} failed`,
          detail: {
            code: errorCode(error),
            ...describeFailure(error),
            state: this.status(),
            outputTail: this.#outputTail(),
          },
        })
        throw error
      } finally {
        if (this.#operation?.intent === intent) this.#operation = null
        this.reopenForegroundCommands(intent)
        this.#sendStatus()
      }
    })
  }

  serialize<T>(step: () => Promise<T>): Promise<T> {
    return this.#chain.run(step)
  }

  nextIntent(): number {
    this.#bootstrapError = null
    this.#dependencies.abort()
    return ++this.intent
  }

  assertIntent(intent: number): void {
    if (intent !== this.intent) throw abortError('Runtime operation was superseded')
  }

  updateOperation(intent: number, fields: Partial<RuntimeOperation>): void {
    if (this.#operation?.intent !== intent) return
    Object.assign(this.#operation, fields)
    this.#sendStatus()
  }

  closeForegroundCommands(intent: number, name = 'transitioning'): number {
    this.#transition = { intent, name }
    return intent
  }

  reopenForegroundCommands(intent: number): void {
    if (this.#transition?.intent === intent) this.#transition = null
  }

  /** The body of a start, for whoever is already on the chain. */
  async startUnlocked({
    install = true,
    forceInstall = false,
    intent = this.intent,
  }: StartOptions & { intent?: number } = {}): Promise<AppRuntimeStatus> {
    this.assertIntent(intent)
    try {
      this.#options.assertStartAllowed?.()
      return this.status(await this.#startApp({ install, forceInstall, intent }))
    } catch (error) {
      if (intent !== this.intent || isAbortError(error)) return this.status()
      this.#bootstrapError = rootCauseText(error)
      throw error
    }
  }

  async #startApp({ install, forceInstall, intent }: Required<StartOptions> & { intent: number }) {
    try {
      if (install) await this.ensureDependencies({ force: forceInstall, intent })
      this.assertIntent(intent)
      this.updateOperation(intent, { phase: 'starting app process' })
      return await this.appRuntime.start()
    } catch (error) {
      throw wrapFailure('APP_START_FAILED', error)
    }
  }

  invalidateDependencies(): void {
    this.#dependencies.invalidate()
  }

  async requestStop(): Promise<AppProcessStatus> {
    this.#dependencies.abort()
    return this.appRuntime.stop()
  }

  requestOrderedStop(): Promise<AppProcessStatus> {
    const stopped = this.workspaceCommands.cancelAll().then(() => this.requestStop())
    stopped.catch(() => {
      // The operation on the chain reports it; until its turn comes nobody else listens.
    })
    return stopped
  }

  async stopWorkloads({ intent = this.intent, name = 'quiescing' } = {}): Promise<void> {
    this.closeForegroundCommands(intent, name)
    // A newer action may have started the app while an earlier step ran.
    for (const stop of [
      () => this.workspaceCommands.cancelAll(),
      () => this.appRuntime.stop(),
      () => this.backend.stopProject(),
    ]) {
      this.assertIntent(intent)
      await stop()
    }
  }

  ensureDependencies({ force = false, intent = this.intent } = {}): Promise<WorkspaceCommandResult | null> {
    const progress = (phase?: AppRuntimePhase) => {
      this.assertIntent(intent)
      if (phase) this.updateOperation(intent, { phase })
    }
    return this.#dependencies.ensure(progress, { force })
  }

  startForegroundBash(options: CommandOptions): ProjectCommand {
    this.#options.assertStartAllowed?.()
    this.#guardForeground('Bash')
    return this.workspaceCommands.startWorkspaceShell(options)
  }

  runForegroundBash(options: CommandOptions): Promise<WorkspaceCommandResult> {
    return this.startForegroundBash(options).result
  }

  startForegroundCommand(options: CommandOptions): ProjectCommand {
    this.#options.assertStartAllowed?.()
    this.#guardForeground('command execution')
    return this.workspaceCommands.startWorkspaceCommand(options)
  }

  readonly readGuestFile = this.#guestOperation('readGuestFile', 'file reading')
  readonly writeGuestFile = this.#guestOperation('writeGuestFile', 'file writing')
  readonly makeGuestDirectory = this.#guestOperation('makeGuestDirectory', 'directory creation')
  readonly listGuestDirectory = this.#guestOperation('listGuestDirectory', 'directory listing')
  readonly statGuestPath = this.#guestOperation('statGuestPath', 'file inspection')
  readonly guestPathExists = this.#guestOperation('guestPathExists', 'file inspection')
  readonly assertGuestPathAccess = this.#guestOperation('assertGuestPathAccess', 'file access')

  #guestOperation<K extends keyof GuestFilesystem>(name: K, label: string): GuestFilesystem[K] {
    const operation = async (...args: unknown[]) => {
      this.#guardForeground(label)
      const files = requireGuestFilesystem(this.backend)
      return (files[name] as (...given: unknown[]) => unknown)(...args)
    }
    return operation as GuestFilesystem[K]
  }

  #guardForeground(label: string): void {
    if (this.#transition) {
      const message = `Runtime is ${this.#transition.name}; retry ${label} when the app is live.`
      throw new CodedError('RUNTIME_TRANSITION_BUSY', message, { retryable: true })
    }
    if (this.#disposed) {
      throw new CodedError('RUNTIME_UNAVAILABLE', `Runtime is disposed; ${label} is unavailable.`)
    }
    if (this.backendKind !== 'microsandbox') {
      throw new CodedError('RUNTIME_UNAVAILABLE', `Secure guest ${label} is unavailable.`)
    }
    this.readiness.assertReady(label)
  }

  async prepareProject({ projectId }: { projectId: string }): Promise<void> {
    if (this.backendKind === 'unavailable') return
    await this.backend.prepareProject({ projectId, workspaceHostPath: this.#sourceDir })
  }

  async disposeWorkloads(): Promise<void> {
    this.closeForegroundCommands(this.nextIntent(), 'shutting down')
    this.#setupPreparation?.abort()
    await runCleanUps(
      [() => this.workspaceCommands.dispose(), () => this.appRuntime.dispose(), () => this.#chain.settled()],
      'Runtime workloads did not dispose cleanly',
    )
  }

  async disposeBackend(): Promise<void> {
    await this.backend.dispose()
    this.#disposed = true
  }

  #appState({ state }: AppProcessStatus): AppRuntimeStatus['state'] {
    if (state === 'running') return 'live'
    if (state === 'failed') return 'crashed'
    return state === 'stopped' && this.#bootstrapError !== null ? 'crashed' : state
  }

  #backendSignature(): Promise<string> {
    return this.#options.sourceWork.run('backendSignature', this.#sourceDir)
  }

  #sendStatus(app?: AppProcessStatus): void {
    this.#options.sendEvent?.('app-runtime-status', this.status(app))
  }

  #appChanged(app: AppProcessStatus): void {
    this.#sendStatus(app)
    if (app.state === 'running') this.#options.onAppReady?.(this.status(app))
    if (app.state !== 'failed') return
    this.#options.diagnostics?.record({
      kind: 'app-runtime',
      operation: 'process-crash',
      level: 'error',
      message: app.error ?? 'Generated app process crashed.',
      detail: { status: this.status(app), outputTail: this.#outputTail() },
    })
  }

  #outputTail(): string {
    return this.appRuntime
      .logs({ limit: 50 })
      .map(({ text }) => text)
      .join('')
      .slice(-MAX_TAIL)
  }
}
