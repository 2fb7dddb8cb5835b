import { randomBytes } from 'node:crypto'
import type { DesignPackService } from '../../assistant/design/design-pack-service.ts'
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import { CodedError } from '../../core/coded-error.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import { registerSecretValue } from '../../core/redaction.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import type { WorkspaceConfigStore } from '../config-store.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../paths.ts'
import type { WorkspaceIdentity } from '../registry/workspace-identity.ts'
import type { WorkspaceRegistry } from '../registry/workspace-registry.ts'
import { runStage, type StageError } from '../shutdown-stage.ts'
import type { ToolServices } from './tool-services.ts'

/** The stages in which an app's services end, whoever they are. */
export const SHUTDOWN_STAGES = [
  'pause-schedules',
  'stop-assistant',
  'stop-collaboration',
  'stop-bridges',
  'stop-recovery',
  'drain-backups',
  'stop-app',
  'stop-vm',
  'flush-state',
  'close-preview',
  'close-journal',
  'close-database',
] as const

export type ShutdownStage = (typeof SHUTDOWN_STAGES)[number]
/** One entry of the build list: makes its services, and says of each at once in which stage it ends. */
export type WorkspacePart = (kernel: WorkspaceKernel) => void | Promise<void>

export interface ApplicationFacts {
  packaged: boolean
  version: string
  frameworkVersion: string
  engineVersion: string
}

export interface WorkspaceDialogs {
  chooseDiagnosticsExport(): Promise<string | null>
}

export interface KernelOptions {
  application: ApplicationFacts
  projectRoot: string
  compiledRoot: string
  resourcesPath: string
  sendEvent: SendShellEvent
  dialogs: WorkspaceDialogs
  deviceId: string
}

export interface SessionOptions extends KernelOptions {
  ipc: ValidatedIpc
  record: WorkspaceRecord
  paths: WorkspacePaths
  registry: WorkspaceRegistry
}

/** Holds every service of one open app, from the order in which they are built to that in which they end. */
export class WorkspaceKernel {
  readonly options: SessionOptions
  readonly record: WorkspaceRecord
  readonly paths: WorkspacePaths
  readonly sendEvent: SendShellEvent

  journal!: DiagnosticJournal
  diagnostics!: DiagnosticsRecorder
  audit!: Audit
  config!: WorkspaceConfigStore
  identity!: WorkspaceIdentity
  collaboration!: WorkspaceCollaboration
  sourceWork!: SourceWork
  runtime!: RuntimeService
  project!: ProjectLifecycle
  designPacks!: DesignPackService
  toolServices!: ToolServices

  readonly #parts: readonly WorkspacePart[]
  readonly #stops: { stage: ShutdownStage; step: () => unknown }[] = []
  #shutdown: Promise<{ stages: ShutdownStage[]; errors: StageError[] }> | null = null

  constructor(options: SessionOptions, parts: readonly WorkspacePart[]) {
    if (!options.record || !options.paths || !options.registry) {
      throw new CodedError('INVALID_ARGUMENT', 'Workspace kernel requires a registry-bound workspace')
    }
    this.options = options
    this.record = options.record
    this.paths = options.paths
    this.sendEvent = options.sendEvent
    this.#parts = parts
  }

  async initialize(): Promise<this> {
    for (const part of this.#parts) await part(this)
    return this
  }

  /** Has the step run in this stage of the shut-down, also when a later service could not be built. */
  stopIn(stage: ShutdownStage, step: () => unknown): void {
    this.#stops.push({ stage, step })
  }

  get runtimeAllowed(): boolean {
    return this.collaboration.workspaceAccess.runtimeAllowed !== false
  }

  /** A status as it may reach the window. */
  shownStatus(status: AppRuntimeStatus): AppRuntimeStatus {
    return this.collaboration.shownRuntimeStatus(status)
  }

  /** The app's address while it has one. */
  get appUrl(): string {
    return this.runtime.status().url ?? ''
  }

  startApp(): Promise<AppRuntimeStatus> {
    return this.runtime.start()
  }

  restartApp(): Promise<AppRuntimeStatus> {
    return this.runtime.restart()
  }

  /** The app answers again: whatever shows it or talks to it starts anew. */
  reloadApp(): void {
    if (this.runtimeAllowed) this.sendEvent('reload-app', {})
  }

  getZen(): boolean {
    return Boolean(this.config.getSettings().zen)
  }

  setZen(zen: boolean): boolean {
    const settings = this.config.getSettings()
    settings.zen = Boolean(zen)
    this.config.saveSettings(settings)
    this.sendEvent('zen-changed', { zen: this.getZen() })
    return this.getZen()
  }

  sourceStateChanged(sourceState: WorkspaceRecord['sourceState']): boolean {
    const { record, changed } = this.options.registry.setSourceState(
      this.record.localWorkspaceId,
      sourceState,
    )
    if (changed) {
      Object.assign(this.record, record)
      this.sendEvent('workspaces-changed', {})
    }
    return changed
  }

  diagnosticMetadata() {
    const { application } = this.options
    const { localWorkspaceId, workspaceId, name } = this.record
    return {
      application: { version: application.version, packaged: application.packaged },
      workspace: { localWorkspaceId, workspaceId, name },
      platform: {
        name: process.platform,
        architecture: process.arch,
        frameworkVersion: application.frameworkVersion || null,
        engineVersion: application.engineVersion,
      },
      runtime: {
        backend: this.runtime.backendKind,
        status: this.runtime.status(),
        setup: this.runtime.setupStatus({ developmentMode: !application.packaged }),
      },
      synchronization: null,
    }
  }

  shutdown(): Promise<{ stages: ShutdownStage[]; errors: StageError[] }> {
    this.#shutdown ??= this.#stop()
    return this.#shutdown
  }

  async #stop() {
    this.sendEvent('app-runtime-status', { state: 'stopped', url: null, phase: null, error: null })
    const errors: StageError[] = []
    for (const stage of SHUTDOWN_STAGES) {
      await runStage('[workspace-shutdown]', stage, () => this.#runStops(stage), errors)
    }
    return { stages: [...SHUTDOWN_STAGES], errors }
  }

  async #runStops(stage: ShutdownStage): Promise<void> {
    const failures: unknown[] = []
    for (const stop of this.#stops) {
      if (stop.stage !== stage) continue
      try {
        await stop.step()
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length === 1) throw failures[0]
    if (failures.length > 1) throw new AggregateError(failures, `Several services failed in ${stage}`)
  }
}

/** A token for one bridge into the app; it is hidden in every text from the moment it exists. */
export function createBridgeToken(): string {
  const token = randomBytes(32).toString('base64url')
  registerSecretValue(token)
  return token
}
