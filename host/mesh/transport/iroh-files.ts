/*
 * Moves one file per connection over Iroh, with a holder that serves and a requester that fetches.
 * The requester opens a stream and writes its signed request as a frame; the holder replies with a
 * header frame, and after an accepting header the raw file bytes follow without further framing.
 * Both sides therefore have to agree on the first byte and the total size. Reads and writes on a
 * stream run under deadlines of their own, and two counters in the server bound how much it does
 * at a time.
 */
import type { BiStream, Connection, RecvStream, SendStream } from '@number0/iroh'
import {
  decodeFrame,
  encodeFrame,
  type FileStreamHeader,
  firstByteSent,
  frameLength,
  MAX_FILE_CHUNK_BYTES,
  type SignedFileRequest,
  validateFileStreamHeader,
} from '../../../runtime/app-sync/protocol/file-transfer.mts'
import { withDeadline } from '../../../runtime/app-sync/protocol/wire.mts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { closeConnection, readExactly, writeBytes } from './iroh-streams.ts'
import type { FileFetchOptions, FileFetchResult, FileRequestHandler, FileSource } from './sync-transport.ts'

/**
 * The deadline covers one piece, not a whole chunk: a link needs to move 262,144 bytes in 30
 * seconds, about 8.7 kB a second.
 */
export const FILE_STREAM_PIECE_BYTES = 262_144
export const FILE_SERVE_LIMIT = 4
/**
 * Higher than the serving limit, so that a fifth to eighth requester can still be told `BUSY`. A
 * ninth connection is closed without an answer.
 */
export const FILE_CONNECTION_LIMIT = 8
export const FILE_CONNECT_TIMEOUT_MS = 15_000
export const FILE_STREAM_STEP_TIMEOUT_MS = 30_000

const step = <T>(label: string, task: () => Promise<T>) =>
  withDeadline(task, FILE_STREAM_STEP_TIMEOUT_MS, label)

async function readFrame(stream: RecvStream, label: string): Promise<unknown> {
  const length = frameLength(await step(label, () => readExactly(stream, 4)))
  return decodeFrame(await step(label, () => readExactly(stream, length)))
}

/** The holder's side: one connection carries one request and its file. */
export class FileServer {
  /**
   * Refuses each request until `serve` puts a real handler here.
   */
  handler: FileRequestHandler = () => ({ ok: false, code: 'INVALID_REQUEST' })
  #connections = 0
  #serving = 0

  async accept(connection: Connection): Promise<void> {
    this.#connections++
    try {
      if (this.#connections > FILE_CONNECTION_LIMIT) return
      const stream = await step('File request', () => connection.acceptBi())
      await this.#answer(stream, connection.remoteId().toString())
      await stream.send.finish()
      // Closing first would discard what the requester has not read yet. One that never closes is closed here.
      await step('File stream close', () => connection.closed()).catch(() => {})
    } finally {
      this.#connections--
      closeConnection(connection)
    }
  }

  async #answer({ send, recv }: BiStream, remoteEndpointId: string): Promise<void> {
    // No `await` stands between this check and the increment, so two requests can't both take the
    // last place.
    if (this.#serving >= FILE_SERVE_LIMIT) return writeHeader(send, { ok: false, code: 'BUSY' })
    this.#serving++
    try {
      const answer = await this.handler({
        signedRequest: await readFrame(recv, 'File request read'),
        remoteEndpointId,
      })
      // Without `await`, `finally` would give the place back while the header is still being
      // written.
      if (!answer.ok) return await writeHeader(send, { ok: false, code: answer.code })
      await writeHeader(send, { ok: true, bytes: answer.source.bytes })
      await writeSource(send, answer.source)
    } finally {
      this.#serving--
    }
  }
}

function writeHeader(stream: SendStream, header: FileStreamHeader): Promise<void> {
  return step('File stream write', () => writeBytes(stream, encodeFrame(header)))
}

async function writeSource(stream: SendStream, source: FileSource): Promise<void> {
  for (let position = source.start; position < source.bytes; position += MAX_FILE_CHUNK_BYTES) {
    // `read` takes inclusive positions, hence the minus one: a 10-byte file sent from its start is
    // read as 0 to 9.
    const range = await source.read(position, Math.min(source.bytes, position + MAX_FILE_CHUNK_BYTES) - 1)
    for (let start = 0; start < range.length; start += FILE_STREAM_PIECE_BYTES) {
      await step('File stream write', () =>
        writeBytes(stream, range.subarray(start, start + FILE_STREAM_PIECE_BYTES)),
      )
    }
  }
}

/** The requester's side. Failures are results, never thrown. */
export async function fetchFile(
  dial: () => Promise<Connection>,
  signed: SignedFileRequest,
  { onChunk, signal }: FileFetchOptions,
): Promise<FileFetchResult> {
  if (signal?.aborted) return { outcome: 'failed', error: 'aborted' }
  // `Promise.try` turns a synchronous throw of `dial` into a rejection, so that it too ends as a
  // failed result.
  const dialling = Promise.try(dial)
  // A connection that arrives after the fetch has ended is closed on arrival; a failed dial is reported below.
  const hangUp = () => void dialling.then(closeConnection, () => {})
  signal?.addEventListener('abort', hangUp)
  try {
    const connection = await withDeadline(
      () => untilAborted(dialling, signal),
      FILE_CONNECT_TIMEOUT_MS,
      'File stream connect',
    )
    const { send, recv } = await step('File stream open', () => connection.openBi())
    await step('File request write', () => writeBytes(send, encodeFrame(signed)).then(() => send.finish()))
    const header = validateFileStreamHeader(await readFrame(recv, 'File stream read'))
    if (!header.ok) return { outcome: 'refused', code: header.code }
    const { bytes } = header
    // The header gives only the total size, so the start is worked out from the request. It must
    // equal the holder's `source.start`, or chunks would be reported at wrong offsets.
    const start = firstByteSent(signed.request, bytes)
    for (let position = start; position < bytes; position += MAX_FILE_CHUNK_BYTES) {
      // Awaiting the callback holds back the next read until the chunk is dealt with. If it
      // throws, the fetch fails.
      await onChunk(position, await readChunk(recv, Math.min(MAX_FILE_CHUNK_BYTES, bytes - position), signal))
    }
    return { outcome: 'complete' }
  } catch (error) {
    return { outcome: 'failed', error: signal?.aborted ? 'aborted' : errorMessage(error) }
  } finally {
    signal?.removeEventListener('abort', hangUp)
    // Runs after success too: the holder keeps its connection open until this side closes it.
    hangUp()
  }
}

async function readChunk(
  stream: RecvStream,
  length: number,
  signal: AbortSignal | undefined,
): Promise<Buffer> {
  const pieces: Buffer[] = []
  // A chunk of 600,000 bytes comes as 262,144, 262,144 and 75,712.
  for (let left = length; left > 0; left -= FILE_STREAM_PIECE_BYTES) {
    signal?.throwIfAborted()
    pieces.push(
      await step('File stream read', () => readExactly(stream, Math.min(FILE_STREAM_PIECE_BYTES, left))),
    )
  }
  return Buffer.concat(pieces)
}
