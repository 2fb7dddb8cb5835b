import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import { KeyedQueue } from '../../core/async/keyed-queue.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { lacks } from '../catch-up/peer-frontiers.ts'
import { answered } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { outboxShareIsUsed } from '../outbox/outbox-rows.ts'
import { OrphanedEdits } from './orphaned-edits.ts'
import { type SnapshotTransferRecord, transferManifest } from './snapshot-transfers.ts'

/**
 * Offers a snapshot to a peer that needs history which is gone. The app has few pins, so a peer gets one at a time. The
 * offer names all that the peer lacks: it closes once that has come in other ways, and a further one would replace it.
 */
export class SnapshotOffers {
  readonly #mesh: MeshService
  readonly #orphans: OrphanedEdits
  readonly #peers = new KeyedQueue()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
    this.#orphans = new OrphanedEdits(mesh)
  }

  /**
   * For this device's own edits up to `retainedFloor`, which are gone, and for others' that the peer lacks as well.
   * Returns the snapshot that will close the gap; null when none is needed.
   */
  async offer(peerId: string, requestId: unknown, retainedFloor: number): Promise<string | null> {
    const { db, frontiers, incarnations, outbox, sameRecords } = this.#mesh
    const snapshotId = await this.#peers.run(peerId, async () => {
      const orphans = this.#orphans.toOffer(peerId)
      const missing = { ...orphans }
      if (frontiers.confirmed(peerId) < retainedFloor) missing[incarnations.localOrigin()] = retainedFloor
      const isNeeded = Object.keys(missing).length > 0 || sameRecords.differFrom(peerId)
      if (this.#awaitsFirstData(peerId) || !isNeeded) return null
      if (outboxShareIsUsed(db, peerId)) return null
      const transfer = this.#openTransfer(peerId, missing) ?? (await this.#pinSnapshotOffer(peerId))
      if (transfer.state === 'offered') this.#announce(transfer, requestId, missing)
      return transfer.snapshotId
    })
    await outbox.flush()
    return snapshotId
  }

  /** For edits that their own device can't send any more. */
  async offerOrphans(peerId: string): Promise<void> {
    const { appBridge, identity, incarnations, peers, shapes, life, appReady, currentGeneration } = this.#mesh
    const { sameRecords } = this.#mesh
    if (!life.started || life.quiesced || !appReady() || !peers.compatible(peerId)) return
    const isNeeded = Object.keys(this.#orphans.toOffer(peerId)).length > 0 || sameRecords.differFrom(peerId)
    if (!shapes.activeForPeer(peerId) || !isNeeded) return
    const retainedFloor = (await appBridge.syncStatus?.())?.retainedFloor[incarnations.localOrigin()] ?? 0
    await this.offer(peerId, `${currentGeneration()}:${identity.deviceId}:${peerId}:orphans`, retainedFloor)
  }

  /** Closes the offers whose peers have caught up by other means. */
  settle(): void {
    const { snapshotTransfers, snapshotSender, frontiers, sameRecords } = this.#mesh
    for (const offer of snapshotTransfers.offers()) {
      if (!frontiers.hasHeardFrom(offer.peerId) || sameRecords.differFrom(offer.peerId)) continue
      const missesNone = Object.keys(this.#orphans.missedBy(offer.peerId)).length === 0
      if (missesNone && frontiers.confirmed(offer.peerId) >= this.#reach(offer))
        snapshotSender.completeSnapshotTransfer(offer)
    }
  }

  /** It comes from the owner, who has pinned it for a device that is being added or enters a generation. */
  #awaitsFirstData(peerId: string): boolean {
    const { authority, frontiers, transfers, generations } = this.#mesh
    if (transfers.isAdding(peerId) || generations.awaitsBaseline(peerId)) return true
    // An owner that has lost its own can take it only from a member.
    if (authority.isOwner(peerId)) return false
    // A device that has joined just now has not said anything yet.
    return frontiers.awaitsData(peerId) || Object.keys(frontiers.stored(peerId)).length === 0
  }

  #openTransfer(peerId: string, missing: Frontier): SnapshotTransferRecord | undefined {
    const { shapes, incarnations, snapshotTransfers, snapshotSender } = this.#mesh
    const shapeJson = JSON.stringify(shapes.assertActiveForPeer(peerId))
    const { [incarnations.localOrigin()]: _, ...orphans } = missing
    for (const transfer of snapshotTransfers.open(peerId)) {
      const isOlder = transfer.state === 'offered' && lacks(transferManifest(transfer).frontier, orphans)
      // While the person hesitates, further edits come in here. They are no reason for another snapshot.
      const isOutdated = isOlder && transfer.manifestDeliveryId !== this.#announcementId(transfer, missing)
      const isForeign = transfer.shapeJson !== shapeJson
      if (isOutdated || isForeign) snapshotTransfers.retireOffer(transfer)
      // What was made under another Shape can't be taken any more, if it ever could.
      if (isForeign || snapshotSender.wasLost(transfer)) snapshotTransfers.reject(transfer)
    }
    return snapshotTransfers.open(peerId)[0]
  }

  async #pinSnapshotOffer(peerId: string): Promise<SnapshotTransferRecord> {
    const { appBridge, shapes, snapshotTransfers } = this.#mesh
    const scope = shapes.assertActiveForPeer(peerId)
    const manifest = answered(
      await appBridge.snapshotManifest?.(),
      'Compacted replay requires a pinned snapshot manifest',
    )
    try {
      return snapshotTransfers.register(peerId, manifest, 'offered', scope)
    } catch (error) {
      // The app drops a forgotten pin by itself in the end.
      await snapshotTransfers.releaseUnretainedSnapshot(manifest.id).catch(() => {})
      throw error
    }
  }

  /**
   * The offer is made once for each: again when more history has gone, when the peer has started anew, or when it has got
   * some of the edits from another device.
   */
  #announcementId(offer: SnapshotTransferRecord, missing: Frontier): string {
    const { incarnations, frontiers } = this.#mesh
    const { peerId, snapshotId } = offer
    const { [incarnations.localOrigin()]: ownFloor = 0, ...orphans } = missing
    const floor = Math.min(ownFloor, this.#reach(offer))
    // Where it lacks edits of its own, its frontier goes on with each new one.
    const { [incarnations.peerOrigin(peerId) ?? '']: _, ...held } = frontiers.stored(peerId)
    const gaps = Object.keys(orphans).map((origin) => [origin, held[origin] ?? 0])
    const cause = [snapshotId, floor, gaps.sort(), frontiers.greetedRun(peerId)]
    return `snapshot-offer-${canonicalSha256(cause)}`
  }

  /** A backup may have taken an earlier offer from a peer that has started anew. */
  #announce(offer: SnapshotTransferRecord, requestId: unknown, missing: Frontier): void {
    const { db, identity, incarnations, frontiers, snapshotTransfers, outbox, sameRecords } = this.#mesh
    const { peerId } = offer
    const origin = incarnations.localOrigin()
    const { [origin]: ownFloor, ...orphans } = missing
    const id = this.#announcementId(offer, missing)
    if (offer.manifestDeliveryId === id) return
    const payload = outbox.control('reset-required', {
      requestId,
      originDeviceId: identity.deviceId,
      originReplicaIncarnationId: origin,
      // Earlier versions drop an offer whose floor they have reached.
      retainedFloor: ownFloor || frontiers.confirmed(peerId) + 1,
      missing: Object.keys(orphans).length > 0 ? missing : undefined,
      differs: sameRecords.differFrom(peerId) || undefined,
      manifest: transferManifest(offer),
    })
    db.transaction(() => {
      outbox.queueDurable('sync-control', payload, peerId, id)
      snapshotTransfers.noteOffered(offer, id)
    })
  }

  /** The last of this device's operations that the snapshot holds. */
  #reach(offer: SnapshotTransferRecord): number {
    return transferManifest(offer).frontier[this.#mesh.incarnations.localOrigin()] ?? Number.POSITIVE_INFINITY
  }
}
