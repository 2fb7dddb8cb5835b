import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import type { MeshService } from '../mesh-service.ts'

/** A device that is away for less will soon send its edits itself, which asks nobody for a confirmation. */
const AWAY_MS = 86_400_000

/**
 * Edits whose device is gone or away. No other device keeps them as edits, so one that lacks them can only take a
 * snapshot from whoever has them.
 */
export class OrphanedEdits {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Those that this device has and the peer lacks: origin to the last of them. */
  missedBy(peerId: string): Frontier {
    const { frontiers, authority } = this.#mesh
    if (!frontiers.hasGreeted(peerId)) return {}
    if (frontiers.awaitsData(peerId)) {
      // The owner gives all others their first data. An owner that has lost its own can take it only from a member, and
      // lacks also what its frontier names: it counts on from the number of its own edits that others have seen.
      return authority.isOwner(peerId) ? { ...frontiers.local } : {}
    }
    const orphaned = Object.entries(frontiers.aheadOf(peerId)).filter(([origin]) =>
      this.#isOrphaned(origin, peerId),
    )
    return { ...Object.fromEntries(orphaned), ...this.#lostBy(peerId) }
  }

  /** Those that this device is to offer the peer. */
  toOffer(peerId: string): Frontier {
    const missing = this.missedBy(peerId)
    return this.#fallsToOwner(peerId, missing) ? {} : missing
  }

  /**
   * One offer is enough, and the owner makes it if it can. A member's word on what it holds doesn't count: one that lies
   * could keep the edits from the peer.
   */
  #fallsToOwner(peerId: string, missing: Frontier): boolean {
    const { authority, peers, frontiers } = this.#mesh
    if (frontiers.hasLostEdits(peerId)) return false
    return peers.online().some(({ deviceId }) => {
      if (deviceId === peerId || !authority.isOwner(deviceId)) return false
      const holdsAll = Object.keys(missing).every((origin) => frontiers.holds(deviceId, origin))
      return frontiers.heedsGreetings(deviceId) && holdsAll
    })
  }

  /** The peer asks this very device for them. It has numbered its edits anew since, so its frontier doesn't tell. */
  #lostBy(peerId: string): Frontier {
    const { frontiers, incarnations } = this.#mesh
    const origin = frontiers.hasLostEdits(peerId) && incarnations.peerOrigin(peerId)
    return origin ? { [origin]: frontiers.local[origin] ?? 0 } : {}
  }

  #isOrphaned(origin: string, peerId: string): boolean {
    const { identity, incarnations, peers } = this.#mesh
    const author = incarnations.authorOf(origin)
    if (!author) return true
    const { deviceId, state } = author
    if (deviceId === identity.deviceId || deviceId === peerId) return false
    // The edits of a member's former incarnation go out again under the next.
    if (state === 'retired' && peers.has(deviceId)) return false
    return peers.awayMs(deviceId) > AWAY_MS
  }
}
