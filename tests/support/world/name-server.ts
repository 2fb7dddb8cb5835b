import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { appendFileSync } from 'node:fs'
import { PUBLIC_ADDRESS } from './places.ts'

const HEADER_BYTES = 12
const TYPE_A = 1
const ANSWER_FLAGS = 0x8580
const NO_SUCH_NAME = 3

/** The world's names: in its hosts file, and over DNS for guests and libraries that don't read that. */
export class NameServer {
  readonly #addresses = new Map<string, string>()

  static async open(): Promise<NameServer> {
    const server = new NameServer()
    const socket = createSocket('udp4').bind(53, PUBLIC_ADDRESS)
    socket.on('message', (query, { port, address }) => socket.send(server.#answer(query), port, address))
    await once(socket, 'listening')
    socket.unref()
    return server
  }

  add(name: string, address: string): void {
    if (this.#addresses.get(name) === address) return
    if (this.#addresses.has(name)) throw new Error(`${name} has another address already`)
    this.#addresses.set(name, address)
    appendFileSync('/etc/hosts', `${address} ${name}\n`)
  }

  #answer(query: Buffer): Buffer {
    const labels: string[] = []
    let at = HEADER_BYTES
    for (; query[at]; at += 1 + query[at]!) labels.push(query.toString('latin1', at + 1, at + 1 + query[at]!))
    const address = this.#addresses.get(labels.join('.').toLowerCase())
    const answered = address !== undefined && query.readUInt16BE(at + 1) === TYPE_A

    const header = Buffer.alloc(HEADER_BYTES)
    query.copy(header, 0, 0, 2)
    header.writeUInt16BE(ANSWER_FLAGS | (address ? 0 : NO_SUCH_NAME), 2)
    header.writeUInt16BE(1, 4)
    header.writeUInt16BE(answered ? 1 : 0, 6)
    // A pointer to the question's name, type A, class IN, no time to live, four bytes of address.
    const record = answered ? [0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 0, 0, 4, ...address.split('.').map(Number)] : []
    return Buffer.concat([header, query.subarray(HEADER_BYTES, at + 5), Buffer.from(record)])
  }
}
