import { fields, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import {
  checkedEnvelope,
  invalidEnvelope,
  type MeshEnvelope,
} from '../../membership/envelopes/mesh-envelope.ts'
import { meshRejected } from '../mesh-error.ts'
import type { Payload } from '../mesh-options.ts'
import type { MeshService } from '../mesh-service.ts'
import { COMMITTED_INBOUND_STATES, DURABLE_INBOUND_TYPES, type InboundRow } from './inbound-rows.ts'
import { INBOUND_FULL, type Verdict } from './verdicts.ts'

/** `replay`: the stored row itself. `mailbox`: a further copy of a message that was admitted before. */
export type Route = 'direct' | 'mailbox' | 'replay'

/** `prior` is the stored row of a message that had been admitted before. */
export type Admitted = { payload: Payload; prior: InboundRow | null }

const conflict = (message: string) => meshRejected('MESH_DELIVERY_CONFLICT', message)

/** Opens a message and stores it. One that doesn't open leaves no trace here: any stranger can send such a thing. */
export class Admission {
  readonly #mesh: MeshService
  #adoptedPolicy: string | null = null

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async admit(envelope: MeshEnvelope, route: Route): Promise<Admitted | Verdict> {
    const { inboundRows: rows, intake, peers, authority, crypto } = this.#mesh
    const text = JSON.stringify(envelope)
    const replayed = route === 'replay' ? rows.get(envelope) : undefined
    if (route === 'replay' && replayed?.envelopeJson !== text) {
      throw new Error('Historical Mesh replay requires the exact persisted local record')
    }
    if (replayed?.admittedAt) authority.checkRemoteAuthority(envelope.senderDeviceId)
    else await authority.assertRemoteAuthority(envelope.senderDeviceId, envelope.type)
    if (envelope.keyEpoch > crypto.workspace.epoch) authority.noteNewerKey()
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
        if (!intake.room(envelope, text, stored)) return INBOUND_FULL
        rows.replaceUnadmitted(envelope, text)
      }
      rows.admit(envelope)
    }
    // Whoever left a message in the mailbox may be off by now, and answering it directly would take a whole timeout.
    if (route === 'direct') peers.members.get(envelope.senderDeviceId)?.link.markOnline()
    if (!stored && DURABLE_INBOUND_TYPES.has(envelope.type)) {
      if (!intake.room(envelope, text)) return INBOUND_FULL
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
}
