import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { CoalescedRun } from '../../core/async/coalesced-run.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import { isOfflineLike } from '../../membership/connect/connect-errors.ts'
import type { MeshEnvelope, MeshMessageType } from '../../membership/envelopes/mesh-envelope.ts'
import type { Verdict } from '../inbound/inbound-rows.ts'
import { RECEIPTS_FULL, upgradeRequired } from '../inbound/operations-handler.ts'
import type { SyncControlKind } from '../inbound/sync-control.ts'
import type { Payload } from '../mesh-context.ts'
import { MeshError, meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { meshMessage } from '../peers/peer-link.ts'
import { FlushPass } from './flush-pass.ts'
import { deleteOutboxRow, insertOutboxRow, isQueued, type OutboxRow, outboxRow } from './outbox-rows.ts'

export type OutgoingMessage = { type: MeshMessageType; payload: unknown; peerId: string }
export type QueuedMessage = { id: string; peerId: string }

/** What a sender is told. */
type Answer = Exclude<Verdict, { outcome: 'retryable' }>

function checkDisposition({ id, outcome = 'committed', code }: Payload): {
  id: string
  refusal: string | null
} {
  const validCode = code === undefined || (typeof code === 'string' && code.length <= 80)
  const validOutcome = outcome === 'committed' || outcome === 'idempotent' || outcome === 'rejected'
  if (typeof id !== 'string' || !validCode || !validOutcome) {
    throw meshRejected('INVALID_DISPOSITION', 'Mesh delivery disposition is invalid')
  }
  return { id, refusal: outcome === 'rejected' ? code || 'REJECTED' : null }
}

/**
 * The sending half. A message is stored before its first attempt. It then waits for its next attempt, is on its way
 * directly, or also lies in the Connect mailbox, and in each case stays here until the peer has acknowledged it. Only an
 * acknowledgement itself goes as soon as it has left.
 *
 * What always holds: a row's id and content never change, so sending it twice does no harm; and whatever is
 * dropped or refused is brought by catch-up, since edits are true only in the app's own history.
 */
export class MeshOutbox {
  readonly #mesh: MeshService
  readonly #flushes = new CoalescedRun(() => this.#newPass().run())
  /** Peers for which an acknowledgement found no room. */
  readonly #overflowed = new Set<string>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Takes part in the caller's transaction. A message that waits under the same id already stays as it is. */
  queueDurable(type: MeshMessageType, payload: unknown, peerId: string, givenId?: string): QueuedMessage {
    const { db, peers, crypto, identity } = this.#mesh
    peers.recipient(peerId)
    const id = givenId ?? (type === 'membership' ? this.#membershipId(payload, peerId) : undefined)
    const envelope = crypto.seal({ type, payload, id, senderIdentity: identity })
    if (!insertOutboxRow(db, envelope, peerId)) {
      throw new MeshError('SYNC_BACKPRESSURE', 'Durable Mesh outbox is full; applying backpressure')
    }
    return { id: envelope.id, peerId }
  }

  queueDurableAll(messages: readonly OutgoingMessage[]): QueuedMessage[] {
    return this.#mesh.db.transaction(() =>
      messages.map(({ type, payload, peerId }) => this.queueDurable(type, payload, peerId)),
    )
  }

  async sendDurable(
    type: MeshMessageType,
    payload: unknown,
    peerId: string,
  ): Promise<{ id: string; queued: boolean }> {
    const { id } = this.queueDurable(type, payload, peerId)
    await this.flush()
    return { id, queued: this.#mesh.life.stopping || isQueued(this.#mesh.db, id, peerId) }
  }

  async sendToAll(type: MeshMessageType, payload: unknown, peerIds: string[]): Promise<void> {
    this.queueDurableAll(peerIds.map((peerId) => ({ type, payload, peerId })))
    if (peerIds.length > 0) await this.flush()
  }

  async flush(): Promise<void> {
    if (!this.#mesh.life.stopping) await this.#flushes.run()
  }

  /** A failure becomes the status. */
  flushSoon(): void {
    this.flush().catch(this.#mesh.report.fail)
  }

  settled(): Promise<void> {
    return this.#flushes.settled()
  }

  /** Leaves in the mailbox what the peers may not have got. */
  leaveCopies(): Promise<void> {
    return this.#newPass().leaveCopies()
  }

  /** Answers a delivery, directly or else through the outbox. True when the answer has left. */
  async sendAck(delivery: MeshEnvelope, answer: Answer): Promise<boolean> {
    const { db, peers, settings } = this.#mesh
    const peerId = delivery.senderDeviceId
    const envelope = this.#sealAck(delivery.id, answer)
    if (!envelope) return false
    try {
      await peers.sendDirect(peerId, meshMessage(envelope))
      return true
    } catch {
      // The outbox has the mailbox, and its row records what goes wrong.
    }
    const replies = "outbox_index WHERE peer_id = ? AND type = 'ack'"
    if (!peers.has(peerId) || db.has(`${replies} AND reply_to = ?`, peerId, delivery.id)) return false
    if (db.count(replies, peerId) >= settings.maxQueuedDispositionsPerPeer) {
      this.#overflowed.add(peerId)
      return false
    }
    db.unsynced(() => insertOutboxRow(db, envelope, peerId, { replyTo: delivery.id }))
    await this.flush()
    return !isQueued(db, envelope.id, peerId)
  }

  /** Settles a message that a peer has answered. */
  async receiveAck(envelope: MeshEnvelope, payload: Payload): Promise<void> {
    const { db, report, quarantine, currentGeneration } = this.#mesh
    const { senderDeviceId: senderId } = envelope
    const setAside = (reason: string) =>
      quarantine({ generation: payload.dataGeneration, senderId, envelope, reason })
    if (payload.syncProtocol !== SYNC_PROTOCOL_VERSION) {
      setAside('incompatible-ack-protocol')
      report.status('upgrade required')
      throw upgradeRequired()
    }
    if (payload.dataGeneration && payload.dataGeneration !== currentGeneration()) return setAside('stale-ack')
    const { id, refusal } = checkDisposition(payload)
    const row = outboxRow(db, id, senderId)
    if (this.#mesh.peers.get(senderId)?.link.noteAnswer(id)) this.#mesh.defer(() => this.flush())
    if (refusal === null) await this.#accepted(envelope, row, payload.frontier)
    else await this.#refused(senderId, id, row, refusal)
  }

  /** The payload of a `sync-control` message. */
  control<Kind extends SyncControlKind, Fields extends object>(kind: Kind, fields: Fields) {
    return {
      syncProtocol: SYNC_PROTOCOL_VERSION,
      kind,
      dataGeneration: this.#mesh.currentGeneration(),
      ...fields,
    }
  }

  async #accepted(
    { senderDeviceId: peerId, createdAt }: MeshEnvelope,
    row: OutboxRow | undefined,
    frontier: unknown,
  ): Promise<void> {
    const { db, snapshotSender, frontiers, replay, catchUp, report, defer } = this.#mesh
    // A manifest stays in the outbox until its chunks are queued: after a restart, its next acknowledgement goes on.
    if (row?.type === 'sync-control') await snapshotSender.releaseSnapshotChunks(row)
    if (row) db.unsynced(() => deleteOutboxRow(db, row.id, peerId))
    if (frontier) {
      const known = frontiers.saveFrontier(peerId, frontier, createdAt)
      const { schedule } = replay.acknowledge(peerId, known)
      if (schedule || catchUp.hasWaited(peerId)) defer(() => catchUp.catchUpPeer(peerId))
      await frontiers.compactOutbound()
    }
    report.settle()
  }

  async #refused(peerId: string, id: string, row: OutboxRow | undefined, code: string): Promise<void> {
    const { db, identity, replay, refusedPages, snapshotTransfers, snapshotSender, snapshotReceiver } =
      this.#mesh
    const { announcements, catchUp, report, defer } = this.#mesh
    const control = row?.type === 'sync-control' ? snapshotSender.openOwn(row) : {}
    const snapshotId = db.transaction(() => {
      deleteOutboxRow(db, id, peerId)
      this.#mesh.shapeDeliveries.forgetRejected(peerId, id)
      replay.clear(peerId)
      // Catch-up sends a refused page again and again, and a rejected snapshot has hundreds of chunks under way.
      const rejected = snapshotSender.rejectOutgoingSnapshot(peerId, id, control)
      const repeated = row?.replayPageId
        ? !refusedPages.note(peerId)
        : control.kind === 'snapshot-chunk' && !rejected
      if (!repeated) {
        const envelope = row ? JSON.parse(row.envelopeJson) : { id }
        const generation = this.#mesh.currentGeneration()
        this.#mesh.quarantine({
          generation,
          senderId: identity.deviceId,
          envelope,
          reason: `remote-rejected:${code}`,
        })
      }
      return rejected
    })
    if (control.kind === 'snapshot-request') {
      await snapshotReceiver.rejectIncomingSnapshot(peerId, control.snapshotId, `remote-rejected:${code}`)
    }
    if (control.kind === 'shape-activated' && code === 'INVALID_SHAPE_ACTIVATION')
      defer(() => announcements.onRefused(peerId, control), report.noteError)
    if (code === RECEIPTS_FULL) defer(() => catchUp.catchUpPeer(peerId))
    // The next refresh pass releases it otherwise.
    if (snapshotId) await snapshotTransfers.releaseUnretainedSnapshot(snapshotId).catch(() => {})
    report.settle(snapshotId ? `Peer rejected snapshot ${snapshotId}: ${code}` : report.lastError)
  }

  /** The roster is said again at each start. For a device that is away for months, it must not pile up. */
  #membershipId(payload: unknown, peerId: string): string {
    return `membership-${canonicalSha256({ payload, peerId, epoch: this.#mesh.authority.workspace.epoch })}`
  }

  #sealAck(id: string, answer: Answer): MeshEnvelope | null {
    const { crypto, identity, currentGeneration } = this.#mesh
    const payload = {
      id,
      syncProtocol: SYNC_PROTOCOL_VERSION,
      dataGeneration: currentGeneration(),
      outcome: answer.outcome,
      ...(answer.outcome === 'rejected'
        ? { code: answer.code.slice(0, 80) || 'REJECTED' }
        : answer.frontier && { frontier: answer.frontier }),
    }
    try {
      return crypto.seal({ type: 'ack', payload, senderIdentity: identity })
    } catch (error) {
      if (isOfflineLike(error)) return null
      throw error
    }
  }

  #newPass(): FlushPass {
    return new FlushPass(this.#mesh, (row) => this.#ackLeft(row))
  }

  #ackLeft({ id, peerId, replyTo }: OutboxRow): void {
    const { db, inboundRows } = this.#mesh
    db.unsynced(() => {
      deleteOutboxRow(db, id, peerId)
      if (replyTo !== null) inboundRows.acked({ senderDeviceId: peerId, id: replyTo })
      if (this.#overflowed.delete(peerId)) inboundRows.makeUnansweredDue(peerId)
    })
  }
}
