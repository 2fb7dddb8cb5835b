import type { MeshService } from '../mesh-service.ts'

const WINDOW = { first: 262_144, least: 131_072, most: 16 * 1_048_576 }
const QUICK_ANSWER_MS = 1_000
const SLOW_ANSWER_MS = 4_000
/** 100 kbit/s. What a slower line still carries is sent again. */
const SLOWEST_LINE_BYTES_PER_MS = 12.5

type Sent = { bytes: number; sentAt: number; until: number }

/**
 * What peers have been sent and have not answered yet. Each peer gets only so much at once, and more the faster it
 * answers: a slow line would otherwise carry the same messages again and again, and hardly any new ones.
 */
export class InFlight {
  readonly #mesh: MeshService
  readonly #peers = new Map<string, { window: number; sent: Map<string, Sent> }>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  isFull(peerId: string): boolean {
    const peer = this.#peers.get(peerId)
    return peer !== undefined && this.#bytes(peer.sent) >= peer.window
  }

  full(): string[] {
    return [...this.#peers.keys()].filter((peerId) => this.isFull(peerId))
  }

  /** Returns how long the line may need for this message and all before it. */
  add(peerId: string, id: string, bytes: number): number {
    const { sent } = this.#peers.getOrInsertComputed(peerId, () => ({
      window: WINDOW.first,
      sent: new Map(),
    }))
    const patienceMs = Math.ceil((this.#bytes(sent) + bytes) / SLOWEST_LINE_BYTES_PER_MS)
    const sentAt = this.#mesh.now()
    sent.set(id, { bytes, sentAt, until: sentAt + patienceMs })
    return patienceMs
  }

  /** True when the peer can be sent more only now. */
  answered(peerId: string, id: string): boolean {
    const peer = this.#peers.get(peerId)
    const message = peer?.sent.get(id)
    if (!peer || !message) return false
    const wasFull = this.isFull(peerId)
    const took = this.#mesh.now() - message.sentAt
    if (took < QUICK_ANSWER_MS) peer.window = Math.min(2 * peer.window, WINDOW.most)
    if (took > SLOW_ANSWER_MS) peer.window = Math.max(peer.window / 2, WINDOW.least)
    peer.sent.delete(id)
    return wasFull && !this.isFull(peerId)
  }

  /** The connection is gone, and all that was on its way. */
  forget(peerId: string): void {
    this.#peers.delete(peerId)
  }

  #bytes(sent: Map<string, Sent>): number {
    const now = this.#mesh.now()
    let total = 0
    for (const [id, { bytes, sentAt, until }] of sent) {
      // Lost, or from before the clock was set back.
      if (now >= until || now < sentAt) sent.delete(id)
      else total += bytes
    }
    return total
  }
}
