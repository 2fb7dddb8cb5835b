import type { IncomingMessage, ServerResponse } from 'node:http'
import { errorMessage } from '../protocol/values.mts'
import { INVALID_OPERATION_CODES } from '../protocol.mts'
import { SyncStoreError } from '../store/store-error.mts'

const KEEP_ALIVE_MS = 15_000

export async function readBody(request: IncomingMessage, mostBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = []
  let bytes = 0
  for await (const piece of request as AsyncIterable<Buffer>) {
    bytes += piece.length
    if (bytes > mostBytes) throw new SyncStoreError('REQUEST_TOO_LARGE', 'The request is too large', 413)
    pieces.push(piece)
  }
  return pieces.length === 1 ? (pieces[0] as Buffer) : Buffer.concat(pieces)
}

export async function readJson(request: IncomingMessage, mostBytes: number): Promise<unknown> {
  const body = await readBody(request, mostBytes)
  try {
    return JSON.parse(body.toString())
  } catch {
    throw new SyncStoreError('INVALID_JSON', 'The request’s body must be JSON')
  }
}

export function send(response: ServerResponse, status: number, type: string, body: string | Buffer): void {
  response.writeHead(status, {
    'content-type': type,
    'content-length': Buffer.byteLength(body),
    'cache-control': 'no-store',
  })
  response.end(body)
}

export function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  send(response, status, 'application/json', typeof value === 'string' ? value : JSON.stringify(value))
}

const CONFLICTS = new Set(['STALE_DATA_GENERATION', 'SNAPSHOT_CONFLICT', 'INVALID_REPLICA_ACTIVATION'])
const REFUSALS = new Set<string>([...INVALID_OPERATION_CODES, 'OVERSIZED_RECORD', 'INVALID_SNAPSHOT'])

function statusOf(error: unknown): number {
  if (error instanceof SyncStoreError) return error.status
  const { code = '' } = error as { code?: string }
  if (CONFLICTS.has(code)) return 409
  return REFUSALS.has(code) ? 422 : 500
}

/** How a request fails whose sender leaves before its end, as a player does that goes on from another place. */
const LEFT_EARLY = new Set<unknown>(['ERR_STREAM_PREMATURE_CLOSE', 'ECONNRESET'])

/** Answers a failure with its code and words. One that nobody foresaw also goes to the app's log. */
export function sendError(response: ServerResponse, error: unknown): void {
  const { code } = error as { code?: unknown }
  const status = statusOf(error)
  if (status === 500 && !LEFT_EARLY.has(code)) console.error(error)
  if (response.headersSent) {
    response.destroy()
    return
  }
  // The rest of a refused body would only hold up the next request.
  if (!response.req.complete) response.setHeader('connection', 'close')
  sendJson(
    response,
    { code: typeof code === 'string' ? code : 'STORE_FAILED', error: errorMessage(error) },
    status,
  )
}

/** A stream of server-sent events that ends with its reader. */
export class EventStream {
  readonly #response: ServerResponse

  constructor(response: ServerResponse, onClose: () => void) {
    this.#response = response
    response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store' })
    response.write(':\n\n')
    const timer = setInterval(() => response.write(':\n\n'), KEEP_ALIVE_MS).unref()
    response.once('close', () => {
      clearInterval(timer)
      onClose()
    })
  }

  /** False when the reader is slower than the events: `drained` tells when to go on. */
  send(data: string, event?: string): boolean {
    return this.#response.write(`${event ? `event: ${event}\n` : ''}data: ${data}\n\n`)
  }

  drained(next: () => void): void {
    this.#response.once('drain', next)
  }
}
