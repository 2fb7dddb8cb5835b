/*
 * Takes pages of mailbox entries and decides which of them the mailbox may drop. Entries are first
 * stored in short transactions with their payloads unread. Repeats of settled deliveries then go
 * through the ordinary receive path, so that their sender gets an answer. Broken or conflicting
 * entries are quarantined and acknowledged, while those without room are left for another
 * delivery.
 */
import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import type { MailboxEntry } from '../../membership/connect/connect-mesh-adapter.ts'
import { checkedEnvelope, type MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { errorCodeOf, isMeshRejected, meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import type { Verdict } from './inbound-rows.ts'
import { inboundPriority } from './inbound-rows.ts'

/**
 * `deferred` means that at least one entry was not acknowledged. `applied` counts only repeats
 * that were settled as committed; a newly stored entry is acknowledged but appears in neither
 * count.
 */
export type IntakeResult = { acknowledged: string[]; deferred: boolean; applied: number; rejected: number }

/** `stored` waits here for its replay, and a `repeat` was settled before. */
type EntryOutcome = Verdict['outcome'] | 'stored' | 'repeat'

/** Bounds the inbound work that waits in the database, and stores the pages of the Connect mailbox within that. */
export class InboundIntake {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Stores a page unopened. What it returns as acknowledged is on the disk, so Connect may forget it. */
  async admitPage(entries: readonly MailboxEntry[], { settleRepeats = true } = {}): Promise<IntakeResult> {
    // Lower numbers are stored first and so have the first claim on the room. The sort is stable,
    // which keeps the page's order among entries of equal priority.
    const priority = ({ envelope }: MailboxEntry) => inboundPriority(fields(envelope).type)
    const ordered = entries.toSorted((left, right) => priority(left) - priority(right))
    const fates: { entry: MailboxEntry; fate: EntryOutcome }[] = []
    // A page holds megabytes: one transaction for all of it would hold the main loop.
    while (fates.length < ordered.length) {
      const slice = new TimeSlice()
      // The length of `fates` is also the index of the next entry. The loop stores at least one
      // entry before it looks at the time, so each slice makes progress.
      this.#mesh.db.transaction(() => {
        do {
          const entry = ordered[fates.length]!
          fates.push({ entry, fate: this.#store(entry) })
        } while (fates.length < ordered.length && !slice.used)
      })
      await setTimeout()
    }
    const result: IntakeResult = { acknowledged: [], deferred: false, applied: 0, rejected: 0 }
    for (const { entry, fate } of fates) {
      // When repeats are not to be settled, they count as retryable and stay in the mailbox.
      const settled = fate !== 'repeat' ? fate : settleRepeats ? await this.#settleRepeat(entry) : 'retryable'
      // Only a retryable entry is held back. A rejected one is acknowledged as well, so it doesn't
      // come again with each page.
      if (settled === 'retryable') result.deferred = true
      else result.acknowledged.push(entry.id)
      if (settled === 'committed') result.applied += 1
      if (settled === 'rejected') result.rejected += 1
    }
    return result
  }

  #store(entry: MailboxEntry): EntryOutcome {
    const { inboundRows: rows, workspaceId } = this.#mesh
    // An entry without these basics ends the whole call with an error, whereas a bad envelope
    // below costs only its own entry.
    if (
      !entry.id ||
      !entry.senderDeviceId ||
      entry.envelope === undefined ||
      entry.workspaceId !== workspaceId
    ) {
      throw new Error('Mailbox entry is invalid')
    }
    let envelope: MeshEnvelope
    try {
      envelope = attributedEnvelope(entry)
    } catch (error) {
      return this.#refuse(entry, errorCodeOf(error) || 'INVALID_ENVELOPE')
    }
    const stored = rows.get(envelope)
    // Admitted but not finished means that the replay will still get to it; any other state is
    // settled and needs only an answer.
    if (stored?.admittedAt)
      return stored.state === 'received' || stored.state === 'applying' ? 'stored' : 'repeat'
    if (stored && stored.type !== envelope.type) return this.#refuse(entry, 'MESH_DELIVERY_CONFLICT')
    const text = JSON.stringify(envelope)
    // The identical text is already waiting, so nothing is written. If that row had been rejected,
    // it is put back below, provided there is room.
    if (stored?.envelopeJson === text && stored.state !== 'rejected') return 'stored'
    if (!rows.hasRoom(envelope, text, stored)) return 'retryable'
    // Only a row that was never admitted gets here, so another copy may take its place.
    if (stored) rows.replaceUnadmitted(envelope, text)
    else rows.insert(envelope, text, false)
    return 'stored'
  }

  /** The sender hasn't seen the answer to a delivery that is settled here. */
  async #settleRepeat(entry: MailboxEntry): Promise<EntryOutcome> {
    try {
      const { senderDeviceId: peerId, envelope } = entry
      const message = meshMessage(checkedEnvelope(envelope))
      const answer = await this.#mesh.inbound.receiveEnvelope(message, peerId, 'mailbox')
      // No answer at all counts as committed too; only an explicit rejection doesn't.
      return answer?.outcome === 'rejected' ? 'rejected' : 'committed'
    } catch (error) {
      this.#mesh.report.noteError(error)
      // A Mesh rejection is final and goes to quarantine. After any other error the entry stays in
      // the mailbox and is tried again.
      return isMeshRejected(error) ? this.#refuse(entry, error.code) : 'retryable'
    }
  }

  #refuse({ senderDeviceId, envelope }: MailboxEntry, code: string): 'rejected' {
    this.#mesh.quarantine({ senderId: senderDeviceId, envelope, reason: `mailbox-copy-rejected:${code}` })
    return 'rejected'
  }
}

/**
 * The mailbox names a sender beside the envelope. The two must agree, or the entry is refused
 * before anything is stored under that sender.
 */
function attributedEnvelope(entry: MailboxEntry): MeshEnvelope {
  const envelope = checkedEnvelope(entry.envelope)
  if (envelope.senderDeviceId !== entry.senderDeviceId) {
    throw meshRejected('MESH_SENDER_MISMATCH', 'Mailbox sender does not match its signed envelope')
  }
  return envelope
}
