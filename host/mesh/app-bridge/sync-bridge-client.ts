/*
 * Turns method calls into HTTP requests to three loopback endpoints of an app, and the answers
 * into checked values or errors. A method checks its arguments, builds a request with `get` or
 * `post` and sends it through `#json` or `#bytes` to `#send`, which adds the token; a parser of
 * the protocol module then judges the answer. Methods that word their failures differently call
 * `#send` themselves. Beside these calls runs one event stream, governed by `start`, `stop` and
 * `reconfigure`, whose events are emitted again here. A snapshot import goes from
 * `beginSnapshotImport` through its chunks to `finalizeSnapshotImport`, and to
 * `confirmSnapshotImport` if the app asks for it.
 */
import { EventEmitter } from 'node:events'
import { isSafeInteger, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_DEADLINES } from '../../../runtime/app-sync/protocol/wire.mts'
import type { Frontier, SyncOperation } from '../../../runtime/app-sync/protocol.mts'
import type {
  SnapshotChunk,
  SnapshotManifest,
  SyncSnapshot,
} from '../../../runtime/app-sync/snapshot-validator.mts'
import { tryParseJson } from '../../core/loose-values.ts'
import { MeshError } from '../mesh-error.ts'
import {
  describeLoopbackFailure,
  followSyncEvents,
  type LoopbackRequest,
  requestLoopback,
  SYNC_EVENT_HEARTBEAT_MS,
} from './loopback.ts'
import * as protocol from './sync-bridge-protocol.ts'

/**
 * Bounds what is sent; `requestLoopback` holds the answers to the same limit.
 */
const MAX_BODY_BYTES = protocol.SYNC_BRIDGE_MAX_BODY_BYTES
/**
 * Counted after encoding. Base64url turns 3 bytes into 4 characters, so about 12,000 bytes of
 * frontier JSON fit.
 */
const MAX_FRONTIER_HEADER_LENGTH = 16_000
const MIN_TOKEN_LENGTH = 24

export interface SyncBridgeClientOptions {
  baseUrl: string
  /** The `sync` entry of the app's runtime configuration. */
  declaration: unknown
  token: string
  fetchImpl?: typeof fetch
  reconnectMs?: number
  streamTimeoutMs?: number
  requestTimeoutMs?: number
}

/** The data of stream events is the app's own JSON, unchecked. */
export interface SyncBridgeEvents {
  operations: [data: unknown]
  status: [data: unknown]
  /** The stream tells of edits from now on, and not of those before. */
  open: []
  /** `appIsWaiting` has changed. */
  waiting: []
  /**
   * Node throws an `error` event that nobody listens to, so an owner that starts the stream should
   * listen.
   */
  error: [error: unknown]
}

/** How a call words its failures. */
interface Failures {
  /**
   * Begins the messages, as in "File read is oversized".
   */
  label: string
  /**
   * Replaces the default error for an answer that exceeds the limit, where a caller needs a code
   * or other words.
   */
  oversized?: () => Error
}

type Headers = Record<string, string>

/** The host's one way into a running app's synchronized data and files. */
export class SyncBridgeClient extends EventEmitter<SyncBridgeEvents> {
  readonly #token: string
  /**
   * Handed as a whole to `requestLoopback` and `followSyncEvents`, which pick what they need.
   */
  readonly #options: Required<Omit<SyncBridgeClientOptions, 'baseUrl' | 'declaration' | 'token'>>
  /**
   * Replaced as a whole by `reconfigure`. A request looks its URL up when it is sent, so one
   * already on its way keeps the old address.
   */
  #endpoints: Endpoints
  /**
   * Set exactly while the client counts as running, so it doubles as that flag.
   */
  #controller: AbortController | null = null
  /**
   * False until a status or an activation says otherwise.
   */
  #appIsWaiting = false

  /**
   * Throws on an address, declaration, token or timeout it cannot use, so a client that exists has
   * valid endpoints. It sends nothing: the stream waits for `start`.
   */
  constructor({
    baseUrl,
    declaration,
    token,
    fetchImpl = fetch,
    reconnectMs = 100,
    streamTimeoutMs = SYNC_EVENT_HEARTBEAT_MS,
    requestTimeoutMs = SYNC_DEADLINES.loopbackRequestMs,
  }: SyncBridgeClientOptions) {
    super()
    this.#endpoints = endpointsOf(baseUrl, declaration)
    check(token.length >= MIN_TOKEN_LENGTH, 'Sync bridge token is invalid')
    check(isSafeInteger(streamTimeoutMs, 20), 'Sync bridge stream timeout is invalid')
    check(isSafeInteger(requestTimeoutMs, 1), 'Sync bridge request timeout is invalid')
    this.#token = token
    this.#options = { fetchImpl, reconnectMs, streamTimeoutMs, requestTimeoutMs }
  }

  /** True while the event stream is kept open. */
  get running(): boolean {
    return this.#controller !== null
  }

  /** Whether the app waits for its shared data, as was heard last. */
  get appIsWaiting(): boolean {
    return this.#appIsWaiting
  }

  /**
   * Sent with every call and with the event stream alike.
   */
  headers(): Headers {
    return { authorization: `Bearer ${this.#token}` }
  }

  /**
   * Tells whether a configuration leads to the endpoints already in use, so that a caller can
   * spare itself a `reconfigure`. The resulting URLs are compared, not the declarations. A missing
   * declaration is simply no match, but one that `endpointsOf` refuses throws.
   */
  targets(baseUrl: string, declaration: unknown): boolean {
    if (declaration === undefined || declaration === null) return false
    const other = endpointsOf(baseUrl, declaration)
    return ENDPOINT_NAMES.every((name) => other[name].href === this.#endpoints[name].href)
  }

  reconfigure({ baseUrl, declaration }: Pick<SyncBridgeClientOptions, 'baseUrl' | 'declaration'>): void {
    // Worked out before anything is touched: if this throws, the old endpoints stay and a running
    // stream goes on.
    const endpoints = endpointsOf(baseUrl, declaration)
    const wasRunning = this.running
    // The stream was given its URL at the start, so only a restart moves it to the new address.
    this.stop()
    this.#endpoints = endpoints
    if (wasRunning) this.start()
  }

  /**
   * Returns one page. Without a cursor the header is left out and the app begins with its first
   * page.
   */
  async fileInventory(cursor: string | null = null): Promise<protocol.FileInventoryPage> {
    check(cursor === null || protocol.isCursor(cursor), 'File inventory cursor is invalid')
    const headers = { 'x-quorlin-files': 'inventory', ...(cursor && { 'x-quorlin-files-cursor': cursor }) }
    const failures = {
      label: 'File inventory',
      oversized: () => new Error('File inventory page is oversized'),
    }
    return protocol.parseFileInventory(await this.#json('filesUrl', get(headers), failures))
  }

  /** With the size of a file that is to be fetched, fails with `DISK_FULL` when the app has no room for the rest of it. */
  async fileStatus(hash: string, sizeToFetch?: number): Promise<protocol.FileStatus> {
    // Compared with `undefined` and not tested for truth, so that a size of 0 is sent as well.
    // Spreading `false` adds no header.
    const size = sizeToFetch !== undefined && { 'x-quorlin-files-bytes': String(sizeToFetch) }
    const request = get({ ...fileHeaders('status', hash), ...size })
    return protocol.parseFileStatus(await this.#json('filesUrl', request, { label: 'File status' }))
  }

  /** Both positions are inclusive. */
  async readFile(hash: string, start: number, end: number): Promise<Buffer> {
    check(isSafeInteger(start, 0) && isSafeInteger(end, start), 'File range is invalid')
    // Positions 5 to 9 make a length of 5.
    const length = end - start + 1
    check(length <= MAX_BODY_BYTES, 'File range is oversized')
    const range = { 'x-quorlin-files-start': String(start), 'x-quorlin-files-end': String(end) }
    // One error for both directions: an answer above the body limit and one that merely differs
    // from the length asked for.
    const wrongLength = () => new Error('File read returned the wrong length')
    const request = get({ ...fileHeaders('read', hash), ...range })
    const bytes = await this.#bytes('filesUrl', request, { label: 'File read', oversized: wrongLength })
    if (bytes.length !== length) throw wrongLength()
    return bytes
  }

  /**
   * Sends one piece that starts at `offset`; a larger file takes several calls. The result is the
   * app's own count, checked to be a count before it is passed on.
   */
  async writeFile(hash: string, offset: number, body: Uint8Array): Promise<{ received: number }> {
    check(isSafeInteger(offset, 0) && body.length <= MAX_BODY_BYTES, 'File write is invalid or oversized')
    const headers = {
      ...fileHeaders('write', hash),
      'content-type': 'application/octet-stream',
      'x-quorlin-files-offset': String(offset),
    }
    const answer = await this.#json('filesUrl', { method: 'POST', headers, body }, { label: 'File write' })
    return { received: protocol.appSyncCount(protocol.appSyncObject(answer).received) }
  }

  /**
   * Follows the last `writeFile`. It carries no content, only the full size in a header, and
   * returns the state the file has afterwards.
   */
  async publishFile(hash: string, bytes: number): Promise<protocol.FileStatus> {
    check(isSafeInteger(bytes, 0), 'File size is invalid')
    const headers = { ...fileHeaders('publish', hash), 'x-quorlin-files-bytes': String(bytes) }
    const answer = await this.#json('filesUrl', { method: 'POST', headers }, { label: 'File publish' })
    return protocol.parseFileStatus(answer)
  }

  async discardFile(hash: string): Promise<{ discarded: boolean }> {
    const headers = fileHeaders('discard', hash)
    const answer = await this.#json('filesUrl', { method: 'POST', headers }, { label: 'File discard' })
    // Only this flag is taken from the answer, and it must be a real boolean flag to the protocol
    // module.
    return { discarded: protocol.appSyncFlag(protocol.appSyncObject(answer).discarded) }
  }

  async syncStatus(): Promise<protocol.SyncStatus> {
    const answer = await this.#json('applyUrl', get({}), { label: 'Sync frontier' })
    const status = protocol.parseSyncStatus(answer)
    // Every status read refreshes `appIsWaiting`, also one made on behalf of `frontier` or
    // `apply`.
    this.#noteWaiting(status.waiting)
    return status
  }

  async frontier(): Promise<Frontier> {
    return (await this.syncStatus()).frontier
  }

  /**
   * Asks for the operations of one origin between two sequence numbers.
   */
  async range(origin: string, from: number, to: number): Promise<protocol.RangeExport> {
    const request = get({
      'x-quorlin-sync-range': 'export',
      'x-quorlin-sync-origin': origin,
      'x-quorlin-sync-from': String(from),
      'x-quorlin-sync-to': String(to),
    })
    const { ok, status, body } = await this.#send('applyUrl', request)
    // Both failures share this message. An accepted answer that is too large has no body and so
    // reads "Sync range export failed (200)".
    if (!ok || !body) throw new Error(`Sync range export failed (${status})`)
    return protocol.parseRangeExport(json(body))
  }

  /** The next page of the app's own operations after the frontier. */
  async operations(
    frontier: Frontier = {},
    { cursor = null, mayRenumber = true }: { cursor?: string | null; mayRenumber?: boolean } = {},
  ): Promise<protocol.OperationPage> {
    // The frontier travels in a header, where base64url keeps it to plain ASCII characters.
    const encoded = Buffer.from(JSON.stringify(frontier)).toString('base64url')
    check(encoded.length <= MAX_FRONTIER_HEADER_LENGTH, 'Sync operation frontier is oversized')
    if (cursor !== null && !protocol.isCursor(cursor)) {
      // Has a code, unlike the plain errors of `check`, so the caller can tell a bad cursor from
      // other failures.
      throw new MeshError('SYNC_CURSOR_INVALID', 'Sync replay cursor is invalid')
    }
    const request = get({
      'x-quorlin-sync-operations': 'export',
      'x-quorlin-sync-frontier': encoded,
      ...(cursor && { 'x-quorlin-sync-replay-cursor': cursor }),
      ...(!mayRenumber && { 'x-quorlin-sync-renumber': 'never' }),
    })
    // The page parser takes text, so the answer is not parsed as JSON here.
    const page = await this.#bytes('applyUrl', request, { label: 'Sync operation export' })
    return protocol.parseOperationPage(page.toString())
  }

  async activateGeneration(
    dataGeneration: number,
    options: { replicaIncarnationId: string; preserveRecords?: boolean; restoredFrom?: object | null },
  ): Promise<protocol.GenerationActivationResult> {
    const { replicaIncarnationId, preserveRecords = false, restoredFrom } = options
    // 2 is the lowest generation that can be activated.
    check(isSafeInteger(dataGeneration, 2), 'Sync generation activation is invalid')
    const request = post(
      { 'x-quorlin-sync-generation': 'activate' },
      { dataGeneration, replicaIncarnationId, preserveRecords, restoredFrom: restoredFrom ?? undefined },
    )
    const answer = await this.#json('applyUrl', request, { label: 'Sync generation activation' })
    const activation = protocol.parseGenerationActivation(answer)
    // Reached only once the answer has been accepted. An app that kept its records has its data;
    // one that dropped them waits for the shared data to arrive.
    this.#noteWaiting(!preserveRecords)
    return activation
  }

  /**
   * Changes the incarnation alone and leaves `appIsWaiting` as it is, unlike `activateGeneration`.
   */
  async activateReplicaIncarnation(
    replicaIncarnationId: string,
  ): Promise<protocol.GenerationActivationResult> {
    check(matches(replicaIncarnationId, SHA256), 'Sync replica incarnation activation is invalid')
    const request = post({ 'x-quorlin-sync-incarnation': 'activate' }, { replicaIncarnationId })
    const answer = await this.#json('applyUrl', request, { label: 'Sync replica incarnation activation' })
    return protocol.parseGenerationActivation(answer)
  }

  async compact(frontier: Frontier = {}): Promise<protocol.CompactionResult> {
    const request = post({ 'x-quorlin-sync-compact': 'apply' }, { frontier })
    return protocol.parseCompactionResult(await this.#json('applyUrl', request, { label: 'Sync compaction' }))
  }

  /** Has the app take all operations of an origin again. */
  async forgetReceipts(origin: string): Promise<void> {
    const request = post({ 'x-quorlin-sync-receipts': 'forget' }, { origin })
    // The content of the answer is of no interest, but a refusal still throws.
    await this.#json('applyUrl', request, { label: 'Sync receipts' })
  }

  /** Fails with `SYNC_WIRE_LIMIT` when the data needs a manifest and chunks. */
  async snapshot(): Promise<SyncSnapshot> {
    const answer = await this.#json('applyUrl', get({ 'x-quorlin-sync-snapshot': 'export' }), {
      label: 'Sync snapshot export',
      // The code tells the caller to move on to `snapshotManifest` and `snapshotChunk`.
      oversized: () => new MeshError('SYNC_WIRE_LIMIT', 'Sync snapshot is oversized'),
    })
    return protocol.parseSnapshot(answer)
  }

  async recordsDigest(): Promise<protocol.RecordsDigest> {
    const request = get({ 'x-quorlin-sync-snapshot': 'digest' })
    return protocol.parseRecordsDigest(await this.#json('applyUrl', request, { label: 'Sync digest' }))
  }

  /** Pins a snapshot in the app until `releaseSnapshot`. */
  async snapshotManifest(): Promise<SnapshotManifest> {
    const request = get({ 'x-quorlin-sync-snapshot': 'manifest' })
    const answer = await this.#json('applyUrl', request, { label: 'Sync snapshot manifest' })
    return protocol.parseSnapshotManifest(answer)
  }

  /**
   * The id and the index come from a manifest that `snapshotManifest` returned.
   */
  async snapshotChunk(snapshotId: string, index: number): Promise<SnapshotChunk> {
    const request = get({
      'x-quorlin-sync-snapshot': 'chunk',
      'x-quorlin-sync-snapshot-id': snapshotId,
      'x-quorlin-sync-chunk-index': String(index),
    })
    return protocol.parseSnapshotChunk(
      await this.#json('applyUrl', request, { label: 'Sync snapshot chunk' }),
    )
  }

  /**
   * The first step of an import, before any chunk. The default mode suits an app without data of
   * its own; the protocol also knows `merge` for one that has some.
   */
  async beginSnapshotImport(
    manifest: SnapshotManifest,
    mode = 'initial',
  ): Promise<protocol.SnapshotImportProgress> {
    return protocol.parseSnapshotImportProgress(json(await this.#importStep('begin', { manifest, mode })))
  }

  async importSnapshotChunk(chunk: SnapshotChunk): Promise<protocol.SnapshotImportProgress> {
    return protocol.parseSnapshotImportProgress(json(await this.#importStep('chunk', { chunk })))
  }

  /**
   * Comes after the last chunk. The outcome may be `confirmation-required`, and the import is then
   * completed by `confirmSnapshotImport`. Absent and null options are left out of the request.
   */
  async finalizeSnapshotImport(
    snapshotId: string,
    {
      replicaActivation,
      replicaIncarnationId,
    }: { replicaActivation?: object | null; replicaIncarnationId?: string } = {},
  ): Promise<protocol.SnapshotFinalizeOutcome> {
    const body = { snapshotId, replicaActivation: replicaActivation ?? undefined, replicaIncarnationId }
    return protocol.parseSnapshotFinalize(json(await this.#importStep('finalize', body)))
  }

  async confirmSnapshotImport(snapshotId: string): Promise<protocol.SnapshotCompletion> {
    return protocol.parseSnapshotCompletion(json(await this.#importStep('confirm', { snapshotId })))
  }

  async discardSnapshotImport(snapshotId: string): Promise<void> {
    // `#importStep` throws on a refusal; there is nothing else to learn from the answer.
    await this.#importStep('discard', { snapshotId })
  }

  /**
   * Asks the app to hold on to a snapshot it exported earlier. Status 409 gets the code
   * `SNAPSHOT_UNAVAILABLE`, so the caller can tell a snapshot that is gone from any other failure.
   */
  async ensureSnapshotExport(manifest: SnapshotManifest): Promise<SnapshotManifest> {
    const request = post({ 'x-quorlin-sync-snapshot-export': 'retain' }, { manifest })
    const { ok, status, body } = await this.#send('applyUrl', request)
    if (!ok) {
      // The app's text goes into an error message, so at most 500 characters of it are kept. An
      // oversized refusal has no body and gives an empty reason.
      const reason = body?.toString().slice(0, 500) ?? ''
      const message = `Retained Recovery baseline is unavailable (${status}): ${reason}`
      throw status === 409 ? new MeshError('SNAPSHOT_UNAVAILABLE', message) : new Error(message)
    }
    check(body !== null, 'Sync snapshot manifest is oversized')
    return protocol.parseSnapshotManifest(json(body))
  }

  async releaseSnapshot(snapshotId: string): Promise<protocol.SnapshotRelease> {
    const request = post({ 'x-quorlin-sync-snapshot-export': 'release' }, { snapshotId })
    const answer = await this.#json('applyUrl', request, { label: 'Sync snapshot release' })
    return protocol.parseSnapshotRelease(answer)
  }

  /**
   * For an app with an empty store; one that holds data answers with `SNAPSHOT_STORE_NOT_EMPTY`.
   */
  async applySnapshot(snapshot: SyncSnapshot): Promise<protocol.SnapshotApplyResult> {
    check(snapshot && fits(JSON.stringify(snapshot)), 'Inbound sync snapshot is invalid or oversized')
    const request = post({ 'x-quorlin-sync-snapshot': 'apply' }, { snapshot })
    const answer = await this.#json('applyUrl', request, { label: 'Sync snapshot apply' })
    return protocol.parseSnapshotApplyResult(answer)
  }

  /** Failures are outcomes here: the caller must tell a batch to retry from one to refuse. */
  async apply(
    operations: readonly SyncOperation[],
    dataGeneration: number | null,
    authenticatedOrigin: string,
  ): Promise<protocol.ApplyOutcome> {
    // Stands outside the `try`: a batch that is too large would fail again on every retry, so it
    // rejects and is not reported as `retryable`.
    check(
      operations.length <= protocol.SYNC_BATCH_MAX_OPERATIONS && fits(JSON.stringify(operations)),
      'Inbound sync batch is invalid or oversized',
    )
    try {
      // Null, and 0 as well, means that the app is asked for its current generation. If that
      // request fails, the result is also `retryable`.
      const generation = dataGeneration || (await this.syncStatus()).dataGeneration
      const request = post({}, { dataGeneration: generation, authenticatedOrigin, operations })
      // `#bytes` would throw on a refusal. Here the status and the text go to the parser, which
      // turns a refusal into an outcome such as `rejected` with its code.
      const { status, body } = await this.#send('applyUrl', request)
      check(body !== null, 'Sync apply response is oversized')
      return protocol.parseApplyOutcome(status, body.toString())
    } catch (error) {
      // Names the port, so that a message about a refused connection shows which address was
      // tried.
      return { outcome: 'retryable', error: describeLoopbackFailure(error, this.#endpoints.applyUrl) }
    }
  }

  /**
   * Does nothing when the stream already runs, so there is never a second one beside it.
   */
  start(): void {
    if (this.running) return
    this.#controller = new AbortController()
    // Kept in a local constant because `stop` clears the field and a later `start` fills it with
    // another controller. The handler below must look at the signal of its own stream.
    const { signal } = this.#controller
    const stream = {
      ...this.#options,
      url: this.#endpoints.eventsUrl,
      headers: this.headers(),
      // The name of a stream event becomes the name of the emitted event.
      deliver: ({ name, data }: protocol.SyncStreamEvent) => this.emit(name, data),
      opened: () => this.emit('open'),
    }
    // Not awaited, as it lasts until the signal aborts. Lost connections are reported as `status`
    // events and retried inside; what arrives here has escaped that, such as an error thrown by a
    // `status` listener while it is told of a lost connection.
    followSyncEvents(stream, signal).catch((error) => {
      if (!signal.aborted) this.emit('error', error)
    })
  }

  /** Ends the event stream. Calls in flight end on their own deadlines. */
  stop(): void {
    this.#controller?.abort()
    this.#controller = null
  }

  /**
   * Emits on a change only. The field is set first, so a listener that reads `appIsWaiting` sees
   * the new value.
   */
  #noteWaiting(appIsWaiting: boolean): void {
    if (appIsWaiting === this.#appIsWaiting) return
    this.#appIsWaiting = appIsWaiting
    this.emit('waiting')
  }

  /**
   * Sends one step of an import; the steps differ only in the header value and the body. The size
   * is measured on the finished body, so whatever wraps a chunk counts too.
   */
  #importStep(step: string, body: object): Promise<Buffer> {
    const request = post({ 'x-quorlin-sync-snapshot-import': step }, body)
    check(fits(request.body), 'Sync snapshot request is oversized')
    return this.#bytes('applyUrl', request, { label: `Sync snapshot ${step}` })
  }

  async #json(endpoint: EndpointName, request: LoopbackRequest, failures: Failures): Promise<unknown> {
    return json(await this.#bytes(endpoint, request, failures))
  }

  async #bytes(endpoint: EndpointName, request: LoopbackRequest, failures: Failures): Promise<Buffer> {
    const { ok, status, body } = await this.#send(endpoint, request)
    // Checked before the missing body, so a refusal that never ends is reported by its status,
    // such as `HTTP_500`, and not as oversized.
    if (!ok) throw protocol.syncBridgeHttpError(failures.label, status, body?.toString() ?? '')
    // Only null means oversized. An empty answer is a Buffer of length 0, which passes and is left
    // to the parser.
    if (!body) throw failures.oversized?.() ?? new Error(`${failures.label} is oversized`)
    return body
  }

  #send(endpoint: EndpointName, request: LoopbackRequest) {
    // The one place where the token joins a request, so the builders below need not know of it.
    const headers = { ...this.headers(), ...request.headers }
    return requestLoopback(this.#endpoints[endpoint], { ...request, headers }, this.#options)
  }
}

/**
 * Gives both the type of the names and the list that `targets` goes through, so a new endpoint is
 * compared as well.
 */
const ENDPOINT_NAMES = ['eventsUrl', 'applyUrl', 'filesUrl'] as const
type EndpointName = (typeof ENDPOINT_NAMES)[number]
type Endpoints = Record<EndpointName, URL>

function endpointsOf(baseUrl: string, entry: unknown): Endpoints {
  const declaration = protocol.normalizeSyncDeclaration(entry)
  check(declaration, 'Sync bridge declaration is required')
  return {
    eventsUrl: protocol.syncBridgeUrl(baseUrl, declaration.eventsPath),
    applyUrl: protocol.syncBridgeUrl(baseUrl, declaration.applyPath),
    filesUrl: protocol.syncBridgeUrl(baseUrl, declaration.filesPath),
  }
}

/**
 * The assertion signature also narrows types: after `check(body !== null, …)` the body counts as a
 * Buffer.
 */
function check(condition: unknown, failure: string): asserts condition {
  if (!condition) throw new Error(failure)
}

/**
 * Counts UTF-8 bytes, not characters: "é" has length 1 but takes 2.
 */
const fits = (text: string) => Buffer.byteLength(text) <= MAX_BODY_BYTES
/** A parser's error would quote the app's data. */
const json = (body: Buffer): unknown => tryParseJson(body.toString())
const get = (headers: Headers): LoopbackRequest => ({ method: 'GET', headers })

/**
 * The body is typed as a string, more narrowly than in `LoopbackRequest`, so that `#importStep`
 * can measure it. Members that are `undefined` vanish in the JSON.
 */
function post(headers: Headers, body: object): LoopbackRequest & { body: string } {
  return {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  }
}

/**
 * Refuses a malformed hash such as "../secret" while the headers are being built, before anything
 * is sent.
 */
function fileHeaders(work: string, hash: string): Headers {
  return { 'x-quorlin-files': work, 'x-quorlin-files-hash': protocol.assertFileHash(hash) }
}
