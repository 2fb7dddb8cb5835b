import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshService } from '../mesh-service.ts'

const HEEDED_AGAIN_MS = 7 * 86_400_000

/**
 * A device whose disk was set back learns it from a peer that holds later edits of it. The app then gives its edits new
 * numbers, for which each other device may have to confirm a repair. A claim can be false, so a member that has caused
 * this once is not heeded for a week, unless nobody else would pay for it. The lost edits come back with that peer's
 * snapshot, for which this device asks in its greetings.
 */
export class LostHistory {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  heeds(peerId: string): boolean {
    const { db, crypto, peers, now } = this.#mesh
    if (peers.members.size === 1 || crypto.members.get(peerId)?.role === 'owner') return true
    const lastAt = db.meta(`lost-history:${peerId}`)
    return lastAt === null || Math.abs(now() - timestampMs(lastAt)) > HEEDED_AGAIN_MS
  }

  noteRenumbered(peerId: string): void {
    const { db, quarantine, timestamp, currentGeneration } = this.#mesh
    db.setMeta(`lost-history:${peerId}`, timestamp())
    db.setMeta(`lost-edits:${peerId}`, String(currentGeneration()))
    quarantine({ senderId: peerId, envelope: null, reason: 'claimed-later-edits-of-this-device' })
  }

  /** True while the peer has edits of this device that are still lost here. */
  isWith(peerId: string): boolean {
    const { db, currentGeneration } = this.#mesh
    return db.meta(`lost-edits:${peerId}`) === String(currentGeneration())
  }

  noteReturned(peerId: string): void {
    this.#mesh.db.setMeta(`lost-edits:${peerId}`, null)
  }
}
