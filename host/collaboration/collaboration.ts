import type { MembershipCertificate } from '../../runtime/app-sync/protocol/membership.mts'
import { EarlyRetry } from '../core/async/early-retry.ts'
import { SingleFlight } from '../core/async/single-flight.ts'
import { untilAborted } from '../core/async/until-aborted.ts'
import { userError } from '../core/coded-error.ts'
import type { WorkspaceAccessState } from '../core/records/app-records.ts'
import type { SharingStatus } from '../core/records/sharing-records.ts'
import type { SyncBridgeClient } from '../mesh/app-bridge/sync-bridge-client.ts'
import { type MeshService, STOP_PATIENCE_MS } from '../mesh/mesh-service.ts'
import type { RecoveryService } from '../recovery/recovery-service.ts'
import { dropAppBridge } from './app-bridge.ts'
import type { MeshParts } from './build-mesh.ts'
import { ConfirmedRepairs } from './confirmed-repairs.ts'
import {
  isShared,
  type LocalRuntimeControl,
  observeWorkspaceAccess,
  standingAtOpening,
} from './device-access.ts'
import { JoinApprovals } from './joining/join-approvals.ts'
import { distributeSharedNames, queueMembershipFor } from './joining/membership-messages.ts'
import { SharedBootstrap, type SharedBootstrapOptions } from './joining/shared-bootstrap.ts'
import { MeshLifecycle } from './mesh-lifecycle.ts'
import { ShapePublication } from './shapes/shape-publication.ts'
import { holdsUpNobody } from './shared-recovery/generation-details.ts'
import type { GenerationRecovery } from './shared-recovery/owner-generation.ts'
import { SharedRecoveryJobs } from './shared-recovery/shared-recovery-jobs.ts'
import type { RuntimeSyncIdentity } from './shared-recovery/sync-identity.ts'
import { SharingSession, type SharingSessionOptions } from './sharing-session.ts'
import { completeSharingStatus } from './sharing-status.ts'

const AUTHORITY_REFRESH_MS = 30_000
const CLOSING = 'Workspace session is closing'

export interface CollaborationOptions
  extends SharingSessionOptions,
    LocalRuntimeControl,
    Pick<MeshParts, 'createTransport' | 'adoptSharedNames'>,
    Omit<SharedBootstrapOptions, 'meshes'> {
  /** Null when the app has no Recovery. */
  getRecovery(): (GenerationRecovery & Pick<RecoveryService, 'capture'>) | null
}

/** One open app's sharing. An app that nobody shares has it too: this device is its owner and only member. */
export class WorkspaceCollaboration {
  readonly bootstrap: SharedBootstrap
  readonly generations: SharedRecoveryJobs
  readonly #shapes: ShapePublication
  readonly #approvals: JoinApprovals
  readonly #repairs: ConfirmedRepairs
  readonly #meshes: MeshLifecycle
  readonly #session: SharingSession
  readonly #options: CollaborationOptions
  readonly #refresh = new SingleFlight<void>()
  /** Connect may have missed one request only, and without its answer there is no Mesh. */
  readonly #retry = new EarlyRetry(() => this.#refreshInBackground())
  #refreshTimer: NodeJS.Timeout | undefined

  /** Fails for a damaged authority file or bootstrap marker, but never because Connect is away. */
  static async open(options: CollaborationOptions): Promise<WorkspaceCollaboration> {
    const session = new SharingSession(options, await standingAtOpening(options))
    return new WorkspaceCollaboration(session, options)
  }

  private constructor(session: SharingSession, options: CollaborationOptions) {
    this.#session = session
    this.#options = options
    const approvalPreparationRunning = () => this.#approvals.approvalPreparationRunning
    const initialEnrollmentPending = () => this.bootstrap.initialEnrollmentPending
    const shapes = new ShapePublication(session, {
      approvalPreparationRunning,
      syncMembershipFor: (deviceId) => queueMembershipFor(session, deviceId),
      outdateRestore: () => this.generations.outdateRestore(),
    })
    this.#shapes = shapes
    this.#approvals = new JoinApprovals(session, shapes)
    this.generations = new SharedRecoveryJobs(session, {
      getRecovery: options.getRecovery,
      shapes,
      isTransferring: () => approvalPreparationRunning() || shapes.publishing,
      initialEnrollmentPending,
    })
    const syncBootstrapPending = () => this.bootstrap.pending
    this.#repairs = new ConfirmedRepairs(session, {
      getRecovery: options.getRecovery,
      meshReachable: () => this.#meshReachable(),
      syncBootstrapPending,
    })
    this.#meshes = new MeshLifecycle(session, {
      ...options,
      shapes,
      approvals: this.#approvals,
      repairs: this.#repairs,
      generations: this.generations,
      initialEnrollmentPending,
      syncBootstrapPending,
      onAccessRemoved: (access) => this.#observeAccess(access),
    })
    const bootstrap = new SharedBootstrap(session, { ...options, meshes: this.#meshes })
    this.bootstrap = bootstrap
    session.life.sharing = {
      get runtimeAllowed() {
        return session.access.runtimeAllowed
      },
      get joining() {
        return bootstrap.joining
      },
      get awaitsData() {
        if (!session.appBridge?.appIsWaiting) return null
        return session.peerIds.length > 0 ? 'waiting for shared data' : 'shared data is lost'
      },
    }
  }

  get workspaceAccess(): WorkspaceAccessState {
    return this.#session.access
  }

  get membershipCertificate(): MembershipCertificate {
    return this.#session.certificate
  }

  get mesh(): MeshService | null {
    return this.#session.mesh
  }

  get appBridge(): SyncBridgeClient | null {
    return this.#session.appBridge
  }

  get syncBridgeToken(): string {
    return this.#session.syncBridgeToken
  }

  get runtimeSyncIdentity(): RuntimeSyncIdentity {
    return this.generations.runtimeSyncIdentity()
  }

  /** True while a device that joined still waits for the app's first data. */
  get syncBootstrapPending(): boolean {
    return this.bootstrap.pending
  }

  /** Whether the app has to start without data, and wait for it. */
  get startsEmpty(): boolean {
    return this.bootstrap.pending || this.generations.isAheadOfApp
  }

  isSharedWorkspace(): boolean {
    return isShared(this.#session.authority)
  }

  workspaceAccessStatus(): WorkspaceAccessState {
    return { ...this.#session.access }
  }

  /** Call when the app has become ready. A failure goes to the diagnostics. */
  connectAppBridge(): void {
    const session = this.#session
    if (this.bootstrap.pending || this.bootstrap.meshBootstrapping) {
      session.inBackground('mesh', () => this.bootstrap.followApp())
      return
    }
    const connection = this.#meshes.connectAppBridge()
    session.inBackground('mesh', () => connection)
  }

  /** A new key replaces the Mesh. What a person asks for in that moment waits here, and isn't refused. */
  connected(): Promise<void> {
    if (this.#meshes.missesMesh) this.connectAppBridge()
    return this.#meshes.settled()
  }

  startAuthorityRefresh(): void {
    const { connect, access } = this.#session
    if (!connect) return
    this.#refreshTimer = setInterval(() => this.#refreshInBackground(), AUTHORITY_REFRESH_MS).unref()
    // It opened without asking Connect, or without its answer.
    if (!this.isSharedWorkspace() || !access.remoteSyncAllowed) this.#refreshInBackground()
  }

  async reconcileSharingStatus(base: SharingStatus): Promise<SharingStatus> {
    await this.#refreshAuthority()
    return completeSharingStatus(this.#session, base, {
      unpublishedChanges: await this.#shapes.unpublishedChanges(),
      changedByMember: await this.#shapes.changedByMember(),
    })
  }

  shareNames(): void {
    this.#session.inBackground('mesh-membership', () => distributeSharedNames(this.#session))
  }

  async approveSharingJoin(requestId: string) {
    await this.#meshReachable()
    return this.#approvals.approveSharingJoin(requestId)
  }

  async publishSharingShape() {
    await this.#meshReachable()
    return this.#shapes.publishSharingShape()
  }

  async resendSharingShape(deviceId: string) {
    await this.#meshReachable()
    return this.#shapes.resendSharingShape(deviceId)
  }

  async restoreSharedGeneration(pointId: string) {
    await this.#meshReachable()
    const restored = await this.generations.restoreSharedGeneration(pointId)
    this.#session.inBackground('mesh-approval', () => this.#approvals.resumeStalledApprovals())
    return restored
  }

  /**
   * Removes a device and moves the others to a new key. It waits for no other device, and needs no Mesh: what a member
   * that is away misses by the new key comes by catch-up, through the mailbox if need be.
   */
  async removeSharingMember(deviceId: string) {
    await this.#reachable()
    if (this.#shapes.publishing || this.#approvals.approvalPreparationRunning) {
      throw userError('OPERATION_IN_PROGRESS', 'Finish the current Shape transfer first')
    }
    const { connect, record } = this.#session
    if (!connect) throw userError('SHARING_UNAVAILABLE', 'Sharing is unavailable')
    if (!this.generations.openJobs().every(holdsUpNobody)) {
      throw userError('OPERATION_IN_PROGRESS', 'Finish shared Recovery before changing membership')
    }

    // The others get the new key with all whom Connect has let in, and an approval counts only under the key of its time.
    await this.#approvals.askConnectAgain()
    // What the closing of the app cuts off goes on at its next opening.
    const { signal } = this.#session.patience
    const removal = await this.#meshes.withoutMesh('Workspace membership is changing', async () => {
      try {
        return await untilAborted(connect.removeMember(record, deviceId), signal)
      } catch (error) {
        // The removal may have got as far as the new key. If Connect can't tell now, the next refresh learns it.
        await untilAborted(connect.prepareWorkspace(record), signal).catch(() => {})
        throw error
      }
    })
    // The app may have waited for the data of that device.
    this.#session.life.announce()
    return removal
  }

  async confirmSharingRepair(peerId: string) {
    return { ...(await this.#repairs.confirm(peerId)), consequencePreserved: true }
  }

  /** A restore that is not published yet is rolled back here, while Recovery and the app can still do that. */
  async pause(): Promise<void> {
    this.#session.paused = true
    clearInterval(this.#refreshTimer)
    this.#retry.end()
    await Promise.all([
      this.bootstrap.cancelSharedBootstrap(),
      this.generations.runs.drainGenerationRuns(CLOSING),
    ])
  }

  async stop(): Promise<void> {
    const { patience } = this.#session
    this.#session.paused = true
    // The Mesh waits for the app, which is stopped only later and may hang, and for changes of membership.
    using _patience = setTimeout(() => patience.abort(new Error(CLOSING)), STOP_PATIENCE_MS)
    await this.#meshes.stopMesh(CLOSING)
    await this.#shapes.settled()
  }

  stopBridge(): void {
    dropAppBridge(this.#session)
  }

  /** For a call that needs the Mesh, which comes with the app's first start. */
  async #meshReachable(): Promise<void> {
    if (!this.#session.mesh) await this.#session.life.settled()
    await this.#reachable()
  }

  /** For a call that needs the other devices. Without Connect there is no Mesh, although the app runs. */
  async #reachable(): Promise<void> {
    // Connect may have missed one request only, and the next refresh is half a minute away.
    if (!this.#session.access.remoteSyncAllowed) await this.#refreshAuthority()
    await this.connected()
    const { remoteSyncAllowed, message } = this.#session.access
    if (!remoteSyncAllowed && message && this.isSharedWorkspace())
      throw userError('WORKSPACE_ACCESS_RESTRICTED', message)
  }

  #refreshInBackground(): void {
    this.#session.inBackground('mesh', () => this.#refresh.run(() => this.#refreshAuthority()))
  }

  async #refreshAuthority(): Promise<void> {
    const session = this.#session
    if (!session.connect || session.access.detached) return
    const { access } = await session.connect.prepareWorkspaceForSession(session.record)
    if (session.paused) return
    if (access.code === 'WORKSPACE_CONTROL_UNAVAILABLE') this.#retry.failed()
    else this.#retry.end()
    this.#meshes.followKeyChange()
    this.#observeAccess(access)
    if (access.remoteSyncAllowed)
      session.inBackground('mesh-approval', () => this.#approvals.resumeStalledApprovals())
    await this.connected()
    session.inBackground('mesh-shape', () => this.#shapes.sendToThoseWithout())
  }

  #observeAccess(access: WorkspaceAccessState): void {
    const parts = { ...this.#options, meshes: this.#meshes, bootstrap: this.bootstrap }
    observeWorkspaceAccess(this.#session, parts, access)
  }
}
