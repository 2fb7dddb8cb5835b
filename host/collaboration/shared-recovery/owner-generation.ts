/*
 * Carries out the owner's side of a shared restore: it puts a Recovery point in place, turns the
 * result into a certified baseline, has Connect commit that, and sends it to the members that lack
 * it. Progress lives in the job's stored detail and hardly in the object, so a later run can pick
 * up where an earlier one ended. The steps depend on their order: each reads through `#stored`
 * what those before it have left, and that throws when something is missing. Some steps store
 * their results themselves, others return them to the caller. After long waits `assertCurrent` is
 * called again before the next effect.
 */
import {
  issueDataGeneration,
  validateRecoveryBootstrap,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256, stableStringify } from '../../core/canonical-json.ts'
import { hasErrorCode, userError } from '../../core/coded-error.ts'
import type { SharedGenerationJob } from '../../mesh/generations/generation-coordinator.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import type { HeldApp } from '../../runtime/app-life.ts'
import { followRuntime } from '../app-bridge.ts'
import type { ShapePublication } from '../shapes/shape-publication.ts'
import { sendShapeBundle } from '../shapes/shape-transfer.ts'
import type { SharingSession } from '../sharing-session.ts'
import {
  membersBehind,
  newReplicaIncarnationId,
  type OwnerDetail,
  type OwnerJob,
} from './generation-details.ts'
import type { GenerationActions } from './generation-runner.ts'
import type { GenerationRun } from './generation-runs.ts'
import { isSameReplica, recoverySyncIdentity } from './sync-identity.ts'

/**
 * The restore has stages: prepare makes the target and rollback points, activate puts the target
 * in place, and then either complete or rollback ends it.
 */
export type GenerationRecovery = Pick<
  RecoveryService,
  | 'holdApp'
  | 'verify'
  | 'verifyGenerationPoint'
  | 'prepareGenerationRestore'
  | 'activateGenerationPoint'
  | 'rollbackGenerationPoint'
  | 'completeGenerationRestore'
>

/**
 * `SharedRecoveryJobs` makes a new instance for each run, so whatever must outlive a run belongs
 * in the job's detail. `mesh`, `signal` and `assertCurrent` come from `GenerationRun`.
 */
export interface OwnerGenerationOptions extends GenerationRun {
  session: SharingSession
  recovery: GenerationRecovery
  shapes: Pick<ShapePublication, 'publishLocally' | 'renewShape'>
  job: SharedGenerationJob
  /** The owner's app is in the new generation for good. */
  onPublished(): void
}

const now = () => new Date().toISOString()

/** The steps by which the owner makes a Recovery point everyone's data. Each skips what an earlier run has stored. */
export class OwnerGeneration implements GenerationActions {
  readonly #options: OwnerGenerationOptions
  /**
   * Set by `holdApp`. The steps reach it with `?.`, so outside a hold they would go on without
   * starting the app.
   */
  #app: HeldApp | undefined

  constructor(options: OwnerGenerationOptions) {
    this.#options = options
  }

  holdApp(steps: () => Promise<void>): Promise<void> {
    return this.#options.recovery.holdApp((app) => {
      this.#app = app
      return steps()
    })
  }

  /**
   * The restored app comes first, then its Shape. The returned `shape` is not stored here, yet
   * `pinBaseline` reads it from the detail, so the caller must store it in between.
   */
  async activateLocal() {
    const { session, mesh, assertCurrent } = this.#options
    // Stays quiet over several steps, until `distribute` or `rollback` lets the Mesh go on.
    mesh.quiesceForGeneration()
    await this.#restoreApp()
    const { shapeId, syncSchemaVersion, root } =
      this.#detail.shape ?? (await this.#options.shapes.publishLocally(session.peerIds))
    assertCurrent()
    // `guestActivatedAt` is what lets `#restoreApp` skip the activation. A run that dies before
    // this result is stored activates the same point again.
    return {
      shape: { shapeId, syncSchemaVersion, root },
      guestActivatedAt: this.#detail.guestActivatedAt ?? now(),
    }
  }

  async #restoreApp(): Promise<void> {
    const { session, recovery, job, assertCurrent } = this.#options
    const scope = { deviceId: session.identity.deviceId, parentGeneration: job.parentGeneration }
    // Must come before the point replaces the app's data, as `rollback` needs the point that this
    // makes.
    if (!this.#detail.rollbackId) await this.#takeSafetyPoint(scope)
    assertCurrent()
    if (!this.#detail.guestActivatedAt) {
      const target = await recovery.verifyGenerationPoint(this.#stored('targetRecoveryId'), scope)
      const { captured } = this.#stored('restoreBootstrap')
      // The point is looked up anew in each run, so its identity is compared by content with the
      // one stored when the restore was prepared.
      if (stableStringify(target.state?.syncIdentity) !== stableStringify(captured)) {
        throw new Error('Recovery point identity differs from the durable restore intent')
      }
      await recovery.activateGenerationPoint(target.id)
      // `isAheadOfApp` reads this to tell that the owner's data has been replaced by the restore.
      this.#store({ restoredAt: now() })
    }
    assertCurrent()
    this.#app?.wantRunning()
    await this.#app?.start()
    await this.#moveAppToNextGeneration()
  }

  /**
   * Can be repeated: a stored baseline is kept, and the Mesh is switched once. It returns nothing
   * to store, because `#certifyBaseline` has stored its results itself.
   */
  async pinBaseline() {
    const { session, mesh, recovery, job, assertCurrent } = this.#options
    const replicaIncarnationId = this.#stored('replicaIncarnationId')
    await this.#app?.start()
    if (!this.#detail.baseline) await this.#certifyBaseline(replicaIncarnationId)
    assertCurrent()
    // For a job from generation 1 to 2, a run that was killed after this switch finds the Mesh at
    // 2 and skips it.
    if (mesh.currentGeneration() === job.parentGeneration) {
      mesh.generations.activate({ ...this.#transition, replicaIncarnationId })
    }
    session.replica = { dataGeneration: job.generation, replicaIncarnationId }
    await recovery.completeGenerationRestore(await recovery.verify(this.#stored('targetRecoveryId')))
    assertCurrent()
    return undefined
  }

  /**
   * Nothing is stored between the commit and the acknowledgement. A run that dies there repeats
   * both, with the same stored certificate and baseline.
   */
  async publish() {
    const { mesh, assertCurrent } = this.#options
    const { certificate, baseline } = this.#transition
    const commit = fields(await mesh.connect?.commitDataGeneration(certificate, baseline))
    if (!commit.committed || typeof commit.digest !== 'string') {
      throw new Error('Connect did not durably publish the data generation')
    }
    const answer = await mesh.connect?.acknowledgeDataGeneration({
      transitionId: certificate.transitionId,
      digest: commit.digest,
      replicaIncarnationId: this.#stored('replicaIncarnationId'),
    })
    if (fields(answer).acknowledged !== true)
      throw new Error('Connect did not acknowledge owner generation activation')
    assertCurrent()
    return { transitionDigest: commit.digest, publishedGeneration: commit.generation }
  }

  async distribute() {
    const { session, mesh, job, assertCurrent, onPublished } = this.#options
    // Edits flow again from here on: one lost device must not freeze the app for all others.
    if (mesh.life.quiesced) await mesh.completeGenerationActivation()
    onPublished()
    // A device that is being added gets the present data.
    for (const { peerId } of session.openApprovals)
      if (mesh.peers.has(peerId)) mesh.generations.acknowledge(job.generation, peerId)
    // A change of the key drops what was on its way.
    const { id } = this.#stored('baseline')
    // Leaves out members to whom this very baseline has been sent, so a repeated run doesn't send
    // it to them twice.
    const lacking = membersBehind(mesh).filter((peerId) => !mesh.snapshotTransfers.hasSent(peerId, id))
    if (lacking.length > 0 && (await this.#keepsBaseline())) {
      await mesh.generations.distribute({
        ...this.#transition,
        digest: this.#stored('transitionDigest'),
      })
      const deliveries = lacking.map((peerId) => this.#deliverTo(peerId))
      // Waits for every delivery to end before the next line throws for a failed one. With three
      // members and one failure, the other two still finish, but `distributedAt` isn't returned.
      await Promise.allSettled(deliveries)
      await Promise.all(deliveries)
    }
    assertCurrent()
    return { distributedAt: now() }
  }

  /** The app can have lost it by a backup, or have needed its place. */
  async #keepsBaseline(): Promise<boolean> {
    if (this.#detail.outdated) return false
    try {
      await this.#options.mesh.generations.retainBaseline(this.#transition)
    } catch (error) {
      if (!hasErrorCode(error, 'SNAPSHOT_UNAVAILABLE')) throw error
      this.#store({ outdated: true })
    }
    // Read again, since `outdateRestore` can have set it during the wait above.
    return !this.#detail.outdated
  }

  isComplete(): boolean {
    return membersBehind(this.#options.mesh).length === 0
  }

  async complete() {
    const { session, mesh, job } = this.#options
    // Marks the baseline as no longer needed, also when the last member was removed instead of acknowledging.
    mesh.generations.acknowledge(job.generation, session.identity.deviceId)
    await mesh.generations.releaseBaseline(this.#stored('baseline').id)
    return { completedAt: now() }
  }

  async rollback(): Promise<void> {
    const { session, mesh, recovery, job } = this.#options
    const { generation, parentGeneration } = job
    const { previousReplicaIncarnationId, rollbackId } = this.#detail
    // A failure before `pinBaseline` leaves the Mesh in the parent generation, and then there is
    // nothing to switch back.
    if (mesh.currentGeneration() === generation)
      mesh.generations.rollbackUnpublished({ parentGeneration, generation })
    session.replica = { dataGeneration: parentGeneration, replicaIncarnationId: previousReplicaIncarnationId }
    // Without a `rollbackId` no point has been activated yet, so the app's data is still its own.
    if (rollbackId) await recovery.rollbackGenerationPoint(rollbackId)
    // The restored Shape has retired the earlier one, and members send nothing to an owner that runs no known Shape.
    await mesh.prepareShapeScope()
    mesh.shapes.adoptSource()
    if (!session.paused && !session.meshStopping) mesh.resumeAfterGeneration()
  }

  /**
   * All four values are stored in one go, so a stored `rollbackId` means that the other three are
   * there too. The new incarnation id is thereby made once for the job, however often it runs.
   */
  async #takeSafetyPoint(scope: { deviceId: string; parentGeneration: number }): Promise<void> {
    const { session, recovery, job } = this.#options
    const { target, rollback } = await recovery.prepareGenerationRestore(job.sourceRecoveryId, scope)
    const { membershipKeyEpoch, previousReplicaIncarnationId } = this.#detail
    const replicaIncarnationId = newReplicaIncarnationId()
    // Ties three identities together. For a point from generation 1 that is restored while the app
    // is in 3, `parent` names 3, `captured` names 1 and `next` names 4.
    const restoreBootstrap = validateRecoveryBootstrap({
      version: 1,
      transitionId: job.id,
      membershipKeyEpoch,
      parent: recoverySyncIdentity(session, {
        dataGeneration: job.parentGeneration,
        replicaIncarnationId: previousReplicaIncarnationId,
      }),
      captured: target.state?.syncIdentity,
      next: recoverySyncIdentity(session, { dataGeneration: job.generation, replicaIncarnationId }),
    })
    this.#store({
      rollbackId: rollback.id,
      targetRecoveryId: target.id,
      replicaIncarnationId,
      restoreBootstrap,
    })
  }

  async #moveAppToNextGeneration(): Promise<void> {
    const { session } = this.#options
    const restoredFrom = this.#stored('restoreBootstrap')
    const { captured, next } = restoredFrom
    await followRuntime(session)
    const status = await session.activeBridge.syncStatus()
    // An earlier run has already moved the app. Otherwise it must still be exactly the captured
    // replica, and any other state ends the step.
    if (isSameReplica(status, next)) return
    if (!isSameReplica(status, captured)) {
      throw new Error('Restored guest generation conflicts with the durable transition')
    }
    const { dataGeneration, replicaIncarnationId } = next
    await session.activeBridge.activateGeneration(dataGeneration, {
      replicaIncarnationId,
      preserveRecords: true,
      restoredFrom,
    })
  }

  async #certifyBaseline(ownerReplicaIncarnationId: string): Promise<void> {
    const { session, mesh, job } = this.#options
    const { manifest } = await mesh.initialState.prepareInitialState()
    // The snapshot has to come from the app's new incarnation, since the certificate names that
    // one as the owner's.
    if (manifest.replicaIncarnationId !== ownerReplicaIncarnationId) {
      throw new Error('Baseline snapshot does not bind the owner replica incarnation')
    }
    const { shapeId, syncSchemaVersion } = this.#stored('shape')
    const baseline = {
      id: manifest.id,
      digest: canonicalSha256(manifest),
      shapeId,
      syncSchemaVersion,
      manifest,
    }
    const certificate = issueDataGeneration({
      workspaceId: job.workspaceId,
      currentGeneration: job.parentGeneration,
      transitionId: job.id,
      membershipKeyEpoch: session.keyEpoch,
      shapeId,
      syncSchemaVersion,
      baselineId: baseline.id,
      baselineDigest: baseline.digest,
      ownerReplicaIncarnationId,
      sourceRecoveryId: job.sourceRecoveryId,
      frontier: manifest.frontier,
      ownerIdentity: session.identity,
      ownerCertificate: session.certificate,
    })
    // Stored together, because `pinBaseline` skips this method once there is a `baseline`, and
    // `publish` needs both.
    this.#store({ baseline, certificate })
  }

  async #deliverTo(peerId: string): Promise<void> {
    const { mesh, shapes, signal, assertCurrent } = this.#options
    const { root, ...shape } = this.#stored('shape')
    assertCurrent()
    // Sends the Shape unless it is already on its way to this member or active there.
    if (
      mesh.shapeDeliveries.shapeDelivery(peerId) !== shape.shapeId &&
      !mesh.shapes.activeForPeer(peerId, shape)
    ) {
      await shapes.renewShape(root)
      await sendShapeBundle({ mesh, peerIds: [peerId], bundleDir: root })
    }
    // Data goes out after the member has activated the matching Shape. This can take as long as
    // the member is away, and `signal` can end the wait.
    await mesh.shapes.waitForActivation(peerId, shape, { signal })
    assertCurrent()
    await mesh.initialState.sendPreparedInitialState(peerId, this.#stored('baseline'), shape)
  }

  /**
   * Looked up on each access, so that it shows what `#store` or another caller has just added.
   */
  get #detail(): OwnerDetail {
    const { mesh, job } = this.#options
    return (mesh.generationJobs.require(job.id) as OwnerJob).detail
  }

  get #transition() {
    return { certificate: this.#stored('certificate'), baseline: this.#stored('baseline') }
  }

  /**
   * Any falsy value counts as missing, so an empty string throws as well.
   */
  #stored<Name extends keyof OwnerDetail>(name: Name): NonNullable<OwnerDetail[Name]> {
    const value = this.#detail[name]
    if (value) return value
    throw userError('SERVICE_UNAVAILABLE', 'Workspace collaboration state is unavailable')
  }

  /**
   * Passes the job's present state on unchanged: progress within a step is kept without moving the
   * job to its next one.
   */
  #store(progress: Partial<OwnerDetail>): void {
    const { mesh, job } = this.#options
    mesh.generationJobs.advance(job.id, mesh.generationJobs.require(job.id).state, progress)
  }
}
