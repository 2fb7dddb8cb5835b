import { once } from 'node:events'
import http, { type RequestListener } from 'node:http'
import type { Socket } from 'node:net'
import tls from 'node:tls'
import { type Certificate, issueCertificate } from './authority.ts'
import type { NameServer } from './name-server.ts'
import { PUBLIC_ADDRESS } from './places.ts'

export interface StandIn extends Disposable {
  /** Without a slash at its end. */
  readonly url: string
  /** For `upgrade` and other events. It listens nowhere itself. */
  readonly server: http.Server
  /** An outage: open connections break, new ones fail. The name can be served again. */
  close(): void
}

/** Port 443 of the world's public address, shared by name among the stand-ins. */
export class PublicNetwork {
  readonly #names: NameServer
  readonly #sites = new Map<string, { context: tls.SecureContext; accept(socket: Socket): void }>()

  static async open(names: NameServer): Promise<PublicNetwork> {
    const network = new PublicNetwork(names)
    const sites = network.#sites
    const server = tls.createServer({ SNICallback: (name, done) => done(null, sites.get(name)?.context) })
    server.on('secureConnection', (socket) => {
      const site = sites.get(String(socket.servername))
      if (site) site.accept(socket.unref())
      else socket.destroy()
    })
    await once(server.listen(443, PUBLIC_ADDRESS).unref(), 'listening')
    return network
  }

  private constructor(names: NameServer) {
    this.#names = names
  }

  certify(name: string): Certificate {
    this.#names.add(name, PUBLIC_ADDRESS)
    return issueCertificate(name)
  }

  serve(name: string, listener?: RequestListener): StandIn {
    if (this.#sites.has(name)) throw new Error(`${name} is served already`)
    // Idle connections stay open, or one could be closed just as its client uses it again.
    const server = http.createServer({ keepAliveTimeout: 0 }, listener)
    const sockets = new Set<Socket>()
    const site = {
      context: tls.createSecureContext(this.certify(name)),
      accept(socket: Socket) {
        sockets.add(socket.once('close', () => sockets.delete(socket)))
        server.emit('connection', socket)
      },
    }
    this.#sites.set(name, site)
    const close = () => {
      if (this.#sites.get(name) === site) this.#sites.delete(name)
      for (const socket of sockets) socket.destroy()
    }
    return { url: `https://${name}`, server, close, [Symbol.dispose]: close }
  }
}
