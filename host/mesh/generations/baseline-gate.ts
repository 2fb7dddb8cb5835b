/*
 * Decides whether an incoming snapshot manifest or chunk may be admitted while generation jobs are
 * open. It reads the open jobs from the Mesh on each call, keeps no state of its own, and either
 * returns or throws. A manifest is compared by digest with the signed certificate; a chunk is tied
 * to it by ID, and then through the manifest that was staged for the same sender. The manifest
 * therefore has to be staged before its chunks can pass.
 */
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import type { Payload } from '../mesh-context.ts'
import { MeshError, meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'

const notYet = (message: string) => new MeshError('GENERATION_TRANSITION_ACTIVE', message)

/**
 * While a change of generation is open, the only snapshot that may come in is the baseline that the owner signed; once
 * that is gone, the one that the owner has sent in its place.
 */
export class BaselineGate {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  assertSnapshot(senderId: string, payload: Payload): void {
    const { generationJobs, repairs, currentGeneration } = this.#mesh
    // An owner that only waits for members may need a snapshot itself.
    const [job, ...others] = generationJobs.incomplete().filter(({ detail }) => !detail.publicationCommitted)
    // With no open job there is nothing to protect, and the snapshot passes this gate.
    if (!job) return
    const { role, ownerDeviceId, certificate, presentSnapshotId } = fields(job.detail)
    if (role === 'owner' && others.length === 0)
      throw notYet('Snapshot admission waits for the active owner generation transition')
    const { baselineId, baselineDigest } = fields(certificate)
    const isChunk = payload.kind === 'snapshot-chunk'
    // A chunk names its snapshot twice, in the payload and in the chunk itself, and both must
    // agree with the certificate.
    const isBaseline = isChunk
      ? payload.snapshotId === baselineId && fields(payload.chunk).snapshotId === baselineId
      : payload.mode === 'initial' &&
        fields(payload.manifest).id === baselineId &&
        canonicalSha256(payload.manifest) === baselineDigest
    // Only a single open job, for the generation that this device is already in, and a snapshot
    // from that generation's owner qualify.
    const awaited =
      others.length === 0 &&
      role === 'recipient' &&
      job.generation === currentGeneration() &&
      senderId === ownerDeviceId
    const replacement = isChunk ? payload.snapshotId : fields(payload.manifest).id
    // The replacement is matched by ID alone and returns before the digest checks, since the
    // certificate describes the original baseline.
    if (awaited && job.state === 'waiting-for-peers' && replacement === presentSnapshotId) return
    if (!awaited || !isBaseline) {
      throw meshRejected(
        'INVALID_GENERATION_SNAPSHOT',
        'Snapshot does not match the pending signed owner generation baseline',
      )
    }
    if (job.state !== 'waiting-for-peers')
      throw notYet('Snapshot admission waits for the recipient generation transition')
    if (!isChunk) return
    const staged = repairs.of(senderId, baselineId)
    if (!staged)
      throw new MeshError('AWAITING_GENERATION_SNAPSHOT', 'Awaiting the signed generation snapshot manifest')
    // The ID alone doesn't prove the content, so the staged manifest is hashed again before a
    // chunk of it is let in.
    if (canonicalSha256(staged.manifest) !== baselineDigest) {
      throw meshRejected(
        'INVALID_GENERATION_SNAPSHOT',
        'Staged snapshot conflicts with the signed generation baseline',
      )
    }
  }
}
