/*
 * Keeps the table of outgoing snapshot transfers and drops the app's pins by it. A transfer is
 * registered as offered or sending, gets the id of its manifest's message, counts its queued
 * chunks and ends as completed, rejected or retired. Changes to a single transfer name the state
 * they start from, so a late call leaves a transfer that has moved on as it is. Reads of transfers
 * see the present epoch and generation alone, while pins are judged over the rows of all of them.
 */
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { meshList, meshNumber, meshText } from '../mesh-context.ts'
import { meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import type { ShapeScope } from '../shapes/shape-scope.ts'

export interface SnapshotTransferRecord {
  peerId: string
  snapshotId: string
  manifestJson: string
  manifestDigest: string
  /**
   * A transfer registered without a scope holds the text 'null' here, which readers treat like a
   * missing value.
   */
  shapeJson: string | null
  /** offered, sending, completed, rejected or retired. */
  state: string
  /** The outbox id of the message that told the peer of the manifest: the offer, or the one that began a round of chunks. */
  manifestDeliveryId: string | null
  /**
   * Counted from the start of the manifest's chunk list: with 3, the sender resumes at the fourth
   * entry.
   */
  queuedChunks: number
}

/**
 * The two placeholders take their values in the order in which #scope() returns them.
 */
const IN_SCOPE = 'epoch = ? AND generation = ?'
const OPEN = "state IN ('offered','sending')"

export const invalidTransfer = (message: string) => meshRejected('INVALID_SNAPSHOT_TRANSFER', message)

/**
 * Checks a few fields but copies all of them. A manifest read back from the ledger is registered
 * again when the peer requests it, and a dropped field would change its digest and make that a
 * conflict.
 */
export function normalizeTransferManifest(value: unknown): SnapshotManifest {
  const manifest = fields(value)
  meshText(manifest.id)
  meshNumber(manifest.dataGeneration)
  for (const chunk of meshList(manifest.chunks)) meshNumber(fields(chunk).index)
  return { ...manifest } as SnapshotManifest
}

export const transferManifest = ({ manifestJson }: SnapshotTransferRecord) =>
  normalizeTransferManifest(JSON.parse(manifestJson))

/** The ledger of outgoing snapshots: how far each is, and which of them the app must keep pinned. */
export class SnapshotTransfers {
  readonly #mesh: MeshService
  readonly #releases = new KeyedFlights<void>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get(peerId: string, snapshotId: unknown): SnapshotTransferRecord | undefined {
    if (typeof snapshotId !== 'string') return undefined
    return this.#select('peer_id = ? AND snapshot_id = ?', peerId, snapshotId)[0]
  }

  /**
   * Under the present key: a snapshot that was on its way when the key changed counts as not sent. One that the peer has
   * refused can't be sent again.
   */
  hasSent(peerId: string, snapshotId: string): boolean {
    return ['sending', 'completed', 'rejected'].includes(this.get(peerId, snapshotId)?.state ?? '')
  }

  open(peerId: string): SnapshotTransferRecord[] {
    return this.#select(`peer_id = ? AND ${OPEN}`, peerId)
  }

  offers(): SnapshotTransferRecord[] {
    return this.#select("state = 'offered'")
  }

  /**
   * Adds a transfer or turns an offer into one that is being sent. A row that is already sending
   * or completed stays as it is, so the returned state may differ from the one asked for, and a
   * repeated request doesn't disturb a running round.
   */
  register(
    peerId: string,
    manifest: SnapshotManifest,
    state: 'offered' | 'sending',
    scope: ShapeScope | null = null,
  ) {
    const { db, currentGeneration, timestamp } = this.#mesh
    if (!manifest.id || !Array.isArray(manifest.chunks) || manifest.dataGeneration !== currentGeneration()) {
      throw invalidTransfer('Outgoing snapshot manifest is invalid')
    }
    const [digest, shapeJson] = [canonicalSha256(manifest), JSON.stringify(scope)]
    const known = this.get(peerId, manifest.id)
    // Looks beyond the present scope: once released for an earlier peer or key, the snapshot can't
    // be registered for a new one.
    if (!known && this.#wasReleased(manifest.id))
      throw invalidTransfer('Outgoing snapshot bytes have already been released')
    // The shapes are compared as text, so equal scopes must also list their keys in the same
    // order.
    if (known && (known.manifestDigest !== digest || known.shapeJson !== shapeJson)) {
      throw invalidTransfer('Outgoing snapshot identity conflicts with its recorded transfer')
    }
    if (known?.state === 'retired') throw invalidTransfer('Outgoing snapshot is retired')
    if (known?.state === 'rejected') throw invalidTransfer('Outgoing snapshot was rejected by the peer')
    // Clearing the delivery id detaches the row from the offer's message. The sender then finds no
    // manifest to hurry along in the outbox and queues a new one.
    db.run(
      `INSERT INTO mesh_snapshot_transfers
        (epoch, generation, peer_id, snapshot_id, manifest_json, manifest_digest, shape_json, state, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET state = excluded.state, manifest_delivery_id = NULL WHERE state = 'offered'`,
      ...[
        ...this.#scope(),
        peerId,
        manifest.id,
        JSON.stringify(manifest),
        digest,
        shapeJson,
        state,
        timestamp(),
      ],
    )
    return this.get(peerId, manifest.id)!
  }

  noteOffered(transfer: SnapshotTransferRecord, deliveryId: string): void {
    this.#update(transfer, "state = 'offered'", 'manifest_delivery_id = ?', deliveryId)
  }

  /**
   * Must share a transaction with the queueing of the manifest, as acknowledgements are matched to
   * the transfer by this id. The count restarts at 0 because a new round sends every chunk.
   */
  startRound(transfer: SnapshotTransferRecord, manifestDeliveryId: string): void {
    this.#update(
      transfer,
      "state = 'sending'",
      'manifest_delivery_id = ?, queued_chunks = 0',
      manifestDeliveryId,
    )
  }

  setQueuedChunks(transfer: SnapshotTransferRecord, count: number): void {
    this.#update(transfer, "state = 'sending'", 'queued_chunks = ?', count)
  }

  /**
   * Accepts an offer as well as a running transfer. A second call matches no row and keeps the
   * first completion time.
   */
  complete(transfer: SnapshotTransferRecord): void {
    this.#update(transfer, OPEN, "state = 'completed', completed_at = ?", this.#mesh.timestamp())
  }

  reject(transfer: SnapshotTransferRecord): void {
    this.#update(
      transfer,
      "state = 'sending'",
      "state = 'rejected', completed_at = ?",
      this.#mesh.timestamp(),
    )
  }

  /**
   * Can be handed any open transfer: one that is being sent is left alone.
   */
  retireOffer(transfer: SnapshotTransferRecord): void {
    this.#update(transfer, "state = 'offered'", "state = 'retired'")
  }

  /**
   * One differing number is enough: at epoch 3 and generation 2, a row of epoch 3 and generation 1
   * is retired, whatever its state.
   */
  retireObsolete(): void {
    this.#changeAndTidy(`state = 'retired' WHERE NOT (${IN_SCOPE})`, ...this.#scope())
  }

  retirePeer(peerId: string): void {
    this.#changeAndTidy("state = 'retired' WHERE peer_id = ?", peerId)
  }

  /** Lets the app drop a pinned snapshot, unless something needs it still. */
  releaseUnretainedSnapshot(snapshotId: string): Promise<void> {
    const { appBridge } = this.#mesh
    return this.#releases.run(snapshotId, async () => {
      if (this.#wasReleased(snapshotId) || this.#retained(snapshotId)) return
      // The app goes first. If it fails, the rows stay unreleased and releasePins tries them
      // again.
      await appBridge.releaseSnapshot(snapshotId)
      this.#changeAndTidy('released = 1 WHERE snapshot_id = ?', snapshotId)
    })
  }

  /** Lets the app drop every pinned snapshot that nothing needs any more. */
  async releasePins(): Promise<void> {
    const { db, appReady, transfers } = this.#mesh
    if (!appReady()) return
    for (const snapshotId of this.#releasable()) await this.releaseUnretainedSnapshot(snapshotId)
    // A device may be removed before the snapshot of its approval has entered the ledger.
    for (const { id, payload } of transfers.ofRevokedDevices()) {
      const snapshotId = fields(fields(payload.initialState).manifest).id
      // These snapshots may have no row that could hold the released flag, so a meta entry per
      // transfer remembers it.
      if (typeof snapshotId !== 'string' || db.meta(`pin-released:${id}`)) continue
      await this.releaseUnretainedSnapshot(snapshotId)
      db.setMeta(`pin-released:${id}`, '1')
    }
  }

  pendingCount(): number {
    return this.#mesh.db.count(`mesh_snapshot_transfers WHERE ${IN_SCOPE} AND ${OPEN}`, ...this.#scope())
  }

  /**
   * An open transfer to any peer, even under an earlier key, keeps the pin, and so does an
   * unfinished owner's job whose baseline is this snapshot.
   */
  #retained(snapshotId: string): boolean {
    const { db, generationJobs } = this.#mesh
    const jobs = generationJobs.incomplete().map(({ detail }) => fields(detail))
    const isBaseline = jobs.some(
      ({ role, baseline }) => role === 'owner' && fields(fields(baseline).manifest).id === snapshotId,
    )
    return isBaseline || db.has(`mesh_snapshot_transfers WHERE snapshot_id = ? AND ${OPEN}`, snapshotId)
  }

  /**
   * MIN gives 1 only when all rows of the snapshot are released. Without rows it gives null, which
   * counts as not released.
   */
  #wasReleased(snapshotId: string): boolean {
    const sql = 'SELECT MIN(released) AS released FROM mesh_snapshot_transfers WHERE snapshot_id = ?'
    return this.#mesh.db.one(sql, { released: 'integer?' }, snapshotId).released === 1
  }

  #releasable(): string[] {
    const sql = `SELECT DISTINCT snapshot_id FROM mesh_snapshot_transfers WHERE NOT (${OPEN}) AND released = 0`
    return this.#mesh.db.all(sql, { snapshot_id: 'text' }).map(({ snapshot_id }) => snapshot_id)
  }

  #scope(): [epoch: number, generation: number] {
    return [this.#mesh.authority.workspace.epoch, this.#mesh.currentGeneration()]
  }

  #select(condition: string, ...values: string[]): SnapshotTransferRecord[] {
    return this.#mesh.db.select(
      `mesh_snapshot_transfers WHERE ${IN_SCOPE} AND ${condition}`,
      {
        peerId: 'text',
        snapshotId: 'text',
        manifestJson: 'text',
        manifestDigest: 'text',
        shapeJson: 'text?',
        state: 'text',
        manifestDeliveryId: 'text?',
        queuedChunks: 'integer',
      },
      ...this.#scope(),
      ...values,
    )
  }

  /**
   * Values for the assignments come first, then the scope and the key, so `from` must not contain
   * placeholders. No match is not reported.
   */
  #update(
    { peerId, snapshotId }: SnapshotTransferRecord,
    from: string,
    assignments: string,
    ...values: (string | number)[]
  ) {
    const sql = `UPDATE mesh_snapshot_transfers SET ${assignments} WHERE ${IN_SCOPE} AND peer_id = ? AND snapshot_id = ? AND ${from}`
    this.#mesh.db.run(sql, ...values, ...this.#scope(), peerId, snapshotId)
  }

  /**
   * A retired row goes only once its snapshot is released, since until then it is what tells
   * releasePins of the pin. Both changes end with the same deletion, so retiring and releasing may
   * come in either order.
   */
  #changeAndTidy(change: string, ...values: (string | number)[]): void {
    const { db } = this.#mesh
    db.transaction(() => {
      db.run(`UPDATE mesh_snapshot_transfers SET ${change}`, ...values)
      db.run("DELETE FROM mesh_snapshot_transfers WHERE state = 'retired' AND released = 1")
    })
  }
}
