/*
 * Judges sync snapshots in the forms they take: a whole payload, a manifest with one chunk, or a
 * manifest with its loaded records. Control runs from the outer object down through receipts,
 * record list, record, document and clock, and the first breach throws. A record is turned into
 * canonical text while it is judged, and the chunk check joins those texts to compare their size
 * and hash with the manifest. What passes is handed back as the same object, now typed, except
 * that a loaded snapshot and a pair of receipts are wrapped in a new one. No state is kept between
 * calls.
 */
import { hash } from 'node:crypto'
import { stableStringify } from './protocol/canonical.mts'
import { codedError } from './protocol/coded-error.mts'
import {
  isBoundedText,
  isPlainObject,
  isProtocolTimestamp,
  isSafeInteger,
  isScopedText,
  isSyncFieldName,
  isSyncRecordId,
  matches,
  type PlainObject,
  SHA256,
} from './protocol/values.mts'
import { type FieldClock, type Frontier, nestedTooDeep } from './protocol.mts'
import { MAX_RECORD_BYTES, MAX_SEQUENCE_GAP, MAX_SPARSE_RECEIPTS_PER_ORIGIN } from './store-limits.mts'

/**
 * The limits are not redundant: 256 chunks of 524,288 bytes would come to twice `totalBytes`, so
 * 128 full chunks already reach the total.
 */
export const SNAPSHOT_LIMITS = Object.freeze({
  records: 100_000,
  chunks: 256,
  chunkBytes: 524_288,
  totalBytes: 67_108_864,
  origins: 256,
  sparseReceipts: 16_384,
  documentFields: 1_024,
  /** Every field's clock and one for the record's existence. */
  clocks: 1_025,
})

/** Origin to the rising sequences received above the origin's frontier. */
export type SparseReceipts = Record<string, number[]>

/**
 * An origin may occur in either half alone; one without a frontier entry counts as having frontier
 * 0.
 */
export type SnapshotReceipts = { frontier: Frontier; sparseReceipts: SparseReceipts }

export type SnapshotRecord = {
  collection: string
  id: string
  document: PlainObject
  /** One clock for each field of the document, and at most one of `$exists` and `$tombstone`. */
  clocks: Record<string, FieldClock>
  tombstone: boolean
  updatedAt?: string | null
}

export type SyncSnapshot = {
  /**
   * A payload may carry either version, while a snapshot assembled from a manifest always gets 2.
   */
  version: 1 | 2
  workspaceId: string
  dataGeneration: number
  replicaIncarnationId?: string | null
  frontier: Frontier
  sparseReceipts?: SparseReceipts
  records: SnapshotRecord[]
}

/**
 * `index` must equal the descriptor's position in the manifest, and `bytes` counts the bytes of
 * the chunk's canonical text, not its characters.
 */
export type SnapshotChunkDescriptor = { index: number; sha256: string; bytes: number }

export type SnapshotManifest = {
  version: 1
  snapshotVersion: 2
  id: string
  workspaceId: string
  dataGeneration: number
  replicaIncarnationId?: string | null
  frontier: Frontier
  sparseReceipts?: SparseReceipts
  /**
   * The total over all chunks. One chunk cannot prove it, so it is compared only once all records
   * are loaded.
   */
  recordCount: number
  chunks: SnapshotChunkDescriptor[]
  createdAt: string
}

export type SnapshotChunk = { version: 1; snapshotId: string; index: number; records: SnapshotRecord[] }

/**
 * What the caller expects; data from another workspace or generation is refused.
 */
export type SnapshotScope = { workspaceId: string; dataGeneration: number }

/**
 * Lowercase only, with a version digit from 1 to 5, so one ID cannot arrive in two spellings.
 */
const SNAPSHOT_ID = /^[a-f0-9]{8}-[a-f0-9]{4}-[1-5][a-f0-9]{3}-[89ab][a-f0-9]{3}-[a-f0-9]{12}$/

/**
 * These sets are closed lists: a key outside them gets the object refused, so a member added to a
 * type must be added to its set too.
 */
const RECORD_MEMBERS = new Set(['collection', 'id', 'document', 'clocks', 'tombstone', 'updatedAt'])
const CHUNK_MEMBERS = new Set(['version', 'snapshotId', 'index', 'records'])
const DESCRIPTOR_MEMBERS = new Set(['index', 'sha256', 'bytes'])
const SNAPSHOT_MEMBERS = new Set([
  'version',
  'workspaceId',
  'dataGeneration',
  'replicaIncarnationId',
  'frontier',
  'sparseReceipts',
  'records',
])
export const MANIFEST_MEMBERS: ReadonlySet<string> = new Set([
  'version',
  'snapshotVersion',
  'id',
  'workspaceId',
  'dataGeneration',
  'replicaIncarnationId',
  'frontier',
  'sparseReceipts',
  'recordCount',
  'chunks',
  'createdAt',
])

/**
 * The `never` return type lets the compiler narrow a value after `if (!check) refuse(...)`, with
 * no `return` needed.
 */
function refuse(message: string): never {
  throw new Error(message)
}

function requireObject(value: unknown, name: string): asserts value is PlainObject {
  if (!isPlainObject(value)) refuse(`Sync snapshot ${name} must be a plain object`)
}

/**
 * Looks for extra names only. A missing member passes here and has to be caught by the caller's
 * check of its value.
 */
export function hasOnlyMembers(value: PlainObject, allowed: ReadonlySet<string>): boolean {
  for (const name of Object.keys(value)) if (!allowed.has(name)) return false
  return true
}

export function canonicalSnapshotJson(value: unknown): string {
  return stableStringify(value)
}

/**
 * Gives a hex digest of the canonical text and does not validate the manifest first.
 */
export function snapshotManifestDigest(manifest: SnapshotManifest): string {
  return hash('sha256', stableStringify(manifest))
}

/** The canonical text of a chunk made of records that are canonical texts already. */
export function snapshotChunkText(snapshotId: string, index: number, recordTexts: readonly string[]): string {
  // The members stand in sorted order by hand, so the result equals the canonical text of the
  // whole chunk without serialising its records again. Texts `A` and `B` at index 0 give
  // `{"index":0,"records":[A,B],...`. A new chunk member must go in its sorted place, or the
  // hashes stop matching.
  return `{"index":${index},"records":[${recordTexts.join(',')}],"snapshotId":${JSON.stringify(snapshotId)},"version":1}`
}

/**
 * The default covers `undefined` only; a `null` for the sparse receipts is refused.
 */
export function validateSnapshotReceipts(frontier: unknown, sparseReceipts: unknown = {}): SnapshotReceipts {
  requireObject(frontier, 'frontier')
  requireObject(sparseReceipts, 'sparse receipts')
  // The union counts an origin found in both halves once: 256 frontier origins plus receipts for
  // one of them pass, receipts for a further origin make 257.
  const origins = new Set([...Object.keys(frontier), ...Object.keys(sparseReceipts)])
  if (origins.size > SNAPSHOT_LIMITS.origins) refuse('Sync snapshot has too many operation origins')
  let receiptCount = 0
  for (const origin of origins) {
    if (!isScopedText(origin)) refuse('Sync snapshot origin is invalid')
    // Own members only: an origin may be named like a member that every object inherits.
    const applied = (Object.hasOwn(frontier, origin) ? frontier[origin] : null) ?? 0
    if (!isSafeInteger(applied, 0)) refuse('Sync snapshot frontier is invalid')
    if (!Object.hasOwn(sparseReceipts, origin)) continue
    const sequences = sparseReceipts[origin]
    if (!Array.isArray(sequences) || sequences.length > MAX_SPARSE_RECEIPTS_PER_ORIGIN) {
      refuse('Sync snapshot sparse receipts are invalid')
    }
    // Summed over all origins, because origins that each keep to their own limit can still exceed
    // the shared one.
    receiptCount += sequences.length
    if (receiptCount > SNAPSHOT_LIMITS.sparseReceipts) refuse('Sync snapshot has too many sparse receipts')
    // Starting from the frontier lets a single comparison prove that sequences lie above it, rise
    // and never repeat. With frontier 4, `[6, 9]` needs at least 5 and then at least 7; `[5, 5]`
    // fails because the second must be at least 6.
    let previous = applied
    for (const sequence of sequences) {
      // The gap is measured from the frontier, not from the previous sequence, so a chain of small
      // steps cannot climb past it.
      if (!isSafeInteger(sequence, previous + 1) || sequence > applied + MAX_SEQUENCE_GAP) {
        refuse('Sync snapshot sparse receipts are unsorted, duplicated, or too far ahead')
      }
      previous = sequence
    }
  }
  return { frontier: frontier as Frontier, sparseReceipts: sparseReceipts as SparseReceipts }
}

export function validateSnapshotRecord(record: unknown): SnapshotRecord {
  snapshotRecordText(record)
  return record as SnapshotRecord
}

/** Judges a record and gives its canonical text, so that a caller who needs both pays for one. */
function snapshotRecordText(record: unknown): string {
  requireObject(record, 'record')
  if (!hasOnlyMembers(record, RECORD_MEMBERS)) refuse('Sync snapshot record has unknown fields')
  // An absent `updatedAt` is read as null, and both pass.
  const { document, clocks, updatedAt = null } = record
  if (!isBoundedText(record.collection, 128)) refuse('Sync snapshot collection is invalid')
  if (!isSyncRecordId(record.id)) refuse('Sync snapshot record ID is invalid')
  requireObject(document, 'document')
  requireObject(clocks, 'clocks')
  if (typeof record.tombstone !== 'boolean') refuse('Sync snapshot tombstone is invalid')
  if (updatedAt !== null && !isProtocolTimestamp(updatedAt)) refuse('Sync snapshot update time is invalid')
  // Runs before serialising, so that too many fields or too deep a value is refused under its own
  // message before the record is stringified.
  checkDocument(document, clocks)

  let text: string
  try {
    // Throws on values that JSON cannot hold, such as a bigint.
    text = stableStringify(record)
  } catch {
    refuse('Sync snapshot record is not canonical JSON')
  }
  // Measured in bytes, so an `é` counts as two; a text of exactly the limit passes.
  if (Buffer.byteLength(text) > MAX_RECORD_BYTES) {
    // The code lets a caller tell a record that is too large from one that is malformed.
    throw codedError(
      'OVERSIZED_RECORD',
      'Sync record is oversized: a record, including its field clocks, must stay under 256 KiB, so keep file contents and other large data out of records',
    )
  }
  return text
}

/**
 * Matches fields and clocks both ways: each field needs its own clock, and each clock needs a
 * field unless it is an existence clock.
 */
function checkDocument(document: PlainObject, clocks: PlainObject): void {
  const names = Object.keys(document)
  const clockNames = Object.keys(clocks)
  if (names.length > SNAPSHOT_LIMITS.documentFields || clockNames.length > SNAPSHOT_LIMITS.clocks) {
    throw codedError('OVERSIZED_RECORD', 'Sync record has too many fields')
  }
  for (const name of names) {
    if (!isSyncFieldName(name)) refuse('Sync snapshot document field is invalid')
    if (nestedTooDeep(document[name])) refuse('Sync snapshot document value is nested too deeply')
    // Own members only, or a field named `valueOf` would seem to have a clock through inheritance.
    if (!Object.hasOwn(clocks, name)) refuse('Sync snapshot document clock is missing')
    checkClock(clocks[name])
  }
  for (const name of clockNames) {
    // Clocks of fields were judged in the loop above, so only the existence clocks still need it.
    if (name === '$exists' || name === '$tombstone') checkClock(clocks[name])
    else if (!Object.hasOwn(document, name)) refuse('Sync snapshot clock has no document field')
  }
  if (Object.hasOwn(clocks, '$exists') && Object.hasOwn(clocks, '$tombstone')) {
    refuse('Sync snapshot has conflicting existence clocks')
  }
}

function checkClock(clock: unknown): void {
  requireObject(clock, 'clock')
  if (!isSafeInteger(clock.lamport, 1)) refuse('Sync snapshot Lamport clock is invalid')
  if (!isScopedText(clock.deviceId)) refuse('Sync snapshot clock device is invalid')
  // Both known members are proved present by now, so a count of 2 rules out any other.
  if (Object.keys(clock).length !== 2) refuse('Sync snapshot clock has unknown fields')
}

/** Judges a list of records; `takeText` gets each one's canonical text, in the order of the list. */
function checkRecordList(
  records: unknown,
  { expectedCount, takeText }: { expectedCount?: number; takeText?: (text: string) => void } = {},
): asserts records is SnapshotRecord[] {
  if (
    !Array.isArray(records) ||
    records.length > SNAPSHOT_LIMITS.records ||
    (expectedCount !== undefined && records.length !== expectedCount)
  ) {
    refuse('Sync snapshot record count is invalid')
  }
  const seen = new Set<string>()
  for (const record of records) {
    const text = snapshotRecordText(record)
    // The text is handed over before duplicates are looked for, so a receiver may rely on what it
    // collected only once this function has returned.
    takeText?.(text)
    // The separator keeps pairs such as `ab`, `c` and `a`, `bc` from forming the same key.
    seen.add(`${record.collection}\0${record.id}`)
  }
  if (seen.size !== records.length) refuse('Sync snapshot contains duplicate records')
}

function checkIncarnation(value: unknown): void {
  if ((value ?? null) !== null && !isScopedText(value)) {
    refuse('Sync snapshot replica incarnation is invalid')
  }
}

export function validateSnapshotManifest(value: unknown, scope: SnapshotScope): SnapshotManifest {
  requireObject(value, 'manifest')
  if (!hasOnlyMembers(value, MANIFEST_MEMBERS)) refuse('Sync snapshot manifest has unknown fields')
  checkIncarnation(value.replicaIncarnationId)
  // `version` is that of the manifest and `snapshotVersion` that of the snapshot it describes, so
  // they change independently.
  if (
    value.version !== 1 ||
    value.snapshotVersion !== 2 ||
    !matches(value.id, SNAPSHOT_ID) ||
    value.workspaceId !== scope.workspaceId ||
    value.dataGeneration !== scope.dataGeneration
  ) {
    refuse('Sync snapshot manifest scope is invalid')
  }
  validateSnapshotReceipts(value.frontier, value.sparseReceipts)
  if (!isSafeInteger(value.recordCount, 0) || value.recordCount > SNAPSHOT_LIMITS.records) {
    refuse('Sync snapshot manifest record count is invalid')
  }
  checkChunkDescriptors(value.chunks)
  if (!isProtocolTimestamp(value.createdAt)) refuse('Sync snapshot manifest time is invalid')
  return value as SnapshotManifest
}

function checkChunkDescriptors(chunks: unknown): void {
  // At least one chunk is required even when `recordCount` is 0.
  if (!Array.isArray(chunks) || chunks.length < 1 || chunks.length > SNAPSHOT_LIMITS.chunks) {
    refuse('Sync snapshot manifest chunks are invalid')
  }
  let totalBytes = 0
  for (const [index, chunk] of chunks.entries()) {
    requireObject(chunk, 'chunk descriptor')
    // Passing the position forces the indexes to run 0, 1, 2 without gaps, which lets the chunk
    // check find a descriptor by plain array lookup.
    if (!isChunkDescriptor(chunk, index)) refuse('Sync snapshot chunk descriptor is invalid')
    totalBytes += chunk.bytes
  }
  if (totalBytes > SNAPSHOT_LIMITS.totalBytes) refuse('Sync snapshot manifest exceeds the total byte limit')
}

export function isChunkDescriptor(value: PlainObject, index: number): value is SnapshotChunkDescriptor {
  return (
    value.index === index &&
    matches(value.sha256, SHA256) &&
    isSafeInteger(value.bytes, 1) &&
    value.bytes <= SNAPSHOT_LIMITS.chunkBytes &&
    hasOnlyMembers(value, DESCRIPTOR_MEMBERS)
  )
}

export function validateSnapshotChunk(
  value: unknown,
  { manifest, ...scope }: SnapshotScope & { manifest: unknown },
): { chunk: SnapshotChunk; text: string; sha256: string } {
  const { id, chunks } = validateSnapshotManifest(manifest, scope)
  requireObject(value, 'chunk')
  // The index is proved to be an integer before the lookup; one past the end gives `undefined` and
  // is refused below.
  const descriptor = isSafeInteger(value.index, 0) ? chunks[value.index] : undefined
  if (
    value.version !== 1 ||
    value.snapshotId !== id ||
    descriptor === undefined ||
    !hasOnlyMembers(value, CHUNK_MEMBERS)
  ) {
    refuse('Sync snapshot chunk scope is invalid')
  }
  const recordTexts: string[] = []
  checkRecordList(value.records, { takeText: (text) => recordTexts.push(text) })
  // Rebuilt from the judged records rather than taken from the input, so the member order of the
  // received chunk does not matter.
  const text = snapshotChunkText(id, descriptor.index, recordTexts)
  // The cheap length comparison comes first, and the hash is computed only if it agrees.
  if (Buffer.byteLength(text) !== descriptor.bytes || hash('sha256', text) !== descriptor.sha256) {
    refuse('Sync snapshot chunk content hash is invalid')
  }
  return { chunk: value as SnapshotChunk, text, sha256: descriptor.sha256 }
}

export function validateSnapshotPayload(
  value: unknown,
  {
    workspaceId,
    dataGeneration,
    recordLimit = SNAPSHOT_LIMITS.records,
  }: SnapshotScope & { recordLimit?: number },
): SyncSnapshot {
  if (!isPlainObject(value)) refuse('Sync snapshot must be a plain object')
  if (!hasOnlyMembers(value, SNAPSHOT_MEMBERS)) refuse('Sync snapshot has unknown fields')
  checkIncarnation(value.replicaIncarnationId)
  // `recordLimit` is judged along with the scope, so a limit of 0 is reported as a scope error.
  if (
    (value.version !== 1 && value.version !== 2) ||
    value.workspaceId !== workspaceId ||
    value.dataGeneration !== dataGeneration ||
    !isSafeInteger(recordLimit, 1) ||
    recordLimit > SNAPSHOT_LIMITS.records
  ) {
    refuse('Sync snapshot scope is invalid')
  }
  validateSnapshotReceipts(value.frontier, value.sparseReceipts)
  const { records } = value
  checkRecordList(records)
  // Applied after the records are judged, so a faulty record is reported before an exceeded limit.
  if (records.length > recordLimit) refuse('Sync snapshot exceeds its record limit')
  return value as SyncSnapshot
}

/** The whole snapshot that a manifest and all its loaded records make. */
export function validateLoadedSnapshot({
  manifest: value,
  records,
  ...scope
}: SnapshotScope & { manifest: unknown; records: unknown }): SyncSnapshot {
  const manifest = validateSnapshotManifest(value, scope)
  // Chunk checks see only their own records, so a duplicate spread over two chunks comes to light
  // here.
  checkRecordList(records, { expectedCount: manifest.recordCount })
  // The scope was already proved equal to the manifest's. A null incarnation is left out, and
  // absent sparse receipts become an empty object.
  return {
    version: 2,
    ...scope,
    ...(manifest.replicaIncarnationId ? { replicaIncarnationId: manifest.replicaIncarnationId } : {}),
    frontier: manifest.frontier,
    sparseReceipts: manifest.sparseReceipts ?? {},
    records,
  }
}
