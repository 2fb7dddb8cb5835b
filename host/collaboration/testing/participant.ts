import { insideOf } from '../../../runtime/app-sync/store.mts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import type { Device, SharingDevices } from '../../membership/testing/sharing-devices.ts'
import type { FaultyNetwork } from '../../mesh/testing/faulty-network.ts'
import { underClock } from './device-clocks.ts'
import { OpenApp } from './open-app.ts'

/** A person's device in one shared app. */
export class Participant {
  readonly name: string
  readonly app: OpenApp
  readonly #network: FaultyNetwork
  readonly #turns = new SerialQueue()
  #starting = Promise.resolve()
  #lastGeneration = 1
  /** The last number that it has given to an edit, by incarnation. */
  readonly #numbers = new Map<string, number>()
  skewMs = 0
  isOpen = false
  /** It never comes back. */
  isLost = false
  isRemoved = false
  /** It sends whatever it can sign. */
  isHostile = false
  /** What it held when it was last open. */
  held: string[] = []
  putBack: (() => Promise<void>) | null = null

  constructor(name: string, device: Device, network: FaultyNetwork) {
    this.name = name
    this.app = new OpenApp(device)
    this.#network = network
  }

  get id(): string {
    return this.app.device.deviceId
  }

  get mesh() {
    return this.app.collaboration.mesh
  }

  get notes(): string[] {
    if (this.isOpen && this.app.notes && !this.app.store.isWaiting()) this.held = this.app.notes
    return this.held
  }

  /** The generation of its data, also while the app is closed. */
  get generation(): number {
    if (this.isOpen) this.#lastGeneration = this.app.collaboration.runtimeSyncIdentity.dataGeneration
    return this.#lastGeneration
  }

  /** A backup has taken numbers from it that others may have seen, and it has not met them yet. */
  get repeatsNumbers(): boolean {
    const [incarnation, seq] = this.#lastNumber()
    return seq < (this.#numbers.get(incarnation) ?? 0)
  }

  /** Call when it has met all others. */
  forgetNumbers(): void {
    this.#numbers.clear()
  }

  write(id: string): void {
    this.app.store.create('notes', { id })
    this.#numbers.set(...this.#lastNumber())
  }

  #lastNumber(): [incarnation: string, seq: number] {
    const { author, history } = insideOf(this.app.store).replica.memory
    return [author.replicaIncarnationId, history.seq]
  }

  do<Result>(task: () => Result): Result {
    return underClock(this.skewMs, task)
  }

  /** What the person does with the window: opens and closes it, or puts back a backup meanwhile. */
  inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.#turns.run(task)
  }

  /** The app is still starting when it returns. */
  async open(): Promise<void> {
    if (this.isOpen) return
    const transport = () => this.#network.transport(this.id)
    await this.do(async () => {
      await this.app.open({ createTransport: transport as never })
      this.isOpen = true
      this.#starting = this.#start()
    })
  }

  /** As each opening of the app does. */
  async #start(): Promise<void> {
    // With a wrong clock it fails, and the person is told.
    await this.app.status().catch(() => {})
    if (this.app.collaboration.bootstrap.requiresSharedBootstrap) this.join()
    else await this.app.life.start().catch(() => {})
  }

  /** Who reads that it has failed presses Start again. */
  join(): void {
    const { bootstrap } = this.app.collaboration
    if (bootstrap.requiresSharedBootstrap) void bootstrap.bootstrapSharedWorkspace().catch(() => {})
  }

  async close(): Promise<void> {
    if (!this.isOpen) return
    void this.notes
    this.isOpen = false
    await this.do(() => this.app.close())
    await this.#starting
    // The closing may have let a restore come to its end.
    this.#lastGeneration = this.app.collaboration.runtimeSyncIdentity.dataGeneration
  }

  /** Its files stay as they are at this instant, and it says no more. */
  async kill({ service }: SharingDevices): Promise<void> {
    const putBack = this.app.backUp()
    const { silenced } = this.#network
    using _cut = service.misbehave('*', 'cut', { deviceId: this.id })
    silenced.add(this.id)
    await this.close()
    silenced.delete(this.id)
    await putBack()
  }
}
