import { canonicalOperationId, type FieldClock, type SyncOperation } from '../protocol.mts'
import type { StoreDatabase } from './database.mts'
import type { Receipts } from './receipts.mts'
import { Devices } from './record-table.mts'

// A device that stays away longer than this history reaches is repaired with a snapshot.
const MOST_OPERATIONS = 200_000
const MOST_BYTES = 64 * 1_048_576
const DROPPED_AT_ONCE = 1_000

export type Author = {
  workspaceId: string
  deviceId: string
  dataGeneration: number
  replicaIncarnationId: string
}

/**
 * After its disk was set back, this replica gave its operations new numbers, which ended with `to`. Those of `lost`, after
 * one and up to the other, it never gives again: a peer that stands at one of them holds operations that are gone here.
 */
export type Moved = { origin: string; lost: { after: number; upTo: number }; to: number }

/** What the rows say of this replica, read anew when another program has written. */
export type Memory = {
  author: Author
  bootstrapped: boolean
  /** The app's shared data is still to come, in a snapshot. */
  waiting: boolean
  moved: Moved | null
  history: History
  receipts: Receipts
  devices: Devices
}

type ReplicaRow = {
  workspace_id: string
  device_id: string
  data_generation: number
  incarnation_id: string
  seq: number
  lamport: number
  bootstrapped: number
  waiting: number
  moved: string | null
}

/** Writes the identity of a new store. */
export function storeFirstAuthor(database: StoreDatabase, author: Author): void {
  // Another program may have been faster.
  database.run(
    'INSERT INTO replica VALUES (1, ?, ?, ?, ?, 0, 0, 0, 0, NULL) ON CONFLICT DO NOTHING',
    author.workspaceId,
    author.deviceId,
    author.dataGeneration,
    author.replicaIncarnationId,
  )
}

export function recallMemory(database: StoreDatabase): Memory {
  const row = database.get<ReplicaRow>('SELECT * FROM replica')
  if (!row) throw new Error('The store has no identity yet')
  const receipts: Receipts = new Map()
  for (const { origin, applied, sparse } of database.all<{
    origin: string
    applied: number
    sparse: string
  }>('SELECT * FROM receipts')) {
    receipts.set(origin, { applied, sparse: JSON.parse(sparse) })
  }
  return {
    author: {
      workspaceId: row.workspace_id,
      deviceId: row.device_id,
      dataGeneration: row.data_generation,
      replicaIncarnationId: row.incarnation_id,
    },
    bootstrapped: row.bootstrapped === 1,
    waiting: row.waiting === 1,
    moved: row.moved === null ? null : JSON.parse(row.moved),
    history: new History(database, row),
    receipts,
    devices: new Devices(database),
  }
}

/** Keeps what no row of the history or the receipts tells. */
export function saveMemory(
  database: StoreDatabase,
  { author, history, bootstrapped, waiting, moved }: Memory,
): void {
  database.run(
    `INSERT INTO replica VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
      workspace_id = excluded.workspace_id, device_id = excluded.device_id,
      data_generation = excluded.data_generation, incarnation_id = excluded.incarnation_id,
      seq = excluded.seq, lamport = excluded.lamport, bootstrapped = excluded.bootstrapped,
      waiting = excluded.waiting, moved = excluded.moved`,
    author.workspaceId,
    author.deviceId,
    author.dataGeneration,
    author.replicaIncarnationId,
    history.seq,
    history.lamport,
    Number(bootstrapped),
    Number(waiting),
    moved && JSON.stringify(moved),
  )
}

export function saveReceipts(database: StoreDatabase, { receipts }: Memory, origins: Iterable<string>): void {
  for (const origin of origins) {
    const receipt = receipts.get(origin)
    if (receipt) {
      database.run(
        'INSERT INTO receipts VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET applied = excluded.applied, sparse = excluded.sparse',
        origin,
        receipt.applied,
        JSON.stringify(receipt.sparse),
      )
    } else database.run('DELETE FROM receipts WHERE origin = ?', origin)
  }
}

/** What this replica wrote, and nothing of who it was then: a new identity sends the same writes again. */
export type HistoryRow = {
  seq: number
  lamport: number
  collection: string
  id: string
  present: number | null
  patch: string
}

export function toOperation(row: HistoryRow, author: Author): SyncOperation {
  const patch = JSON.parse(row.patch)
  const clock: FieldClock = { lamport: row.lamport, deviceId: author.deviceId }
  const clocks = Object.fromEntries(Object.keys(patch).map((name) => [name, clock]))
  const operation: SyncOperation = {
    version: 4,
    workspaceId: author.workspaceId,
    dataGeneration: author.dataGeneration,
    deviceId: author.deviceId,
    replicaIncarnationId: author.replicaIncarnationId,
    seq: row.seq,
    id: canonicalOperationId(author.dataGeneration, author.replicaIncarnationId, row.seq),
    lamport: row.lamport,
    collection: row.collection,
    recordId: row.id,
    patch,
    clocks,
  }
  if (row.present === null) return operation
  clocks.$exists = clock
  return row.present === 1 ? { ...operation, exists: true } : { ...operation, exists: false, tombstone: true }
}

/** The replica's own operations that some device may still need, without a gap. */
export class History {
  readonly #database: StoreDatabase
  /** The highest sequence ever given; what was dropped counts too. */
  seq: number
  /** The highest sequence that was dropped. */
  floor: number
  lamport: number
  #written: number
  #dropped: number

  constructor(database: StoreDatabase, counters: { seq: number; lamport: number }) {
    this.#database = database
    const first = this.#edge('ASC')
    const last = this.#edge('DESC')
    this.seq = last?.seq ?? counters.seq
    this.floor = first ? first.seq - 1 : this.seq
    this.lamport = Math.max(counters.lamport, last?.lamport ?? 0)
    this.#written = last?.written ?? 0
    this.#dropped = first?.written ?? 0
  }

  #edge(order: 'ASC' | 'DESC') {
    return this.#database.get<{ seq: number; lamport: number; written: number }>(
      `SELECT seq, lamport, written FROM history ORDER BY seq ${order} LIMIT 1`,
    )
  }

  append(clock: FieldClock, collection: string, id: string, present: boolean | null, patch: string): void {
    this.seq += 1
    this.#written += patch.length + 100
    this.#database.run(
      'INSERT INTO history (seq, lamport, collection, id, present, patch, written) VALUES (?, ?, ?, ?, ?, ?, ?)',
      this.seq,
      clock.lamport,
      collection,
      id,
      present === null ? null : Number(present),
      patch,
      this.#written,
    )
    if (this.seq - this.floor > MOST_OPERATIONS || this.#written - this.#dropped > MOST_BYTES) {
      this.drop(Math.min(this.floor + DROPPED_AT_ONCE, this.seq - 1))
    }
  }

  /** The operations from `from` on, in order. */
  read(from: number, limit: number): HistoryRow[] {
    return this.#database.all<HistoryRow>(
      'SELECT seq, lamport, collection, id, present, patch FROM history WHERE seq >= ? ORDER BY seq LIMIT ?',
      from,
      limit,
    )
  }

  /** Forgets all operations up to `seq`, and tells how many there were. */
  drop(seq: number): number {
    if (seq <= this.floor) return 0
    const deleted = this.#database.run('DELETE FROM history WHERE seq <= ?', seq)
    this.floor = seq
    this.#dropped = this.#edge('ASC')?.written ?? this.#written
    return deleted
  }

  /** Gives the same operations new sequences after `base`, for a new origin or past those already used. */
  continueAfter(base: number): void {
    const shift = base - this.floor
    // A device's first change of origin moves nothing, and would write the whole history twice.
    if (shift === 0) return
    // Two steps: a row may never take a number that the next one still has.
    this.#database.run('UPDATE history SET seq = -(seq + ?)', shift)
    this.#database.run('UPDATE history SET seq = -seq')
    this.seq += shift
    this.floor = base
  }

  clear(): void {
    this.#database.run('DELETE FROM history')
    this.seq = 0
    this.floor = 0
    this.#written = 0
    this.#dropped = 0
  }
}
