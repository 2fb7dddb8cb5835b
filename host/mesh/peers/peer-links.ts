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

const DIAL_PATIENCE_MS = 1_000

type Dependencies = MeshContext & {
  transport: SyncTransport
  transportTimeoutMs: number
  peers: MeshPeers
  authority: RemoteAuthority
  /** A dial has succeeded after its senders gave up on it. */
  onArrived(deviceId: string): void
}

const unreachable = () =>
  new MeshError('MESH_PEER_UNREACHABLE', 'Mesh peer is unreachable; retrying its direct route later')

/** The direct routes to the peers: starts the transport when it is first needed, dials, and sends. */
export class PeerLinks {
  readonly #deps: Dependencies
  readonly #starting = new SingleFlight<void>()
  readonly #dials = new KeyedFlights<void>()
  /** A connection carries messages one way, so a peer can be online without having been dialled. */
  readonly #dialled = new Set<string>()
  readonly #greeted = new Map<string, string>()
  readonly #overdueDials = new Set<string>()
  /** Connect knows members that this device doesn't: put back to a backup, it waits for their greetings. */
  awaitsStrangers = false
  #transportStarted = false

  constructor(deps: Dependencies) {
    this.#deps = deps
  }

  get transportStarted(): boolean {
    return this.#transportStarted
  }

  async ensureTransportStarted(): Promise<void> {
    const { life, peers, transport } = this.#deps
    const isAlone = peers.members.size === 0 && !this.awaitsStrangers
    if (this.#transportStarted || isAlone || !life.started) return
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

  /**
   * Takes a peer's word on where it can be dialled, and which run of its Mesh this is. True when what was sent to it
   * may be lost: it has only now started or learnt of this device, or no connection leads there.
   */
  noteGreeting(deviceId: string, { transport, run }: { transport: unknown; run: string }): boolean {
    this.#deps.peers.recipient(deviceId).transport = transport
    const earlier = this.#greeted.get(deviceId)
    this.#greeted.set(deviceId, run)
    // A connection to a killed process looks open, and swallows messages.
    if (earlier && earlier !== run && this.#dialled.has(deviceId)) this.#dropConnection(deviceId)
    return earlier !== run || !this.#dialled.has(deviceId)
  }

  /** `patienceMs` is what a slow line may need in addition. */
  async sendDirect(deviceId: string, message: MeshMessage, patienceMs = 0): Promise<void> {
    const { peers, authority, transport } = this.#deps
    const member = peers.recipient(deviceId)
    try {
      const mustWait = peers.dialDeferred(deviceId) || this.#overdueDials.has(deviceId)
      if (!this.#dialled.has(deviceId) && mustWait) throw unreachable()
      const { type } = message.envelope
      await authority.assertRemoteAuthority(deviceId, type)
      if (!this.#dialled.has(deviceId)) {
        await (member.online ? this.dialPeer(member) : this.#dialBriefly(member))
        await authority.assertRemoteAuthority(deviceId, type)
      }
      await this.#withTransportTimeout(
        'send',
        () => {
          authority.checkRemoteAuthority(deviceId)
          return transport.send(deviceId, message)
        },
        patienceMs,
      )
      peers.setOnline(deviceId, true)
    } catch (error) {
      if (!this.#dials.has(deviceId)) this.markPeerOffline(deviceId)
      throw error
    }
  }

  markPeerOffline(deviceId: string): void {
    this.#deps.peers.setOnline(deviceId, false)
    this.#dropConnection(deviceId)
  }

  async stop(): Promise<void> {
    await Promise.allSettled([this.#starting.current])
    if (!this.#transportStarted) return
    this.#transportStarted = false
    await this.#deps.transport.stop()
  }

  /** A device that is away costs a whole timeout, for which the messages to all others would wait too. */
  #dialBriefly(member: MeshPeer): Promise<void> {
    const { deviceId } = member
    const dial = this.dialPeer(member)
    dial.then(
      () => this.#overdueDials.delete(deviceId) && this.#deps.onArrived(deviceId),
      () => this.#overdueDials.delete(deviceId),
    )
    const giveUp = () => {
      this.#overdueDials.add(deviceId)
      return unreachable()
    }
    return runWithDeadline(() => dial, { ms: DIAL_PATIENCE_MS, error: giveUp })
  }

  #dropConnection(deviceId: string): void {
    this.#dialled.delete(deviceId)
    this.#deps.transport.invalidatePeer?.(deviceId)
  }

  #withTransportTimeout(
    step: 'connect' | 'send',
    action: () => Promise<unknown>,
    patienceMs = 0,
  ): Promise<unknown> {
    const ms = this.#deps.transportTimeoutMs + patienceMs
    const error = () =>
      new MeshError('MESH_TRANSPORT_TIMEOUT', `Mesh transport ${step} timed out after ${ms}ms`)
    return runWithDeadline(action, { ms, error })
  }
}
