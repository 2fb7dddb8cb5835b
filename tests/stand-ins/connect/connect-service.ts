import type { IncomingMessage, ServerResponse } from 'node:http'
import { errorMessage } from '../../../host/core/coded-error.ts'
import { readBoundedBody } from '../../../host/core/net/bounded-body.ts'
import { signingKeyFingerprint } from '../../../host/membership/connect/connect-enrollment.ts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { LoopbackServer } from '../../support/loopback-server.ts'
import { Refusal, type Routes, verified } from './connect-call.ts'
import { ConnectStore } from './connect-store.ts'
import { controlRoutes } from './control-routes.ts'
import { deliveryRoutes } from './delivery-routes.ts'
import { authenticate, openRoutes } from './device-routes.ts'
import { joinRoutes } from './join-routes.ts'

const ROUTES: Routes = { ...openRoutes, ...joinRoutes, ...controlRoutes, ...deliveryRoutes }
const REMEMBERED_REQUESTS = 100_000
const LONGEST_DEVICE_ID = 256

export interface ConnectServiceOptions {
  port?: number
  /** Without a file the data lasts as long as the service. */
  file?: string
  now?: () => number
}

export type Fault =
  /** Never answers. */
  | 'hang'
  /** Drops the connection without doing anything. */
  | 'cut'
  /** Does what was asked, then drops the connection. */
  | 'lose-answer'
  /** Refuses, with a proper error body when there is a code, or with `text` as the body. */
  | { status: number; code?: string; text?: string; headers?: Record<string, string> }
  /** Does what was asked and sends what this makes of the answer. */
  // biome-ignore lint/suspicious/noExplicitAny: a test reaches into an answer that it knows
  | { lie: (answer: any) => unknown }

interface FaultRule {
  operation: string
  fault: Fault
  deviceId?: string
  times: number
}

/** Introduces devices, keeps their membership and holds their mail. It never sees a workspace key or a record. */
export class ConnectService {
  readonly store: ConnectStore
  readonly fingerprint: string
  /** What was asked, oldest first. `deviceId` is empty where none was named. */
  readonly requests: { operation: string; deviceId: string }[] = []
  readonly #clock: () => number
  readonly #faults = new Set<FaultRule>()
  readonly #server = new LoopbackServer((request, response) => this.listener(request, response))
  #offsetMs = 0

  private constructor({ file, now = Date.now }: ConnectServiceOptions) {
    this.store = new ConnectStore(file)
    this.fingerprint = signingKeyFingerprint(this.store.publicKeyPem)
    this.#clock = now
  }

  static async start(options: ConnectServiceOptions = {}): Promise<ConnectService> {
    const service = new ConnectService(options)
    await service.#server.start(options.port)
    return service
  }

  get url(): string {
    return this.#server.url
  }

  readonly now = (): number => this.#clock() + this.#offsetMs

  /** Also for a server of someone else's, such as one with a public name and HTTPS. */
  readonly listener = (request: IncomingMessage, response: ServerResponse): void => {
    this.#handle(request, response).catch((error) => {
      const { status, code } = error instanceof Refusal ? error : { status: 500, code: 'INTERNAL' }
      if (status === 500 && !response.destroyed) console.error(error)
      refuse(response, status, code, errorMessage(error))
    })
  }

  advance(ms: number): void {
    this.#offsetMs += ms
  }

  /** From now on an operation ("POST /v1/mailbox", or "*" for all) meets this fault, until it is ended or used up. */
  misbehave(
    operation: string,
    fault: Fault,
    { deviceId, times = Number.POSITIVE_INFINITY }: { deviceId?: string; times?: number } = {},
  ) {
    const rule = { operation, fault, deviceId, times }
    this.#faults.add(rule)
    const end = () => void this.#faults.delete(rule)
    return { end, [Symbol.dispose]: end }
  }

  count(operation: string, deviceId?: string): number {
    return this.requests.filter((request) => fits({ operation, deviceId }, request)).length
  }

  forgetTokens(): void {
    this.store.run('UPDATE devices SET tokenHash = NULL')
  }

  async close(): Promise<void> {
    await this.#server.stop()
    this.store.close()
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close()
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    response.setHeader('date', new Date(this.now()).toUTCString())
    const url = new URL(request.url ?? '/', 'http://connect')
    const asked = {
      operation: `${request.method} ${url.pathname}`,
      deviceId: String(request.headers['x-quorlin-device'] ?? ''),
    }
    // Before the request is remembered: its names can have thousands of letters, and anyone may send it.
    const route = ROUTES[asked.operation]
    if (!route || asked.deviceId.length > LONGEST_DEVICE_ID)
      throw new Refusal(404, 'NOT_FOUND', 'There is no such call or device.')
    const input = request.method === 'GET' ? Object.fromEntries(url.searchParams) : await readJson(request)
    if (this.requests.push(asked) > REMEMBERED_REQUESTS) this.requests.shift()

    const fault = this.#takeFault(asked)
    if (fault === 'hang') return
    if (fault === 'cut') return response.destroy()
    if (typeof fault === 'object' && 'status' in fault) {
      response.setHeaders(new Headers(fault.headers))
      if (fault.code)
        return refuse(response, fault.status, fault.code, fault.text ?? 'Connect was told to refuse this.')
      return response.writeHead(fault.status).end(fault.text)
    }

    const { store } = this
    const deviceId =
      asked.operation in openRoutes ? '' : authenticate(store, asked.deviceId, request.headers.authorization)
    const answer = store.transaction(() => route({ store, now: this.now(), input, deviceId }))
    if (fault === 'lose-answer') return response.destroy()
    return send(response, 200, fault ? await fault.lie(answer) : answer)
  }

  #takeFault(asked: { operation: string; deviceId: string }): Fault | undefined {
    const rule = this.#faults.values().find((candidate) => fits(candidate, asked))
    if (rule && --rule.times === 0) this.#faults.delete(rule)
    return rule?.fault
  }
}

function fits(
  filter: { operation: string; deviceId?: string },
  asked: { operation: string; deviceId: string },
): boolean {
  return (
    (filter.operation === '*' || filter.operation === asked.operation) &&
    (filter.deviceId ?? asked.deviceId) === asked.deviceId
  )
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const oversized = () => new Refusal(413, 'REQUEST_TOO_LARGE', 'The request is too large.')
  const body = await readBoundedBody(request, SYNC_WIRE_LIMITS.httpRequestBytes, oversized)
  return verified('INVALID_REQUEST', () => JSON.parse(body.toString()))
}

function send(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}

function refuse(response: ServerResponse, status: number, code: string, message: string): void {
  send(response, status, { error: { code, message, retryable: status === 429 || status >= 500 } })
}
