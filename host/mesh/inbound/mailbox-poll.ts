/*
 * Moves mailbox entries into the inbound rows page by page and then lets the replay apply them.
 * For each page the order matters: store the entries, acknowledge those that needn't stay, and
 * only then save the cursor, so a failure on the way repeats the page instead of skipping it. The
 * cursor and a mark for entries left behind are kept as meta values in the database for later
 * polls. An `admissionOnly` poll skips the replay and takes just the owner's generation admissions
 * from stored membership messages.
 */
import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { isRefusedForGood } from '../../membership/connect/connect-errors.ts'
import type { ConnectMeshAdapter, MailboxEntry } from '../../membership/connect/connect-mesh-adapter.ts'
import { checkedEnvelope, type MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { errorCodeOf, isMeshRejected, meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import { inboundPriority, type Verdict } from './inbound-rows.ts'

const { mailboxPageItems } = SYNC_WIRE_LIMITS

export type PollOptions = {
  pageSize?: number
  maxPages?: number
  /**
   * Also limits how many stored membership messages an `admissionOnly` poll looks through.
   */
  maxEntries?: number
  /** Opens nothing but the owner's word on the generations of earlier keys. */
  admissionOnly?: boolean
}

type StoredPage = { acknowledged: string[]; deferred: boolean; applied: number; rejected: number }

/** `stored` waits here for its replay, and a `repeat` was settled before. */
type EntryOutcome = Verdict['outcome'] | 'stored' | 'repeat'

/**
 * Fetches what peers left in the Connect mailbox, and works through all that is stored.
 *
 * Connect may forget a message as soon as it is on this disk, still unopened. It is admitted later, when `MeshInbound`
 * has opened it. One that finds no room here stays in the mailbox for a later poll.
 */
export class MailboxPoll {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async pollMailbox({
    pageSize = mailboxPageItems,
    maxPages = 8,
    maxEntries = 2_000,
    admissionOnly = false,
  }: PollOptions = {}) {
    const { connect, inbound } = this.#mesh
    if (!connect) return { ...(await inbound.replayInbound()), pages: 0, more: false }
    await connect.assertControl()
    const { applied, rejected, ...read } = await this.#readPages(connect, {
      pageSize,
      maxPages,
      maxEntries,
      admissionOnly,
    })
    if (admissionOnly) {
      await this.#takeAdmissions(maxEntries)
      return { ...read, admissionOnly }
    }
    const replayed = await inbound.replayInbound()
    // `read` comes second, so `scanned` counts mailbox entries here, not replayed rows. `applied`
    // and `rejected` are sums: one repeat settled while reading and four messages replayed give
    // `applied` 5.
    return {
      ...replayed,
      ...read,
      applied: applied + replayed.applied,
      rejected: rejected + replayed.rejected,
    }
  }

  async #readPages(
    connect: ConnectMeshAdapter,
    { pageSize, maxPages, maxEntries, admissionOnly }: Required<PollOptions>,
  ) {
    const { db, life } = this.#mesh
    const counts = { applied: 0, rejected: 0, scanned: 0, pages: 0 }
    const firstCursor = db.meta('mailbox_cursor')
    let cursor = firstCursor
    let deferred = false
    while (counts.pages < maxPages && counts.scanned < maxEntries && !life.stopping) {
      // With `pageSize` 300 and `maxEntries` 2000, six full pages leave 200 to ask for in the
      // seventh.
      const limit = Math.min(pageSize, maxEntries - counts.scanned)
      const { entries, nextCursor } = await connect.listMailboxPage({ limit, cursor }).catch((error) => {
        // Connect may know the place no longer where the last poll ended. The next one begins anew.
        if (isRefusedForGood(error)) db.setMeta('mailbox_cursor', null)
        throw error
      })
      const page = await this.#storePage(entries, { settleRepeats: !admissionOnly })
      for (let start = 0; start < page.acknowledged.length; start += mailboxPageItems) {
        await connect.acknowledgeMailbox(page.acknowledged.slice(start, start + mailboxPageItems))
      }
      counts.pages += 1
      counts.scanned += entries.length
      counts.applied += page.applied
      counts.rejected += page.rejected
      deferred ||= page.deferred
      // Compared before `cursor` is overwritten. An empty page or a cursor that stands still ends
      // the loop, which could otherwise ask for the same page again.
      const moved = entries.length > 0 && nextCursor !== null && nextCursor !== cursor
      cursor = nextCursor
      db.setMeta('mailbox_cursor', cursor)
      if (!moved) break
    }
    // A poll that began midway can't clear the mark, since it hasn't seen the entries before its
    // start.
    if (deferred) db.setMeta('mailbox_deferred', '1')
    else if (firstCursor === null && cursor === null) db.setMeta('mailbox_deferred', null)
    return { ...counts, more: deferred || cursor !== null }
  }

  /** Stores a page unopened. What it returns as acknowledged is on the disk, so Connect may forget it. */
  async #storePage(
    entries: readonly MailboxEntry[],
    { settleRepeats }: { settleRepeats: boolean },
  ): Promise<StoredPage> {
    const priority = ({ envelope }: MailboxEntry) => inboundPriority(fields(envelope).type)
    // Control messages are stored first, so they get the first claim on the room left. The sort is
    // stable, so the mailbox's order holds within a class.
    const ordered = entries.toSorted((left, right) => priority(left) - priority(right))
    const fates: { entry: MailboxEntry; fate: EntryOutcome }[] = []
    // A page holds megabytes: one transaction for all of it would hold the main loop.
    while (fates.length < ordered.length) {
      const slice = new TimeSlice()
      this.#mesh.db.transaction(() => {
        // The length of `fates` is also the index of the next entry. Each transaction stores at
        // least one, however short the slice.
        do {
          const entry = ordered[fates.length]!
          fates.push({ entry, fate: this.#store(entry) })
        } while (fates.length < ordered.length && !slice.used)
      })
      await setTimeout()
    }
    const result: StoredPage = { acknowledged: [], deferred: false, applied: 0, rejected: 0 }
    // Repeats are settled after the transactions, because their receive is asynchronous and the
    // transaction callback isn't.
    for (const { entry, fate } of fates) {
      const settled = fate !== 'repeat' ? fate : settleRepeats ? await this.#settleRepeat(entry) : 'retryable'
      // A rejected entry is acknowledged too, since its copy went into quarantine or its refusal
      // was answered; only `retryable` keeps one in the mailbox. `stored` raises neither count, as
      // the replay counts it later.
      if (settled === 'retryable') result.deferred = true
      else result.acknowledged.push(entry.id)
      if (settled === 'committed') result.applied += 1
      if (settled === 'rejected') result.rejected += 1
    }
    return result
  }

  #store(entry: MailboxEntry): EntryOutcome {
    const { inboundRows: rows, workspaceId } = this.#mesh
    // A malformed entry, or one of another workspace, ends the poll, while a bad envelope is
    // refused alone below.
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
    // An unopened copy never overwrites an admitted row. While that row waits, the replay takes
    // care of it; the later states mean that the sender may still need its answer.
    if (stored?.admittedAt)
      return stored.state === 'received' || stored.state === 'applying' ? 'stored' : 'repeat'
    if (stored && stored.type !== envelope.type) return this.#refuse(entry, 'MESH_DELIVERY_CONFLICT')
    const text = JSON.stringify(envelope)
    // The same text in a rejected row goes on to `replaceUnadmitted`, which makes it `received`
    // again for a new judgement.
    if (stored?.envelopeJson === text && stored.state !== 'rejected') return 'stored'
    if (!rows.hasRoom(envelope, text, stored)) return 'retryable'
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
      return answer?.outcome === 'rejected' ? 'rejected' : 'committed'
    } catch (error) {
      this.#mesh.report.noteError(error)
      // A final refusal takes the copy out of the mailbox; after any other failure it stays for a
      // later poll.
      return isMeshRejected(error) ? this.#refuse(entry, error.code) : 'retryable'
    }
  }

  #refuse({ senderDeviceId, envelope }: MailboxEntry, code: string): 'rejected' {
    this.#mesh.quarantine({ senderId: senderDeviceId, envelope, reason: `mailbox-copy-rejected:${code}` })
    return 'rejected'
  }

  /** Reads ahead in the stored membership messages, which can't be applied before the generation is reached. */
  async #takeAdmissions(limit: number): Promise<void> {
    // The rows stay `received`, so the replay still has the whole message to apply later.
    const { db, crypto, authority, remoteAuthority, verifier, report } = this.#mesh
    const stored = db.all(
      "SELECT envelope_json FROM mesh_inbound WHERE type = 'membership' AND state = 'received' ORDER BY persisted_at, id LIMIT ?",
      { envelope_json: 'text' },
      limit,
    )
    for (const { envelope_json } of stored) {
      // Caught for each row, so that one unreadable message doesn't hold up the admissions behind
      // it.
      try {
        const envelope = checkedEnvelope(JSON.parse(envelope_json))
        remoteAuthority.checkRemoteAuthority(envelope.senderDeviceId)
        const { generationAdmission } = fields(crypto.open(envelope).payload)
        if (!generationAdmission) continue
        if (authority.assertMemberActive(envelope.senderDeviceId).role !== 'owner') {
          throw new Error('Generation admission sender is unauthorized')
        }
        verifier.acceptAdmission(generationAdmission)
      } catch (error) {
        report.noteError(error)
      }
    }
  }
}

/**
 * Rows are keyed by the envelope's sender, so it must equal the sender that the mailbox names;
 * otherwise one device's mail could be filed under another's key. `#store` turns the error into a
 * refusal of this entry alone.
 */
function attributedEnvelope(entry: MailboxEntry): MeshEnvelope {
  const envelope = checkedEnvelope(entry.envelope)
  if (envelope.senderDeviceId !== entry.senderDeviceId) {
    throw meshRejected('MESH_SENDER_MISMATCH', 'Mailbox sender does not match its signed envelope')
  }
  return envelope
}
