/*
 * Plays random histories on a few in-memory stores and compares the outcome with a model that
 * keeps the winning write of each field. A World draws events from a seeded generator and lets its
 * Peers carry them out on real replicas. After each write, the operations it left in the history
 * go into the model; when a device gets its identity or a generation starts, the model is read
 * anew from one peer's rows. In the end all peers catch up with each other, and their rows and
 * snapshots must agree. A seed repeats its history only while the draws keep their number and
 * order, so an added draw changes all that follows. Two more tests take fixed steps.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { stableStringify } from '../protocol/canonical.mts'
import { collectFileReferences, FILE_REFERENCE_KIND } from '../protocol/file-reference.mts'
import type { FieldClock, SyncOperation } from '../protocol.mts'
import {
  type SnapshotRecord,
  validateSnapshotReceipts,
  validateSnapshotRecord,
} from '../snapshot-validator.mts'
import { SyncStore, SyncStoreError } from '../store.mts'
import { type Random, randomFrom } from '../testing/random.ts'
import { StoreDatabase } from './database.mts'
import { FileStore } from './files/file-store.mts'
import type { GivenIdentity } from './identity.mts'
import { type RecordRow, unpackClocks } from './record-table.mts'
import { mergeOperations } from './record-writes.mts'
import { Replica, type SnapshotSource } from './replica.mts'
import { recordTexts } from './snapshot-exports.mts'
import { RecordMerger } from './snapshot-imports.mts'

/**
 * HISTORIES=20 with SEED=7 runs seeds 7 to 26.
 */
const HISTORIES = Number(process.env.HISTORIES ?? 1_500)

function shuffled<Item>(items: readonly Item[], random: Random): Item[] {
  // A copy, since callers pass lists whose order must stay, such as the peers of the world.
  const result = [...items]
  // Goes down from the end and swaps each place with one at or before it. Index 0 has nothing left
  // to swap with.
  for (let index = result.length - 1; index > 0; index--) {
    const other = random(index + 1)
    ;[result[index], result[other]] = [result[other] as Item, result[index] as Item]
  }
  return result
}

/**
 * Compares by code units, with no regard to the locale, so that ties between device ids fall the
 * same way on any machine: 'a' against 'b' gives 0 - 1 = -1.
 */
const compare = (left: string, right: string) => Number(left > right) - Number(left < right)

/** The latest write of each field, and of each record's existence, by "collection/id field". */
class Writes {
  readonly #latest = new Map<string, FieldClock & { value: string }>()

  /**
   * The higher lamport wins, then the higher device id, then the higher text of the value, so the
   * order in which writes are noted doesn't matter. With 5 known and 7 coming in, the difference
   * is -2 and the new write replaces the old; with 7 known and 5 coming in it is 2 and nothing
   * changes. A place without a write has no order and takes what comes.
   */
  note(place: string, { lamport, deviceId }: FieldClock, written: unknown): void {
    const value = stableStringify(written)
    const known = this.#latest.get(place)
    const order =
      known && (known.lamport - lamport || compare(known.deviceId, deviceId) || compare(known.value, value))
    if (!order || order < 0) this.#latest.set(place, { lamport, deviceId, value })
  }

  noteOperation({ collection, recordId, patch, clocks, exists }: SyncOperation): void {
    const record = `${collection}/${recordId}`
    for (const name of Object.keys(patch))
      this.note(`${record} ${name}`, clocks[name] as FieldClock, patch[name])
    // An operation without `exists` says nothing about existence, which is not the same as
    // `false`, a deletion.
    if (exists !== undefined) this.note(`${record} $exists`, clocks.$exists as FieldClock, exists)
  }

  /** One short line each, since a value may be a long text. */
  get lines(): string[] {
    return [...this.#latest]
      .map(([place, { lamport, deviceId, value }]) => {
        // The length and a piece of the hash still tell two long texts apart, and a failed
        // comparison stays readable.
        const shown =
          value.length < 40 ? value : `${value.length} characters, ${hash('sha1', value).slice(0, 6)}`
        return `${place} = ${shown} (${lamport} ${deviceId.slice(0, 4)})`
      })
      .sort()
  }
}

/**
 * The generation is kept with the records, so that a snapshot pinned before a new generation can
 * be recognised and left alone.
 */
type Snapshot = { generation: number; source: SnapshotSource; records: SnapshotRecord[] }

/**
 * The same name gives the same identity in each run, as a repeated seed needs.
 */
const identityOf = (name: string) => ({
  deviceId: hash('sha256', name),
  replicaIncarnationId: hash('sha256', name),
})

// Making a database costs more than most histories.
const emptyDatabases: StoreDatabase[] = []

/**
 * Removes the rows and keeps the tables, so the next peer needs no migration. Names with the
 * prefix are SQLite's own, automatic indexes among them. Whatever else the schema lists must be a
 * table: DELETE fails on an index.
 */
function emptied(database: StoreDatabase): StoreDatabase {
  database.write(() => {
    for (const { name } of database.all<{ name: string }>('SELECT name FROM sqlite_schema')) {
      if (!name.startsWith('sqlite_')) database.run(`DELETE FROM ${name}`)
    }
  })
  return database
}

class Peer {
  readonly name: string
  /**
   * Belongs to the peer for its whole life, through restarts. It is what a restarted replica finds
   * again.
   */
  readonly #database = emptyDatabases.pop() ?? new StoreDatabase(':memory:')
  replica: Replica
  store: SyncStore

  constructor(name: string, identity: Partial<GivenIdentity> = identityOf(name)) {
    this.name = name
    ;[this.replica, this.store] = this.#open({ workspaceId: 'shared', ...identity })
  }

  #open(given: Partial<GivenIdentity>): [Replica, SyncStore] {
    // `given` comes last, so a joining device can turn `awaitsSnapshot` on.
    const replica = new Replica(this.#database, { awaitsSnapshot: false, ...given })
    return [replica, new SyncStore(replica, new FileStore('/nowhere', replica))]
  }

  /**
   * Puts a new replica and store on the same database, so whatever was held in memory alone is
   * gone. A `store` or `replica` taken out of the peer before this still means the old pair.
   */
  restart(given: Partial<GivenIdentity> = {}): void {
    ;[this.replica, this.store] = this.#open(given)
  }

  /**
   * Hands the database to the next peer, so this one must not be used afterwards. A history that
   * fails doesn't get here, and its databases stay out of the pool.
   */
  close(): void {
    emptyDatabases.push(emptied(this.#database))
  }

  get deviceId(): string {
    return this.replica.memory.author.deviceId
  }

  /**
   * Frontiers are keyed by this and not by the device id: after a renewal, the others know nothing
   * of this peer until they hear from it again.
   */
  get origin(): string {
    return this.replica.memory.author.replicaIncarnationId
  }

  /**
   * Each operation takes one sequence number, so the count read so far tells where to go on: after
   * 3, with two operations read, the next request starts at 6. An empty answer would repeat the
   * same request for ever, hence the assertion. `seq` must not be below the floor, as those
   * operations are dropped.
   */
  operationsAfter(seq: number): SyncOperation[] {
    const operations: SyncOperation[] = []
    while (seq + operations.length < this.replica.memory.history.seq) {
      const texts = this.replica.operationTexts(seq + operations.length + 1)
      assert.ok(texts.length > 0, 'the history goes on, but nothing of it can be sent')
      for (const text of texts) operations.push(JSON.parse(text))
    }
    return operations
  }

  /**
   * Goes through text and the validators, as a snapshot from another device would, so a record
   * that a receiver must refuse fails here.
   */
  snapshot(): Snapshot {
    const { database, memory } = this.replica
    const { frontier, sparse } = this.replica.receiptState()
    validateSnapshotReceipts(frontier, sparse)
    const records = [...recordTexts(database, memory.devices)].map((text) =>
      validateSnapshotRecord(JSON.parse(text)),
    )
    return { generation: memory.author.dataGeneration, source: { frontier, sparseReceipts: sparse }, records }
  }

  /** Takes a snapshot, or only its first records when something ends the import. */
  import({ source, records }: Snapshot, count = records.length): void {
    // Records and receipts go in as two changes, and the receipts only with the last record. A
    // peer that adopted them after 3 of 5 records would claim operations whose effects it lacks,
    // and `#catchUp` would not send them again.
    const merger = new RecordMerger(this.replica)
    this.replica.change((memory) => {
      for (const record of records.slice(0, count)) merger.merge(memory, record)
      this.replica.remember(memory)
    })
    if (count === records.length) this.replica.change((memory) => this.replica.adoptReceipts(memory, source))
  }

  get writes(): Writes {
    const writes = new Writes()
    const { database, memory } = this.replica
    for (const row of database.all<RecordRow>('SELECT * FROM records')) {
      const record = `${row.collection}/${row.id}`
      const clocks = unpackClocks(row.clocks, memory.devices)
      // A field without a clock of its own falls back to a shared one. The check for an own
      // property matters because `__proto__` is among the field names: a plain lookup would find
      // the prototype.
      const clockOf = (name: string) =>
        (Object.hasOwn(clocks, name) ? clocks[name] : clocks['']) as FieldClock
      const document = JSON.parse(row.document)
      for (const name of Object.keys(document))
        writes.note(`${record} ${name}`, clockOf(name), document[name])
      // Null means that no write about existence has arrived yet, as when a patch overtakes its
      // create. The fields of deleted records are noted as well, since they have to converge too.
      if (row.present !== null) writes.note(`${record} $exists`, clockOf('$exists'), row.present === 1)
    }
    return writes
  }

  /**
   * The history must run without a gap from the floor to the last number: floor 2 and seq 5 mean
   * rows 3, 4 and 5. File references must be listed for present records alone, once for each file
   * and record, however often the document names the file.
   */
  checkRows(): void {
    const { database, memory } = this.replica
    const { seq, floor } = memory.history
    const sequences = database
      .all<{ seq: number }>('SELECT seq FROM history ORDER BY seq')
      .map((row) => row.seq)
    assert.deepEqual(
      sequences,
      Array.from({ length: seq - floor }, (_, index) => floor + index + 1),
    )
    const referred = database
      .all<RecordRow>('SELECT * FROM records WHERE present = 1')
      .flatMap(({ collection, id, document }) =>
        [...collectFileReferences(JSON.parse(document)).keys()].map((file) => `${file} ${collection} ${id}`),
      )
    const listed = database.all<RecordRow & { hash: string }>('SELECT * FROM file_references')
    assert.deepEqual(listed.map((row) => `${row.hash} ${row.collection} ${row.id}`).sort(), referred.sort())
  }
}

/** Some devices that share an app, and everything that may happen to them. */
class World {
  readonly #random: Random
  readonly #long: boolean
  readonly #peers: Peer[] = []
  readonly #snapshots: Snapshot[] = []
  #generation = 1
  #written = new Writes()

  constructor(seed: number) {
    this.#random = randomFrom(seed)
    // Every fiftieth seed works with long texts, on a single record.
    this.#long = seed % 50 === 0
    const first = new Peer('a', {})
    this.#peers.push(first)
    // The app is used before its device has a name, and before it is shared.
    for (let count = this.#random(4); count > 0; count--) this.write(first)
    first.restart(identityOf('a'))
    // Replaces what was noted under the earlier identity with what the rows say now.
    this.#written = first.writes
    // Counts down to 0 inclusive, so one to three devices join and a world starts with two to
    // four. `reinstall` needs the second one to take a snapshot from.
    for (let count = this.#random(3); count >= 0; count--) this.join()
  }

  #one(): Peer {
    return this.#peers[this.#random(this.#peers.length)] as Peer
  }

  #value(): unknown {
    const random = this.#random
    // Two of these, written on two devices at once, make a record that is too large for one piece.
    if (this.#long && random(4) > 0) return 'x'.repeat(130_000 + random(130_000))
    // So few values that devices often write equal ones, and so few files that records share them.
    if (random(6) > 0) return random(4)
    const file = { kind: FILE_REFERENCE_KIND, hash: hash('sha256', `${random(3)}`), bytes: 1 }
    return [{ ...file, name: 'a', mediaType: 'image/png' }]
  }

  #writeOnce(store: SyncStore): void {
    const random = this.#random
    const id = `r${this.#long ? 0 : random(3)}`
    // Names that objects treat in their own way: '9' is listed before '10' and both before 'f',
    // whatever the order of writing, while sorted as text '10' comes first. `__proto__` gets lost
    // where a key is set by plain assignment.
    const field = ['f', '10', '9', '__proto__'][random(4)] as string
    const value = this.#value()
    const wide = (): object =>
      Object.fromEntries(Array.from({ length: 130 }, (_, index) => [`w${index}`, random(2)]))
    const patch = (fields: object) => {
      const record = store.patch('notes', id, fields)
      // Laying the fields over the returned record changes nothing only if it holds all of them
      // already.
      assert.ok(
        isDeepStrictEqual({ ...record, ...fields }, record),
        'A new write wins over all that was seen',
      )
    }
    const write = [
      () => store.create('notes', { id, [field]: value }),
      () => patch({ [field]: value }),
      () => patch({ [field]: value, other: random(9), f: this.#value() }),
      () => patch(random(10) > 0 ? { other: null } : wide()),
      () => store.delete('notes', id),
      () => store.undelete('notes', id),
    ][random(6)] as () => void
    // Refusals by the store are part of a history. A failed assertion in `patch` is another kind
    // of error and goes on to the test.
    try {
      write()
    } catch (error) {
      // Patching what isn't there, creating what is, or filling a record too far.
      if (!(error instanceof SyncStoreError)) throw error
    }
  }

  write(peer = this.#one()): void {
    const { store, replica } = peer
    const before = replica.memory.history.seq
    if (this.#random(8) > 0) this.#writeOnce(store)
    else {
      // Fails after three writes, so the transaction has real changes to undo. It runs alone or
      // between two writes of an outer transaction, which must keep its own part.
      const undone = () => {
        for (let count = 0; count < 3; count++) this.#writeOnce(store)
        throw new Error('undone')
      }
      const attempt = () => assert.throws(() => store.transaction(undone), { message: 'undone' })
      if (this.#random(2) > 0) attempt()
      else {
        store.transaction(() => {
          this.#writeOnce(store)
          attempt()
          this.#writeOnce(store)
        })
      }
    }
    // A store that still waits for its snapshot may take writes, but they must not enter the
    // history.
    if (store.isWaiting()) assert.equal(replica.memory.history.seq, before)
    // Reads back what the history holds and not what was called, so refused and undone writes
    // don't reach the model.
    for (const operation of peer.operationsAfter(before)) this.#written.noteOperation(operation)
  }

  /** Some operations get lost, some come twice, and none keeps its place. */
  deliver(): void {
    const [from, to] = [this.#one(), this.#one()]
    if (from === to) return
    const random = this.#random
    const all = from.operationsAfter(from.replica.memory.history.floor)
    // About two in three operations arrive. The rest is made up for by `exchangeAll` before the
    // check.
    const some = shuffled(all, random).filter(() => random(3) > 0)
    const batch = [...some, ...some.slice(0, random(3))]
    const apply = (operations: unknown[]) => mergeOperations(to.replica, operations, from.deviceId)
    // One operation of a version that must be refused makes the whole call throw, even at the end
    // of a good batch. With an empty history `all[0]` is undefined and the spread leaves just the
    // version.
    if (random(8) === 0) assert.throws(() => apply([...batch, { ...all[0], version: 3 }]))
    else apply(batch)
  }

  /** As the host does: everything after what the other has, or a snapshot when that is gone. */
  #catchUp(from: Peer, to: Peer): void {
    const known = to.replica.frontier()[from.origin] ?? 0
    // With 2 known and a floor of 5, operations 3 to 5 are gone and only a snapshot helps. With 5
    // known, everything from 6 on can still be sent.
    if (known < from.replica.memory.history.floor) to.import(from.snapshot())
    else mergeOperations(to.replica, shuffled(from.operationsAfter(known), this.#random), from.deviceId)
  }

  exchangeAll(): void {
    for (const to of shuffled(this.#peers, this.#random)) {
      for (const from of shuffled(this.#peers, this.#random)) if (from !== to) this.#catchUp(from, to)
    }
  }

  restart(): void {
    this.#one().restart()
  }

  /** Drops what all have, and sometimes more, as when a device stays away for long. */
  compact(): void {
    const { replica, origin } = this.#one()
    const known = this.#peers.map((peer) => peer.replica.frontier()[origin] ?? 0)
    replica.change((memory) => {
      const { history } = memory
      // If the peers know 4, 7 and 9, the first choice drops up to 4 and nobody misses anything.
      // The other choice may go beyond that and forces the snapshot way in `#catchUp`.
      history.drop(this.#random(4) > 0 ? Math.min(...known) : this.#random(history.seq + 1))
      replica.remember(memory)
    })
  }

  pin(): void {
    this.#snapshots.push(this.#one().snapshot())
  }

  /** A snapshot may arrive late, and its import may end half-way. */
  import(): void {
    const random = this.#random
    // Without any snapshot this looks up index 0 and finds undefined, which the next line turns
    // away together with snapshots of earlier generations.
    const snapshot = this.#snapshots[random(this.#snapshots.length || 1)]
    if (snapshot?.generation !== this.#generation) return
    this.#one().import(snapshot, random(2) > 0 ? undefined : random(snapshot.records.length + 1))
  }

  /** What a new device's app writes before the snapshot is in as a whole leaves no trace. */
  join(name = `${this.#peers.length}`, identity: Partial<GivenIdentity> = identityOf(name)): void {
    // Five devices at most.
    if (this.#peers.length > 4) return
    const snapshot = this.#one().snapshot()
    const peer = new Peer(name, { ...identity, dataGeneration: this.#generation, awaitsSnapshot: true })
    this.write(peer)
    // May stop anywhere from no record to all of them. The full import below then merges the same
    // records again, which must do no harm.
    peer.import(snapshot, this.#random(snapshot.records.length + 1))
    if (this.#random(2) > 0) peer.restart()
    for (let count = this.#random(3); count > 0; count--) this.write(peer)
    peer.import(snapshot)
    this.#peers.push(peer)
  }

  /** The app is removed from a device and comes back to it, under the same identity. */
  reinstall(): void {
    // What only the removed device has would be lost with it, while the model still expects it.
    this.exchangeAll()
    const index = this.#random(this.#peers.length)
    // Taken out before the join, so that the snapshot comes from another device.
    const [peer] = this.#peers.splice(index, 1) as [Peer]
    this.join(peer.name, { deviceId: peer.deviceId, replicaIncarnationId: peer.origin })
    peer.close()
  }

  #newIncarnation(): string {
    // Drawn from the seeded generator, since a truly random id would make a failure impossible to
    // repeat.
    return hash('sha256', `incarnation ${this.#random(2 ** 32)}`)
  }

  renew({ replica } = this.#one()): void {
    replica.change((memory) => replica.becomeIncarnation(memory, this.#newIncarnation()))
  }

  /** One device's records become everyone's. */
  startGeneration(): void {
    const owner = this.#one()
    this.#generation += 1
    const enter = ({ replica }: Peer, keepRecords: boolean) =>
      replica.change((memory) => {
        const identity = { dataGeneration: this.#generation, replicaIncarnationId: this.#newIncarnation() }
        replica.becomeReplica(memory, { ...memory.author, ...identity }, keepRecords)
      })
    enter(owner, true)
    // Taken once the owner has entered and before the others write: what they write while they
    // wait must not show up in the end.
    this.#written = owner.writes
    const baseline = owner.snapshot()
    for (const peer of this.#peers) {
      if (peer === owner) continue
      // Gives up the peer's own records, which is why the owner is skipped above.
      enter(peer, false)
      for (let count = this.#random(3); count > 0; count--) this.write(peer)
      peer.import(baseline)
      this.renew(peer)
    }
  }

  /**
   * In an ordinary history about two steps in three write, one in six delivers and one in six is
   * rare, which leaves each rare event about 1 in 48. With long texts seven in eight write.
   */
  happen(): void {
    const random = this.#random
    const rare = [
      () => this.restart(),
      () => this.compact(),
      () => this.pin(),
      () => this.import(),
      () => this.join(),
      () => this.reinstall(),
      () => this.renew(),
      () => this.startGeneration(),
    ]
    // Once they know of each other's long texts, the stores refuse more of them.
    if (this.#long ? random(8) > 0 : random(3) > 0) this.write()
    else if (random(2) > 0) this.deliver()
    else rare[random(rare.length)]?.()
  }

  /**
   * Holds only after `exchangeAll`. The snapshots are compared as well, because they also show
   * differences that the model doesn't cover, such as the order of records.
   */
  check(): void {
    const expected = this.#written.lines
    const texts = this.#peers.map((peer) => {
      assert.deepEqual(peer.writes.lines, expected)
      peer.checkRows()
      return hash('sha256', stableStringify(peer.snapshot().records))
    })
    assert.equal(new Set(texts).size, 1, 'The snapshots differ')
  }

  close(): void {
    for (const peer of this.#peers) peer.close()
  }
}

function runHistory(seed: number): void {
  const world = new World(seed)
  // Takes 5 to 34 steps: seed 7 gives 12.
  for (let step = 5 + (seed % 30); step > 0; step--) world.happen()
  world.exchangeAll()
  world.check()
  world.close()
}

test('stores that exchange all their operations hold the latest write of every field', (context) => {
  const first = Number(process.env.SEED ?? 1)
  context.diagnostic(`seeds ${first} to ${first + HISTORIES - 1}`)
  for (let seed = first; seed < first + HISTORIES; seed++) {
    try {
      runHistory(seed)
    } catch (error) {
      // Ends at the first history that differs and keeps the original error as the cause.
      throw new Error(`The stores of history ${seed} differ: run again with SEED=${seed}`, { cause: error })
    }
  }
})

test('who missed dropped history finds a number missing under the next identity too', () => {
  const peer = new Peer('a')
  const { replica, store } = peer
  for (const id of ['dropped', 'kept']) store.create('notes', { id })
  replica.change((memory) => {
    memory.history.drop(1)
    replica.becomeIncarnation(memory, hash('sha256', 'next'))
  })
  const { floor, seq } = replica.memory.history
  // A new identity doesn't start the numbers afresh. Others know 0 of it, which is below the floor
  // of 1, so they see that something is missing and ask for a snapshot.
  assert.deepEqual([floor, seq], [1, 2])
  peer.close()
})

test('what devices filled together can be changed at once, and the change reaches them', () => {
  const many = Array.from({ length: 600 }, (_, index) => `${index}`)
  const fillings = {
    'long texts': (name: string) => ({ [name]: 'x'.repeat(250_000) }),
    'many fields': (name: string) => Object.fromEntries(many.map((index) => [name + index, 'x'])),
  }
  for (const [id, fill] of Object.entries(fillings)) {
    const peers = ['a', 'b', 'c', 'd', 'e'].map((name) => new Peer(name))
    const [first, ...others] = peers as [Peer, ...Peer[]]
    // Each device creates the record before it has seen the others', so none is refused. Merged,
    // the record holds 1,250,000 characters or 3,000 fields, more than any one device wrote.
    for (const { name, store } of peers) store.create('notes', { id, ...fill(name) })
    for (const peer of others) mergeOperations(first.replica, peer.operationsAfter(0), peer.deviceId)
    const { id: _, ...all } = first.store.get<Record<string, string>>('notes', id) ?? {}
    // Changes each field, so the single patch below is as large as the whole record: texts of
    // 250,000 characters become 249,999.
    const shorter = Object.fromEntries(Object.entries(all).map(([name, text]) => [name, text.slice(1)]))
    first.store.patch('notes', id, shorter)
    for (const { replica, store } of others) {
      // The others don't merge each other's fillings directly. What they get from the first device
      // must be enough, as its patch sets all the fields.
      mergeOperations(replica, first.operationsAfter(0), first.deviceId)
      assert.ok(isDeepStrictEqual(store.get('notes', id), { id, ...shorter }), id)
    }
    for (const peer of peers) peer.close()
  }
})
