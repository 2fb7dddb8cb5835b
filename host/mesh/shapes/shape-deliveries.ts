/*
 * Stores one JSON value per peer in `mesh_meta`, naming the Shape last sent and the envelopes that
 * carried it. The envelopes themselves are outbox rows, so what was sent and what still waits are
 * asked separately, by `shapeDelivery` and `holdsShapeFrames`.
 */
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { queueUsage } from '../database/queue-indexes.ts'
import type { MeshService } from '../mesh-service.ts'
import { OUTBOX_MAX_BYTES } from '../outbox/outbox-rows.ts'

/**
 * Shared by the check, the deletion and the size query, so that they agree on the rows. It takes
 * one bound peer id.
 */
const FRAMES_FOR_PEER = "mesh_outbox WHERE peer_id = ? AND type = 'shape'"

const keyOf = (peerId: string) => `shape-delivery:${peerId}`

/** The Shape that each peer was sent last, and the outbox envelopes that carry it. */
export class ShapeDeliveries {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * Several envelopes for one peer make one record, which replaces its earlier one. Peers without
   * an envelope here keep theirs.
   */
  recordShapeDelivery(shapeId: string, deliveries: readonly { id: string; peerId: string }[]): void {
    const { db } = this.#mesh
    db.transaction(() => {
      for (const [peerId, own] of Map.groupBy(deliveries, ({ peerId }) => peerId)) {
        db.setMeta(keyOf(peerId), JSON.stringify({ shapeId, deliveryIds: own.map(({ id }) => id) }))
      }
    })
  }

  shapeDelivery(peerId: string): string | null {
    return this.#record(peerId)?.shapeId ?? null
  }

  forgetRejected(peerId: string, deliveryId: string): void {
    // A late rejection of an envelope from an earlier Shape isn't in the list and leaves the newer
    // record alone.
    if (this.#record(peerId)?.deliveryIds.includes(deliveryId)) this.clear(peerId)
  }

  /** Of one peer, or of all. */
  clear(peerId?: string): void {
    const { db } = this.#mesh
    if (peerId) db.setMeta(keyOf(peerId), null)
    else db.run("DELETE FROM mesh_meta WHERE key GLOB 'shape-delivery:*'")
  }

  holdsShapeFrames(peerId: string): boolean {
    return this.#mesh.db.has(FRAMES_FOR_PEER, peerId)
  }

  dropShapeFrames(peerId: string): void {
    const { db } = this.#mesh
    // Together, so that no record goes on naming envelopes that were dropped.
    db.transaction(() => {
      db.run(`DELETE FROM ${FRAMES_FOR_PEER}`, peerId)
      this.clear(peerId)
    })
  }

  /** In bytes. A new Shape takes the place of the frames that still wait for these peers. */
  outboxRoomForShape(peerIds: readonly string[]): number {
    const { db } = this.#mesh
    const sql = `SELECT coalesce(sum(octet_length(envelope_json)), 0) AS bytes FROM ${FRAMES_FOR_PEER}`
    const waiting = (peerId: string) => db.get(sql, { bytes: 'integer' }, peerId)?.bytes ?? 0
    // With 10 MB free and frames of 2 MB and 1 MB waiting for these peers, the room is 13 MB.
    return peerIds.reduce(
      (room, peerId) => room + waiting(peerId),
      OUTBOX_MAX_BYTES - queueUsage(db, 'outbox').bytes,
    )
  }

  #record(peerId: string): { shapeId: string; deliveryIds: string[] } | null {
    const sql = 'SELECT value FROM mesh_meta WHERE key = ? AND json_valid(value)'
    // A missing or unreadable value becomes an empty object and then null, so it counts as nothing
    // sent.
    const stored = this.#mesh.db.get(sql, { value: 'text' }, keyOf(peerId))?.value ?? '{}'
    const { shapeId, deliveryIds } = fields(JSON.parse(stored))
    if (typeof shapeId !== 'string' || !Array.isArray(deliveryIds)) return null
    return { shapeId, deliveryIds: deliveryIds.map(String) }
  }
}
