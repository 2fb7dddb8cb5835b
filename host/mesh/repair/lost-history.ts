import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { MeshContext } from '../mesh-context.ts'
import type { MeshPeers } from '../peers/mesh-peers.ts'

const HEEDED_AGAIN_MS = 7 * 86_400_000

type Dependencies = MeshContext & { peers: MeshPeers }

/**
 * A device whose disk was set back learns it from a peer that holds later edits of it. The app then gives its edits new
 * numbers, for which each other device may have to confirm a repair. A claim can be false, so a member that has caused
 * this once is not heeded for a week, unless nobody else would pay for it.
 */
export class LostHistory {
  readonly #deps: Dependencies

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  heeds(peerId: string): boolean {
    const { db, crypto, peers, now } = this.#deps
    if (peers.members.size === 1 || crypto.members.get(peerId)?.role === 'owner') return true
    const lastAt = db.meta(`lost-history:${peerId}`)
    return lastAt === null || Math.abs(now() - timestampMs(lastAt)) > HEEDED_AGAIN_MS
  }

  noteRenumbered(peerId: string): void {
    const { db, quarantine, timestamp } = this.#deps
    db.setMeta(`lost-history:${peerId}`, timestamp())
    quarantine({ senderId: peerId, envelope: null, reason: 'claimed-later-edits-of-this-device' })
  }
}
