/*
 * Receives a snapshot in pieces, keeps them in a file, and merges their records into the store
 * when all have arrived. An import runs from begin through addChunk to finalize, and its row in
 * snapshot_imports carries the state across restarts: the manifest, a mark for each piece, a
 * remembered activation and at last the result. While the result is null the import is open;
 * afterwards the row only answers repeated calls. RecordMerger does the work on single records,
 * both for this path and for applyWhole, which takes a snapshot in one piece without row or file.
 */
import { constants, rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { stableStringify } from '../protocol/canonical.mts'
import { codedError } from '../protocol/coded-error.mts'
import { type ReplicaActivation, validateReplicaActivation } from '../protocol/data-generation.mts'
import { fields } from '../protocol/values.mts'
import type { FieldClock, Frontier } from '../protocol.mts'
import {
  type SnapshotManifest,
  type SnapshotRecord,
  snapshotManifestDigest,
  validateSnapshotChunk,
  validateSnapshotManifest,
  validateSnapshotPayload,
} from '../snapshot-validator.mts'
import {
  assertPlausible,
  assertPlausibleFrontier,
  MAX_ACTIVE_SNAPSHOT_IMPORTS,
  MAX_SNAPSHOT_COMPLETIONS,
  SNAPSHOT_COMPLETION_RETENTION_MS,
  SNAPSHOT_IMPORT_RETENTION_MS,
} from '../store-limits.mts'
import { writeAll } from './files/content-folder.mts'
import {
  assertFieldsFit,
  isPartOf,
  latestLamport,
  PARTS,
  type RecordState,
  stateFromSnapshot,
  writesLostBy,
} from './record-state.mts'
import { operationsOf } from './record-writes.mts'
import type { Replica } from './replica.mts'
import type { Memory } from './replica-memory.mts'
import { judgeSnapshot, offsetOf, readChunk } from './snapshot-chunks.mts'
import { SyncStoreError, storageError } from './store-error.mts'
import { TimeSlice } from './time-slice.mts'

/**
 * Stored as JSON in the result column, so that a repeated finalize returns the same answer. Its
 * total counts records, while the total of a retryable outcome or of the progress counts pieces.
 */
export type SnapshotCompletion = {
  outcome: 'committed'
  snapshotId: string
  total: number
  frontier: Frontier
  replicaActivation?: unknown
}

export type SnapshotFinalizeOutcome =
  | SnapshotCompletion
  | { outcome: 'retryable'; snapshotId: string; received: number; total: number }
  | { outcome: 'confirmation-required'; snapshotId: string; manifest: SnapshotManifest }

export type SnapshotImportProgress = {
  snapshotId: string
  received: number
  chunks: number
  total: number
  completed: boolean
  result?: SnapshotCompletion
}

/**
 * Received holds one character for each piece, in the order of the manifest; the other columns
 * hold JSON.
 */
type ImportRow = { manifest: string; received: string; activation: string | null; result: string | null }

const ARRIVED = '1'

/**
 * Snapshots that arrive from other devices. The pieces wait in a file until all are here; then their
 * records are merged in short transactions. Merging twice changes nothing, so an interruption costs only time,
 * and the receipts follow last: until then every operation would still be taken.
 */
export class SnapshotImports {
  readonly #folder: string
  readonly #replica: Replica
  /**
   * The merges under way by snapshot id, so that a second finalize joins the first instead of
   * starting another.
   */
  readonly #running = new Map<string, Promise<SnapshotCompletion>>()

  constructor(folder: string, replica: Replica) {
    this.#folder = folder
    this.#replica = replica
  }

  /**
   * openSnapshotFolder expects this suffix, and keeps such a file only while its row has no
   * result.
   */
  #path(id: string): string {
    return join(this.#folder, `${id}.import`)
  }

  #row(id: unknown): ImportRow {
    const row = this.#replica.database.get<ImportRow>(
      'SELECT manifest, received, activation, result FROM snapshot_imports WHERE id = ?',
      String(id),
    )
    if (!row) throw new SyncStoreError('SNAPSHOT_NOT_FOUND', 'This snapshot import was never begun', 404)
    return row
  }

  /**
   * A waiting store counts as empty even when it has records.
   */
  #filled(memory: Memory): boolean {
    if (memory.waiting) return false
    return this.#replica.database.get('SELECT 1 FROM records LIMIT 1') !== undefined
  }

  begin(value: unknown): SnapshotImportProgress {
    const manifest = judgeSnapshot(() => validateSnapshotManifest(value, this.#replica.memory.author))
    assertPlausibleFrontier(manifest.frontier)
    const { database } = this.#replica
    // A repeated begin changes nothing and reports how far the import has come, with the result if
    // it is finished. The same id with another manifest is refused, as pieces already stored were
    // placed by the first one.
    const known = database.get<ImportRow>('SELECT * FROM snapshot_imports WHERE id = ?', manifest.id)
    if (!known) {
      this.#replica.change(() => {
        // Runs before the insert and in the same change, which is why both limits below leave one
        // place free.
        this.#forgetOld()
        database.run(
          'INSERT INTO snapshot_imports (id, manifest, received, changed_at) VALUES (?, ?, ?, ?)',
          manifest.id,
          JSON.stringify(manifest),
          '0'.repeat(manifest.chunks.length),
          Date.now(),
        )
      })
    } else if (stableStringify(JSON.parse(known.manifest)) !== stableStringify(manifest)) {
      throw codedError('SNAPSHOT_CONFLICT', 'Another snapshot has this id')
    }
    return this.#progress(manifest.id)
  }

  #forgetOld(): void {
    const { database } = this.#replica
    const unfinished = database.all<{ id: string; changed_at: number }>(
      'SELECT id, changed_at FROM snapshot_imports WHERE result IS NULL ORDER BY changed_at DESC',
    )
    // Newest first, so the index tells how many younger imports there are. With a maximum of 4,
    // the indexes 0 to 2 stay and the rest go, which makes room for the new one.
    for (const [index, { id, changed_at }] of unfinished.entries()) {
      const expired = changed_at < Date.now() - SNAPSHOT_IMPORT_RETENTION_MS
      if (expired || index >= MAX_ACTIVE_SNAPSHOT_IMPORTS - 1) this.discard(id)
    }
    // Completions go by age and by number. SQLite takes an OFFSET only after a LIMIT, and -1 means
    // no limit, so the inner query names all but the newest ones.
    database.run(
      `DELETE FROM snapshot_imports WHERE result IS NOT NULL AND (changed_at < ? OR id IN
        (SELECT id FROM snapshot_imports WHERE result IS NOT NULL ORDER BY changed_at DESC LIMIT -1 OFFSET ?))`,
      Date.now() - SNAPSHOT_COMPLETION_RETENTION_MS,
      MAX_SNAPSHOT_COMPLETIONS - 1,
    )
  }

  /**
   * The marks are the whole account: 0110 means 2 of 4 pieces received.
   */
  #progress(id: string): SnapshotImportProgress {
    const { received, result } = this.#row(id)
    const chunks = received.length
    return {
      snapshotId: id,
      received: received.replaceAll('0', '').length,
      chunks,
      total: chunks,
      completed: result !== null,
      ...(result === null ? {} : { result: JSON.parse(result) }),
    }
  }

  async addChunk(value: unknown): Promise<SnapshotImportProgress> {
    const id = String(fields(value).snapshotId)
    const row = this.#row(id)
    // A late piece of a finished import gets the result as its answer, without being checked or
    // written.
    if (row.result !== null) return this.#progress(id)
    const manifest: SnapshotManifest = JSON.parse(row.manifest)
    const scope = { manifest, ...this.#replica.memory.author }
    const { chunk, text } = judgeSnapshot(() => validateSnapshotChunk(value, scope))
    // The 0 covers a chunk without records, where the maximum of nothing would be -Infinity.
    assertPlausible(Math.max(0, ...chunk.records.map(latestLamport)))
    // A record that fails here turns away its piece before any of it is stored, instead of
    // stopping a merge halfway.
    for (const record of chunk.records) assertFieldsFit(stateFromSnapshot(record))
    // A piece that comes twice is checked again but not written again.
    if (row.received[chunk.index] !== ARRIVED) {
      try {
        // Pieces may come in any order: each has its place in the file.
        await using file = await open(this.#path(id), constants.O_RDWR | constants.O_CREAT, 0o600)
        // The place follows from the sizes in the manifest: after pieces of 500 and 400 bytes, the
        // third begins at 900. The file is opened without truncation, so pieces already there
        // survive.
        await writeAll(file, Buffer.from(text), offsetOf(manifest.chunks, chunk.index))
        // Must come before the mark: after a crash, a piece marked as arrived but not on the disk
        // would never be asked for again.
        await file.sync()
      } catch (error) {
        throw storageError(error)
      }
      // Sets one character, counted from 1 in SQL: for index 2 in 0000 it joins the first 2
      // characters, the mark, and the rest from position 4, giving 0010. It works on the column's
      // present value, not on the row read above, so marks made by other pieces during the writing
      // are kept.
      this.#replica.change(() =>
        this.#replica.database.run(
          `UPDATE snapshot_imports SET changed_at = ?,
            received = substr(received, 1, ?) || '${ARRIVED}' || substr(received, ?) WHERE id = ?`,
          Date.now(),
          chunk.index,
          chunk.index + 2,
          id,
        ),
      )
    }
    return this.#progress(id)
  }

  /** Merges a snapshot that is here as a whole, once; asking again gives the same answer. */
  async finalize(
    id: unknown,
    activation: unknown = null,
    confirmed = false,
    incarnation: string | null = null,
  ): Promise<SnapshotFinalizeOutcome> {
    const row = this.#row(id)
    if (row.result !== null) return JSON.parse(row.result)
    const manifest: SnapshotManifest = JSON.parse(row.manifest)
    const { received, total } = this.#progress(manifest.id)
    // Not an error: the sender can add the remaining pieces and ask again.
    if (received < total) return { outcome: 'retryable', snapshotId: manifest.id, received, total }
    // From here to the entry in the map nothing is awaited, so two calls cannot both start a
    // merge.
    const running = this.#running.get(manifest.id)
    if (running) return running

    // An activation given now goes before one remembered from an earlier call that ended in a
    // question for confirmation.
    const given = activation ?? (row.activation === null ? null : JSON.parse(row.activation))
    if (given !== null) this.#checkActivation(given, manifest)
    const { memory } = this.#replica
    // Others have seen later writes of this device than it holds itself, as after an older backup came back.
    const resets = this.#replica.ownSequenceIn(manifest) > memory.history.seq
    // Example: the snapshot has this device's writes up to 120 and the history ends at 90. A store
    // with records then asks first; one that is empty or waiting goes on. The activation is
    // remembered, so the confirming call need not bring it again.
    if (resets && !confirmed && this.#filled(memory)) {
      if (activation !== null) this.#rememberActivation(manifest.id, activation)
      return { outcome: 'confirmation-required', snapshotId: manifest.id, manifest }
    }
    // The entry is removed after a failure too, so that a later finalize can try again. This runs
    // only after the line below has set it, since a promise's callbacks never run at once.
    const run = this.#merge(manifest, given, incarnation).finally(() => this.#running.delete(manifest.id))
    this.#running.set(manifest.id, run)
    return run
  }

  #rememberActivation(id: string, activation: unknown): void {
    this.#replica.change(() =>
      this.#replica.database.run(
        'UPDATE snapshot_imports SET activation = ? WHERE id = ?',
        JSON.stringify(activation),
        id,
      ),
    )
  }

  /**
   * An activation is bound to one step: this generation, the incarnation that is current now, and
   * exactly this snapshot by id and digest. Once the replica has become another incarnation, the
   * same activation no longer passes.
   */
  #checkActivation(value: unknown, manifest: SnapshotManifest): ReplicaActivation {
    const { author } = this.#replica.memory
    const activation = validateReplicaActivation(value, author)
    if (
      activation.dataGeneration !== author.dataGeneration ||
      activation.previousReplicaIncarnationId !== author.replicaIncarnationId ||
      activation.snapshotId !== manifest.id ||
      activation.manifestDigest !== snapshotManifestDigest(manifest)
    ) {
      throw codedError(
        'INVALID_REPLICA_ACTIVATION',
        'Replica activation is missing, unsupported, stale, or foreign',
      )
    }
    return activation
  }

  async #merge(
    manifest: SnapshotManifest,
    activation: unknown,
    incarnation: string | null,
  ): Promise<SnapshotCompletion> {
    const slice = new TimeSlice()
    const collections = new Set<string>()
    // One merger serves all chunks, because the parts of a record may continue in the next chunk.
    const merger = new RecordMerger(this.#replica)
    // Lost writes are recorded again on the way, and may take no number that others have seen.
    if (!this.#replica.memory.waiting) this.#replica.seeOwnSequence(this.#replica.ownSequenceIn(manifest))
    for (const descriptor of manifest.chunks) {
      // Only one piece is read at a time, so the memory needed does not grow with the whole
      // snapshot.
      const text = await readChunk(this.#path(manifest.id), manifest.chunks, descriptor)
      const { records } = JSON.parse(text.toString()) as { records: SnapshotRecord[] }
      // The index advances in the inner loop; the outer one pauses between transactions. The do
      // loop merges at least one record in each, so the import moves on even when the time slice
      // is already used up.
      for (let next = 0; next < records.length; await slice.next()) {
        this.#replica.change((memory) => {
          // Asked again in each transaction, since the app can change the store during every
          // pause.
          assertCurrent(memory, manifest)
          do {
            const record = records[next++] as SnapshotRecord
            if (merger.merge(memory, record)) collections.add(record.collection)
          } while (next < records.length && !slice.used)
          // The clock may not lag behind records that stay when the import is interrupted.
          this.#replica.remember(memory)
        })
      }
    }
    // Receipts, incarnation and result belong to one change. If the result were stored separately,
    // an interruption could leave adopted receipts with an import that still looks open.
    const result = this.#replica.change((memory) => {
      assertCurrent(memory, manifest)
      this.#replica.adoptReceipts(memory, manifest)
      if (activation !== null) {
        this.#replica.becomeIncarnation(memory, (activation as ReplicaActivation).replicaIncarnationId)
      }
      // Comes after the activation's incarnation, so this one holds when both are given.
      if (incarnation !== null) this.#replica.becomeIncarnation(memory, incarnation)
      // Names whole collections rather than single records, and only those in which the merge
      // changed something.
      for (const collection of collections) this.#replica.changes.note(collection, null)
      const completion: SnapshotCompletion = {
        outcome: 'committed',
        snapshotId: manifest.id,
        total: manifest.recordCount,
        frontier: this.#replica.frontier(memory),
        ...(activation === null ? {} : { replicaActivation: activation }),
      }
      this.#replica.database.run(
        'UPDATE snapshot_imports SET result = ?, changed_at = ? WHERE id = ?',
        JSON.stringify(completion),
        Date.now(),
        manifest.id,
      )
      return completion
    })
    // Only after the result is stored, since until then a repeated merge needs the file. If it is
    // left behind, openSnapshotFolder removes it, as the row now has a result.
    rmSync(this.#path(manifest.id), { force: true })
    return result
  }

  /**
   * Ends an open import; a finished one keeps its row and its answer. The file is touched only if
   * a row was deleted, so an unknown id does nothing and returns false.
   */
  discard(id: unknown): { snapshotId: string; discarded: boolean } {
    const discarded = this.#replica.change(() =>
      this.#replica.database.run('DELETE FROM snapshot_imports WHERE id = ? AND result IS NULL', String(id)),
    )
    if (discarded > 0) rmSync(this.#path(String(id)), { force: true })
    return { snapshotId: String(id), discarded: discarded > 0 }
  }

  /** Takes a snapshot that came in one piece, which only a store without data does. */
  applyWhole(value: unknown): {
    initialized: boolean
    replaced: boolean
    imported: number
    frontier: Frontier
  } {
    // The check for existing data, the records and the receipts share one change, so no write of
    // the app can come between them.
    return this.#replica.change((memory) => {
      const snapshot = judgeSnapshot(() => validateSnapshotPayload(value, memory.author))
      assertPlausibleFrontier(snapshot.frontier)
      if (this.#filled(memory)) {
        throw new SyncStoreError('SNAPSHOT_STORE_NOT_EMPTY', 'The app holds data already', 409)
      }
      const merger = new RecordMerger(this.#replica)
      for (const record of snapshot.records) {
        if (merger.merge(memory, record)) this.#replica.changes.note(record.collection, record.id)
      }
      // Last here too, after every record has been merged.
      this.#replica.adoptReceipts(memory, snapshot)
      return {
        initialized: true,
        replaced: false,
        imported: snapshot.records.length,
        frontier: this.#replica.frontier(memory),
      }
    })
  }
}

/** The store may be moved to another generation between two steps of an import. */
function assertCurrent({ author }: Memory, { dataGeneration }: SnapshotManifest): void {
  // Compares the generation alone; a new incarnation within the same generation does not stop an
  // import.
  if (author.dataGeneration !== dataGeneration) {
    throw new SyncStoreError('SNAPSHOT_STALE', 'The app’s data was replaced during the import', 503)
  }
}

/** Merges a snapshot's records one after the other: parts of an oversized one follow it. */
export class RecordMerger {
  readonly #replica: Replica
  /**
   * The last record that was not a part. The parts after it are merged under its key, so records
   * must be passed in the order of the snapshot.
   */
  #owner = { collection: '', id: '' }

  constructor(replica: Replica) {
    this.#replica = replica
  }

  /**
   * Takes in one record or part and tells whether the store changed. The clock is moved forward
   * first, so that it does not lag behind what is merged.
   */
  merge(memory: Memory, record: SnapshotRecord): boolean {
    this.#replica.seeClock(memory, latestLamport(record))
    if (!isPartOf(record, this.#owner)) {
      // Reached by a part at the very start, or one that follows a record it does not belong to.
      if (record.collection === PARTS) {
        throw codedError('INVALID_SNAPSHOT', 'Sync snapshot has a part without its record')
      }
      this.#owner = { collection: record.collection, id: record.id }
    }
    const { collection, id } = this.#owner
    const writes = stateFromSnapshot(record)
    // Must come before the merge: afterwards the store would hold these writes, and none would
    // appear lost.
    this.#recordAgain(memory, collection, id, writes)
    return this.#replica.records.merge(collection, id, writes, memory.devices)
  }

  /**
   * This device's own writes that it lacks were lost with its disk. They enter its history again: another device may
   * lack them too, and only their origin sends operations.
   */
  #recordAgain(memory: Memory, collection: string, id: string, writes: RecordState): void {
    const { author, devices, history, waiting } = memory
    const isOwn = ({ deviceId }: FieldClock) => deviceId === author.deviceId
    // Spares loading the stored record when no field carries this device's clock, and a waiting
    // store records nothing.
    if (waiting || !Object.values(writes.clocks).some(isOwn)) return
    const held = this.#replica.records.load(collection, id, devices)?.state
    // Without a stored record there is no held state to compare with. Each write enters the
    // history under its original clock, not a new one, so it does not pass for a later edit.
    for (const { clock, document, present } of writesLostBy(author.deviceId, held, writes)) {
      // A snapshot can name more fields at one clock than this device has ever written at once.
      for (const step of operationsOf(document, present))
        history.append(clock, collection, id, step.present, stableStringify(step.patch))
    }
  }
}
