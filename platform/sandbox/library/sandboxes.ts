/*
 * Creates, restores, lists and removes sandboxes, each of which is a folder with a record and a
 * layer. A new guest starts in `start`, after `replace` has ended the former holder of the name
 * and moved its folder away. `StartedSandbox` talks to its guest over the link from the binding,
 * while `StoredRecord` knows a guest only by its folder, so it also works for guests that another
 * process started. Both leave stopping and killing to `RunningGuest`. Removed folders are renamed
 * first and deleted later by a detached helper.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  CreateSandbox,
  Labels,
  Mount,
  NetworkOptions,
  RestoreSandbox,
  RunningSandbox,
  Sandboxes,
  SandboxMetrics,
  SandboxRecord,
  SandboxState,
} from '../sandbox.ts'
import { runCommand, startCommand } from './commands.ts'
import { guestFiles } from './guest-files.ts'
import type { GuestLink } from './guest-link.ts'
import { guestAgentPath, helperPath, loadBinding, runHelper } from './helper.ts'
import { homeFolder, writeRecord } from './home.ts'
import { storedImage, systemFolder } from './images.ts'
import { RunningGuest } from './running-guest.ts'
import { SandboxError } from './sandbox-error.ts'
import { openSnapshot } from './snapshots.ts'
import { SANDBOX_RECORD, type StoredSandbox, sandboxFolder, storedSandbox } from './stored-sandbox.ts'
import { storedVolume, volumeFolder } from './volumes.ts'

const PAGE = 100
/**
 * A valid sandbox name starts with a letter or digit, so none can collide with this prefix.
 */
const REMOVED = '.removed-'
const REMOVAL_DELAY_MS = 3000
const DEFAULT_DNS = { rebindProtection: true, queryTimeoutMs: 3000 }

export const Sandbox: Sandboxes = {
  async list({ labels = {}, cursor = '' } = {}) {
    const names = await readdir(homeFolder('sandboxes')).catch(() => [])
    const found: SandboxRecord[] = []
    // Sorted by the same order that `>` compares by; otherwise a cursor would skip names or repeat
    // them.
    for (const name of names.sort().filter((one) => one > cursor && !one.startsWith(REMOVED))) {
      // A folder may have no record, or may vanish after it was listed. Such a name is passed
      // over, while other errors end the listing.
      const record = await Sandbox.get(name).catch((error) => {
        if (error.code !== 'sandboxNotFound') throw error
      })
      if (!record || !Object.entries(labels).every(([key, value]) => record.labels[key] === value)) continue
      // Looks for one match more than fits: with exactly 100 matches the cursor is null, and with
      // 101 it is the name of the 100th.
      if (found.length === PAGE) return { sandboxes: found, cursor: found[PAGE - 1]!.name }
      found.push(record)
    }
    return { sandboxes: found, cursor: null }
  },

  async get(name) {
    const { labels } = await storedSandbox(name)
    const guest = new RunningGuest(sandboxFolder(name))
    return new StoredRecord(name, labels, guest, await guest.state())
  },

  async create(options) {
    // Comes before `replace`, so that an image that isn't cached leaves the existing sandbox
    // alone.
    const image = await storedImage(options.image)
    await replace(options.name, options.replaceWithinMs)
    const account = { user: options.user, env: options.env, workdir: options.workdir }
    return start(options, { labels: options.labels, image, account })
  },

  async restore(options) {
    const snapshot = await openSnapshot(options.snapshot)
    // With no time to end, a guest that still has live processes makes the restore fail instead of
    // being replaced.
    await replace(options.name, 0)
    const layer = join(sandboxFolder(options.name), 'layer')
    await mkdir(layer, { recursive: true, mode: 0o700 })
    // Hard links to the snapshot's files: the snapshot may be removed while the guest runs.
    const { labels, image, account } = snapshot
    const system = await systemFolder(image.digest)
    // The snapshot's changes become `base` in the new layer, which a later snapshot of this
    // sandbox merges in again.
    await runHelper('layer', 'merge', system, join(layer, 'base'), join(options.snapshot, 'upper'))
    // Only the user comes from the options; environment and working directory stay those of the
    // snapshot.
    return start(options, { labels, image, account: { ...account, user: options.user } })
  },
}

async function replace(name: string, withinMs: number): Promise<void> {
  const existing = await Sandbox.get(name).catch((error) => {
    if (error.code !== 'sandboxNotFound') throw error
  })
  // Rejects when the guest doesn't end in time, and the folder then keeps its name, since a live
  // guest still uses it.
  await existing?.stopWithTimeout(withinMs)
  // A start that was killed early leaves a folder without a record, whose layer the next guest would take over.
  if (existsSync(sandboxFolder(name))) await discard(name)
}

let removal: NodeJS.Timeout | undefined

/** Frees the name at once. Its files go later: another app may be starting now, which needs the processors. */
async function discard(name: string): Promise<void> {
  // The new name is in the same folder, so this is a plain rename, however large the layer is.
  await rename(sandboxFolder(name), join(homeFolder('sandboxes'), `${REMOVED}${randomUUID()}`))
  // One timer serves all removals until it fires. It doesn't keep the process alive; the exit
  // handler below steps in when the process ends sooner.
  removal ??= setTimeout(removeDiscarded, REMOVAL_DELAY_MS).unref()
}

process.once('exit', () => {
  if (removal) removeDiscarded()
})

/** What a crash has left goes too. The helper may outlive this process. */
function removeDiscarded(): void {
  removal = undefined
  const sandboxes = homeFolder('sandboxes')
  try {
    // Reads the folder anew instead of remembering names, which is how leftovers of earlier
    // processes are found.
    const discarded = readdirSync(sandboxes).filter((one) => one.startsWith(REMOVED))
    const paths = discarded.map((one) => join(sandboxes, one))
    // Spawned and not awaited, as an exit handler can't wait. Detached, the helper goes on after
    // this process has ended.
    const remover = spawn(helperPath(), ['layer', 'remove', ...paths], { stdio: 'ignore', detached: true })
    remover.on('error', () => {}).unref()
  } catch {
    // The home is gone, or memory is short: what is left goes with the next one.
  }
}

async function start(
  options: CreateSandbox | RestoreSandbox,
  stored: StoredSandbox,
): Promise<RunningSandbox> {
  const { name, cpus, memoryMib, port } = options
  const folder = sandboxFolder(name)
  // Image and volumes are looked up before the record is written, so a missing one leaves no new
  // sandbox on record.
  const system = await systemFolder(stored.image.digest)
  const mounts = await Promise.all(options.mounts.map(describeMount))
  // After a restore this folder already exists with its `base`, which `recursive` accepts.
  await mkdir(join(folder, 'layer'), { recursive: true, mode: 0o700 })
  await mkdir(homeFolder('logs'), { recursive: true, mode: 0o700 })
  // Must be there before the guest runs: without the record, `Sandbox.get` would not find the
  // sandbox, and nobody could stop it by name.
  await writeRecord(join(folder, SANDBOX_RECORD), stored)
  const plan = {
    name,
    folder,
    agent: guestAgentPath(),
    system,
    layer: join(folder, 'layer'),
    mounts,
    cpus,
    memoryMib,
    port,
    network: describeNetwork(options.network),
  }
  const log = join(homeFolder('logs'), `${name}.log`)
  const link = await loadBinding().GuestLink.start(helperPath(), plan, log)
  return new StartedSandbox(name, link, stored, new RunningGuest(folder), memoryMib)
}

async function describeMount(mount: Mount): Promise<object> {
  if (mount.kind !== 'volume') return mount
  const { storage, sizeMib } = await storedVolume(mount.volume)
  const folder = volumeFolder(mount.volume)
  const isImage = storage === 'image'
  // The helper gets the volume's own folder when it holds a disk image, and its `files` folder
  // otherwise, which keeps the volume's record out of the guest's sight.
  return { ...mount, isImage, quotaMib: sizeMib, folder: isImage ? folder : join(folder, 'files') }
}

/**
 * A given `dns` takes the place of the defaults as a whole; the two are not merged.
 */
function describeNetwork({ policy, dns = DEFAULT_DNS, maxConnections }: NetworkOptions): object {
  return { policy, maxConnections, ...dns }
}

class StoredRecord implements SandboxRecord {
  readonly name: string
  readonly labels: Labels
  state: SandboxState
  readonly #guest: RunningGuest

  constructor(name: string, labels: Labels, guest: RunningGuest, state: SandboxState) {
    this.name = name
    this.labels = labels
    this.state = state
    this.#guest = guest
  }

  async refresh(): Promise<void> {
    await storedSandbox(this.name)
    this.state = await this.#guest.state()
  }

  stopWithTimeout(timeoutMs: number): Promise<void> {
    return this.#guest.stop(timeoutMs)
  }

  killWithTimeout(timeoutMs: number): Promise<void> {
    return this.#guest.kill(timeoutMs)
  }

  waitUntilStopped(): Promise<void> {
    return this.#guest.waitUntilStopped()
  }

  async remove(): Promise<void> {
    // The state was read when this object was made and may be out of date. This also rejects when
    // the sandbox is gone by now.
    await this.refresh()
    if (this.state !== 'stopped' && this.state !== 'crashed') {
      throw new SandboxError(`The sandbox ${this.name} is still ${this.state}`)
    }
    await discard(this.name)
  }
}

class StartedSandbox implements RunningSandbox {
  readonly name: string
  readonly fs: RunningSandbox['fs']
  readonly #link: GuestLink
  readonly #stored: StoredSandbox
  readonly #guest: RunningGuest
  readonly #memoryLimitBytes: number
  /**
   * The last measurement, from which the next one counts. It starts at zero, so the first
   * percentage is the average since the guest started.
   */
  #measured = { cpuSeconds: 0, uptimeMs: 0 }

  constructor(name: string, link: GuestLink, stored: StoredSandbox, guest: RunningGuest, memoryMib: number) {
    this.name = name
    this.fs = guestFiles(link.forRoot)
    this.#link = link
    this.#stored = stored
    this.#guest = guest
    this.#memoryLimitBytes = memoryMib * 1024 * 1024
  }

  execWith: RunningSandbox['execWith'] = (program, options = {}) =>
    runCommand(this.#link, this.#stored, program, options)

  execStreamWith: RunningSandbox['execStreamWith'] = (program, options = {}) =>
    startCommand(this.#link, this.#stored, program, options)

  async metrics(): Promise<SandboxMetrics> {
    const { cpuSeconds = 0, uptimeMs = 0, ...counted } = await this.#link.measure()
    // No await stands between reading the old values and storing the new ones, so overlapping
    // calls don't count from the same measurement.
    const before = this.#measured
    this.#measured = { cpuSeconds, uptimeMs }
    // The sum falls when processes end, since only living ones are counted.
    const busyMs = Math.max(0, cpuSeconds - before.cpuSeconds) * 1000
    // From 2 to 3.5 CPU seconds while the uptime goes from 10,000 to 11,000 ms: 1500 busy ms in
    // 1000 ms make 150 percent, so several processors can exceed 100. The divisor is at least 1,
    // for two calls within the same millisecond.
    return {
      ...(counted as Omit<SandboxMetrics, 'cpuPercent' | 'memoryLimitBytes' | 'uptimeMs'>),
      cpuPercent: (busyMs / Math.max(1, uptimeMs - before.uptimeMs)) * 100,
      memoryLimitBytes: this.#memoryLimitBytes,
      uptimeMs,
    }
  }

  stopWithTimeout(timeoutMs: number): Promise<void> {
    return this.#guest.stop(timeoutMs)
  }

  killWithTimeout(timeoutMs: number): Promise<void> {
    return this.#guest.kill(timeoutMs)
  }

  async detach(): Promise<void> {
    // When its folder was deleted, nobody finds the guest any more: a stop did nothing, and it would run for ever.
    this.#link.detach({ goesOn: this.#guest.canBeFound })
  }
}
