import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import type { AppRuntimeStatus } from '../core/records/runtime-records.ts'

/** How this device takes part in an app's data. */
export interface RuntimeSyncIdentity {
  replicaIncarnationId: string
  dataGeneration: number
  recoveryBootstrap?: unknown
  replicaActivation?: unknown
}

/** One open app's sharing, as its kernel sees it. */
export interface WorkspaceCollaboration {
  readonly workspaceAccess: WorkspaceAccessState
  readonly membershipCertificate: { role: 'owner' | 'publisher' | 'member' } | null
  readonly runtimeSyncIdentity: RuntimeSyncIdentity
  /** The bearer token of the app's sync endpoints, for as long as the app stays open. */
  readonly syncBridgeToken: string
  /** True while a device that joined still waits for the app's first data. */
  readonly syncBootstrapPending: boolean

  initialize(): Promise<void>
  workspaceAccessStatus(): WorkspaceAccessState
  /** The status as a person should see it while shared data is on its way. */
  shownRuntimeStatus(status: AppRuntimeStatus): AppRuntimeStatus
  shareNames(): void
  pause(): Promise<void> | void
  stop(): Promise<void> | void
}
