import type { SQLInputValue } from 'node:sqlite'
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { lastErrorText } from '../database/mesh-store.ts'
import {
  CONTROL_PRIORITIES,
  queueUsage,
  strangersUsage,
  UNSETTLED_INBOUND_SQL,
} from '../database/queue-indexes.ts'
import type { MeshService } from '../mesh-service.ts'

/** What becomes of a message: its handler says so, the rows record it, and its sender is told the outcome. */
export type Verdict =
  /** `idempotent`: it had been committed before. */
  | { outcome: 'committed' | 'idempotent'; frontier?: Frontier; announce?(): void }
  | { outcome: 'retryable'; code?: string; note?: string }
  | {
      outcome: 'rejected'
      code: string
      /** Puts the message into quarantine. */
      reason?: string
      /** The app's word, which another version of it may take back. */
      byApp?: true
      /** Is raised once the sender has been told. */
      error?: unknown
    }

/** Broken or forged messages stay what they are. Any other refusal depends on the versions and the state of today. */
const BROKEN = /^(INVALID_(?!REPLICA_INCARNATION)|MESH_DELIVERY_CONFLICT)/

export const wasBroken = (reason: string | null) => BROKEN.test(reason ?? '')

export const INBOUND_BUSY = Object.freeze({ outcome: 'retryable', code: 'INBOUND_BUSY' })
export const INBOUND_FULL = Object.freeze({ outcome: 'retryable', code: 'INBOUND_FULL' })

/**
 * A message is `received` until it can be applied, and `applying` while one receive holds it. Then it is
 * `app-committed`, `ack-pending` if its answer couldn't leave at once, and `acked` when that has left. One that was
 * `rejected` may be judged anew.
 */
export type InboundState = 'received' | 'applying' | 'app-committed' | 'ack-pending' | 'acked' | 'rejected'

export type InboundKey = Pick<MeshEnvelope, 'senderDeviceId' | 'id'>

export type InboundRow = {
  type: string
  envelopeJson: string
  persistedAt: string
  admittedAt: string | null
  state: InboundState
  lastError: string | null
}

export const DURABLE_INBOUND_TYPES: ReadonlySet<string> = new Set([
  'shape',
  'membership',
  'data-generation',
  'operations',
  'sync-control',
])

export const REPLAYABLE_INBOUND_STATES: InboundState[] = ['received', 'app-committed', 'ack-pending']
export const COMMITTED_INBOUND_STATES: InboundState[] = ['app-committed', 'ack-pending', 'acked']
const ANY_STATE: InboundState[] = ['received', 'applying', ...COMMITTED_INBOUND_STATES, 'rejected']

const SETTLED_INBOUND_MAX_AGE_MS = 30 * 86_400_000
const SETTLED_INBOUND_KEEP = 10_000
/** In bytes, as a multiple of what may wait. */
const SETTLED_INBOUND_SHARE = 4

const INBOUND_CONTROL_EXTRA_ROWS = 1_000
const INBOUND_CONTROL_BYTES_SHARE = 0.25
const INBOUND_SENDER_SHARE = 0.5

const ORDINARY = 3

/** Lower goes first. All but the last class are control messages, which others may be waiting for. */
export const inboundPriority = (type: unknown) => CONTROL_PRIORITIES.get(String(type)) ?? ORDINARY

export const isControlType = (type: string) => inboundPriority(type) < ORDINARY

/**
 * Every change of a stored delivery. Each names the states that it applies to, so that two receives of one message
 * can't undo each other. Only a commit or a rejection waits for the disk: until then the sender keeps the message. A
 * batch's commit needn't, since the app would know the batch again.
 */
export class InboundRows {
  readonly #mesh: MeshService
  /** How many bytes have come since the settled messages were last weighed. */
  #newBytes = 0
  /** Claims that have ended, though the disk had no room to say so. */
  readonly #ended = new Map<string, InboundKey>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get({ senderDeviceId, id }: InboundKey): InboundRow | undefined {
    return this.#mesh.db.selectOne(
      'mesh_inbound WHERE sender_id = ? AND id = ?',
      {
        type: 'text',
        envelopeJson: 'text',
        persistedAt: 'text',
        admittedAt: 'text?',
        state: 'text',
        lastError: 'text?',
      },
      senderDeviceId,
      id,
    ) as InboundRow | undefined
  }

  /** Whether a delivery fits; one that replaces an unsettled row costs only the difference. */
  hasRoom(envelope: MeshEnvelope, text: string, stored?: InboundRow): boolean {
    const { db, authority, settings } = this.#mesh
    const { maxPendingInboundRows, maxPendingInboundBytes } = settings
    const replaced = stored && stored.state !== 'acked' && stored.state !== 'rejected' ? stored : null
    const cost = {
      rows: replaced ? 0 : 1,
      bytes: Buffer.byteLength(text) - Buffer.byteLength(replaced?.envelopeJson ?? ''),
    }
    const ordinary = { rows: maxPendingInboundRows, bytes: maxPendingInboundBytes }
    const reserve = {
      rows: INBOUND_CONTROL_EXTRA_ROWS,
      bytes: maxPendingInboundBytes * INBOUND_CONTROL_BYTES_SHARE,
    }
    const control = isControlType(envelope.type)
    const used = [queueUsage(db, 'inbound-control'), queueUsage(db, 'inbound-ordinary')] as const
    const queue = control ? 'inbound-control' : 'inbound-ordinary'
    const own = authority.members.has(envelope.senderDeviceId)
      ? queueUsage(db, queue, envelope.senderDeviceId)
      : strangersUsage(db, queue, authority.members)
    return (['rows', 'bytes'] as const).every(
      (unit) =>
        used[0][unit] + used[1][unit] + cost[unit] <= ordinary[unit] + (control ? reserve[unit] : 0) &&
        own[unit] + cost[unit] <= INBOUND_SENDER_SHARE * (control ? reserve : ordinary)[unit],
    )
  }

  /** A mailbox copy is stored unopened, and so not admitted. */
  insert(envelope: MeshEnvelope, text: string, admitted: boolean): void {
    const { db, timestamp } = this.#mesh
    const now = timestamp()
    this.#newBytes += text.length
    db.unsynced(() =>
      db.run(
        `INSERT OR IGNORE INTO mesh_inbound (id, sender_id, type, envelope_json, persisted_at, admitted_at)
          VALUES (?, ?, ?, ?, ?, ?)`,
        envelope.id,
        envelope.senderDeviceId,
        envelope.type,
        text,
        now,
        admitted ? now : null,
      ),
    )
  }

  replaceUnadmitted(key: InboundKey, text: string): void {
    const reset = "state = 'received', last_error = NULL, next_attempt_at = 0, retries = 0"
    this.#note(key, ANY_STATE, `envelope_json = ?, ${reset}`, text)
  }

  admit(key: InboundKey): void {
    this.#note(key, ANY_STATE, 'admitted_at = COALESCE(admitted_at, ?)', this.#mesh.timestamp())
  }

  /** True for exactly one of the receives that want to apply a message. */
  claim(key: InboundKey): boolean {
    return this.#note(key, ['received'], "state = 'applying', attempts = attempts + 1, last_error = NULL")
  }

  /** `claimed`: the caller holds the claim, and gives it up. */
  keepWaiting({ senderDeviceId, id }: InboundKey, note: string, claimed: boolean): void {
    const key = { senderDeviceId, id }
    const name = `${senderDeviceId}:${id}`
    if (claimed) this.#ended.set(name, key)
    const state = claimed ? 'applying' : 'received'
    this.#note(key, [state], "state = 'received', applied = 0, last_error = ?", lastErrorText(note))
    if (claimed) this.#ended.delete(name)
  }

  /** Gives up the claims that couldn't be given up when they ended. */
  releaseEnded(): void {
    for (const [name, key] of this.#ended) {
      this.#note(key, ['applying'], "state = 'received'")
      this.#ended.delete(name)
    }
  }

  commit(key: InboundKey): void {
    const assignments = "state = 'app-committed', applied = 1, last_error = NULL, committed_at = ?"
    this.#change(key, ['applying'], assignments, this.#mesh.timestamp())
  }

  reject(key: InboundKey, code: string, from = ANY_STATE): boolean {
    const assignments = "state = 'rejected', applied = 0, last_error = ?, committed_at = ?"
    return this.#change(key, from, assignments, lastErrorText(code), this.#mesh.timestamp())
  }

  /** Takes a message that was refused for a reason that may have passed as a new one. */
  judgeAnew(key: InboundKey): void {
    this.#note(key, ['rejected'], "state = 'received', last_error = NULL, next_attempt_at = 0, retries = 0")
  }

  ackPending(key: InboundKey): void {
    this.#note(key, ['app-committed'], "state = 'ack-pending'")
  }

  acked(key: InboundKey): void {
    this.#note(key, ['app-committed', 'ack-pending'], "state = 'acked', acked_at = ?", this.#mesh.timestamp())
  }

  rejectionAcked(key: InboundKey): void {
    this.#note(key, ['rejected'], 'acked_at = ?', this.#mesh.timestamp())
  }

  makeDue(key: InboundKey): void {
    this.#note(key, REPLAYABLE_INBOUND_STATES, 'next_attempt_at = 0')
  }

  /** The peer's committed messages for which no acknowledgement waits in the outbox. */
  makeUnansweredDue(peerId: string): void {
    this.#mesh.db.run(
      `UPDATE mesh_inbound SET next_attempt_at = 0 WHERE sender_id = ?1 AND state IN ('app-committed','ack-pending')
        AND id NOT IN (SELECT reply_to FROM outbox_index WHERE peer_id = ?1 AND type = 'ack' AND reply_to NOT NULL)`,
      peerId,
    )
  }

  deleteReceived({ senderDeviceId, id }: InboundKey): void {
    const { db } = this.#mesh
    const sql = "DELETE FROM mesh_inbound WHERE sender_id = ? AND id = ? AND state = 'received'"
    db.unsynced(() => db.run(sql, senderDeviceId, id))
  }

  /** The claims of a process that is gone. */
  releaseClaims(): void {
    this.#mesh.db.run(
      `UPDATE mesh_inbound SET state = 'received' WHERE rowid IN ${UNSETTLED_INBOUND_SQL} AND state = 'applying'`,
    )
  }

  pruneSettledInbound(): void {
    const { db, now, settings } = this.#mesh
    const settledAt = 'COALESCE(acked_at,committed_at,persisted_at)'
    const settled = "mesh_inbound INDEXED BY mesh_inbound_settled WHERE state IN ('acked','rejected')"
    db.unsynced(() => {
      db.run(
        `DELETE FROM ${settled} AND ${settledAt} < ?`,
        new Date(now() - SETTLED_INBOUND_MAX_AGE_MS).toISOString(),
      )
      db.run(
        `DELETE FROM mesh_inbound WHERE rowid IN
          (SELECT rowid FROM ${settled} ORDER BY ${settledAt} DESC, id DESC LIMIT -1 OFFSET ${SETTLED_INBOUND_KEEP})`,
      )
      if (this.#newBytes < settings.maxPendingInboundBytes) return
      this.#newBytes = 0
      db.run(
        `DELETE FROM mesh_inbound WHERE rowid IN (SELECT row FROM
          (SELECT rowid AS row, SUM(octet_length(envelope_json)) OVER (ORDER BY ${settledAt} DESC, id DESC) AS bytes
            FROM ${settled}) WHERE bytes > ?)`,
        SETTLED_INBOUND_SHARE * settings.maxPendingInboundBytes,
      )
    })
  }

  #note(key: InboundKey, from: InboundState[], assignments: string, ...values: SQLInputValue[]): boolean {
    return this.#mesh.db.unsynced(() => this.#change(key, from, assignments, ...values))
  }

  #change(key: InboundKey, from: InboundState[], assignments: string, ...values: SQLInputValue[]): boolean {
    const states = from.map((state) => `'${state}'`).join()
    const sql = `UPDATE mesh_inbound SET ${assignments} WHERE sender_id = ? AND id = ? AND state IN (${states})`
    return this.#mesh.db.run(sql, ...values, key.senderDeviceId, key.id) === 1
  }
}
