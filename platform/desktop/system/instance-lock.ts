import { accessSync, closeSync, constants, existsSync, mkdirSync, openSync, rmSync } from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { DesktopError } from '../desktop-error.ts'

const HELLO_LIMIT = 64 * 1024
const HELLO_TIMEOUT_MS = 3000
/** An application that quits may have a Recovery point or an export to finish. */
const ENDING_LIMIT_MS = 120_000
const RETRY_MS = 50
const SQLITE_BUSY = 5
const [HEARD, ENDING] = ['heard\n', 'ending\n']

/**
 * One process for each data directory. The lock is the system's own lock on a file, which ends with its process
 * however that ends; a later process says hello through the socket beside it.
 */
export class InstanceLock {
  #directory: string
  #heard: (data: unknown) => unknown
  #lock: DatabaseSync | undefined
  #server: net.Server | undefined
  #folder: number | undefined

  /** `heard` answers false when this process is about to end: the later one then waits for its place. */
  constructor(directory: string, heard: (data: unknown) => unknown) {
    this.#directory = directory
    this.#heard = heard
  }

  /**
   * False when another process has the lock; it was told `data`, unless it is too busy to listen. Fails with
   * `STILL_CLOSING` when that one takes too long to end.
   */
  async acquire(data: unknown): Promise<boolean> {
    if (this.#lock) return true
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 })
    // Neither SQLite nor a socket tells what it may not write to, and why.
    accessSync(this.#directory, constants.W_OK)
    if (existsSync(this.#lockPath)) accessSync(this.#lockPath, constants.W_OK)
    const lastMoment = performance.now() + ENDING_LIMIT_MS
    let deadline = performance.now() + HELLO_TIMEOUT_MS
    let isEnding = false
    for (;;) {
      if (this.#takeLock()) {
        await this.#listen()
        return true
      }
      // Nobody listens yet in a process that just started, and no more in one that ends: look at the lock again.
      const left = deadline - performance.now()
      const answer = left > 0 ? await hello(this.#socketPath(), data, left) : null
      if (answer === HEARD || answer === null) {
        await this.release()
        if (answer === HEARD || !isEnding) return false
        const message = 'The Quorlin that was open before is still closing. Open it again in a few minutes.'
        throw new DesktopError('STILL_CLOSING', message)
      }
      if (answer === ENDING) {
        isEnding = true
        deadline = lastMoment
      }
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }

  get #lockPath(): string {
    return path.join(this.#directory, 'instance.lock')
  }

  async release(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    if (server) await new Promise((resolve) => server.close(resolve))
    if (this.#folder !== undefined) closeSync(this.#folder)
    this.#folder = undefined
    this.#lock?.close()
    this.#lock = undefined
  }

  async #listen(): Promise<void> {
    const server = net.createServer((socket) => {
      let text = ''
      socket.setTimeout(HELLO_TIMEOUT_MS, () => socket.destroy())
      socket.on('error', () => {})
      socket.setEncoding('utf8').on('data', (chunk: string) => {
        text += chunk
        if (text.length > HELLO_LIMIT) socket.destroy()
        if (!text.endsWith('\n')) return
        let stays = true
        try {
          stays = this.#heard(JSON.parse(text)) !== false
        } catch {
          // Not one of ours.
        }
        socket.end(stays ? HEARD : ENDING)
      })
    })
    const file = this.#socketPath()
    rmSync(file, { force: true })
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    server.once('error', reject).listen(file, resolve)
    await promise
    server.unref()
    this.#server = server
  }

  #takeLock(): boolean {
    const lock = new DatabaseSync(this.#lockPath)
    try {
      lock.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
    } catch (error) {
      lock.close()
      if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false
      throw error
    }
    this.#lock = lock
    return true
  }

  /** A socket's path may have about a hundred characters, a data directory many more: go through the open folder. */
  #socketPath(): string {
    const name = 'instance.socket'
    if (process.platform !== 'linux') return path.join(this.#directory, name)
    this.#folder ??= openSync(this.#directory, 'r')
    return `/proc/self/fd/${this.#folder}/${name}`
  }
}

/** The other process's answer; empty when nobody gives one. */
function hello(file: string, data: unknown, timeoutMs: number): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const socket = net.connect(file, () => socket.write(`${JSON.stringify(data ?? null)}\n`))
  socket.setTimeout(timeoutMs, () => socket.destroy())
  socket.on('error', () => {})
  socket.on('data', (answer) => resolve(answer.toString()))
  socket.on('close', () => resolve(''))
  return promise
}
