import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { test } from 'node:test'
import { stableStringify } from '../protocol/canonical.mts'
import { collectFileReferences, FILE_REFERENCE_KIND } from '../protocol/file-reference.mts'
import type { FieldClock, SyncOperation } from '../protocol.mts'
import {
  type SnapshotRecord,
  validateSnapshotReceipts,
  validateSnapshotRecord,
} from '../snapshot-validator.mts'
import { SyncStore, SyncStoreError } from '../store.mts'
import { StoreDatabase } from './database.mts'
import { FileStore } from './file-store.mts'
import type { RecordRow } from './record-table.mts'
import { unpackClocks } from './record-table.mts'
import { Replica, type SnapshotSource } from './replica.mts'
import { recordTexts } from './snapshot-exports.mts'
import { RecordMerger } from './snapshot-imports.mts'

const HISTORIES = Number(process.env.HISTORIES ?? 1_500)

type Random = (below: number) => number

function randomFrom(seed: number): Random {
  let state = seed >>> 0
  return (below) => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below
  }
}

function shuffled<Item>(items: readonly Item[], random: Random): Item[] {
  const result = [...items]
  for (let index = result.length - 1; index > 0; index--) {
    const other = random(index + 1)
    ;[result[index], result[other]] = [result[other] as Item, result[index] as Item]
  }
  return result
}

/** The latest write of each field, and of each record's existence, by "collection/id field". */
class Writes {
  readonly #latest = new Map<string, { clock: FieldClock; value: string }>()

  note(place: string, clock: FieldClock, value: unknown): void {
    const known = this.#latest.get(place)?.clock
    if (
      known &&
      (known.lamport > clock.lamport || (known.lamport === clock.lamport && known.deviceId > clock.deviceId))
    )
      return
    this.#latest.set(place, { clock, value: stableStringify(value) })
  }

  noteOperation({ collection, recordId, patch, clocks, exists }: SyncOperation): void {
    const record = `${collection}/${recordId}`
    for (const name of Object.keys(patch))
      this.note(`${record} ${name}`, clocks[name] as FieldClock, patch[name])
    if (exists !== undefined) this.note(`${record} $exists`, clocks.$exists as FieldClock, exists)
  }

  /** One short line each, since a value may be a long text. */
  get lines(): string[] {
    return [...this.#latest]
      .map(([place, { clock, value }]) => {
        const shown =
          value.length < 40 ? value : `${value.length} characters, ${hash('sha1', value).slice(0, 6)}`
        return `${place} = ${shown} (${clock.lamport} ${clock.deviceId.slice(0, 4)})`
      })
      .sort()
  }
}

type Snapshot = { generation: number; source: SnapshotSource; records: SnapshotRecord[] }

class Peer {
  readonly deviceId: string
  readonly #database = new StoreDatabase(':memory:')
  replica: Replica
  store: SyncStore

  constructor(name: string, generation: number) {
    this.deviceId = hash('sha256', name)
    this.replica = new Replica(this.#database, {
      workspaceId: 'shared',
      deviceId: this.deviceId,
      dataGeneration: generation,
      replicaIncarnationId: this.deviceId,
      awaitsSnapshot: false,
    })
    this.store = new SyncStore(this.replica, new FileStore('/nowhere', this.replica))
  }

  restart(): void {
    this.replica = new Replica(this.#database, { awaitsSnapshot: false })
    this.store = new SyncStore(this.replica, new FileStore('/nowhere', this.replica))
  }

  get origin(): string {
    return this.replica.memory.author.replicaIncarnationId
  }

  operationsAfter(seq: number): SyncOperation[] {
    const operations: SyncOperation[] = []
    while (seq + operations.length < this.replica.memory.history.seq) {
      const texts = this.replica.operationTexts(seq + operations.length + 1)
      assert.ok(texts.length > 0, 'the history goes on, but nothing of it can be sent')
      for (const text of texts) operations.push(JSON.parse(text))
    }
    return operations
  }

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
      const clockOf = (name: string) =>
        (Object.hasOwn(clocks, name) ? clocks[name] : clocks['']) as FieldClock
      const document = JSON.parse(row.document)
      for (const name of Object.keys(document))
        writes.note(`${record} ${name}`, clockOf(name), document[name])
      if (row.present !== null) writes.note(`${record} $exists`, clockOf('$exists'), row.present === 1)
    }
    return writes
  }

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
    this.#long = seed % 50 === 0
    for (const name of ['a', 'b', 'c'].slice(0, 2 + this.#random(2))) this.#peers.push(new Peer(name, 1))
  }

  #one(): Peer {
    return this.#peers[this.#random(this.#peers.length)] as Peer
  }

  #value(): unknown {
    const random = this.#random
    // Two of these, written on two devices at once, make a record that is too large for one piece.
    if (this.#long && random(4) > 0) return 'x'.repeat(130_000 + random(130_000))
    if (random(6) > 0) return random(4)
    const file = { kind: FILE_REFERENCE_KIND, hash: hash('sha256', `${random(3)}`), bytes: 1 }
    return [{ ...file, name: 'a', mediaType: 'image/png' }]
  }

  write(peer = this.#one()): void {
    const random = this.#random
    const { store } = peer
    const id = `r${this.#long ? 0 : random(3)}`
    const field = ['f', '10', '9', '__proto__'][random(4)] as string
    const value = this.#value()
    const write = [
      () => store.create('notes', { id, [field]: value }),
      () => store.patch('notes', id, { [field]: value }),
      () => store.patch('notes', id, { [field]: value, other: random(9), f: this.#value() }),
      () => store.delete('notes', id),
      () => store.undelete('notes', id),
    ][random(5)] as () => void
    const before = peer.replica.memory.history.seq
    try {
      write()
    } catch (error) {
      // Patching what isn't there, creating what is, or filling a record too far.
      if (!(error instanceof SyncStoreError)) throw error
    }
    for (const operation of peer.operationsAfter(before)) this.#written.noteOperation(operation)
  }

  /** Some operations get lost, some come twice, and none keeps its place. */
  deliver(): void {
    const [from, to] = [this.#one(), this.#one()]
    if (from === to) return
    const random = this.#random
    const operations = shuffled(from.operationsAfter(from.replica.memory.history.floor), random).filter(
      () => random(3) > 0,
    )
    to.replica.apply([...operations, ...operations.slice(0, random(3))], from.deviceId)
  }

  /** As the host does: everything after what the other has, or a snapshot when that is gone. */
  #catchUp(from: Peer, to: Peer): void {
    const known = to.replica.frontier()[from.origin] ?? 0
    if (known < from.replica.memory.history.floor) to.import(from.snapshot())
    else to.replica.apply(shuffled(from.operationsAfter(known), this.#random), from.deviceId)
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
      memory.history.drop(this.#random(4) > 0 ? Math.min(...known) : this.#random(memory.history.seq + 1))
      replica.remember(memory)
    })
  }

  pin(): void {
    this.#snapshots.push(this.#one().snapshot())
  }

  /** A snapshot may arrive late, and its import may end half-way. */
  import(): void {
    const random = this.#random
    const snapshot = this.#snapshots[random(this.#snapshots.length || 1)]
    if (snapshot?.generation !== this.#generation) return
    this.#one().import(snapshot, random(2) > 0 ? undefined : random(snapshot.records.length + 1))
  }

  join(): void {
    if (this.#peers.length > 4) return
    const source = this.#one()
    const peer = new Peer(`late ${this.#peers.length}`, this.#generation)
    for (let count = this.#random(3); count > 0; count--) this.write(peer)
    peer.import(source.snapshot())
    this.#peers.push(peer)
  }

  #newIncarnation(): string {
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
    this.#written = owner.writes
    const baseline = owner.snapshot()
    for (const peer of this.#peers) {
      if (peer === owner) continue
      enter(peer, false)
      for (let count = this.#random(3); count > 0; count--) this.write(peer)
      peer.import(baseline)
      this.renew(peer)
    }
  }

  happen(): void {
    const rare = [
      this.restart,
      this.compact,
      this.pin,
      this.import,
      this.join,
      this.renew,
      this.startGeneration,
    ]
    const random = this.#random
    // Once they know of each other's long texts, the stores refuse more of them.
    if (this.#long ? random(8) > 0 : random(3) > 0) this.write()
    else if (random(2) > 0) this.deliver()
    else (rare[random(rare.length)] as () => void).call(this)
  }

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
    for (const { store } of this.#peers) store.close()
  }
}

function runHistory(seed: number): void {
  const world = new World(seed)
  for (let step = 5 + (seed % 30); step > 0; step--) world.happen()
  world.exchangeAll()
  world.exchangeAll()
  world.check()
  world.close()
}

test('stores that exchange all their operations hold the latest write of every field', (context) => {
  const first = Number(process.env.SEED ?? Date.now() % 1_000_000_000)
  context.diagnostic(`seeds ${first} to ${first + HISTORIES - 1}`)
  for (let seed = first; seed < first + HISTORIES; seed++) {
    try {
      runHistory(seed)
    } catch (error) {
      throw new Error(`The stores of history ${seed} differ: run again with SEED=${seed}`, { cause: error })
    }
  }
})
