import { spawn } from 'node:child_process'
import { once } from 'node:events'
import http, { type RequestListener } from 'node:http'
import type { Server } from 'node:net'
import { linkNamespace } from './link-namespace.ts'
import type { NameServer } from './name-server.ts'
import { GUEST_SERVICES_ADDRESS } from './places.ts'

const NEAR_ADDRESS = '198.51.100.1'
const HAND_OVER_A_SOCKET = `
  const server = require('node:net').createServer().listen(80, '0.0.0.0', () => process.send('', server))`

/**
 * A guest may reach no address of its own computer, so what it must reach listens in a second network namespace,
 * joined by a veth pair. A child opens the socket there and hands it over; the socket keeps the namespace alive.
 */
export class GuestNetwork {
  readonly #names: NameServer
  readonly #sites = new Map<string, RequestListener>()

  static async open(names: NameServer): Promise<GuestNetwork> {
    const child = spawn('unshare', ['--net', process.execPath, '--eval', HAND_OVER_A_SOCKET], {
      env: { PATH: process.env.PATH },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    const ended = once(child, 'exit')
    const [, socket] = await Promise.race([once(child, 'message'), ended])
    if (child.exitCode !== null) throw new Error('The second network namespace could not be made')
    linkNamespace(child.pid!, { name: 'eth0', near: NEAR_ADDRESS, far: GUEST_SERVICES_ADDRESS })
    child.kill()
    await ended
    return new GuestNetwork(names, socket)
  }

  private constructor(names: NameServer, socket: Server) {
    this.#names = names
    const server = http.createServer((request, response) => {
      const site = this.#sites.get(request.headers.host ?? '')
      if (site) site(request, response)
      else response.writeHead(404).end()
    })
    socket.unref().on('connection', (connection) => server.emit('connection', connection.unref()))
  }

  /** Returns its address, without a slash at the end. */
  serve(name: string, listener: RequestListener): string {
    this.#names.add(name, GUEST_SERVICES_ADDRESS)
    this.#sites.set(name, listener)
    return `http://${name}`
  }
}
