import { randomInt } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { SYNC_WIRE_LIMITS } from '../protocol/wire.mts'
import type { Frontier } from '../protocol.mts'
import type { SparseReceipts } from '../snapshot-validator.mts'
import { assertPlausible } from '../store-limits.mts'
import type { StoreDatabase } from './database.mts'
import { firstAuthor, type GivenIdentity, nextAuthor } from './identity.mts'
import { frontierOf, mergeReceipts, missingRanges, type SequenceRange, sparseOf } from './receipts.mts'
import { type ChangeListener, MOST_CHANGES_NAMED, RecordChanges } from './record-changes.mts'
import { Devices, RecordTable } from './record-table.mts'
import {
  type Author,
  type Memory,
  type Moved,
  recallMemory,
  saveMemory,
  saveReceipts,
  storeFirstAuthor,
  toOperation,
} from './replica-memory.mts'
import { SyncStoreError } from './store-error.mts'

export type ReceiptState = {
  frontier: Frontier
  sparse: SparseReceipts
  missingRanges: Record<string, SequenceRange[]>
}

// Other peers may have got further in the lost history than the one that showed it: no new write may take their numbers.
// They still take new writes behind such a gap, and behind a second and third one. Its length is drawn, since the same
// backup may be put back again: peers may then hold writes from after the first time.
const NUMBERS_SKIPPED = [20_000, 32_000] as const

const LOOK_AROUND_MS = 500

// Leaves room for what stands around the operations.
const MOST_BYTES_AT_ONCE = SYNC_WIRE_LIMITS.logicalPayloadBytes - 48_576
const ROWS_AT_ONCE = 50
const DROPPED_AT_ONCE = 10_000

/**
 * One device's copy of an app's records. Each change of it, local or remote, is one transaction that holds
 * the records, the operation or receipt, and the clock.
 */
export class Replica {
  readonly database: StoreDatabase
  readonly records: RecordTable
  readonly changes = new RecordChanges()
  /** What the app writes while the store waits. A table of its own keeps it apart from a half-merged snapshot. */
  readonly #provisional: RecordTable
  #memory: Memory | undefined
  #foreignVersion = -1
  /** The last sequence before another program's writes that the listeners have not heard of yet. */
  #unheardAfter: number | undefined
  #watch: NodeJS.Timeout | undefined

  constructor(database: StoreDatabase, given: GivenIdentity) {
    this.database = database
    this.records = new RecordTable(database, 'records')
    this.#provisional = new RecordTable(database, 'provisional_records')
    if (database.get('SELECT one FROM replica')) this.#follow(given)
    else database.write(() => storeFirstAuthor(database, firstAuthor(given)))
    const joins = ({ bootstrapped, waiting }: Memory) => given.awaitsSnapshot && !bootstrapped && !waiting
    if (joins(this.memory)) {
      this.change((memory) => joins(memory) && this.becomeReplica(memory, memory.author, false))
    }
  }

  #follow(given: GivenIdentity): void {
    const stored = this.memory.author
    const next = nextAuthor(stored, given)
    if (isDeepStrictEqual(stored, next)) return
    this.change((memory) => {
      if (next.workspaceId !== stored.workspaceId || next.dataGeneration !== stored.dataGeneration) {
        const waitsOn = memory.waiting && next.workspaceId === stored.workspaceId
        this.becomeReplica(memory, next, !waitsOn)
      } else {
        this.#nameDevice(memory, next.deviceId)
        this.becomeIncarnation(memory, next.replicaIncarnationId)
      }
    })
  }

  /** The device's earlier clocks are its own under the new name too. */
  #nameDevice(memory: Memory, deviceId: string): void {
    if (deviceId === memory.author.deviceId) return
    this.database.run(
      'UPDATE devices SET device_id = ? WHERE device_id = ?',
      deviceId,
      memory.author.deviceId,
    )
    memory.devices = new Devices(this.database)
    memory.author.deviceId = deviceId
    this.remember(memory)
  }

  get memory(): Memory {
    const version = this.database.foreignVersion()
    if (!this.#memory || version !== this.#foreignVersion) {
      this.#unheardAfter ??= this.#memory?.history.seq
      this.#memory = recallMemory(this.database)
      this.#foreignVersion = version
    }
    return this.#memory
  }

  /** A script that writes beside the server tells nobody: its operations do. */
  #lookAround(): void {
    const { history } = this.memory
    const known = this.#unheardAfter
    if (known === undefined) return
    this.#unheardAfter = undefined
    this.database.noticeLog()
    for (const { collection, id } of history.read(known + 1, MOST_CHANGES_NAMED + 1)) {
      this.changes.note(collection, id)
    }
    this.changes.commit()
  }

  /** One transaction, in which `work` may change the memory too: a failure forgets both. */
  change<Result>(work: (memory: Memory) => Result): Result {
    if (this.database.writing) return this.database.write(() => work(this.#memory as Memory))
    try {
      const result = this.database.write(() => work(this.memory))
      this.changes.commit()
      return result
    } catch (error) {
      this.#memory = undefined
      this.changes.forget()
      throw error
    }
  }

  /** Like `change`, but inside of another transaction a failure undoes what `work` did, and only that. */
  changeApart<Result>(work: () => Result): Result {
    if (!this.database.writing) return this.change(work)
    try {
      return this.database.savepoint(work)
    } catch (error) {
      this.#memory = recallMemory(this.database)
      throw error
    }
  }

  remember(memory: Memory): void {
    saveMemory(this.database, memory)
  }

  subscribe(listener: ChangeListener): () => void {
    if (!this.#watch) this.#unheardAfter = undefined
    this.#watch ??= setInterval(() => this.#lookAround(), LOOK_AROUND_MS).unref()
    return this.changes.subscribe(listener)
  }

  close(): void {
    clearInterval(this.#watch)
    this.changes.unsubscribeAll()
    this.database.close()
  }

  /** The records that the app reads and writes. */
  visibleRecords({ waiting }: Memory = this.memory): RecordTable {
    return waiting ? this.#provisional : this.records
  }

  /** For all that would be acknowledged and then dropped, or would hand on a part of the data as the whole. */
  assertNotWaiting({ waiting }: Memory = this.memory): void {
    if (!waiting) return
    throw new SyncStoreError(
      'STORE_WAITING',
      'The app’s shared data is still on its way from another device. Try again when it has arrived.',
      503,
    )
  }

  /** This replica's own next write passes every clock that it has seen. */
  seeClock(memory: Memory, lamport: number): void {
    assertPlausible(lamport)
    memory.history.lamport = Math.max(memory.history.lamport, lamport)
  }

  /** This replica's own origin counts in every frontier, also before its first write. */
  frontier({ author, history, receipts }: Memory = this.memory): Frontier {
    return { [author.replicaIncarnationId]: history.seq, ...frontierOf(receipts) }
  }

  receiptState(memory: Memory = this.memory): ReceiptState {
    return {
      frontier: this.frontier(memory),
      sparse: sparseOf(memory.receipts),
      missingRanges: missingRanges(memory.receipts),
    }
  }

  /**
   * The JSON texts of the replica's own operations from `from` to `to`, as many as fit into one answer or
   * event: at least one, since an operation is far below that size.
   */
  operationTexts(from: number, to = Number.MAX_SAFE_INTEGER): string[] {
    const { author, history } = this.memory
    const last = Math.min(to, history.seq, from + SYNC_WIRE_LIMITS.batchOperations - 1)
    const texts: string[] = []
    let bytes = 0
    while (from + texts.length <= last && bytes <= MOST_BYTES_AT_ONCE) {
      const next = from + texts.length
      const rows = history.read(next, Math.min(ROWS_AT_ONCE, last - next + 1))
      if (rows[0]?.seq !== next) throw new Error(`The history has no operation ${next}`)
      for (const row of rows) {
        const text = JSON.stringify(toOperation(row, author))
        bytes += Buffer.byteLength(text) + 1
        if (bytes > MOST_BYTES_AT_ONCE) break
        texts.push(text)
      }
    }
    return texts
  }

  /**
   * Forgets the operations that no device needs, in steps that others' turns fit between. Up to where is
   * asked again for each step: a snapshot may have been pinned meanwhile, or the origin may have changed.
   */
  async compact(floorOf: (origin: string) => number): Promise<number> {
    let deleted = 0
    for (;;) {
      const { author, history } = this.memory
      const floor = floorOf(author.replicaIncarnationId)
      const next = Math.min(floor, history.seq, history.floor + DROPPED_AT_ONCE)
      if (next <= history.floor) return deleted
      deleted += this.change((memory) => {
        const dropped = memory.history.drop(next)
        this.remember(memory)
        return dropped
      })
      await nextTurn()
    }
  }

  /** Goes on as another incarnation: what peers may lack is sent again under the new origin. */
  becomeIncarnation(memory: Memory, incarnation: string): void {
    const { author, history, receipts } = memory
    const previous = author.replicaIncarnationId
    if (incarnation === previous) return
    const { applied = 0, sparse = [] } = receipts.get(incarnation) ?? {}
    const used = sparse.at(-1) ?? applied
    if (history.seq > 0) receipts.set(previous, { applied: history.seq, sparse: [] })
    receipts.delete(incarnation)
    // One number stands for all that is no longer kept: who may lack some of it finds that number missing.
    history.continueAfter(history.floor > 0 ? used + 1 : used)
    author.replicaIncarnationId = incarnation
    saveReceipts(this.database, memory, [previous, incarnation])
    this.remember(memory)
  }

  /** Starts a history of its own over the same records, or drops them and waits for a snapshot. */
  becomeReplica(memory: Memory, author: Author, keepRecords: boolean): void {
    const { history, receipts } = memory
    this.#nameDevice(memory, author.deviceId)
    memory.author = { ...author }
    memory.bootstrapped = false
    memory.moved = null
    receipts.clear()
    history.clear()
    this.database.run('DELETE FROM receipts')
    this.database.run('DELETE FROM snapshot_exports')
    this.database.run('DELETE FROM snapshot_imports')
    this.#endWait(memory)
    if (!keepRecords) {
      this.#noteAll(this.records)
      this.records.clear()
      memory.waiting = true
    }
    this.remember(memory)
  }

  #noteAll(records: RecordTable): void {
    for (const collection of records.collections()) this.changes.note(collection, null)
  }

  #endWait(memory: Memory): void {
    if (!memory.waiting) return
    this.#noteAll(this.#provisional)
    this.#noteAll(this.records)
    this.#provisional.clear()
    memory.waiting = false
  }

  /**
   * Another device holds this replica's operations up to `seq`. When those can't be the present ones, the disk
   * was set back, and the device would take new writes for repeats: the history moves above the number.
   */
  seeOwnSequence(seq: number): boolean {
    if (seq <= this.memory.history.seq) return false
    assertPlausible(seq)
    return this.change((memory) => {
      const { author, history, waiting } = memory
      if (seq <= history.seq) return false
      const after = this.moved(memory)?.lost.after ?? history.seq
      const upTo = waiting ? seq : seq + randomInt(...NUMBERS_SKIPPED)
      // Who may lack writes since the set-back finds this number missing, and asks for a snapshot.
      history.continueAfter(waiting ? upTo : upTo + 1)
      memory.moved = { origin: author.replicaIncarnationId, lost: { after, upTo }, to: history.seq }
      this.remember(memory)
      return true
    })
  }

  /** Null when no set-back has ever moved the history of the present origin. */
  moved({ moved, author }: Memory = this.memory): Moved | null {
    return moved?.origin === author.replicaIncarnationId ? moved : null
  }

  /** For an origin that may not have written what was received as its own: its operations come again. */
  forgetReceipts(origin: string): void {
    this.change((memory) => {
      memory.receipts.delete(origin)
      saveReceipts(this.database, memory, [origin])
    })
  }

  /** The highest sequence of this replica's own origin that a snapshot's devices have seen. */
  ownSequenceIn({ frontier, sparseReceipts = {} }: SnapshotSource, { author } = this.memory): number {
    const origin = author.replicaIncarnationId
    return Math.max(frontier[origin] ?? 0, sparseReceipts[origin]?.at(-1) ?? 0)
  }

  /** Takes over the receipts of a snapshot whose records are all in, which ends the wait for it. */
  adoptReceipts(memory: Memory, source: SnapshotSource): void {
    const { author, receipts } = memory
    const { [author.replicaIncarnationId]: _frontier, ...frontier } = source.frontier
    const { [author.replicaIncarnationId]: _sparse, ...sparseReceipts } = source.sparseReceipts ?? {}
    mergeReceipts(receipts, { frontier, sparseReceipts })
    this.seeOwnSequence(this.ownSequenceIn(source, memory))
    this.#endWait(memory)
    memory.bootstrapped = true
    saveReceipts(this.database, memory, receipts.keys())
    this.remember(memory)
  }
}

/** What a snapshot says of the operations in it. */
export type SnapshotSource = { frontier: Frontier; sparseReceipts?: SparseReceipts }
