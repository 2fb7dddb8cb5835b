import { setMaxListeners } from 'node:events'
import { Agent, request as httpRequest, type IncomingMessage } from 'node:http'
import { pipeline } from 'node:stream'
import { setTimeout as sleep, setImmediate as yieldToLoop } from 'node:timers/promises'
import { WorkerPool, workerEntry } from '../../core/async/worker-pool.ts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { isLoopbackAddress } from '../../core/net/addresses.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import { jsonBody } from '../../core/net/json-body.ts'
import type { WorkspaceConnections } from '../workspace-connections.ts'
import {
  BUSY,
  type ConnectionBridgeRequest,
  type ConnectionBridgeResult,
  describeFailure,
  MALFORMED,
} from './bridge-messages.ts'
import { type JudgedFrame, judgeFrame, requireJson } from './call-frames.ts'
import { eventFrames } from './event-frames.ts'
import type { FrameOperations } from './frame-worker.ts'

const BRIDGE_MAX_FRAME_BYTES = 8 * 1024 * 1024
const BRIDGE_MAX_ACTIVE_CALLS = 16
const BRIDGE_CALL_TIMEOUT_MS = 60_000
const RECONNECT_DELAY_MS = 150
const REQUESTS_PATH = '/.well-known/quorlin-connections/v1/requests'
const RESULTS_PATH = '/.well-known/quorlin-connections/v1/results'
const MIN_TOKEN_LENGTH = 32
/** An app that never answers its results must not use up the host's file descriptors. */
const MAX_SOCKETS = 64
/** Parsing more of what an app has sent could hold the main loop, so it happens beside it. */
const isLarge = (sent: Buffer) => sent.length > 64 * 1024
const largeFrames = new WorkerPool<FrameOperations>(workerEntry('frame-worker', import.meta.url), {
  size: 1,
  idleMs: 60_000,
})

export type BridgeFacade = Pick<WorkspaceConnections, 'status' | 'invoke' | 'request'>

export interface RuntimeBridgeOptions {
  baseUrl: string
  token: string
  facade: BridgeFacade
  onError(error: Error): void
}

/**
 * Answers the connection calls of a running app. A guest can't reach the host, so the host connects to the app,
 * reads its calls from an event stream and posts each result back. A bridge that was stopped stays stopped.
 */
export class ConnectionsRuntimeBridge {
  readonly #options: RuntimeBridgeOptions
  // Not `fetch`: it would follow the app's redirects, and end a stream after five silent minutes.
  readonly #agent = new Agent({ maxSockets: MAX_SOCKETS })
  readonly #stopped = new AbortController()
  readonly #activeCalls = new Set<ConnectionBridgeRequest>()
  /** An app can send them faster than they are parsed, and each waits in the host's memory. */
  #largeReplies = 0
  #loop: Promise<void> | null = null

  constructor(options: RuntimeBridgeOptions) {
    const base = URL.parse(options.baseUrl)
    if (base?.protocol !== 'http:' || !isLoopbackAddress(base.hostname)) {
      throw new Error('Connections bridge requires the assigned loopback app endpoint')
    }
    if (options.token.length < MIN_TOKEN_LENGTH) throw new Error('Connections runtime bridge is incomplete')
    this.#options = options
    setMaxListeners(0, this.#stopped.signal)
  }

  start(): void {
    this.#loop ??= this.#keepReading()
  }

  stop(): void {
    this.#stopped.abort()
    this.#agent.destroy()
  }

  async #keepReading(): Promise<void> {
    while (!this.#stopped.signal.aborted) {
      // No failure is reported: an older app has no such endpoint, and would fill the journal several times a second.
      await this.#readStream().catch(() => {})
      // Also after a clean end, or an app that answers every path with its page would make both sides spin.
      await sleep(RECONNECT_DELAY_MS)
    }
  }

  async #readStream(): Promise<void> {
    const stream = await this.#send(REQUESTS_PATH, 'Connections request stream failed')
    for await (const frame of eventFrames(stream, BRIDGE_MAX_FRAME_BYTES)) {
      if (this.#stopped.signal.aborted) return
      try {
        await this.#take(isLarge(frame) ? await largeFrames.run('judgeFrame', frame) : judgeFrame(frame))
      } catch (error) {
        const message = `Connections request frame was dropped: ${errorMessage(error)}`
        this.#options.onError(new CodedError('INVALID_FRAME', message))
      }
      // One chunk can hold thousands of frames.
      await yieldToLoop()
    }
  }

  /** Waits only for a refusal to be delivered: an app that takes none would fill the host's memory with them. */
  async #take(judged: JudgedFrame): Promise<void> {
    if (judged.kind === 'malformed' && judged.id) return this.#postFailure(judged.id, MALFORMED)
    if (judged.kind !== 'call') return
    const { call } = judged
    const inHand = this.#activeCalls.size + this.#largeReplies
    if (inHand >= BRIDGE_MAX_ACTIVE_CALLS) return this.#postFailure(call.id, BUSY)
    void this.#answer(call)
  }

  async #answer(call: ConnectionBridgeRequest): Promise<void> {
    const { id } = call
    this.#activeCalls.add(call)
    // The app may send its next call as soon as it has the result, before its reply to the post arrives here.
    const release = () => void this.#activeCalls.delete(call)
    const overdue = new AbortController()
    using _timer = setTimeout(() => overdue.abort(), BRIDGE_CALL_TIMEOUT_MS).unref()
    try {
      const result = await this.#run(call, AbortSignal.any([overdue.signal, this.#stopped.signal]))
      await this.#post({ id, ok: true, result }, release)
    } catch (error) {
      await this.#postFailure(id, describeFailure(error), release)
    } finally {
      release()
    }
  }

  #run(call: ConnectionBridgeRequest, signal: AbortSignal): Promise<unknown> {
    const { facade } = this.#options
    switch (call.kind) {
      case 'status':
        return facade.status()
      case 'invoke':
        return facade.invoke({ slot: call.slot, operation: call.operation, input: call.input, signal })
      case 'request':
        return facade.request(call.slot, call.request, { signal })
    }
  }

  /** If this fails too, there is no other way to tell the app; its own wait times out. */
  #postFailure(id: string, error: unknown, onSent?: () => void): Promise<void> {
    return this.#post({ id, ok: false, error }, onSent).catch(() => {})
  }

  async #post(result: ConnectionBridgeResult, onSent?: () => void): Promise<void> {
    const failure = 'Connections result delivery failed'
    const reply = await this.#send(RESULTS_PATH, failure, jsonBody(result), onSent)
    const oversized = () => new Error('Connections bridge response is oversized')
    const body = await readBoundedBody(reply, BRIDGE_MAX_FRAME_BYTES, oversized)
    if (!isLarge(body)) return requireJson(body)
    this.#largeReplies++
    await largeFrames.run('requireJson', body).finally(() => this.#largeReplies--)
  }

  #send(
    path: string,
    failure: string,
    json?: Iterable<string>,
    onSent?: () => void,
  ): Promise<IncomingMessage> {
    const { baseUrl, token } = this.#options
    const { signal } = this.#stopped
    signal.throwIfAborted()
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>()
    const request = httpRequest(new URL(path, baseUrl), {
      method: json ? 'POST' : 'GET',
      headers: {
        authorization: `Bearer ${token}`,
        ...(json ? { 'content-type': 'application/json' } : { accept: 'text/event-stream' }),
      },
      agent: this.#agent,
      signal,
    })
    request.on('error', reject)
    // All that comes when the app answers with another protocol.
    request.on('close', () => reject(new Error(failure)))
    request.on('response', (response) => {
      const { statusCode = 500 } = response
      if (statusCode >= 200 && statusCode < 300) resolve(response)
      else request.destroy(new Error(`${failure} (${statusCode})`))
    })
    if (onSent) request.on('finish', onSent)
    if (json) pipeline(json, request, (error) => error && reject(error))
    else request.end()
    return promise
  }
}
