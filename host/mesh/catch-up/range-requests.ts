import { isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'
import {
  type MissingRange,
  type ReceiptState,
  SYNC_BATCH_MAX_OPERATIONS,
} from '../app-bridge/sync-bridge-protocol.ts'
import { answered, type Payload } from '../mesh-context.ts'
import { meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { outboxShareIsUsed } from '../outbox/outbox-rows.ts'

const RANGES_AT_ONCE = 8
const ASK_AGAIN_MS = 10_000

function isAskable(range: { from?: unknown; to?: unknown }): range is MissingRange {
  const { from, to } = range
  return isSafeInteger(from, 1) && isSafeInteger(to, from) && to - from < SYNC_BATCH_MAX_OPERATIONS
}

/** Fills holes in the history of one origin. Only the origin's own device has the operations. */
export class RangeRequests {
  readonly #mesh: MeshService
  /** Every batch behind a hole reports it again. Request id to the time of asking, oldest first. */
  readonly #asked = new Map<string, number>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  requestMissingRanges(peerId: string, { missingRanges, sparse }: ReceiptState): void {
    const { db, identity, peers, incarnations, outbox, currentGeneration, now, defer } = this.#mesh
    const origin = incarnations.peerOrigin(peerId)
    if (!origin || !peers.compatible(peerId) || outboxShareIsUsed(db, peerId)) return
    for (const [requestId, askedAt] of this.#asked) {
      if (Math.abs(now() - askedAt) >= ASK_AGAIN_MS) this.#asked.delete(requestId)
    }
    for (const { from, to } of (missingRanges[origin] ?? []).slice(0, RANGES_AT_ONCE).filter(isAskable)) {
      const requestId = `${currentGeneration()}:${identity.deviceId}:${origin}:${from}-${to}`
      if (this.#asked.has(requestId)) continue
      this.#asked.set(requestId, now())
      const asked = { from, to, last: sparse[origin]?.at(-1) }
      const request = { requestId, originDeviceId: peerId, originReplicaIncarnationId: origin, ...asked }
      defer(() => outbox.sendDurable('sync-control', outbox.control('range-request', request), peerId))
    }
  }

  async answer(peerId: string, request: Payload): Promise<void> {
    const { appBridge, incarnations, broadcast, offers, report } = this.#mesh
    const origin = incarnations.localOrigin()
    const { requestId, originReplicaIncarnationId, originDeviceId, last } = request
    if ((originReplicaIncarnationId ?? originDeviceId) !== origin || !isAskable(request)) {
      throw meshRejected('INVALID_SYNC_CONTROL', 'Sync range request is invalid')
    }
    // The peer goes on asking, so a failure here costs nothing. Earlier versions don't name their last.
    if (isSafeInteger(last, request.to + 1)) await this.#checkLast(peerId, last).catch(report.noteError)
    const range = answered(
      await appBridge.range(origin, request.from, request.to),
      'Sync range response is unavailable',
    )
    if (range.outcome === 'reset-required') {
      await offers.offer(peerId, requestId, range.retainedFloor)
    } else {
      const frontier = await appBridge.frontier()
      await broadcast.broadcastOperations({ operations: range.operations, frontier, recipients: [peerId] })
    }
  }

  /** Behind its hole, the peer may have operations that this device has lost: its frontier doesn't tell of them. */
  async #checkLast(peerId: string, last: number): Promise<void> {
    const { lostHistory } = this.#mesh
    const page = await lostHistory.operationsFor(peerId, last)
    lostHistory.notePastHole(peerId, last, page)
  }
}
