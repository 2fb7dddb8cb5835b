import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError, errorCode, errorMessage, userError } from '../../core/coded-error.ts'
import { isRefusedForGood } from '../../membership/connect/connect-errors.ts'
import type { DesktopConnect } from '../../membership/desktop-connect.ts'
import { parsePreparedJoinApproval } from '../../membership/members/join-approval.ts'
import { peerSyncProtocol } from '../../mesh/app-bridge/sync-capability.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'
import type { ApprovalTransferJob, ApprovalTransferState } from '../../mesh/repair/approval-transfers.ts'
import type { PreparedInitialState } from '../../mesh/repair/initial-state.ts'
import { type SnapshotTransferRecord, transferManifest } from '../../mesh/repair/snapshot-transfers.ts'
import { type ShapeVersion, sameVersion } from '../../mesh/shapes/shape-scope.ts'
import type { ShapePublication } from '../shapes/shape-publication.ts'
import { sendShapeBundle } from '../shapes/shape-transfer.ts'
import { holdsUpNobody } from '../shared-recovery/generation-details.ts'
import type { SharingSession } from '../sharing-session.ts'
import { queueMembershipFor } from './membership-messages.ts'

type ApprovalPayload = {
  requestId: string
  approval: unknown
  shape: { shapeId: string; syncSchemaVersion: number; root: string }
  initialState: PreparedInitialState
}

interface Run {
  controller: AbortController
  membershipQueued: Promise<ApprovalTransferJob>
  done: Promise<ApprovalTransferJob>
}

const payloadOf = (job: ApprovalTransferJob) => job.payload as ApprovalPayload
const snapshotIdOf = (job: ApprovalTransferJob) => payloadOf(job).initialState.manifest.id

/** What the device was sent last. The owner's source may have changed since. */
function sentShape({ shapes }: MeshService, job: ApprovalTransferJob): ShapeVersion {
  const { shapeId, syncSchemaVersion } = shapes.peerState(job.peerId) ?? payloadOf(job).shape
  return { shapeId, syncSchemaVersion }
}

/**
 * Nothing is on its way, and the device hasn't confirmed what it was sent. One that has joined since a backup of this
 * device may run a later Shape, which only the person replaces.
 */
const lacksShape = (mesh: MeshService, job: ApprovalTransferJob) =>
  mesh.shapeDeliveries.shapeDelivery(job.peerId) === null &&
  !mesh.shapes.activeForPeer(job.peerId, sentShape(mesh, job)) &&
  !mesh.shapes.runsUnknownShape(job.peerId)

/**
 * The data that waits for the device: that of its approval, or what an attempt has pinned since. A shared restore or a
 * newer version can have come in between.
 */
function pinnedFor(
  mesh: MeshService,
  job: ApprovalTransferJob,
  shape: ShapeVersion,
): SnapshotManifest | null {
  const { snapshotTransfers, currentGeneration } = mesh
  const { manifest } = payloadOf(job).initialState
  const holds = ({ state, shapeJson }: SnapshotTransferRecord) =>
    state === 'completed' || (state === 'sending' && sameVersion(JSON.parse(shapeJson ?? 'null'), shape))
  const begun = snapshotTransfers.get(job.peerId, manifest.id)
  if (manifest.dataGeneration === currentGeneration() && (!begun || holds(begun))) return manifest
  const later = snapshotTransfers.open(job.peerId).find(holds)
  return later ? transferManifest(later) : null
}

/**
 * The owner's side of a join. What can fail locally happens before the job exists, and Connect hears nothing before
 * the job is stored; from there on it only moves forward.
 */
export class JoinApprovals {
  readonly #session: SharingSession
  readonly #shapes: Pick<ShapePublication, 'publishLocally' | 'renewShape' | 'publishing'>
  readonly #runs = new Map<string, Run>()
  #preparing = false

  constructor(
    session: SharingSession,
    shapes: Pick<ShapePublication, 'publishLocally' | 'renewShape' | 'publishing'>,
  ) {
    this.#session = session
    this.#shapes = shapes
  }

  get approvalPreparationRunning(): boolean {
    return this.#preparing
  }

  /** Resolves once Connect has the new member and the roster is queued. Shape and data follow in the background. */
  async approveSharingJoin(requestId: string) {
    // An app that restarts, as after a turn of the assistant or for a Recovery point, is back in a moment.
    await this.#session.life.settled()
    const { openGenerationJobs, connect, mesh, authority, life } = this.#session
    if (!openGenerationJobs.every(holdsUpNobody)) {
      throw userError('OPERATION_IN_PROGRESS', 'Finish shared Recovery before changing membership')
    }
    if (this.#preparing) throw userError('OPERATION_IN_PROGRESS', 'Finish the current device approval first')
    if (this.#shapes.publishing)
      throw userError('OPERATION_IN_PROGRESS', 'Finish the current Shape transfer first')
    if (!connect) throw userError('SHARING_UNAVAILABLE', 'Sharing is unavailable')
    const earlier = mesh?.transfers.get(`approval:${requestId}`) ?? null
    // An app that can't start has a Mesh too, but no data to give to a new device.
    if (!mesh || (!earlier && life.url === null)) {
      throw userError('APP_NOT_RUNNING', 'Start the app before approving a joining device')
    }
    if (earlier && (earlier.state === 'abandoned' || authority.revoked.has(earlier.peerId))) {
      throw userError('JOIN_APPROVAL_ABANDONED', 'This request can no longer be approved. Share a new code.')
    }
    // Connect may have said that it had taken the approval, and still list the request.
    if (earlier && earlier.state !== 'prepared')
      await this.#commit(mesh, connect, payloadOf(earlier).approval)
    const run = this.#runOf(earlier ?? (await this.#prepare(connect, requestId)))
    const job = await Promise.race([run.membershipQueued, run.done])
    return {
      approved: true,
      resumed: earlier !== null,
      transferJobId: job.id,
      state: job.state,
      deviceId: job.peerId,
      shapeId: payloadOf(job).shape.shapeId,
      snapshotId: snapshotIdOf(job),
    }
  }

  /** Side by side, so that a device which is away holds up no other. Each run reports its own failure. */
  resumeApprovalTransfers(): void {
    for (const job of this.#session.openApprovals) this.#runOf(job)
  }

  /**
   * Connect may have taken an approval whose answer was lost, and then lists no request to approve again. Resolves when
   * it has answered, or can't.
   */
  async askConnectAgain(): Promise<void> {
    const { mesh, meshStopping, openApprovals } = this.#session
    if (!mesh?.life.started || meshStopping) return
    const runs = openApprovals
      .filter(({ state }) => state === 'prepared' || state === 'connect-approved')
      .map((job) => this.#runOf(job))
    await Promise.allSettled(runs.map(({ membershipQueued, done }) => Promise.race([membershipQueued, done])))
  }

  /** Goes on with what has failed, and with what waits in vain: a shared restore drops the version that was on its way. */
  async resumeStalledApprovals(): Promise<void> {
    const { mesh, meshStopping, openApprovals } = this.#session
    if (!mesh?.life.started || meshStopping) return
    void this.askConnectAgain()
    for (const job of openApprovals) {
      if (job.state.startsWith('shape-') && lacksShape(mesh, job))
        await this.#runAgain(mesh, job.peerId, 'The Shape was dropped')
      else if (job.state === 'membership-queued' || job.state === 'shape-activated') this.#runOf(job)
    }
  }

  /** Goes on with a job that had given up waiting for its device. */
  async resumeActivatedApproval(mesh: MeshService, peerId: string): Promise<void> {
    await this.#runAgain(mesh, peerId, null)
  }

  /** Without a reason to end its present run, a job is left the time for that. */
  async #runAgain(mesh: MeshService, peerId: string, reason: string | null): Promise<void> {
    const session = this.#session
    const openJobs = () =>
      session.mesh === mesh ? session.openApprovals.filter((job) => job.peerId === peerId) : []
    for (const { id } of openJobs()) {
      const run = this.#runs.get(id)
      if (reason !== null) run?.controller.abort(new Error(reason))
      await Promise.allSettled([run?.done])
    }
    for (const job of openJobs()) this.#runOf(job)
  }

  /** Ends the runs before their Mesh stops; the next Mesh resumes them. */
  async drain(reason: string): Promise<void> {
    const runs = [...this.#runs.values()]
    for (const { controller } of runs) controller.abort(new Error(reason))
    await Promise.allSettled(runs.map(({ done }) => done))
  }

  async #prepare(connect: DesktopConnect, requestId: string): Promise<ApprovalTransferJob> {
    const session = this.#session
    let initialState: ApprovalPayload['initialState'] | undefined
    this.#preparing = true
    try {
      const approval = await connect.prepareJoinApproval(session.record, requestId)
      const peerId = approval.request.deviceId
      const { restoredShape } = session
      const { shapeId, syncSchemaVersion, root } = restoredShape
        ? await this.#shapes.renewShape(restoredShape.root)
        : await this.#shapes.publishLocally([peerId])
      initialState = await this.#pinInitialState()
      const payload = { requestId, approval, shape: { shapeId, syncSchemaVersion, root }, initialState }
      // A member that asks again has usually deleted its copy.
      session.activeMesh.shapes.forget(peerId)
      return session.activeMesh.transfers.prepareApproval({ requestId, peerId, payload })
    } catch (error) {
      if (initialState) await this.#releasePin(initialState.manifest.id)
      throw error
    } finally {
      this.#preparing = false
    }
  }

  async #pinInitialState(): Promise<PreparedInitialState> {
    const { life } = this.#session
    const { state } = life
    try {
      return await this.#session.activeMesh.initialState.prepareInitialState()
    } catch (cause) {
      // The app has restarted meanwhile.
      await life.settled()
      if (life.url !== null && life.state !== state) return this.#pinInitialState()
      const [tooLarge] = /The app’s data is too large to share, by .+/.exec(errorMessage(cause)) ?? []
      const error = new CodedError(
        'SHARING_DATA_UNAVAILABLE',
        `Approval snapshot failed: ${errorMessage(cause)}`,
        {
          cause,
          userMessage: tooLarge
            ? `${tooLarge}. Nothing was approved.`
            : 'This app’s data couldn’t be prepared for the new device, so nothing was approved. Try again, and report this issue if it keeps happening.',
        },
      )
      this.#session.report('mesh-approval', error)
      throw error
    }
  }

  async #releasePin(snapshotId: string): Promise<void> {
    const session = this.#session
    if (session.openApprovals.some((job) => snapshotIdOf(job) === snapshotId)) return
    await session.appBridge?.releaseSnapshot(snapshotId).catch((error) => {
      session.report('mesh-approval', error, 'warning')
    })
  }

  #runOf(job: ApprovalTransferJob): Run {
    return this.#runs.getOrInsertComputed(job.id, () => {
      const controller = new AbortController()
      const queued = Promise.withResolvers<ApprovalTransferJob>()
      const done = this.#bringIn(job, controller.signal, queued.resolve).finally(() =>
        this.#runs.delete(job.id),
      )
      done.catch((error) => controller.signal.aborted || this.#session.report('mesh-approval', error))
      return { controller, membershipQueued: queued.promise, done }
    })
  }

  /**
   * Brings the new device in, from where the job stands. Each state is stored when the work before it is done, so a kill
   * repeats one piece of work at most.
   */
  async #bringIn(
    found: ApprovalTransferJob,
    signal: AbortSignal,
    onMembershipQueued: (job: ApprovalTransferJob) => void,
  ): Promise<ApprovalTransferJob> {
    if (found.state === 'completed') return found
    const session = this.#session
    const { mesh, connect, meshStopping } = session
    if (!mesh || !connect || meshStopping) {
      throw userError('APP_NOT_RUNNING', 'Approval transfer requires the active owner Mesh and Connect')
    }
    const { peerId } = found
    const { approval, initialState } = payloadOf(found)
    let job = found
    const advance = (state: ApprovalTransferState) => {
      job = mesh.transfers.advance(found.id, state)
    }

    if (job.lastError) mesh.transfers.clearError(job.id)
    try {
      if (job.state === 'prepared') {
        await this.#commit(mesh, connect, approval)
        advance('connect-approved')
      }
      // Told again at each start of the Mesh: the device may have lost what it was told.
      if (!session.authority.members.has(peerId)) await this.#commit(mesh, connect, approval)
      await queueMembershipFor(session, peerId)
      mesh.outbox.flushSoon()
      if (job.state === 'connect-approved') advance('membership-queued')
      onMembershipQueued(job)

      if (job.state !== 'snapshot-queued') {
        // Also when it was queued before: a change of the key, as by a removal, drops what was on its way.
        if (lacksShape(mesh, job)) await this.#sendShape(mesh, job)
        if (job.state === 'membership-queued') advance('shape-queued')
        // Not for a certain Shape: another one can be shared while this waits.
        await mesh.shapes.waitForActivation(peerId, null, { signal })
        advance('shape-activated')
        await this.#sendData(mesh, job)
        advance('snapshot-queued')
      }
      advance('completed')
      return job
    } catch (error) {
      if (job.state !== 'prepared' || !isRefusedForGood(error)) {
        mesh.transfers.fail(job.id, error)
        throw error
      }
      mesh.transfers.advance(job.id, 'abandoned', { lastError: errorMessage(error) })
      await this.#releasePin(initialState.manifest.id)
      throw userError(errorCode(error) ?? 'CONNECT_REFUSED', errorMessage(error), { cause: error })
    }
  }

  async #sendShape(mesh: MeshService, job: ApprovalTransferJob): Promise<void> {
    const lastShared = () => this.#lastShared(mesh, payloadOf(job).shape.shapeId)
    const bundleDir = lastShared()
    await this.#shapes.renewShape(bundleDir)
    // Sent after a version that was shared meanwhile, this one would replace it on the device.
    if (bundleDir !== lastShared()) return this.#sendShape(mesh, job)
    await sendShapeBundle({ mesh, peerIds: [job.peerId], bundleDir })
  }

  /** A newer version may have been shared since the approval. An older one to which the owner went back is no longer kept. */
  #lastShared(mesh: MeshService, approvedId: string): string {
    const { publishedShapesDir } = this.#session.paths
    const present = join(publishedShapesDir, mesh.shapes.activeShapeId() ?? approvedId)
    return existsSync(present) ? present : join(publishedShapesDir, approvedId)
  }

  async #sendData(mesh: MeshService, job: ApprovalTransferJob): Promise<void> {
    const { peerId } = job
    const { initialState, snapshotTransfers, generations, currentGeneration } = mesh
    const shape = sentShape(mesh, job)
    const pinned = pinnedFor(mesh, job, shape)
    if (pinned) {
      await initialState.sendPreparedInitialState(peerId, pinned, shape)
      return
    }
    for (const transfer of snapshotTransfers.open(peerId)) snapshotTransfers.reject(transfer)
    generations.acknowledge(currentGeneration(), peerId)
    await initialState.sendPresentState(peerId, shape)
  }

  async #commit(mesh: MeshService, connect: DesktopConnect, approval: unknown): Promise<void> {
    const session = this.#session
    const { certificate, request } = await untilAborted(
      connect.commitJoinApproval(session.record, parsePreparedJoinApproval(approval)),
      session.patience.signal,
    )
    mesh.peers.memberAdded(certificate.deviceId, peerSyncProtocol(request), 'authenticated-join')
    // It gets the present data, and needs no baseline of an earlier restore.
    mesh.generations.acknowledge(mesh.currentGeneration(), certificate.deviceId)
  }
}
