import { existsSync, readFileSync } from 'node:fs'
import { rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { SandboxState } from '../sandbox.ts'
import { readRecord } from './home.ts'
import { SandboxError } from './sandbox-error.ts'

interface ProcessIdentity {
  pid: number
  /** Its start time, which tells it from a later process with the same pid. */
  started: number
}

/** `running.json`, which the supervisor keeps in a sandbox's folder while its guest runs. */
interface RunningNote {
  /** `writing`: no process of the guest is left, but data on its way to the disk. */
  phase: 'starting' | 'running' | 'draining' | 'writing'
  supervisor: ProcessIdentity
  processes: Record<string, ProcessIdentity>
  madeFolders: string[]
  /** The backing file of each loop device. */
  loopDevices: Record<string, string>
}

const NOTE = 'running.json'
const ORDERLY_END_MS = 2000
/** A disk that has written nothing for so long is taken for one that hangs. */
const DISK_SILENCE_MS = 30_000
const SECTORS_WRITTEN = 9

function isAlive({ pid, started }: ProcessIdentity): boolean {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()!.split(' ')
    return fields[0] !== 'Z' && Number(fields[19]) === started
  } catch {
    return false
  }
}

function imageBehind(loopDevice: string): string | null {
  try {
    return readFileSync(`/sys/block/${loopDevice}/loop/backing_file`, 'utf8')
  } catch {
    return null
  }
}

/** The kernel detaches a loop device only when all its data is in the image file. */
function hasDiskInUse({ loopDevices }: RunningNote): boolean {
  return Object.entries(loopDevices).some(([device, image]) => imageBehind(device) === image)
}

/** Moves its deadline on as long as any disk of this computer writes. */
class DiskPatience {
  #written = -1
  #deadline = 0

  deadline(): number {
    const disks = readFileSync('/proc/diskstats', 'utf8').trim().split('\n')
    const written = disks.reduce(
      (sum, disk) => sum + Number(disk.trim().split(/\s+/)[SECTORS_WRITTEN] ?? 0),
      0,
    )
    if (written !== this.#written) this.#deadline = performance.now() + DISK_SILENCE_MS
    this.#written = written
    return this.#deadline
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

  get canBeFound(): boolean {
    return existsSync(join(this.#folder, NOTE))
  }

  async state(): Promise<SandboxState> {
    const note = await this.#note()
    if (!note) return 'stopped'
    if (isAlive(note.supervisor)) return note.phase === 'writing' ? 'draining' : note.phase
    // Its supervisor was killed, and something it had started lives on, or its data is still being written.
    return Object.values(note.processes).some(isAlive) || hasDiskInUse(note) ? 'running' : 'crashed'
  }

  /**
   * Rejects after the time; the guest then goes on ending and can still be killed. The time is for processes that don't
   * end: a disk is waited for as long as it writes.
   */
  async stop(timeoutMs: number): Promise<void> {
    const note = await this.#note()
    if (note) send('SIGTERM', note.supervisor)
    await this.#ended(performance.now() + timeoutMs)
  }

  async kill(timeoutMs: number): Promise<void> {
    const note = await this.#note()
    if (!note) return
    send('SIGUSR1', note.supervisor)
    try {
      await this.#ended(performance.now() + timeoutMs)
    } catch (error) {
      // A guest that hangs must not block the next attempt.
      for (const one of [note.supervisor, ...Object.values(note.processes)]) send('SIGKILL', one)
      throw error
    }
  }

  waitUntilStopped(): Promise<void> {
    return this.#ended(Number.POSITIVE_INFINITY)
  }

  async #ended(deadline: number): Promise<void> {
    let note = await this.#note()
    const disk = new DiskPatience()
    while (note && isAlive(note.supervisor)) {
      await pause(note.phase === 'writing' ? Math.max(deadline, disk.deadline()) : deadline)
      note = await this.#note()
    }
    // The supervisor removes `running.json` when the guest's last process has ended.
    if (note) await this.#endLeftovers(note, deadline)
  }

  async #endLeftovers(note: RunningNote, deadline: number): Promise<void> {
    const { pasta, ...guest } = note.processes
    if (pasta) send('SIGKILL', pasta)
    // Without its supervisor the guest ends by itself, in order; it gets a moment for that.
    const patience = performance.now() + ORDERLY_END_MS
    const left = Object.values(guest)
    while (left.some(isAlive) && performance.now() < patience) await pause(deadline)
    for (const one of left) send('SIGKILL', one)
    while (left.some(isAlive) || hasDiskInUse(note)) await pause(deadline)
    for (const folder of note.madeFolders) await rmdir(folder).catch(() => {})
    await rm(join(this.#folder, NOTE), { force: true })
  }
}

async function pause(deadline: number): Promise<void> {
  if (performance.now() > deadline) throw new SandboxError('The sandbox did not end in time')
  await delay(5)
}
