import { hash } from 'node:crypto'
import { fields, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { backOffMs } from '../../core/async/back-off.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { connectErrorCode, isOfflineLike } from '../../membership/connect/connect-errors.ts'
import { OFFLINE_STATE } from '../../membership/connect/service-status.ts'
import { MESH_CLOCK_SKEW_MS } from '../../membership/envelopes/mesh-crypto.ts'
import { checkedEnvelope, type MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { lastErrorText } from '../database/mesh-store.ts'
import { MESH_MAINTENANCE_INTERVAL_MS } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import { type OutboxRow, outboxRow } from './outbox-rows.ts'

const OUTBOX_FLUSH_PAGE = 500
/** After this, the next pass sends a row again that nobody has answered. */
const OUTBOX_UNACKED_RETRY_MS = 10_000
const LONGEST_ATTEMPT_MS = 30_000
/** They wait while a peer has as much on its way as its line carries. */
const BULKY_TYPES = new Set(['operations', 'shape', 'sync-control'])
const BULKY_TYPES_SQL = `(${[...BULKY_TYPES].map((type) => `'${type}'`).join()})`

type RowKey = { id: string; peerId: string }

/** One pass over the outbox. It goes on while a batch can be formed or an online peer has rows that it has not tried. */
export class FlushPass {
  readonly #mesh: MeshService
  readonly #onAckLeft: (row: OutboxRow) => void
  readonly #slice = new TimeSlice()
  /** A row that was tried is due after this time, so no page selects it again. */
  #dueBy: number
  #connectAway = false

  constructor(mesh: MeshService, onAckLeft: (row: OutboxRow) => void) {
    this.#mesh = mesh
    this.#onAckLeft = onAckLeft
    this.#dueBy = mesh.now()
  }

  async run(): Promise<void> {
    for (let firstPage = true; this.#goesOn; firstPage = false) {
      const batched = await this.#batchPendingOperations()
      const rows = this.#goesOn ? this.#dueRows(firstPage) : []
      if (!batched && rows.length === 0) break
      await this.#inParallel(rows, async (row) => {
        if (this.#goesOn) await this.#deliver(row)
        return this.#goesOn
      })
    }
    this.#mesh.report.settle()
  }

  /**
   * For the end of the Mesh. A device that has just gone still seems to take what it is sent, and it would miss that
   * until this device is back: only a second attempt leaves a copy in the mailbox.
   */
  async leaveCopies(): Promise<void> {
    const { db, connect, pending, peers, now } = this.#mesh
    if (!connect?.mailboxDelivery()) return
    for (const peerId of pending.peers()) if (peers.has(peerId)) pending.batchNext(peerId)
    const rows = db.all(
      `SELECT id, mesh_outbox.peer_id AS peerId FROM (
        SELECT row, type <> 'operations' AS later FROM outbox_index
          WHERE attempts < 2 AND type <> 'ack' AND peer_id IN (SELECT value FROM json_each(?))
          ORDER BY later, row LIMIT ${OUTBOX_FLUSH_PAGE}
      ) AS sent CROSS JOIN mesh_outbox ON mesh_outbox.rowid = sent.row ORDER BY sent.later, sent.row`,
      { id: 'text', peerId: 'text' },
      JSON.stringify(peers.ids()),
    )
    await this.#inParallel(rows, async ({ id, peerId }) => {
      const row = outboxRow(db, id, peerId)
      if (!row || (row.type === 'operations' && !peers.takesOperations(peerId))) return true
      const { envelope, mailboxExpiresAt } = this.#resealIfStale(row)
      if ((mailboxExpiresAt ?? 0) > now()) return true
      const copy = await this.#uploadMailboxCopy(row, envelope)
      if (copy) db.unsynced(() => this.#update(row, 'mailbox_expires_at = ?', copy.expiresAt))
      return copy !== null
    })
  }

  get #goesOn(): boolean {
    return !this.#mesh.life.stopping && !this.#connectAway
  }

  async #batchPendingOperations(): Promise<boolean> {
    let batched = false
    for (const peerId of this.#mesh.pending.peers()) {
      if (this.#slice.used) await this.#slice.next()
      if (this.#goesOn && (await this.#mayReach(peerId)) && this.#mesh.pending.batchNext(peerId))
        batched = true
    }
    return batched
  }

  /** What a peer can't take now is left out, or it would fill every page. */
  #dueRows(firstPage: boolean): RowKey[] {
    const { db, peers, now } = this.#mesh
    this.#dueBy = Math.min(this.#dueBy, now())
    const taking = peers.ids().filter((deviceId) => this.#takesEdits(deviceId))
    const online = peers.online().map(({ deviceId }) => deviceId)
    const full = peers.ids().filter((deviceId) => peers.get(deviceId)?.link.isFull)
    return db.all(
      `SELECT id, mesh_outbox.peer_id AS peerId FROM (
        SELECT row, attempts FROM outbox_index WHERE next_attempt_at <= ?
          AND (type <> 'operations' OR peer_id IN (SELECT value FROM json_each(?)))
          AND (type NOT IN ${BULKY_TYPES_SQL} OR peer_id NOT IN (SELECT value FROM json_each(?)))
          AND (? OR attempts = 0 OR peer_id IN (SELECT value FROM json_each(?)))
          ORDER BY attempts, row LIMIT ${OUTBOX_FLUSH_PAGE}
      ) AS due CROSS JOIN mesh_outbox ON mesh_outbox.rowid = due.row ORDER BY due.attempts, due.row`,
      { id: 'text', peerId: 'text' },
      this.#dueBy,
      JSON.stringify(taking),
      JSON.stringify(full),
      Number(firstPage),
      JSON.stringify(online),
    )
  }

  #takesEdits(peerId: string): boolean {
    const { peers } = this.#mesh
    return peers.takesOperations(peerId) && !peers.get(peerId)?.link.isFullForEdits
  }

  /** A worker takes no more rows when its task has answered false. */
  async #inParallel(rows: RowKey[], task: (row: RowKey) => Promise<boolean>): Promise<void> {
    const waiting = rows.values()
    const work = async () => {
      for (const row of waiting) {
        if (this.#slice.used) await this.#slice.next()
        if (!(await task(row))) return
      }
    }
    const workers = Array.from(
      { length: Math.min(this.#mesh.settings.maxConcurrentSends, rows.length) },
      work,
    )
    const failed = (await Promise.allSettled(workers)).find((worker) => worker.status === 'rejected')
    if (failed) throw failed.reason
  }

  async #deliver({ id, peerId }: RowKey): Promise<void> {
    const { db, peers, remoteAuthority } = this.#mesh
    const allowed = await this.#mayReach(peerId)
    // Read only now: an acknowledgement or a new generation may have taken the row meanwhile.
    const row = outboxRow(db, id, peerId)
    if (!row) return
    if (!allowed) {
      const error = remoteAuthority.peerMembershipError(peerId)
      if (error) this.#scheduleOutboxRetry(row, { error })
      return
    }
    if (row.type === 'operations' && !this.#takesEdits(peerId)) return
    if (BULKY_TYPES.has(row.type) && peers.get(peerId)?.link.isFull) return
    if ((await this.#deliverOutboxRow(row)) && row.type === 'ack') this.#onAckLeft(row)
  }

  async #mayReach(peerId: string): Promise<boolean> {
    const { remoteAuthority, report } = this.#mesh
    try {
      await remoteAuthority.assertRemoteAuthority(peerId)
      return true
    } catch (error) {
      const membershipError = remoteAuthority.peerMembershipError(peerId)
      if (isOfflineLike(error)) {
        // Every further row would wait for the same failing check.
        this.#connectAway = true
        report.fail(error)
      } else if (membershipError) report.status(OFFLINE_STATE, membershipError)
      else throw error
      return false
    }
  }

  /** True when the envelope left. The row is due later in both cases. */
  async #deliverOutboxRow(row: OutboxRow): Promise<boolean> {
    const { peers, now } = this.#mesh
    const link = peers.get(row.peerId)?.link
    const { envelope, mailboxExpiresAt } = this.#resealIfStale(row)
    const patienceMs = link?.noteSending(row) ?? 0
    // All other peers wait for the end of this attempt.
    const limitMs = Math.min(patienceMs, LONGEST_ATTEMPT_MS)
    const failure = await peers.sendDirect(row.peerId, meshMessage(envelope), limitMs).then(
      () => null,
      (error: unknown) => ({ error }),
    )
    if (failure) link?.forgetSent()
    let copy = (mailboxExpiresAt ?? 0) > now() ? { expiresAt: mailboxExpiresAt } : null
    const needsCopy = !copy && (failure !== null || row.attempts > 0)
    if (needsCopy && !this.#mesh.life.stopping) copy = await this.#uploadMailboxCopy(row, envelope)
    const options = { mailboxExpiresAt: copy?.expiresAt, patienceMs: failure ? 0 : patienceMs }
    this.#scheduleOutboxRetry(row, copy ? null : failure, options)
    return copy !== null || !failure
  }

  #scheduleOutboxRetry(
    row: OutboxRow,
    failure: { error: unknown } | null,
    {
      mailboxExpiresAt = null,
      patienceMs = 0,
    }: { mailboxExpiresAt?: number | null; patienceMs?: number } = {},
  ): void {
    const { db, settings, random, now } = this.#mesh
    const attempts = row.attempts + 1
    const base = backOffMs(Math.min(attempts, 10), {
      baseMs: settings.retryBaseMs,
      maxMs: MESH_MAINTENANCE_INTERVAL_MS,
    })
    const delay = failure
      ? base + Math.floor(random() * Math.max(1, Math.floor(base / 3)))
      : Math.max(OUTBOX_UNACKED_RETRY_MS, base, patienceMs)
    const lastError = failure && lastErrorText(errorMessage(failure.error))
    db.unsynced(() =>
      this.#update(
        row,
        `attempts = ?, next_attempt_at = ?, last_error = ?,
          mailbox_expires_at = COALESCE(?, mailbox_expires_at)`,
        attempts,
        now() + delay,
        lastError,
        mailboxExpiresAt,
      ),
    )
  }

  #resealIfStale(row: OutboxRow): { envelope: MeshEnvelope; mailboxExpiresAt: number | null } {
    const { crypto, authority, identity, now } = this.#mesh
    const stored = checkedEnvelope(JSON.parse(row.envelopeJson))
    const oldPolicy = (stored.deliveryPolicy?.revision ?? 0) < (authority.deliveryPolicy?.revision ?? 0)
    // Peers refuse what was written in their future, as by a clock that has been set back since.
    const timely =
      timestampMs(stored.createdAt) <= now() + MESH_CLOCK_SKEW_MS && timestampMs(stored.expiresAt) > now()
    if (!oldPolicy && timely) return { ...row, envelope: stored }
    const envelope = crypto.resealLocal(stored, identity)
    this.#update(row, 'envelope_json = ?, mailbox_expires_at = NULL', JSON.stringify(envelope))
    return { envelope, mailboxExpiresAt: null }
  }

  /** Null when there is no copy; one that names no expiry is uploaded again with the next attempt. */
  async #uploadMailboxCopy(
    row: OutboxRow,
    envelope: MeshEnvelope,
  ): Promise<{ expiresAt: number | null } | null> {
    const { connect, remoteAuthority, replay, report } = this.#mesh
    if (!connect?.mailboxDelivery()) return null
    try {
      remoteAuthority.checkRemoteAuthority(row.peerId)
      const idempotencyKey = hash('sha256', JSON.stringify(envelope))
      const { expiresAt } = fields(
        await connect.uploadMailbox({ recipientDeviceId: row.peerId, envelope, idempotencyKey }),
      )
      const expiry = timestampMs(expiresAt)
      if (!Number.isFinite(expiry)) return { expiresAt: null }
      replay.markMailbox(row.replayPageId, new Date(expiry).toISOString())
      return { expiresAt: expiry }
    } catch (error) {
      // The owner's new policy comes with the next control check.
      if (connectErrorCode(error) === 'MAILBOX_DELIVERY_OFF') remoteAuthority.refreshAuthority()
      else report.noteError(error)
      return null
    }
  }

  #update({ id, peerId }: OutboxRow, assignments: string, ...values: (string | number | null)[]): void {
    this.#mesh.db.run(
      `UPDATE mesh_outbox SET ${assignments} WHERE id = ? AND peer_id = ?`,
      ...values,
      id,
      peerId,
    )
  }
}
