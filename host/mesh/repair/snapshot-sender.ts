import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { checkedEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { outboxHolds } from '../database/queue-indexes.ts'
import { answered, type Payload } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { isQueued, type OutboxRow } from '../outbox/outbox-rows.ts'
import { invalidTransfer, type SnapshotTransferRecord, transferManifest } from './snapshot-transfers.ts'

/** A receiver holds 8 MiB of one sender's control messages and drops the rest, which then waits for a retry. */
const CHUNKS_IN_FLIGHT = 6
const CHUNK_PATIENCE_MS = 15_000
/** A peer that is online says within seconds that it has taken a snapshot. */
const ANSWER_PATIENCE_MS = 60_000

/** Sends a pinned snapshot: first its manifest and, once the peer has acknowledged that, the chunks. */
export class SnapshotSender {
  readonly #mesh: MeshService
  readonly #pumps = new KeyedFlights<void>()
  /** Since when nothing of a round is on its way any more, by the id of its manifest's message. */
  readonly #arrivedAt = new Map<string | null, number>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async queueSnapshotManifest(transfer: SnapshotTransferRecord, mode: 'initial' | 'merge'): Promise<void> {
    const { db, outbox, incarnations, snapshotTransfers } = this.#mesh
    const { peerId, manifestDeliveryId, shapeJson } = transfer
    const sql = 'UPDATE mesh_outbox SET next_attempt_at = 0 WHERE id = ? AND peer_id = ?'
    db.transaction(() => {
      if (db.run(sql, manifestDeliveryId, peerId) > 0) return
      const requiredShape = JSON.parse(shapeJson ?? 'null') ?? undefined
      const payload = outbox.control('snapshot-manifest', {
        mode,
        requiredShape,
        manifest: transferManifest(transfer),
        // A device that enters the generation a second time goes on as whom the others know.
        replicaActivation: mode === 'initial' ? (incarnations.activation(peerId) ?? undefined) : undefined,
      })
      snapshotTransfers.startRound(transfer, outbox.queueDurable('sync-control', payload, peerId).id)
    })
    await outbox.flush()
  }

  /**
   * For a snapshot that the peer lacks still. True when all of it arrived a while ago: a backup has taken it from the peer
   * before that could say that it was there.
   */
  wasLost({ peerId, manifestDeliveryId }: SnapshotTransferRecord): boolean {
    const { db, peers, now } = this.#mesh
    if (!peers.get(peerId)?.link.online || outboxHolds(db, peerId, 'sync-control')) {
      this.#arrivedAt.delete(manifestDeliveryId)
      return false
    }
    return Math.abs(now() - this.#arrivedAt.getOrInsert(manifestDeliveryId, now())) > ANSWER_PATIENCE_MS
  }

  async onRequest(peerId: string, { snapshotId }: Payload): Promise<void> {
    const { shapes, snapshotTransfers, catchUp, offers, report, defer } = this.#mesh
    const offer = snapshotTransfers.get(peerId, snapshotId)
    if (offer?.state !== 'offered' && offer?.state !== 'sending') {
      // A backup may have brought back an offer that the peer has replaced. The next one must be there before the person
      // confirms again: that would be refused once more.
      for (const earlier of snapshotTransfers.open(peerId)) snapshotTransfers.retireOffer(earlier)
      defer(async () => {
        await catchUp.catchUpPeer(peerId)
        await offers.offerOrphans(peerId)
      }, report.noteError)
      throw invalidTransfer('Pinned sync snapshot offer is unavailable')
    }
    const scope = shapes.assertActiveForPeer(peerId)
    await this.queueSnapshotManifest(
      snapshotTransfers.register(peerId, transferManifest(offer), 'sending', scope),
      'merge',
    )
  }

  async onComplete(peerId: string, { snapshotId, frontier }: Payload, createdAt: string): Promise<void> {
    const { snapshotTransfers, frontiers, faults, sameRecords } = this.#mesh
    const transfer = snapshotTransfers.get(peerId, snapshotId)
    if (transfer?.state === 'sending') {
      if (frontier) frontiers.saveFrontier(peerId, frontier, createdAt)
      frontiers.noteSupplied(peerId, createdAt, transferManifest(transfer))
      sameRecords.noteGiven(peerId)
      this.completeSnapshotTransfer(transfer)
      await faults.afterSnapshotCompletion?.()
    } else if (transfer?.state !== 'completed') {
      throw invalidTransfer("Snapshot completion does not match the recipient's recorded transfer")
    }
    await snapshotTransfers.releaseUnretainedSnapshot(transfer.snapshotId)
  }

  completeSnapshotTransfer(transfer: SnapshotTransferRecord): void {
    const { db, peers, snapshotTransfers } = this.#mesh
    const { peerId } = transfer
    db.transaction(() => {
      snapshotTransfers.complete(transfer)
      if (peers.protocolCurrent(peerId) && peers.repairRequired(peerId)) peers.clearRepairRequired(peerId)
    })
  }

  /** Queues the chunks, if the acknowledged row is the manifest of a transfer that is being sent. */
  async releaseSnapshotChunks({ id, peerId }: OutboxRow): Promise<void> {
    const current = () => this.#round(peerId, id)
    if (current()) await this.#pumps.run(`${peerId}:${id}`, () => this.#pump(current))
  }

  /** Ends the transfer that a refused message belonged to, and returns its snapshot's id. */
  rejectOutgoingSnapshot(peerId: string, id: string, refused: Payload): string | null {
    const transfer = this.#round(peerId, refused.kind === 'snapshot-chunk' ? refused.manifestDeliveryId : id)
    if (!transfer) return null
    this.#mesh.snapshotTransfers.reject(transfer)
    return transfer.snapshotId
  }

  /** The payload of a message of this device, however old. */
  openOwn({ envelopeJson }: OutboxRow): Payload {
    const envelope = checkedEnvelope(JSON.parse(envelopeJson))
    return fields(
      this.#mesh.crypto.open(envelope, { allowExpiredPersisted: true, admittedAt: envelope.createdAt })
        .payload,
    )
  }

  #round(peerId: string, manifestDeliveryId: unknown): SnapshotTransferRecord | undefined {
    const open = this.#mesh.snapshotTransfers.open(peerId)
    return open.find(
      (transfer) => transfer.state === 'sending' && transfer.manifestDeliveryId === manifestDeliveryId,
    )
  }

  async #pump(current: () => SnapshotTransferRecord | undefined): Promise<void> {
    const { db, appBridge, outbox, snapshotTransfers, life } = this.#mesh
    const transfer = current()!
    const { peerId, snapshotId, manifestDeliveryId, shapeJson, queuedChunks } = transfer
    const requiredShape = JSON.parse(shapeJson ?? 'null') ?? undefined
    const sent: string[] = []
    let paced = true
    for (const { index } of transferManifest(transfer).chunks.slice(queuedChunks)) {
      if (paced) paced = await this.#acknowledged(peerId, sent.at(-CHUNKS_IN_FLIGHT))
      const fetched = await appBridge.snapshotChunk(snapshotId, index).catch((error) => {
        // The app has lost it, as by a backup. The peer gets another one.
        if (current() && hasErrorCode(error, 'SNAPSHOT_NOT_FOUND')) snapshotTransfers.reject(transfer)
        // A transfer that has ended has lost its pin.
        if (current()) throw error
      })
      // Thrown, so that the manifest stays in the outbox and the next start goes on from here.
      if (life.stopping) throw new Error('Mesh is stopping')
      if (!current()) return
      const chunk = answered(fetched ?? null, 'Sync snapshot chunk is unavailable')
      // The count is lost together with the chunk, which is then read from the app again.
      db.unsynced(() => {
        const payload = outbox.control('snapshot-chunk', {
          requiredShape,
          snapshotId,
          manifestDeliveryId,
          chunk,
        })
        sent.push(outbox.queueDurable('sync-control', payload, peerId).id)
        snapshotTransfers.setQueuedChunks(transfer, queuedChunks + sent.length)
      })
      // Sealing a chunk and sending it each hold the main loop long enough.
      await setTimeout()
      await outbox.flush()
    }
  }

  /** False when the peer doesn't answer soon. The rest then goes unpaced, by way of the mailbox if need be. */
  async #acknowledged(peerId: string, chunkDeliveryId: string | undefined): Promise<boolean> {
    const { db, peers, life } = this.#mesh
    const deadline = performance.now() + CHUNK_PATIENCE_MS
    while (chunkDeliveryId && !life.stopping && isQueued(db, chunkDeliveryId, peerId)) {
      if (performance.now() > deadline || !peers.get(peerId)?.link.online) return false
      await setTimeout(10)
    }
    return true
  }
}
