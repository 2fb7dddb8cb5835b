import type { IncomingMessage, ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { LoopbackServer } from '../../support/loopback-server.ts'
import { anthropicProtocol } from './anthropic-protocol.ts'
import type { ModelProtocol, ReplyPart, StreamEvent, Transcript } from './model-protocol.ts'
import { openaiProtocol } from './openai-protocol.ts'

export interface ModelRequest extends Transcript {
  provider: ModelProtocol['provider']
  apiKey: string
  body: unknown
  /** `performance.now()` when its headers arrived. */
  receivedAt: number
}

export interface Refusal {
  status: number
  message: string
  headers?: Record<string, string>
  /** Further members of the answer's `error`. */
  details?: object
}

/** What the model does with one request. `silence` never answers; `hang-up` cuts the connection. */
export type Reply = ReplyPart | ReplyPart[] | Refusal | 'silence' | 'hang-up'

/** A reply, or a function that looks at the request first and may take its time. */
export type Step = Reply | ((request: ModelRequest) => Reply | Promise<Reply>)

const PROTOCOLS: Record<string, ModelProtocol> = {
  '/v1/responses': openaiProtocol,
  '/v1/messages': anthropicProtocol,
}

// Both engines give up on a 400 at once, so a script that is too short fails its test quickly.
const END_OF_SCRIPT: Reply = { status: 400, message: 'The script has no more replies' }

// Codex quotes the address in its errors, where such a port would read as a status.
const MISLEADING_PORT = /40[13]|429|5[02]\d/

async function* serverSentEvents(events: AsyncIterable<StreamEvent>) {
  for await (const event of events) yield `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`
}

/** A model on loopback that speaks both providers' streaming protocols. Each request takes the next step. */
export class ScriptedModel {
  /** The requests since the last `script`. */
  requests: ModelRequest[] = []
  #steps: Step[] = []
  #otherwise: Step = END_OF_SCRIPT
  readonly #server = new LoopbackServer((request, response) => {
    this.#serve(request, response).catch((error) => {
      // An engine that is stopped drops its request; anything else is a fault of the script.
      if (!response.destroyed) console.error(error)
      response.destroy()
    })
  })

  static async start(): Promise<ScriptedModel> {
    const model = new ScriptedModel()
    // Codex tries a WebSocket first, and falls back without a pause only on this status.
    model.#server.on('upgrade', (_, socket) => {
      socket.on('error', () => socket.destroy())
      socket.end('HTTP/1.1 426 Upgrade Required\r\nContent-Length: 0\r\n\r\n')
    })
    for (;;) {
      await model.#server.start()
      if (!MISLEADING_PORT.test(String(model.port))) return model
      await model.close()
    }
  }

  get port(): number {
    return this.#server.port
  }

  /** The value for `QUORLIN_MODEL_URL`. */
  get url(): string {
    return `http://127.0.0.1:${this.port}`
  }

  script(...steps: Step[]): void {
    this.requests = []
    this.#steps = steps
    this.#otherwise = END_OF_SCRIPT
  }

  /** Answers every request alike. Failures need this, since the engines try again. */
  always(step: Step): void {
    this.script()
    this.#otherwise = step
  }

  async close(): Promise<void> {
    await this.#server.stop()
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close()
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const receivedAt = performance.now()
    const protocol = PROTOCOLS[new URL(request.url ?? '/', 'http://model').pathname]
    if (!protocol || request.method !== 'POST') return void response.writeHead(404).end()
    const body = await json(request)
    const { authorization = '', 'x-api-key': key = authorization.replace('Bearer ', '') } = request.headers
    const seen = {
      ...protocol.read(body),
      provider: protocol.provider,
      apiKey: String(key),
      body,
      receivedAt,
    }
    const reply = protocol.sideReply(body) ?? (await this.#next(seen))

    if (reply === 'silence') return
    if (reply === 'hang-up') return void response.destroy()
    if ('status' in reply) {
      const { status, message, headers, details } = reply
      response.writeHead(status, { 'content-type': 'application/json', ...headers })
      return void response.end(JSON.stringify(protocol.failure(message, details)))
    }
    const parts = [reply].flat()
    const afterSearch = parts.findIndex((part) => 'search' in part) + 1
    if (protocol.searchEndsReply && afterSearch > 0) this.#steps.unshift(parts.splice(afterSearch))
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    await pipeline(serverSentEvents(protocol.events(parts, seen.model)), response)
  }

  async #next(request: ModelRequest): Promise<Reply> {
    this.requests.push(request)
    const step = this.#steps.shift() ?? this.#otherwise
    return typeof step === 'function' ? step(request) : step
  }
}
