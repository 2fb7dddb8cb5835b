/*
 * Answers for the outbox rows of type 'shape': whether a peer has some, how to drop them, and how
 * much room a new Shape has if it replaces them.
 */
import type { MeshStore } from '../database/mesh-store.ts'
import { queueUsage } from '../database/queue-indexes.ts'
import { clearShapeDeliveries } from '../shapes/shape-deliveries.ts'
import { OUTBOX_MAX_BYTES } from './outbox-rows.ts'

const FRAMES_FOR_PEER = "mesh_outbox WHERE peer_id = ? AND type = 'shape'"

export function holdsShapeFrames(db: MeshStore, peerId: string): boolean {
  return db.has(FRAMES_FOR_PEER, peerId)
}

export function dropShapeFrames(db: MeshStore, peerId: string): void {
  // Frames and delivery records go in one transaction, so that neither is cleared without the
  // other.
  db.transaction(() => {
    db.run(`DELETE FROM ${FRAMES_FOR_PEER}`, peerId)
    clearShapeDeliveries(db, peerId)
  })
}

/** In bytes. A new Shape takes the place of the frames that still wait for these peers. */
export function outboxRoomForShape(db: MeshStore, peerIds: readonly string[]): number {
  const sql = `SELECT coalesce(sum(octet_length(envelope_json)), 0) AS bytes FROM ${FRAMES_FOR_PEER}`
  const waiting = (peerId: string) => db.get(sql, { bytes: 'integer' }, peerId)?.bytes ?? 0
  // With 1,000 bytes free and 200 and 300 waiting, the room is 1,500. A peer listed twice would
  // count twice.
  return peerIds.reduce(
    (room, peerId) => room + waiting(peerId),
    OUTBOX_MAX_BYTES - queueUsage(db, 'outbox').bytes,
  )
}
