import type { ChildProcess } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { DesktopError } from '../desktop-error.ts'

// The protocol comes without types; whoever asks for a thing knows its shape.
// biome-ignore lint/suspicious/noExplicitAny: see above
export type ProtocolValue = Record<string, any>
type EventListener = (params: ProtocolValue) => void

interface PendingCall {
  method: string
  resolve(result: ProtocolValue): void
  reject(error: Error): void
}

const EXIT_LIMIT_MS = 3000

/** The DevTools protocol over the browser's file descriptors 3 and 4, to which no other process can connect. */
export class BrowserConnection {
  /** Settles when the browser's process has ended. */
  readonly closed: Promise<void>
  #writer: Writable
  #pending = new Map<number, PendingCall>()
  #sessions = new Map<string, ProtocolSession>()
  #lastId = 0
  #open = true
  #markClosed: () => void

  constructor(process: ChildProcess) {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.closed = promise
    this.#markClosed = resolve
    this.#writer = process.stdio[3] as Writable
    const reader = process.stdio[4] as Readable
    // The pipes break before the exit status is known, and callers need it to tell a crash from a closed window.
    const awaitExit = () => setTimeout(() => process.kill('SIGKILL'), EXIT_LIMIT_MS).unref()
    this.#writer.on('error', awaitExit)
    reader.on('error', awaitExit)
    reader.on('close', awaitExit)
    process.on('error', () => this.#close())
    process.on('exit', () => this.#close())
    readMessages(reader, (message) => this.#receive(message))
  }

  get browser(): ProtocolSession {
    return this.session('')
  }

  session(id: string): ProtocolSession {
    let session = this.#sessions.get(id)
    if (!session) {
      session = new ProtocolSession(this, id)
      this.#sessions.set(id, session)
    }
    return session
  }

  send(sessionId: string, method: string, params: ProtocolValue): Promise<ProtocolValue> {
    if (!this.#open) return Promise.reject(new DesktopError('WINDOW_CLOSED', 'The browser has ended'))
    const id = ++this.#lastId
    const message = sessionId ? { id, method, params, sessionId } : { id, method, params }
    this.#writer.write(`${JSON.stringify(message)}\0`)
    return new Promise((resolve, reject) => this.#pending.set(id, { method, resolve, reject }))
  }

  #receive(message: ProtocolValue): void {
    if (message.id === undefined) {
      if (message.method === 'Target.detachedFromTarget') this.#forget(message.params.sessionId)
      this.#sessions.get(message.sessionId ?? '')?.emit(message.method, message.params)
      return
    }
    const call = this.#pending.get(message.id)
    this.#pending.delete(message.id)
    if (message.error) call?.reject(new ProtocolError(call.method, message.error))
    else call?.resolve(message.result)
  }

  #forget(sessionId: string): void {
    this.#sessions.get(sessionId)?.emit('detached', {})
    this.#sessions.delete(sessionId)
  }

  #close(): void {
    if (!this.#open) return
    this.#open = false
    for (const call of this.#pending.values()) {
      call.reject(new DesktopError('WINDOW_CLOSED', `The browser ended during ${call.method}`))
    }
    this.#pending.clear()
    this.#markClosed()
  }
}

class ProtocolError extends Error {
  readonly code: number

  constructor(method: string, error: { code: number; message: string; data?: string }) {
    super(`${method}: ${error.message}${error.data ? ` (${error.data})` : ''}`)
    this.code = error.code
  }
}

/** One page, frame or worker of the browser, or the browser itself. */
export class ProtocolSession {
  readonly id: string
  #connection: BrowserConnection
  #listeners = new Map<string, Set<EventListener>>()

  constructor(connection: BrowserConnection, id: string) {
    this.#connection = connection
    this.id = id
  }

  send(method: string, params: ProtocolValue = {}): Promise<ProtocolValue> {
    return this.#connection.send(this.id, method, params)
  }

  /** For calls whose failure only says that the page or the browser went away meanwhile. */
  tell(method: string, params: ProtocolValue = {}): void {
    this.send(method, params).catch(() => {})
  }

  child(sessionId: string): ProtocolSession {
    return this.#connection.session(sessionId)
  }

  on(method: string, listener: EventListener): () => void {
    const listeners = this.#listeners.get(method) ?? new Set()
    this.#listeners.set(method, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  emit(method: string, params: ProtocolValue): void {
    for (const listener of this.#listeners.get(method) ?? []) listener(params)
  }
}

/** Messages end with a NUL byte. A long one arrives in many pieces, so they are joined only once. */
function readMessages(reader: Readable, receive: (message: ProtocolValue) => void): void {
  let pieces: Buffer[] = []
  reader.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end))
      const text = pieces.length === 1 ? pieces[0]!.toString() : Buffer.concat(pieces).toString()
      pieces = []
      start = end + 1
      receive(JSON.parse(text))
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start))
  })
}
