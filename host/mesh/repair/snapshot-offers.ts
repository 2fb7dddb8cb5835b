import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import { KeyedQueue } from '../../core/async/keyed-queue.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { OrphanedEdits } from '../catch-up/orphaned-edits.ts'
import { answered } from '../mesh-options.ts'
import type { MeshService } from '../mesh-service.ts'
import { type SnapshotTransferRecord, transferManifest } from './snapshot-transfers.ts'

/** `missing` names the edits of other devices for which the offer is made, where it isn't for this device's history. */
type Gap = { requestId: unknown; retainedFloor: number; missing?: Frontier }

/** Offers a snapshot to a peer that needs history which is gone. The app has few pins, so a peer gets one at a time. */
export class SnapshotOffers {
  readonly #mesh: MeshService
  readonly #orphans: OrphanedEdits
  readonly #peers = new KeyedQueue()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
    this.#orphans = new OrphanedEdits(mesh)
  }

  /** The snapshot that will close the gap; null when none is needed. */
  async offer(peerId: string, gap: Gap): Promise<string | null> {
    const { frontiers, outbox } = this.#mesh
    const snapshotId = await this.#peers.run(peerId, async () => {
      if (this.#awaitsFirstData(peerId) || frontiers.confirmed(peerId) >= gap.retainedFloor) return null
      const transfer = this.#openTransfer(peerId) ?? (await this.#pinSnapshotOffer(peerId))
      if (transfer.state === 'offered') this.#announce(transfer, gap)
      return transfer.snapshotId
    })
    await outbox.flush()
    return snapshotId
  }

  /** For edits that their own device can't send any more. */
  async offerOrphans(peerId: string): Promise<void> {
    const { frontiers, identity, peers, shapes, life, appReady, currentGeneration } = this.#mesh
    if (!life.started || life.quiesced || !appReady() || !peers.compatible(peerId)) return
    const missing = this.#orphans.missedBy(peerId)
    if (Object.keys(missing).length === 0) return
    if (!shapes.activeForPeer(peerId) || this.#orphans.fallsToOwner(peerId, missing)) return
    const requestId = `${currentGeneration()}:${identity.deviceId}:${peerId}:orphans`
    // Older devices drop an offer whose floor they have reached.
    await this.offer(peerId, { requestId, retainedFloor: frontiers.confirmed(peerId) + 1, missing })
  }

  /** Closes the offers whose peers have caught up by other means. */
  settle(): void {
    const { snapshotTransfers, snapshotSender, frontiers } = this.#mesh
    for (const offer of snapshotTransfers.offers()) {
      const missesNone = Object.keys(this.#orphans.missedBy(offer.peerId)).length === 0
      if (missesNone && frontiers.confirmed(offer.peerId) >= this.#reach(offer))
        snapshotSender.completeSnapshotTransfer(offer)
    }
  }

  /** A device that is being added, or is entering a generation, gets the snapshot that was pinned for that. */
  #awaitsFirstData(peerId: string): boolean {
    const { transfers, generations } = this.#mesh
    return transfers.isAdding(peerId) || generations.awaitsBaseline(peerId)
  }

  #openTransfer(peerId: string): SnapshotTransferRecord | undefined {
    const { shapes, snapshotTransfers } = this.#mesh
    const shapeJson = JSON.stringify(shapes.assertActiveForPeer(peerId))
    for (const transfer of snapshotTransfers.open(peerId)) {
      // An offer that was made under another Shape could not be sent any more.
      if (transfer.shapeJson !== shapeJson) snapshotTransfers.retireOffer(transfer)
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

  /** Once, and again when more history has gone, or when the peer has started anew: a backup may have taken it. */
  #announce(offer: SnapshotTransferRecord, { requestId, retainedFloor, missing }: Gap): void {
    const { db, identity, incarnations, frontiers, snapshotTransfers, outbox } = this.#mesh
    const { peerId, snapshotId } = offer
    const floor = Math.min(retainedFloor, this.#reach(offer))
    const cause = [snapshotId, floor, Object.keys(missing ?? {}).sort(), frontiers.greetedRun(peerId)]
    const id = `snapshot-offer-${canonicalSha256(cause)}`
    if (offer.manifestDeliveryId === id) return
    const payload = outbox.control('reset-required', {
      requestId,
      originDeviceId: identity.deviceId,
      originReplicaIncarnationId: incarnations.localOrigin(),
      retainedFloor,
      missing,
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
