import type { MeshContext } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { lastErrorText, type MeshStore } from './mesh-store.ts'
import { queueUsage, strangersUsage, UNSETTLED_INBOUND_SQL } from './queue-indexes.ts'

export interface QuarantineEntry {
  generation?: unknown
  senderId?: string | null
  envelope: unknown
  reason: string
}

const MAX_ENTRIES = 256
const MAX_ENVELOPE_BYTES = 16 * 1_048_576

const INTO_QUARANTINE =
  'INSERT INTO mesh_quarantine (generation, sender_id, envelope_json, reason, quarantined_at)'

/**
 * Of a queue that is set aside whole, only which messages it held: a queue can hold 256 MiB, nothing is ever deleted
 * here, and no later key opens them. SQLite must not read the envelopes: one that is nested too deeply fails the step.
 */
const QUEUED_ENVELOPE = "json_object('id', id, 'type', type)"

/**
 * Refused messages, for the diagnostics. They are never pruned, and an app or a member can send junk without end. So each
 * member has so many entries in one run, and so many bytes in all of them: what comes later is noted without its envelope.
 * All others share one budget, since Connect could invent senders without end.
 */
export class Quarantine {
  readonly #entries = new Map<string | null, number>()

  record(mesh: MeshContext, entry: QuarantineEntry): void {
    const { db, authority, timestamp } = mesh
    const { senderId = null, envelope = null, reason } = entry
    const member = senderId !== null && authority.members.has(senderId) ? senderId : null
    const entries = this.#entries.get(member) ?? 0
    if (entries >= MAX_ENTRIES) return
    this.#entries.set(member, entries + 1)
    const generation = Number.isSafeInteger(entry.generation) ? (entry.generation as number) : null
    const { bytes } = member
      ? queueUsage(db, 'quarantine', member)
      : strangersUsage(db, 'quarantine', authority.members)
    const text = JSON.stringify(bytes < MAX_ENVELOPE_BYTES ? envelope : null)
    db.run(`${INTO_QUARANTINE} VALUES (?, ?, ?, ?, ?)`, generation, senderId, text, reason, timestamp())
    mesh.emit('quarantine', { generation, senderId, reason })
  }
}

/**
 * For a new key, as when the owner has removed a device: what was sealed with an earlier one can't be opened any more.
 * Catch-up brings its operations again.
 */
export function setAsideObsoleteEpoch(mesh: MeshService): void {
  const { db, identity, authority, timestamp } = mesh
  const { epoch } = authority.workspace
  db.transaction(() => {
    const earlierEpoch = Number(db.meta('membership_key_epoch') ?? 1)
    if (earlierEpoch !== epoch) {
      const copy = (columns: string, table: string, reason: string) =>
        db.run(
          `${INTO_QUARANTINE} SELECT NULL, ${columns}, ?2, ?3 FROM ${table}`,
          identity.deviceId,
          `obsolete-membership-epoch-${reason}`,
          timestamp(),
        )
      copy(`?1, ${QUEUED_ENVELOPE}`, 'mesh_outbox', 'outbound')
      copy(`sender_id, ${QUEUED_ENVELOPE}`, `mesh_inbound WHERE rowid IN ${UNSETTLED_INBOUND_SQL}`, 'inbound')
      copy('?1, operation_json', 'mesh_pending_operations', 'pending')
      for (const table of ['pending_operations', 'outbox', 'inbound', 'repairs', 'replay_progress']) {
        db.run(`DELETE FROM mesh_${table}`)
      }
      mesh.shapeDeliveries.clear()
      mesh.shapes.keepPeerRecords(earlierEpoch)
    }
    db.setMeta('membership_key_epoch', String(epoch))
  })
}

/** Looks only at what is small: `setAsidePeer` reads whole queues. */
export function holdsTrafficWith(db: MeshStore, peerId: string): boolean {
  const queued = "queue_totals WHERE rows > 0 AND queue <> 'quarantine' AND"
  const places = [queued, 'mesh_repairs WHERE', 'mesh_replay_progress WHERE']
  return places.some((place) => db.has(`${place} peer_id = ?`, peerId))
}

/** For a device that Connect blocks under the same key. What the app has committed from it stays. */
export function setAsidePeer(mesh: MeshService, peerId: string, reason: string): void {
  const { db, identity, timestamp } = mesh
  const now = timestamp()
  const unapplied = "sender_id = ?1 AND state IN ('received','applying')"
  const copy = (generation: string, body: string, from: string, senderId: string, queue: string) =>
    db.run(
      `${INTO_QUARANTINE} SELECT ${generation}, ?2, ${body}, ?3, ?4 FROM ${from}`,
      peerId,
      senderId,
      `blocked-peer-${queue}:${reason}`,
      now,
    )
  db.transaction(() => {
    copy(
      'generation',
      'operation_json',
      'mesh_pending_operations WHERE peer_id = ?1',
      identity.deviceId,
      'pending',
    )
    copy('NULL', QUEUED_ENVELOPE, 'mesh_outbox WHERE peer_id = ?1', identity.deviceId, 'outbox')
    copy('NULL', QUEUED_ENVELOPE, `mesh_inbound WHERE ${unapplied}`, peerId, 'inbound')
    db.run(
      `UPDATE mesh_inbound SET state = 'rejected', applied = 0, last_error = ?2, committed_at = ?3 WHERE ${unapplied}`,
      peerId,
      lastErrorText(`blocked-peer:${reason}`),
      now,
    )
    db.run(
      `UPDATE mesh_inbound SET state = 'acked', last_error = ?2, acked_at = ?3
        WHERE sender_id = ?1 AND state IN ('app-committed','ack-pending')`,
      peerId,
      lastErrorText(`peer-blocked-after-commit:${reason}`),
      now,
    )
    for (const table of ['pending_operations', 'outbox', 'repairs', 'replay_progress']) {
      db.run(`DELETE FROM mesh_${table} WHERE peer_id = ?`, peerId)
    }
    mesh.shapeDeliveries.clear(peerId)
  })
}

export function setAsideOldGeneration(mesh: MeshService, generation: number): void {
  const { db, identity, timestamp } = mesh
  const entry = { generation, senderId: identity.deviceId, reason: 'old-generation-outbound' }
  const count = db.run(
    `${INTO_QUARANTINE} SELECT ?, ?, ${QUEUED_ENVELOPE}, ?, ? FROM mesh_outbox WHERE type <> 'membership'`,
    ...[generation, entry.senderId, entry.reason, timestamp()],
  )
  for (let announced = 0; announced < count; announced++) mesh.emit('quarantine', entry)
}
