/*
 * Turns what an app answers over its sync bridge from unknown values or body text into typed
 * results, throwing at the first member that doesn't fit. Small readers for objects, text, counts,
 * flags and lists do the basic checks, the validators of the app sync runtime judge frontiers,
 * operations, snapshots and file references, and the parsers combine the two. It also decides
 * which paths and addresses may be used for the bridge, and gives failed requests their meaning.
 * Nothing is requested or remembered here: whoever reads the event stream has to keep the
 * unfinished text and pass it in again with what follows.
 */
import {
  type FileReference,
  validateFileReference,
} from '../../../runtime/app-sync/protocol/file-reference.mts'
import { fields, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import {
  type Frontier,
  operationOrigin,
  type SyncOperation,
  validateSyncOperation,
} from '../../../runtime/app-sync/protocol.mts'
import {
  type SnapshotChunk,
  type SnapshotManifest,
  type SparseReceipts,
  type SyncSnapshot,
  validateSnapshotManifest,
  validateSnapshotPayload,
  validateSnapshotReceipts,
  validateSnapshotRecord,
} from '../../../runtime/app-sync/snapshot-validator.mts'
import { isRecord, tryParseJson } from '../../core/loose-values.ts'
import { isLoopbackAddress } from '../../core/net/addresses.ts'
import { parseEventFrame } from '../../core/net/event-frame.ts'
import { MeshError } from '../mesh-error.ts'

/**
 * Limits a page of exported operations in `parseOperationPage` as well, not only a batch to apply.
 */
export const SYNC_BATCH_MAX_OPERATIONS = SYNC_WIRE_LIMITS.batchOperations
export const SYNC_BRIDGE_MAX_BODY_BYTES = SYNC_WIRE_LIMITS.logicalPayloadBytes
export const DEFAULT_SYNC_FILES_PATH = '/.well-known/quorlin-sync/v1/files'

/**
 * The closing slash matters: without it a path under `v10/` would pass as one under `v1`.
 */
const SYNC_PATH_PREFIX = '/.well-known/quorlin-sync/v1/'
const MAX_PATH_LENGTH = 200
/**
 * Holds for the cursors of operation pages and of file inventories alike.
 */
const MAX_CURSOR_LENGTH = 1_536

/**
 * An answer known to be an object, with members that are still unchecked. Keeping them `unknown`
 * makes the compiler insist on a reader for each one used.
 */
type Answer = Record<string, unknown>

/**
 * The form after normalizing: `filesPath` is present even if the app didn't declare it.
 */
export type SyncDeclaration = Readonly<{
  protocol: 1
  eventsPath: string
  applyPath: string
  filesPath: string
}>

/**
 * The prefix alone isn't enough: `/.well-known/quorlin-sync/v1/../../x` starts correctly but
 * resolves to `/.well-known/x`. That is why the check for `..` goes with it.
 */
export function assertSyncIntegrationPath(path: unknown): string {
  if (typeof path !== 'string' || !path.startsWith(SYNC_PATH_PREFIX) || !isContainedPath(path)) {
    throw new Error('Sync integration path is invalid')
  }
  return path
}

/**
 * Refuses two dots in a row anywhere, so a name such as `a..b` fails too. The length limit is
 * inclusive: 200 characters pass, 201 don't.
 */
function isContainedPath(path: string): boolean {
  return path.startsWith('/') && !path.includes('..') && path.length <= MAX_PATH_LENGTH
}

/** Null for an app that doesn't sync. */
export function normalizeSyncDeclaration(value: unknown): SyncDeclaration | null {
  if (value === undefined || value === null) return null
  // The default stands in only for an undefined `filesPath`; null goes on to the path check and
  // throws.
  const { protocol, eventsPath, applyPath, filesPath = DEFAULT_SYNC_FILES_PATH } = appSyncObject(value)
  // Compared strictly, so the string `'1'` is unsupported as well.
  if (protocol !== 1) throw new Error('Unsupported sync protocol')
  return Object.freeze({
    protocol,
    eventsPath: assertSyncIntegrationPath(eventsPath),
    applyPath: assertSyncIntegrationPath(applyPath),
    filesPath: assertSyncIntegrationPath(filesPath),
  })
}

/** The app's address for a path. The token goes there, so it must be a loopback address itself, not a name. */
export function syncBridgeUrl(baseUrl: string, path: string): URL {
  // `URL.parse` gives null for text that is no URL instead of throwing. The optional chaining
  // below turns that into an undefined protocol, so one condition covers both cases.
  const base = URL.parse(baseUrl)
  if (base?.protocol !== 'http:' || !isLoopbackAddress(base.hostname)) {
    throw new Error('Sync bridge must use loopback HTTP')
  }
  if (!isContainedPath(path)) throw new Error('Sync bridge path is invalid')
  const url = new URL(path, base)
  // A path of two slashes would name another host.
  if (url.origin !== base.origin) throw new Error('Sync bridge path is invalid')
  return url
}

export function assertFileHash(hash: string): string {
  if (!matches(hash, SHA256)) throw new Error('File hash is invalid')
  return hash
}

/**
 * Stricter than the check in `parseOperationPage`, which lets an empty cursor through.
 */
export function isCursor(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_CURSOR_LENGTH
}

/**
 * The first step of nearly all parsers here: members are read only once the value is known to be
 * an object, so null or a list gives this message instead of a TypeError.
 */
export function appSyncObject(value: unknown): Answer {
  if (!isRecord(value)) throw new Error('App sync response is malformed')
  return value
}

export function appSyncText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('App sync response text is invalid')
  return value
}

/**
 * Accepts safe integers from zero up. Numeric strings, fractions and negative numbers throw;
 * `parseSyncStatus` converts its generation before calling this.
 */
export function appSyncCount(value: unknown): number {
  if (!isCount(value)) throw new Error('App sync response count is invalid')
  return value
}

export function appSyncFlag(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new Error('App sync response flag is invalid')
  return value
}

/**
 * `Number.isSafeInteger` is false for anything but a number, which makes the cast after it sound.
 * Callers pass a minimum of 1 for values that start at one, such as generations and the first
 * number of a page.
 */
function isCount(value: unknown, minimum = 0): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum
}

function appSyncList(value: unknown, failure: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(failure)
  return value
}

/** Reads members that an answer may leave out. */
function optional<Value>(answer: Answer, name: string, read: (value: unknown) => Value) {
  // Gives an object to spread: an absent member adds no key, instead of one set to undefined. Null
  // isn't absent, so it goes to `read`, which has to accept or refuse it.
  return answer[name] === undefined ? {} : { [name]: read(answer[name]) }
}

export function parseSyncFrontier(value: unknown): Frontier {
  return validateSnapshotReceipts(value).frontier
}

export function parseExportedOperation(value: unknown): SyncOperation {
  const operation = appSyncObject(value)
  // The scope to validate against is taken from the operation itself. This proves that the
  // operation is well formed, not that it belongs to the expected workspace, generation or device;
  // the caller has to compare those.
  return validateSyncOperation(operation, {
    workspaceId: appSyncText(operation.workspaceId),
    dataGeneration: appSyncCount(operation.dataGeneration),
    authenticatedOrigin: appSyncText(operation.deviceId),
  })
}

/**
 * Both ends belong to the range, so `{ from: 5, to: 6 }` stands for two numbers.
 */
export type MissingRange = { from: number; to: number }

export type ReceiptState = {
  frontier: Frontier
  sparse: SparseReceipts
  missingRanges: Record<string, MissingRange[]>
}

export function parseReceiptState(value: unknown): ReceiptState {
  const state = appSyncObject(value)
  // The validator calls the second part `sparseReceipts`, while answers and results here call it
  // `sparse`.
  const { frontier, sparseReceipts } = validateSnapshotReceipts(state.frontier, state.sparse)
  // An answer without missing ranges reads as having none. The ranges are checked one by one, not
  // against the frontier or the sparse receipts.
  const ranges = Object.entries(appSyncObject(state.missingRanges ?? {})).map(([origin, list]) => [
    origin,
    appSyncList(list, 'App sync missing ranges are invalid').map(parseMissingRange),
  ])
  // The spread comes first so that the checked members replace the raw ones. Members unknown here
  // are passed on unchecked, and the same holds for the other parsers that spread their answer.
  return { ...state, frontier, sparse: sparseReceipts, missingRanges: Object.fromEntries(ranges) }
}

function parseMissingRange(value: unknown): MissingRange {
  const range = appSyncObject(value)
  const from = appSyncCount(range.from)
  const to = appSyncCount(range.to)
  // Numbers start at one, and a range of a single number has equal ends, so only `to` below `from`
  // is refused.
  if (from < 1 || to < from) throw new Error('App sync missing range is invalid')
  return { ...range, from, to }
}

export type RecordsDigest = { receiptState: ReceiptState; digest: string }

export function parseRecordsDigest(value: unknown): RecordsDigest {
  const { receiptState, digest } = appSyncObject(value)
  // A digest must have the form of a file hash, so a malformed one fails with the message about
  // file hashes.
  return { receiptState: parseReceiptState(receiptState), digest: assertFileHash(appSyncText(digest)) }
}

export type SyncStatus = {
  dataGeneration: number
  replicaIncarnationId: string | null
  frontier: Frontier
  receiptState: ReceiptState
  retainedFloor: Frontier
  bootstrapInitialized: boolean
  /** The app's first data, in its present generation, is still to come. */
  waiting: boolean
  lost: LostNumbers | null
}

/**
 * Peers that stand at one of these numbers hold operations of this device that a set-back of its disk has taken from it:
 * after number `after` and up to `upTo`.
 */
export type LostNumbers = { after: number; upTo: number }

/**
 * Absent and null both mean that nothing was lost. `{ after: 1, upTo: 3 }` names the numbers 2 and
 * 3.
 */
function parseLostNumbers(value: unknown): LostNumbers | null {
  if (value === undefined || value === null) return null
  const { after, upTo } = appSyncObject(value)
  return { after: appSyncCount(after), upTo: appSyncCount(upTo) }
}

export function parseSyncStatus(value: unknown): SyncStatus {
  const status = appSyncObject(value)
  // Read ahead of the result because it is used twice: if the app sends no `receiptState`, this
  // frontier becomes one without sparse receipts or gaps.
  const frontier = parseSyncFrontier(status.frontier ?? {})
  // Lenient about what is left out. A generation that is missing, zero or not numeric becomes 1
  // and `'3'` becomes 3, but -1 gets past the fallback and throws. `waiting` needs a literal true,
  // whereas `bootstrapInitialized` goes by truthiness. Only the members named here are returned.
  return {
    dataGeneration: appSyncCount(Number(status.dataGeneration) || 1),
    replicaIncarnationId: nullableText(status.replicaIncarnationId),
    frontier,
    receiptState:
      status.receiptState === undefined
        ? { frontier, sparse: {}, missingRanges: {} }
        : parseReceiptState(status.receiptState),
    retainedFloor: parseSyncFrontier(status.retainedFloor ?? {}),
    bootstrapInitialized: Boolean(status.bootstrapInitialized),
    waiting: status.waiting === true,
    lost: parseLostNumbers(status.lost),
  }
}

function nullableText(value: unknown): string | null {
  return value === undefined || value === null ? null : appSyncText(value)
}

/**
 * `from` and `to` may be null or absent only on a page without operations.
 */
export type OperationPage = {
  outcome: 'committed' | 'reset-required'
  operations: SyncOperation[]
  nextCursor: string | null
  hasMore: boolean
  retainedFloor: number
  localFrontier: number
  dataGeneration: number
  origin: string
  /** The peer held later edits of this device, whose own have new numbers since. */
  renumbered?: true
  lost: LostNumbers | null
  from?: number | null
  to?: number | null
}

export function parseOperationPage(body: string): OperationPage {
  const page = appSyncObject(parsePageJson(body))
  const cursor = page.nextCursor ?? null
  // Judges the page as a whole before any operation is validated, so one with too many is refused
  // without going through them. The floor and the frontier may be zero, but a generation starts at
  // 1.
  if (
    (page.outcome !== 'committed' && page.outcome !== 'reset-required') ||
    !Array.isArray(page.operations) ||
    page.operations.length > SYNC_BATCH_MAX_OPERATIONS ||
    typeof page.hasMore !== 'boolean' ||
    !isCount(page.retainedFloor) ||
    !isCount(page.localFrontier) ||
    !isCount(page.dataGeneration, 1) ||
    typeof page.origin !== 'string' ||
    (cursor !== null && (typeof cursor !== 'string' || cursor.length > MAX_CURSOR_LENGTH))
  ) {
    throw new Error('Sync operation export is invalid')
  }
  // An app that demands a reset has nothing to replay, so operations, a further page or a cursor
  // would contradict the outcome.
  if (page.outcome === 'reset-required' && (page.operations.length > 0 || page.hasMore || cursor !== null)) {
    throw new Error('Sync reset-required replay page is invalid')
  }
  const operations = page.operations.map(parseExportedOperation)
  // A page without operations has no run to compare, so its boundaries may be missing.
  if (operations.length > 0 && !isUnbrokenPage(page, operations)) {
    throw new Error('Sync operation page boundary is invalid')
  }
  // A page with operations has already shown that both boundaries are counts, so null can get this
  // far only on an empty one.
  const boundary = (value: unknown) => (value === null ? null : appSyncCount(value))
  return {
    outcome: page.outcome,
    operations,
    nextCursor: cursor,
    hasMore: page.hasMore,
    retainedFloor: page.retainedFloor,
    localFrontier: page.localFrontier,
    dataGeneration: page.dataGeneration,
    origin: page.origin,
    ...(page.renumbered === true && { renumbered: true }),
    lost: parseLostNumbers(page.lost),
    ...optional(page, 'from', boundary),
    ...optional(page, 'to', boundary),
  }
}

function parsePageJson(body: string): unknown {
  try {
    // The parser's own error is kept as the cause, while callers see one message for any text that
    // isn't JSON.
    return JSON.parse(body)
  } catch (cause) {
    throw new Error('Sync operation export is malformed', { cause })
  }
}

/**
 * Compares the count and every position. For 5 to 7 there must be three operations, numbered 5, 6
 * and 7 in that order, so a gap, a duplicate, a swap or another origin makes the page invalid.
 */
function isUnbrokenPage({ from, to, origin }: Answer, operations: SyncOperation[]): boolean {
  return (
    isCount(from, 1) &&
    isCount(to) &&
    operations.length === to - from + 1 &&
    operations.every(
      (operation, index) => operationOrigin(operation) === origin && operation.seq === from + index,
    )
  )
}

export type RangeExport =
  | { outcome: 'reset-required'; origin: string; retainedFloor: number }
  | { outcome: 'committed'; origin: string; from: number; to: number; operations: SyncOperation[] }

export function parseRangeExport(value: unknown): RangeExport {
  const answer = appSyncObject(value)
  const origin = appSyncText(answer.origin)
  // Returns before `from`, `to` and `operations` are looked at, since an answer that demands a
  // reset needs only the floor.
  if (answer.outcome === 'reset-required') {
    return { ...answer, outcome: answer.outcome, origin, retainedFloor: appSyncCount(answer.retainedFloor) }
  }
  if (answer.outcome !== 'committed') throw new Error('App sync range is invalid')
  const operations = appSyncList(answer.operations, 'App sync range is invalid')
  return {
    ...answer,
    outcome: answer.outcome,
    origin,
    from: appSyncCount(answer.from),
    to: appSyncCount(answer.to),
    operations: operations.map(parseExportedOperation),
  }
}

export type ApplyResult = {
  outcome: 'committed' | 'idempotent'
  applied: boolean[]
  dataGeneration: number
  frontier: Frontier
  receiptState: ReceiptState
}

/**
 * `retryable` leaves the batch to be sent again, `rejected` is final, and the other outcomes mean
 * that the app has it.
 */
export type ApplyOutcome =
  | ApplyResult
  | { outcome: 'retryable'; code?: string; error: string }
  | { outcome: 'rejected'; code: string; error: string }

export function parseApplyResult(value: unknown): ApplyResult {
  const answer = appSyncObject(value)
  const { outcome, applied } = answer
  // Both outcomes are successes. The flags must be real booleans, so a list with a 1 or a null in
  // it is refused.
  if (
    (outcome !== 'committed' && outcome !== 'idempotent') ||
    !Array.isArray(applied) ||
    !applied.every((flag) => typeof flag === 'boolean')
  ) {
    throw new Error('Sync apply response has no durable outcome')
  }
  return {
    ...answer,
    outcome,
    applied,
    dataGeneration: appSyncCount(answer.dataGeneration),
    frontier: parseSyncFrontier(answer.frontier),
    receiptState: parseReceiptState(answer.receiptState),
  }
}

/** What the answer to a batch means for it. A success without a durable outcome throws: its fate is unknown. */
export function parseApplyOutcome(status: number, body: string): ApplyOutcome {
  // A body that is empty, not JSON or a list must not throw at this point, because the status
  // alone can settle the outcome. It merely leaves `code` and `error` undefined.
  const answer = fields(tryParseJson(body))
  const textOr = (value: unknown, fallback: string) => (typeof value === 'string' ? value : fallback)
  if (status >= 200 && status < 300) return parseApplyResult(answer)
  // Only these two are final. Any other status outside 2xx, a 404 included, falls through to
  // `retryable`.
  if (status === 409 || status === 422) {
    return {
      outcome: 'rejected',
      code: textOr(answer.code, 'SYNC_REJECTED'),
      error: textOr(answer.error, 'Sync batch was rejected'),
    }
  }
  const fallback = status === 503 ? 'App sync store is unavailable' : `Sync apply failed (${status})`
  // Without a code this is false, and spreading false adds no key, so the result has no `code`
  // instead of an undefined one.
  const code = typeof answer.code === 'string' && { code: answer.code }
  return { outcome: 'retryable', ...code, error: textOr(answer.error, fallback) }
}

export type GenerationActivationResult = {
  outcome: 'committed'
  generation: number
  replicaIncarnationId: string
  preservedRecords?: boolean
}

export function parseGenerationActivation(value: unknown): GenerationActivationResult {
  const answer = appSyncObject(value)
  if (answer.outcome !== 'committed') throw new Error('App sync activation is invalid')
  // `preservedRecords` stays absent if the app doesn't mention it, which keeps "not said" apart
  // from false.
  return {
    ...answer,
    outcome: answer.outcome,
    generation: appSyncCount(answer.generation),
    replicaIncarnationId: appSyncText(answer.replicaIncarnationId),
    ...optional(answer, 'preservedRecords', appSyncFlag),
  }
}

export type CompactionResult = { deleted: number; retainedFloor: Frontier }

export function parseCompactionResult(value: unknown): CompactionResult {
  const answer = appSyncObject(value)
  return {
    ...answer,
    deleted: appSyncCount(answer.deleted),
    retainedFloor: parseSyncFrontier(answer.retainedFloor),
  }
}

/** A snapshot's answer is judged in the scope that it names itself; whoever uses it compares that scope. */
function ownScope(answer: Answer): { workspaceId: string; dataGeneration: number } {
  return {
    workspaceId: appSyncText(answer.workspaceId),
    dataGeneration: appSyncCount(answer.dataGeneration),
  }
}

export function parseSnapshot(value: unknown): SyncSnapshot {
  // The argument is evaluated first, so a value that is no object fails with the general message
  // before the validator sees it.
  return validateSnapshotPayload(value, ownScope(appSyncObject(value)))
}

export function parseSnapshotManifest(value: unknown): SnapshotManifest {
  return validateSnapshotManifest(value, ownScope(appSyncObject(value)))
}

export function parseSnapshotChunk(value: unknown): SnapshotChunk {
  const chunk = appSyncObject(value)
  if (chunk.version !== 1) throw new Error('App sync snapshot chunk is invalid')
  // `map` also hands over the position, so a second parameter of `validateSnapshotRecord` would
  // receive the record's index in this chunk.
  const records = appSyncList(chunk.records, 'App sync snapshot chunk is invalid')
  return {
    ...chunk,
    version: 1,
    snapshotId: appSyncText(chunk.snapshotId),
    index: appSyncCount(chunk.index),
    records: records.map(validateSnapshotRecord),
  }
}

export type SnapshotCompletion = {
  outcome: 'committed'
  snapshotId: string
  total: number
  frontier: Frontier
}

export function parseSnapshotCompletion(value: unknown): SnapshotCompletion {
  const answer = appSyncObject(value)
  // Applies wherever a completion is nested too: as the `result` of an import's progress and as
  // the committed case of a finalization.
  if (answer.outcome !== 'committed') throw new Error('App sync snapshot completion is invalid')
  return {
    ...answer,
    outcome: answer.outcome,
    snapshotId: appSyncText(answer.snapshotId),
    total: appSyncCount(answer.total),
    frontier: parseSyncFrontier(answer.frontier),
  }
}

export type SnapshotImportProgress = {
  snapshotId: string
  received: number
  index?: number
  chunks?: number
  total?: number
  completed?: boolean
  result?: SnapshotCompletion
}

export function parseSnapshotImportProgress(value: unknown): SnapshotImportProgress {
  const answer = appSyncObject(value)
  // Only the id and the count received are required. The others are checked if present, so an
  // import still under way can simply leave out `result`.
  return {
    ...answer,
    snapshotId: appSyncText(answer.snapshotId),
    received: appSyncCount(answer.received),
    ...optional(answer, 'index', appSyncCount),
    ...optional(answer, 'chunks', appSyncCount),
    ...optional(answer, 'total', appSyncCount),
    ...optional(answer, 'completed', appSyncFlag),
    ...optional(answer, 'result', parseSnapshotCompletion),
  }
}

export type SnapshotFinalizeOutcome =
  | SnapshotCompletion
  | { outcome: 'retryable'; snapshotId: string; received: number; total: number }
  | { outcome: 'confirmation-required'; snapshotId: string; manifest: SnapshotManifest }

/**
 * The outcome selects which members are required. An unknown or missing one throws instead of
 * passing for `retryable`.
 */
export function parseSnapshotFinalize(value: unknown): SnapshotFinalizeOutcome {
  const answer = appSyncObject(value)
  const { outcome } = answer
  if (outcome === 'committed') return parseSnapshotCompletion(answer)
  if (outcome === 'retryable') {
    const { snapshotId, received, total } = answer
    return {
      ...answer,
      outcome,
      snapshotId: appSyncText(snapshotId),
      received: appSyncCount(received),
      total: appSyncCount(total),
    }
  }
  if (outcome === 'confirmation-required') {
    const { snapshotId, manifest } = answer
    return {
      ...answer,
      outcome,
      snapshotId: appSyncText(snapshotId),
      manifest: parseSnapshotManifest(manifest),
    }
  }
  throw new Error('App sync snapshot finalization is invalid')
}

export type SnapshotApplyResult = {
  initialized: boolean
  replaced: boolean
  imported: number
  frontier: Frontier
}

export function parseSnapshotApplyResult(value: unknown): SnapshotApplyResult {
  const answer = appSyncObject(value)
  // Both flags are required as booleans: a missing one throws here, whereas `parseSyncStatus`
  // would read it as false.
  return {
    ...answer,
    initialized: appSyncFlag(answer.initialized),
    replaced: appSyncFlag(answer.replaced),
    imported: appSyncCount(answer.imported),
    frontier: parseSyncFrontier(answer.frontier),
  }
}

export type SnapshotRelease = { snapshotId: string; releasedChunks: number }

export function parseSnapshotRelease(value: unknown): SnapshotRelease {
  const answer = appSyncObject(value)
  return {
    ...answer,
    snapshotId: appSyncText(answer.snapshotId),
    releasedChunks: appSyncCount(answer.releasedChunks),
  }
}

export type FileStatus = { state: 'ready' | 'partial' | 'missing'; bytes: number; referenced: boolean }

export function parseFileStatus(value: unknown): FileStatus {
  const { state, bytes, referenced } = appSyncObject(value)
  if (state !== 'ready' && state !== 'partial' && state !== 'missing') {
    throw new Error('File status is invalid')
  }
  // `bytes` and `referenced` are required in every state, so a missing file has to report them
  // too.
  return { state, bytes: appSyncCount(bytes), referenced: appSyncFlag(referenced) }
}

export type FileInventoryEntry = FileReference & {
  /** A record that refers to the file. */
  collection: string
  id: string
  state: 'ready' | 'missing'
}

export type FileInventoryPage = { files: FileInventoryEntry[]; nextCursor: string | null }

export function parseFileInventory(value: unknown): FileInventoryPage {
  const page = appSyncObject(value)
  const files = appSyncList(page.files, 'File inventory is invalid').map((entry) => {
    // Whatever isn't taken out by name stays in `reference`, and its validator refuses unknown
    // members. A new member of an entry must therefore be named here, or whole pages will fail.
    const { collection, id, state, ...reference } = appSyncObject(entry)
    if (state !== 'ready' && state !== 'missing') throw new Error('File inventory state is invalid')
    return {
      collection: appSyncText(collection),
      id: appSyncText(id),
      state,
      ...validateFileReference(reference),
    } satisfies FileInventoryEntry
  })
  // Absent and null both mark the last page. An empty string is refused, so it can't pass for
  // either an end or a continuation.
  const nextCursor = page.nextCursor ?? null
  if (nextCursor !== null && !isCursor(nextCursor)) throw new Error('File inventory cursor is invalid')
  return { files, nextCursor }
}

/** The failure that a refused request means. What the app says enters it shortened. */
export function syncBridgeHttpError(label: string, status: number, body: string): MeshError {
  // A body that isn't JSON leaves both undefined; the failure then reads `HTTP_500` and `File read
  // failed (500)`.
  const { code, error } = fields(tryParseJson(body))
  const reason = typeof error === 'string' && error !== '' ? `: ${error.slice(0, 500)}` : ''
  // Only the status is handed over, with no word on whether a retry makes sense; `MeshError`
  // settles that.
  return new MeshError(
    typeof code === 'string' ? code.slice(0, 80) : `HTTP_${status}`,
    `${label} failed (${status})${reason}`,
    { status },
  )
}

export type SyncStreamEvent = { name: 'operations' | 'status'; data: unknown }

/** Takes the finished events off the event stream's text; `rest` waits for more of it. */
export function takeSyncEvents(text: string): { events: SyncStreamEvent[]; rest: string } {
  const blocks = text.split('\n\n')
  // The last piece is whatever follows the last empty line, and it is an empty string if the text
  // ends with one. The caller has to put it before the next text, or an event split between two
  // reads is lost.
  const rest = blocks.pop() ?? ''
  return { events: blocks.flatMap(parseEventBlock), rest }
}

function parseEventBlock(block: string): SyncStreamEvent[] {
  const { event, data } = parseEventFrame(block)
  // Frames that only keep the stream alive carry no data, and parsing an empty string as JSON
  // would throw.
  if (data === '') return []
  // Any event name other than `operations`, or none, counts as `status`. Data that isn't JSON
  // throws out of `takeSyncEvents`, so the other events of that text aren't returned either.
  return [{ name: event === 'operations' ? 'operations' : 'status', data: JSON.parse(data) }]
}
