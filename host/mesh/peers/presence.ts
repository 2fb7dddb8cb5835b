import { randomUUID } from 'node:crypto'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { peerSyncProtocol, syncCapability } from '../app-bridge/sync-capability.ts'
import type { PeerFrontiers } from '../catch-up/peer-frontiers.ts'
import type { MeshContext } from '../mesh-context.ts'
import type { Payload } from '../mesh-options.ts'
import type { SyncTransport } from '../transport/sync-transport.ts'
import type { MeshPeers } from './mesh-peers.ts'
import { meshMessage, type PeerLinks } from './peer-links.ts'

const PRESENCE_LIFETIME_MS = 60_000

type Dependencies = MeshContext & {
  transport: SyncTransport
  peers: MeshPeers
  links: PeerLinks
  frontiers: PeerFrontiers
  /** A peer that was out of reach can be sent to again. */
  onArrived(deviceId: string): void
}

/** Tells peers where this device is, what it speaks and how far its data is. Presence is never queued. */
export class Presence {
  readonly #deps: Dependencies
  readonly #run = randomUUID()

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  async sendPresence(presence: Payload = { online: true }): Promise<void> {
    for (const { deviceId } of this.#deps.peers.online()) {
      await this.#send(deviceId, presence).catch(this.#deps.report.noteError)
    }
  }

  async sendCapability(deviceId: string): Promise<void> {
    const { peers, transport, appBridge, appReady, currentGeneration } = this.#deps
    if (!peers.members.has(deviceId)) return
    const dataGeneration = currentGeneration()
    // The capability is worth sending without a frontier too.
    const frontier = appReady() ? await appBridge.frontier().catch(() => null) : null
    const iroh = transport.getLocalEndpointInfo()
    await this.#send(deviceId, {
      online: true,
      ...('endpointId' in iroh && { capabilities: { direct: { transport: { iroh }, run: this.#run } } }),
      ...(frontier && { dataGeneration, frontier }),
    })
  }

  async receive(senderId: string, payload: Payload): Promise<void> {
    const { peers, links, frontiers, currentGeneration, emit, onArrived } = this.#deps
    const wasCompatible = peers.compatible(senderId)
    const protocol = peerSyncProtocol(payload)
    const compatible = peers.recordCapability(senderId, protocol, 'signed-mesh')
    if (
      protocol === SYNC_PROTOCOL_VERSION &&
      payload.dataGeneration === currentGeneration() &&
      payload.frontier
    ) {
      frontiers.saveFrontier(senderId, payload.frontier)
    }
    emit('presence', { ...payload, deviceId: senderId })
    const { transport, run } = fields(fields(payload.capabilities).direct)
    const arrived = typeof run === 'string' && links.noteGreeting(senderId, { transport, run })
    try {
      if (arrived) await links.dialPeer(peers.recipient(senderId))
      if (arrived || (compatible && !wasCompatible)) await this.sendCapability(senderId)
    } catch {
      // The next refresh pass makes up for an answer that fails.
      return
    }
    if (arrived) onArrived(senderId)
  }

  async #send(deviceId: string, presence: Payload): Promise<void> {
    const { crypto, identity, links, now } = this.#deps
    const envelope = crypto.seal({
      type: 'presence',
      payload: { ...presence, capabilities: { ...fields(presence.capabilities), sync: syncCapability() } },
      senderIdentity: identity,
      expiresAt: new Date(now() + PRESENCE_LIFETIME_MS).toISOString(),
    })
    await links.sendDirect(deviceId, meshMessage(envelope))
  }
}
