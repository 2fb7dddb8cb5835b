/*
 * Sends a sealed envelope to its peer and books the next attempt. `deliverOutboxRow` first renews
 * an envelope that has become stale, then sends it directly, then uploads a mailbox copy if one is
 * needed, and last writes the outcome to the row in mesh_outbox. The row stays in place whatever
 * the outcome; an attempt only moves its due time. The stored mailbox expiry carries over between
 * attempts and keeps a copy that is still valid from being uploaded again.
 */
import { hash } from 'node:crypto'
import { fields, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { backOffMs } from '../../core/async/back-off.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { connectErrorCode } from '../../membership/connect/connect-errors.ts'
import { MESH_CLOCK_SKEW_MS } from '../../membership/envelopes/mesh-crypto.ts'
import { checkedEnvelope, type MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { lastErrorText } from '../database/mesh-store.ts'
import { MESH_MAINTENANCE_INTERVAL_MS } from '../mesh-options.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import type { OutboxRow } from './outbox-rows.ts'

const OUTBOX_UNACKED_RETRY_MS = 10_000

const LONGEST_ATTEMPT_MS = 30_000

/** One attempt at one outbox row: directly, and through the Connect mailbox when that failed or went unanswered. */
export class RowDelivery {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** True when the envelope left. The row is due later in both cases. */
  async deliverOutboxRow(row: OutboxRow): Promise<boolean> {
    const { peers, inFlight, now } = this.#mesh
    const { envelope, mailboxExpiresAt } = this.#resealIfStale(row)
    const patienceMs = inFlight.add(row.peerId, row.id, row.envelopeJson.length)
    // All other peers wait for the end of this attempt.
    const limitMs = Math.min(patienceMs, LONGEST_ATTEMPT_MS)
    // The error is wrapped, so that even a rejection with no value counts as a failure.
    const failure = await peers.sendDirect(row.peerId, meshMessage(envelope), limitMs).then(
      () => null,
      (error: unknown) => ({ error }),
    )
    if (failure) inFlight.forget(row.peerId)
    let copy = (mailboxExpiresAt ?? 0) > now() ? { expiresAt: mailboxExpiresAt } : null
    // A first attempt that gets through uploads nothing. On the second, attempts is 1: the row is
    // still here, so a copy goes up even if the direct send works.
    if (!copy && (failure !== null || row.attempts > 0)) copy = await this.#uploadMailboxCopy(row, envelope)
    const options = { mailboxExpiresAt: copy?.expiresAt, patienceMs: failure ? 0 : patienceMs }
    // With a copy in the mailbox a failed direct send isn't booked as an error: the row gets the
    // delay for unanswered messages and no last_error.
    this.scheduleOutboxRetry(row, copy ? null : failure, options)
    return copy !== null || !failure
  }

  scheduleOutboxRetry(
    row: OutboxRow,
    failure: { error: unknown } | null,
    {
      mailboxExpiresAt = null,
      patienceMs = 0,
    }: { mailboxExpiresAt?: number | null; patienceMs?: number } = {},
  ): void {
    const { db, settings, random, now } = this.#mesh
    const attempts = row.attempts + 1
    // Only the input of the back-off stops at 10; the stored count goes on.
    const base = backOffMs(Math.min(attempts, 10), {
      baseMs: settings.retryBaseMs,
      maxMs: MESH_MAINTENANCE_INTERVAL_MS,
    })
    // Failed with a base of 3,000: 3,000 plus up to 999 of jitter, which spreads out rows that
    // failed together. Unanswered with a base of 2,000 and a patience of 25,000: 25,000, as a slow
    // line may need that long.
    const delay = failure
      ? base + Math.floor(random() * Math.max(1, Math.floor(base / 3)))
      : Math.max(OUTBOX_UNACKED_RETRY_MS, base, patienceMs)
    const lastError = failure && lastErrorText(errorMessage(failure.error))
    // Without a failure the last error is cleared, but a null expiry keeps the stored one.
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
    const { crypto, identity, now } = this.#mesh
    const stored = checkedEnvelope(JSON.parse(row.envelopeJson))
    const oldPolicy = (stored.deliveryPolicy?.revision ?? 0) < (crypto.deliveryPolicy()?.revision ?? 0)
    // Peers refuse what was written in their future, as by a clock that has been set back since.
    const timely =
      timestampMs(stored.createdAt) <= now() + MESH_CLOCK_SKEW_MS && timestampMs(stored.expiresAt) > now()
    if (!oldPolicy && timely) return { ...row, envelope: stored }
    const envelope = crypto.resealLocal(stored, identity)
    // The mailbox copy holds the old envelope, so its expiry goes. Storing the new text lets the
    // next attempt send the same envelope.
    this.#update(row, 'envelope_json = ?, mailbox_expires_at = NULL', JSON.stringify(envelope))
    return { envelope, mailboxExpiresAt: null }
  }

  /** Null when there is no copy; one that names no expiry is uploaded again with the next attempt. */
  async #uploadMailboxCopy(
    row: OutboxRow,
    envelope: MeshEnvelope,
  ): Promise<{ expiresAt: number | null } | null> {
    const { connect, authority, replay, report, life } = this.#mesh
    if (life.stopping || !connect?.mailboxDelivery()) return null
    // What fails in here, the authority check included, ends as null, so that the caller still
    // books the retry.
    try {
      authority.checkRemoteAuthority(row.peerId)
      // The same envelope gives the same key on each upload, while a resealed one with other
      // content gets its own.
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
      if (connectErrorCode(error) === 'MAILBOX_DELIVERY_OFF') authority.refreshAuthority()
      else report.noteError(error)
      return null
    }
  }

  /**
   * `assignments` goes into the SQL as it is, so pass only fixed text; its values bind before id
   * and peer.
   */
  #update({ id, peerId }: OutboxRow, assignments: string, ...values: (string | number | null)[]): void {
    this.#mesh.db.run(
      `UPDATE mesh_outbox SET ${assignments} WHERE id = ? AND peer_id = ?`,
      ...values,
      id,
      peerId,
    )
  }
}
