import { existsSync, readFileSync } from 'node:fs'
import { rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { SandboxState } from '../sandbox.ts'
import { readRecord } from './home.ts'
import { SandboxError } from './sandbox-error.ts'

interface ProcessIdentity {
  pid: number
  /** Tells it from a later process of the same number. */
  started: number
}

/** What the helper notes beside a sandbox while its guest runs. */
interface RunningNote {
  phase: 'starting' | 'running' | 'draining'
  supervisor: ProcessIdentity
  processes: Record<string, ProcessIdentity>
  madeFolders: string[]
  loopDevices: string[]
}

const NOTE = 'running.json'
const ORDERLY_END_MS = 2000

function isAlive({ pid, started }: ProcessIdentity): boolean {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()!.split(' ')
    return fields[0] !== 'Z' && Number(fields[19]) === started
  } catch {
    return false
  }
}

function send(signal: NodeJS.Signals, target: ProcessIdentity): void {
  try {
    if (isAlive(target)) process.kill(target.pid, signal)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
}

/** The guest of the sandbox in this folder, whichever process started it. */
export class RunningGuest {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  #note(): Promise<RunningNote | null> {
    return readRecord<RunningNote>(join(this.#folder, NOTE))
  }

  async state(): Promise<SandboxState> {
    const note = await this.#note()
    if (!note) return 'stopped'
    if (isAlive(note.supervisor)) return note.phase
    // Its supervisor was killed, and something it had started lives on.
    return Object.values(note.processes).some(isAlive) ? 'running' : 'crashed'
  }

  /** Rejects after the time; the guest then goes on ending and can still be killed. */
  async stop(timeoutMs: number): Promise<void> {
    const note = await this.#note()
    if (!note) return
    if (!isAlive(note.supervisor)) return this.#endLeftovers(note)
    send('SIGTERM', note.supervisor)
    await this.#gone(timeoutMs, 'stop')
  }

  async kill(timeoutMs: number): Promise<void> {
    const note = await this.#note()
    if (!note) return
    send('SIGUSR1', note.supervisor)
    try {
      await this.#gone(timeoutMs / 2, 'kill')
    } catch {
      send('SIGKILL', note.supervisor)
      await this.#endLeftovers(note)
    }
  }

  async waitUntilStopped(): Promise<void> {
    await this.#gone(Number.POSITIVE_INFINITY, 'wait')
  }

  async #gone(timeoutMs: number, what: string): Promise<void> {
    const deadline = performance.now() + timeoutMs
    for (let pause = 2; ; pause = Math.min(pause * 2, 50)) {
      const note = await this.#note()
      if (!note) return
      if (!isAlive(note.supervisor)) return this.#endLeftovers(note)
      if (performance.now() > deadline)
        throw new SandboxError(`Sandbox ${what} timed out after ${timeoutMs}ms`)
      await delay(pause)
    }
  }

  async #endLeftovers(note: RunningNote): Promise<void> {
    const left = Object.values(note.processes)
    // Without its supervisor the guest ends by itself, in order.
    const patience = performance.now() + ORDERLY_END_MS
    if (note.processes.pasta) send('SIGKILL', note.processes.pasta)
    while (left.some(isAlive) && performance.now() < patience) await delay(5)
    for (const one of left) send('SIGKILL', one)
    // The kernel lets go of a disk's image when its last data is written.
    const busy = () => note.loopDevices.some((device) => existsSync(`/sys/block/${device}/loop`))
    while (left.some(isAlive) || busy()) await delay(5)
    for (const folder of note.madeFolders) await rmdir(folder).catch(() => {})
    await rm(join(this.#folder, NOTE), { force: true })
  }
}
