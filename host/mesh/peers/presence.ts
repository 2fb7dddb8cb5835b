import { randomUUID } from 'node:crypto'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { type Frontier, SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { withDeadline } from '../../core/async/deadline.ts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import { peerSyncProtocol, syncCapability } from '../app-bridge/sync-capability.ts'
import { lacks, toldPastHoles } from '../catch-up/peer-frontiers.ts'
import type { Payload } from '../mesh-context.ts'
import type { MeshService } from '../mesh-service.ts'
import { makeOutboxDue } from '../outbox/outbox-rows.ts'
import { meshMessage } from './peer-link.ts'

const PRESENCE_LIFETIME_MS = 60_000
const GOODBYE_PATIENCE_MS = 500
const MAX_WAITING_NOTICES = 100
/** Apps restart often, and each greeting waits in the mailbox for days. */
const LEAVE_AGAIN_MS = { inNewRun: 3_600_000, inSameRun: 86_400_000 }

/**
 * Tells peers where this device is, what it speaks and how far its data is. What they then send follows from that
 * alone, so it is said again at each start and in each pass, and never queued.
 */
export class Presence {
  readonly #mesh: MeshService
  #run = randomUUID()
  /** How far this device has said that it is. */
  #told: { dataGeneration: number; frontier: Frontier } = { dataGeneration: 0, frontier: {} }
  readonly #left = new Set<string>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** From the next greeting on, the peers send again what this device has not answered. */
  beginRun(): void {
    this.#run = randomUUID()
  }

  async sendPresence(presence: Payload = { online: true }): Promise<void> {
    const { peers, report } = this.#mesh
    await Promise.all(
      peers.online().map(({ deviceId }) => this.#send(deviceId, presence).catch(report.noteError)),
    )
  }

  /** Connect and the peers notice only after a while that a device has gone without a word. */
  async sayGoodbye(): Promise<void> {
    await withDeadline(this.sendPresence({ online: false }), GOODBYE_PATIENCE_MS, 'Goodbye').catch(() => {
      // Nobody waits for it.
    })
  }

  async sendCapability(deviceId: string): Promise<void> {
    const { peers, transport } = this.#mesh
    if (!peers.has(deviceId)) return
    const { scope, ...data } = await this.#data(deviceId)
    const iroh = transport.getLocalEndpointInfo()
    await this.#send(deviceId, {
      online: true,
      capabilities: {
        ...('endpointId' in iroh && { direct: { transport: { iroh }, run: this.#run } }),
        data,
      },
      ...scope,
    })
  }

  async greetOnline(): Promise<void> {
    const { peers, report } = this.#mesh
    await Promise.all(
      peers.online().map(({ deviceId }) => this.sendCapability(deviceId).catch(report.noteError)),
    )
  }

  /** Greets a device that is out of reach through the mailbox: the two may never be on together. */
  async leaveGreeting(deviceId: string): Promise<void> {
    const { db, connect, crypto, identity, peers, shapes, now } = this.#mesh
    const key = `greeting-left:${deviceId}`
    const pause = this.#left.has(deviceId) ? LEAVE_AGAIN_MS.inSameRun : LEAVE_AGAIN_MS.inNewRun
    if (!connect?.mailboxDelivery() || Math.abs(now() - Number(db.meta(key) ?? 0)) < pause) return
    if (!peers.compatible(deviceId) || !shapes.activeForPeer(deviceId)) return
    const { scope, ...data } = await this.#data(deviceId)
    if (!scope) return
    const payload = {
      ...scope,
      syncProtocol: SYNC_PROTOCOL_VERSION,
      requiredShape: shapes.currentScope() ?? undefined,
      operations: [],
      capabilities: { direct: { run: this.#run }, data },
    }
    const envelope = crypto.seal({ type: 'operations', payload, senderIdentity: identity, introduced: true })
    await connect.uploadMailbox({ recipientDeviceId: deviceId, envelope, idempotencyKey: envelope.id })
    this.#left.add(deviceId)
    db.unsynced(() => db.setMeta(key, String(now())))
  }

  async receive(envelope: MeshEnvelope, payload: Payload): Promise<void> {
    const { peers, frontiers, generations, shapes, catchUp, report, currentGeneration, defer } = this.#mesh
    const { senderDeviceId: senderId } = envelope
    if (payload.online === false) {
      peers.get(senderId)?.link.noteGoodbye()
      this.#mesh.emit('presence', { ...payload, deviceId: senderId })
      return
    }
    const wasCompatible = peers.compatible(senderId)
    const protocol = peerSyncProtocol(payload)
    const compatible = peers.recordCapability(senderId, protocol, 'signed-mesh')
    if (
      protocol === SYNC_PROTOCOL_VERSION &&
      payload.dataGeneration === currentGeneration() &&
      payload.frontier
    ) {
      frontiers.takeGreeting(envelope, payload)
    }
    frontiers.noteAwaited(envelope, payload)
    const { awaited, closed } = fields(fields(payload.capabilities).data)
    if (awaited === true && !payload.frontier) shapes.noteWithout(senderId, envelope.createdAt)
    if (payload.dataGeneration === currentGeneration())
      this.#learn(senderId, fields(fields(payload.capabilities).data))
    else if (Number(payload.dataGeneration) < currentGeneration())
      defer(() => generations.vouchTo(senderId), report.noteError)
    if (peers.noteClosed(senderId, closed)) catchUp.resume(senderId)
    defer(() => catchUp.supplyAwaited(senderId), report.noteError)
    this.#mesh.emit('presence', { ...payload, deviceId: senderId })
    const { transport, run } = fields(fields(payload.capabilities).direct)
    const arrived = typeof run === 'string' && peers.recipient(senderId).link.noteGreeting({ transport, run })
    try {
      if (arrived) await peers.recipient(senderId).link.dialBack()
      if (arrived || (compatible && !wasCompatible)) await this.sendCapability(senderId)
    } catch {
      // The next refresh pass makes up for an answer that fails.
      return
    }
    if (arrived) this.welcome(senderId)
  }

  /** A peer that was out of reach can be sent to again. */
  welcome(peerId: string): void {
    const { db, peers, catchUp, files, report, now, defer } = this.#mesh
    defer(() => {
      peers.get(peerId)?.link.forgetSent()
      makeOutboxDue(db, peerId, now())
      // A backup may have taken from the peer what this device told it in the present generation. A peer that greets
      // anew all the time, and takes nothing, must not fill the queue of all with it.
      if (db.count("outbox_index WHERE peer_id = ? AND type = 'sync-control'", peerId) < MAX_WAITING_NOTICES)
        this.introduceSelf(peerId).catch(report.noteError)
      catchUp.resume(peerId)
      return files?.reconcile().catch(report.noteError)
    })
  }

  /** Says under which incarnation this device writes, and which Shape it runs. */
  async introduceSelf(deviceId: string): Promise<void> {
    const { shapes, identities, announcements, currentGeneration } = this.#mesh
    if (!shapes.localAttestation() && currentGeneration() === 1) return
    if (identities.settled()) await identities.announceReplicaIncarnation(deviceId)
    await announcements.announceLocalShapeActivation(deviceId)
  }

  /** Takes from a greeting what the peer's own messages about it may have failed to tell. */
  #learn(peerId: string, { origin, shape, records }: Payload): void {
    const { incarnations, identities, sameRecords, shapes, report } = this.#mesh
    sameRecords.noteTold(peerId, records)
    try {
      if (typeof origin === 'string' && incarnations.peerOrigin(peerId) === null)
        identities.registerReplicaIncarnation(peerId, origin)
      // What is known of the peer may be from before a backup of this device.
      const isKnown = shapes.peerState(peerId)?.shapeId === fields(shape).shapeId
      if (shape && !(isKnown && shapes.activeForPeer(peerId))) shapes.record(peerId, shape, { greeted: true })
    } catch (error) {
      report.noteError(error)
    }
  }

  /**
   * How far the data is, whether the first is still to come, and whether edits can be taken now: not while an owner has
   * changed the app and not shared that yet, nor from a device that was away for so long that it may need a repair. It is
   * as much as anybody can tell without the app.
   */
  async #data(deviceId: string) {
    const { appBridge, appReady, handlers, incarnations, peers, shapes, lostHistory, currentGeneration } =
      this.#mesh
    const records = this.#mesh.sameRecords.toTell ?? undefined
    const dataGeneration = currentGeneration()
    await this.#mesh.prepareShapeScope()
    const closed = shapes.localUnverified() || peers.repairRequired(deviceId)
    const status = appReady() ? await appBridge.syncStatus?.().catch(() => null) : null
    if (!status) return { awaited: handlers.initialEnrollmentPending?.() || undefined, closed, scope: null }
    const { frontier, receiptState } = status
    // Only the first greeting of a run lowers what peers know of this device.
    if (this.#told.dataGeneration === dataGeneration && lacks(frontier, this.#told.frontier)) this.beginRun()
    this.#told = { dataGeneration, frontier }
    const self = {
      origin: incarnations.localOrigin(),
      shape: shapes.localAttestation() ?? undefined,
    }
    const lost = lostHistory.isWith(deviceId) || undefined
    const sparse = toldPastHoles(receiptState.sparse)
    return { ...self, awaited: status.waiting, lost, closed, sparse, records, scope: this.#told }
  }

  async #send(deviceId: string, presence: Payload): Promise<void> {
    const { crypto, identity, peers, now } = this.#mesh
    const envelope = crypto.seal({
      type: 'presence',
      payload: { ...presence, capabilities: { ...fields(presence.capabilities), sync: syncCapability() } },
      senderIdentity: identity,
      expiresAt: new Date(now() + PRESENCE_LIFETIME_MS).toISOString(),
      introduced: true,
    })
    await peers.sendDirect(deviceId, meshMessage(envelope))
  }
}
