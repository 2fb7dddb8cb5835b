/*
 * Answers a host's HTTP requests to a sync store: one entry point for operations, snapshots and
 * activation, another for the bytes of files. answerApply turns the method and one selector header
 * into a key of REQUESTS, reads the body of a POST, runs the entry found there and sends its
 * result. answerFiles chooses by the x-quorlin-files header and checks the file's hash before any
 * work on a single file. Refusals are thrown as SyncStoreError and not caught here, so the caller
 * has to turn them into responses. Neither entry point calls isHost; that question is put
 * separately.
 */
import { hash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { validateRecoveryBootstrap } from '../protocol/data-generation.mts'
import { MAX_FILE_CHUNK_BYTES } from '../protocol/file-transfer.mts'
import { fields, isPlainObject, isSafeInteger, matches, SHA256 } from '../protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../protocol/wire.mts'
import type { Frontier } from '../protocol.mts'
import { type SnapshotManifest, validateSnapshotReceipts } from '../snapshot-validator.mts'
import type { FileStore } from '../store/files/file-store.mts'
import { mergeOperations } from '../store/record-writes.mts'
import type { Replica } from '../store/replica.mts'
import type { SnapshotExports } from '../store/snapshot-exports.mts'
import type { SnapshotImports } from '../store/snapshot-imports.mts'
import { SyncStoreError } from '../store/store-error.mts'
import { readBody, readJson, send, sendJson } from './http.mts'

/**
 * Compaction of the replica is held back by the pins in exports, so these two must belong to the
 * same store.
 */
export type HostServices = {
  replica: Replica
  files: FileStore
  exports: SnapshotExports
  imports: SnapshotImports
}

/**
 * Header names are in lower case, as Node delivers them. The body is an empty object unless the
 * method is POST.
 */
type Request = {
  headers: Record<string, string | undefined>
  body: Record<string, unknown>
  /** Whether whoever asked has gone meanwhile. */
  abandoned: () => boolean
}

/**
 * The result may be a promise. A Buffer goes out byte for byte as JSON; other results pass through
 * sendJson.
 */
type Answer = (services: HostServices, request: Request) => unknown

// A list of operations, or a snapshot, with what stands around it.
const JSON_BODY_BYTES = 2 * SYNC_WIRE_LIMITS.logicalPayloadBytes

/** True when the host's token came with the request. Without a token of its own, an app has no host. */
export function isHost(request: IncomingMessage, token: string | undefined): boolean {
  // Both sides are hashed because timingSafeEqual throws on inputs of different length; two
  // SHA-256 digests are always 32 bytes.
  const given = hash('sha256', request.headers.authorization ?? '', 'buffer')
  const expected = hash('sha256', `Bearer ${token}`, 'buffer')
  // Without a token the expected text would be "Bearer undefined", which a caller could send, so a
  // missing or empty token has to be refused on its own.
  return timingSafeEqual(given, expected) && Boolean(token)
}

/**
 * A header used in a REQUESTS key must be listed here too. Otherwise it goes unnoticed and the
 * request is taken for the plain GET or POST. When a request carries several of these, the
 * earliest in this list decides.
 */
const SELECTORS = [
  'x-quorlin-sync-operations',
  'x-quorlin-sync-range',
  'x-quorlin-sync-snapshot',
  'x-quorlin-sync-generation',
  'x-quorlin-sync-incarnation',
  'x-quorlin-sync-compact',
  'x-quorlin-sync-receipts',
  'x-quorlin-sync-snapshot-export',
  'x-quorlin-sync-snapshot-import',
]

/** What the host may ask of the store: the method, then the header that names the request and its value. */
const REQUESTS: Record<string, Answer> = {
  GET: ({ replica }) => {
    const { memory } = replica
    const { author, history, bootstrapped, waiting } = memory
    const receiptState = replica.receiptState(memory)
    return {
      dataGeneration: author.dataGeneration,
      replicaIncarnationId: author.replicaIncarnationId,
      frontier: receiptState.frontier,
      receiptState,
      retainedFloor: { [author.replicaIncarnationId]: history.floor },
      bootstrapInitialized: bootstrapped,
      waiting,
      lost: replica.moved(memory)?.lost ?? null,
    }
  },
  'GET x-quorlin-sync-operations export': exportOperations,
  'GET x-quorlin-sync-range export': exportRange,
  'GET x-quorlin-sync-snapshot export': ({ exports }) => exports.whole(),
  'GET x-quorlin-sync-snapshot digest': ({ exports }) => exports.digest(),
  'GET x-quorlin-sync-snapshot manifest': pinSnapshot,
  'GET x-quorlin-sync-snapshot chunk': ({ exports }, { headers }) =>
    exports.chunk(
      headers['x-quorlin-sync-snapshot-id'] ?? '',
      count(headers['x-quorlin-sync-chunk-index'], 'The index of the piece'),
    ),
  POST: applyOperations,
  'POST x-quorlin-sync-snapshot apply': ({ imports }, { body }) => imports.applyWhole(body.snapshot),
  'POST x-quorlin-sync-generation activate': activateGeneration,
  'POST x-quorlin-sync-incarnation activate': ({ replica }, { body }) => {
    // The id is checked before the change begins, so a malformed one leaves the replica untouched.
    const incarnation = incarnationId(body.replicaIncarnationId)
    return replica.change((memory) => {
      replica.becomeIncarnation(memory, incarnation)
      return activation(replica)
    })
  },
  'POST x-quorlin-sync-compact apply': async ({ replica, exports }, { body }) => {
    // An absent frontier counts as empty. Each origin then gets the limit 0, because the lower of
    // its frontier and its lowest pin is taken: frontier 50 with a pin at 30 gives 30.
    const frontier = frontierFrom(body.frontier ?? {})
    // The host's frontier is that of the members: a device that is joining is none yet.
    const deleted = await replica.compact((origin) =>
      Math.min(frontier[origin] ?? 0, exports.lowestPinned(origin)),
    )
    // Read only after compaction has finished, so that the reported floor is the one it left
    // behind.
    const { author, history } = replica.memory
    return { deleted, retainedFloor: { [author.replicaIncarnationId]: history.floor } }
  },
  'POST x-quorlin-sync-receipts forget': ({ replica }, { body }) => {
    replica.forgetReceipts(incarnationId(body.origin))
    return { frontier: replica.frontier() }
  },
  'POST x-quorlin-sync-snapshot-export retain': ({ exports }, { body }) => exports.retain(body.manifest),
  'POST x-quorlin-sync-snapshot-export release': ({ exports }, { body }) =>
    exports.release(String(body.snapshotId)),
  'POST x-quorlin-sync-snapshot-import begin': ({ imports }, { body }) => imports.begin(body.manifest),
  'POST x-quorlin-sync-snapshot-import chunk': ({ imports }, { body }) => imports.addChunk(body.chunk),
  'POST x-quorlin-sync-snapshot-import finalize': ({ imports }, { body }) =>
    imports.finalize(
      body.snapshotId,
      body.replicaActivation,
      false,
      body.replicaIncarnationId === undefined ? null : incarnationId(body.replicaIncarnationId),
    ),
  'POST x-quorlin-sync-snapshot-import confirm': ({ imports }, { body }) =>
    imports.finalize(body.snapshotId, null, true),
  'POST x-quorlin-sync-snapshot-import discard': ({ imports }, { body }) => imports.discard(body.snapshotId),
}

export async function answerApply(
  request: IncomingMessage,
  response: ServerResponse,
  services: HostServices,
): Promise<void> {
  // Node joins repeated custom headers into one string with commas, so a doubled selector yields a
  // value such as "apply, apply" and finds no entry.
  const headers = request.headers as Request['headers']
  const selector = SELECTORS.find((name) => headers[name] !== undefined)
  // A POST with x-quorlin-sync-compact set to apply looks up "POST x-quorlin-sync-compact apply";
  // without a selector the key is the bare method.
  const answer =
    REQUESTS[selector ? `${request.method} ${selector} ${headers[selector]}` : `${request.method}`]
  // Refused before the body is read, so an unknown request costs no buffering.
  if (!answer) throw new SyncStoreError('UNKNOWN_REQUEST', 'The store knows no such request')
  const body = request.method === 'POST' ? fields(await readJson(request, JSON_BODY_BYTES)) : {}
  // abandoned is a function because the connection may close while the answer is still being
  // prepared; a value taken now would be out of date.
  const result = await answer(services, { headers, body, abandoned: () => response.destroyed })
  if (result instanceof Buffer) send(response, 200, 'application/json', result)
  else sendJson(response, result)
}

async function pinSnapshot({ exports }: HostServices, { abandoned }: Request): Promise<SnapshotManifest> {
  const manifest = await exports.pin()
  // Nobody will ever know its id, so nobody could let go of it.
  if (abandoned()) exports.release(manifest.id)
  return manifest
}

/**
 * Takes header text or a number from a JSON body. Text of 1 to 16 digits is converted; anything
 * else reaches the check as it came, so "-1", "1.5" or an absent header is refused.
 */
function count(value: unknown, name: string, minimum = 0): number {
  const number = typeof value === 'string' && /^\d{1,16}$/.test(value) ? Number(value) : value
  if (!isSafeInteger(number, minimum)) {
    throw new SyncStoreError('INVALID_NUMBER', `${name} must be a whole number of at least ${minimum}`)
  }
  return number
}

function frontierFrom(value: unknown): Frontier {
  try {
    return validateSnapshotReceipts(value).frontier
  } catch (error) {
    throw new SyncStoreError('INVALID_FRONTIER', 'Sync frontier is invalid', 400, error)
  }
}

/**
 * An absent or empty header means the caller knows nothing yet. Base64url decoding does not throw
 * on stray characters, so damage shows up in JSON.parse and becomes null, which frontierFrom then
 * judges.
 */
function frontierHeader(text: string | undefined): Frontier {
  let value: unknown
  try {
    value = text ? JSON.parse(Buffer.from(text, 'base64url').toString()) : {}
  } catch {
    value = null
  }
  return frontierFrom(value)
}

/**
 * Returns one page of this replica's own operations, starting just after the highest number the
 * caller has, together with a cursor for the next page.
 */
function exportOperations({ replica }: HostServices, { headers }: Request): string {
  const { dataGeneration, replicaIncarnationId: origin } = replica.memory.author
  // The cursor names its origin and generation: a store that has changed either starts over.
  const scope = `${dataGeneration}.${origin}.`
  const cursor = headers['x-quorlin-sync-replay-cursor']
  // In generation 3 a cursor reads "3.", the origin, "." and a number. One with another prefix, or
  // with anything but digits at the end, gets a 409.
  if (cursor !== undefined && !(cursor.startsWith(scope) && /^\d{1,16}$/.test(cursor.slice(scope.length)))) {
    throw new SyncStoreError('SYNC_CURSOR_INVALID', 'Sync replay cursor is invalid', 409)
  }
  const known = frontierHeader(headers['x-quorlin-sync-frontier'])[origin] ?? 0
  // The further of the two wins: a frontier of 40 and a cursor of 55 continue after 55.
  const after = Math.max(known, Number(cursor?.slice(scope.length) ?? 0))
  // The header value never keeps seeOwnSequence from being called at all; the page then carries no
  // renumbered field.
  const renumbered = headers['x-quorlin-sync-renumber'] !== 'never' && replica.seeOwnSequence(after)
  // Taken after seeOwnSequence, so the floor and the last number in the page are those that hold
  // once it has run.
  const { history } = replica.memory
  const page = {
    ...{ retainedFloor: history.floor, localFrontier: history.seq, dataGeneration, origin },
    ...(renumbered && { renumbered }),
    lost: replica.moved()?.lost ?? null,
  }
  // Operations up to the floor are no longer served. With a floor of 20, a caller at 19 needs
  // number 20 and must reset, while a caller at 20 can go on with 21.
  if (after < history.floor) {
    return JSON.stringify({
      outcome: 'reset-required',
      operations: [],
      nextCursor: null,
      hasMore: false,
      ...page,
    })
  }
  const operations = replica.operationTexts(after + 1)
  // Counted from what really came: after 55, ten operations give 65, and hasMore is true if the
  // history runs to 80. An empty page has no from or to and a null cursor.
  const to = after + operations.length
  const bounds =
    operations.length > 0 ? { from: after + 1, to, nextCursor: `${scope}${to}` } : { nextCursor: null }
  return withOperations({ outcome: 'committed', hasMore: to < history.seq, ...bounds, ...page }, operations)
}

/**
 * Splices operations that are already JSON text into the answer without parsing them again. The
 * head needs at least one field, since its closing brace is cut off and a comma follows: {"a":1}
 * becomes {"a":1,"operations":[...]}.
 */
function withOperations(head: object, operations: readonly string[]): string {
  return `${JSON.stringify(head).slice(0, -1)},"operations":[${operations.join(',')}]}`
}

/** Only a replica itself keeps what it wrote: other origins' operations are in the records and nowhere else. */
function exportRange({ replica }: HostServices, { headers }: Request): string {
  const { author, history, receipts } = replica.memory
  const origin = headers['x-quorlin-sync-origin'] ?? ''
  const from = count(headers['x-quorlin-sync-from'], 'The start of the range', 1)
  const to = count(headers['x-quorlin-sync-to'], 'The end of the range', from)
  const own = origin === author.replicaIncarnationId
  // For another origin the answer names the last number applied from it, or 0 if it is unknown, in
  // place of a floor of its own.
  if (!own || from <= history.floor) {
    const retainedFloor = own ? history.floor : (receipts.get(origin)?.applied ?? 0)
    return JSON.stringify({ outcome: 'reset-required', origin, retainedFloor })
  }
  const operations = replica.operationTexts(from, to)
  // The end is that of the operations found, not the one asked for: from 5 with six operations
  // gives 10, and with none it gives 4.
  return withOperations({ outcome: 'committed', origin, from, to: from + operations.length - 1 }, operations)
}

function applyOperations({ replica }: HostServices, { body }: Request): object {
  const { operations, authenticatedOrigin, dataGeneration } = body
  const { author } = replica.memory
  // Compared before the shape of the batch, so a stale sender gets the 409 even when its batch is
  // malformed as well.
  if (dataGeneration !== author.dataGeneration) {
    throw new SyncStoreError(
      'STALE_DATA_GENERATION',
      'Sync operation belongs to a stale data generation',
      409,
    )
  }
  if (!Array.isArray(operations) || typeof authenticatedOrigin !== 'string') {
    throw new SyncStoreError('INVALID_OPERATION_BATCH', 'Sync operation batch is invalid', 422)
  }
  // Holds a result per operation: [false, true] is reported as committed, [false, false] as
  // idempotent. The receipt state is read afterwards so that it includes this batch.
  const applied = mergeOperations(replica, operations, authenticatedOrigin)
  const receiptState = replica.receiptState()
  return {
    outcome: applied.includes(true) ? 'committed' : 'idempotent',
    applied,
    dataGeneration,
    frontier: receiptState.frontier,
    receiptState,
  }
}

function incarnationId(value: unknown): string {
  if (matches(value, SHA256)) return value
  throw new SyncStoreError('INVALID_REPLICA_INCARNATION', 'Replica incarnation is invalid', 422)
}

function activation({ memory }: Replica): object {
  const { dataGeneration, replicaIncarnationId } = memory.author
  return { outcome: 'committed', generation: dataGeneration, replicaIncarnationId }
}

/**
 * Moves the store to a newer data generation under a given incarnation. Repeating a request that
 * already took effect changes nothing and succeeds again, so a host that lost the answer can
 * simply ask once more.
 */
function activateGeneration({ replica }: HostServices, { body }: Request): object {
  const dataGeneration = count(body.dataGeneration, 'The data generation', 1)
  const replicaIncarnationId = incarnationId(body.replicaIncarnationId)
  const preservedRecords = body.preserveRecords === true
  return replica.change((memory) => {
    const { author } = memory
    const already =
      author.dataGeneration === dataGeneration && author.replicaIncarnationId === replicaIncarnationId
    if (!already) {
      // In generation 4, a request for 4 under another incarnation is refused like one for 3; only
      // 5 or higher moves on.
      if (dataGeneration <= author.dataGeneration) {
        throw new SyncStoreError(
          'STALE_DATA_GENERATION',
          `The store is in data generation ${author.dataGeneration} already`,
          409,
        )
      }
      const next = { ...author, dataGeneration, replicaIncarnationId }
      // Must come before becomeReplica: it compares with the identity still in force, and a throw
      // here stops the switch.
      if (isPlainObject(body.restoredFrom)) checkRestore(body.restoredFrom, author, next)
      replica.becomeReplica(memory, next, preservedRecords)
    }
    return { ...activation(replica), preservedRecords }
  })
}

type Author = Replica['memory']['author']

/** A restore may only start from the identity that the restored data was captured with. */
function checkRestore(value: unknown, current: Author, next: Author): void {
  const same = (left: Author, right: Author) =>
    left.dataGeneration === right.dataGeneration && left.replicaIncarnationId === right.replicaIncarnationId
  try {
    const bootstrap = validateRecoveryBootstrap(value, current)
    // Both ends must fit: captured is the store's present identity and next is the one requested.
    // A mismatch leaves the try block, so the error below is not wrapped a second time.
    if (same(bootstrap.captured, current) && same(bootstrap.next, next)) return
  } catch (error) {
    throw new SyncStoreError('INVALID_RECOVERY_BOOTSTRAP', (error as Error).message, 409, error)
  }
  throw new SyncStoreError(
    'INVALID_RECOVERY_BOOTSTRAP',
    'The store’s data is not what this Recovery bootstrap describes',
    409,
  )
}

export async function answerFiles(
  request: IncomingMessage,
  response: ServerResponse,
  { files }: HostServices,
): Promise<void> {
  const headers = request.headers as Request['headers']
  const work = `${request.method} ${headers['x-quorlin-files']}`
  // The inventory concerns no single file, so it is answered before a hash is demanded.
  if (work === 'GET inventory') {
    return sendJson(response, files.inventory(headers['x-quorlin-files-cursor'] ?? null))
  }
  const fileHash = headers['x-quorlin-files-hash']
  if (!matches(fileHash, SHA256)) throw new SyncStoreError('INVALID_FILE', 'File hash is invalid')
  switch (work) {
    case 'GET status': {
      const status = files.status(fileHash)
      // Given by a host that is about to fetch the file.
      const size = headers['x-quorlin-files-bytes']
      // Only the missing part needs room: a file of 1000 bytes with 400 already here asks for 600.
      // A file that is ready asks for none.
      if (size !== undefined && status.state !== 'ready') {
        await files.content.requireRoom(count(size, 'The size') - status.bytes)
      }
      return sendJson(response, status)
    }
    case 'GET read': {
      const start = count(headers['x-quorlin-files-start'], 'The first byte')
      const end = count(headers['x-quorlin-files-end'], 'The last byte', start)
      // The end is the last byte itself, so 0 to 9 is ten bytes. That is why a difference equal to
      // the limit is already one byte too many.
      if (end - start >= MAX_FILE_CHUNK_BYTES)
        throw new SyncStoreError('INVALID_RANGE', 'File range is oversized', 416)
      return send(
        response,
        200,
        'application/octet-stream',
        await files.content.readRange(fileHash, start, end),
      )
    }
    case 'POST write': {
      const offset = count(headers['x-quorlin-files-offset'], 'The offset')
      const bytes = await readBody(request, MAX_FILE_CHUNK_BYTES)
      // Room is requested for the bytes actually received, before any of them is written.
      await files.content.requireRoom(bytes.length)
      return sendJson(response, { received: await files.content.write(fileHash, offset, [bytes]) })
    }
    case 'POST publish':
      return sendJson(
        response,
        await files.publish(fileHash, count(headers['x-quorlin-files-bytes'], 'The size')),
      )
    case 'POST discard':
      return sendJson(response, { discarded: await files.content.discard(fileHash) })
  }
  throw new SyncStoreError('UNKNOWN_REQUEST', 'The store knows no such request')
}
