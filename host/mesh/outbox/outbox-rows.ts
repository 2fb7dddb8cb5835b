import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import type { MeshStore } from '../database/mesh-store.ts'
import { queueUsage } from '../database/queue-indexes.ts'

export const OUTBOX_MAX_ROWS = 100_000
export const OUTBOX_MAX_BYTES = 256 * 1_048_576

/** Room beyond the limits for the messages without which a full outbox might never drain. */
const RESERVE = { rows: 1_000, bytes: 16 * 1_048_576 }
const RESERVED_TYPES = new Set(['membership', 'data-generation', 'sync-control'])

export type OutboxRow = NonNullable<ReturnType<typeof outboxRow>>

export function outboxRow(db: MeshStore, id: string, peerId: string) {
  return db.selectOne(
    'mesh_outbox WHERE id = ? AND peer_id = ?',
    {
      id: 'text',
      peerId: 'text',
      type: 'text',
      envelopeJson: 'text',
      attempts: 'integer',
      replyTo: 'text?',
      replayPageId: 'text?',
      mailboxExpiresAt: 'integer?',
    },
    id,
    peerId,
  )
}

export function isQueued(db: MeshStore, id: string, peerId: string): boolean {
  return db.has('mesh_outbox WHERE id = ? AND peer_id = ?', id, peerId)
}

export function outboxHasRoom(db: MeshStore, type: string, bytes: number): boolean {
  const used = queueUsage(db, 'outbox')
  const reserve = RESERVED_TYPES.has(type) ? RESERVE : { rows: 0, bytes: 0 }
  return used.rows < OUTBOX_MAX_ROWS + reserve.rows && used.bytes + bytes <= OUTBOX_MAX_BYTES + reserve.bytes
}

export function outboxOverHalfFull(db: MeshStore): boolean {
  const { rows, bytes } = queueUsage(db, 'outbox')
  return rows > OUTBOX_MAX_ROWS / 2 || bytes > OUTBOX_MAX_BYTES / 2
}

/** True for a peer that takes nothing, though it may be online. What is not queued for it comes by catch-up. */
export function outboxShareIsUsed(db: MeshStore, peerId: string): boolean {
  const { rows, bytes } = queueUsage(db, 'outbox', peerId)
  return rows > OUTBOX_MAX_ROWS / 4 || bytes > OUTBOX_MAX_BYTES / 4
}

/** False when there is no room. Acknowledgements have a limit of their own, for each peer. */
export function insertOutboxRow(
  db: MeshStore,
  envelope: MeshEnvelope,
  peerId: string,
  { replyTo = null, replayPageId = null }: { replyTo?: string | null; replayPageId?: string | null } = {},
): boolean {
  const text = JSON.stringify(envelope)
  if (replyTo === null && !outboxHasRoom(db, envelope.type, Buffer.byteLength(text))) return false
  db.run(
    'INSERT OR IGNORE INTO mesh_outbox (id, peer_id, type, envelope_json, reply_to, replay_page_id) VALUES (?, ?, ?, ?, ?, ?)',
    envelope.id,
    peerId,
    envelope.type,
    text,
    replyTo,
    replayPageId,
  )
  return true
}

export function deleteOutboxRow(db: MeshStore, id: string, peerId: string): void {
  db.run('DELETE FROM mesh_outbox WHERE id = ? AND peer_id = ?', id, peerId)
}

export function makeOutboxDue(db: MeshStore, peerId: string, now: number): void {
  const waiting = 'SELECT row FROM outbox_index WHERE peer_id = ? AND next_attempt_at > ?'
  // Not zero: SQLite changes a number in place only by one of the same length, and else writes each envelope again.
  db.unsynced(() =>
    db.run(`UPDATE mesh_outbox SET next_attempt_at = ? WHERE rowid IN (${waiting})`, now, peerId, now),
  )
}
