/*
 * Tells peers which incarnation this device writes under and takes in theirs. Announcements and
 * generation acknowledgements from peers meet in one binding step, which either registers a bare
 * incarnation id or commits a full activation. Both ways check the claim against membership and
 * the published certificate before the incarnation store writes anything, and both end by
 * scheduling a replay of inbound messages and emitting an event. No state is kept here beyond the
 * reference to the mesh service.
 */
import { validateReplicaActivation } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import type { Payload } from '../mesh-context.ts'
import { meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { publishedCertificate } from './generation-rows.ts'
import { invalidIncarnation, RECOVERED_INCARNATION, type ReplicaIncarnation } from './replica-incarnations.ts'

/**
 * An acknowledgement has to repeat these fields exactly as the published certificate holds them;
 * one that differs is enough to refuse it.
 */
const CERTIFIED = [
  'generation',
  'transitionId',
  'baselineId',
  'baselineDigest',
  'shapeId',
  'syncSchemaVersion',
] as const

/** Tells the peers under which incarnation this device writes, and checks theirs against the owner's certificate. */
export class ReplicaIdentities {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** False in the middle of a change of generation, when the incarnation may still be replaced. */
  settled(): boolean {
    // Without a quiesce the answer is true at once. During one, it turns true only when no
    // generation job is left incomplete.
    return !this.#mesh.life.quiesced || this.#mesh.generationJobs.incomplete().length === 0
  }

  /** To one member, or to all. */
  async announceReplicaIncarnation(peerId?: string | null): Promise<void> {
    const { peers, outbox, incarnations } = this.#mesh
    // With no active incarnation in the current generation, one is minted and stored first, so
    // peers never hear of an id that this device has not recorded.
    const { generation, deviceId, incarnationId } = incarnations.local() ?? incarnations.mintLocal()
    // Peers bind that pair by themselves through ensureBootstrap. A device that had to take a
    // random id in generation 1 does go on to announce it, as does any device from generation 2
    // on.
    if (generation === 1 && incarnationId === deviceId) return
    // The activation has to travel along: a peer that gets only the id goes through plain
    // registration, which refuses an incarnation it already holds as retired.
    const replicaActivation = incarnations.activation(deviceId) ?? undefined
    const payload = outbox.control('replica-incarnation', {
      deviceId,
      replicaIncarnationId: incarnationId,
      replicaActivation,
    })
    await outbox.sendToAll(
      'sync-control',
      payload,
      peers.ids().filter((id) => !peerId || id === peerId),
    )
  }

  registerReplicaIncarnation(
    deviceId: string,
    incarnationId: string,
    generation = this.#mesh.currentGeneration(),
  ) {
    if (!this.#isMember(deviceId)) throw new Error('Replica incarnation sender is not an active member')
    this.#assertNoOthersId(deviceId, incarnationId)
    const certificate = publishedCertificate(this.#mesh.db)
    // The certificate names the owner's incarnation before the owner's own row need exist here, so
    // the store alone could not tell that this id is taken.
    if (
      certificate?.generation === generation &&
      certificate.issuerDeviceId !== deviceId &&
      certificate.ownerReplicaIncarnationId === incarnationId
    ) {
      throw invalidIncarnation('Replica incarnation is reserved by the signed owner certificate')
    }
    return this.#changed(this.#mesh.incarnations.register({ generation, deviceId, incarnationId }))
  }

  /**
   * Accepts an activation only for the baseline that is published here. The issuer of the
   * certificate can't be activated this way, and neither the old nor the new id may be the
   * owner's.
   */
  commitReplicaActivation(value: unknown): ReplicaIncarnation {
    const { db, workspaceId, incarnations } = this.#mesh
    const activation = withMeshError('INVALID_REPLICA_ACTIVATION', () =>
      validateReplicaActivation(value, { workspaceId }),
    )
    const { deviceId, replicaIncarnationId, previousReplicaIncarnationId } = activation
    // The previous id is checked as well, because the commit writes it down as a retired
    // incarnation of this same device.
    this.#assertNoOthersId(deviceId, replicaIncarnationId, previousReplicaIncarnationId)
    const certificate = publishedCertificate(db)
    // Without a certificate the generation comparison already fails, so the comparisons after it
    // can rely on one being there.
    if (
      certificate?.generation !== activation.dataGeneration ||
      !this.#isMember(deviceId) ||
      deviceId === certificate.issuerDeviceId ||
      [previousReplicaIncarnationId, replicaIncarnationId].includes(certificate.ownerReplicaIncarnationId) ||
      activation.membershipKeyEpoch !== certificate.membershipKeyEpoch ||
      activation.transitionId !== certificate.transitionId ||
      activation.snapshotId !== certificate.baselineId ||
      activation.manifestDigest !== certificate.baselineDigest
    ) {
      throw meshRejected(
        'INVALID_REPLICA_ACTIVATION',
        'Replica activation does not match the current signed generation baseline',
      )
    }
    return this.#changed(incarnations.commitActivation(activation))
  }

  onAnnouncement(senderId: string, payload: Payload, createdAt: string): void {
    // A member may announce only for itself; the device named in the payload must be the one that
    // sent the message.
    if (payload.deviceId !== senderId)
      throw meshRejected('INVALID_SYNC_CONTROL', 'Replica incarnation announcement is spoofed')
    this.#bind(senderId, payload, createdAt, 'Replica announcement binding is invalid')
  }

  onGenerationActivated(senderDeviceId: string, payload: Payload, createdAt: string): void {
    const { db, generations, handlers, defer } = this.#mesh
    const certificate = publishedCertificate(db)
    if (
      !certificate ||
      !matches(payload.replicaIncarnationId, SHA256) ||
      CERTIFIED.some((name) => payload[name] !== certificate[name])
    ) {
      throw meshRejected('INVALID_SYNC_CONTROL', 'Generation activation acknowledgement is invalid')
    }
    // Binding comes before the acknowledgement is counted, so an incarnation that is refused
    // throws and leaves the peer unacknowledged.
    this.#bind(senderDeviceId, payload, createdAt, 'Generation acknowledgement replica binding is invalid')
    generations.acknowledge(certificate.generation, senderDeviceId)
    // Not awaited: the owner's job may itself be waiting for messages that stand behind this one.
    defer(() => handlers.generationAcknowledged?.({ ...payload, senderDeviceId }))
  }

  #bind(deviceId: string, payload: Payload, createdAt: string, failure: string): void {
    const { frontiers } = this.#mesh
    const { replicaIncarnationId, replicaActivation } = payload
    // A peer that has not greeted yet is compared with its own claim, so the check below can't
    // drop its message. If it greeted as B, a message that claims A and precedes that run is
    // ignored, while a later one that claims A goes on to be checked.
    const greeted = frontiers.greetedOrigin(deviceId) ?? replicaIncarnationId
    // A backup has taken that incarnation from the peer since.
    if (greeted !== replicaIncarnationId && frontiers.precedesRun(deviceId, createdAt)) return
    // A bare id is registered in the current generation. An activation carries its own generation,
    // and must name the same incarnation as the message around it.
    if (!replicaActivation) {
      this.registerReplicaIncarnation(deviceId, String(replicaIncarnationId))
      return
    }
    const activation = withMeshError('INVALID_REPLICA_ACTIVATION', () =>
      validateReplicaActivation(replicaActivation, { deviceId }),
    )
    if (activation.replicaIncarnationId !== replicaIncarnationId)
      throw meshRejected('INVALID_REPLICA_ACTIVATION', failure)
    this.commitReplicaActivation(activation)
  }

  /** Has the app take the edits again that came under an id while it was another device's: that one may have made them up. */
  async forgetForgedReceipts(): Promise<void> {
    const { db, appBridge, appReady } = this.#mesh
    const recovered = db.all(
      'SELECT key FROM mesh_meta WHERE key GLOB ?',
      { key: 'text' },
      `${RECOVERED_INCARNATION}*`,
    )
    // Until the app is ready the list counts as empty and the markers stay for a later call. Each
    // marker goes only after its receipts were forgotten, so a failure halfway leaves that one and
    // those after it to be done again.
    for (const { key } of appReady() ? recovered : []) {
      await appBridge.forgetReceipts?.(key.slice(RECOVERED_INCARNATION.length))
      db.setMeta(key, null)
    }
  }

  /** A removed device's id too: its edits stay in the data under that id. */
  #assertNoOthersId(deviceId: string, ...incarnationIds: string[]): void {
    const { revoked } = this.#mesh.authority
    // Random ids pass, and so does the device's own id, which is its first incarnation.
    if (incarnationIds.some((id) => id !== deviceId && (this.#isMember(id) || revoked.has(id)))) {
      throw invalidIncarnation('Replica incarnation is the id of another device')
    }
  }

  #isMember(deviceId: string): boolean {
    // This device counts as a member whatever the peer list holds.
    return deviceId === this.#mesh.identity.deviceId || this.#mesh.peers.has(deviceId)
  }

  #changed(incarnation: ReplicaIncarnation): ReplicaIncarnation {
    // This also runs when the claim was already known, since the store then returns the active row
    // instead of throwing.
    this.#mesh.inbound.replaySoon()
    this.#mesh.emit('replica-incarnation', incarnation)
    return incarnation
  }
}
