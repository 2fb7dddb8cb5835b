import { type ChildProcess, spawn } from 'node:child_process'
import { closeSync, openSync } from 'node:fs'
import type { Duplex } from 'node:stream'

/** One conversation with the agent in the guest. */
export interface Channel {
  frame(kind: string, payload: Buffer): void
  lost(): void
}

// Each frame: the payload's length, the channel, the kind, the payload.
const HEADER_BYTES = 9
const MAX_FRAME_BYTES = 64 * 1024 * 1024

/** The helper that holds a guest, and the socket to the agent inside it. */
export class GuestLink {
  readonly #helper: ChildProcess
  readonly #socket: Duplex
  readonly #channels = new Map<number, Channel>()
  #lastChannel = 0
  #received: Buffer[] = []
  #receivedBytes = 0
  #open = true
  #reports = Promise.withResolvers<Record<string, unknown>>()

  /** Resolves when the guest takes commands; `plan` tells the helper what to build. */
  static async start(helperPath: string, plan: object, logPath: string): Promise<GuestLink> {
    const log = openSync(logPath, 'w', 0o600)
    // A session of its own: a signal to the host's process group would tear the guest apart.
    const helper = spawn(helperPath, ['guest', '3'], { stdio: ['pipe', 'pipe', log, 'pipe'], detached: true })
    closeSync(log)
    const link = new GuestLink(helper)
    const agentIsThere = new Promise<void>((resolve) => {
      link.#channels.set(0, { frame: () => resolve(), lost: resolve })
    })
    const exited = new Promise<void>((resolve) => helper.once('close', () => resolve()))
    helper.stdin!.write(`${JSON.stringify(plan)}\n`)
    const report = await link.#reports.promise
    await agentIsThere
    if (report.ready === true && link.#open) return link
    await exited
    throw new Error(String(report.error ?? `The guest ended while it started; ${logPath} may tell why`))
  }

  private constructor(helper: ChildProcess) {
    this.#helper = helper
    this.#socket = helper.stdio[3] as Duplex
    const end = () => {
      this.#reports.resolve({})
      this.#end()
    }
    helper.once('exit', end).once('error', end)
    helper.stdin!.on('error', () => {})
    let text = ''
    helper.stdout!.setEncoding('utf8').on('data', (piece: string) => {
      text += piece
      for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n')) {
        this.#reports.resolve(JSON.parse(text.slice(0, end)))
        text = text.slice(end + 1)
      }
    })
    this.#socket.on('data', (data: Buffer) => this.#onData(data))
    this.#socket.on('error', () => this.#end()).on('close', () => this.#end())
  }

  #end(): void {
    this.#open = false
    const channels = [...this.#channels.values()]
    this.#channels.clear()
    for (const channel of channels) channel.lost()
    this.#socket.destroy()
  }

  // What arrives was written inside the guest: it is measured before it is kept.
  #onData(data: Buffer): void {
    this.#received.push(data)
    this.#receivedBytes += data.length
    while (this.#receivedBytes >= HEADER_BYTES) {
      if (this.#received[0]!.length < HEADER_BYTES) this.#received = [Buffer.concat(this.#received)]
      const end = HEADER_BYTES + this.#received[0]!.readUInt32BE(0)
      if (end > MAX_FRAME_BYTES) {
        this.#end()
        return
      }
      if (this.#receivedBytes < end) return
      const all = this.#received.length === 1 ? this.#received[0]! : Buffer.concat(this.#received)
      this.#received = all.length > end ? [all.subarray(end)] : []
      this.#receivedBytes = all.length - end
      const channel = this.#channels.get(all.readUInt32BE(4))
      try {
        channel?.frame(String.fromCharCode(all[8]!), all.subarray(HEADER_BYTES, end))
      } catch {
        // No agent of ours wrote this: the guest's root took its place.
        this.#end()
        return
      }
    }
  }

  open(channel: Channel): number {
    this.#lastChannel += 1
    if (this.#open) this.#channels.set(this.#lastChannel, channel)
    else queueMicrotask(() => channel.lost())
    return this.#lastChannel
  }

  close(channel: number): void {
    this.#channels.delete(channel)
  }

  /** Resolves when the guest's side has room again; a guest that is gone takes everything. */
  send(channel: number, kind: string, payload: Uint8Array): Promise<void> {
    const header = Buffer.alloc(HEADER_BYTES)
    header.writeUInt32BE(payload.length, 0)
    header.writeUInt32BE(channel, 4)
    header.write(kind, 8, 'latin1')
    return new Promise((resolve) => {
      if (this.#open) this.#socket.write(Buffer.concat([header, payload]), () => resolve())
      else resolve()
    })
  }

  /** What the helper counts of the guest's processes; nothing when it is gone. */
  async measure(): Promise<Record<string, number>> {
    this.#reports = Promise.withResolvers()
    if (this.#open) this.#helper.stdin!.write('measure\n')
    else this.#reports.resolve({})
    const report = await this.#reports.promise
    return (report.measured ?? {}) as Record<string, number>
  }

  /** Leaves the guest running without us. */
  detach(): void {
    if (!this.#open) return
    this.#helper.stdin!.end('detach\n')
    this.#helper.unref()
    this.#end()
  }
}
