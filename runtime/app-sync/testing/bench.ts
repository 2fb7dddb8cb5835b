/*
 * Times the data store at what people wait for, and puts each result in one printable line. Each
 * measure opens a `Bench` with `using`, so its stores are closed and its temporary folder is
 * deleted even when the measure throws. Operations travel between two stores within this process,
 * read from one replica and merged into the other, with no server between them. Two measures run
 * the same number of rows through plain SQLite, so that their ratio says more than the
 * milliseconds of one machine.
 */
import { hash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { median, milliseconds, watchLoop } from '../../../tests/bench/timing.ts'
import { mergeOperations } from '../store/record-writes.mts'
import { openSnapshotFolder } from '../store/snapshot-chunks.mts'
import { SnapshotExports } from '../store/snapshot-exports.mts'
import { SnapshotImports } from '../store/snapshot-imports.mts'
import { insideOf, openSyncStore, type SyncStore } from '../store.mts'

// Each function measures one thing that people wait for and gives the line that tells it.

const RECORDS = 100_000

const task = (count: number) => ({
  title: `Task ${count}`,
  done: false,
  due: '2026-01-01',
  notes: 'A few words of the usual length',
})

class Bench {
  readonly #folder = mkdtempSync(join(tmpdir(), 'quorlin-bench-'))
  readonly #stores: SyncStore[] = []

  store(name: string): SyncStore {
    // The id follows from the name alone. That is why `appliedOperations` and `catchUp` can name
    // the sender as the hash of 'source' without asking the store.
    const device = hash('sha256', name)
    const environment = {
      QUORLIN_WORKSPACE_ID: 'bench',
      QUORLIN_DEVICE_ID: device,
      QUORLIN_REPLICA_INCARNATION_ID: device,
    }
    const store = openSyncStore({ directory: join(this.#folder, name), environment })
    this.#stores.push(store)
    return store
  }

  /** The same rows in a table of their own, with the same durability. */
  plain(): { insert: (count: number) => void; database: DatabaseSync } {
    const database = new DatabaseSync(join(this.#folder, 'plain.sqlite'))
    // With a write-ahead log, only FULL syncs the log at each commit; NORMAL would let the plain
    // side skip that wait and spoil the comparison.
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL')
    database.exec('CREATE TABLE IF NOT EXISTS tasks (id TEXT PRIMARY KEY, body TEXT) STRICT')
    const statement = database.prepare('INSERT INTO tasks VALUES (?, ?)')
    // Outside a transaction each insert is a commit of its own; between BEGIN and COMMIT it is
    // only a row of the batch. `localWrites` uses it the first way, `appliedOperations` the
    // second.
    return { database, insert: (count) => statement.run(crypto.randomUUID(), JSON.stringify(task(count))) }
  }

  snapshots(store: SyncStore): { exports: SnapshotExports; imports: SnapshotImports } {
    const { replica, directory } = insideOf(store)
    const folder = join(directory, 'snapshots')
    openSnapshotFolder(folder, replica.database)
    return {
      exports: new SnapshotExports(folder, replica),
      imports: new SnapshotImports(folder, replica),
    }
  }

  /**
   * Stores close before their files go. The database from `plain` is not in `#stores`, so whoever
   * asked for it closes it.
   */
  [Symbol.dispose](): void {
    for (const store of this.#stores) store.close()
    rmSync(this.#folder, { recursive: true, force: true })
  }
}

/**
 * Reads and parses operations from the number `from` on. The callers step by 500 and count on
 * getting that many at a time.
 */
const operationsOf = (store: SyncStore, from: number): unknown[] =>
  insideOf(store)
    .replica.operationTexts(from)
    .map((text) => JSON.parse(text))

/**
 * One transaction for all records, so that the preparation does not pay for a durable commit per
 * record.
 */
function fill(store: SyncStore, records: number, fields: (count: number) => object = task): void {
  store.transaction(() => {
    for (let count = 0; count < records; count++) store.create('tasks', fields(count))
  })
}

/** The disk's own speed changes from moment to moment: both sides take turns on it. */
export function localWrites(): string {
  using bench = new Bench()
  const store = bench.store('writer')
  const { insert, database } = bench.plain()
  let ours = 0
  let plain = 0
  const rounds = 40
  const batch = 50
  // Counts to `rounds` inclusive: 41 rounds run, and round 0 only warms both sides up, so 40 are
  // added up.
  for (let round = 0; round <= rounds; round++) {
    const mine = milliseconds(() => {
      for (let count = 0; count < batch; count++) store.create('tasks', task(count))
    })
    const theirs = milliseconds(() => {
      for (let count = 0; count < batch; count++) insert(count)
    })
    if (round === 0) continue
    ours += mine
    plain += theirs
  }
  database.close()
  // 40 rounds of 50 are 2,000 writes; if they took 500 ms in all, this gives 4,000 a second.
  const perSecond = Math.round((1_000 * rounds * batch) / ours)
  return `data store: ${perSecond} durable writes a second, ${(ours / plain).toFixed(2)} × the time of plain SQLite`
}

export function appliedOperations(): string {
  using bench = new Bench()
  const [source, target] = [bench.store('source'), bench.store('target')]
  const { insert, database } = bench.plain()
  const sender = hash('sha256', 'source')
  const rounds = 40
  // One batch more than the counted rounds: 41 × 500 = 20,500 records. The last round starts at
  // operation 40 × 500 + 1 = 20,001 and uses up the rest.
  fill(source, (rounds + 1) * 500)
  let ours = 0
  let plain = 0
  for (let round = 0; round <= rounds; round++) {
    // Read and parsed before the clock starts, so that only the merge is timed.
    const operations = operationsOf(source, round * 500 + 1)
    const mine = milliseconds(() => mergeOperations(insideOf(target).replica, operations, sender))
    const theirs = milliseconds(() => {
      database.exec('BEGIN IMMEDIATE')
      for (let count = 0; count < 500; count++) insert(count)
      database.exec('COMMIT')
    })
    if (round === 0) continue
    ours += mine
    plain += theirs
  }
  database.close()
  return `data store: 500 operations applied in ${(ours / rounds).toFixed(1)} ms, ${(ours / plain).toFixed(2)} × the time of plain inserts`
}

/** How long the app's other work had to wait at most while something ran. */
async function longestPause(work: () => Promise<unknown>): Promise<{ total: number; pause: number }> {
  const pause = watchLoop()
  // The properties are evaluated in order: `pause()` is asked only once the work has settled.
  return { total: await milliseconds(work), pause: pause() }
}

export async function snapshot(): Promise<string> {
  using bench = new Bench()
  const [source, target] = [bench.store('source'), bench.store('target')]
  // A snapshot takes 64 MB, of which each field's clock needs 110 bytes.
  fill(source, RECORDS, (count) => ({ title: `Task ${count}`, done: false }))
  const { exports } = bench.snapshots(source)
  const { imports } = bench.snapshots(target)
  // Filled in by the first measured step and read by the two after it, so the three must run in
  // this order.
  let manifest = {} as Awaited<ReturnType<typeof exports.pin>>
  const pinned = await longestPause(async () => {
    manifest = await exports.pin()
  })
  const streamed = await longestPause(async () => {
    // Export and import share this process's event loop, so the longest pause here covers both
    // sides. Each chunk is awaited before the next is read.
    imports.begin(manifest)
    for (const { index } of manifest.chunks) {
      await imports.addChunk(JSON.parse((await exports.chunk(manifest.id, index)).toString()))
    }
  })
  const imported = await longestPause(() => imports.finalize(manifest.id))
  const [pin, stream, finish] = [pinned, streamed, imported].map(
    ({ total, pause }) => `${(total / 1_000).toFixed(1)} s (longest pause ${pause} ms)`,
  )
  return `data store: a snapshot of ${RECORDS.toLocaleString('en')} records pinned in ${pin}, streamed in ${stream}, imported in ${finish}`
}

export function catchUp(): string {
  using bench = new Bench()
  const [source, target] = [bench.store('source'), bench.store('target')]
  fill(source, 50_000)
  const sender = hash('sha256', 'source')
  const total = milliseconds(() => {
    // Starts at 1, 501 and so on up to 49,501: 100 pages. Unlike in `appliedOperations`, reading
    // and parsing the pages is part of the time.
    for (let from = 1; from <= 50_000; from += 500) {
      mergeOperations(insideOf(target).replica, operationsOf(source, from), sender)
    }
  })
  return `data store: caught up on 50,000 operations in ${(total / 1_000).toFixed(1)} s`
}

export async function writeToEvent(): Promise<string> {
  using bench = new Bench()
  const store = bench.store('events')
  const waits: number[] = []
  for (let count = 0; count < 100; count++) {
    const heard = Promise.withResolvers<void>()
    // Subscribed before the write, so that the event cannot slip by unheard.
    const stop = store.subscribe(() => heard.resolve())
    store.create('tasks', task(count))
    // Taken after `create` has returned: the time of the write itself is not in the wait.
    const saved = performance.now()
    await heard.promise
    waits.push(performance.now() - saved)
    stop()
  }
  return `data store: ${median(waits).toFixed(2)} ms from a saved write to its event`
}
