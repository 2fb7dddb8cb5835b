import { EventEmitter } from 'node:events'
import type { RecoverySyncIdentity } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { userError } from '../../core/coded-error.ts'
import { withConnectReachability } from '../../membership/connect/connect-errors.ts'
import { openMeshDatabase } from '../../mesh/database/mesh-store.ts'
import { generationTransitionDigest } from '../../mesh/generations/generation-admission.ts'
import {
  SharedGenerationCoordinator,
  type SharedGenerationJob,
} from '../../mesh/generations/generation-coordinator.ts'
import { meshList } from '../../mesh/mesh-context.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import type { HeldApp } from '../../runtime/app-life.ts'
import { createAppBridge } from '../app-bridge.ts'
import type { SharingSession } from '../sharing-session.ts'
import {
  holdsUpNobody,
  isOwnerJob,
  isRecipientJob,
  isUnpublished,
  onlyAwaitsMembers,
} from './generation-details.ts'
import { runSharedGeneration } from './generation-runner.ts'
import { type GenerationRun, GenerationRuns } from './generation-runs.ts'
import { MemberGeneration, type MemberGenerationOptions } from './member-generation.ts'
import { type GenerationRecovery, OwnerGeneration, type OwnerGenerationOptions } from './owner-generation.ts'
import {
  isSameReplica,
  type RuntimeSyncIdentity,
  recoverySyncIdentity,
  runtimeSyncIdentity,
} from './sync-identity.ts'

export interface SharedRecoveryOptions extends Pick<MemberGenerationOptions, 'initialEnrollmentPending'> {
  shapes: OwnerGenerationOptions['shapes']
  getRecovery(): (GenerationRecovery & Pick<RecoveryService, 'capture'>) | null
  /** An approval is being prepared, or a Shape is being sent. */
  isTransferring(): boolean
}

/**
 * Restoring a shared app: the owner starts a new data generation from a Recovery point, and every member adopts it.
 *
 * The owner's job is `prepared`, then `local-activated` (the point is the owner's data), `baseline-pinned`, `published`
 * (Connect and members may know the new generation), `waiting-for-peers` and `complete`. Until `published` a failure
 * leads back to the old data and `rolled-back`; from then on the job only goes forward. Each step is stored when it is
 * done and can be repeated after a kill. A device has at most one unfinished job, beside which only published ones may
 * still wait for members that are away: they hold up nobody.
 */
export class SharedRecoveryJobs {
  readonly runs: GenerationRuns
  readonly member: MemberGeneration
  readonly #session: SharingSession
  readonly #options: SharedRecoveryOptions
  /** Emits a job's id once its data is the owner's for good. Its run may go on for long, for a member that is away. */
  readonly #published = new EventEmitter()
  #wakeRequested = false

  constructor(session: SharingSession, options: SharedRecoveryOptions) {
    this.#session = session
    this.#options = options
    this.runs = new GenerationRuns(session)
    this.member = new MemberGeneration(session, { ...options, runs: this.runs })
  }

  runtimeSyncIdentity(): RuntimeSyncIdentity {
    return runtimeSyncIdentity(this.#session, this.openJobs())
  }

  /** The Mesh has entered a restore while the app didn't run. */
  get isAheadOfApp(): boolean {
    const { dataGeneration } = this.#session.replica
    const jobs = this.openJobs()
    // A restore that the owner has begun since puts data of its own in place.
    const isReplaced = jobs.some(({ detail }) => detail.restoredAt && !detail.rollbackReason)
    return (
      !isReplaced &&
      jobs.some(({ state, generation }) => state === 'prepared' && generation === dataGeneration)
    )
  }

  /** Also while no Mesh runs. */
  openJobs(): SharedGenerationJob[] {
    return this.#readJobs((jobs) => jobs.incomplete())
  }

  referencedRecoveryPointIds(): string[] {
    return this.#readJobs((jobs) => jobs.referencedRecoveryPointIds())
  }

  /** Which replica the data of a new Recovery point belongs to. */
  async captureSyncIdentity(app: HeldApp): Promise<RecoverySyncIdentity> {
    const session = this.#session
    try {
      await app.start()
    } catch (error) {
      // People restore because their app is broken. Only a step between two replicas leaves open which one its data is.
      const { recoveryBootstrap, replicaActivation } = this.runtimeSyncIdentity()
      const isCrashed = session.life.state.name === 'crashed'
      if (!isCrashed || recoveryBootstrap || replicaActivation) throw error
      return recoverySyncIdentity(session, session.replica)
    }
    const bridge = await createAppBridge(session)
    if (!bridge) throw new Error('Shared Recovery capture requires the current app to be running')
    if (!isSameReplica(await bridge.syncStatus(), session.replica)) {
      throw new Error('Shared Recovery capture does not match current Sync authority')
    }
    return recoverySyncIdentity(session, session.replica)
  }

  /** Resolves once the restore can no longer be undone. Members that are away adopt it when they return. */
  async restoreSharedGeneration(pointId: string) {
    const session = this.#session
    const begun = this.#ownerJobFor(pointId)
    const { id, generation } = begun ?? (await this.#prepare(pointId))
    const jobs = session.activeMesh.generationJobs
    if (!jobs.require(id).detail.publicationCommitted) {
      const published = Promise.withResolvers<void>()
      this.#published.once(id, published.resolve)
      const run = this.#runAsOwner(id, { isNew: !begun })
      await Promise.race([published.promise, run]).finally(() => this.#published.off(id, published.resolve))
      session.inBackground('mesh-generation', () => run)
    }
    const { state, detail } = jobs.require(id)
    if (state === 'rolled-back') throw new Error(String(detail.rollbackReason))
    const { replicaIncarnationId } = session.replica
    return { restored: pointId, transitionId: id, generation, state, replicaIncarnationId }
  }

  async resumeSharedGenerationJobs(): Promise<void> {
    if (this.runs.isStopping) return
    const { openGenerationJobs: jobs, isRestoring } = this.#session
    // An earlier one that only waits must not wake the Mesh under a later one.
    for (const job of isRestoring ? jobs.filter((job) => !holdsUpNobody(job)) : jobs) {
      const running = this.runs.current(job.id)
      if (running) this.#resumeAfter(running)
      else if (isOwnerJob(job)) await this.#runAsOwner(job.id)
      else if (job.detail.role === 'returned-owner') await this.member.acceptDataGeneration(job.detail)
      else if (isRecipientJob(job) && job.state === 'waiting-for-peers') await this.member.endWaiting(job.id)
      else if (isRecipientJob(job)) {
        await this.member.acceptDataGeneration({ ...job.detail, digest: job.detail.transitionDigest })
      }
    }
  }

  /** Members that have not taken the last restore yet will get the present version and data. */
  async outdateRestore(): Promise<void> {
    const { openGenerationJobs, activeMesh } = this.#session
    for (const { id, state } of openGenerationJobs.filter(onlyAwaitsMembers))
      activeMesh.generationJobs.advance(id, state, { outdated: true })
    if (openGenerationJobs.length > 0) await this.runs.drainGenerationRuns('A newer version is being shared')
  }

  #resumeAfter(run: Promise<unknown>): void {
    if (this.#wakeRequested) return
    this.#wakeRequested = true
    this.#session.inBackground('mesh-generation', async () => {
      await Promise.allSettled([run])
      this.#wakeRequested = false
      await this.resumeSharedGenerationJobs()
    })
  }

  /** The open job of this point, or null when a new one may begin. */
  #ownerJobFor(pointId: string): SharedGenerationJob | null {
    const { openGenerationJobs } = this.#session
    if (this.runs.isStopping) this.runs.requireMesh()
    this.#requireRecovery()
    if (this.#options.isTransferring()) {
      throw userError('OPERATION_IN_PROGRESS', 'Finish pending member transfers before shared Recovery')
    }
    const job = openGenerationJobs.find((job) => !holdsUpNobody(job))
    if (!job || (isOwnerJob(job) && job.sourceRecoveryId === pointId)) return job ?? null
    throw userError('OPERATION_IN_PROGRESS', 'Finish the current shared Recovery before starting another')
  }

  async #prepare(pointId: string): Promise<SharedGenerationJob> {
    const session = this.#session
    // A backup may have taken a later restore from this device, and Connect takes none that doesn't follow on that.
    await withConnectReachability(() => session.activeMesh.remoteAuthority.checkControl())
    const parentGeneration = session.activeMesh.currentGeneration()
    const { deviceId } = session.identity
    await this.#requireRecovery().verifyGenerationPoint(pointId, { deviceId, parentGeneration })
    // Verifying takes a while, in which another restore or an approval may have begun.
    return (
      this.#ownerJobFor(pointId) ??
      session.activeMesh.generationJobs.prepare({
        workspaceId: session.record.workspaceId,
        sourceRecoveryId: pointId,
        parentGeneration,
        detail: {
          role: 'owner',
          membershipKeyEpoch: session.keyEpoch,
          previousReplicaIncarnationId: session.activeMesh.incarnations.localOrigin(),
        },
      })
    )
  }

  #requireRecovery(): GenerationRecovery {
    const { mesh, isOwner } = this.#session
    const recovery = this.#options.getRecovery()
    if (mesh && isOwner && recovery) return recovery
    throw userError(
      'SHARED_RECOVERY_UNAVAILABLE',
      'Shared Recovery generation requires the active owner Mesh',
    )
  }

  #runAsOwner(jobId: string, { isNew = false } = {}): Promise<SharedGenerationJob> {
    return this.runs.run(jobId, async (run) => {
      const coordinator = run.mesh.generationJobs
      if (!isNew) await withConnectReachability(() => this.#giveUpOvertaken(run, coordinator.require(jobId)))
      const actions = new OwnerGeneration({
        ...run,
        session: this.#session,
        recovery: this.#requireRecovery(),
        shapes: this.#options.shapes,
        job: coordinator.require(jobId),
        onPublished: () => this.#published.emit(jobId),
      })
      return runSharedGeneration({ coordinator, jobId, actions })
    })
  }

  /**
   * A backup taken during a restore brings that back unfinished. Once Connect has a new key, or a generation in its place,
   * it can only be undone. Until Connect answers it waits, since one that is `published` can't be undone any more.
   */
  async #giveUpOvertaken({ mesh, signal }: GenerationRun, job: SharedGenerationJob): Promise<void> {
    if (!mesh.connect || !isUnpublished(job) || job.detail.rollbackReason) return
    await untilAborted(mesh.connect.assertControl(), signal)
    const undo = (rollbackReason: string) =>
      mesh.generationJobs.advance(job.id, job.state, { rollbackReason })
    if (job.detail.membershipKeyEpoch !== this.#session.keyEpoch)
      return void undo('Shared Recovery job belongs to a different membership authority')
    const following = mesh.connect.pendingDataGenerations(job.parentGeneration)
    const [next] = meshList(await untilAborted(following, signal))
    if (next && generationTransitionDigest(fields(next)) !== generationTransitionDigest(job.detail))
      undo('Shared Recovery job conflicts with the published data generation')
  }

  #readJobs<T>(read: (jobs: SharedGenerationCoordinator) => T): T {
    const { mesh, paths } = this.#session
    if (mesh) return read(mesh.generationJobs)
    using db = openMeshDatabase(paths.meshDbPath)
    return read(new SharedGenerationCoordinator({ db }))
  }
}
