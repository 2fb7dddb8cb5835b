/*
 * Processes a peer's answer to a message from this device's outbox. Answers of another protocol or
 * generation go to quarantine; the rest are read as acceptance or refusal, and the outbox row is
 * deleted either way. Acceptance also carries the peer's frontier, which can set off catch-up,
 * while a refusal clears the peer's replay and may end a snapshot in either direction. The row can
 * be gone already when an answer comes twice, so both ways work without it.
 */
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { meshText } from '../database/mesh-fields.ts'
import { meshRejected } from '../mesh-error.ts'
import type { Payload } from '../mesh-options.ts'
import type { MeshService } from '../mesh-service.ts'
import { deleteOutboxRow, type OutboxRow, outboxRow } from '../outbox/outbox-rows.ts'
import { upgradeRequired } from './operations-handler.ts'

/**
 * No outcome means committed, and idempotent counts as accepted too. A rejection with a missing or
 * empty code becomes REJECTED, so a refusal is never null, the value by which receive recognises
 * acceptance.
 */
function checkDisposition({ id, outcome = 'committed', code }: Payload): {
  id: string
  refusal: string | null
} {
  const validCode = code === undefined || (typeof code === 'string' && code.length <= 80)
  if (!validCode || (outcome !== 'committed' && outcome !== 'idempotent' && outcome !== 'rejected')) {
    throw meshRejected('INVALID_DISPOSITION', 'Mesh delivery disposition is invalid')
  }
  return { id: meshText(id), refusal: outcome === 'rejected' ? code || 'REJECTED' : null }
}

/** Settles this device's own messages when a peer answers them. */
export class AckHandler {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async receive(envelope: MeshEnvelope, payload: Payload): Promise<void> {
    const { db, report, quarantine, currentGeneration } = this.#mesh
    const { senderDeviceId: senderId } = envelope
    const setAside = (reason: string) =>
      quarantine({ generation: payload.dataGeneration, senderId, envelope, reason })
    if (payload.syncProtocol !== SYNC_PROTOCOL_VERSION) {
      setAside('incompatible-ack-protocol')
      report.status('upgrade required')
      throw upgradeRequired()
    }
    // An answer that names no generation passes this check. A stale one is set aside without an
    // error, unlike one of another protocol, which throws.
    if (payload.dataGeneration && payload.dataGeneration !== currentGeneration()) return setAside('stale-ack')
    const { id, refusal } = checkDisposition(payload)
    // The lookup takes the sender along with the id, so an answer finds only a row addressed to
    // the peer that sent it.
    const row = outboxRow(db, id, senderId)
    if (this.#mesh.inFlight.answered(senderId, id)) this.#mesh.defer(() => this.#mesh.outbox.flush())
    if (refusal === null) await this.#accepted(envelope, row, payload.frontier)
    else await this.#refused(senderId, id, row, refusal)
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
    // This doesn't depend on the row: a repeated acknowledgement can still tell how far the peer
    // has come.
    if (frontier) {
      const known = frontiers.saveFrontier(peerId, frontier, createdAt)
      if (replay.acknowledge(peerId, known).schedule) defer(() => catchUp.catchUpPeer(peerId))
      await frontiers.compactOutbound()
    }
    report.settle()
  }

  async #refused(peerId: string, id: string, row: OutboxRow | undefined, code: string): Promise<void> {
    const { db, identity, replay, refusedPages, pins, snapshotSender, snapshotReceiver, report } = this.#mesh
    // Only control messages are opened. For others the object stays empty, so the checks of its
    // kind further down don't apply.
    const control = row?.type === 'sync-control' ? snapshotSender.openOwn(row) : {}
    // The deletion, the cleared replay, the rejected snapshot and the quarantine entry are written
    // together, so a refusal is not half recorded.
    const snapshotId = db.transaction(() => {
      deleteOutboxRow(db, id, peerId)
      this.#mesh.shapeDeliveries.forgetRejected(peerId, id)
      replay.clear(peerId)
      // Catch-up sends a refused page again and again, and a rejected snapshot has hundreds of chunks under way.
      const rejected = snapshotSender.rejectOutgoingSnapshot(peerId, id, control)
      // Decides whether this refusal gets its own quarantine entry. A replay page gets one if
      // refusedPages.note says so, and a snapshot chunk only if this answer is what got the
      // snapshot rejected. Any other message gets one each time.
      const repeated = row?.replayPageId
        ? !refusedPages.note(peerId)
        : control.kind === 'snapshot-chunk' && !rejected
      if (!repeated) {
        // If the row is gone, the id is all that is left to record.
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
    // The peer won't serve the snapshot that was asked for, so the receiving side is told to give
    // it up. This is awaited, and so it stands outside the synchronous transaction.
    if (control.kind === 'snapshot-request') {
      await snapshotReceiver.rejectIncomingSnapshot(peerId, control.snapshotId, `remote-rejected:${code}`)
    }
    // The next refresh pass releases it otherwise.
    if (snapshotId) await pins.releaseUnretainedSnapshot(snapshotId).catch(() => {})
    // Without a rejected snapshot, the last error is passed on as it was.
    report.settle(snapshotId ? `Peer rejected snapshot ${snapshotId}: ${code}` : report.lastError)
  }
}
