import type { StoreDatabase } from './database.mts'
import { type Author, History } from './history.mts'
import type { Receipts } from './receipts.mts'
import { Devices } from './record-table.mts'

/** What the rows say of this replica, read anew when another program has written. */
export type Memory = {
  author: Author
  bootstrapped: boolean
  /** The app's shared data is still to come, in a snapshot. */
  waiting: boolean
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
}

/** Writes the identity of a new store. */
export function storeFirstAuthor(database: StoreDatabase, author: Author): void {
  // Another program may have been faster.
  database.run(
    'INSERT INTO replica VALUES (1, ?, ?, ?, ?, 0, 0, 0, 0) ON CONFLICT DO NOTHING',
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
    history: new History(database, row),
    receipts,
    devices: new Devices(database),
  }
}

/** Keeps what no row of the history or the receipts tells. */
export function saveMemory(
  database: StoreDatabase,
  { author, history, bootstrapped, waiting }: Memory,
): void {
  database.run(
    `INSERT INTO replica VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
      workspace_id = excluded.workspace_id, device_id = excluded.device_id,
      data_generation = excluded.data_generation, incarnation_id = excluded.incarnation_id,
      seq = excluded.seq, lamport = excluded.lamport, bootstrapped = excluded.bootstrapped,
      waiting = excluded.waiting`,
    author.workspaceId,
    author.deviceId,
    author.dataGeneration,
    author.replicaIncarnationId,
    history.seq,
    history.lamport,
    Number(bootstrapped),
    Number(waiting),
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
