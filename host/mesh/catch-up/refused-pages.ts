import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import type { MeshService } from '../mesh-service.ts'

const BACK_OFF = { baseMs: 60_000, maxMs: 3_600_000 }

/** `place` is where the peer stands in this device's history: the page after it grows, but is the same page. */
type Refusal = { place: string; count: number; until: number }

/** Catch-up pages that didn't get through. Each is tried again ever more rarely, until the peer has moved on. */
export class RefusedPages {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** True for the first refusal of this page. */
  note(peerId: string): boolean {
    const count = this.#current(peerId)?.count ?? 0
    const until = this.#mesh.now() + backOffMs(count, BACK_OFF)
    this.#store(peerId, { place: this.#place(peerId), count: count + 1, until })
    return count === 0
  }

  backedOff(peerId: string): boolean {
    return isBackedOff(this.#current(peerId)?.until ?? 0, this.#mesh.now(), BACK_OFF)
  }

  /** Allows one try at once, when the reason for the refusal may be gone. */
  retryNow(peerId: string): void {
    const refusal = this.#current(peerId)
    if (refusal) this.#store(peerId, { ...refusal, until: 0 })
  }

  #current(peerId: string): Refusal | null {
    const refusal: Refusal | null = JSON.parse(this.#mesh.db.meta(`refused-page:${peerId}`) ?? 'null')
    return refusal?.place === this.#place(peerId) ? refusal : null
  }

  #store(peerId: string, refusal: Refusal): void {
    this.#mesh.db.setMeta(`refused-page:${peerId}`, JSON.stringify(refusal))
  }

  #place(peerId: string): string {
    return `${this.#mesh.incarnations.localOrigin()}:${this.#mesh.frontiers.confirmed(peerId)}`
  }
}
