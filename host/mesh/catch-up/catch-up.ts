import { hasErrorCode } from '../../core/coded-error.ts'
import type { OperationPage, SyncStatus } from '../app-bridge/sync-bridge-protocol.ts'
import { outboxHolds, queueUsage } from '../database/queue-indexes.ts'
import type { MeshService } from '../mesh-service.ts'
import { validateOperationBatch } from '../outbox/operation-batch.ts'

export type CatchUpResult =
  | { skipped: true; reason?: string }
  | { operations: number; from: number; to: number; hasMore: boolean }
  | { operations: 0; complete: true }
  | { outcome: 'reset-required'; retainedFloor: number; snapshotId: string | null }
  | { error: unknown }

const skipped = (reason?: string): CatchUpResult => ({ skipped: true, ...(reason && { reason }) })

/** Sends a peer this device's operations that it has not confirmed, from the app's history. */
export class CatchUp {
  readonly #mesh: MeshService
  /** The peers with a catch-up in flight, and whether another was asked for meanwhile. */
  readonly #running = new Map<string, boolean>()
  /** Those whose catch-up waits until they have answered what is queued for them. */
  readonly #waiting = new Set<string>()
  /** Where the app's history began when that was last heard of. */
  #retainedFloor = 0

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Takes where the app's history begins. It may have moved while what waits for a peer kept it from being read. */
  noteHistory({ retainedFloor }: SyncStatus): void {
    this.#retainedFloor = retainedFloor[this.#mesh.incarnations.localOrigin()] ?? 0
  }

  /** Sends a peer all that was held back from it. */
  resume(peerId: string): void {
    const { refusedPages, outbox, defer } = this.#mesh
    defer(async () => {
      refusedPages.retryNow(peerId)
      await Promise.all([outbox.flush(), this.catchUpPeer(peerId)])
      await this.supplyAwaited(peerId)
    })
  }

  /**
   * Gives a peer what it says itself that it has lost or never had. Whatever else it lacks may yet come from its own device,
   * which has perhaps just woken too.
   */
  async supplyAwaited(peerId: string): Promise<void> {
    const { initialState, offers, frontiers } = this.#mesh
    await initialState.supply(peerId)
    if (frontiers.awaitsData(peerId) || frontiers.hasLostEdits(peerId)) await offers.offerOrphans(peerId)
  }

  /** Whether a catch-up is due now that the peer has answered. */
  hasWaited(peerId: string): boolean {
    return this.#waiting.delete(peerId)
  }

  async catchUpPeer(peerId: string): Promise<CatchUpResult> {
    const result = await this.#catchUp(peerId)
    const reason = 'skipped' in result && result.reason
    // That one has all that it lacked.
    if (reason && reason !== 'complete')
      this.#mesh.report.log(`Catch-up passes ${peerId.slice(0, 8)} by: ${reason}`)
    return result
  }

  async #catchUp(peerId: string): Promise<CatchUpResult> {
    const { life, peers, shapes, replay, report, appReady, defer } = this.#mesh
    await this.#mesh.prepareShapeScope()
    if (!life.started) return skipped()
    if (life.quiesced) return skipped('generation-transition-active')
    if (!peers.protocolCurrent(peerId)) return skipped('sync-protocol-not-confirmed')
    if (!appReady()) return skipped('app-not-ready')
    if (this.#running.has(peerId)) {
      this.#running.set(peerId, true)
      return skipped()
    }
    this.#running.set(peerId, false)
    try {
      if (!shapes.activeForPeer(peerId)) return skipped('awaiting-shape')
      const result = await (peers.repairRequired(peerId) ? this.#probe(peerId) : this.#nextPage(peerId))
      if (this.#running.get(peerId)) defer(() => this.catchUpPeer(peerId))
      return result
    } catch (error) {
      if (hasErrorCode(error, 'SYNC_CURSOR_INVALID')) replay.clear(peerId)
      report.noteError(error)
      return { error }
    } finally {
      this.#running.delete(peerId)
    }
  }

  /** A peer that was away for a month needs a snapshot only if the history after its frontier is really gone. */
  async #probe(peerId: string): Promise<CatchUpResult> {
    const page = await this.#readPage(peerId, null)
    if (!page) return skipped()
    if (page.outcome === 'reset-required') return this.#offerCompactedReset(peerId, page)
    this.#mesh.peers.clearRepairRequired(peerId)
    return this.#nextPage(peerId)
  }

  async #nextPage(peerId: string): Promise<CatchUpResult> {
    const { db, frontiers, replay, refusedPages } = this.#mesh
    if (refusedPages.backedOff(peerId)) return skipped('refused-page')
    const authenticatedSeq = frontiers.confirmed(peerId)
    const preparation = replay.prepare(peerId, authenticatedSeq)
    if (!preparation.ready) return skipped(preparation.reason)
    if (
      // A peer can't take the operations that wait for it while it lacks some that are gone, or too many.
      authenticatedSeq >= this.#retainedFloor &&
      !frontiers.isFarBehind(peerId) &&
      !replay.get(peerId) &&
      (queueUsage(db, 'pending', peerId).rows > 0 || outboxHolds(db, peerId, 'operations'))
    ) {
      this.#waiting.add(peerId)
      return skipped('existing-operation-delivery')
    }
    const page = await this.#readPage(peerId, preparation.cursor)
    if (!page) return skipped()
    if (page.outcome === 'reset-required') return this.#offerCompactedReset(peerId, page)
    if (page.operations.length > 0) return this.#queuePage(peerId, authenticatedSeq, page)
    if (page.hasMore) throw new Error('Empty replay page cannot advertise more operations')
    replay.clear(peerId)
    return { operations: 0, complete: true }
  }

  /** Null when a change of generation has begun meanwhile. */
  async #readPage(peerId: string, cursor: string | null): Promise<OperationPage | null> {
    const { frontiers, incarnations, lostHistory, life, currentGeneration } = this.#mesh
    const asked = frontiers.confirmed(peerId)
    const page = await lostHistory.operationsFor(peerId, asked, cursor)
    this.#retainedFloor = page.retainedFloor
    lostHistory.noteStanding(peerId, asked, page.lost)
    if (life.quiesced) return null
    if (page.dataGeneration !== currentGeneration() || page.origin !== incarnations.localOrigin()) {
      throw new Error('App bridge returned an invalid replay page')
    }
    // The history may be gone because the peer has just confirmed it.
    const overtaken = page.outcome === 'reset-required' && frontiers.confirmed(peerId) > asked
    return overtaken ? this.#readPage(peerId, null) : page
  }

  async #queuePage(peerId: string, authenticatedSeq: number, page: OperationPage): Promise<CatchUpResult> {
    const { appBridge, identity, workspaceId, life, peers, shapes, replay, outbox, currentGeneration } =
      this.#mesh
    const { dataGeneration, origin: expectedReplicaIncarnation } = page
    const authenticatedOrigin = identity.deviceId
    validateOperationBatch(page.operations, {
      authenticatedOrigin,
      expectedReplicaIncarnation,
      workspaceId,
      dataGeneration,
    })
    const frontier = await appBridge.frontier()
    if (life.quiesced || dataGeneration !== currentGeneration() || !peers.has(peerId)) return skipped()
    const shapeScope = shapes.currentScope()
    if (shapes.localUnverified(shapeScope)) return skipped('awaiting-shape')
    const { pageId: _, ...queued } = replay.beginPage({
      peerId,
      authenticatedSeq,
      page,
      frontier,
      shapeScope,
    })
    await outbox.flush()
    return queued
  }

  async #offerCompactedReset(peerId: string, { retainedFloor }: OperationPage): Promise<CatchUpResult> {
    const { identity, offers, replay, currentGeneration } = this.#mesh
    const requestId = `${currentGeneration()}:${identity.deviceId}:${peerId}:floor-${retainedFloor}`
    const snapshotId = await offers.offer(peerId, requestId, retainedFloor)
    replay.clear(peerId)
    return { outcome: 'reset-required', retainedFloor, snapshotId }
  }
}
