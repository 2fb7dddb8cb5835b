import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { setTimeout } from 'node:timers/promises'
import type { FileReference } from '../../../runtime/app-sync/protocol/file-reference.mts'
import { type Random, randomFrom } from '../../../runtime/app-sync/testing/random.ts'
import { storeFile } from './app-files.ts'
import { generationRoles, prepareGeneration, publishGeneration } from './generation-roles.ts'
import type { MeshDevice } from './mesh-device.ts'
import { DAY_MS, MeshGroup } from './mesh-group.ts'

const STEPS = 60

/** The version of the app that each device runs. */
type Versions = Map<string, number>

const shapeOf = (version: number) => ({
  shapeId: String(version).padStart(64, '0'),
  syncSchemaVersion: 1,
  manifestDigest: 'd'.repeat(64),
})

/** What may happen to a group of devices. The seed draws the steps; how the messages interleave is up to the machine. */
class History {
  readonly #group: MeshGroup
  readonly #random: Random
  /** Each acknowledged write has a field of its own, so none can hide another: record id to its fields. */
  readonly #written = new Map<string, Record<string, unknown>>()
  readonly #files: FileReference[] = []
  readonly #connectFaults: { end(): void }[] = []
  #count = 0
  #backup: { device: MeshDevice; version: number; putBack(): void } | null = null
  /** Zero for an app without versions. */
  #version: number
  readonly #versions: Versions

  readonly #steps: [weight: number, step: (device: MeshDevice) => unknown][] = [
    [12, (device) => this.#create(device)],
    [12, (device) => this.#patch(device)],
    [2, async (device) => this.#create(device, { file: await this.#addFile(device) })],
    [1, (device) => device.store.transaction(() => Array.from({ length: 600 }, () => this.#create(device)))],
    [6, ({ id }) => this.#group.network.isolated.delete(id) || this.#group.network.isolated.add(id)],
    [6, (device) => device.kill()],
    [2, (device) => this.#backUp(device)],
    [3, (device) => this.#changeVersion(device)],
    [2, ({ id }) => this.#loseAnswers(id)],
    [3, ({ mesh }) => mesh.frontiers.compactOutbound()],
    [8, () => this.#group.refresh(31_000)],
    [3, () => this.#group.refresh((20 + this.#random(40)) * DAY_MS)],
    [3, () => this.#group.confirmRepairs()],
    [8, () => setTimeout(this.#random(40))],
  ]

  constructor(group: MeshGroup, random: Random, versions: Versions, version: number) {
    this.#group = group
    this.#random = random
    this.#versions = versions
    this.#version = version
  }

  async play(): Promise<void> {
    const group = this.#group
    for (const device of group.devices) await this.#runVersion(device)
    const fates = randomFrom(this.#random(2 ** 30))
    const unreliable = () => Array.from({ length: [0, 1, 1, 1, 1, 2][fates(6)]! }, () => fates(30))
    const removalAt = this.#random(2 * STEPS)
    const putBackAt = this.#random(2 * STEPS)
    const generationsAt = this.#version > 0 ? [] : [this.#random(2 * STEPS), this.#random(2 * STEPS)]
    const steps = this.#steps.flatMap(([weight, step]) => Array<typeof step>(weight).fill(step))
    for (let count = 0; count < STEPS; count++) {
      group.network.fate = unreliable
      const device = this.#pick(group.devices)
      if (count === removalAt) await this.#removeLast()
      else if (count === putBackAt) await this.#putBack()
      else if (generationsAt.includes(count)) await this.#nextGeneration(device)
      else if (device.running) await this.#pick(steps)(device)
      else if (this.#random(3) === 0) await device.start({ live: this.#random(5) > 0 })
    }
    await this.#heal()
    const expected = [...this.#written.values()].sort((left, right) =>
      String(left.id).localeCompare(String(right.id)),
    )
    for (const device of group.devices) assert.deepEqual(device.records(), expected)
  }

  #pick<Item>(items: Item[]): Item {
    return items[this.#random(items.length)]!
  }

  #create({ store }: MeshDevice, fields = {}): void {
    const record = store.create('notes', { id: `note-${this.#count++}`, ...fields })
    this.#written.set(record.id, record)
  }

  #patch(device: MeshDevice): void {
    const known = device.records()
    if (known.length === 0) return
    const { id } = this.#pick(known)
    const patch = { [`field${this.#count++}`]: true }
    device.store.patch('notes', id, patch)
    Object.assign(this.#written.get(id)!, patch)
  }

  async #addFile({ bridge }: MeshDevice): Promise<FileReference> {
    const file = await storeFile(bridge, randomBytes(1 + this.#random(50_000)))
    this.#files.push(file)
    return file
  }

  #loseAnswers(deviceId: string): void {
    this.#connectFaults.push(this.#group.connect.misbehave('*', 'lose-answer', { deviceId, times: 2 }))
  }

  /** The owner shares a new version. Each member runs it from some later moment on. */
  async #changeVersion(device: MeshDevice): Promise<void> {
    if (this.#version > 0 && device === this.#group.abc[0]) this.#version += 1
    await this.#runVersion(device)
  }

  async #runVersion({ id, mesh }: MeshDevice): Promise<void> {
    if (this.#version === (this.#versions.get(id) ?? 0)) return
    this.#versions.set(id, this.#version)
    const scope = shapeOf(this.#version)
    mesh.announcements.localShapeAnnouncement(scope)
    await mesh.announcements.announceShapeActivation(scope)
  }

  async #backUp(device: MeshDevice): Promise<void> {
    await device.stop()
    this.#backup = { device, version: this.#versions.get(device.id) ?? 0, putBack: device.backUp() }
  }

  /** What only this device had would be lost with its disk, and it can't write before it has met another. */
  async #putBack(): Promise<void> {
    const backup = this.#backup
    if (!backup || !this.#group.devices.includes(backup.device)) return
    await this.#heal()
    await backup.device.stop()
    backup.putBack()
    this.#versions.set(backup.device.id, backup.version)
    await this.#heal()
  }

  /** Only its origin sends an operation, so a device goes once its writes have arrived. */
  async #removeLast(): Promise<void> {
    await this.#heal()
    await this.#group.remove(this.#group.devices.at(-1)!)
  }

  /** A generation begins with the owner's records, so those of the others arrive first. A member sleeps through it. */
  async #nextGeneration(sleeper: MeshDevice): Promise<void> {
    const { network, abc } = this.#group
    const [owner] = abc
    const { fate } = network
    this.#backup = null
    await this.#heal()
    if (sleeper !== owner) await sleeper.stop()
    network.fate = fate
    const transition = await prepareGeneration(owner)
    this.#create(owner)
    await publishGeneration(owner, transition)
    this.#patch(owner)
    await this.#group.refresh(this.#pick([31_000, 40 * DAY_MS]))
    await this.#heal()
  }

  async #heal(): Promise<void> {
    const group = this.#group
    group.network.fate = () => [0]
    group.network.isolated.clear()
    for (const device of group.devices) if (!device.running) await device.start()
    for (const fault of this.#connectFaults.splice(0)) fault.end()
    for (const device of group.devices) await this.#runVersion(device)
    // One whole pass, or a status from before the last step could pass for the end. The first may have begun earlier.
    await group.refresh()
    await group.refresh()
    const done = async () => {
      await this.#group.confirmRepairs()
      // A device learns of a missing file only after the record has arrived, and is up to date in between.
      return (
        group.inStep && group.devices.every(({ store }) => this.#files.every((file) => store.files.has(file)))
      )
    }
    await group.passesUntil('all devices in step', done, 61_000)
  }
}

export async function playHistory(seed: number): Promise<void> {
  const random = randomFrom(seed)
  const versions: Versions = new Map()
  const options = (device: MeshDevice) => ({
    ...generationRoles(device),
    sourceShapeId: () => (versions.get(device.id) ? shapeOf(versions.get(device.id)!).shapeId : null),
  })
  await using group = await MeshGroup.start(3 + random(2), { options })
  await new History(group, random, versions, random(2)).play()
}
