import { isDeepStrictEqual } from 'node:util'
import {
  type ReplicaActivation,
  validateReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256, stableStringify } from '../../core/canonical-json.ts'
import type { ReceiptState, SnapshotFinalizeOutcome } from '../../mesh/app-bridge/sync-bridge-protocol.ts'
import type {
  GenerationJobState,
  SharedGenerationCoordinator,
  SharedGenerationJob,
} from '../../mesh/generations/generation-coordinator.ts'
import type { Payload } from '../../mesh/mesh-context.ts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'
import { sameVersion } from '../../mesh/shapes/shape-scope.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import { followRuntime } from '../app-bridge.ts'
import type { SharingSession } from '../sharing-session.ts'
import {
  isRecipientJob,
  isUnpublished,
  newReplicaIncarnationId,
  type RecipientDetail,
  type RecipientJob,
} from './generation-details.ts'
import type { GenerationRun, GenerationRuns } from './generation-runs.ts'
import { isSameReplica, runtimeSyncIdentity } from './sync-identity.ts'

export interface MemberGenerationOptions {
  runs: GenerationRuns
  initialEnrollmentPending(): boolean
  getRecovery(): Pick<RecoveryService, 'capture'> | null
}

type Transition = Pick<RecipientDetail, 'certificate' | 'baseline'>
type BaselineSource = { senderDeviceId: string; snapshotId: string }

const invalid = (message: string) => meshRejected('INVALID_DATA_GENERATION', message)
const digestOf = ({ certificate, baseline }: Payload) => canonicalSha256({ certificate, baseline })
const now = () => new Date().toISOString()

/**
 * What this device said of its Shape held for the earlier generation, and the others may know it by one that a backup has
 * taken from it.
 */
async function sayShapeAnew(mesh: MeshService): Promise<void> {
  await mesh.prepareShapeScope()
  mesh.shapes.adoptSource()
}

/**
 * An owner's backup can hold a restore that was under way. Its own run undoes that before the owner enters the published
 * generation, which may be that same restore's.
 */
function makeWayFor(jobs: SharedGenerationCoordinator, transitionId: string, transitionDigest: string): void {
  const isOvertaken = (job: SharedGenerationJob) =>
    isUnpublished(job) && digestOf(job.detail) !== transitionDigest
  // The next pass comes here again.
  if (jobs.incomplete().some(isOvertaken)) throw new Error('An unfinished restore has to be undone first')
  jobs.forgetRolledBack(transitionId)
}

/** How a member follows the owner into a new data generation. It never goes back: what fails is tried again. */
export class MemberGeneration {
  readonly #session: SharingSession
  readonly #options: MemberGenerationOptions

  constructor(session: SharingSession, options: MemberGenerationOptions) {
    this.#session = session
    this.#options = options
  }

  /** Empties the app into the new generation, where it waits for the owner's baseline. */
  async acceptDataGeneration(payload: Payload): Promise<void> {
    const { runs, initialEnrollmentPending } = this.#options
    const mesh = runs.requireMesh()
    if (!payload.certificate || !payload.baseline) throw invalid('Incoming data generation is incomplete')
    const transitionDigest = digestOf(payload)
    if (payload.digest && payload.digest !== transitionDigest) {
      throw invalid('Incoming data generation digest is invalid')
    }
    const initialEnrollment = initialEnrollmentPending()
    const baseline = payload.baseline as GenerationBaseline
    const certificate = mesh.verifier.verifyTransition(
      { certificate: payload.certificate, baseline },
      { allowCurrent: true },
    )
    const { transitionId, parentGeneration } = certificate
    const { isOwner } = this.#session
    if (isOwner) makeWayFor(mesh.generationJobs, transitionId, transitionDigest)
    const earlier = mesh.generationJobs.get(transitionId)
    if (earlier && digestOf(earlier.detail) !== transitionDigest) {
      throw invalid('Incoming generation conflicts with its prior durable owner intent')
    }
    if (initialEnrollment) return this.#skipTo(mesh, { certificate, baseline })
    if (isOwner) return this.#returnAsOwner(mesh, { certificate, baseline, transitionDigest })
    // It has skipped to this generation while it joined, and is told again.
    if (!earlier && mesh.currentGeneration() === certificate.generation) return

    mesh.generationJobs.prepare({
      transitionId,
      workspaceId: certificate.workspaceId,
      sourceRecoveryId: certificate.sourceRecoveryId ?? `remote-${transitionId}`,
      parentGeneration,
      detail: {
        role: 'recipient',
        certificate,
        baseline,
        transitionDigest,
        ownerDeviceId: certificate.issuerDeviceId,
        replicaIncarnationId: newReplicaIncarnationId(),
      } satisfies RecipientDetail,
    })
    await runs.run(transitionId, (run) => this.#enter(run, transitionId))
  }

  /**
   * A device that was put back to a backup enters a generation a second time. The baseline is gone by then, so it gets
   * the present data, and goes on under the incarnation that all others hold it to.
   */
  async acceptPresentData(source: BaselineSource & { replicaActivation: unknown }): Promise<void> {
    const { runs } = this.#options
    const { senderDeviceId, snapshotId, replicaActivation } = source
    const mesh = runs.requireMesh()
    const [waiting] = mesh.generationJobs.incomplete().filter(isRecipientJob)
    if (!waiting) {
      if (replicaActivation && (await this.#awaitsData())) await this.#joinAnew(mesh, replicaActivation)
      return
    }
    if (waiting.state !== 'waiting-for-peers' || waiting.detail.ownerDeviceId !== senderDeviceId) return
    if ([waiting.detail.baseline.id, waiting.detail.presentSnapshotId].includes(snapshotId)) return
    await runs.run(waiting.id, async ({ mesh }) => {
      const { id, state, generation } = mesh.generationJobs.require(waiting.id)
      if (state !== 'waiting-for-peers' || !(await this.#awaitsData())) return
      if (replicaActivation) mesh.incarnations.resumeActivation(replicaActivation)
      const replicaIncarnationId = mesh.incarnations.localOrigin()
      const progress = { presentSnapshotId: snapshotId, replicaIncarnationId, replicaActivation: undefined }
      mesh.generationJobs.advance(id, state, progress)
      this.#session.replica = { dataGeneration: generation, replicaIncarnationId }
    })
  }

  /** An offer may come late. An app that has its data goes on as the replica that this has made it. */
  async #awaitsData(): Promise<boolean> {
    return (await this.#session.activeBridge.syncStatus()).waiting
  }

  /**
   * A device that has deleted its copy and joined again also goes on under its earlier incarnation: the others refuse its
   * edits under any other.
   */
  async #joinAnew(mesh: MeshService, replicaActivation: unknown): Promise<void> {
    const before = mesh.incarnations.localOrigin()
    const { generation, incarnationId } = mesh.incarnations.resumeActivation(replicaActivation)
    if (incarnationId === before) return
    // The running app takes over the new one together with the data.
    this.#session.replica = { dataGeneration: generation, replicaIncarnationId: incarnationId }
    await mesh.identities.announceReplicaIncarnation()
  }

  /** Null when no job waits for this snapshot, which leaves the import to the Mesh. */
  async finalizeIncomingGeneration(
    source: BaselineSource & { progress: { completed?: boolean } },
  ): Promise<SnapshotFinalizeOutcome | null> {
    return this.#withWaitingJob(source, async (run, waiting) => {
      const session = this.#session
      const { mesh, assertCurrent } = run
      mesh.verifier.verifyTransition(waiting.detail, { allowCurrent: true })
      if (source.senderDeviceId !== waiting.detail.ownerDeviceId) {
        throw new Error('Generation baseline sender does not match its owner')
      }
      if (waiting.detail.presentSnapshotId === source.snapshotId) {
        const { replicaIncarnationId } = waiting.detail
        const outcome = await session.activeBridge.finalizeSnapshotImport(source.snapshotId, {
          replicaIncarnationId,
        })
        assertCurrent()
        if (outcome.outcome === 'committed') await this.#complete(run, waiting, source.senderDeviceId)
        return outcome
      }
      if (!sameVersion(mesh.shapes.currentScope(), waiting.detail.certificate)) {
        throw new Error('Generation baseline completed before its required Shape')
      }
      const job = source.progress.completed ? waiting : this.#withActivation(mesh, waiting)
      const { replicaActivation } = runtimeSyncIdentity(session, [job])
      const result = await session.activeBridge.finalizeSnapshotImport(source.snapshotId, {
        replicaActivation,
      })
      assertCurrent()
      if (result.outcome !== 'committed') return result
      const reported = fields(result).replicaActivation ?? null
      if (stableStringify(reported) !== stableStringify(replicaActivation ?? null)) {
        throw new Error(
          replicaActivation
            ? 'Finalized snapshot does not match its durable replica activation'
            : 'Snapshot replica activation has no durable recipient intent',
        )
      }
      if (replicaActivation) this.#commitActivation(mesh, replicaActivation)
      await this.#complete(run, job, source.senderDeviceId)
      return result
    })
  }

  async completeIncomingGeneration(source: BaselineSource): Promise<void> {
    await this.#withWaitingJob(source, (run, job) => this.#complete(run, job, source.senderDeviceId))
  }

  /**
   * The data may have come in just before a change of the key. That has stopped the Mesh, and dropped the messages with
   * which the owner would have asked again.
   */
  async endWaiting(jobId: string): Promise<void> {
    const session = this.#session
    await this.#options.runs.run(jobId, async (run) => {
      const job = run.mesh.generationJobs.require(jobId) as RecipientJob
      if (job.state !== 'waiting-for-peers' || session.life.url === null) return
      const { waiting, dataGeneration, replicaIncarnationId } = await session.activeBridge.syncStatus()
      run.assertCurrent()
      if (waiting || dataGeneration !== job.generation) return
      const { replicaActivation, ownerDeviceId } = job.detail
      if (replicaActivation?.replicaIncarnationId === replicaIncarnationId)
        this.#commitActivation(run.mesh, replicaActivation)
      await this.#complete(run, job, ownerDeviceId)
    })
  }

  /**
   * An owner that was put back to a backup from before its last restore goes on as the certificate names it. Its data is
   * kept as a Recovery point. The present data comes from a member, once the person has confirmed that.
   */
  async #returnAsOwner(
    mesh: MeshService,
    transition: Transition & { transitionDigest: string },
  ): Promise<void> {
    const { runs } = this.#options
    const { certificate, baseline } = transition
    const { transitionId, parentGeneration, generation, ownerReplicaIncarnationId } = certificate
    const jobs = mesh.generationJobs
    jobs.prepare({
      transitionId,
      workspaceId: certificate.workspaceId,
      sourceRecoveryId: certificate.sourceRecoveryId ?? `returned-${transitionId}`,
      parentGeneration,
      detail: { role: 'returned-owner', ...transition },
    })
    await runs.run(transitionId, async ({ assertCurrent }) => {
      if (jobs.require(transitionId).state === 'complete') return
      const next = { dataGeneration: generation, replicaIncarnationId: ownerReplicaIncarnationId }
      if (this.#session.life.state.name === 'crashed') {
        await this.#returnWithoutApp(mesh, jobs.require(transitionId), { certificate, baseline })
        return
      }
      mesh.quiesceForGeneration()
      const { dataGeneration, receiptState } = await this.#session.activeBridge.syncStatus()
      if (dataGeneration === parentGeneration) {
        await this.#keepData(mesh, jobs.require(transitionId), receiptState)
        assertCurrent()
        await this.#session.activeBridge.activateGeneration(generation, {
          replicaIncarnationId: ownerReplicaIncarnationId,
          preserveRecords: false,
        })
      }
      assertCurrent()
      if (mesh.currentGeneration() === parentGeneration) {
        mesh.generations.activate({
          certificate,
          baseline,
          replicaIncarnationId: ownerReplicaIncarnationId,
        })
      }
      await sayShapeAnew(mesh)
      this.#session.replica = next
      const rest: GenerationJobState[] = [
        'local-activated',
        'baseline-pinned',
        'published',
        'waiting-for-peers',
        'complete',
      ]
      // A kill may have come between two of them.
      const reached = rest.indexOf(jobs.require(transitionId).state)
      for (const state of rest.slice(reached + 1)) jobs.advance(transitionId, state)
      mesh.resumeAfterGeneration()
      this.#session.appBridge?.start()
    })
  }

  /** Its data or its version may keep the app from starting, and only another restore may mend that. */
  async #returnWithoutApp(
    mesh: MeshService,
    job: SharedGenerationJob,
    { certificate, baseline }: Transition,
  ): Promise<void> {
    await this.#keepData(mesh, job, null)
    const { ownerReplicaIncarnationId: replicaIncarnationId } = certificate
    this.#goAhead(mesh, job.generation, { certificate, baseline, replicaIncarnationId })
    await sayShapeAnew(mesh)
    mesh.generationJobs.advance(job.id, job.state, { awaitsApp: true })
    // Each pass comes here until the app runs, and resuming begins another.
    if (mesh.life.quiesced || !job.detail.awaitsApp) mesh.resumeAfterGeneration()
  }

  /** One Recovery point serves all attempts, until somebody edits the data. */
  async #keepData(
    mesh: MeshService,
    { id, state, generation, detail }: SharedGenerationJob,
    receipts: ReceiptState | null,
  ): Promise<void> {
    if (isDeepStrictEqual(detail.keptReceipts, receipts)) return
    const reason = `before-shared-generation:${generation}`
    const point = await this.#options.getRecovery()?.capture({ kind: 'pre-destructive', reason })
    if (!point) throw new Error('An owner that returns from a backup needs Recovery to keep its data')
    mesh.generationJobs.advance(id, state, { rollbackId: point.id, keptReceipts: receipts })
    // The capture restarts the app.
    await this.#session.life.settled()
    await followRuntime(this.#session)
  }

  /** A joining device gets its data from the owner's present snapshot, so it needs no baseline. */
  #skipTo(mesh: MeshService, transition: Transition): void {
    const { transitionId, parentGeneration } = transition.certificate
    const earlier = mesh.generationJobs.get(transitionId)
    if (earlier && earlier.state !== 'rolled-back') {
      if (!isRecipientJob(earlier) || earlier.state !== 'prepared') {
        throw new Error('Initial bootstrap cannot replace an activated Recovery job')
      }
      const rollbackReason = 'Initial enrollment uses the current owner snapshot'
      mesh.generationJobs.advance(transitionId, 'rolled-back', { rollbackReason })
    }
    if (mesh.currentGeneration() === parentGeneration) {
      mesh.generations.activate(transition)
    }
    this.#session.replica = {
      dataGeneration: mesh.currentGeneration(),
      replicaIncarnationId: mesh.incarnations.localOrigin(),
    }
    if (mesh.generationJobs.incomplete().length === 0) mesh.resumeAfterGeneration()
  }

  async #enter({ mesh, assertCurrent }: GenerationRun, jobId: string): Promise<void> {
    const jobs = mesh.generationJobs
    const job = jobs.require(jobId) as RecipientJob
    if (job.state === 'complete' || job.state === 'rolled-back') return
    const { certificate, baseline, replicaIncarnationId } = job.detail
    mesh.quiesceForGeneration()
    if (job.state === 'prepared') {
      const next = { dataGeneration: job.generation, replicaIncarnationId }
      if (this.#session.life.url === null) {
        this.#goAhead(mesh, job.generation, job.detail)
        return
      }
      const bridge = this.#session.activeBridge
      const status = await bridge.syncStatus()
      if (status.dataGeneration < job.generation) {
        await bridge.activateGeneration(job.generation, { replicaIncarnationId, preserveRecords: false })
      } else if (!isSameReplica(status, next)) {
        throw new Error('Guest generation conflicts with incoming owner control')
      }
      assertCurrent()
      if (mesh.currentGeneration() === job.parentGeneration) {
        mesh.generations.activate({ certificate, baseline, replicaIncarnationId })
      }
      await sayShapeAnew(mesh)
      this.#session.replica = next
    }
    // All but the first of these phases happened on the owner's device.
    const phases = [
      ['prepared', 'local-activated', { localActivatedAt: now() }],
      ['local-activated', 'baseline-pinned', { baselineReceivedAt: now() }],
      ['baseline-pinned', 'published', { remotelyPublished: true }],
      ['published', 'waiting-for-peers', { awaitingSnapshotId: baseline.id }],
    ] as const
    for (const [from, to, patch] of phases) {
      if (jobs.require(jobId).state === from) jobs.advance(jobId, to, patch)
    }
  }

  /**
   * Without its app, which follows when it runs: it starts empty then, in the new generation. Perhaps it can't start before,
   * for its data, or for want of the restored version.
   */
  #goAhead(
    mesh: MeshService,
    dataGeneration: number,
    entry: Transition & { replicaIncarnationId: string },
  ): void {
    if (mesh.currentGeneration() === dataGeneration) return
    mesh.generations.activate(entry)
    const { replicaIncarnationId } = entry
    this.#session.replica = { dataGeneration, replicaIncarnationId }
  }

  async #withWaitingJob<T>(
    { snapshotId }: BaselineSource,
    body: (run: GenerationRun, job: RecipientJob) => Promise<T>,
  ): Promise<T | null> {
    const { runs } = this.#options
    const findJob = (mesh: MeshService) =>
      mesh.generationJobs
        .incomplete()
        .filter(isRecipientJob)
        .find(
          ({ state, detail }) =>
            state === 'waiting-for-peers' &&
            (detail.baseline.id === snapshotId || detail.presentSnapshotId === snapshotId),
        )
    const waiting = findJob(runs.requireMesh())
    if (!waiting) return null
    return runs.run(waiting.id, async (run) => {
      const job = findJob(run.mesh)
      return job ? body(run, job) : null
    })
  }

  /** Stored before the app hears of it, so that an app restarted half-way finishes the same activation. */
  #withActivation(mesh: MeshService, job: RecipientJob): RecipientJob {
    const { baseline, certificate, replicaIncarnationId } = job.detail
    if (job.detail.replicaActivation) return job
    const replicaActivation = validateReplicaActivation({
      version: 1,
      workspaceId: job.workspaceId,
      deviceId: this.#session.identity.deviceId,
      dataGeneration: job.generation,
      // The others compare it with the certificate, whatever has become of the key since.
      membershipKeyEpoch: certificate.membershipKeyEpoch,
      transitionId: job.id,
      snapshotId: baseline.id,
      manifestDigest: certificate.baselineDigest,
      previousReplicaIncarnationId: replicaIncarnationId,
      replicaIncarnationId: newReplicaIncarnationId(),
    })
    return mesh.generationJobs.advance(job.id, job.state, { replicaActivation }) as RecipientJob
  }

  #commitActivation(mesh: MeshService, replicaActivation: ReplicaActivation): void {
    mesh.identities.commitReplicaActivation(replicaActivation)
    const { dataGeneration, replicaIncarnationId } = replicaActivation
    this.#session.replica = { dataGeneration, replicaIncarnationId }
  }

  async #complete(
    { mesh, assertCurrent }: GenerationRun,
    job: RecipientJob,
    senderDeviceId: string,
  ): Promise<void> {
    const { certificate, baseline, ownerDeviceId, transitionDigest, replicaActivation = null } = job.detail
    const { replicaIncarnationId } = replicaActivation ?? job.detail
    if (senderDeviceId !== ownerDeviceId || mesh.incarnations.localOrigin() !== replicaIncarnationId) {
      throw new Error('Generation completion does not match its committed recipient identity')
    }
    await mesh.identities.announceReplicaIncarnation()
    assertCurrent()
    const acknowledgement = { transitionId: job.id, digest: transitionDigest, replicaIncarnationId }
    if (
      mesh.connect &&
      fields(await mesh.connect.acknowledgeDataGeneration(acknowledgement)).acknowledged !== true
    ) {
      throw new Error('Connect did not acknowledge generation activation')
    }
    assertCurrent()
    await mesh.generations.sendActivated(ownerDeviceId, {
      certificate,
      baseline,
      replicaIncarnationId,
      replicaActivation,
    })
    assertCurrent()
    mesh.resumeAfterGeneration()
    mesh.generationJobs.advance(job.id, 'complete', { completedAt: now() })
    this.#session.appBridge?.start()
  }
}
