import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshStore } from '../database/mesh-store.ts'

/** The last Shape that was sent to a peer, and the outbox envelopes that carried it. */
export type ShapeDeliveryRecord = { shapeId: string; deliveryIds: string[] }

const keyOf = (peerId: string) => `shape-delivery:${peerId}`

export function recordShapeDeliveries(
  db: MeshStore,
  shapeId: string,
  deliveries: readonly { id: string; peerId: string }[],
): void {
  db.transaction(() => {
    for (const [peerId, own] of Map.groupBy(deliveries, ({ peerId }) => peerId)) {
      db.setMeta(keyOf(peerId), JSON.stringify({ shapeId, deliveryIds: own.map(({ id }) => id) }))
    }
  })
}

export function readShapeDelivery(db: MeshStore, peerId: string): ShapeDeliveryRecord | null {
  const sql = 'SELECT value FROM mesh_meta WHERE key = ? AND json_valid(value)'
  const { shapeId, deliveryIds } = fields(
    JSON.parse(db.get(sql, { value: 'text' }, keyOf(peerId))?.value ?? '{}'),
  )
  if (typeof shapeId !== 'string' || !Array.isArray(deliveryIds)) return null
  return { shapeId, deliveryIds: deliveryIds.map(String) }
}

export function forgetRejectedShapeDelivery(db: MeshStore, peerId: string, deliveryId: string): void {
  if (readShapeDelivery(db, peerId)?.deliveryIds.includes(deliveryId)) clearShapeDeliveries(db, peerId)
}

/** Of one peer, or of all. */
export function clearShapeDeliveries(db: MeshStore, peerId?: string): void {
  if (peerId) db.setMeta(keyOf(peerId), null)
  else db.run("DELETE FROM mesh_meta WHERE key GLOB 'shape-delivery:*'")
}
