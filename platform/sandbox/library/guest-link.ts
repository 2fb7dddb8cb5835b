import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import type { Duplex } from 'node:stream'

/** One request to an agent in the guest, with all frames that belong to it. */
export interface Channel {
  frame(kind: string, payload: Buffer): void
  lost(): void
}

// Each frame: the payload's length, the channel, the kind, the payload.
const HEADER_BYTES = 9
// Enough for a listing of very many files; parsing more would block this process for seconds.
const MAX_FRAME_BYTES = 8 * 1024 * 1024

/** The socket to an agent. What arrives was written inside the guest and may be anything. */
export class AgentSocket {
  readonly #socket: Duplex
  readonly #channels = new Map<number, Channel>()
  #lastChannel = 0
  /** What has come of the next frame: room for its header, then for all of it. */
  #frame = Buffer.alloc(HEADER_BYTES)
  #received = 0
  #open = true

  constructor(socket: Duplex) {
    this.#socket = socket
    socket.on('data', (data: Buffer) => this.#onData(data))
    socket.on('error', () => this.end()).on('close', () => this.end())
  }

  #onData(data: Buffer): void {
    for (let rest = data; rest.length > 0 && this.#open; ) {
      const piece = rest.subarray(0, this.#frame.length - this.#received)
      this.#frame.set(piece, this.#received)
      this.#received += piece.length
      rest = rest.subarray(piece.length)
      if (this.#received === this.#frame.length) this.#filled(this.#frame)
    }
  }

  #filled(frame: Buffer): void {
    const length = HEADER_BYTES + frame.readUInt32BE(0)
    if (length > MAX_FRAME_BYTES) {
      this.end()
    } else if (frame.length < length) {
      this.#frame = Buffer.allocUnsafe(length)
      this.#frame.set(frame)
    } else {
      this.#frame = Buffer.alloc(HEADER_BYTES)
      this.#received = 0
      this.#deliver(frame)
    }
  }

  #deliver(frame: Buffer): void {
    const channel = this.#channels.get(frame.readUInt32BE(4))
    try {
      channel?.frame(String.fromCharCode(frame[8]!), frame.subarray(HEADER_BYTES))
    } catch {
      // The agent never sends such a frame, so the guest's root has taken over its socket.
      this.end()
    }
  }

  end(): void {
    this.#open = false
    const channels = [...this.#channels.values()]
    this.#channels.clear()
    for (const channel of channels) channel.lost()
    this.#socket.destroy()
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

  /** Resolves when the socket has drained, or at once when the guest is gone. */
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

  /** Waits for the agent's `ready` frame; false when the socket closes first. */
  greeting(): Promise<boolean> {
    return new Promise((resolve) => {
      this.#channels.set(0, { frame: () => resolve(true), lost: () => resolve(false) })
    })
  }
}

/** Longer than a start of an app, which needs the processors itself. */
const STANDBY_DELAY_MS = 2000

/** Waits for the next guest's plan. */
let standby: ChildProcess | null = null

/** Starts the next guest's helper ahead: the start of an app would wait for Python. */
export function standBy(path: string): void {
  if (standby) return
  try {
    const helper = startHelper(path)
    standby = helper
    const forget = () => {
      if (standby === helper) standby = null
    }
    helper.once('exit', forget).once('error', forget)
    setInUse(helper, false)
  } catch {
    // Too little memory or too many open files, perhaps only now: the next guest starts its helper itself.
  }
}

// When this process ends otherwise, the helper notices by itself.
process.once('exit', () => standby?.kill('SIGKILL'))

function startHelper(path: string): ChildProcess {
  return spawn(path, ['guest', '3', '4'], {
    stdio: ['pipe', 'pipe', 'inherit', 'pipe', 'pipe'],
    // A session of its own: a signal to the host's process group would tear the guest apart.
    detached: true,
  })
}

function takeHelper(path: string): ChildProcess {
  const helper = standby?.spawnfile === path ? standby : startHelper(path)
  if (helper === standby) standby = null
  setInUse(helper, true)
  setTimeout(() => standBy(path), STANDBY_DELAY_MS).unref()
  return helper
}

/** Whether this process must stay because of the helper. */
function setInUse(helper: ChildProcess, inUse: boolean): void {
  for (const one of [helper, ...helper.stdio] as ({ ref(): void; unref(): void } | null)[]) {
    if (inUse) one?.ref()
    else one?.unref()
  }
}

/** The helper that holds a guest, and the sockets to its agents: one serves root, the other all other users. */
export class GuestLink {
  readonly forRoot: AgentSocket
  readonly forUsers: AgentSocket
  readonly #helper: ChildProcess
  #isRunning = true
  #report = Promise.withResolvers<Record<string, unknown>>()
  #measurement: Promise<Record<string, number>> | null = null

  /** Resolves when the guest takes commands; `plan` tells the helper what to build. */
  static async start(helperPath: string, plan: object, logPath: string): Promise<GuestLink> {
    writeFileSync(logPath, '', { mode: 0o600 })
    const link = new GuestLink(takeHelper(helperPath))
    const exited = new Promise<void>((resolve) => link.#helper.once('close', () => resolve()))
    const greeting = link.forRoot.greeting()
    link.#helper.stdin!.write(`${JSON.stringify({ ...plan, log: logPath })}\n`)
    const report = await link.#report.promise
    if ((await greeting) && report.ready === true) return link
    await exited
    throw new Error(
      String(report.error ?? `The guest ended while it started: ${readFileSync(logPath, 'utf8')}`),
    )
  }

  private constructor(helper: ChildProcess) {
    this.#helper = helper
    this.forRoot = new AgentSocket(helper.stdio[3] as Duplex)
    this.forUsers = new AgentSocket(helper.stdio[4] as Duplex)
    helper.once('exit', () => this.#end()).once('error', () => this.#end())
    helper.stdin!.on('error', () => {})
    let text = ''
    helper.stdout!.setEncoding('utf8').on('data', (piece: string) => {
      text += piece
      for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n')) {
        this.#report.resolve(JSON.parse(text.slice(0, end)))
        text = text.slice(end + 1)
      }
    })
  }

  /** The guest's resource use; empty when it is gone. Simultaneous callers share one measurement. */
  measure(): Promise<Record<string, number>> {
    this.#measurement ??= this.#measure().finally(() => {
      this.#measurement = null
    })
    return this.#measurement
  }

  async #measure(): Promise<Record<string, number>> {
    this.#report = Promise.withResolvers()
    if (this.#isRunning) this.#helper.stdin!.write('measure\n')
    else this.#report.resolve({})
    const report = await this.#report.promise
    return (report.measured ?? {}) as Record<string, number>
  }

  /** Leaves the guest running without us, or lets it end; whoever still waits for it hears that it is gone. */
  detach({ goesOn }: { goesOn: boolean }): void {
    if (this.#isRunning) this.#helper.stdin!.end(goesOn ? 'detach\n' : '')
    this.#helper.unref()
    this.#end()
  }

  #end(): void {
    this.#isRunning = false
    this.#report.resolve({})
    this.forRoot.end()
    this.forUsers.end()
  }
}
