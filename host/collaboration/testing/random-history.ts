import assert from 'node:assert/strict'
import { setTimeout } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { type Random, randomFrom } from '../../../runtime/app-sync/testing/random.ts'
import { until } from '../../../tests/support/until.ts'
import { errorCode, errorMessage } from '../../core/coded-error.ts'
import { type Device, SharingDevices } from '../../membership/testing/sharing-devices.ts'
import { meshMessage } from '../../mesh/peers/peer-link.ts'
import { FaultyNetwork } from '../../mesh/testing/faulty-network.ts'
import { sendLie } from '../../mesh/testing/hostile-member.ts'
import { connectLies } from './connect-lies.ts'
import { letTimePass } from './device-clocks.ts'
import { Participant } from './participant.ts'

const STEPS = 60
const DAY_MS = 86_400_000
const PATIENCE = { seconds: Number(process.env.PATIENCE ?? 120) }

type Point = { id: string; notes: string[] }

/** What may happen to an app that some devices share. The seed draws the steps; how they interleave is up to the machine. */
class History {
  readonly #devices: SharingDevices
  readonly #random: Random
  readonly #network = new FaultyNetwork()
  readonly #everyone: Participant[] = []
  readonly #story: string[] = []
  /** They have asked to join, and know of no answer. */
  readonly #unheard: Device[] = []
  /** What a person has asked for and is not done yet. */
  readonly #underWay = new Set<Promise<void>>()
  readonly #connectFaults: { end(): void }[] = []
  /** How long a message takes from one device to another. */
  readonly #latencyMs: number
  /** Notes that no step since has excused from being everywhere at the end. */
  #owed = new Set<string>()
  readonly #bugs: Error[] = []
  #points: Point[] = []
  #restoring = 0
  #count = 0

  readonly #steps: [weight: number, step: (participant: Participant) => unknown][] = [
    [14, (participant) => this.#write(participant)],
    [4, (participant) => this.#isolate(participant)],
    [4, (participant) => this.#end(participant, 'closes')],
    [3, (participant) => this.#end(participant, 'is killed')],
    [3, (participant) => this.#backUp(participant)],
    [3, (participant) => this.#putBack(participant)],
    [2, (participant) => this.#putBackOthers(participant)],
    [5, (participant) => this.#confirmRepairs(participant)],
    [2, (participant) => this.#lose(participant)],
    [2, (participant) => this.#disturbClock(participant)],
    [2, ({ id }) => this.#disturbConnect(id)],
    [6, () => this.#lie()],
    [3, () => this.#present.length < 4 && void this.#approve()],
    [3, () => this.#share()],
    [1, (participant) => this.#changeApp(participant)],
    [2, (participant) => this.#remove(participant)],
    [2, () => this.#capture()],
    [2, () => this.#restore()],
    [8, () => this.#pass(31_000)],
    [2, () => this.#pass((1 + this.#random(20)) * DAY_MS)],
  ]

  constructor(devices: SharingDevices, random: Random) {
    this.#devices = devices
    this.#random = random
    this.#latencyMs = this.#pick([0, 5, 50, 200])
  }

  async play(): Promise<void> {
    try {
      await this.#begin()
      // Each history has only some of them, which then meet more often.
      const drawn = this.#steps.filter((_, index) => index === 0 || this.#random(2) === 0)
      const steps = drawn.flatMap(([weight, step]) => Array<typeof step>(weight).fill(step))
      const acts: Promise<void>[] = []
      for (let count = 0; count < STEPS; count++) {
        const participant = this.#pick(this.#present)
        const acting = this.#act(participant, this.#pick(steps))
        acts.push(acting)
        // Two people may act in the same moment, and one while things are on their way.
        await (this.#random(3) > 0 ? acting : setTimeout(this.#random(200)))
        this.#failEarly()
      }
      await Promise.all(acts)
      await this.#heal()
      await this.#showThatNothingIsFrozen()
    } catch (cause) {
      throw new Error(`${errorMessage(cause)}\n${this.#describe()}`, { cause })
    } finally {
      await Promise.all(this.#everyone.map((participant) => this.#end(participant, 'closes')))
      await Promise.all(this.#underWay)
    }
  }

  async #act(participant: Participant, step: (participant: Participant) => unknown): Promise<void> {
    try {
      if (participant.isOpen) await step(participant)
      else if (this.#random(2) === 0) await this.#open(participant)
    } catch (error) {
      this.#bugs.push(error as Error)
    }
  }

  get #owner(): Participant {
    return this.#everyone[0]!
  }

  /** Honest devices that belong to the app, whether they are open or not. */
  get #present(): Participant[] {
    return this.#everyone.filter(({ isLost, isRemoved, isHostile }) => !isLost && !isRemoved && !isHostile)
  }

  get #hostile(): Participant | undefined {
    return this.#everyone.find(({ isHostile, isRemoved }) => isHostile && !isRemoved)
  }

  get #lost(): Participant[] {
    return this.#everyone.filter(({ isLost, isRemoved }) => isLost && !isRemoved)
  }

  get #running(): Participant[] {
    return this.#present.filter(({ isOpen }) => isOpen)
  }

  async #begin(): Promise<void> {
    this.#network.fate = () => [this.#latencyMs]
    const owner = this.#add(this.#devices.owner)
    owner.app.version = 'first'
    await this.#open(owner)
    await this.#settle('the owner')
    this.#write(owner)
    const hostile = this.#random(3) === 0
    for (let count = 0; count < (hostile ? 3 : 2); count++) {
      await this.#approve()
      await this.#settle('the first members')
    }
    if (hostile) this.#everyone.at(-1)!.isHostile = true
    await Promise.all(this.#present.map((participant) => this.#backUp(participant)))
  }

  #add(device: Device): Participant {
    const name = this.#everyone.length === 0 ? 'owner' : `member ${this.#everyone.length}`
    const participant = new Participant(name, device, this.#network)
    const startMs = this.#pick([0, 0, 100, 800])
    participant.app.beforeStart = () => setTimeout(startMs)
    this.#everyone.push(participant)
    return participant
  }

  /** A device that Connect has signed away is told so. The owner can only remove it. */
  async #removeBlocked(): Promise<void> {
    const { members } = await this.#owner.do(() => this.#owner.app.status())
    const isBlocked = ({ id, app, isOpen }: Participant) =>
      members.some(({ deviceId, state }) => deviceId === id && state === 'blocked by Connect') ||
      (isOpen && app.collaboration.workspaceAccess.detached)
    for (const participant of this.#everyone.filter((one) => !one.isRemoved && isBlocked(one)))
      await this.#insist(`remove ${participant.name}, which Connect has blocked`, () =>
        this.#removeDevice(participant.id),
      )
  }

  #describe(): string {
    const states = this.#present.map(({ name, app }) => ({ name, version: app.version, ...app.describe() }))
    const missing = [...this.#owed]
    return `${this.#story.join('\n')}\n${JSON.stringify({ missing, states }, null, 1)}`
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#random(items.length)]!
  }

  #tell(what: string): void {
    if (this.#story.at(-1) !== what) this.#story.push(what)
  }

  /** Other steps go on meanwhile. A person can be refused at any moment, and asks again in the end. */
  #ask(participant: Participant, what: string, task: () => Promise<unknown>): Promise<void> {
    this.#tell(`${participant.name}: ${what}`)
    const asked = participant
      .do(task)
      .then(() => this.#tell(`${participant.name}: ${what} is done`))
      .catch((error) => {
        this.#tell(`${participant.name}: ${what} failed: ${errorCode(error) ?? ''} ${error}`)
        if (error instanceof TypeError && error.message !== 'fetch failed') this.#bugs.push(error)
      })
      .finally(() => this.#underWay.delete(asked))
    this.#underWay.add(asked)
    return asked
  }

  #failEarly(): void {
    if (this.#bugs.length > 0) throw this.#bugs[0]
  }

  #open(participant: Participant): Promise<void> {
    return participant.inTurn(() => {
      this.#tell(`${participant.name} opens`)
      return participant.open()
    })
  }

  #end(participant: Participant, how: 'closes' | 'is killed'): Promise<void> {
    return participant.inTurn(() => {
      this.#tell(`${participant.name} ${how}`)
      return how === 'closes' ? participant.close() : participant.kill(this.#devices)
    })
  }

  #write(participant: Participant): void {
    const { app } = participant
    if (!app.notes || app.store.isWaiting() || participant.repeatsNumbers) return
    const id = `note-${this.#count++}`
    participant.write(id)
    this.#tell(`${participant.name} writes ${id}`)
    // A restore drops what a device writes before it has heard of it, which takes as long as the owner is off.
    const isCurrent =
      participant.generation === Math.max(...this.#present.map(({ generation }) => generation))
    if (this.#restoring === 0 && isCurrent) this.#owed.add(id)
  }

  #isolate({ id, name }: Participant): void {
    const { isolated } = this.#network
    this.#tell(`${name} is ${isolated.has(id) ? 'reachable again' : 'isolated'}`)
    if (!isolated.delete(id)) isolated.add(id)
  }

  #backUp(participant: Participant): Promise<void> {
    return participant.inTurn(async () => {
      this.#tell(`${participant.name} is backed up`)
      await participant.close()
      const putBack = participant.app.backUp()
      const { held } = participant
      participant.putBack = async () => {
        await putBack()
        participant.held = held
      }
    })
  }

  #putBack(participant: Participant): Promise<void> {
    return participant.inTurn(async () => {
      if (!participant.putBack) return
      await participant.close()
      this.#tell(`${participant.name} is put back to its backup`)
      await participant.putBack()
      this.#forgive()
    })
  }

  /** This one alone has the latest data, and is off. */
  async #putBackOthers(participant: Participant): Promise<void> {
    await this.#end(participant, 'closes')
    const others = this.#present.filter((other) => other !== participant)
    await Promise.all(others.map((other) => this.#putBack(other)))
  }

  #lose(participant: Participant): Promise<void> {
    return participant.inTurn(async () => {
      if (participant === this.#owner || this.#present.length < 3) return
      this.#tell(`${participant.name} is lost`)
      await participant.close()
      participant.isLost = true
      this.#forgive()
    })
  }

  /** Nobody can bring back what nobody has. */
  #forgive(): void {
    const held = new Set(this.#present.flatMap(({ notes }) => notes))
    this.#owed = this.#owed.intersection(held)
  }

  #disturbClock(participant: Participant): Promise<void> {
    return participant.inTurn(async () => {
      await participant.close()
      participant.skewMs = this.#pick([-400 * DAY_MS, -DAY_MS, -200_000, 200_000, 3_600_000, 3 * DAY_MS])
      this.#tell(`${participant.name} has a clock that is ${participant.skewMs} ms ahead`)
    })
  }

  async #lie(): Promise<void> {
    const hostile = this.#hostile
    if (!hostile?.isOpen) return
    const { collaboration, device } = hostile.app
    const { mesh, appBridge: bridge } = collaboration
    const victims = this.#running.flatMap(({ id, mesh }) => (mesh?.life.started ? [{ id, mesh }] : []))
    if (!mesh?.life.started || !bridge || victims.length === 0) return
    const seal: Parameters<typeof sendLie>[0]['seal'] = (type, payload, id) =>
      meshMessage(mesh.crypto.seal({ type, payload, id, senderIdentity: device.identity }))
    // Whatever it can't sign itself fails here, and harms nobody. A device that is joining answers once it has the app.
    const lying = sendLie({ id: hostile.id, mesh, bridge, seal }, victims, 'f'.repeat(64), this.#random)
      .catch(() => {})
      .finally(() => this.#underWay.delete(lying))
    this.#underWay.add(lying)
    await Promise.race([lying, setTimeout(1_000)])
  }

  #disturbConnect(deviceId: string): void {
    const { service } = this.#devices
    const [operation, fault] = this.#pick([
      ['*', 'lose-answer'],
      ['*', 'cut'],
      ['*', { status: 503 }],
      ...connectLies(service, { deviceId, blocked: this.#pick(this.#everyone.slice(1)).id }, this.#random),
    ] as const)
    this.#tell(
      `Connect: ${operation} ${typeof fault === 'object' && 'lie' in fault ? 'lies' : JSON.stringify(fault)}`,
    )
    this.#connectFaults.push(service.misbehave(operation, fault, { times: 3 }))
  }

  async #approve(): Promise<void> {
    if (!this.#owner.isOpen) return
    const device = this.#devices.addDevice()
    await this.#ask(this.#owner, 'approves a device', async () => {
      const { app } = this.#owner
      const requestId = await this.#devices.requestJoin(device)
      this.#unheard.push(device)
      await app.collaboration.approveSharingJoin(requestId)
      await device.completeJoin(requestId)
      this.#unheard.splice(this.#unheard.indexOf(device), 1)
      await this.#open(this.#add(device))
    })
  }

  #share(): void {
    if (!this.#owner.isOpen) return
    const { app } = this.#owner
    const version = `version ${this.#count++}`
    const [, ...members] = this.#present
    // It can't start on one of them.
    if (members.length > 0 && this.#random(4) === 0) this.#pick(members).app.brokenVersion = version
    void this.#ask(this.#owner, `shares ${version}`, () => {
      app.version = version
      return app.collaboration.publishSharingShape()
    })
  }

  /** A member's own version goes to nobody, and neither do its data until the owner has sent the present one again. */
  #changeApp({ app, name }: Participant): void {
    app.version = `${name}’s own ${this.#count++}`
    this.#tell(`${name} changes the app`)
  }

  #remove(participant: Participant): void {
    if (participant === this.#owner || !this.#owner.isOpen) return
    void this.#ask(this.#owner, `removes ${participant.name}`, () => this.#removeDevice(participant.id))
  }

  /** The owner may read that one which it doesn't know has to go first: a lost device, or one that has heard of no answer. */
  async #removeDevice(deviceId: string): Promise<void> {
    await this.#owner.app.collaboration.removeSharingMember(deviceId).catch(async (error) => {
      const away = [...this.#lost.map(({ id }) => id), ...this.#unheard.map((device) => device.deviceId)]
      const first = away.find((id) => errorMessage(error).includes(`“Device ${id.slice(0, 8)}” as a member`))
      if (!first) throw error
      await this.#removeDevice(first)
      await this.#removeDevice(deviceId)
    })
    const participant = this.#everyone.find(({ id }) => id === deviceId)
    if (!participant) return
    participant.isRemoved = true
    this.#forgive()
  }

  #capture(): void {
    if (!this.#owner.isOpen) return
    const { notes, app } = this.#owner
    void this.#ask(this.#owner, 'takes a Recovery point', async () => {
      const { id } = await app.recovery.capture()
      this.#points.push({ id, notes })
    })
  }

  #restore(): void {
    if (!this.#owner.isOpen || this.#points.length === 0) return
    const { id, notes } = this.#pick(this.#points)
    this.#restoring++
    this.#owed.clear()
    void this.#ask(this.#owner, `restores ${id} for everyone`, async () => {
      try {
        await this.#owner.app.recovery.restore(id)
        this.#owed = new Set(notes)
        this.#restoring--
      } catch (error) {
        // It may have got far enough to go on by itself, and then drops what is written until that.
        this.#owed.clear()
        throw error
      }
    })
  }

  /** Half a minute or more goes by, with all that the devices do by the clock. */
  async #pass(ms: number): Promise<void> {
    letTimePass(ms)
    await Promise.all(
      [...this.#running, this.#hostile].map(async (participant) => {
        if (!participant?.isOpen) return
        const { app, name } = participant
        await participant.do(async () => {
          await app.status().catch((error) => this.#tell(`${name}: ${error}`))
          await app.collaboration.mesh?.refresh()
        })
      }),
    )
    // Else messages would be out of date on arrival.
    await setTimeout(2 * this.#latencyMs)
  }

  async #heal(): Promise<void> {
    this.#tell('all is well from here on')
    this.#network.isolated.clear()
    for (const fault of this.#connectFaults.splice(0)) fault.end()
    for (const participant of this.#present) {
      if (participant.skewMs !== 0) await this.#end(participant, 'closes')
      participant.skewMs = 0
      await this.#open(participant)
    }
    await this.#removeBlocked()
    const culprit = this.#hostile
    if (culprit) await this.#insist(`remove ${culprit.name}`, () => this.#removeDevice(culprit.id))
    await this.#settle('all devices in step')
  }

  async #settle(what: string): Promise<void> {
    let passes = 0
    const look = async () => {
      this.#failEarly()
      if (this.#underWay.size === 0 && this.#inStep()) return true
      await this.#removeBlocked()
      for (const participant of this.#running) {
        participant.do(() => participant.join())
        await this.#confirmRepairs(participant)
      }
      await this.#restoreWhatNobodyHas()
      await this.#shareChanges()
      // What a lost device has left is offered by another only after a day.
      await this.#pass(++passes % 10 === 0 ? 1.1 * DAY_MS : 31_000)
      return false
    }
    await until(what, look, PATIENCE)
    for (const participant of this.#present) participant.forgetNumbers()
    this.#restoring = 0
    this.#tell(`in step after ${passes} passes: ${what}`)
  }

  /** Somebody is missing, or the owner waits for a device whose approval nobody heard of. */
  get #isIncomplete(): boolean {
    return this.#lost.length > 0 || this.#hostile !== undefined || this.#unheard.length > 0
  }

  #inStep(): boolean {
    const [first, ...others] = this.#present.map(({ app }) => app.notes && app.store.list('notes'))
    return (
      this.#present.every(({ isOpen, app }) => isOpen && app.notes && !app.store.isWaiting()) &&
      others.every((records) => isDeepStrictEqual(records, first)) &&
      this.#owed.isSubsetOf(new Set(this.#owner.notes)) &&
      (this.#isIncomplete || this.#present.every(isContent))
    )
  }

  /** Until then the owner's data waits, which the window says. */
  async #shareChanges(): Promise<void> {
    const { app } = this.#owner
    const [, ...members] = this.#present
    if (members.some((member) => member.app.brokenVersion === app.version)) app.version = 'mended'
    for (const member of members) {
      const { changedByMember } = await member.do(() => member.app.status())
      if (changedByMember)
        await this.#ask(this.#owner, `sends ${member.name} the version`, () =>
          app.collaboration.resendSharingShape(member.id),
        )
    }
    const { unpublishedChanges } = await this.#owner.do(() => app.status())
    if (!unpublishedChanges) return
    await this.#removeLost()
    await this.#ask(this.#owner, 'shares its changes', () => app.collaboration.publishSharingShape())
  }

  /** Nothing can be shared before a new device has arrived, or is removed. */
  async #removeLost(): Promise<void> {
    await this.#removeBlocked()
    for (const lost of this.#lost) {
      if (!lost.isRemoved) await this.#insist(`remove ${lost.name}`, () => this.#removeDevice(lost.id))
    }
  }

  async #confirmRepairs(participant: Participant): Promise<void> {
    for (const { peerId, state } of participant.mesh?.repairs.all() ?? []) {
      if (state !== 'reset-required') continue
      await this.#ask(participant, 'confirms a repair', () =>
        participant.app.collaboration.confirmSharingRepair(peerId),
      )
    }
  }

  /** Whoever had the data of the last restore is gone, and a backup has taken it from the owner. */
  async #restoreWhatNobodyHas(): Promise<void> {
    if (!this.#present.every(({ app }) => app.notes && app.store.isWaiting())) return
    const { app } = this.#owner
    const kept = (await app.recovery.list()).find(({ reason }) =>
      reason?.startsWith('before-shared-generation'),
    )
    if (!kept) return
    this.#owed.clear()
    await this.#ask(this.#owner, 'restores what it had before', () => app.recovery.restore(kept.id))
  }

  /** A step under way may refuse the owner for a moment, and never for good. */
  async #insist(what: string, task: () => Promise<unknown>): Promise<void> {
    this.#tell(`the owner must be able to ${what}`)
    const attempt = async () => {
      try {
        await this.#owner.do(task)
        return true
      } catch (error) {
        this.#tell(`refused: ${error}`)
        await this.#pass(31_000)
        return false
      }
    }
    await until(`the owner can ${what}`, attempt, PATIENCE)
  }

  async #showThatNothingIsFrozen(): Promise<void> {
    await this.#removeLost()
    const { app } = this.#owner
    const must = async (what: string, task: () => Promise<unknown>) => {
      await this.#insist(what, task)
      for (const participant of this.#present) this.#write(participant)
      await this.#settle(what)
    }
    const share = () => {
      app.version = 'last'
      return app.collaboration.publishSharingShape()
    }
    const restore = async () => {
      const { id } = await app.recovery.capture()
      await app.recovery.restore(id)
    }
    const remove = async () => {
      const [, member] = this.#present
      if (member) await this.#removeDevice(member.id)
    }
    const approve = async () => {
      const before = this.#everyone.length
      await this.#approve()
      assert.equal(this.#everyone.length, before + 1)
    }
    const abilities = Object.entries({ share, restore, remove, approve })
    // Two in each history: all together take longer than what came before.
    for (let count = 0; count < 2; count++) {
      const [[what, task]] = abilities.splice(this.#random(abilities.length), 1) as [(typeof abilities)[0]]
      await must(what, task)
    }
    const secret = `secret-${this.#count}`
    await must('write what no removed device may read', async () => {
      this.#owner.write(secret)
      this.#owed.add(secret)
    })
    for (const { app, isRemoved } of this.#everyone) assert(!isRemoved || !app.notes?.includes(secret))
  }
}

/** Nothing is on its way any more, and its person is asked for nothing. */
const isContent = ({ mesh }: Participant) =>
  mesh?.diagnostics.status().state === 'up to date' &&
  mesh.repairs.all().every(({ state }) => state !== 'reset-required')

export async function playHistory(seed: number): Promise<void> {
  await using devices = await SharingDevices.start()
  await new History(devices, randomFrom(seed)).play()
}
