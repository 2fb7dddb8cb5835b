import { once } from 'node:events'
import { type RequestListener, Server, type ServerOptions } from 'node:http'
import type { AddressInfo } from 'node:net'

/** An HTTP server on 127.0.0.1, for stand-ins that need no public name. */
export class LoopbackServer extends Server {
  /** Idle connections stay open: after a stall, the server would close one just as its client uses it again. */
  override keepAliveTimeout = 0

  /** Listens on a free port, unless it is given one. */
  async start(port = 0): Promise<this> {
    await once(this.listen(port, '127.0.0.1'), 'listening')
    return this
  }

  get port(): number {
    return (this.address() as AddressInfo).port
  }

  get url(): string {
    return `http://127.0.0.1:${this.port}`
  }

  /** Also drops the open connections: one unanswered request would keep the test's process alive. */
  stop(): Promise<void> {
    return new Promise((resolve) => this.close(() => resolve()).closeAllConnections())
  }

  override [Symbol.asyncDispose](): Promise<void> {
    return this.stop()
  }
}

export function serveOnLoopback(listener: RequestListener, options: ServerOptions = {}) {
  return new LoopbackServer(options, listener).start()
}
