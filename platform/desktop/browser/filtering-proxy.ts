import { randomBytes, timingSafeEqual } from 'node:crypto'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import net, { type AddressInfo, type Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { HeldAddresses, type ResolveName } from './held-addresses.ts'
import { PAGE_RULES, type PageHost } from './page-host.ts'

type RequestGuard = (url: string) => boolean | Promise<boolean>

const HOP_HEADERS = [
  'proxy-authorization',
  'proxy-connection',
  'connection',
  'keep-alive',
  'te',
  'trailer',
  'upgrade',
]
const CONNECT_TIMEOUT_MS = 30_000
const JUST_CHANGED_MS = 2000
const TLS_HANDSHAKE = 0x16
const TLS_ACCESS_DENIED = Buffer.from([0x15, 3, 3, 0, 2, 2, 49])
const FORBIDDEN = 'HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n'

/**
 * The one way of a browser profile to any network. It asks the guard about each request and connects to an
 * address that was judged, so that a name cannot lead elsewhere between the two.
 */
export class FilteringProxy {
  readonly credentials = { username: 'quorlin', password: randomBytes(24).toString('base64url') }
  #server: http.Server
  #sockets = new Set<Socket>()
  #guard: RequestGuard = () => false
  #addresses: HeldAddresses
  #pageHost: PageHost
  #authorization: Buffer

  constructor(pageHost: PageHost, resolve?: ResolveName) {
    this.#addresses = new HeldAddresses(resolve)
    this.#pageHost = pageHost
    const { username, password } = this.credentials
    this.#authorization = Buffer.from(`Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`)
    this.#server = http.createServer((request, response) => this.#forward(request, response))
    this.#server.requestTimeout = 0
    this.#server.on('connect', (request, socket, head) => this.#tunnel(request, socket as Socket, head))
    this.#server.on('connection', (socket) => this.#own(socket))
    this.#server.on('clientError', (_error, socket) => socket.destroy())
  }

  async listen(): Promise<string> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    this.#server.once('error', reject).listen(0, '127.0.0.1', resolve)
    await promise
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  close(): void {
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
  }

  setGuard(guard: RequestGuard): void {
    this.#guard = guard
  }

  resolveHost(name: string): Promise<string[]> {
    return this.#addresses.of(name)
  }

  #own(socket: Socket): void {
    this.#sockets.add(socket)
    socket.on('error', () => socket.destroy())
    socket.on('close', () => this.#sockets.delete(socket))
  }

  #isAuthorized(request: IncomingMessage): boolean {
    const given = Buffer.from(request.headers['proxy-authorization'] ?? '')
    return given.length === this.#authorization.length && timingSafeEqual(given, this.#authorization)
  }

  async #forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = URL.parse(request.url ?? '')
    if (url?.protocol !== 'http:') return refuse(response)
    if (this.#pageHost.isOpenToAll(url)) return this.#pageHost.answer(url, request, response)
    if (!this.#isAuthorized(request)) {
      // Only a page is asked for the password, because its load is answered by us and never by a login box.
      if (!isDocument(request)) return refuse(response)
      response.writeHead(407, { 'Proxy-Authenticate': 'Basic realm="quorlin"' }).end()
      return
    }
    if (this.#pageHost.owns(url)) return this.#pageHost.answer(url, request, response)

    const connection = await this.#connect(url)
    if (connection === 'refused') return refuse(response)
    if (!connection) {
      // As if the server itself had not answered.
      response.destroy()
      return
    }
    if (response.destroyed) {
      connection.destroy()
      return
    }
    const outgoing = http.request({
      createConnection: () => connection,
      method: request.method,
      path: url.pathname + url.search,
      headers: endToEndHeaders(request),
      setHost: false,
    })
    outgoing.on('response', (answer) => {
      const headers = withoutHopHeaders(alwaysAsked(answer))
      if (request.headers['sec-fetch-dest'] === 'document') headers.push(...PAGE_RULES)
      try {
        response.writeHead(answer.statusCode!, answer.statusMessage, headers)
      } catch {
        // Node reads answers that it refuses to write, such as a status of 099.
        response.destroy()
        return
      }
      pipeline(answer, response, () => connection.destroy())
    })
    outgoing.on('error', () => response.destroy())
    response.on('close', () => outgoing.destroy())
    request.pipe(outgoing)
  }

  /** What travels inside shows in its first byte: an encrypted connection, or a plain web socket. */
  async #tunnel(request: IncomingMessage, client: Socket, head: Buffer): Promise<void> {
    if (!this.#isAuthorized(request)) {
      client.end(FORBIDDEN)
      return
    }
    client.write('HTTP/1.1 200 Connection established\r\n\r\n')
    const first = head.length > 0 ? head : await firstChunk(client)
    const isEncrypted = first?.[0] === TLS_HANDSHAKE
    const url = URL.parse(`${isEncrypted ? 'https' : 'ws'}://${request.url}/`)
    const connection = first && url ? await this.#connect(url) : undefined
    if (connection === 'refused') {
      // A plain end would make the browser try again.
      client.end(isEncrypted ? TLS_ACCESS_DENIED : FORBIDDEN)
      return
    }
    if (!first || !connection) {
      client.destroy()
      return
    }
    if (client.destroyed) {
      connection.destroy()
      return
    }
    connection.write(first)
    pipeline(client, connection, () => connection.destroy())
    pipeline(connection, client, () => client.destroy())
  }

  /** Judges the URL and opens a connection to an address that was judged; undefined when none answers. */
  #connect(url: URL): Promise<Socket | 'refused' | undefined> {
    return this.#addresses.during(url.hostname, async () => {
      if (!(await this.#judge(url.href))) return 'refused'
      for (const address of await this.#addresses.of(url.hostname)) {
        const socket = await openSocket(address, portOf(url)).catch(() => undefined)
        if (socket) {
          this.#own(socket)
          return socket
        }
      }
      return undefined
    })
  }

  async #judge(url: string): Promise<boolean> {
    try {
      return await this.#guard(url)
    } catch (error) {
      console.error(error)
      return false
    }
  }
}

function portOf(url: URL): number {
  return Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
}

function openSocket(host: string, port: number): Promise<Socket> {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>()
  const socket = net.connect({ host, port, noDelay: true })
  socket.setTimeout(CONNECT_TIMEOUT_MS, () => socket.destroy(new Error('timed out')))
  socket.once('error', reject)
  socket.once('connect', () => {
    socket.setTimeout(0)
    socket.off('error', reject)
    resolve(socket)
  })
  return promise
}

function firstChunk(socket: Socket): Promise<Buffer | undefined> {
  const { promise, resolve } = Promise.withResolvers<Buffer | undefined>()
  socket.once('data', (chunk: Buffer) => {
    socket.pause()
    resolve(chunk)
  })
  socket.once('close', () => resolve(undefined))
  return promise
}

function isDocument(request: IncomingMessage): boolean {
  return ['document', 'iframe', 'frame'].includes(String(request.headers['sec-fetch-dest']))
}

function endToEndHeaders(request: IncomingMessage): string[] {
  return [...withoutHopHeaders(request.rawHeaders), 'Connection', 'close']
}

const withoutHopHeaders = (raw: string[]) => withoutHeaders(raw, HOP_HEADERS)

function withoutHeaders(raw: string[], names: readonly string[]): string[] {
  const kept: string[] = []
  for (let index = 0; index < raw.length; index += 2) {
    if (!names.includes(raw[index]!.toLowerCase())) kept.push(raw[index]!, raw[index + 1]!)
  }
  return kept
}

/**
 * Apps change at any moment, whatever their servers say of that, and they alone are served in the clear. So the browser asks
 * before it shows a file again. One that has just changed it doesn't keep at all: by their times, which have whole seconds, the
 * next change could look like the same file.
 */
function alwaysAsked({ headers, rawHeaders }: IncomingMessage): string[] {
  if (/immutable|no-store/i.test(headers['cache-control'] ?? '')) return rawHeaders
  const isJustChanged =
    !headers.etag && Date.parse(headers['last-modified'] ?? '') > Date.now() - JUST_CHANGED_MS
  const keeping = isJustChanged ? 'no-store' : 'no-cache'
  return [...withoutHeaders(rawHeaders, ['cache-control', 'expires', 'pragma']), 'Cache-Control', keeping]
}

/** To the page that asked, this is a request that never arrived. */
function refuse(response: ServerResponse): void {
  response.writeHead(403, { 'Content-Length': 0, 'Cross-Origin-Resource-Policy': 'same-origin' }).end()
}
