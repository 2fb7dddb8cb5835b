import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier, SyncOperation } from '../../../runtime/app-sync/protocol.mts'
import { SYNC_BATCH_MAX_OPERATIONS } from '../app-bridge/sync-bridge-protocol.ts'
import type { MeshStore } from '../database/mesh-store.ts'
import { queueUsage } from '../database/queue-indexes.ts'
import { meshList, meshNumber, meshText } from '../mesh-context.ts'
import { errorCodeOf, MeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { type ShapeVersion, shapeActivationRequired } from '../shapes/shape-scope.ts'
import {
  formBatch,
  OUTBOX_BATCH_MAX_BYTES,
  OUTBOX_BATCH_MAX_OPERATIONS,
  validateOperationBatch,
} from './operation-batch.ts'
import { insertOutboxRow, outboxHasRoom, outboxOverHalfFull, outboxShareIsUsed } from './outbox-rows.ts'

export const MESH_PENDING_OPERATIONS_MAX = 100_000
const OUTBOX_PENDING_PEERS = 256

interface QueuedOperations {
  operations: SyncOperation[]
  frontier: Frontier
  shapeScope: ShapeVersion | null
  replayPageId?: string
}

/** Queues the app's own operations as they happen. Whatever is not queued here reaches the peers by catch-up. */
export class Broadcast {
  readonly #mesh: MeshService
  /** How far the app has told of its own operations, by origin. */
  readonly #heard: Frontier = {}

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  listen(): void {
    this.stopListening()
    this.#mesh.appBridge.on('operations', this.#onAppOperations)
  }

  stopListening(): void {
    this.#mesh.appBridge.off('operations', this.#onAppOperations)
  }

  /** Queues what the app has not told of yet: a page may save something as it closes. */
  async hearOut(): Promise<void> {
    const { appBridge, appReady, frontiers, incarnations } = this.#mesh
    const origin = incarnations.localOrigin()
    const heard = this.#heard[origin] ?? frontiers.local[origin]
    if (heard === undefined || !appReady()) return
    const frontier = await appBridge.frontier()
    const last = Math.min(frontier[origin] ?? 0, heard + SYNC_BATCH_MAX_OPERATIONS)
    if (last <= heard) return
    const range = await appBridge.range(origin, heard + 1, last)
    if (range?.outcome === 'committed')
      await this.broadcastOperations({ operations: range.operations, frontier })
  }

  /** `recipients` are for operations that a peer has asked for again. */
  async broadcastOperations(record: unknown): Promise<{ queuedOperations: number } | undefined> {
    const { life, shapes, peers, pending, outbox, report, incarnations, currentGeneration, settings } =
      this.#mesh
    const {
      operations: given,
      frontier = {},
      dataGeneration = currentGeneration(),
      recipients,
    } = fields(record)
    const generation = meshNumber(dataGeneration)
    const named = recipients === undefined || recipients === null ? null : meshList(recipients).map(meshText)
    if (life.quiesced) {
      throw new MeshError(
        'GENERATION_TRANSITION_ACTIVE',
        'Sync writes are quiesced for a data-generation transition',
      )
    }
    const shapeScope = shapes.currentScope()
    if (shapes.localUnverified(shapeScope)) throw shapeActivationRequired()
    if (!Array.isArray(given) || given.length === 0) return
    const operations = this.#admit(given, frontier, generation)
    if (!operations) return
    if (!named) this.#heard[incarnations.localOrigin()] = operations.at(-1)!.seq
    const peerIds = this.#recipients(named, shapeScope)
    const queuedOperations = peerIds.length * operations.length
    if (queuedOperations === 0) return { queuedOperations }
    if (!pending.hasRoom(queuedOperations)) {
      throw new MeshError('SYNC_BACKPRESSURE', 'Sync send queue is full; applying backpressure')
    }
    pending.add(peerIds, { operations, frontier: frontier as Frontier, shapeScope })
    const held = peerIds.find((peerId) => !peers.compatible(peerId))
    if (held) report.status(peers.repairRequired(held) ? 'repair required' : 'upgrade required')
    report.settle()
    await setTimeout(settings.batchDelayMs)
    await outbox.flush()
    return { queuedOperations }
  }

  readonly #onAppOperations = (record: unknown): void => {
    this.broadcastOperations(record).catch((error) => {
      // An owner who is changing the app is no failure: catch-up follows the next Shape.
      if (errorCodeOf(error) !== 'SHAPE_ACTIVATION_REQUIRED') this.#mesh.report.fail(error)
    })
  }

  /** Null for operations of another generation. */
  #admit(operations: unknown[], frontier: unknown, generation: number): SyncOperation[] | null {
    const { identity, incarnations, workspaceId, currentGeneration, quarantine } = this.#mesh
    const setAside = (reason: string) =>
      quarantine({ generation, senderId: identity.deviceId, envelope: { operations, frontier }, reason })
    if (generation !== currentGeneration()) {
      setAside('stale-local-outbound')
      return null
    }
    try {
      return validateOperationBatch(operations, {
        authenticatedOrigin: identity.deviceId,
        expectedReplicaIncarnation: incarnations.localOrigin(),
        workspaceId,
        dataGeneration: generation,
      })
    } catch (error) {
      setAside(`invalid-local-operation:${errorCodeOf(error) || 'invalid'}`)
      throw error
    }
  }

  /** A device that is lost, takes nothing or doesn't run the present Shape must not fill the queues for everybody. */
  #recipients(named: string[] | null, shapeScope: ShapeVersion | null): string[] {
    const { db, peers, shapes, frontiers } = this.#mesh
    const taking = peers
      .ids()
      .filter((peerId) => shapes.activeForPeer(peerId, shapeScope) && !outboxShareIsUsed(db, peerId))
    if (named) return taking.filter((peerId) => named.includes(peerId))
    const awayToo = !outboxOverHalfFull(db)
    // To one that is there, catch-up brings the earlier ones first.
    return taking.filter((peerId) =>
      peers.get(peerId)?.link.online ? !frontiers.isFarBehind(peerId) : awayToo,
    )
  }
}

/** Local operations that wait, for each peer, to be sealed into batches. */
export class PendingOperations {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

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
    if (!first || !outboxHasRoom(db, 'operations', first.operationJson.length)) return false
    const requiredShape = this.#shapeFor(peerId, first)
    if (requiredShape === undefined) return false
    const { generation, replayPageId } = first
    const scope = { workspaceId, senderDeviceId: identity.deviceId, peerId, generation, requiredShape }
    const { operationIds, payload } = formBatch(scope, rows)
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
      if (!insertOutboxRow(db, envelope, peerId, { replayPageId })) return false
      for (const operationId of operationIds) this.#delete(peerId, operationId)
      return true
    })
  }

  /** The first rows that can share a batch, live operations before those of catch-up pages. */
  #nextRows(peerId: string): PendingRow[] {
    const { db } = this.#mesh
    const sql = 'SELECT row FROM pending_index WHERE peer_id = ? ORDER BY replay_page_id, row LIMIT ?'
    const rows: PendingRow[] = []
    let length = 0
    for (const { row: rowid } of db.all(sql, { row: 'integer' }, peerId, OUTBOX_BATCH_MAX_OPERATIONS)) {
      const row = pendingRow(db, rowid)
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

function sameGroup(left: PendingRow, right: PendingRow): boolean {
  const columns = ['generation', 'replayPageId', 'shapeId', 'syncSchemaVersion'] as const
  return columns.every((column) => left[column] === right[column])
}
