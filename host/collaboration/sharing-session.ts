import type { MembershipCertificate } from '../../runtime/app-sync/protocol/membership.mts'
import { createBridgeToken } from '../core/bridge-token.ts'
import { errorMessage } from '../core/coded-error.ts'
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { WorkspaceAccessState, WorkspaceRecord } from '../core/records/app-records.ts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import type { DesktopConnect, WorkspaceStanding } from '../membership/desktop-connect.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import type { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import { ensureLocalReplicaIncarnation } from '../mesh/generations/replica-incarnations.ts'
import type { MeshService } from '../mesh/mesh-service.ts'
import type { AppLife } from '../runtime/app-life.ts'
import type { ProjectLifecycle } from '../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import { holdsUpNobody, isOwnerJob, type OwnerDetail } from './shared-recovery/generation-details.ts'

export interface SharingSessionOptions {
  paths: WorkspacePaths
  /** The open app's record, which the kernel updates in place. */
  record: WorkspaceRecord
  identity: DeviceIdentity
  /** Null when Connect is not set up. */
  connect: DesktopConnect | null
  diagnostics: Pick<DiagnosticsRecorder, 'record'>
  sendEvent: SendShellEvent
  life: AppLife
  /** Null until the app is open. */
  getProject: () => ProjectLifecycle | null
}

export type SharingArea =
  'mesh' | 'mesh-shape' | 'mesh-approval' | 'mesh-membership' | 'mesh-generation' | 'workspace-access'

/** What the parts of one open app's sharing have in common. Its fields are replaced over time: never keep a copy. */
export class SharingSession {
  readonly paths: WorkspacePaths
  readonly record: WorkspaceRecord
  readonly identity: DeviceIdentity
  readonly connect: DesktopConnect | null
  readonly sendEvent: SendShellEvent
  readonly life: AppLife
  readonly getProject: SharingSessionOptions['getProject']
  /** The bearer token of the app's sync endpoints, for as long as the app stays open. */
  readonly syncBridgeToken = createBridgeToken()
  readonly #diagnostics: SharingSessionOptions['diagnostics']
  readonly #authority: WorkspaceMeshAuthority
  access: WorkspaceAccessState
  /** The data generation and the incarnation that the app runs under. */
  replica: { dataGeneration: number; replicaIncarnationId: string }
  mesh: MeshService | null = null
  appBridge: SyncBridgeClient | null = null
  meshStopping = false
  /** Set when the app begins to close, and never cleared. */
  paused = false
  /** Aborted when the closing no longer waits for answers of the app or of Connect. */
  readonly patience = new AbortController()

  constructor(options: SharingSessionOptions, { authority, access }: WorkspaceStanding) {
    this.paths = options.paths
    this.record = options.record
    this.identity = options.identity
    this.connect = options.connect
    this.sendEvent = options.sendEvent
    this.life = options.life
    this.getProject = options.getProject
    this.#diagnostics = options.diagnostics
    this.#authority = authority
    this.access = access
    const { generation, replicaIncarnationId } = ensureLocalReplicaIncarnation({
      dbPath: this.paths.meshDbPath,
      deviceId: this.identity.deviceId,
    })
    this.replica = { dataGeneration: generation, replicaIncarnationId }
  }

  /** A new key counts here from the next Mesh on. */
  get authority(): WorkspaceMeshAuthority {
    return this.mesh?.authority ?? this.#authority.newest
  }

  get keyEpoch(): number {
    return this.authority.workspace.epoch
  }

  get certificate(): MembershipCertificate {
    return this.authority.certificate
  }

  get isOwner(): boolean {
    return this.certificate.role === 'owner'
  }

  get ownerCertificate(): MembershipCertificate | undefined {
    return this.authority.members.values().find(({ role }) => role === 'owner')
  }

  /** Every member but this device. */
  get peerIds(): string[] {
    return [...this.authority.members.keys()].filter((deviceId) => deviceId !== this.identity.deviceId)
  }

  get activeMesh(): MeshService {
    if (!this.mesh) throw new Error('Workspace mesh is unavailable')
    return this.mesh
  }

  get activeBridge(): SyncBridgeClient {
    if (!this.appBridge) throw new Error('Workspace appBridge is unavailable')
    return this.appBridge
  }

  /** The approvals under way. That of a removed device never runs again. */
  get openApprovals() {
    return this.mesh?.transfers.approvalTransfers({ incomplete: true }) ?? []
  }

  get openGenerationJobs() {
    return this.mesh?.generationJobs.incomplete() ?? []
  }

  /** Once a restore only waits for members, all else goes on: one of them may never come back. */
  get isRestoring(): boolean {
    return !this.openGenerationJobs.every(holdsUpNobody)
  }

  /** The version that a restore still brings to members. It also goes to devices that join meanwhile. */
  get restoredShape(): OwnerDetail['shape'] {
    return this.openGenerationJobs.filter(isOwnerJob).find(({ detail }) => !detail.outdated)?.detail.shape
  }

  report(kind: SharingArea, error: unknown, level = 'error'): void {
    this.#diagnostics.record({ kind, level, message: errorMessage(error) })
  }

  /** Runs a task that nobody waits for, once the current call has returned. Its failure goes to the diagnostics. */
  inBackground(kind: SharingArea, task: () => unknown): void {
    Promise.resolve()
      .then(task)
      .catch((error) => {
        // Work that the closing app cuts short goes on at its next opening.
        if (!this.paused) this.report(kind, error)
      })
  }
}
