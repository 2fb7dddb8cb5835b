/*
 * Feeds stored messages back through `receiveEnvelope` as route `replay` and sorts each outcome
 * into applied, rejected or still waiting. A pass first frees ended claims, then tries the control
 * messages, then the ordinary ones that are due, and lastly prunes settled rows. `wakes` links it
 * to `MeshInbound`, which raises it when something changes: a pass that sees a new value ignores
 * the delays.
 */
import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { errorCodeOf, isMeshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import {
  DURABLE_INBOUND_TYPES,
  type InboundKey,
  type InboundRow,
  inboundPriority,
  isControlType,
  REPLAYABLE_INBOUND_STATES,
} from './inbound-rows.ts'

const INBOUND_RETRY_BASE_MS = 1_000
const INBOUND_RETRY_MAX_MS = 300_000
/** By then the sender would have sent it again. */
const STRANGERS_MAIL_MAX_AGE_MS = 7 * 86_400_000
/**
 * Must name the same states as `REPLAYABLE_INBOUND_STATES`, against which `#replay` checks each
 * row again.
 */
const REPLAYABLE = "state IN ('received','app-committed','ack-pending')"

export type ReplayCounts = { applied: number; rejected: number; retryable: number; scanned: number }

/** Tries the stored messages again: control messages in every pass and first, the others with a growing delay. */
export class InboundReplay {
  /** Counts the changes that may let a waiting message pass. It starts ahead, so the first pass tries them all. */
  wakes = 1
  #wakesSeen = 0
  readonly #mesh: MeshService
  readonly #passes = new SerialQueue()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  run(): Promise<ReplayCounts> {
    return this.#passes.run(() => this.#pass())
  }

  async #pass(): Promise<ReplayCounts> {
    const { life, inboundRows: rows, now } = this.#mesh
    const counts = { applied: 0, rejected: 0, retryable: 0, scanned: 0 }
    const slice = new TimeSlice()
    const replay = async (key: InboundKey) => {
      if (slice.used) await slice.next()
      const result = life.stopping ? null : await this.#replay(key)
      if (!result) return
      counts.scanned += 1
      counts[result] += 1
    }
    if (life.stopping) return counts
    // Comes before the selection, which passes over rows still marked `applying`.
    rows.releaseEnded()
    const control = this.#waiting(Number.MAX_SAFE_INTEGER).filter(({ type }) => isControlType(type))
    for (const key of control.sort(
      (left, right) => inboundPriority(left.type) - inboundPriority(right.type),
    )) {
      await replay(key)
    }
    // Read only after the control messages: each one that commits raises `wakes`, so the ordinary
    // messages behind it are tried in this same pass.
    const dueBy = this.wakes === this.#wakesSeen ? now() : Number.MAX_SAFE_INTEGER
    this.#wakesSeen = this.wakes
    for (const key of this.#waiting(dueBy).filter(({ type }) => !isControlType(type))) {
      const wakes = this.wakes
      await replay(key)
      if (life.stopping) return counts
      // A wake during the attempt may have removed the obstacle, so the message then gets no added
      // delay.
      if (this.wakes === wakes) this.#backOff(key)
    }
    rows.pruneSettledInbound()
    return counts
  }

  /** In order of arrival. Only the index and the first columns are read, not the envelopes. */
  #waiting(dueBy: number): (InboundKey & { type: string })[] {
    return this.#mesh.db.all(
      `SELECT id, sender_id AS senderDeviceId, type FROM mesh_inbound INDEXED BY mesh_inbound_due
        WHERE ${REPLAYABLE} AND next_attempt_at <= ? ORDER BY rowid`,
      { id: 'text', senderDeviceId: 'text', type: 'text' },
      dueBy,
    )
  }

  /** Null for a message that only waited for its acknowledgement to leave. */
  async #replay(key: InboundKey): Promise<'applied' | 'rejected' | 'retryable' | null> {
    const { inboundRows: rows, inbound } = this.#mesh
    const stored = rows.get(key)
    if (!stored || !REPLAYABLE_INBOUND_STATES.includes(stored.state)) return null
    const envelope = JSON.parse(stored.envelopeJson)
    const result = await inbound.receiveEnvelope(meshMessage(envelope), key.senderDeviceId, 'replay').then(
      ({ outcome } = { outcome: 'retryable' }) => {
        if (!DURABLE_INBOUND_TYPES.has(stored.type)) rows.deleteReceived(key)
        return outcome === 'committed' || outcome === 'idempotent' ? 'applied' : outcome
      },
      (error) => this.#noteFailure(key, stored, error),
    )
    return stored.state === 'received' ? result : null
  }

  #noteFailure(
    key: InboundKey,
    { envelopeJson, persistedAt }: InboundRow,
    error: unknown,
  ): 'rejected' | 'retryable' {
    const { db, inboundRows: rows, report, quarantine, now } = this.#mesh
    const text = errorCodeOf(error) || errorMessage(error)
    report.noteError(error)
    // `Math.abs` makes a stamp over seven days in the future count as old too, as after a clock
    // was set back.
    const isOld = Math.abs(now() - timestampMs(persistedAt)) > STRANGERS_MAIL_MAX_AGE_MS
    // An unknown sender's message waits while its membership may still arrive: after three days it
    // is kept, after eight it is rejected.
    if (!isMeshRejected(error) && !(text === 'MESH_MEMBER_UNKNOWN' && isOld)) {
      rows.keepWaiting(key, text, false)
      return 'retryable'
    }
    db.transaction(() => {
      // Only a row still `received` is rejected: one that is committed stays so, and one that
      // `#handle` has already rejected isn't quarantined twice.
      if (!rows.reject(key, text, ['received'])) return
      const envelope = JSON.parse(envelopeJson)
      quarantine({ senderId: key.senderDeviceId, envelope, reason: `rejected-before-admission:${text}` })
    })
    return 'rejected'
  }

  /**
   * The delay doubles with `retries` as it was before this update: 1 s at 0, 8 s at 3, 256 s at 8,
   * and from 9 on the limit of 300 s in place of 512. The random factor spreads out messages that
   * failed together. A row that was settled meanwhile no longer matches and stays untouched.
   */
  #backOff({ senderDeviceId, id }: InboundKey): void {
    const { db, now, random } = this.#mesh
    db.unsynced(() =>
      db.run(
        `UPDATE mesh_inbound SET retries = retries + 1, next_attempt_at =
          CAST(? + ? * min(${INBOUND_RETRY_MAX_MS}, ${INBOUND_RETRY_BASE_MS} << min(retries, 16)) AS INTEGER)
          WHERE sender_id = ? AND id = ? AND ${REPLAYABLE}`,
        now(),
        1 + random() / 3,
        senderDeviceId,
        id,
      ),
    )
  }
}
