import { TimeSlice } from '../../../runtime/app-sync/store/time-slice.mts'
import { isOfflineLike } from '../../membership/connect/connect-errors.ts'
import type { MeshService } from '../mesh-service.ts'
import { OFFLINE } from '../status/status-reporter.ts'
import { type OutboxRow, outboxRow } from './outbox-rows.ts'
import type { RowDelivery } from './row-delivery.ts'

const OUTBOX_FLUSH_PAGE = 500
/** They wait while a peer has as much on its way as its line carries. */
const BULKY_TYPES = new Set(['operations', 'shape', 'sync-control'])
const BULKY_TYPES_SQL = `(${[...BULKY_TYPES].map((type) => `'${type}'`).join()})`

type RowKey = { id: string; peerId: string }

/** One pass over the outbox. It goes on while a batch can be formed or an online peer has rows that it has not tried. */
export class FlushPass {
  readonly #mesh: MeshService
  readonly #delivery: RowDelivery
  readonly #onAckLeft: (row: OutboxRow) => void
  readonly #slice = new TimeSlice()
  /** A row that was tried is due after this time, so no page selects it again. */
  #dueBy: number
  #connectAway = false

  constructor(mesh: MeshService, delivery: RowDelivery, onAckLeft: (row: OutboxRow) => void) {
    this.#mesh = mesh
    this.#delivery = delivery
    this.#onAckLeft = onAckLeft
    this.#dueBy = mesh.now()
  }

  async run(): Promise<void> {
    for (let firstPage = true; this.#goesOn; firstPage = false) {
      const batched = await this.#batchPendingOperations()
      const rows = this.#goesOn ? this.#dueRows(firstPage) : []
      if (!batched && rows.length === 0) break
      await this.#deliverPage(rows)
    }
    this.#mesh.report.settle()
  }

  get #goesOn(): boolean {
    return !this.#mesh.life.stopping && !this.#connectAway
  }

  async #batchPendingOperations(): Promise<boolean> {
    let batched = false
    for (const peerId of this.#mesh.pending.peers()) {
      if (this.#slice.used) await this.#slice.next()
      if (this.#goesOn && (await this.#mayReach(peerId)) && this.#mesh.pending.batchNext(peerId))
        batched = true
    }
    return batched
  }

  /** What a peer can't take now is left out, or it would fill every page. */
  #dueRows(firstPage: boolean): RowKey[] {
    const { db, peers, inFlight, now } = this.#mesh
    this.#dueBy = Math.min(this.#dueBy, now())
    const taking = peers.ids().filter((deviceId) => peers.takesOperations(deviceId))
    const online = peers.online().map(({ deviceId }) => deviceId)
    return db.all(
      `SELECT id, mesh_outbox.peer_id AS peerId FROM (
        SELECT row, attempts FROM outbox_index WHERE next_attempt_at <= ?
          AND (type <> 'operations' OR peer_id IN (SELECT value FROM json_each(?)))
          AND (type NOT IN ${BULKY_TYPES_SQL} OR peer_id NOT IN (SELECT value FROM json_each(?)))
          AND (? OR attempts = 0 OR peer_id IN (SELECT value FROM json_each(?)))
          ORDER BY attempts, row LIMIT ${OUTBOX_FLUSH_PAGE}
      ) AS due CROSS JOIN mesh_outbox ON mesh_outbox.rowid = due.row ORDER BY due.attempts, due.row`,
      { id: 'text', peerId: 'text' },
      this.#dueBy,
      JSON.stringify(taking),
      JSON.stringify(inFlight.full()),
      Number(firstPage),
      JSON.stringify(online),
    )
  }

  async #deliverPage(rows: RowKey[]): Promise<void> {
    const waiting = rows.values()
    const work = async () => {
      for (const key of waiting) {
        if (this.#slice.used) await this.#slice.next()
        if (!this.#goesOn) return
        await this.#deliver(key)
      }
    }
    const workers = Array.from(
      { length: Math.min(this.#mesh.settings.maxConcurrentSends, rows.length) },
      work,
    )
    const failed = (await Promise.allSettled(workers)).find((worker) => worker.status === 'rejected')
    if (failed) throw failed.reason
  }

  async #deliver({ id, peerId }: RowKey): Promise<void> {
    const { db, peers, authority, inFlight } = this.#mesh
    const allowed = await this.#mayReach(peerId)
    // Read only now: an acknowledgement or a new generation may have taken the row meanwhile.
    const row = outboxRow(db, id, peerId)
    if (!row) return
    if (!allowed) {
      const error = authority.peerMembershipError(peerId)
      if (error) this.#delivery.scheduleOutboxRetry(row, { error })
      return
    }
    if (row.type === 'operations' && !peers.takesOperations(peerId)) return
    if (BULKY_TYPES.has(row.type) && inFlight.isFull(peerId)) return
    if ((await this.#delivery.deliverOutboxRow(row)) && row.type === 'ack') this.#onAckLeft(row)
  }

  async #mayReach(peerId: string): Promise<boolean> {
    const { authority, report } = this.#mesh
    try {
      await authority.assertRemoteAuthority(peerId)
      return true
    } catch (error) {
      const membershipError = authority.peerMembershipError(peerId)
      if (isOfflineLike(error)) {
        // Every further row would wait for the same failing check.
        this.#connectAway = true
        report.fail(error)
      } else if (membershipError) report.status(OFFLINE, membershipError)
      else throw error
      return false
    }
  }
}
