import { CodedError, errorCode, errorMessage } from '../core/coded-error.ts'
import { redactText } from '../core/redaction.ts'
import type {
  AppProcessStatus,
  AppRuntimePhase,
  AppRuntimeStatus,
  RuntimeSetupStatus,
} from '../core/shell-records.ts'
import { loadAppRuntimeConfig } from '../workspaces/app-runtime-config.ts'
import type { DiagnosticJournal } from '../workspaces/diagnostic-journal.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import {
  DependencyNote,
  dependencyFingerprint,
  type GuestImageIdentity,
  hasPackageFile,
  installCommand,
  type PackageManager,
  verifyCommand,
} from './app-dependencies.ts'
import { AppRuntime, type IntegrationEnvironment } from './app-runtime.ts'
import {
  type ExecutionBackend,
  type GuestFilesystem,
  requireExecutionBackend,
  requireGuestFilesystem,
} from './execution-contract.ts'
import { abortError, isAbortError } from './http-health.ts'
import type { ReadinessGate } from './readiness-gate.ts'
import type { RuntimeSetup } from './runtime-setup.ts'
import type { SourceWork } from './source-work.ts'
import type { CommandOptions, ProjectCommand, WorkspaceCommandResult } from './workspace-command.ts'
import { createWorkspaceCommands, type WorkspaceCommands } from './workspace-commands.ts'

const VERIFY_TIMEOUT_MS = 60_000
const INSTALL_TIMEOUT_MS = 20 * 60_000
const MAX_ERROR = 2000
const MAX_STACK = 4000
const MAX_TAIL = 8000

const FAILURES = {
  DEPENDENCIES_FAILED: "Your app's dependencies could not be installed.",
  APP_START_FAILED: 'Your app could not start.',
}

export type BackendKind = 'microsandbox' | 'unavailable'

export interface RuntimeOperation {
  intent: number
  name: string
  state: 'starting' | 'stopping' | 'restarting'
  phase: AppRuntimePhase
}

export interface RuntimeServiceOptions {
  paths: Pick<WorkspacePaths, 'sourceDir'>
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

function rootCause(error: unknown): unknown {
  let cause = error
  while (cause instanceof Error && cause.cause !== undefined && cause.cause !== null) cause = cause.cause
  return cause
}

function describeFailure(error: unknown) {
  const cause = rootCause(error)
  return {
    error: redactText(errorMessage(cause), { maxLength: MAX_ERROR }),
    stack: cause instanceof Error ? cause.stack?.slice(0, MAX_STACK) : undefined,
  }
}

/** Gives an uncoded failure the code and the sentence that a person can do something with. */
function wrapFailure(code: keyof typeof FAILURES, error: unknown): unknown {
  if (isAbortError(error) || errorCode(error) !== null) return error
  return new CodedError(code, FAILURES[code], { userMessage: FAILURES[code], cause: error })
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
  #operation: RuntimeOperation | null = null
  #chain: Promise<unknown> = Promise.resolve()
  #bootstrapError: string | null = null
  #dependenciesInvalidated = false
  #dependencyCommand: AbortController | null = null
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
    this.appRuntime.on('status', (status) => this.#appChanged(status))
  }

  // ---- status and setup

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

  // ---- operations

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
    const result = this.#chain.then(step)
    this.#chain = result.catch(() => {
      // Its caller has the failure; the next operation runs all the same.
    })
    return result
  }

  // ---- intents and transitions

  nextIntent(): number {
    this.#bootstrapError = null
    this.#dependencyCommand?.abort()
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
      this.#bootstrapError = redactText(errorMessage(rootCause(error)), { maxLength: MAX_ERROR })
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
    this.#dependenciesInvalidated = true
  }

  async requestStop(): Promise<AppProcessStatus> {
    this.#dependencyCommand?.abort()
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
    await this.workspaceCommands.cancelAll()
    await this.appRuntime.stop()
    await this.backend.stopProject()
  }

  // ---- dependencies

  async ensureDependencies({
    force = false,
    intent = this.intent,
  } = {}): Promise<WorkspaceCommandResult | null> {
    this.assertIntent(intent)
    if (!hasPackageFile(this.#sourceDir)) return null
    const { packageManager } = await loadAppRuntimeConfig(this.#sourceDir)
    this.updateOperation(intent, { phase: 'checking dependencies' })
    const fingerprint = this.#fingerprint(packageManager)
    if (!force && !this.#dependenciesInvalidated) {
      const note = this.#dependencyNote()
      const marker = (await note?.read()) ?? 'malformed'
      this.assertIntent(intent)
      if (typeof marker === 'object' && marker.state === 'ready' && marker.fingerprint === fingerprint) {
        return null
      }
      if (marker === 'missing' && (await note?.hasUnnotedPackages())) {
        const verified = await this.#verifyDependencies(packageManager, intent)
        if (verified) return verified
      }
    }
    this.assertIntent(intent)
    return this.#installDependencies(packageManager, fingerprint, intent)
  }

  async #verifyDependencies(packageManager: PackageManager, intent: number) {
    this.assertIntent(intent)
    this.updateOperation(intent, { phase: 'verifying existing dependencies' })
    const result = await this.#runDependencyCommand(verifyCommand(packageManager), VERIFY_TIMEOUT_MS)
    this.assertIntent(intent)
    if (result.status !== 'succeeded' || result.exitCode !== 0) return null
    await this.#dependencyNote()?.write('ready', this.#fingerprint(packageManager), packageManager)
    this.#dependenciesInvalidated = false
    return result
  }

  async #installDependencies(packageManager: PackageManager, fingerprint: string, intent: number) {
    this.updateOperation(intent, { phase: 'installing dependencies' })
    const argv = installCommand(packageManager)
    const { manager, install: mode } = packageManager
    const entry = this.#options.journal?.startOperation({
      subsystem: 'runtime',
      operation: 'dependency-install',
      message: `Install app dependencies with ${argv[0]}`,
      detail: { manager, mode },
    })
    const note = this.#dependencyNote()
    let result: WorkspaceCommandResult | null = null
    try {
      await note?.write('installing', fingerprint, packageManager)
      this.assertIntent(intent)
      result = await this.#runDependencyCommand(argv, INSTALL_TIMEOUT_MS)
      this.assertIntent(intent)
      assertInstalled(result)
      await note?.write('ready', this.#fingerprint(packageManager), packageManager)
      this.#dependenciesInvalidated = false
      entry?.succeed({
        message: 'App dependencies installed',
        detail: { manager, exitCode: result.exitCode },
      })
      return result
    } catch (error) {
      await note?.write('failed', fingerprint, packageManager).catch(() => {
        // Without the note the next start installs again, which is what a failed install needs.
      })
      entry?.fail({
        message: 'App dependency installation failed',
        detail: {
          manager,
          exitCode: result?.exitCode ?? null,
          cancelled: result?.cancelled ?? false,
          timedOut: result?.timedOut ?? false,
          ...describeFailure(error),
          outputTail: (result?.stderr || result?.stdout || '').slice(-MAX_TAIL),
        },
      })
      throw wrapFailure('DEPENDENCIES_FAILED', error)
    }
  }

  async #runDependencyCommand(command: string[], timeoutMs: number): Promise<WorkspaceCommandResult> {
    const controller = new AbortController()
    this.#dependencyCommand = controller
    try {
      const { signal } = controller
      return await this.workspaceCommands.startWorkspaceCommand({ command, cwd: '.', timeoutMs, signal })
        .result
    } finally {
      if (this.#dependencyCommand === controller) this.#dependencyCommand = null
    }
  }

  #fingerprint(packageManager: PackageManager): string {
    const image = this.backendKind === 'microsandbox' ? this.#guestImage() : null
    return dependencyFingerprint(this.#sourceDir, packageManager, image)
  }

  #guestImage(): GuestImageIdentity {
    const { imageReference, imageManifestDigest } = this.backend as {
      imageReference?: string
      imageManifestDigest?: string
    }
    return { reference: imageReference ?? 'unknown', manifestDigest: imageManifestDigest ?? 'unknown' }
  }

  #dependencyNote(): DependencyNote | null {
    if (this.backendKind !== 'microsandbox') return null
    return new DependencyNote(requireGuestFilesystem(this.backend), this.#guestImage())
  }

  // ---- the assistant's commands and files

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

  // ---- opening and closing the app

  async prepareProject({ projectId }: { projectId: string }): Promise<void> {
    if (this.backendKind === 'unavailable') return
    await this.backend.prepareProject({ projectId, workspaceHostPath: this.#sourceDir })
  }

  async disposeWorkloads(): Promise<void> {
    this.closeForegroundCommands(this.nextIntent(), 'shutting down')
    this.#setupPreparation?.abort()
    const failures: unknown[] = []
    for (const dispose of [() => this.workspaceCommands.dispose(), () => this.appRuntime.dispose()]) {
      try {
        await dispose()
      } catch (error) {
        failures.push(error)
      }
    }
    await this.#chain
    if (failures.length === 1) throw failures[0]
    if (failures.length > 1) throw new AggregateError(failures, 'Runtime workloads did not dispose cleanly')
  }

  async disposeBackend(): Promise<void> {
    await this.backend.dispose()
    this.#disposed = true
  }

  // ---- inner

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

function assertInstalled(result: WorkspaceCommandResult): void {
  if (result.status === 'succeeded' && result.exitCode === 0) return
  if (result.cancelled) throw new CodedError('CANCELLED', 'Dependency install was canceled')
  if (result.timedOut) throw new CodedError('TIMEOUT', 'Dependency install timed out')
  throw new Error(
    result.stderr || result.stdout || result.error || `Dependency install exited with ${result.exitCode}`,
  )
}
