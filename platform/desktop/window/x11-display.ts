import { readFile } from 'node:fs/promises'
import net, { type Socket } from 'node:net'
import os from 'node:os'
import path from 'node:path'

/** Also counts the time in which this process is too busy to read the answer, as at its start. */
const GREETING_TIMEOUT_MS = 10_000
const OWNER_TIMEOUT_MS = 1000
const OWNER_POLL_MS = 5
const PACKET = 32

const REQUEST = {
  createWindow: 1,
  changeWindowAttributes: 2,
  reparentWindow: 7,
  mapWindow: 8,
  unmapWindow: 10,
  queryTree: 15,
  internAtom: 16,
  getProperty: 20,
  queryExtension: 98,
} as const
const ERROR = 0
const REPLY = 1
const CREATE_NOTIFY = 16
const BACKGROUND_PIXEL = 0x2
const EVENT_MASK = 0x800
const SUBSTRUCTURE_NOTIFY = 0x80000

/**
 * The few things about windows and people that only the X server can tell or do. On Wayland the browser's window is
 * not its window, and nothing here finds it.
 */
export class X11Display {
  #socket: Socket
  #root = 0
  #sequence = 0
  #waiting = new Map<number, (reply: Buffer | undefined) => void>()
  #created: ((window: number, position: number) => void) | undefined
  #veiled: { window: number; position: number } | undefined
  /** The only X resource id that this client uses. */
  #ownId = 0
  #atoms = new Map<string, Promise<number>>()

  /** Undefined when there is no server, or none that lets us in. */
  static async connect(environment: NodeJS.ProcessEnv): Promise<X11Display | undefined> {
    const number = /^(?:unix)?:(\d+)/.exec(environment.DISPLAY ?? '')?.[1]
    if (!number) return undefined
    const socket = net.connect(`/tmp/.X11-unix/X${number}`)
    const display = new X11Display(socket)
    try {
      await display.#greet(await readCookie(environment, number))
      return display
    } catch {
      socket.destroy()
      return undefined
    }
  }

  private constructor(socket: Socket) {
    this.#socket = socket
    socket.unref()
    socket.on('error', () => {})
    socket.on('close', () => this.#end())
  }

  close(): void {
    this.#socket.destroy()
  }

  /** Milliseconds since anyone touched keyboard or pointer. */
  async idleTime(): Promise<number | undefined> {
    const extension = await this.#ask(REQUEST.queryExtension, 0, nameOf('MIT-SCREEN-SAVER'))
    if (!extension?.[8]) return undefined
    const QUERY_INFO = 1
    return (await this.#ask(extension[9]!, QUERY_INFO, words(this.#root)))?.readUInt32LE(16)
  }

  /** The window that a process shows to people. */
  async findWindow(pid: number): Promise<number | undefined> {
    const listed = await this.#property(this.#root, '_NET_CLIENT_LIST')
    const windows = listed.length > 0 ? listed : await this.#children(this.#root)
    for (const window of windows) {
      if (await this.#isShownBy(pid, window)) return window
    }
    return undefined
  }

  /**
   * Keeps the window that a process is about to open out of sight: it is put into one of ours that is never shown.
   * When it comes out, it has this colour until it is painted.
   */
  veilWindowOf(pid: number, color: number): void {
    this.#hearOfWindows(SUBSTRUCTURE_NOTIFY)
    this.#created = async (window, position) => {
      const deadline = performance.now() + OWNER_TIMEOUT_MS
      // A window gets its owner and type a moment after it was made, and well before it is shown.
      while (performance.now() < deadline && this.#created) {
        if (await this.#isShownBy(pid, window)) {
          this.#send(REQUEST.changeWindowAttributes, 0, words(window, BACKGROUND_PIXEL, color))
          this.#send(REQUEST.reparentWindow, 0, words(window, this.#openVeil(), 0))
          this.#veiled = { window, position }
          return
        }
        await new Promise((resolve) => setTimeout(resolve, OWNER_POLL_MS))
      }
    }
  }

  /** Shows the window that `veilWindowOf` has kept out of sight. */
  unveil(): void {
    this.#created = undefined
    this.#hearOfWindows(0)
    const veiled = this.#veiled
    this.#veiled = undefined
    if (veiled) this.#send(REQUEST.reparentWindow, 0, words(veiled.window, this.#root, veiled.position))
  }

  show(window: number): void {
    this.#send(REQUEST.mapWindow, 0, words(window))
  }

  hide(window: number): void {
    this.#send(REQUEST.unmapWindow, 0, words(window))
  }

  #hearOfWindows(events: number): void {
    this.#send(REQUEST.changeWindowAttributes, 0, words(this.#root, EVENT_MASK, events))
  }

  async #children(window: number): Promise<number[]> {
    const reply = await this.#ask(REQUEST.queryTree, 0, words(window))
    return reply ? readWords(reply, reply.readUInt16LE(16)) : []
  }

  async #property(window: number, name: string): Promise<number[]> {
    const ANY_TYPE = 0
    const reply = await this.#ask(
      REQUEST.getProperty,
      0,
      words(window, await this.#atom(name), ANY_TYPE, 0, 1024),
    )
    return reply?.[1] === 32 ? readWords(reply, reply.readUInt32LE(16)) : []
  }

  /** A browser has other windows for its own purposes, which are of no type. */
  async #isShownBy(pid: number, window: number): Promise<boolean> {
    const [owner] = await this.#property(window, '_NET_WM_PID')
    return owner === pid && (await this.#property(window, '_NET_WM_WINDOW_TYPE')).length > 0
  }

  /** Made once; the server refuses a second one of the same number, and the first serves again. */
  #openVeil(): number {
    const veil = this.#ownId
    const [ONE_PIXEL, INPUT_OUTPUT] = [0x10001, 1]
    this.#send(REQUEST.createWindow, 0, words(veil, this.#root, 0, ONE_PIXEL, INPUT_OUTPUT << 16, 0, 0))
    return veil
  }

  #atom(name: string): Promise<number> {
    let atom = this.#atoms.get(name)
    if (!atom) {
      atom = this.#ask(REQUEST.internAtom, 0, nameOf(name)).then((reply) => reply?.readUInt32LE(8) ?? 0)
      this.#atoms.set(name, atom)
    }
    return atom
  }

  #send(opcode: number, detail: number, body: Buffer): void {
    const head = Buffer.alloc(4)
    head[0] = opcode
    head[1] = detail
    head.writeUInt16LE(1 + body.length / 4, 2)
    this.#sequence = (this.#sequence + 1) & 0xffff
    this.#socket.write(Buffer.concat([head, body]))
  }

  #ask(opcode: number, detail: number, body: Buffer): Promise<Buffer | undefined> {
    if (this.#socket.destroyed) return Promise.resolve(undefined)
    this.#send(opcode, detail, body)
    const { promise, resolve } = Promise.withResolvers<Buffer | undefined>()
    this.#waiting.set(this.#sequence, resolve)
    return promise
  }

  async #greet(cookie: Buffer): Promise<void> {
    const scheme = cookie.length > 0 ? 'MIT-MAGIC-COOKIE-1' : ''
    const hello = Buffer.alloc(12)
    hello.write('l', 'latin1')
    hello.writeUInt16LE(11, 2)
    hello.writeUInt16LE(scheme.length, 6)
    hello.writeUInt16LE(cookie.length, 8)
    this.#socket.write(Buffer.concat([hello, padded(Buffer.from(scheme)), padded(cookie)]))
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const timer = setTimeout(() => reject(new Error('The X server does not answer')), GREETING_TIMEOUT_MS)
    let rest = Buffer.alloc(0)
    this.#socket.on('close', () => reject(new Error('The X server closed the connection')))
    this.#socket.on('data', (chunk: Buffer) => {
      rest = Buffer.concat([rest, chunk])
      if (this.#root === 0) {
        if (rest.length < 8 || rest.length < 8 + rest.readUInt16LE(6) * 4) return
        if (rest[0] !== 1) return reject(new Error('The X server refused the connection'))
        this.#ownId = rest.readUInt32LE(12)
        const vendorLength = rest.readUInt16LE(24)
        const formats = rest[29]!
        this.#root = rest.readUInt32LE(40 + Math.ceil(vendorLength / 4) * 4 + formats * 8)
        rest = rest.subarray(8 + rest.readUInt16LE(6) * 4)
        resolve()
      }
      rest = this.#readPackets(rest)
    })
    await promise.finally(() => clearTimeout(timer))
  }

  #readPackets(bytes: Buffer): Buffer<ArrayBuffer> {
    let rest = bytes
    while (rest.length >= PACKET) {
      const type = rest[0]! & 0x7f
      const length = type === REPLY ? PACKET + rest.readUInt32LE(4) * 4 : PACKET
      if (rest.length < length) break
      const packet = rest.subarray(0, length)
      rest = rest.subarray(length)
      if (type === REPLY || type === ERROR) {
        const sequence = packet.readUInt16LE(2)
        this.#waiting.get(sequence)?.(type === REPLY ? packet : undefined)
        this.#waiting.delete(sequence)
      } else if (type === CREATE_NOTIFY) {
        this.#created?.(packet.readUInt32LE(8), packet.readUInt32LE(12))
      }
    }
    return Buffer.from(rest)
  }

  #end(): void {
    for (const answer of this.#waiting.values()) answer(undefined)
    this.#waiting.clear()
  }
}

function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value >>> 0, index * 4)
  return bytes
}

function readWords(reply: Buffer, count: number): number[] {
  return Array.from({ length: count }, (_, index) => reply.readUInt32LE(PACKET + index * 4))
}

function nameOf(name: string): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt16LE(name.length)
  return Buffer.concat([length, padded(Buffer.from(name))])
}

function padded(bytes: Buffer): Buffer {
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])
}

/** The file holds, for each display: family, address, number, scheme and cookie, each text with its length before it. */
async function readCookie(environment: NodeJS.ProcessEnv, number: string): Promise<Buffer> {
  const file = environment.XAUTHORITY || path.join(environment.HOME || os.homedir(), '.Xauthority')
  const bytes = await readFile(file).catch(() => Buffer.alloc(0))
  let at = 0
  const field = () => {
    const start = at + 2
    at = start + bytes.readUInt16BE(at)
    return bytes.subarray(start, at)
  }
  while (at + 2 < bytes.length) {
    at += 2
    field()
    const [display, scheme, cookie] = [field().toString(), field().toString(), field()]
    if ((display === number || display === '') && scheme === 'MIT-MAGIC-COOKIE-1') return cookie
  }
  return Buffer.alloc(0)
}
