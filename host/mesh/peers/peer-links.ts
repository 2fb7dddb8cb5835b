import { runWithDeadline } from '../../core/async/deadline.ts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import type { MeshContext } from '../mesh-context.ts'
import { MeshError } from '../mesh-error.ts'
import type { SyncTransport } from '../transport/sync-transport.ts'
import type { MeshPeer, MeshPeers } from './mesh-peers.ts'
import type { RemoteAuthority } from './remote-authority.ts'

export type MeshMessage = { kind: 'mesh-envelope'; envelope: MeshEnvelope }

export const meshMessage = (envelope: MeshEnvelope): MeshMessage => ({ kind: 'mesh-envelope', envelope })

type Dependencies = MeshContext & {
  transport: SyncTransport
  transportTimeoutMs: number
  peers: MeshPeers
  authority: RemoteAuthority
}

/** The direct routes to the peers: starts the transport when it is first needed, dials, and sends. */
export class PeerLinks {
  readonly #deps: Dependencies
  readonly #starting = new SingleFlight<void>()
  readonly #dials = new KeyedFlights<void>()
  /** A connection carries messages one way, so a peer can be online without having been dialled. */
  readonly #dialled = new Set<string>()
  #transportStarted = false

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  get transportStarted(): boolean {
    return this.#transportStarted
  }

  async ensureTransportStarted(): Promise<void> {
    const { life, peers, transport } = this.#deps
    if (this.#transportStarted || peers.members.size === 0 || !life.started) return
    await this.#starting.run(async () => {
      await transport.start()
      this.#transportStarted = true
    })
  }

  dialPeer(member: MeshPeer): Promise<void> {
    const { life, peers, transport } = this.#deps
    return this.#dials.run(member.deviceId, async () => {
      try {
        await this.ensureTransportStarted()
        // The transport would start itself for the dial.
        if (!life.started) throw new MeshError('MESH_PEER_UNREACHABLE', 'Mesh is not running')
        await this.#withTransportTimeout('connect', () => transport.connect(member))
      } catch (error) {
        peers.noteDialFailed(member.deviceId)
        throw error
      }
      peers.noteReachable(member.deviceId)
      this.#dialled.add(member.deviceId)
    })
  }

  async sendDirect(deviceId: string, message: MeshMessage): Promise<void> {
    const { peers, authority, transport } = this.#deps
    const member = peers.recipient(deviceId)
    try {
      if (!this.#dialled.has(deviceId) && peers.dialDeferred(deviceId)) {
        throw new MeshError(
          'MESH_PEER_UNREACHABLE',
          'Mesh peer is unreachable; retrying its direct route later',
        )
      }
      await authority.assertRemoteAuthority(deviceId)
      if (!this.#dialled.has(deviceId)) {
        await this.dialPeer(member)
        await authority.assertRemoteAuthority(deviceId)
      }
      await this.#withTransportTimeout('send', () => {
        authority.checkRemoteAuthority(deviceId)
        return transport.send(deviceId, message)
      })
      peers.setOnline(deviceId, true)
    } catch (error) {
      if (!this.#dials.has(deviceId)) this.markPeerOffline(deviceId)
      throw error
    }
  }

  markPeerOffline(deviceId: string): void {
    this.#deps.peers.setOnline(deviceId, false)
    this.#dialled.delete(deviceId)
    this.#deps.transport.invalidatePeer?.(deviceId)
  }

  async stop(): Promise<void> {
    await Promise.allSettled([this.#starting.current])
    if (!this.#transportStarted) return
    this.#transportStarted = false
    await this.#deps.transport.stop()
  }

  #withTransportTimeout(step: 'connect' | 'send', action: () => Promise<unknown>): Promise<unknown> {
    const ms = this.#deps.transportTimeoutMs
    const error = () =>
      new MeshError('MESH_TRANSPORT_TIMEOUT', `Mesh transport ${step} timed out after ${ms}ms`)
    return runWithDeadline(action, { ms, error })
  }
}
