import { SingleFlight } from '../../core/async/single-flight.ts'
import type { MeshService } from '../mesh-service.ts'

/** The transport that all links share. It starts when there is somebody to reach. */
export class PeerLinks {
  readonly #mesh: MeshService
  readonly #starting = new SingleFlight<void>()
  /** Connect knows members that this device doesn't: put back to a backup, it waits for their greetings. */
  awaitsStrangers = false
  #transportStarted = false

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get transportStarted(): boolean {
    return this.#transportStarted
  }

  async ensureTransportStarted(): Promise<void> {
    const { life, peers, transport } = this.#mesh
    const isAlone = peers.count === 0 && !this.awaitsStrangers
    if (this.#transportStarted || isAlone || !life.started) return
    await this.#starting.run(async () => {
      await transport.start()
      this.#transportStarted = true
    })
  }

  async stop(): Promise<void> {
    await Promise.allSettled([this.#starting.current])
    if (!this.#transportStarted) return
    this.#transportStarted = false
    await this.#mesh.transport.stop()
  }
}
