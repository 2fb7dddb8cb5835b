/*
 * Carries this device from one data generation to the next, sends the transition to the other
 * members and records who has arrived. Activation verifies the transition, then swaps queues,
 * certificate, baseline and incarnation in one database transaction; until publication it can be
 * undone by one step. Acknowledgements are stored per generation, and the baseline counts as
 * retained until the known peers have one. Members held back by an older key get there through
 * vouchTo on the owner's side and acceptGenerationAdmission on their own.
 */
import { randomBytes } from 'node:crypto'
import type { ReplicaActivation } from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { GenerationBaseline } from '../../../runtime/app-sync/protocol/generation-baseline.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { outboxHolds } from '../database/queue-indexes.ts'
import { setAsideOldGeneration } from '../database/set-aside.ts'
import type { MeshService } from '../mesh-service.ts'
import { OPEN_REPAIR_SQL } from '../repair/repair-rows.ts'
import type { GenerationAdmission } from './generation-admission.ts'
import type { SharedGenerationJob } from './generation-coordinator.ts'
import {
  currentBaseline,
  normalizeGenerationCertificate,
  publishedCertificate,
  setGeneration,
} from './generation-rows.ts'
import type { GenerationTransition } from './generation-verifier.ts'

export type GenerationActivation = GenerationTransition & {
  /**
   * Left out, the owner takes the id written in its certificate, and another device draws 32
   * random bytes, which give 64 hex characters.
   */
  replicaIncarnationId?: string
}

/** A `replicaActivation` of null sends none; left out, it is the committed one. */
export type ActivatedNotice = GenerationTransition & {
  replicaIncarnationId?: string
  replicaActivation?: ReplicaActivation | null
}

/** Keeps the certificate of the generation before the current one, for a roll-back. */
const PARENT_KEY = 'parent_generation_certificate'

/** Moves the Mesh from one data generation to the next, and follows who else has arrived there. */
export class MeshGenerations {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  activate(activation: GenerationActivation): { generation: number; replicaIncarnationId: string } {
    const { db, identity, verifier, incarnations, snapshotTransfers, generationJobs, timestamp } = this.#mesh
    // Verified before the transaction opens, so a refused transition leaves the queues and the
    // current generation untouched.
    const certificate = verifier.verifyTransition(activation)
    const { generation, issuerDeviceId, ownerReplicaIncarnationId } = certificate
    const replicaIncarnationId =
      activation.replicaIncarnationId ??
      (issuerDeviceId === identity.deviceId ? ownerReplicaIncarnationId : randomBytes(32).toString('hex'))
    // The steps stand or fall together. A half-done change could leave the device in the new
    // generation with queues or an identity from the old one.
    db.transaction(() => {
      // Has to come before the queues are emptied, since that deletes the pending operations along
      // with the frontiers.
      setAsideOldGeneration(this.#mesh, certificate.parentGeneration)
      this.#emptyQueues()
      // Read before setGeneration stores the new certificate in its place; afterwards the parent's
      // would be gone, and a roll-back could not restore it.
      db.setMeta(PARENT_KEY, JSON.stringify(publishedCertificate(db)))
      setGeneration(db, generation, certificate, timestamp())
      generationJobs.endBefore(generation)
      snapshotTransfers.retireObsolete()
      db.run(
        'INSERT OR REPLACE INTO mesh_generation_baselines (generation, baseline_json, created_at) VALUES (?, ?, ?)',
        ...[generation, JSON.stringify(activation.baseline), timestamp()],
      )
      // Only the device's own arrival is stored here. The baseline stays retained, as the check
      // for missing peers is made in acknowledge.
      this.#storeAcknowledgement(generation, identity.deviceId)
      incarnations.register({ generation, deviceId: identity.deviceId, incarnationId: replicaIncarnationId })
    })
    // Runs after the commit, so that authority and waiting messages are looked at in the new
    // generation.
    this.#changed()
    return { generation, replicaIncarnationId }
  }

  /** File sync and the app's operations come back with `resumeAfterGeneration`. */
  rollbackUnpublished({ parentGeneration, generation }: { parentGeneration: number; generation: number }) {
    const { db, snapshotTransfers, currentGeneration, timestamp } = this.#mesh
    // Only the current generation can be undone, and by exactly one step: 3 to 2 and 2 to 1 pass,
    // 1 to 0 does not.
    if (generation !== currentGeneration() || parentGeneration !== generation - 1 || parentGeneration < 1) {
      throw new Error('Unpublished generation rollback scope is invalid')
    }
    db.transaction(() => {
      this.#emptyQueues()
      db.run('DELETE FROM mesh_checkpoints')
      // Without these rows gone, the abandoned generation would keep its acknowledgements,
      // baseline and incarnation id, and a second attempt at the same number would meet them.
      for (const table of ['generation_acks', 'generation_baselines', 'replica_incarnations']) {
        db.run(`DELETE FROM mesh_${table} WHERE generation = ?`, generation)
      }
      // The saved certificate is used only if it belongs to the generation being returned to. With
      // nothing saved, or one of another generation, null is stored instead.
      const parent = JSON.parse(db.meta(PARENT_KEY) ?? 'null')
      setGeneration(
        db,
        parentGeneration,
        parent?.generation === parentGeneration ? parent : null,
        timestamp(),
      )
      snapshotTransfers.retireObsolete()
    })
    // Lifted only once the transaction has succeeded, so a failed roll-back leaves the device
    // quiesced.
    this.#mesh.life.quiesced = false
    this.#changed()
    return { generation: parentGeneration, rolledBack: true } as const
  }

  async distribute({ certificate, baseline, digest }: GenerationTransition & { digest?: string }) {
    const generation = this.#mesh.currentGeneration()
    if (fields(certificate).generation !== generation)
      throw new Error('Cannot distribute an inactive data generation')
    // A peer that has arrived, or whose outbox still holds the transition, is passed over.
    // Repeated calls thus add no second copy, and the result names only those newly sent to.
    const recipients = this.#unacknowledged().filter(
      (peerId) => !outboxHolds(this.#mesh.db, peerId, 'data-generation'),
    )
    await this.#mesh.outbox.sendToAll('data-generation', { certificate, baseline, digest }, recipients)
    return { generation, recipients }
  }

  async sendActivated(ownerDeviceId: string, notice: ActivatedNotice) {
    const { identity, incarnations, outbox, currentGeneration } = this.#mesh
    const { generation, transitionId, shapeId, syncSchemaVersion, baselineId, baselineDigest } =
      normalizeGenerationCertificate(notice.certificate)
    // Reports only a generation that this device is in now. The digest must stand on the baseline
    // itself, as manifestDigest isn't looked at here.
    if (generation !== currentGeneration() || fields(notice.baseline).digest !== baselineDigest) {
      throw new Error('Generation activation acknowledgement input is invalid')
    }
    // Defaults apply to undefined alone, so an explicit null for the activation survives and is
    // then left out of the payload by the spread.
    const {
      replicaIncarnationId = incarnations.localOrigin(),
      replicaActivation = incarnations.activation(identity.deviceId),
    } = notice
    const payload = outbox.control('generation-activated', {
      ...{
        generation,
        transitionId,
        shapeId,
        syncSchemaVersion,
        baselineId,
        baselineDigest,
        replicaIncarnationId,
      },
      ...(replicaActivation && { replicaActivation }),
    })
    await outbox.sendDurable('sync-control', payload, ownerDeviceId)
    return { generation, replicaIncarnationId }
  }

  /** Sends a member the owner's word on the generations of earlier keys, without which it can't get here. */
  async vouchTo(peerId: string): Promise<void> {
    const { authority, identity, verifier, outbox } = this.#mesh
    // In epoch 1 there are no earlier keys to vouch for, and only the owner can sign; in both
    // cases the call ends without sending.
    if (authority.workspace.epoch === 1 || authority.assertMemberActive(identity.deviceId).role !== 'owner')
      return
    // This certificate is the peer's membership, not that of a generation. The admission is null
    // in generation 1 and is sent as such.
    const [certificate, generationAdmission] = [
      authority.assertMemberActive(peerId),
      await verifier.prepareAdmission(peerId),
    ]
    const payload = { syncProtocol: SYNC_PROTOCOL_VERSION, certificate, generationAdmission }
    await outbox.sendDurable('membership', payload, peerId)
  }

  acknowledge(generation: number, deviceId: string): void {
    const { db, identity, peers, currentGeneration } = this.#mesh
    // A late word on an earlier generation throws, and so does one about a device that is neither
    // this one nor a known peer.
    if (generation !== currentGeneration() || (deviceId !== identity.deviceId && !peers.has(deviceId))) {
      throw new Error('Cannot acknowledge a stale data generation')
    }
    db.transaction(() => {
      this.#storeAcknowledgement(generation, deviceId)
      // The retained mark falls with the last arrival. With peers b and c, the word of b leaves c
      // open and the mark at 1; that of c sets it to 0 in the same transaction.
      if (this.#unacknowledged().length > 0) return
      db.run('UPDATE mesh_generation_baselines SET retained = 0 WHERE generation = ?', generation)
    })
  }

  /** For a peer that says that it has its data. A change of the key may have dropped its own word on having arrived. */
  noteArrived(deviceId: string): void {
    const { authority, identity, generationJobs, handlers, currentGeneration, defer } = this.#mesh
    // Matters only to the owner, and only while a change of generation is still running.
    if (!authority.isOwner(identity.deviceId) || generationJobs.incomplete().length === 0) return
    // A peer already counted is skipped, so the handler isn't told twice about the same arrival.
    if (!this.#unacknowledged().includes(deviceId)) return
    this.acknowledge(currentGeneration(), deviceId)
    defer(() => handlers.generationAcknowledged?.({ senderDeviceId: deviceId }))
  }

  /** Pins the owner's baseline in the app again. */
  async retainBaseline(transition: GenerationTransition): Promise<SnapshotManifest> {
    const { db, appBridge, identity, verifier, incarnations } = this.#mesh
    // The transition has been activated already, so it must be allowed as a repeat; the verifier
    // then demands that it equal the published one.
    const certificate = verifier.verifyTransition(transition, { allowCurrent: true })
    const stored = currentBaseline(db)
    // Only the device that issued the certificate may pin again, and only as the incarnation that
    // made the baseline, with the very content that is stored.
    if (
      certificate.issuerDeviceId !== identity.deviceId ||
      stored?.manifest.replicaIncarnationId !== incarnations.localOrigin() ||
      stableStringify(stored) !== stableStringify(transition.baseline)
    ) {
      throw new Error('Retained Recovery baseline does not match current signed authority')
    }
    if (!appBridge.ensureSnapshotExport) throw new Error('Snapshot export is unavailable')
    return appBridge.ensureSnapshotExport(stored.manifest)
  }

  /**
   * Refuses while a known peer is missing, because that peer may still have to fetch the snapshot.
   * The id must also be the current baseline's, so a late call for an earlier one can't release
   * anything.
   */
  async releaseBaseline(snapshotId: string): Promise<void> {
    if (this.#unacknowledged().length > 0)
      throw new Error('Recovery baseline still has unacknowledged recipients')
    if (currentBaseline(this.#mesh.db)?.manifest.id !== snapshotId) {
      throw new Error('Recovery baseline release does not match current generation')
    }
    await this.#mesh.snapshotTransfers.releaseUnretainedSnapshot(snapshotId)
  }

  /**
   * Lists the baselines whose mark acknowledge hasn't cleared yet, oldest generation first.
   */
  retainedBaselines(): { generation: number; baseline: GenerationBaseline }[] {
    const sql =
      'SELECT generation, baseline_json FROM mesh_generation_baselines WHERE retained = 1 ORDER BY generation'
    const rows = this.#mesh.db.all(sql, { generation: 'integer', baseline_json: 'text' })
    return rows.map(({ generation, baseline_json }) => ({ generation, baseline: JSON.parse(baseline_json) }))
  }

  /** True while a change of generation will bring this peer the baseline that was pinned for it. */
  awaitsBaseline(peerId: string): boolean {
    const { generationJobs, snapshotTransfers, snapshotSender } = this.#mesh
    // One that was put back to a backup meanwhile gets the present data.
    const isComing = ({ detail }: SharedGenerationJob) => {
      // No transfer yet counts as still coming, since the peer may not have begun. Only a rejected
      // or lost one ends the wait.
      const transfer = snapshotTransfers.get(peerId, fields(detail.baseline).id)
      const isLost = transfer && (transfer.state === 'rejected' || snapshotSender.wasLost(transfer))
      return !detail.outdated && !isLost
    }
    // A peer that has acknowledged the current generation awaits nothing, even if the job as a
    // whole is still incomplete because of others.
    return (
      generationJobs.incomplete().some(isComing) &&
      !this.acknowledgements().some(({ deviceId }) => deviceId === peerId)
    )
  }

  /**
   * Bound to the current generation, so the list starts over with each change without the older
   * rows having to be deleted.
   */
  acknowledgements() {
    return this.#mesh.db.select(
      'mesh_generation_acks WHERE generation = ? ORDER BY device_id',
      { generation: 'integer', deviceId: 'text', acknowledgedAt: 'text' },
      this.#mesh.currentGeneration(),
    )
  }

  /** Takes the owner's word on the generations of earlier keys, and goes on to them. */
  acceptGenerationAdmission(value: unknown): GenerationAdmission {
    const { verifier, presence, currentGeneration, defer } = this.#mesh
    const admission = verifier.acceptAdmission(value)
    // An admission for the generation already reached is stored but starts nothing, so receiving
    // it again doesn't set off another refresh.
    if (admission.generation > currentGeneration()) {
      // Whatever else has come so far was refused.
      presence.beginRun()
      defer(() => this.#mesh.refreshAnew())
    }
    return admission
  }

  #changed(): void {
    this.#mesh.remoteAuthority.refreshAuthority()
    this.#mesh.inbound.replaySoon()
  }

  /**
   * Judged by the peers known at this moment: a removed peer stops holding things up, and with no
   * peers the list is empty.
   */
  #unacknowledged(): string[] {
    const arrived = new Set(this.acknowledgements().map(({ deviceId }) => deviceId))
    return this.#mesh.peers.ids().filter((deviceId) => !arrived.has(deviceId))
  }

  #storeAcknowledgement(generation: number, deviceId: string): void {
    const sql =
      'INSERT OR REPLACE INTO mesh_generation_acks (generation, device_id, acknowledged_at) VALUES (?, ?, ?)'
    this.#mesh.db.run(sql, generation, deviceId, this.#mesh.timestamp())
  }

  /** Only membership outlives a generation. Inbound messages that still wait may be for the new one. */
  #emptyQueues(): void {
    const { db, shapeDeliveries } = this.#mesh
    // Messages of other types speak of the old generation, whereas a membership message, such as
    // an admission, may be what a peer needs to follow.
    db.run("DELETE FROM mesh_outbox WHERE type <> 'membership'")
    // A message goes only if it was admitted and is past the received and applying states. Those
    // still waiting stay, and the replay after the change takes them up.
    db.run("DELETE FROM mesh_inbound WHERE admitted_at NOT NULL AND state NOT IN ('received','applying')")
    db.run(`DELETE FROM mesh_repairs WHERE ${OPEN_REPAIR_SQL}`)
    for (const table of ['pending_operations', 'frontiers', 'replay_progress'])
      db.run(`DELETE FROM mesh_${table}`)
    shapeDeliveries.clear()
  }
}
