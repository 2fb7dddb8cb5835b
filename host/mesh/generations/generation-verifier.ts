/*
 * Decides whether a step to another data generation may be taken, and issues and checks the
 * admissions that cover older keys. A transition passes when its certificate verifies against the
 * owner's public key and its baseline matches the fields signed there. If the certificate carries
 * an epoch below the workspace's present one, a member also needs a stored admission that lists
 * the same digest, so acceptAdmission has to run before verifyTransition can let it through. On
 * the owner's side, prepareAdmission reads the retained transitions back, verifies them in order
 * and signs the list of their digests.
 */
import {
  type DataGenerationCertificate,
  verifyDataGeneration,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import type { ConnectMeshAdapter } from '../../membership/connect/connect-mesh-adapter.ts'
import { meshList } from '../mesh-context.ts'
import { MeshError, meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import {
  GENERATION_ADMISSION_MAX_TRANSITIONS,
  type GenerationAdmission,
  generationTransitionDigest,
  signGenerationAdmission,
  verifyGenerationAdmission,
} from './generation-admission.ts'
import { currentBaseline, normalizeGenerationCertificate, publishedCertificate } from './generation-rows.ts'

/**
 * Both parts stay unknown because they are judged here: #verify checks the certificate first and
 * then holds the baseline against it.
 */
export type GenerationTransition = { certificate?: unknown; baseline?: unknown }

/**
 * With allowCurrent, the certificate of the generation already reached may be presented again.
 * Without it, a certificate is judged only as a step onward from the current generation.
 */
export type TransitionOptions = { allowCurrent?: boolean }

/** Judges the owner's generation certificates, and the admissions that vouch for those of earlier key epochs. */
export class GenerationVerifier {
  readonly #mesh: MeshService
  /** The digests of all generations so far, which the owner vouches for. */
  #history: string[] = []

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  verifyTransition(
    transition: GenerationTransition,
    options: TransitionOptions = {},
  ): DataGenerationCertificate {
    const { authority, currentGeneration } = this.#mesh
    const { generation, membershipKeyEpoch } = fields(transition.certificate)
    const current = currentGeneration()
    // A repeated certificate is checked from its parent: at generation 3, one for 3 is verified as
    // the step from 2. Generation 1 is left out because no transition leads to it.
    const repeated = options.allowCurrent === true && current > 1 && generation === current
    // The claimed epoch is expected only if it lies in range. At workspace epoch 3, a claim of 2
    // is verified as 2 and then needs an admission, while a claim of 4 or a malformed one is
    // verified against 3.
    const epoch = this.#isPastEpoch(membershipKeyEpoch) ? membershipKeyEpoch : authority.workspace.epoch
    const certificate = withMeshError('INVALID_DATA_GENERATION', () =>
      this.#verify(transition, repeated ? current - 1 : current, epoch),
    )
    // A repeated certificate skips the admission, since the next check compares it with what this
    // device has already stored as published.
    if (!repeated && epoch !== authority.workspace.epoch) this.#assertAdmitted(transition)
    if (repeated && generationTransitionDigest({ ...transition, certificate }) !== this.#headDigest()) {
      throw meshRejected(
        'INVALID_DATA_GENERATION',
        'Generation replay conflicts with current published owner intent',
      )
    }
    return certificate
  }

  acceptAdmission(value: unknown): GenerationAdmission {
    const { db, currentGeneration } = this.#mesh
    if (this.#role() !== 'member') throw new Error('Generation admission requires an active recipient member')
    const admission = this.#verifyAdmission(value)
    // An admission for the current generation is still taken: at generation 3, one for 2 throws,
    // while those for 3 and 4 are stored. The newest replaces the one before it, as there is a
    // single meta key.
    if (admission.generation < currentGeneration()) throw new Error('Generation admission head is stale')
    db.setMeta('generation_admission', JSON.stringify(admission))
    return admission
  }

  /** Null in generation 1, where there is nothing to vouch for. */
  async prepareAdmission(recipientDeviceId: string): Promise<GenerationAdmission | null> {
    const { connect, authority, identity, workspaceId, generationJobs, currentGeneration } = this.#mesh
    if (this.#role() !== 'owner' || this.#role(recipientDeviceId) !== 'member') {
      throw new Error('Generation admission requires the current owner and an active recipient')
    }
    // Kept in a constant because reading the history awaits, and the current generation may move
    // on meanwhile. The comparison after the read catches that.
    const generation = currentGeneration()
    if (generation === 1) return null
    // A job that is incomplete but has its publication committed doesn't block. Before that point
    // the local head could still be rolled back, and an admission would vouch for a generation
    // that never came about.
    if (!connect || generationJobs.incomplete().some(({ detail }) => !detail.publicationCommitted)) {
      throw new Error('Finish shared Recovery before issuing generation admission')
    }
    if (generation - 1 > GENERATION_ADMISSION_MAX_TRANSITIONS) {
      throw new Error('Generation admission retained history exceeds the limit')
    }
    // The history is read again only when its last digest differs from the published head. At
    // first it is empty, so at(-1) gives undefined and the read takes place.
    if (this.#history.at(-1) !== this.#headDigest())
      this.#history = await this.#readHistory(connect, generation)
    // This ties the list that was read to the local database: the last digest must be that of the
    // stored certificate and baseline, or nothing is signed.
    if (currentGeneration() !== generation || this.#history.at(-1) !== this.#headDigest()) {
      throw new Error('Generation admission history conflicts with the published head')
    }
    // Index 0 is the step into generation 2, so at generation 3 the two digests are numbered 2 and
    // 3.
    const transitions = this.#history.map((digest, index) => ({ generation: index + 2, digest }))
    const membershipKeyEpoch = authority.workspace.epoch
    return signGenerationAdmission(identity, {
      workspaceId,
      recipientDeviceId,
      membershipKeyEpoch,
      generation,
      transitions,
    })
  }

  async #readHistory(connect: ConnectMeshAdapter, generation: number): Promise<string[]> {
    const digests: string[] = []
    // Generation n has n - 1 transitions behind it. For generation 4 the first request names 1; if
    // it brings two entries, the next one names 3. An empty answer has to throw, or the loop would
    // never end.
    while (digests.length < generation - 1) {
      const entries = meshList(await connect.pendingDataGenerations(digests.length + 1))
      if (entries.length === 0) throw new Error('Generation admission retained history is incomplete')
      // The slice is cut once, before the loop pushes anything, and drops entries that lie beyond
      // the requested generation.
      for (const entry of entries.slice(0, generation - 1 - digests.length)) {
        // The parent is read anew for each entry as the list grows, so the entries must arrive in
        // unbroken order: the first is verified from 1, the second from 2.
        digests.push(this.#historicalDigest(fields(entry), digests.length + 1))
      }
    }
    return digests
  }

  #historicalDigest(transition: GenerationTransition, parent: number): string {
    const epoch = fields(transition.certificate).membershipKeyEpoch
    // The present epoch passes here too. Only an epoch above it, or one that isn't an integer of
    // at least 1, is refused.
    if (!this.#isPastEpoch(epoch)) throw new Error('Generation admission history epoch is invalid')
    return generationTransitionDigest({ ...transition, certificate: this.#verify(transition, parent, epoch) })
  }

  /** Whoever was removed since knows the key of an earlier epoch, so its certificates need the owner's present word. */
  #assertAdmitted(transition: GenerationTransition): void {
    // An owner that was put back to a backup knows its own signature, and nobody else could vouch for it.
    if (this.#role() === 'owner') return
    // The certificate has already passed #verify when verifyTransition gets here, so its
    // generation is a signed value.
    const generation = fields(transition.certificate).generation
    const vouched = this.#storedAdmission()?.transitions.find((entry) => entry.generation === generation)
    // No admission and an admission without this generation end alike, in a state of waiting that
    // a later admission can lift. A differing digest is a rejection instead.
    if (!vouched) {
      throw new MeshError(
        'AWAITING_GENERATION_ADMISSION',
        'Awaiting the owner’s admission to a data generation of an earlier key',
      )
    }
    if (vouched.digest !== generationTransitionDigest(transition)) {
      throw meshRejected('INVALID_GENERATION_ADMISSION', 'Historical generation admission digest is invalid')
    }
  }

  /** Null when it was made under a key that has changed since. */
  #storedAdmission(): GenerationAdmission | null {
    const stored = this.#mesh.db.meta('generation_admission')
    if (stored === null || this.#role() !== 'member') return null
    // The stored text is verified again on each read, against the present epoch and owner key. A
    // failure counts as having no admission, so the device goes back to waiting for one.
    try {
      return this.#verifyAdmission(JSON.parse(stored))
    } catch {
      return null
    }
  }

  /**
   * The generation passed in is the one the step starts from, which need not be where this device
   * stands: a repeated certificate and the history both pass an earlier one.
   */
  #verify(
    transition: GenerationTransition,
    currentGeneration: number,
    membershipKeyEpoch: number,
  ): DataGenerationCertificate {
    const { authority, workspaceId } = this.#mesh
    const expected = {
      ownerPublicKeyPem: authority.ownerPublicKeyPem,
      workspaceId,
      currentGeneration,
      membershipKeyEpoch,
    }
    const certificate = normalizeGenerationCertificate(verifyDataGeneration(transition.certificate, expected))
    if (!baselineMatches(transition.baseline, certificate)) {
      throw meshRejected(
        'INVALID_DATA_GENERATION',
        'Shared Recovery baseline is missing, stale, or has the wrong digest',
      )
    }
    return certificate
  }

  #verifyAdmission(value: unknown): GenerationAdmission {
    const { authority, identity, workspaceId } = this.#mesh
    // An admission is bound to this workspace, this device and the present epoch, so one that was
    // signed for another recipient doesn't serve here.
    const scope = {
      workspaceId,
      recipientDeviceId: identity.deviceId,
      membershipKeyEpoch: authority.workspace.epoch,
    }
    return withMeshError('INVALID_GENERATION_ADMISSION', () =>
      verifyGenerationAdmission(value, { ...scope, ownerPublicKeyPem: authority.ownerPublicKeyPem }),
    )
  }

  #headDigest(): string {
    const { db } = this.#mesh
    return generationTransitionDigest({
      certificate: publishedCertificate(db),
      baseline: currentBaseline(db),
    })
  }

  /**
   * Despite the name, the present epoch counts as well. Callers that need a strictly earlier one
   * compare it with the workspace's epoch themselves.
   */
  #isPastEpoch(epoch: unknown): epoch is number {
    return isSafeInteger(epoch, 1) && epoch <= this.#mesh.authority.workspace.epoch
  }

  #role(deviceId = this.#mesh.identity.deviceId): string {
    return this.#mesh.authority.assertMemberActive(deviceId).role
  }
}

/**
 * The id and digest may stand on the baseline itself or, when absent there, come from manifest.id
 * and manifestDigest. Whatever digest is claimed, it is also computed from the manifest, so a
 * changed recordCount fails even with the old digest beside it.
 */
function baselineMatches(value: unknown, certificate: DataGenerationCertificate): boolean {
  const baseline = fields(value)
  const manifest = fields(baseline.manifest)
  return (
    (baseline.id ?? manifest.id) === certificate.baselineId &&
    (baseline.digest ?? baseline.manifestDigest) === certificate.baselineDigest &&
    manifest.workspaceId === certificate.workspaceId &&
    manifest.dataGeneration === certificate.generation &&
    manifest.replicaIncarnationId === certificate.ownerReplicaIncarnationId &&
    canonicalSha256(manifest) === certificate.baselineDigest
  )
}
