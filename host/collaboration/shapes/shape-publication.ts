import { join } from 'node:path'
import type { MembershipCertificate } from '../../../runtime/app-sync/protocol/membership.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { errorMessage, userError } from '../../core/coded-error.ts'
import type { WorkspaceAccessState, WorkspaceRecord } from '../../core/records/app-records.ts'
import type { DeviceIdentity } from '../../membership/device-identity.ts'
import type { ShapeVersion } from '../../mesh/shapes/shape-scope.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import {
  type PublishedShape,
  publishShape,
  removeShapes,
  type ShapeMetadata,
  verifyShapeBundle,
} from './shape-bundle.ts'
import { SOURCE_FOLDER } from './shape-files.ts'
import { assertFitsOutbox, assertShareable } from './shape-limits.ts'
import { type ShapeSendingMesh, sendShapeBundle } from './shape-transfer.ts'
import { shapeWork } from './shape-work.ts'
import { SourceShape } from './source-shape.ts'

/** The states of an approval that has not queued its first version yet. */
const BEFORE_SHAPE: ReadonlySet<string> = new Set(['prepared', 'connect-approved', 'membership-queued'])
const SEND_AGAIN = { baseMs: 120_000, maxMs: 86_400_000 }

export interface PublishingMesh extends ShapeSendingMesh {
  readonly life: { readonly started: boolean; readonly closed: boolean }
  readonly authority: { assertMemberActive(deviceId: string): unknown }
  readonly generations: { awaitsBaseline(peerId: string): boolean }
  announcements: ShapeSendingMesh['announcements'] & { missesShape(peerId: string): boolean }
  shapeDeliveries: ShapeSendingMesh['shapeDeliveries'] & { outboxRoomForShape(peerIds: string[]): number }
  shapes: ShapeSendingMesh['shapes'] & {
    activeShapeId(): string | null
    localUnverified(): boolean
    activateLocal(scope: ShapeVersion): unknown
    peerState(peerId: string): { state: string; shapeId: string } | null
  }
}

/** What publication needs of the open app's sharing. */
export interface PublicationSession {
  readonly paths: Pick<WorkspacePaths, 'sourceDir' | 'publishedShapesDir' | 'checkpointsDir'>
  readonly record: Pick<WorkspaceRecord, 'workspaceId'>
  readonly identity: DeviceIdentity
  readonly connect: object | null
  readonly access: Pick<WorkspaceAccessState, 'remoteSyncAllowed'>
  readonly certificate: MembershipCertificate
  readonly ownerCertificate: MembershipCertificate | undefined
  readonly keyEpoch: number
  readonly isOwner: boolean
  readonly peerIds: string[]
  readonly mesh: PublishingMesh | null
  readonly activeMesh: PublishingMesh
  readonly openApprovals: readonly { peerId: string; state: string }[]
  readonly isRestoring: boolean
  readonly openGenerationJobs: readonly unknown[]
  readonly restoredShape: { shapeId: string } | undefined
  readonly life: Pick<AppLife, 'state' | 'start' | 'heldFor'>
  /** Null until the app is open. */
  getProject(): Pick<
    ProjectLifecycle,
    'replace' | 'coordinatedRecovery' | 'restoreSource' | 'installSource'
  > | null
}

export interface PublicationNeighbours {
  approvalPreparationRunning(): boolean
  syncMembershipFor(deviceId: string): Promise<void>
  /** Lets the last restore bring those who come late the present version in place of its own. */
  outdateRestore(): Promise<void>
}

export interface ShapeActivationResult {
  activated: string
  sourceDigest: string
  syncSchemaVersion: number
  runtimeReady: boolean
  unchanged?: true
}

/** Deals with Shapes as whole versions of the app: the owner publishes them, a member activates them. */
export class ShapePublication {
  readonly #session: PublicationSession
  readonly #neighbours: PublicationNeighbours
  readonly #source: SourceShape
  readonly #localPublications = new SerialQueue()
  readonly #sharedPublications = new SerialQueue()
  #shapeResendRunning = false
  /** When members may be sent a Shape again that they miss: each attempt can be 100 MB. */
  readonly #sentAgain = new Map<string, { times: number; until: number }>()

  constructor(session: PublicationSession, neighbours: PublicationNeighbours) {
    this.#session = session
    this.#neighbours = neighbours
    this.#source = new SourceShape(session.paths.sourceDir)
  }

  /** True until the last frame of a publication is queued. Work that publishes a Shape of its own waits for that. */
  get publishing(): boolean {
    return this.#sharedPublications.pending > 0
  }

  /** Resolves when nothing is being saved here any more: the next opening of the app does so in the same folder. */
  settled(): Promise<void> {
    return this.#localPublications.settled()
  }

  /** As `sourceDigest`, at once. */
  sourceShapeId(): string | null {
    return this.#source.id()
  }

  prepareShapeScope(): Promise<void> {
    return this.#source.prepare()
  }

  /** The Shape id of the app's source; null for one that can't be a Shape. It reads ahead for the scope's resolution. */
  sourceDigest(): Promise<string | null> {
    return this.#source.digest().catch(() => null)
  }

  async unpublishedChanges(): Promise<boolean> {
    const { isOwner, access, peerIds, isRestoring } = this.#session
    if (!isOwner || !access.remoteSyncAllowed || peerIds.length === 0 || !this.#runningMesh) return false
    // Members get the restored version with the restore, before which nothing else can be shared.
    if (isRestoring) return false
    const shapeId = await this.sourceDigest()
    const mesh = this.#runningMesh
    if (!mesh) return false
    const { openApprovals, restoredShape } = this.#session
    const isJoining = (peerId: string) => openApprovals.some((job) => job.peerId === peerId)
    const comesWithRestore = (peerId: string) =>
      restoredShape?.shapeId === shapeId && mesh.generations.awaitsBaseline(peerId)
    return peerIds.some((peerId) => {
      if (mesh.shapes.runsUnknownShape(peerId)) return true
      // Its approval is about to queue its first Shape.
      if (isJoining(peerId) && mesh.shapeDeliveries.shapeDelivery(peerId) === null) return false
      // A source with a link in it is no Shape, so no member has it. The attempt to share it says so.
      if (!shapeId) return true
      const barrier = mesh.shapes.peerState(peerId)
      const runsIt = barrier?.state === 'active' && barrier.shapeId === shapeId
      const hasIt =
        runsIt || mesh.shapeDeliveries.shapeDelivery(peerId) === shapeId || comesWithRestore(peerId)
      // A backup can have taken from this device that it shared the version. Until it does so again, no data flows.
      return !hasIt || mesh.shapes.localUnverified()
    })
  }

  /** True on a member that has changed the app itself: its data goes nowhere until it runs a shared version again. */
  async changedByMember(): Promise<boolean> {
    const { isOwner, life } = this.#session
    if (isOwner || !this.#runningMesh) return false
    await this.prepareShapeScope()
    // The owner's version is recorded only when it has started.
    return life.heldFor !== 'replaced source' && this.#runningMesh?.shapes.localUnverified() === true
  }

  /**
   * Saves the source as a Shape and makes it the active one. Fails when it could not be sent to that many devices, or is
   * no longer the Shape that is `meant`.
   */
  publishLocally(recipients: string[] = [], meant?: string | null): Promise<PublishedShape> {
    const session = this.#session
    return this.#localPublications.run(async () => {
      const shape = await publishShape({
        sourceDir: session.paths.sourceDir,
        outputDir: session.paths.publishedShapesDir,
        workspaceId: session.record.workspaceId,
        publisherIdentity: session.identity,
        publisherCertificate: session.certificate,
        admit: (files, shapeId) => {
          if (meant !== undefined && shapeId !== meant) throw new Error('The app has been changed meanwhile')
          assertShareable(files)
          const room =
            recipients.length > 0
              ? this.#runningMesh?.shapeDeliveries.outboxRoomForShape(recipients)
              : undefined
          if (room !== undefined) assertFitsOutbox(files, recipients.length, room)
        },
      })
      await this.sourceDigest()
      this.#recordAsRunning(shape)
      return shape
    })
  }

  /** For devices that may still wait for a restore: from now on they get this version, and the present data. */
  async #publishPresent(recipients: string[]): Promise<PublishedShape> {
    const shape = await this.publishLocally(recipients)
    const { restoredShape } = this.#session
    if (restoredShape && restoredShape.shapeId !== shape.shapeId) await this.#neighbours.outdateRestore()
    return shape
  }

  /** Signs a saved Shape anew where the key has changed since: members take none of an earlier key. */
  renewShape(root: string): Promise<PublishedShape> {
    const { paths, record, identity, certificate } = this.#session
    return this.#localPublications.run(() =>
      publishShape({
        sourceDir: join(root, SOURCE_FOLDER),
        outputDir: paths.publishedShapesDir,
        workspaceId: record.workspaceId,
        publisherIdentity: identity,
        publisherCertificate: certificate,
      }),
    )
  }

  publishSharingShape(): Promise<PublishedShape> {
    return this.#sharedPublications.run(async () => {
      const { peerIds } = this.#session
      this.#assertPublishable(peerIds)
      const shape = await this.#publishPresent(peerIds)
      if (peerIds.length > 0) await this.#send(shape, peerIds)
      await this.#removeEarlier(shape.shapeId).catch(() => {
        // The next publication tries again.
      })
      return shape
    })
  }

  /** Resolves once the version is queued: the device may be away for days. Its data follows when it says that it has none. */
  async resendSharingShape(deviceId: string) {
    const session = this.#session
    if (this.#shapeResendRunning)
      throw userError('OPERATION_IN_PROGRESS', 'Finish the current Shape transfer first')
    if (!session.connect) throw userError('SHARING_UNAVAILABLE', 'Sharing is unavailable')
    if (!session.peerIds.includes(deviceId) || deviceId === session.ownerCertificate?.deviceId) {
      throw userError('INVALID_INPUT', 'Select an active workspace member')
    }
    if (!session.mesh) throw userError('APP_NOT_RUNNING', 'Start the app before resending its Shape')
    this.#shapeResendRunning = true
    try {
      await this.#neighbours.syncMembershipFor(deviceId)
      const shape = await this.#publishPresent([deviceId])
      const transfer = await sendShapeBundle({
        mesh: session.activeMesh,
        peerIds: [deviceId],
        bundleDir: shape.root,
      })
      return { sent: true as const, deviceId, shapeId: shape.shapeId, transfer }
    } finally {
      this.#shapeResendRunning = false
    }
  }

  /** A member can fall back to an earlier version, as by a backup of its computer. It gets the present one again. */
  async sendToThoseWithout(): Promise<void> {
    const session = this.#session
    const mesh = this.#runningMesh
    const isBusy = () =>
      this.publishing ||
      this.#shapeResendRunning ||
      this.#neighbours.approvalPreparationRunning() ||
      session.isRestoring
    if (!mesh || !session.isOwner || isBusy()) return
    const joining = new Set(session.openApprovals.map(({ peerId }) => peerId))
    const peerIds = session.peerIds.filter(
      (peerId) =>
        !joining.has(peerId) &&
        !mesh.generations.awaitsBaseline(peerId) &&
        mesh.announcements.missesShape(peerId) &&
        !isBackedOff(this.#sentAgain.get(peerId)?.until ?? 0, Date.now(), SEND_AGAIN),
    )
    if (peerIds.length === 0) return
    const missed = this.sourceShapeId()
    for (const peerId of peerIds) {
      const times = this.#sentAgain.get(peerId)?.times ?? 0
      this.#sentAgain.set(peerId, { times: times + 1, until: Date.now() + backOffMs(times, SEND_AGAIN) })
    }
    await this.#sharedPublications.run(async () => {
      // Only the version that they have missed: the owner decides when a later edit is shared.
      const { root } = await this.publishLocally(peerIds, missed)
      await sendShapeBundle({ mesh, peerIds, bundleDir: root })
    })
  }

  async verifySharedShape(bundleDir: string, { earlierEpoch = false } = {}): Promise<ShapeMetadata> {
    const { ownerCertificate: publisherCertificate, keyEpoch, record } = this.#session
    if (publisherCertificate?.keyEpoch !== keyEpoch) {
      throw new Error('Shape publisher does not match the current membership epoch')
    }
    return verifyShapeBundle({
      bundleDir,
      workspaceId: record.workspaceId,
      publisherCertificate,
      earlierEpoch,
    })
  }

  async activateSharedShape({ bundleDir }: { bundleDir: string }): Promise<ShapeActivationResult> {
    const { shapeId, syncSchemaVersion } = await this.verifySharedShape(bundleDir)
    const { life } = this.#session
    const isLive = () => life.state.name === 'live'
    const unchanged = (await this.sourceDigest()) === shapeId
    if (!unchanged) await this.#replaceSource(join(bundleDir, SOURCE_FOLDER))
    else if (!isLive()) await life.start()
    this.#recordAsRunning({ shapeId, syncSchemaVersion })
    const result = { activated: shapeId, sourceDigest: shapeId, syncSchemaVersion, runtimeReady: isLive() }
    return unchanged ? { ...result, unchanged } : result
  }

  #recordAsRunning({ shapeId, syncSchemaVersion }: ShapeVersion): void {
    const { mesh } = this.#session
    if (mesh && !mesh.life.closed) mesh.shapes.activateLocal({ shapeId, syncSchemaVersion })
  }

  get #runningMesh(): PublishingMesh | null {
    const { mesh } = this.#session
    return mesh?.life.started && !mesh.life.closed ? mesh : null
  }

  #assertPublishable(peerIds: string[]): void {
    const session = this.#session
    if (!session.isOwner) throw userError('NOT_OWNER', 'Only a verified owner can publish Shapes')
    if (peerIds.length > 0 && !this.#runningMesh) {
      throw userError('APP_NOT_RUNNING', 'Start the app before publishing its Shape to shared devices')
    }
    if (peerIds.length > 0 && !session.access.remoteSyncAllowed) {
      throw userError(
        'WORKSPACE_ACCESS_RESTRICTED',
        'Workspace access does not permit shared Shape publication',
      )
    }
    if (
      this.#shapeResendRunning ||
      this.#neighbours.approvalPreparationRunning() ||
      // Later ones wait for their device alone, and it can take the new version as well.
      session.openApprovals.some(({ state }) => BEFORE_SHAPE.has(state))
    ) {
      throw userError(
        'OPERATION_IN_PROGRESS',
        'Finish pending device approval transfers before publishing a Shape',
      )
    }
    if (session.isRestoring) {
      throw userError('OPERATION_IN_PROGRESS', 'Finish shared Recovery before publishing a Shape')
    }
    for (const peerId of peerIds) session.activeMesh.authority.assertMemberActive(peerId)
  }

  async #send({ root }: PublishedShape, peerIds: string[]): Promise<void> {
    try {
      await sendShapeBundle({ mesh: this.#session.activeMesh, peerIds, bundleDir: root })
    } catch (cause) {
      throw new Error(
        `Shape saved locally, but it could not be sent to shared devices. Publish again to retry. ${errorMessage(cause)}`,
        { cause },
      )
    }
  }

  /** Keeps the present Shape, what is on its way to a device, and what the steps of an open job may read. */
  async #removeEarlier(presentId: string): Promise<void> {
    await this.#localPublications.run(async () => {
      // Both read a Shape before anything names it.
      if (this.#shapeResendRunning || this.#neighbours.approvalPreparationRunning()) return
      const { mesh, peerIds, openApprovals, openGenerationJobs, paths } = this.#session
      const needed = JSON.stringify([
        presentId,
        mesh?.shapes.activeShapeId(),
        peerIds.map((peerId) => mesh?.shapes.peerState(peerId)),
        openApprovals,
        openGenerationJobs,
      ])
      await removeShapes(paths.publishedShapesDir, (shapeId) => needed.includes(shapeId))
    })
  }

  async #replaceSource(tree: string): Promise<void> {
    const { sourceDir, checkpointsDir } = this.#session.paths
    const project = this.#session.getProject()
    if (!project) throw new Error('The app is still being opened')
    const dependenciesOf = (root: string) => shapeWork.run('sourceDependencyDigest', root)
    await project.replace('shared-shape', async () => {
      const { checkpoint } = await project.coordinatedRecovery('before activating shared Shape')
      const dependenciesChanged = (await dependenciesOf(sourceDir)) !== (await dependenciesOf(tree))
      await project.installSource(tree)
      await this.sourceDigest()
      return {
        sourceState: 'shaped' as const,
        dependenciesChanged,
        rollback: () =>
          project.restoreSource(sourceDir, checkpointsDir, checkpoint.id, { snapshotFirst: false }),
      }
    })
  }
}
