import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { test } from 'node:test'
import { validateSnapshotReceipts, validateSnapshotRecord } from '../snapshot-validator.mts'
import { SyncStore, SyncStoreError } from '../store.mts'
import { StoreDatabase } from './database.mts'
import { FileStore } from './file-store.mts'
import { Replica } from './replica.mts'
import { recordTexts } from './snapshot-exports.mts'
import { RecordMerger } from './snapshot-imports.mts'

const HISTORIES = 1_500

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

class Peer {
  readonly deviceId: string
  readonly replica: Replica
  readonly store: SyncStore

  constructor(name: string) {
    this.deviceId = hash('sha256', name)
    this.replica = new Replica(new StoreDatabase(':memory:'), {
      workspaceId: 'shared',
      deviceId: this.deviceId,
      replicaIncarnationId: this.deviceId,
      awaitsSnapshot: false,
    })
    this.store = new SyncStore(this.replica, new FileStore('/nowhere', this.replica))
  }

  get operations(): object[] {
    return this.replica.operationTexts(1).map((text) => JSON.parse(text))
  }

  /** Every text is one that a snapshot may carry. */
  get records(): string[] {
    const { database, memory } = this.replica
    const texts = [...recordTexts(database, memory.devices)]
    for (const text of texts) validateSnapshotRecord(JSON.parse(text))
    return texts
  }

  joinFrom(source: Peer): void {
    const { frontier, sparse } = source.replica.receiptState()
    validateSnapshotReceipts(frontier, sparse)
    const merger = new RecordMerger(this.replica)
    this.replica.change((memory) => {
      for (const text of source.records) merger.merge(memory, JSON.parse(text))
      this.replica.adoptReceipts(memory, { frontier, sparseReceipts: sparse })
    })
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

function writeSomething({ store }: Peer, random: Random, long: boolean): void {
  const id = `r${long ? 0 : random(3)}`
  const field = `f${random(3)}`
  // Two of these, written on two devices at once, make a record that is too large for one piece.
  const value = long && random(4) > 0 ? 'x'.repeat(130_000 + random(130_000)) : random(4)
  const write = [
    () => store.create('notes', { id, [field]: value }),
    () => store.patch('notes', id, { [field]: value }),
    () => store.patch('notes', id, { [field]: value, other: random(9) }),
    () => store.delete('notes', id),
    () => store.undelete('notes', id),
  ][random(5)] as () => void
  try {
    write()
  } catch (error) {
    // Patching what isn't there, creating what is, or filling a record too far.
    if (!(error instanceof SyncStoreError)) throw error
  }
}

function deliver(from: Peer, to: Peer, random: Random): void {
  // Some operations get lost, some come twice, and none keeps its place.
  const operations = shuffled(from.operations, random).filter(() => random(3) > 0)
  to.replica.apply([...operations, ...operations.slice(0, random(3))], from.deviceId)
}

function exchangeAll(peers: readonly Peer[], random: Random): void {
  for (const to of shuffled(peers, random)) {
    for (const from of shuffled(peers, random)) {
      if (from !== to) to.replica.apply(shuffled(from.operations, random), from.deviceId)
    }
  }
}

function runHistory(seed: number): void {
  const random = randomFrom(seed)
  const peers = ['a', 'b', 'c'].slice(0, 2 + random(2)).map((name) => new Peer(name))
  const long = seed % 50 === 0
  const one = () => peers[random(peers.length)] as Peer
  for (let step = 5 + random(20); step > 0; step--) {
    const [from, to] = [one(), one()]
    // Once they know of each other's long texts, the stores refuse more of them.
    if (long || random(3) > 0) writeSomething(from, random, long)
    else if (from !== to) deliver(from, to, random)
  }
  if (long) exchangeAll(peers, random)
  if (long || random(4) === 0) {
    const late = new Peer('late')
    writeSomething(late, random, long)
    late.joinFrom(one())
    peers.push(late)
  }
  exchangeAll(peers, random)
  const [first, ...others] = peers.map(({ records }) => records)
  for (const records of others) assert.deepEqual(records, first)
  for (const { store } of peers) store.close()
}

test('stores that exchange all their operations hold the same records', (context) => {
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
