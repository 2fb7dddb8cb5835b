/*
 * Keeps one row for each peer and operation in mesh_pending_operations until the operation can
 * travel. `add` writes the rows, `peers` names those that have some, and `batchNext` takes the
 * first group of like rows, settles the Shape to send them under, seals a batch and swaps the rows
 * for one outbox row. An operation too big for a batch is taken out of the queue, so it can't
 * block those behind it. The queue itself lives in the database, and `add` checks no limit, so ask
 * `hasRoom` first.
 */
import type { Frontier, SyncOperation } from '../../../runtime/app-sync/protocol.mts'
import type { MeshStore } from '../database/mesh-store.ts'
import { queueUsage } from '../database/queue-indexes.ts'
import type { MeshService } from '../mesh-service.ts'
import type { ShapeVersion } from '../shapes/shape-scope.ts'
import { formBatch, OUTBOX_BATCH_MAX_BYTES, OUTBOX_BATCH_MAX_OPERATIONS } from './operation-batch.ts'
import { insertOutboxRow, outboxHasRoom } from './outbox-rows.ts'

export const MESH_PENDING_OPERATIONS_MAX = 100_000
const OUTBOX_PENDING_PEERS = 256

interface QueuedOperations {
  operations: SyncOperation[]
  frontier: Frontier
  shapeScope: ShapeVersion | null
  replayPageId?: string
}

/** Local operations that wait, for each peer, to be sealed into batches. */
export class PendingOperations {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * Rows count for each peer: 10 operations for 3 peers need 30. With 99,980 queued, 20 more still
   * fit and 21 don't.
   */
  hasRoom(rows: number): boolean {
    return queueUsage(this.#mesh.db, 'pending').rows + rows <= MESH_PENDING_OPERATIONS_MAX
  }

  countOfPage(peerId: string, replayPageId: string): number {
    return this.#mesh.db.count('pending_index WHERE peer_id = ? AND replay_page_id = ?', peerId, replayPageId)
  }

  peers(): string[] {
    const sql =
      "SELECT peer_id FROM queue_totals WHERE queue = 'pending' AND rows > 0 ORDER BY peer_id LIMIT ?"
    return this.#mesh.db.all(sql, { peer_id: 'text' }, OUTBOX_PENDING_PEERS).map(({ peer_id }) => peer_id)
  }

  /** An operation that is queued already stays one row; a catch-up page takes it over when no page has it. */
  add(peerIds: string[], { operations, frontier, shapeScope, replayPageId }: QueuedOperations): void {
    const { db, currentGeneration, timestamp } = this.#mesh
    // These bind to the last six columns, in this order. They are read once, so all rows of a call
    // share one generation and time.
    const shared = [
      JSON.stringify(frontier),
      currentGeneration(),
      timestamp(),
      replayPageId ?? null,
      shapeScope?.shapeId ?? null,
      shapeScope?.syncSchemaVersion ?? null,
    ]
    // The app's history holds them durably, and catch-up reads it.
    db.unsynced(() => {
      for (const operation of operations) {
        const text = JSON.stringify(operation)
        for (const peerId of peerIds) {
          // On a conflict only the page id can change: the row keeps its first frontier,
          // generation and Shape. A live row added again for page p1 becomes p1's, and a later p2
          // leaves it so.
          db.run(
            `INSERT INTO mesh_pending_operations (peer_id, operation_id, operation_json, frontier_json, generation,
              enqueued_at, replay_page_id, shape_id, sync_schema_version) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
              ON CONFLICT DO UPDATE SET replay_page_id = excluded.replay_page_id WHERE replay_page_id IS NULL`,
            peerId,
            operation.id,
            text,
            ...shared,
          )
        }
      }
    })
  }

  /** Moves the peer's next batch into the outbox. False when its operations have to wait, or there are none. */
  batchNext(peerId: string): boolean {
    const { db, crypto, identity, workspaceId } = this.#mesh
    const rows = this.#nextRows(peerId)
    const [first] = rows
    // An early look before sealing, with the first operation alone; the insert below can still
    // refuse the whole envelope.
    if (!first || !outboxHasRoom(db, 'operations', first.operationJson.length)) return false
    const requiredShape = this.#shapeFor(peerId, first)
    // Null is an answer too, for operations without a Shape, so only undefined means wait.
    if (requiredShape === undefined) return false
    const { generation, replayPageId } = first
    const scope = { workspaceId, senderDeviceId: identity.deviceId, peerId, generation, requiredShape }
    const { operationIds, payload } = formBatch(scope, rows)
    // Not even the first operation fitted. The result is true though nothing entered the outbox,
    // as the next call can go on with the rows behind it.
    if (operationIds.length === 0) {
      this.#setAsideOversized(peerId, first)
      return true
    }
    const envelope = crypto.seal({
      type: 'operations',
      id: payload.batchId,
      payload,
      senderIdentity: identity,
    })
    return db.unsynced(() => {
      // The insert comes first: when the outbox refuses, the rows stay pending. Rows that
      // formBatch left out stay for the next call.
      if (!insertOutboxRow(db, envelope, peerId, { replayPageId })) return false
      for (const operationId of operationIds) this.#delete(peerId, operationId)
      return true
    })
  }

  /** The first rows that can share a batch, live operations before those of catch-up pages. */
  #nextRows(peerId: string): PendingRow[] {
    const { db } = this.#mesh
    // SQLite sorts nulls first, so rows without a page lead.
    const sql = 'SELECT row FROM pending_index WHERE peer_id = ? ORDER BY replay_page_id, row LIMIT ?'
    const rows: PendingRow[] = []
    let length = 0
    for (const { row: rowid } of db.all(sql, { row: 'integer' }, peerId, OUTBOX_BATCH_MAX_OPERATIONS)) {
      const row = pendingRow(db, rowid)
      // The length is tested before it grows, so the row that passes the bound is still read, and
      // formBatch draws the line. The first row is compared with itself and always gets in.
      if (length > OUTBOX_BATCH_MAX_BYTES || !sameGroup(rows[0] ?? row, row)) break
      length += row.operationJson.length
      rows.push(row)
    }
    return rows
  }

  /**
   * The Shape under which the operations may go now; undefined while they must wait. A peer that has moved on to the
   * current Shape will never confirm an older one again, so it gets them as catch-up would send them.
   */
  #shapeFor(peerId: string, { shapeId, syncSchemaVersion }: PendingRow): ShapeVersion | null | undefined {
    const { shapes } = this.#mesh
    const queued = shapeId === null || syncSchemaVersion === null ? null : { shapeId, syncSchemaVersion }
    if (shapes.activeForPeer(peerId, queued)) return queued
    const scope = shapes.currentScope()
    if (!shapes.activeForPeer(peerId, scope)) return undefined
    return scope && { shapeId: scope.shapeId, syncSchemaVersion: scope.syncSchemaVersion }
  }

  #setAsideOversized(peerId: string, row: PendingRow): void {
    const { db, identity, refusedPages, quarantine, report } = this.#mesh
    db.transaction(() => {
      this.#delete(peerId, row.operationId)
      // The return leaves only the callback: the row is deleted and the error reported, but
      // nothing is quarantined.
      if (row.replayPageId !== null && !refusedPages.note(peerId)) return
      const envelope = JSON.parse(row.operationJson)
      quarantine({
        generation: row.generation,
        senderId: identity.deviceId,
        envelope,
        reason: 'oversized-operation',
      })
    })
    report.noteError('A logical sync operation exceeds the batch byte bound')
  }

  #delete(peerId: string, operationId: string): void {
    this.#mesh.db.run(
      'DELETE FROM mesh_pending_operations WHERE peer_id = ? AND operation_id = ?',
      peerId,
      operationId,
    )
  }
}

type PendingRow = ReturnType<typeof pendingRow>

function pendingRow(db: MeshStore, rowid: number) {
  return db.selectOne(
    'mesh_pending_operations WHERE rowid = ?',
    {
      operationId: 'text',
      operationJson: 'text',
      frontierJson: 'text',
      generation: 'integer',
      replayPageId: 'text?',
      shapeId: 'text?',
      syncSchemaVersion: 'integer?',
    },
    rowid,
  )!
}

/**
 * A batch has one generation and Shape, and its outbox row one page, so rows must agree in these;
 * null matches null. Frontiers may differ.
 */
function sameGroup(left: PendingRow, right: PendingRow): boolean {
  const columns = ['generation', 'replayPageId', 'shapeId', 'syncSchemaVersion'] as const
  return columns.every((column) => left[column] === right[column])
}
