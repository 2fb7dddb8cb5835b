/*
 * Compares the replica, key epoch, baseline ID and manifest digest of a stored job with those of
 * an activation, and every one must agree. The digest is checked against the certificate and also
 * computed again from the stored manifest, so a baseline that differs from its certificate doesn't
 * match.
 */
import type { ReplicaActivation } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'

/** Whether a shared generation job is the one that a replica activation carries out. */
export function generationJobMatchesActivation(
  job: { detail?: unknown },
  activation: ReplicaActivation,
): boolean {
  const detail = fields(job.detail)
  const certificate = fields(detail.certificate)
  const baseline = fields(detail.baseline)
  // The manifest's presence is tested before the hash, so a job that hasn't stored one yet gives
  // false.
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
