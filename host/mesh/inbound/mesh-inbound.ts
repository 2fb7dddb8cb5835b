import { fields, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { type Frontier, SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import { CoalescedRun } from '../../core/async/coalesced-run.ts'
import { stableStringify } from '../../core/canonical-json.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import {
  checkedEnvelope,
  invalidEnvelope,
  type MeshEnvelope,
} from '../../membership/envelopes/mesh-envelope.ts'
import type { Payload } from '../mesh-context.ts'
import { isMeshRejected, meshRejected } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { InboundReplay, type ReplayCounts } from './inbound-replay.ts'
import {
  COMMITTED_INBOUND_STATES,
  DURABLE_INBOUND_TYPES,
  INBOUND_BUSY,
  INBOUND_FULL,
  type InboundRow,
  type Verdict,
  wasBroken,
} from './inbound-rows.ts'
import { LOCAL_SHAPE_UNVERIFIED, OperationsHandler } from './operations-handler.ts'
import { SyncControl } from './sync-control.ts'

/** `replay`: the stored row itself. `mailbox`: a further copy of a message that was admitted before. */
export type Route = 'direct' | 'mailbox' | 'replay'

/** `prior` is the stored row of a message that had been admitted before. */
export type Admitted = { payload: Payload; prior: InboundRow | null }

const conflict = (message: string) => meshRejected('MESH_DELIVERY_CONFLICT', message)

/** The receiving half. A durable message is stored, applied at most once, and answered until the answer arrives. */
export class MeshInbound {
  readonly #mesh: MeshService
  readonly #operations: OperationsHandler
  readonly #syncControl: SyncControl
  readonly #replay: InboundReplay
  #adoptedPolicy: string | null = null
  readonly #replays = new CoalescedRun(() => this.replayInbound())

  constructor(mesh: MeshService) {
    this.#mesh = mesh
    this.#operations = new OperationsHandler(mesh)
    this.#syncControl = new SyncControl(mesh)
    this.#replay = new InboundReplay(mesh)
  }

  /** Says that something has changed for which messages may be waiting. */
  wake(): void {
    this.#replay.wakes += 1
  }

  replayInbound(): Promise<ReplayCounts> {
    return this.#replay.run()
  }

  /** For a change that messages were waiting for. */
  replaySoon(): void {
    this.wake()
    this.#mesh.defer(() => this.#replays.run())
  }

  async receiveEnvelope(
    message: unknown,
    peerId = 'mailbox',
    route: Route = 'direct',
  ): Promise<Verdict | undefined> {
    const { life, inboundRows: rows, report } = this.#mesh
    if (fields(message).kind !== 'mesh-envelope') return
    const envelope = checkedEnvelope(fields(message).envelope)
    const wakes = this.#replay.wakes
    try {
      await this.#meetStranger(envelope, peerId)
      return await this.#dispatch(envelope, peerId, route)
    } finally {
      if (!life.stopping) {
        if (this.#replay.wakes !== wakes) rows.makeDue(envelope)
        if (route === 'direct' && DURABLE_INBOUND_TYPES.has(envelope.type)) report.settle(report.lastError)
      }
    }
  }

  async #dispatch(envelope: MeshEnvelope, peerId: string, route: Route): Promise<Verdict | undefined> {
    const admitted = await this.#admit(envelope, route).catch(async (error) => {
      // Only a member's signed message gets this far, and unanswered it would be sent for ever.
      if (hasErrorCode(error, 'MESH_DELIVERY_CONFLICT') && DURABLE_INBOUND_TYPES.has(envelope.type)) {
        await this.#mesh.outbox.sendAck(envelope, { outcome: 'rejected', code: 'MESH_DELIVERY_CONFLICT' })
      }
      throw error
    })
    if ('outcome' in admitted) return admitted
    const { payload, prior } = admitted
    if (envelope.type === 'mailbox') return
    if (envelope.type === 'presence' || envelope.type === 'ack') {
      await (envelope.type === 'ack'
        ? this.#mesh.outbox.receiveAck(envelope, payload)
        : this.#mesh.presence.receive(envelope, payload))
      return { outcome: 'committed' }
    }
    if (prior?.state === 'rejected' && !wasBroken(prior.lastError)) this.#mesh.inboundRows.judgeAnew(envelope)
    else if (prior && prior.state !== 'received') return this.#answerAgain(envelope, payload, prior)
    const verdict = await this.#handle(envelope, payload, peerId)
    if (prior && route === 'direct') await this.#slowDown(envelope, verdict)
    return this.#answer(envelope, verdict)
  }

  /** Opens a message and stores it. One that doesn't open leaves no trace here: any stranger can send such a thing. */
  async #admit(envelope: MeshEnvelope, route: Route): Promise<Admitted | Verdict> {
    const { inboundRows: rows, peers, remoteAuthority, authority } = this.#mesh
    const text = JSON.stringify(envelope)
    const replayed = route === 'replay' ? rows.get(envelope) : undefined
    if (route === 'replay' && replayed?.envelopeJson !== text) {
      throw new Error('Historical Mesh replay requires the exact persisted local record')
    }
    if (replayed?.admittedAt) remoteAuthority.checkRemoteAuthority(envelope.senderDeviceId)
    else await remoteAuthority.assertRemoteAuthority(envelope.senderDeviceId, envelope.type)
    if (envelope.keyEpoch > authority.workspace.epoch) remoteAuthority.noteNewerKey()
    const payload = await this.#open(envelope, route)

    // Nothing is awaited from here on, so the row stays as it is read.
    const stored = rows.get(envelope)
    if (route === 'replay' && stored?.envelopeJson !== text)
      return { outcome: 'retryable', code: 'INBOUND_RECORD_CHANGED' }
    if (stored?.admittedAt) {
      if (stored.envelopeJson !== text) this.#assertSameMessage(stored, envelope, payload)
    } else if (stored) {
      if (stored.type !== envelope.type)
        throw conflict('Mesh delivery identity conflicts with its pending record')
      if (stored.envelopeJson !== text || stored.state === 'rejected') {
        if (!rows.hasRoom(envelope, text, stored)) return INBOUND_FULL
        rows.replaceUnadmitted(envelope, text)
      }
      rows.admit(envelope)
    }
    // Whoever left a message in the mailbox may be off by now, and answering it directly would take a whole timeout.
    if (route === 'direct') peers.get(envelope.senderDeviceId)?.link.markOnline()
    else if (payload.syncProtocol === SYNC_PROTOCOL_VERSION)
      peers.noteMail(envelope.senderDeviceId, envelope.createdAt)
    if (!stored && DURABLE_INBOUND_TYPES.has(envelope.type)) {
      if (!rows.hasRoom(envelope, text)) return INBOUND_FULL
      rows.insert(envelope, text, true)
    }
    return { payload, prior: stored?.admittedAt ? stored : null }
  }

  async #open(envelope: MeshEnvelope, route: Route): Promise<Payload> {
    const { crypto, identity, handlers } = this.#mesh
    // An envelope names no recipient, so whoever carries one can hand it back. It could never be answered.
    if (envelope.senderDeviceId === identity.deviceId) throw invalidEnvelope('Mesh envelope scope is invalid')
    const admittedAt = this.#admissionTime(envelope, route)
    const { payload } = crypto.open(envelope, { admittedAt, allowExpiredPersisted: admittedAt !== null })
    const policy = envelope.deliveryPolicy
    if (policy && policy.signature !== this.#adoptedPolicy) {
      await handlers.deliveryPolicy?.(policy)
      this.#adoptedPolicy = policy.signature
    }
    return fields(payload)
  }

  /** A message that was in time once stays readable when its envelope has expired. */
  #admissionTime(envelope: MeshEnvelope, route: Route): string | null {
    const stored = route === 'direct' ? undefined : this.#mesh.inboundRows.get(envelope)
    if (!stored?.admittedAt) return null
    if (route === 'replay') return stored.admittedAt
    const expired = timestampMs(envelope.expiresAt) <= this.#mesh.now()
    return expired && COMMITTED_INBOUND_STATES.includes(stored.state) ? envelope.createdAt : null
  }

  #assertSameMessage(
    { envelopeJson, admittedAt }: InboundRow,
    envelope: MeshEnvelope,
    payload: Payload,
  ): void {
    const first = this.#mesh.crypto.open(checkedEnvelope(JSON.parse(envelopeJson)), {
      admittedAt,
      allowExpiredPersisted: true,
    })
    // A batch's id stands for its operations. When they are batched again, the sender's frontier has moved on.
    const content = (value: unknown) =>
      stableStringify(envelope.type === 'operations' ? { ...fields(value), frontier: null } : fields(value))
    if (first.envelope.type !== envelope.type || content(first.payload) !== content(payload)) {
      throw conflict('Mesh delivery identity conflicts with its admitted payload')
    }
  }

  /**
   * Programs that don't heed greetings send all edits again every half minute while this device can't take any. A refusal
   * makes them try ever more rarely. What has come stays here, and is applied when it can be.
   */
  async #slowDown(envelope: MeshEnvelope, verdict: Verdict): Promise<void> {
    const { frontiers, outbox } = this.#mesh
    if (verdict.outcome !== 'retryable' || verdict.note !== LOCAL_SHAPE_UNVERIFIED) return
    if (frontiers.heedsGreetings(envelope.senderDeviceId)) return
    await outbox.sendAck(envelope, { outcome: 'rejected', code: 'AWAITING_SHAPE_ACTIVATION' })
  }

  /** An owner that was put back to a backup doesn't know whom it has approved since. Its signature tells. */
  async #meetStranger(envelope: MeshEnvelope, peerId: string): Promise<void> {
    const { authority, handlers } = this.#mesh
    const { senderDeviceId, certificate } = envelope
    const isKnown = authority.members.has(senderDeviceId) || authority.revoked.has(senderDeviceId)
    if (isKnown || fields(certificate).deviceId !== senderDeviceId) return
    try {
      await handlers.membership?.({ syncProtocol: SYNC_PROTOCOL_VERSION, certificate }, { envelope, peerId })
    } catch {
      // The message is refused as any stranger’s.
    }
  }

  async #answerAgain(envelope: MeshEnvelope, payload: Payload, prior: InboundRow): Promise<Verdict> {
    const { inboundRows: rows, appBridge, appReady, currentGeneration } = this.#mesh
    if (prior.state === 'applying') return { outcome: 'retryable' }
    if (prior.state === 'rejected') {
      const code = prior.lastError ?? 'INBOUND_REJECTED'
      await this.#refuse(envelope, code)
      return { outcome: 'rejected', code }
    }
    const isBatch = envelope.type === 'operations'
    if (isBatch && payload.dataGeneration !== currentGeneration()) {
      // Its sender drops the batch with its own change of generation, and needs no answer.
      rows.acked(envelope)
      throw meshRejected('STALE_DATA_GENERATION', 'Committed delivery belongs to a different data generation')
    }
    await this.#acknowledge(envelope, isBatch && appReady() ? await appBridge.frontier() : undefined)
    return { outcome: 'idempotent' }
  }

  async #handle(envelope: MeshEnvelope, payload: Payload, peerId: string): Promise<Verdict> {
    const { inboundRows: rows } = this.#mesh
    let claimed = false
    const claim = () => {
      claimed = rows.claim(envelope)
      return claimed
    }
    try {
      const verdict = await (envelope.type === 'operations'
        ? this.#operations.handle(envelope, payload, claim)
        : this.#handleControl(envelope, payload, peerId, claim)
      ).catch((error): Verdict => {
        if (!isMeshRejected(error)) throw error
        return { outcome: 'rejected', code: error.code, reason: `rejected-${envelope.type}:${error.code}` }
      })
      this.#record(envelope, payload, verdict, claimed)
      return verdict
    } catch (error) {
      rows.keepWaiting(envelope, errorMessage(error), claimed)
      throw error
    }
  }

  async #handleControl(
    envelope: MeshEnvelope,
    payload: Payload,
    peerId: string,
    claim: () => boolean,
  ): Promise<Verdict> {
    const { type, senderDeviceId: from } = envelope
    if (!claim()) return INBOUND_BUSY
    if (type !== 'shape' && type !== 'membership' && type !== 'data-generation') {
      return this.#syncControl.handleSyncControl(payload, envelope)
    }
    await this.#mesh.handlers[type]?.(payload, { envelope, peerId })
    return { outcome: 'committed', announce: () => this.#mesh.emit(type, { from, payload }) }
  }

  #record(envelope: MeshEnvelope, payload: Payload, verdict: Verdict, claimed: boolean): void {
    const { db, inboundRows: rows, quarantine } = this.#mesh
    if (verdict.outcome === 'retryable') {
      if (verdict.note) rows.keepWaiting(envelope, verdict.note, claimed)
    } else if (verdict.outcome === 'rejected') {
      const { code, reason, byApp } = verdict
      db.transaction(() => {
        // Two copies that arrive together are set aside once.
        if (!rows.reject(envelope, byApp ? `app:${code}` : code, ['received', 'applying']) || !reason) return
        quarantine({
          generation: payload.dataGeneration,
          senderId: envelope.senderDeviceId,
          envelope,
          reason,
        })
      })
    } else if (envelope.type !== 'operations') {
      rows.commit(envelope)
      this.wake()
    }
  }

  async #answer(envelope: MeshEnvelope, verdict: Verdict): Promise<Verdict> {
    if (verdict.outcome === 'retryable')
      return { outcome: 'retryable', ...(verdict.code && { code: verdict.code }) }
    if (verdict.outcome === 'rejected') {
      const { code, error } = verdict
      await this.#refuse(envelope, code)
      if (error) throw error
      return { outcome: 'rejected', code }
    }
    await this.#acknowledge(envelope, verdict.frontier)
    verdict.announce?.()
    return { outcome: 'committed' }
  }

  async #acknowledge(envelope: MeshEnvelope, frontier: Frontier | undefined): Promise<void> {
    const { inboundRows: rows, outbox } = this.#mesh
    const left = await outbox.sendAck(envelope, { outcome: 'committed', frontier })
    // One change in place of two: SQLite writes the whole envelope again with each.
    if (left) rows.acked(envelope)
    else rows.ackPending(envelope)
  }

  async #refuse(envelope: MeshEnvelope, code: string): Promise<void> {
    const { inboundRows: rows, outbox } = this.#mesh
    if (await outbox.sendAck(envelope, { outcome: 'rejected', code })) rows.rejectionAcked(envelope)
  }
}
