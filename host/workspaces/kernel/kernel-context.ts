import type { Desktop, PageWorkers } from '../../../platform/desktop/desktop.ts'
import type { ModelService } from '../../assistant/models/model-service.ts'
import type { ConnectionsService } from '../../connections/connections-service.ts'
import type { SendShellEvent } from '../../core/ipc/channels.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { DesktopConnect } from '../../membership/desktop-connect.ts'
import type { DeviceIdentity } from '../../membership/device-identity.ts'
import type { RecoveryPointManifest } from '../../recovery/points/point-manifest.ts'
import type { WorkspacePaths } from '../paths.ts'
import type { AppRecord } from '../registry/app-record.ts'
import type { WorkspaceRegistry } from '../registry/workspace-registry.ts'
import type { StopIn } from './shutdown-plan.ts'

export interface ApplicationFacts {
  packaged: boolean
  version: string
  frameworkVersion: string
  engineVersion: string
}

export interface WorkspaceDialogs {
  chooseFolder(access: 'read' | 'write'): Promise<{ path: string; bookmark: string | null } | null>
  chooseFileCopy(name: string): Promise<string | null>
  chooseDiagnosticsExport(): Promise<string | null>
  chooseRecoveryExport(pointId: string): Promise<string | null>
  chooseRecoveryImport(): Promise<string | null>
  confirmRecoveryRestore(app: { shared: boolean }): Promise<boolean>
  confirmRecoveryPrivateCopy(): Promise<boolean>
}

/** What the application gives to every app that it opens. */
export interface KernelOptions {
  application: ApplicationFacts
  projectRoot: string
  compiledRoot: string
  resourcesPath: string
  sendEvent: SendShellEvent
  dialogs: WorkspaceDialogs
  deviceIdentity: DeviceIdentity
  connect?: DesktopConnect | null
  createOffscreenWindow: Desktop['createOffscreenWindow']
  /** The service workers of the window's pages; null without a window. */
  pageWorkers(): PageWorkers | null
  /** Renames the app that is being opened. */
  renameApp?: (name: string) => unknown
  modelService: ModelService
  globalConnections: ConnectionsService
  /** Both create an app and open it in place of this one. */
  openRecoveryPrivateCopy(copy: { sourceDir: string; name: string }): Promise<object>
  importRecoveryPrivateCopy(archive: { archiveRoot: string; point: RecoveryPointManifest }): Promise<object>
  getIdleSeconds?: () => Promise<number>
  isWindowInUse?: () => boolean
  /** Aborts when the application quits, which may be while this app still opens. */
  quitting?: AbortSignal
}

/** What exists before the first of an app's services is built. */
export interface KernelContext extends KernelOptions {
  appRecord: AppRecord
  /** Its `current`: for reading alone. */
  record: Readonly<WorkspaceRecord>
  paths: WorkspacePaths
  registry: WorkspaceRegistry
  stopIn: StopIn
}
