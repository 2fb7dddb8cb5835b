import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import type { ConnectMeshAdapter } from '../../membership/connect/connect-mesh-adapter.ts'
import { checkedEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import type { MeshService } from '../mesh-service.ts'

const { mailboxPageItems } = SYNC_WIRE_LIMITS

export type PollOptions = {
  pageSize?: number
  maxPages?: number
  maxEntries?: number
  admissionOnly?: boolean
}

/** Fetches what peers left in the Connect mailbox, and works through all that is stored. */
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
    const { db, intake, life } = this.#mesh
    const counts = { applied: 0, rejected: 0, scanned: 0, pages: 0 }
    const firstCursor = db.meta('mailbox_cursor')
    let cursor = firstCursor
    let deferred = false
    while (counts.pages < maxPages && counts.scanned < maxEntries && !life.stopping) {
      const limit = Math.min(pageSize, maxEntries - counts.scanned)
      const { entries, nextCursor } = await connect.listMailboxPage({ limit, cursor })
      const page = await intake.admitPage(entries, { settleRepeats: !admissionOnly })
      for (let start = 0; start < page.acknowledged.length; start += mailboxPageItems) {
        await connect.acknowledgeMailbox(page.acknowledged.slice(start, start + mailboxPageItems))
      }
      counts.pages += 1
      counts.scanned += entries.length
      counts.applied += page.applied
      counts.rejected += page.rejected
      deferred ||= page.deferred
      const moved = entries.length > 0 && nextCursor !== null && nextCursor !== cursor
      cursor = nextCursor
      db.setMeta('mailbox_cursor', cursor)
      if (!moved) break
    }
    if (deferred) db.setMeta('mailbox_deferred', '1')
    else if (firstCursor === null && cursor === null) db.setMeta('mailbox_deferred', null)
    return { ...counts, more: deferred || cursor !== null }
  }

  /** Reads ahead in the stored membership messages, which can't be applied before the generation is reached. */
  async #takeAdmissions(limit: number): Promise<void> {
    const { db, crypto, authority, remoteAuthority, verifier, report } = this.#mesh
    const stored = db.all(
      "SELECT envelope_json FROM mesh_inbound WHERE type = 'membership' AND state = 'received' ORDER BY persisted_at, id LIMIT ?",
      { envelope_json: 'text' },
      limit,
    )
    for (const { envelope_json } of stored) {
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
