import { randomBytes } from 'node:crypto'
import type {
  DataGenerationCertificate,
  RecoveryBootstrap,
  ReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import type { SharedGenerationJob } from '../../mesh/generations/generation-coordinator.ts'
import type { MeshService } from '../../mesh/mesh-service.ts'

/** What the owner's job remembers, in the order in which its steps add it. */
export type OwnerDetail = {
  role: 'owner'
  membershipKeyEpoch: number
  previousReplicaIncarnationId: string
  /** The safety point. */
  rollbackId?: string
  targetRecoveryId?: string
  replicaIncarnationId?: string
  restoreBootstrap?: RecoveryBootstrap
  restoredAt?: string
  shape?: { shapeId: string; syncSchemaVersion: number; root: string }
  guestActivatedAt?: string
  baseline?: GenerationBaseline
  certificate?: DataGenerationCertificate
  transitionDigest?: string
  publicationCommitted?: true
  /** A newer version was shared since, or the baseline is gone: members that come now get what there is at present. */
  outdated?: true
}

export type RecipientDetail = {
  role: 'recipient'
  certificate: DataGenerationCertificate
  baseline: GenerationBaseline
  transitionDigest: string
  ownerDeviceId: string
  /** This device's incarnation until the baseline is imported. */
  replicaIncarnationId: string
  replicaActivation?: ReplicaActivation
  /** What the owner sends in place of the baseline, which all others have taken long ago. */
  presentSnapshotId?: string
}

export type OwnerJob = SharedGenerationJob & { detail: OwnerDetail }
export type RecipientJob = SharedGenerationJob & { detail: RecipientDetail }

export const isOwnerJob = (job: SharedGenerationJob): job is OwnerJob => job.detail.role === 'owner'
export const isRecipientJob = (job: SharedGenerationJob): job is RecipientJob =>
  job.detail.role === 'recipient'

/** A restore of the owner that can still be undone. */
export function isUnpublished(job: SharedGenerationJob): boolean {
  return isOwnerJob(job) && ['prepared', 'local-activated', 'baseline-pinned'].includes(job.state)
}

/** Connect has the owner's new generation: all that is left is for members to take it. */
export function onlyAwaitsMembers(job: SharedGenerationJob): boolean {
  return isOwnerJob(job) && job.detail.publicationCommitted === true
}

/** What is left of it comes by itself: members take the restore, or the app of an owner that returned does once it can start. */
export function holdsUpNobody(job: SharedGenerationJob): boolean {
  return onlyAwaitsMembers(job) || job.detail.awaitsApp === true
}

/** Whether a shared generation job is the one that a replica activation carries out. */
export function generationJobMatchesActivation(
  job: { detail?: unknown },
  activation: ReplicaActivation,
): boolean {
  const detail = fields(job.detail)
  const certificate = fields(detail.certificate)
  const baseline = fields(detail.baseline)
  return (
    detail.replicaIncarnationId === activation.previousReplicaIncarnationId &&
    certificate.membershipKeyEpoch === activation.membershipKeyEpoch &&
    certificate.baselineId === activation.snapshotId &&
    certificate.baselineDigest === activation.manifestDigest &&
    baseline.id === activation.snapshotId &&
    Boolean(baseline.manifest) &&
    canonicalSha256(baseline.manifest) === activation.manifestDigest
  )
}

/** The members that have not acknowledged the current generation. */
export function membersBehind(mesh: MeshService): string[] {
  const acknowledged = new Set(mesh.generations.acknowledgements().map(({ deviceId }) => deviceId))
  return mesh.peers.ids().filter((deviceId) => !acknowledged.has(deviceId))
}

export function newReplicaIncarnationId(): string {
  return randomBytes(32).toString('hex')
}
