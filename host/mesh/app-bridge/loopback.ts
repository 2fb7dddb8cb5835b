import { setTimeout as sleep } from 'node:timers/promises'
import { withDeadline } from '../../../runtime/app-sync/protocol/wire.mts'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { GrowingBuffer } from '../../core/net/growing-buffer.ts'
import { SYNC_BRIDGE_MAX_BODY_BYTES, type SyncStreamEvent, takeSyncEvents } from './sync-bridge-protocol.ts'

export interface LoopbackRequest {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string | Uint8Array
}

export interface LoopbackAnswer {
  ok: boolean
  status: number
  /** Null when the app sent more than the host reads. */
  body: Buffer | null
}

/** One request to the app and its whole answer. The app is not trusted, so both are bounded in time and size. */
export async function requestLoopback(
  url: URL,
  request: LoopbackRequest,
  { fetchImpl, requestTimeoutMs }: { fetchImpl: typeof fetch; requestTimeoutMs: number },
): Promise<LoopbackAnswer> {
  const connection = new AbortController()
  const oversized = new Error('App sync response is oversized')
  try {
    // Following a redirect would let the app send the host anywhere.
    const { ok, status, body } = await withDeadline(
      () => fetchImpl(url, { ...(request as RequestInit), redirect: 'manual', signal: connection.signal }),
      requestTimeoutMs,
      'App sync loopback request',
    )
    const bytes = await withDeadline(
      () => readBoundedBody(body, SYNC_BRIDGE_MAX_BODY_BYTES, () => oversized),
      requestTimeoutMs,
      'App sync loopback response',
    ).catch((error) => {
      if (error !== oversized) throw error
      return null
    })
    return { ok, status, body: bytes }
  } catch (error) {
    connection.abort(error)
    throw error
  }
}

/** Such as "fetch failed (ECONNREFUSED, port 41234)". */
export function describeLoopbackFailure(error: unknown, url: URL): string {
  const code = errorCode(error instanceof Error ? error.cause : null) ?? ''
  const cause = /^[A-Z][A-Z0-9_]{1,40}$/.test(code) ? `${code}, ` : ''
  return `${errorMessage(error)} (${cause}port ${url.port || 80})`
}

export const SYNC_EVENT_HEARTBEAT_MS = 45_000
const MAX_UNFINISHED_EVENT_BYTES = 16 * 1_048_576
const EVENT_END = '\n\n'

export interface SyncEventStream {
  url: URL
  headers: Record<string, string>
  fetchImpl: typeof fetch
  reconnectMs: number
  streamTimeoutMs: number
  deliver(event: SyncStreamEvent): void
  opened(): void
}

/** Keeps the app's event stream open until the signal aborts. */
export async function followSyncEvents(stream: SyncEventStream, signal: AbortSignal): Promise<void> {
  const pause = () => sleep(stream.reconnectMs, undefined, { ref: false })
  let emptyStreams = 0
  while (!signal.aborted) {
    try {
      emptyStreams = (await readOneStream(stream, signal)) > 0 ? 0 : emptyStreams + 1
      // An app that answers with its own page ends every stream at once.
      if (emptyStreams > 1) await pause()
    } catch (error) {
      if (signal.aborted) return
      stream.deliver({ name: 'status', data: { state: 'reconnecting', error: errorMessage(error) } })
      await pause()
    }
  }
}

/** Resolves to the number of events once the app has closed the stream. */
async function readOneStream(stream: SyncEventStream, stopped: AbortSignal): Promise<number> {
  const { url, headers, fetchImpl, streamTimeoutMs } = stream
  const connection = new AbortController()
  const close = () => connection.abort()
  const readWithHeartbeat = <T>(read: () => Promise<T>) =>
    runWithDeadline(read, {
      ms: streamTimeoutMs,
      error: () => new Error('Sync event stream heartbeat timed out'),
    })

  stopped.addEventListener('abort', close)
  try {
    const { ok, status, body } = await readWithHeartbeat(() =>
      fetchImpl(url, { headers, redirect: 'manual', signal: connection.signal }),
    )
    if (!ok || !body) throw new Error(`Sync event stream failed (${status})`)
    stream.opened()
    const reader = body.getReader()
    const framer = new EventFramer()
    let delivered = 0
    while (!stopped.aborted) {
      const { done, value } = await readWithHeartbeat(() => reader.read())
      if (done) break
      for (const event of framer.take(value)) {
        if (!stopped.aborted) stream.deliver(event)
        delivered++
      }
    }
    return delivered
  } finally {
    stopped.removeEventListener('abort', close)
    close()
  }
}

class EventFramer {
  #unfinished = new GrowingBuffer()

  take(piece: Uint8Array): SyncStreamEvent[] {
    // Only the new bytes are searched: a large event arrives in hundreds of pieces.
    const searchedTo = Math.max(0, this.#unfinished.length - 1)
    this.#unfinished.append(piece)
    const { bytes } = this.#unfinished
    const lastEnd = bytes.subarray(searchedTo).lastIndexOf(EVENT_END)
    if (lastEnd === -1) {
      if (bytes.length > MAX_UNFINISHED_EVENT_BYTES) throw new Error('Sync event is oversized')
      return []
    }
    const end = searchedTo + lastEnd + EVENT_END.length
    this.#unfinished = new GrowingBuffer()
    this.#unfinished.append(bytes.subarray(end))
    return takeSyncEvents(bytes.toString('utf8', 0, end)).events
  }
}
