import { hash } from 'node:crypto'
import { isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { type OperationPage, SYNC_BATCH_MAX_OPERATIONS } from '../app-bridge/sync-bridge-protocol.ts'
import { MeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import type { ShapeVersion } from '../shapes/shape-scope.ts'

const REFUSED_AGAIN = { baseMs: 60_000, maxMs: 3_600_000 }

export type ReplayPreparation =
  | { ready: true; cursor: string | null; expired?: true }
  | { ready: false; reason: 'complete' | 'durable-in-flight' | 'mailbox-in-flight' }

export interface ReplayPage {
  peerId: string
  authenticatedSeq: number
  page: OperationPage
  frontier: Frontier
  shapeScope: ShapeVersion | null
}

/** `place` is where the peer stands in this device's history: the page after it grows, but is the same page. */
type Refusal = { place: string; count: number; until: number }

/**
 * Keeps one page of the app's history in flight for each peer: the next begins when the peer has confirmed the last.
 *
 * The stored state of a page is `durable` from when it is queued, `mailbox-staged` once a copy lies in the mailbox, and
 * `ready` when the next may be read. Without a row, the peer's frontier says where to begin. `InboundReplay` is another
 * matter: it tries received messages again.
 */
export class ReplayCoordinator {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get(peerId: string) {
    return this.#mesh.db.selectOne(
      'mesh_replay_progress WHERE peer_id = ?',
      {
        generation: 'integer',
        cursor: 'text?',
        cursorAfter: 'integer?',
        pageId: 'text?',
        pageTo: 'integer?',
        hasMore: 'integer',
        state: 'text',
        mailboxExpiresAt: 'text?',
      },
      peerId,
    )
  }

  /** `confirmed` is the sequence of this device's origin that the peer has acknowledged. */
  prepare(peerId: string, confirmed: number): ReplayPreparation {
    const { db, currentGeneration, timestamp } = this.#mesh
    const window = this.get(peerId)
    if (!window) return { ready: true, cursor: null }
    if (window.generation !== currentGeneration()) return this.#startOver(peerId)
    if (window.pageId !== null && confirmed < (window.pageTo ?? 0)) return this.#awaitPage(peerId, window)
    if (!window.hasMore) {
      this.clear(peerId)
      return { ready: false, reason: 'complete' }
    }
    if (confirmed !== window.cursorAfter) return this.#startOver(peerId)
    db.run(
      `UPDATE mesh_replay_progress SET authenticated_seq = ?, page_id = NULL, page_from = NULL, page_to = NULL,
        mailbox_expires_at = NULL, state = 'ready', updated_at = ? WHERE peer_id = ? AND state <> 'ready'`,
      confirmed,
      timestamp(),
      peerId,
    )
    return { ready: true, cursor: window.cursor }
  }

  beginPage({ peerId, authenticatedSeq, page, frontier, shapeScope }: ReplayPage) {
    const { db, identity, workspaceId, pending, currentGeneration, timestamp } = this.#mesh
    const { operations, from, to, nextCursor, hasMore } = page
    const whole = isSafeInteger(from, 1) && isSafeInteger(to, from) && to - from + 1 === operations.length
    if (
      !whole ||
      page.outcome !== 'committed' ||
      operations.length > SYNC_BATCH_MAX_OPERATIONS ||
      nextCursor === null
    ) {
      throw new Error('Replay page is invalid')
    }
    if (!pending.hasRoom(operations.length)) {
      throw new MeshError('SYNC_BACKPRESSURE', 'Sync replay queue is full; applying backpressure')
    }
    const generation = currentGeneration()
    const operationIds = operations.map(({ id }) => id)
    const named = {
      workspaceId,
      senderDeviceId: identity.deviceId,
      peerId,
      generation,
      from,
      to,
      operationIds,
    }
    const pageId = `replay-${hash('sha256', JSON.stringify(named))}`
    db.transaction(() => {
      db.run(
        `INSERT OR REPLACE INTO mesh_replay_progress (peer_id, generation, authenticated_seq, cursor, cursor_after, page_id,
          page_from, page_to, has_more, state, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'durable', ?)`,
        ...[
          peerId,
          generation,
          authenticatedSeq,
          nextCursor,
          to,
          pageId,
          from,
          to,
          Number(hasMore),
          timestamp(),
        ],
      )
      pending.add([peerId], { operations, frontier, shapeScope, replayPageId: pageId })
      if (pending.countOfPage(peerId, pageId) !== operations.length) {
        throw new Error('Replay page collided with existing queued operations')
      }
    })
    return { pageId, operations: operations.length, from, to, hasMore }
  }

  markMailbox(pageId: string | null, expiresAt: string): boolean {
    if (pageId === null) return false
    const sql = `UPDATE mesh_replay_progress SET state = 'mailbox-staged', updated_at = ?,
      mailbox_expires_at = max(COALESCE(mailbox_expires_at, ''), ?) WHERE page_id = ?`
    return this.#mesh.db.run(sql, this.#mesh.timestamp(), expiresAt, pageId) > 0
  }

  /** Whether the peer's frontier makes another page due. */
  acknowledge(peerId: string, frontier: Frontier): { schedule: boolean } {
    const window = this.get(peerId)
    if (!window) return { schedule: false }
    const preparation = this.prepare(peerId, frontier[this.#mesh.incarnations.localOrigin()] ?? 0)
    // A page that was acknowledged without moving the frontier would be sent in a tight loop. The next pass repeats it.
    return { schedule: preparation.ready && !preparation.expired }
  }

  clear(peerId: string): void {
    this.#mesh.db.run('DELETE FROM mesh_replay_progress WHERE peer_id = ?', peerId)
  }

  count(): number {
    return this.#mesh.db.count('mesh_replay_progress')
  }

  #awaitPage(
    peerId: string,
    { pageId, mailboxExpiresAt }: { pageId: string | null; mailboxExpiresAt: string | null },
  ): ReplayPreparation {
    const { db, now } = this.#mesh
    const queued = (index: string) =>
      db.has(`${index} WHERE peer_id = ? AND replay_page_id = ?`, peerId, pageId)
    if (queued('pending_index') || queued('outbox_index'))
      return { ready: false, reason: 'durable-in-flight' }
    if (timestampMs(mailboxExpiresAt) > now()) return { ready: false, reason: 'mailbox-in-flight' }
    return { ...this.#startOver(peerId), expired: true }
  }

  #startOver(peerId: string): { ready: true; cursor: null } {
    this.clear(peerId)
    return { ready: true, cursor: null }
  }
}

/** Catch-up pages that didn't get through. Each is tried again ever more rarely, until the peer has moved on. */
export class RefusedPages {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** True for the first refusal of this page. */
  note(peerId: string): boolean {
    const count = this.#current(peerId)?.count ?? 0
    const until = this.#mesh.now() + backOffMs(count, REFUSED_AGAIN)
    this.#store(peerId, { place: this.#place(peerId), count: count + 1, until })
    return count === 0
  }

  backedOff(peerId: string): boolean {
    return isBackedOff(this.#current(peerId)?.until ?? 0, this.#mesh.now(), REFUSED_AGAIN)
  }

  /** Allows one try at once, when the reason for the refusal may be gone. */
  retryNow(peerId: string): void {
    const refusal = this.#current(peerId)
    if (refusal) this.#store(peerId, { ...refusal, until: 0 })
  }

  #current(peerId: string): Refusal | null {
    const refusal: Refusal | null = JSON.parse(this.#mesh.db.meta(`refused-page:${peerId}`) ?? 'null')
    return refusal?.place === this.#place(peerId) ? refusal : null
  }

  #store(peerId: string, refusal: Refusal): void {
    this.#mesh.db.setMeta(`refused-page:${peerId}`, JSON.stringify(refusal))
  }

  #place(peerId: string): string {
    return `${this.#mesh.incarnations.localOrigin()}:${this.#mesh.frontiers.confirmed(peerId)}`
  }
}
