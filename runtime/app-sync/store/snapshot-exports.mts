/*
 * Writes all records of one moment into a file of chunks, hands those chunks out, and deletes them
 * on release. A pin goes from recordTexts through writeChunks into a temporary file, which is
 * renamed before its manifest enters snapshot_exports; a snapshot counts as kept only while both
 * row and file exist. Frontiers of pins still being written are held in memory, so that
 * lowestPinned counts them before they have a row. The digest and the one-piece snapshot read the
 * same record texts but store nothing.
 */
import { createHash, hash, randomUUID } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { stableStringify } from '../protocol/canonical.mts'
import { SYNC_WIRE_LIMITS } from '../protocol/wire.mts'
import type { Frontier } from '../protocol.mts'
import {
  SNAPSHOT_LIMITS,
  type SnapshotChunkDescriptor,
  type SnapshotManifest,
  snapshotChunkText,
  validateSnapshotManifest,
} from '../snapshot-validator.mts'
import { MAX_ACTIVE_SNAPSHOT_EXPORTS, SNAPSHOT_PIN_FORGOTTEN_MS } from '../store-limits.mts'
import type { FrozenDatabase } from './database.mts'
import { syncFolder } from './files/content-folder.mts'
import { snapshotTexts } from './record-state.mts'
import { type Devices, type RecordRow, stateOf } from './record-table.mts'
import type { ReceiptState, Replica } from './replica.mts'
import { judgeSnapshot, readChunk } from './snapshot-chunks.mts'
import { SyncStoreError, storageError } from './store-error.mts'
import { TimeSlice } from './time-slice.mts'

/**
 * A page shorter than this ends the walk in recordTexts, so 500 rows take three queries: 250, 250
 * and none.
 */
const ROWS_AT_ONCE = 250

/** Copies of the records at one moment, kept in pieces until the devices that need them have them. */
export class SnapshotExports {
  readonly #folder: string
  readonly #replica: Replica
  /** The frontiers of the snapshots that are being written. */
  readonly #beingPinned = new Set<Frontier>()

  constructor(folder: string, replica: Replica) {
    this.#folder = folder
    this.#replica = replica
  }

  /**
   * openSnapshotFolder builds the same name from each row and deletes what does not match, so the
   * suffix has to agree there. A leftover ending in .export.new never matches and goes at the next
   * opening.
   */
  #path(id: string): string {
    return join(this.#folder, `${id}.export`)
  }

  /**
   * Looks at the row alone. Release depends on this, for it must be able to drop a row whose file
   * is lost.
   */
  #stored(id: string): SnapshotManifest | undefined {
    const row = this.#replica.database.get<{ manifest: string }>(
      'SELECT manifest FROM snapshot_exports WHERE id = ?',
      id,
    )
    return row && JSON.parse(row.manifest)
  }

  /** A snapshot whose file is lost counts as released: whoever needs it is sent another. */
  #manifest(id: string): SnapshotManifest | undefined {
    return existsSync(this.#path(id)) ? this.#stored(id) : undefined
  }

  /** Copies the records as they are now, while the app goes on. */
  pin(): Promise<SnapshotManifest> {
    return this.#pin(randomUUID(), new Date().toISOString())
  }

  /** Keeps the snapshot of this manifest, or makes it again when the records are still the same. */
  async retain(value: unknown): Promise<SnapshotManifest> {
    const manifest = judgeSnapshot(() => validateSnapshotManifest(value, this.#replica.memory.author))
    // Canonical text makes the order of keys irrelevant to the comparisons below.
    const canonical = stableStringify(manifest)
    const kept = this.#manifest(manifest.id)
    if (kept && stableStringify(kept) === canonical) return kept
    // The new copy takes over id and time, and the id is also part of each chunk's text. If the
    // records and receipts are the same, the manifests therefore agree down to the chunk hashes.
    const made = kept ?? (await this.#pin(manifest.id, manifest.createdAt))
    if (stableStringify(made) === canonical) return made
    // Only a copy made by this call is dropped. One that was kept before under the same id stays,
    // though its manifest differs.
    if (!kept) this.release(manifest.id)
    throw new SyncStoreError(
      'SNAPSHOT_UNAVAILABLE',
      'The records have changed since this snapshot was taken, and it is no longer kept',
      409,
    )
  }

  async #pin(id: string, createdAt: string): Promise<SnapshotManifest> {
    // Receipts from before the moment are safe: an operation too many is harmless, one too few would be lost.
    const { memory } = this.#replica
    this.#replica.assertNotWaiting(memory)
    // Called only for its error, so that a full store refuses before anything is copied. #keep
    // asks again, because other pins may have been added during the writing.
    this.#pinToEvict()
    const { workspaceId, dataGeneration, replicaIncarnationId } = memory.author
    const { frontier, sparse } = this.#replica.receiptState(memory)
    const path = this.#path(id)
    // From here until the row exists, lowestPinned learns of this snapshot only through the set.
    this.#beingPinned.add(frontier)
    try {
      const { recordCount, chunks } = await this.#replica.database.frozen((moment) =>
        writeChunks(moment, memory.devices, id, `${path}.new`),
      )
      // The contents were synced by writeChunks, and the folder is synced next, so the row is
      // written only once a complete file has its final name.
      await rename(`${path}.new`, path)
      syncFolder(this.#folder)
      const manifest: SnapshotManifest = {
        version: 1,
        snapshotVersion: 2,
        id,
        workspaceId,
        dataGeneration,
        replicaIncarnationId,
        frontier,
        sparseReceipts: sparse,
        recordCount,
        chunks,
        createdAt,
      }
      this.#keep(manifest)
      return manifest
    } catch (error) {
      await rm(`${path}.new`, { force: true })
      // When #keep fails, the file has its final name but no row, and must go. If a row with this
      // id exists, the file belongs to it and stays.
      if (!this.#manifest(id)) await rm(path, { force: true })
      throw storageError(error)
    } finally {
      // On success the row is already written and nothing is awaited in between, so lowestPinned
      // sees the frontier without a gap.
      this.#beingPinned.delete(frontier)
    }
  }

  /** Null while there is room for another pin. Only a forgotten one gives way: a device may wait for any other. */
  #pinToEvict(): string | null {
    const pins = this.#replica.database.all<{ id: string; pinned_at: number }>(
      'SELECT id, pinned_at FROM snapshot_exports ORDER BY pinned_at',
    )
    const [oldest] = pins
    // The rows come oldest first, so if the first is not forgotten, none is.
    if (!oldest || pins.length < MAX_ACTIVE_SNAPSHOT_EXPORTS) return null
    if (oldest.pinned_at < Date.now() - SNAPSHOT_PIN_FORGOTTEN_MS) return oldest.id
    throw new SyncStoreError(
      'SNAPSHOT_PINS_FULL',
      `${MAX_ACTIVE_SNAPSHOT_EXPORTS} snapshots are on their way to other devices already`,
      503,
    )
  }

  #keep(manifest: SnapshotManifest): void {
    // The manifest carries the incarnation from before the copying, which may have changed while
    // the chunks were written.
    if (this.#replica.memory.author.replicaIncarnationId !== manifest.replicaIncarnationId) {
      throw new SyncStoreError('SNAPSHOT_STALE', 'The app’s data was replaced during the snapshot', 503)
    }
    const forgotten = this.#pinToEvict()
    if (forgotten !== null) this.release(forgotten)
    // REPLACE matters when retain makes a snapshot again whose row outlived its file: the row gets
    // the new manifest and a fresh pinned_at.
    this.#replica.change(() =>
      this.#replica.database.run(
        'INSERT OR REPLACE INTO snapshot_exports VALUES (?, ?, ?)',
        manifest.id,
        JSON.stringify(manifest),
        Date.now(),
      ),
    )
  }

  /** The sequence of an origin that every open pin contains. Whoever imports one needs all that follows. */
  lowestPinned(origin: string): number {
    // Forgotten pins do not count, by the same bound that lets #pinToEvict give them up. With pins
    // at 40 and 25 the result is 25; a frontier that lacks the origin makes it 0, and without any
    // pin it is Infinity, which limits nothing.
    const kept = this.#replica.database
      .all<{ frontier: string }>(
        "SELECT manifest ->> 'frontier' AS frontier FROM snapshot_exports WHERE pinned_at >= ?",
        Date.now() - SNAPSHOT_PIN_FORGOTTEN_MS,
      )
      .map(({ frontier }): Frontier => JSON.parse(frontier))
    return Math.min(...[...kept, ...this.#beingPinned].map((frontier) => frontier[origin] ?? 0))
  }

  /** The canonical text of one chunk, as its descriptor announced it. */
  async chunk(id: string, index: number): Promise<Buffer> {
    const chunks = this.#manifest(id)?.chunks
    const chunk = chunks?.[index]
    if (!chunks || !chunk) {
      throw new SyncStoreError('SNAPSHOT_NOT_FOUND', 'There is no such piece of a snapshot', 404)
    }
    return readChunk(this.#path(id), chunks, chunk)
  }

  release(id: string): { snapshotId: string; releasedChunks: number } {
    // An unknown id gives 0 and changes nothing. That works because writeChunks produces at least
    // one chunk for every stored manifest.
    const releasedChunks = this.#stored(id)?.chunks.length ?? 0
    if (releasedChunks > 0) {
      // The row goes first: after an interruption here the file is one that no row knows, and
      // openSnapshotFolder removes it.
      this.#replica.change(() => this.#replica.database.run('DELETE FROM snapshot_exports WHERE id = ?', id))
      rmSync(this.#path(id), { force: true })
    }
    return { snapshotId: id, releasedChunks }
  }

  /** A digest of all records, and the edits that they consist of. Stores with the same edits have the same records. */
  async digest(): Promise<{ receiptState: ReceiptState; digest: string }> {
    const { memory, database } = this.#replica
    this.#replica.assertNotWaiting(memory)
    const receiptState = this.#replica.receiptState(memory)
    const digest = createHash('sha256')
    const slice = new TimeSlice()
    await database.frozen(async (moment) => {
      // The texts come in the order of the primary key, so the order in which a store received its
      // records has no influence on the digest.
      for (const text of recordTexts(moment, memory.devices)) {
        digest.update(text)
        if (slice.used) await slice.next()
      }
    })
    return { receiptState, digest: digest.digest('hex') }
  }

  /** The JSON text of all records in one piece; larger ones have to be pinned. */
  whole(): string {
    const { memory, database } = this.#replica
    this.#replica.assertNotWaiting(memory)
    const { workspaceId, dataGeneration, replicaIncarnationId } = memory.author
    const { frontier, sparse } = this.#replica.receiptState(memory)
    const scope = {
      version: 2,
      workspaceId,
      dataGeneration,
      replicaIncarnationId,
      frontier,
      sparseReceipts: sparse,
    }
    // Takes off the closing brace, so that the records can be added as the last member.
    const head = JSON.stringify(scope).slice(0, -1)
    const texts: string[] = []
    // The text around the records takes 14 bytes, 12 before them and 2 after, so 20 leaves a
    // little room. Each record adds one more for its comma.
    let bytes = Buffer.byteLength(head) + 20
    for (const text of recordTexts(database, memory.devices)) {
      bytes += Buffer.byteLength(text) + 1
      // Checked while reading, so an oversized store is refused without all of its texts being
      // collected.
      if (bytes > SYNC_WIRE_LIMITS.logicalPayloadBytes) {
        throw new SyncStoreError('SYNC_WIRE_LIMIT', 'Sync snapshot is oversized', 413)
      }
      texts.push(text)
    }
    return `${head},"records":[${texts.join(',')}]}`
  }
}

/**
 * Walks the records page by page in key order, continuing after the last key instead of counting
 * an offset. The pair is compared as a unit: after (notes, z) comes (tasks, a). One row can yield
 * several texts, so counts taken from here are of texts, not of rows.
 */
export function* recordTexts(database: Pick<FrozenDatabase, 'all'>, devices: Devices): Generator<string> {
  let last: Pick<RecordRow, 'collection' | 'id'> = { collection: '', id: '' }
  for (;;) {
    const rows = database.all<RecordRow>(
      `SELECT collection, id, present, document, clocks FROM records
        WHERE (collection, id) > (?, ?) ORDER BY collection, id LIMIT ?`,
      last.collection,
      last.id,
      ROWS_AT_ONCE,
    )
    for (const row of rows) yield* snapshotTexts(row.collection, row.id, stateOf(row, devices))
    if (rows.length < ROWS_AT_ONCE) return
    last = rows.at(-1) as RecordRow
  }
}

/** The limit on the number of chunks needs no check: any two in a row are larger than one may be. */
function assertShareable(recordCount: number, chunks: readonly SnapshotChunkDescriptor[]): void {
  const records = recordCount - SNAPSHOT_LIMITS.records
  const bytes = chunks.reduce((sum, chunk) => sum + chunk.bytes, 0) - SNAPSHOT_LIMITS.totalBytes
  // Names only the limits that are exceeded. Megabytes are rounded up to tenths: 150,000 bytes too
  // many are 1.43 tenths and show as 0.2 MB, and a single byte shows as 0.1 MB, never as 0.
  const excess = [
    ...(records > 0 ? [`${records.toLocaleString('en')} ${records === 1 ? 'record' : 'records'}`] : []),
    ...(bytes > 0 ? [`${Math.ceil(bytes / 104_857.6) / 10} MB`] : []),
  ]
  if (excess.length === 0) return
  throw new SyncStoreError(
    'SNAPSHOT_TOO_LARGE',
    `The app’s data is too large to share, by ${excess.join(' and ')}: the limit is 100,000 records with 64 MB in all, and deleted records count`,
    413,
  )
}

async function writeChunks(
  moment: FrozenDatabase,
  devices: Devices,
  id: string,
  path: string,
): Promise<{ recordCount: number; chunks: SnapshotChunkDescriptor[] }> {
  const slice = new TimeSlice()
  const chunks: SnapshotChunkDescriptor[] = []
  let recordCount = 0
  let texts: string[] = []
  // The frame is measured with the highest chunk number, so that a shorter real index can only
  // make a chunk smaller than reckoned.
  const emptyBytes = Buffer.byteLength(snapshotChunkText(id, SNAPSHOT_LIMITS.chunks, []))
  let bytes = emptyBytes
  await using file = await open(path, 'w', 0o600)
  // Turns the collected texts into the next chunk. Hash and length come from the very bytes that
  // are appended, and chunks follow each other without gaps, which is what offsetOf relies on to
  // find them.
  const close = async () => {
    const chunk = Buffer.from(snapshotChunkText(id, chunks.length, texts))
    chunks.push({ index: chunks.length, sha256: hash('sha256', chunk), bytes: chunk.length })
    recordCount += texts.length
    texts = []
    bytes = emptyBytes
    await file.appendFile(chunk)
  }
  for (const text of recordTexts(moment, devices)) {
    const added = Buffer.byteLength(text) + 1
    // Closes the chunk before the text that would overflow it. With a limit of 1,000, a frame of
    // 100 and texts of 400 bytes, the sum goes 501, 902, and the third text would make 1,303: it
    // starts the next chunk at 501.
    if (bytes + added > SNAPSHOT_LIMITS.chunkBytes) await close()
    texts.push(text)
    bytes += added
    if (slice.used) await slice.next()
  }
  // An empty store still gets one chunk without records, since release takes a count of zero for
  // an unknown snapshot.
  if (texts.length > 0 || chunks.length === 0) await close()
  // The totals are known only now. An error here leads to the catch in #pin, which removes the
  // temporary file.
  assertShareable(recordCount, chunks)
  await file.sync()
  return { recordCount, chunks }
}
