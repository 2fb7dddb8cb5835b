import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { SingleFlight } from '../../core/async/single-flight.ts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { MeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import type { OutboxRow } from '../outbox/outbox-rows.ts'

export type MeshMessage = { kind: 'mesh-envelope'; envelope: MeshEnvelope }

export const meshMessage = (envelope: MeshEnvelope): MeshMessage => ({ kind: 'mesh-envelope', envelope })

const DIAL_PATIENCE_MS = 1_000
const DIAL_BACKOFF = { baseMs: 10_000, maxMs: 300_000 }
const CONNECT_FORGETS_MS = 90_000

const WINDOW = { first: 262_144, least: 131_072, most: 16 * 1_048_576 }
const QUICK_ANSWER_MS = 1_000
const SLOW_ANSWER_MS = 4_000
/** 100 kbit/s. What a slower line still carries is sent again. */
const SLOWEST_LINE_BYTES_PER_MS = 12.5

const endpointOf = (transport: unknown) => fields(fields(transport).iroh).endpointId

const unreachable = () =>
  new MeshError('MESH_PEER_UNREACHABLE', 'Mesh peer is unreachable; retrying its direct route later')

/**
 * The direct way to one peer: whether it can be reached, and how much is on its way.
 *
 * The first message to a peer dials it, and fails when that takes long; the dial goes on. After each dial that fails,
 * messages fail at once for a longer while, unless the peer is heard of. The outbox then leaves them in the mailbox.
 *
 * The peer gets only so much at once, and more the faster it answers: a slow line would otherwise carry the same
 * messages again and again, and hardly any new ones.
 */
export class PeerLink {
  readonly #mesh: MeshService
  readonly #deviceId: string
  #online = false
  /** A connection carries messages one way, so a peer can be online without having been dialled. */
  #dialled = false
  readonly #dials = new SingleFlight<void>()
  /** Turns the dial under way towards the peer's new endpoint. */
  #redirect = () => {}
  /** Its senders have given up on the dial that goes on. */
  #dialOverdue = false
  #failedDials = 0
  #dialAgainAt = 0
  /** The run of the peer's Mesh that has greeted last. */
  #run: string | null = null
  /** When the peer said goodbye, unless it has come back since. */
  #leftAtMs: number | null = null

  /** By message id, what the peer has been sent and has not answered yet. */
  readonly #unanswered = new Map<string, { type: string; bytes: number; sentAt: number; until: number }>()
  #window = WINDOW.first

  constructor(mesh: MeshService, deviceId: string) {
    this.#mesh = mesh
    this.#deviceId = deviceId
  }

  /** The last exchange went well, whoever began it. */
  get online(): boolean {
    return this.#online
  }

  /** For as long as Connect may still call it online. Afterwards Connect knows better: it may be back, and out of reach. */
  get hasJustLeft(): boolean {
    return this.#leftAtMs !== null && Math.abs(this.#mesh.now() - this.#leftAtMs) < CONNECT_FORGETS_MS
  }

  dial(): Promise<void> {
    const { transportLife, now } = this.#mesh
    return this.#dials.run(async () => {
      try {
        await transportLife.ensureTransportStarted()
        await this.#connect()
      } catch (error) {
        this.#dialAgainAt = now() + backOffMs(this.#failedDials, DIAL_BACKOFF)
        this.#failedDials += 1
        throw error
      }
      this.#dialled = true
      this.#forgetFailures()
    })
  }

  /** For a peer that has just greeted: a dial that was under way may have begun before the peer was there. */
  async dialBack(): Promise<void> {
    const underWay = this.#dials.current
    await (underWay ? underWay.catch(() => this.dial()) : this.dial())
  }

  /** `patienceMs` is what a slow line may need in addition. */
  async send(message: MeshMessage, patienceMs = 0): Promise<void> {
    const { remoteAuthority, transport, presence, defer, report } = this.#mesh
    const deviceId = this.#deviceId
    const { type } = message.envelope
    try {
      if (!this.#dialled && this.#mustWait) throw unreachable()
      await remoteAuthority.assertRemoteAuthority(deviceId, type)
      if (!this.#dialled) {
        await (this.#online ? this.dial() : this.#dialBriefly())
        await remoteAuthority.assertRemoteAuthority(deviceId, type)
        // The peer may know only a connection to an earlier run, which swallows its answers.
        if (type !== 'presence') defer(() => presence.sendCapability(deviceId), report.noteError)
      }
      const send = () => {
        remoteAuthority.checkRemoteAuthority(deviceId)
        return transport.send(deviceId, message)
      }
      await this.#withTimeout('send', send, patienceMs)
      this.markOnline()
    } catch (error) {
      if (!this.#dials.current) this.markOffline()
      throw error
    }
  }

  /**
   * Takes the peer's word on where it can be dialled, and which run of its Mesh this is. True when what was sent to it
   * may be lost: it has only now started or learnt of this device, or no connection leads there.
   */
  noteGreeting({ transport, run }: { transport: unknown; run: string }): boolean {
    const peer = this.#mesh.peers.recipient(this.#deviceId)
    const hasMoved = endpointOf(peer.transport) !== endpointOf(transport)
    peer.transport = transport
    // One that has joined again greets while its old endpoint is still dialled, which takes a whole timeout.
    if (hasMoved && this.#dials.current) this.#redirect()
    const earlier = this.#run
    this.#run = run
    // A connection to a killed process looks open, and swallows messages.
    if (earlier && earlier !== run && this.#dialled) this.#dropConnection()
    return earlier !== run || !this.#dialled
  }

  markOnline(): void {
    this.#online = true
    this.#leftAtMs = null
    this.#forgetFailures()
  }

  markOffline(): void {
    this.#online = false
    this.#dropConnection()
  }

  noteGoodbye(): void {
    this.markOffline()
    this.#leftAtMs = this.#mesh.now()
  }

  /** Edits wait for all that is on its way. */
  get isFullForEdits(): boolean {
    return this.#bytesOnTheWay() >= this.#window
  }

  /** The rest doesn't wait for edits: the peer may answer those only once it has its first data or a new version. */
  get isFull(): boolean {
    return this.#bytesOnTheWay({ withEdits: false }) >= this.#window
  }

  /** Returns how long the line may need for this message and all before it. */
  noteSending({ id, type, envelopeJson }: OutboxRow): number {
    const bytes = envelopeJson.length
    const patienceMs = Math.ceil((this.#bytesOnTheWay() + bytes) / SLOWEST_LINE_BYTES_PER_MS)
    const sentAt = this.#mesh.now()
    this.#unanswered.set(id, { type, bytes, sentAt, until: sentAt + patienceMs })
    return patienceMs
  }

  /** True when the peer can be sent more only now. */
  noteAnswer(id: string): boolean {
    const message = this.#unanswered.get(id)
    if (!message) return false
    const full = () => Number(this.isFull) + Number(this.isFullForEdits)
    const before = full()
    const took = this.#mesh.now() - message.sentAt
    if (took < QUICK_ANSWER_MS) this.#window = Math.min(2 * this.#window, WINDOW.most)
    if (took > SLOW_ANSWER_MS) this.#window = Math.max(this.#window / 2, WINDOW.least)
    this.#unanswered.delete(id)
    return full() < before
  }

  /** The connection is gone, and all that was on its way. */
  forgetSent(): void {
    this.#unanswered.clear()
    this.#window = WINDOW.first
  }

  get #mustWait(): boolean {
    return this.#dialOverdue || isBackedOff(this.#dialAgainAt, this.#mesh.now(), DIAL_BACKOFF)
  }

  /** A device that is away costs a whole timeout, for which the messages to all others would wait too. */
  #dialBriefly(): Promise<void> {
    const dial = this.dial()
    const ended = () => {
      const wasOverdue = this.#dialOverdue
      this.#dialOverdue = false
      return wasOverdue
    }
    dial.then(() => ended() && this.#mesh.presence.welcome(this.#deviceId), ended)
    const giveUp = () => {
      this.#dialOverdue = true
      return unreachable()
    }
    return runWithDeadline(() => dial, { ms: DIAL_PATIENCE_MS, error: giveUp })
  }

  async #connect(): Promise<void> {
    const { life, peers, transport } = this.#mesh
    const connect = async () => {
      // The transport would start itself for the dial.
      if (!life.started) throw new MeshError('MESH_PEER_UNREACHABLE', 'Mesh is not running')
      await this.#withTimeout('connect', () => transport.connect(peers.recipient(this.#deviceId)))
    }
    const moved = Promise.withResolvers<'moved'>()
    this.#redirect = () => {
      // Once for each dial: a peer that moved all the time would hold up the refresh pass for ever.
      this.#redirect = () => {}
      this.#dropConnection()
      moved.resolve('moved')
    }
    if ((await Promise.race([connect(), moved.promise])) === 'moved') await connect()
  }

  #bytesOnTheWay({ withEdits = true } = {}): number {
    const now = this.#mesh.now()
    let total = 0
    for (const [id, { type, bytes, sentAt, until }] of this.#unanswered) {
      // Lost, or from before the clock was set back.
      if (now >= until || now < sentAt) this.#unanswered.delete(id)
      else if (withEdits || type !== 'operations') total += bytes
    }
    return total
  }

  #forgetFailures(): void {
    this.#failedDials = 0
    this.#dialAgainAt = 0
  }

  #dropConnection(): void {
    this.#dialled = false
    this.#mesh.transport.invalidatePeer?.(this.#deviceId)
  }

  #withTimeout(step: 'connect' | 'send', action: () => Promise<unknown>, patienceMs = 0): Promise<unknown> {
    const ms = this.#mesh.settings.transportTimeoutMs + patienceMs
    const error = () =>
      new MeshError('MESH_TRANSPORT_TIMEOUT', `Mesh transport ${step} timed out after ${ms}ms`)
    return runWithDeadline(action, { ms, error })
  }
}

/** The transport that all links share. It starts when there is somebody to reach, and ends with the Mesh. */
export class TransportLife {
  readonly #mesh: MeshService
  readonly #starting = new SingleFlight<void>()
  /** Connect knows members that this device doesn't: put back to a backup, it waits for their greetings. */
  awaitsStrangers = false
  #started = false

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  get started(): boolean {
    return this.#started
  }

  async ensureTransportStarted(): Promise<void> {
    const { life, peers, transport } = this.#mesh
    const isAlone = peers.count === 0 && !this.awaitsStrangers
    if (this.#started || isAlone || !life.started) return
    await this.#starting.run(async () => {
      await transport.start()
      this.#started = true
    })
  }

  async stop(): Promise<void> {
    await Promise.allSettled([this.#starting.current])
    if (!this.#started) return
    this.#started = false
    await this.#mesh.transport.stop()
  }
}
