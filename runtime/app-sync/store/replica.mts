import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { stableStringify } from '../protocol/canonical.mts'
import { codedError } from '../protocol/coded-error.mts'
import type { PlainObject } from '../protocol/values.mts'
import {
  type Frontier,
  MAX_PATCH_FIELDS,
  mostJsonBytes,
  operationOrigin,
  validateSyncOperation,
} from '../protocol.mts'
import type { SparseReceipts } from '../snapshot-validator.mts'
import { MAX_RECORD_BYTES } from '../store-limits.mts'
import { assertPlausible } from './counter-limit.mts'
import type { StoreDatabase } from './database.mts'
import { type Author, History, toOperation } from './history.mts'
import { firstAuthor, type GivenIdentity, nextAuthor } from './identity.mts'
import {
  frontierOf,
  mergeReceipts,
  missingRanges,
  type Receipts,
  receive,
  type SequenceRange,
  sparseOf,
  withinLimits,
} from './receipts.mts'
import { type ChangeListener, MOST_CHANGES_NAMED, RecordChanges } from './record-changes.mts'
import {
  assertFieldsFit,
  assertWithinLimit,
  joinedStates,
  mergeState,
  PARTS,
  type RecordState,
  setMember,
  sizeOf,
  surelyFits,
  writtenAt,
} from './record-state.mts'
import { Devices, newRecord, RecordTable } from './record-table.mts'
import { SyncStoreError } from './store-error.mts'

export type ReceiptState = {
  frontier: Frontier
  sparse: SparseReceipts
  missingRanges: Record<string, SequenceRange[]>
}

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

// Other peers may be some numbers ahead of the one that showed a set-back disk: they must find a gap too.
const NUMBERS_SKIPPED = 256

const LOOK_AROUND_MS = 500

const MOST_OPERATIONS_AT_ONCE = 500
// Leaves room below 1 MiB for what stands around the operations.
const MOST_BYTES_AT_ONCE = 1_000_000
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
  /** The sequences that the history moved to after a set-back, and where the pages sent of them ended. */
  #moved: { origin: string; after: number; to: number; pageEnds: Set<number> } | undefined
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
    else database.write(() => this.#found(firstAuthor(given)))
    const joins = ({ bootstrapped, waiting }: Memory) => given.awaitsSnapshot && !bootstrapped && !waiting
    if (joins(this.memory)) {
      this.change((memory) => joins(memory) && this.becomeReplica(memory, memory.author, false))
    }
  }

  #found(author: Author): void {
    // Another program may have been faster.
    this.database.run(
      'INSERT INTO replica VALUES (1, ?, ?, ?, ?, 0, 0, 0, 0) ON CONFLICT DO NOTHING',
      author.workspaceId,
      author.deviceId,
      author.dataGeneration,
      author.replicaIncarnationId,
    )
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
      this.#memory = this.#recall()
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

  #recall(): Memory {
    const row = this.database.get<ReplicaRow>('SELECT * FROM replica')
    if (!row) throw new Error('The store has no identity yet')
    const receipts: Receipts = new Map()
    for (const { origin, applied, sparse } of this.database.all<{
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
      history: new History(this.database, row),
      receipts,
      devices: new Devices(this.database),
    }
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
      this.#memory = this.#recall()
      throw error
    }
  }

  /** Keeps what no row of the history or the receipts tells. */
  remember({ author, history, bootstrapped, waiting }: Memory): void {
    this.database.run(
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

  subscribe(listener: ChangeListener): () => void {
    if (!this.#watch) this.#unheardAfter = undefined
    this.#watch ??= setInterval(() => this.#lookAround(), LOOK_AROUND_MS).unref()
    return this.changes.subscribe(listener)
  }

  close(): void {
    clearInterval(this.#watch)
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

  /** Writes a small new record in one go; false when it has to go through `write`. */
  insert(collection: string, id: string, document: PlainObject, text: string): boolean {
    const fieldCount = Object.keys(document).length
    if (fieldCount > MAX_PATCH_FIELDS || !surelyFits(text.length, fieldCount)) return false
    return this.change(({ author, history, devices, waiting }) => {
      if (waiting) return false
      const clock = { lamport: history.lamport + 1, deviceId: author.deviceId }
      if (!this.records.insert(collection, id, text, clock, devices)) return false
      history.lamport = clock.lamport
      history.append(clock, collection, id, true, text)
      this.changes.note(collection, id)
      return true
    })
  }

  /**
   * Writes fields of a record, its existence or both, over all that this device has seen. `judge` may refuse
   * the record's new JSON text.
   */
  write(
    collection: string,
    id: string,
    patch: PlainObject,
    present: boolean | null,
    judge: (text: string, before: string) => void,
  ): void {
    this.change((memory) => {
      const { author, history, devices } = memory
      const records = this.visibleRecords(memory)
      const record = records.load(collection, id, devices) ?? newRecord()
      const { state } = record
      const before = sizeOf(collection, id, state, record.text)
      // Only a record above its limit takes a patch that might be above the limit of one operation.
      const mostBytes = before.bytes > MAX_RECORD_BYTES ? MAX_RECORD_BYTES : Number.POSITIVE_INFINITY
      const steps = operationsOf(patch, present, mostBytes).map((step) => {
        const clock = { lamport: ++history.lamport, deviceId: author.deviceId }
        const writes = writtenAt(clock, step.patch, step.present)
        mergeState(state, writes)
        return { clock, writes }
      })
      const text = stableStringify(state.document)
      // Judged before the first row is written: a transaction may go on after the refusal.
      if (Object.keys(patch).length > 0) {
        judge(text, record.wasPresent ? record.text : '')
        assertWithinLimit(collection, id, state, text, before)
        if (before.bytes > 0) for (const { writes } of steps) assertFieldsFit(writes)
      }
      // A provisional write leaves no operation, from which its clock could be read after a restart.
      if (memory.waiting) this.remember(memory)
      else {
        for (const { clock, writes } of steps) {
          history.append(clock, collection, id, writes.present, stableStringify(writes.document))
        }
      }
      records.save(collection, id, record, devices, text)
      this.changes.note(collection, id)
    })
  }

  /** This replica's own next write passes every clock that it has seen. */
  seeClock(memory: Memory, lamport: number): void {
    assertPlausible(lamport)
    memory.history.lamport = Math.max(memory.history.lamport, lamport)
  }

  /** Merges another device's operations and tells which of them were new. */
  apply(operations: readonly unknown[], authenticatedOrigin: string): boolean[] {
    return this.change((memory) => {
      this.assertNotWaiting(memory)
      const { author, receipts, devices } = memory
      const touched = new Map<string, { collection: string; id: string; writes: RecordState[] }>()
      const origins = new Set<string>()
      const expected = { ...author, authenticatedOrigin }
      const applied = operations.map((value) => {
        const operation = validateSyncOperation(value, expected)
        const origin = operationOrigin(operation)
        if (origin === author.replicaIncarnationId) {
          throw codedError('SPOOFED_OPERATION_ORIGIN', 'Sync operation origin is spoofed')
        }
        const receipt = receipts.get(origin) ?? { applied: 0, sparse: [] }
        if (!receive(receipt, operation.seq)) return false
        receipts.set(origin, receipt)
        origins.add(origin)
        this.seeClock(memory, operation.lamport)

        const { collection, recordId: id, patch, exists, lamport, deviceId } = operation
        if (collection === PARTS)
          throw codedError('INVALID_OPERATION', 'Sync operation collection is invalid')
        const writes = writtenAt({ lamport, deviceId }, patch, typeof exists === 'boolean' ? exists : null)
        assertFieldsFit(writes)
        const key = `${collection}\0${id}`
        const record = touched.get(key)
        if (record) record.writes.push(writes)
        else touched.set(key, { collection, id, writes: [writes] })
        return true
      })
      if (origins.size === 0) return applied
      if (!withinLimits(receipts)) {
        throw new SyncStoreError(
          'SYNC_RECEIPTS_FULL',
          'These operations are too far ahead of those that are still missing',
          503,
        )
      }
      for (const { collection, id, writes } of touched.values()) {
        if (this.records.merge(collection, id, joinedStates(writes), devices)) {
          this.changes.note(collection, id)
        }
      }
      this.saveReceipts(memory, origins)
      this.remember(memory)
      return applied
    })
  }

  saveReceipts({ receipts }: Memory, origins: Iterable<string>): void {
    for (const origin of origins) {
      const receipt = receipts.get(origin)
      if (receipt) {
        this.database.run(
          'INSERT INTO receipts VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET applied = excluded.applied, sparse = excluded.sparse',
          origin,
          receipt.applied,
          JSON.stringify(receipt.sparse),
        )
      } else this.database.run('DELETE FROM receipts WHERE origin = ?', origin)
    }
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
    const last = Math.min(to, history.seq, from + MOST_OPERATIONS_AT_ONCE - 1)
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
    if (this.#moved && from <= this.#moved.to) this.#moved.pageEnds.add(from + texts.length - 1)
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
    this.saveReceipts(memory, [previous, incarnation])
    this.remember(memory)
  }

  /** Starts a history of its own over the same records, or drops them and waits for a snapshot. */
  becomeReplica(memory: Memory, author: Author, keepRecords: boolean): void {
    const { history, receipts } = memory
    this.#nameDevice(memory, author.deviceId)
    memory.author = { ...author }
    memory.bootstrapped = false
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
  seeOwnSequence(seq: number): void {
    if (!this.#isFromLostHistory(seq, this.memory)) return
    assertPlausible(seq)
    this.change((memory) => {
      if (!this.#isFromLostHistory(seq, memory)) return
      const { author, history, waiting } = memory
      // Writes since the set-back may be among the dropped ones. A gap makes the peers ask for a snapshot.
      const gap = history.floor > 0 && !waiting ? NUMBERS_SKIPPED : 0
      history.continueAfter(Math.max(seq, history.seq) + gap)
      this.remember(memory)
      const origin = author.replicaIncarnationId
      this.#moved = { origin, after: history.floor, to: history.seq, pageEnds: new Set() }
    })
  }

  #isFromLostHistory(seq: number, { author, history }: Memory): boolean {
    if (seq > history.seq) return true
    // A second peer got further in the lost history than the first: it stands where no page has ended.
    const moved = this.#moved
    if (moved?.origin !== author.replicaIncarnationId) return false
    return seq > moved.after && seq < moved.to && !moved.pageEnds.has(seq)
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
    this.saveReceipts(memory, receipts.keys())
    this.remember(memory)
  }
}

/** What a snapshot says of the operations in it. */
export type SnapshotSource = { frontier: Frontier; sparseReceipts?: SparseReceipts }

type LocalStep = { patch: PlainObject; present: boolean | null }

/** A write of more than one operation takes becomes several; the first one tells of the existence. */
function operationsOf(patch: PlainObject, present: boolean | null, mostBytes: number): LocalStep[] {
  let step: LocalStep = { patch: {}, present }
  const steps = [step]
  let fieldCount = 0
  let bytes = 0
  for (const name of Object.keys(patch)) {
    const added = mostJsonBytes(patch[name])
    if (fieldCount === MAX_PATCH_FIELDS || (fieldCount > 0 && bytes + added > mostBytes)) {
      step = { patch: {}, present: null }
      steps.push(step)
      fieldCount = 0
      bytes = 0
    }
    setMember(step.patch, name, patch[name])
    fieldCount += 1
    bytes += added
  }
  return steps
}
