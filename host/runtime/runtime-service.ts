/*
 * Binds one app's guest together: the server, the shell commands and the dependency installer are
 * built on one execution backend and share its readiness gate. The service attaches itself to the
 * app's life, which it also asks before it lets a foreground command or a file operation through.
 * Failed installs and failed starts take one path, which may stop the guest before it wraps the
 * error. A signature of the source, compared with the one held as started, decides after an
 * assistant's turn whether the app restarts. Workloads and backend are disposed of in two separate
 * calls.
 */
import { addAbortListener } from 'node:events'
import { join } from 'node:path'
import { collectFailures, runCleanUps } from '../core/async/clean-up.ts'
import { untilAborted } from '../core/async/until-aborted.ts'
import { CodedError } from '../core/coded-error.ts'
import type { AppRuntimeStatus, RuntimeSetupStatus } from '../core/records/runtime-records.ts'
import type { DiagnosticJournal } from '../workspaces/diagnostics/diagnostic-journal.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import type { AppControl, AppLife, StartStep } from './app-life.ts'
import {
  type ExecutionBackend,
  type GuestFilesystem,
  requireExecutionBackend,
  requireGuestFilesystem,
} from './contract/execution-contract.ts'
import { AppRuntime, type IntegrationEnvironment } from './processes/app-runtime.ts'
import { DependencyInstaller, type InstallOptions } from './processes/dependency-installer.ts'
import type { PackageArchives } from './processes/package-archives.ts'
import type { CommandOptions, ProjectCommand, WorkspaceCommandResult } from './processes/workspace-command.ts'
import { createWorkspaceCommands, type WorkspaceCommands } from './processes/workspace-commands.ts'
import { endOfOutput, rootCauseText, wrapFailure } from './runtime-failure.ts'
import type { ReadinessGate, RuntimeSetup } from './setup/runtime-setup.ts'
import type { SourceWork } from './source/source-work.ts'

/** What each is called when it is refused. */
const FILE_OPERATIONS: Record<keyof GuestFilesystem, string> = {
  readGuestFile: 'file reading',
  writeGuestFile: 'file writing',
  makeGuestDirectory: 'directory creation',
  listGuestDirectory: 'directory listing',
  statGuestPath: 'file inspection',
  guestPathExists: 'file inspection',
  assertGuestPathAccess: 'file access',
}

/** Once the computer's disk was full to the last byte, a guest can write to none of its own until it boots again. */
export const HAS_FAILED_DISKS = /read-only file system|\bEROFS\b/i

/**
 * With `unavailable`, commands and file operations are refused, and `prepareProject` returns
 * without booting anything.
 */
export type BackendKind = 'microsandbox' | 'unavailable'

/**
 * Without `backendKind` the service counts as unavailable, even though a backend is required.
 * Without `runtimeSetup` it counts as set up and ready.
 */
export interface RuntimeServiceOptions {
  paths: Pick<WorkspacePaths, 'sourceDir' | 'runtimeCacheDir'>
  life: AppLife
  backend: ExecutionBackend
  backendKind?: BackendKind
  runtimeSetup?: RuntimeSetup | null
  sourceWork: SourceWork
  packageArchives?: PackageArchives
  integrationEnv?: IntegrationEnvironment
  journal?: DiagnosticJournal
}

/** What one open app has in its guest: its server, its packages, and the assistant's commands and files. */
export class RuntimeService implements AppControl {
  readonly backend: ExecutionBackend
  readonly backendKind: BackendKind
  readonly runtimeSetup: RuntimeSetup | null
  readonly readiness: ReadinessGate
  readonly appRuntime: AppRuntime
  readonly workspaceCommands: WorkspaceCommands
  /** The guest's files, for the assistant's tools. */
  readonly files: GuestFilesystem
  readonly #options: RuntimeServiceOptions
  readonly #life: AppLife
  readonly #sourceDir: string
  readonly #dependencies: DependencyInstaller
  /**
   * The preparation under way, or null. A newer `prepareSetup` and `disposeWorkloads` both abort
   * it through this field.
   */
  #setupPreparation: AbortController | null = null
  /**
   * Turns true once the backend's own disposal has succeeded; from then on the guard refuses
   * commands and file operations.
   */
  #disposed = false

  constructor(options: RuntimeServiceOptions) {
    if (!options.backend) {
      throw new CodedError('INVALID_ARGUMENT', 'RuntimeService requires an execution backend')
    }
    this.#options = options
    this.#life = options.life
    this.#sourceDir = options.paths.sourceDir
    this.backend = requireExecutionBackend(options.backend)
    this.backendKind = options.backendKind ?? 'unavailable'
    const setup = options.runtimeSetup ?? null
    this.runtimeSetup = setup
    // With a setup, its answer or its throw decides. Without one there is nothing to wait for, and
    // the gate answers true.
    this.readiness = { assertReady: (label) => setup?.assertReady(label) ?? true }
    this.appRuntime = new AppRuntime({
      backend: this.backend,
      appRoot: this.#sourceDir,
      readiness: this.readiness,
      integrationEnv: options.integrationEnv ?? {},
      // A function and not a value, so that the runtime gets the signature of the source at the
      // moment it asks.
      sourceSignature: () => this.#backendSignature(),
    })
    this.workspaceCommands = createWorkspaceCommands({ backend: this.backend, readiness: this.readiness })
    this.#dependencies = new DependencyInstaller({
      sourceDir: this.#sourceDir,
      unfinishedInstallPath: join(options.paths.runtimeCacheDir, 'unfinished-install'),
      backend: this.backend,
      commands: this.workspaceCommands,
      archives: options.packageArchives,
      journal: options.journal,
    })
    this.files = this.#guardedFiles()
    this.appRuntime.on('ended', (error) => this.#life.serverEnded(error))
    // Comes last, so that the life is handed a service whose fields are all set.
    this.#life.attach(this)
  }

  /**
   * A real setup's status is returned as it is. `developmentMode` shows only in the ready status
   * that stands in when there is no setup.
   */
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

  /**
   * A newer call aborts the preparation before it. The listener hears the status events while the
   * setup prepares, and then gets the final status by a direct call. If the preparation fails, the
   * error passes through without that last call; without a setup, the status is returned and the
   * listener hears nothing.
   */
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
      // A newer call may have put its own controller here by now. Clearing that one would leave
      // `disposeWorkloads` nothing to abort.
      if (this.#setupPreparation === preparation) this.#setupPreparation = null
    }
  }

  /**
   * Accepts loose input: fractions are cut, what comes to 0 or NaN becomes 300, and the rest is
   * held between 1 and 2000. So '50.9' gives 50, 'abc' gives 300, -5 gives 1 and 9999 gives 2000.
   */
  logs(limit: unknown = 300) {
    return this.appRuntime.logs({ limit: Math.min(2000, Math.max(1, Math.trunc(Number(limit)) || 300)) })
  }

  /**
   * A failure that is no abort records the present source as the started one. A later comparison
   * then sees a difference only when the source has changed since this failure.
   */
  async installPackages({ reinstall, ...step }: StartStep & { reinstall: boolean }): Promise<void> {
    try {
      await this.ensureDependencies({ ...step, force: reinstall })
    } catch (error) {
      // Once that is mended, the app is to start.
      if (!step.signal.aborted) this.appRuntime.startedSource = await this.#backendSignature()
      throw await this.#startFailed(error)
    }
  }

  async startServer(signal: AbortSignal): Promise<string> {
    try {
      return await this.appRuntime.start(signal)
    } catch (error) {
      throw await this.#startFailed(error)
    }
  }

  /**
   * Returns the error for the callers to throw. The pattern is tried on the text of the root cause
   * and ignores case, so both 'EROFS' and 'Read-only file system' stop the guest before the error
   * is wrapped.
   */
  async #startFailed(error: unknown): Promise<unknown> {
    // The next start boots a new guest, which repairs them.
    if (HAS_FAILED_DISKS.test(rootCauseText(error))) await collectFailures([() => this.backend.stopProject()])
    return wrapFailure('APP_START_FAILED', error)
  }

  async stopAll(): Promise<void> {
    await this.workspaceCommands.cancelAll()
    await this.appRuntime.stop()
  }

  processStatus() {
    return this.appRuntime.status()
  }

  /**
   * Keeps the log entries stamped at or after the present start. Before a first start `startedAt`
   * is null, so none are kept.
   */
  outputTail(): string {
    const { startedAt } = this.appRuntime.status()
    // What an earlier start has said may be mended since.
    const current = this.appRuntime
      .logs({ limit: 200 })
      .filter(({ at }) => startedAt !== null && at >= startedAt)
    return endOfOutput(current.map(({ text }) => text).join(''))
  }

  /**
   * After the assistant's turn: restarts an app whose server runs older source, or has crashed on it. The assistant may
   * have mended it since, and not tried again.
   */
  async restartIfBackendChanged(): Promise<AppRuntimeStatus | null> {
    const life = this.#life
    // A crash counts only while the app is still wanted running; an app that is meant to be
    // stopped stays down.
    const hasCrashed = () => life.state.name === 'crashed' && life.wanted === 'running'
    const isQuiet = () => (life.state.name === 'live' || hasCrashed()) && !life.busy
    if (!isQuiet()) return null
    const signature = await this.#backendSignature()
    // Computing the signature takes time, in which the app may have been stopped or become busy,
    // so the life is asked a second time.
    if (signature === this.appRuntime.startedSource || !isQuiet()) return null
    return life.forAssistant('the restart', () => life.restart({ afterTurn: true }))
  }

  ensureDependencies(options?: InstallOptions): Promise<WorkspaceCommandResult | null> {
    return this.#dependencies.ensure(options)
  }

  invalidateDependencies(): void {
    this.#dependencies.invalidate()
  }

  /**
   * The life must allow a start, and then the guard must let the label pass; both checks come
   * before the shell is started, so a refusal leaves nothing to cancel.
   */
  startForegroundBash(options: CommandOptions): ProjectCommand {
    this.#life.assertStartAllowed()
    this.#guardForeground('Bash')
    return this.workspaceCommands.startWorkspaceShell(options)
  }

  /**
   * Not an async function: a refusal is thrown at the call itself and does not arrive as a
   * rejected promise.
   */
  runForegroundBash(options: CommandOptions): Promise<WorkspaceCommandResult> {
    return this.startForegroundBash(options).result
  }

  startForegroundCommand(options: CommandOptions): ProjectCommand {
    this.#life.assertStartAllowed()
    this.#guardForeground('command execution')
    return this.workspaceCommands.startWorkspaceCommand(options)
  }

  /**
   * Makes one guarded function for each entry of `FILE_OPERATIONS`, whose type demands an entry
   * for every operation of the contract. These functions are async, so here a refusal does arrive
   * as a rejected promise.
   */
  #guardedFiles(): GuestFilesystem {
    const guarded = Object.entries(FILE_OPERATIONS).map(([name, label]) => {
      const operation = async (...args: unknown[]) => {
        this.#guardForeground(label)
        // Asked for at the call, after the guard, so a backend's file support is demanded when a
        // file is wanted and not at construction.
        const files = requireGuestFilesystem(this.backend)
        // Called with `files` as `this`, so that methods which use their own object's state keep
        // working.
        return Reflect.apply(Reflect.get(files, name), files, args)
      }
      return [name, operation]
    })
    return Object.fromEntries(guarded)
  }

  /**
   * The order settles which reason is told when several hold: first the life's, then the disposal,
   * then the kind of backend, and last the readiness.
   */
  #guardForeground(label: string): void {
    this.#life.assertFree(label)
    if (this.#disposed) {
      throw new CodedError('RUNTIME_UNAVAILABLE', `Runtime is disposed; ${label} is unavailable.`)
    }
    if (this.backendKind !== 'microsandbox') {
      throw new CodedError('RUNTIME_UNAVAILABLE', `Secure guest ${label} is unavailable.`)
    }
    this.readiness.assertReady(label)
  }

  /** An abort ends the guest that boots for it, and does not wait until the source is verified. */
  async prepareProject({ projectId, signal }: { projectId: string; signal?: AbortSignal }): Promise<void> {
    if (this.backendKind === 'unavailable') return
    // An abort that came before the call boots no guest at all.
    signal?.throwIfAborted()
    const endBoot = () =>
      this.backend.stopProject().catch(() => {
        // The shut-down stops it again, and tells of a failure.
      })
    // `using` takes the listener off when the method returns or throws. Left in place, a later
    // abort would stop a guest that had long been booted for use.
    using _onAbort = signal && addAbortListener(signal, endBoot)
    const prepared = this.backend.prepareProject({ projectId, workspaceHostPath: this.#sourceDir })
    await untilAborted(prepared, signal)
    // The boot may finish just as the abort comes. The guest is being stopped then, so the call
    // must not end as a success.
    signal?.throwIfAborted()
  }

  /**
   * Meant to precede `disposeBackend`, since the commands and the server run on that backend. The
   * setup preparation is told to abort but not waited for.
   */
  async disposeWorkloads(): Promise<void> {
    this.#setupPreparation?.abort()
    await runCleanUps(
      [() => this.workspaceCommands.dispose(), () => this.#life.dispose()],
      'Runtime workloads did not dispose cleanly',
    )
  }

  async disposeBackend(): Promise<void> {
    await this.backend.dispose()
    this.#disposed = true
  }

  /**
   * The runtime, a failed install and the check after a turn all get their signature here, which
   * is what makes the values comparable.
   */
  #backendSignature(): Promise<string> {
    return this.#options.sourceWork.run('backendSignature', this.#sourceDir)
  }
}
