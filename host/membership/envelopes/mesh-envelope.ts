import type { DeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { nestedTooDeep } from '../../../runtime/app-sync/protocol.mts'
import { meshRejected } from '../../mesh/mesh-error.ts'
import type { Encrypted } from '../aes-gcm.ts'

export const MESH_MESSAGE_TYPES = Object.freeze([
  'membership',
  'operations',
  'shape',
  'presence',
  'mailbox',
  'ack',
  'data-generation',
  'sync-control',
] as const)
export type MeshMessageType = (typeof MESH_MESSAGE_TYPES)[number]

export interface EnvelopeHeader {
  version: number
  deliveryPolicy?: DeliveryPolicy | null
  type: MeshMessageType
  workspaceId: string
  senderDeviceId: string
  keyEpoch: number
  id: string
  createdAt: string
  expiresAt: string
}

/** One message between devices: encrypted with the epoch's workspace key, and signed as a whole by its sender. */
export type MeshEnvelope = Readonly<
  EnvelopeHeader &
    Encrypted & {
      signature: string
      /** The sender's own, in a greeting: a backup can have taken it from the device that is greeted. */
      certificate?: unknown
    }
>

const TEXT_MEMBERS = [
  'type',
  'workspaceId',
  'senderDeviceId',
  'id',
  'createdAt',
  'expiresAt',
  'iv',
  'tag',
  'ciphertext',
  'signature',
]

export function invalidEnvelope(message: string, cause?: unknown) {
  return meshRejected('INVALID_ENVELOPE', message, cause)
}

/**
 * Checks only the members' types, and that the envelope can be written again: `JSON.stringify` fails at depths that
 * `JSON.parse` takes. Nothing in an envelope is to be believed before `MeshCrypto` has opened it.
 */
export function assertEnvelopeFields(value: unknown): asserts value is MeshEnvelope {
  const envelope = fields(value)
  if (
    typeof envelope.version !== 'number' ||
    typeof envelope.keyEpoch !== 'number' ||
    TEXT_MEMBERS.some((name) => typeof envelope[name] !== 'string')
  ) {
    throw invalidEnvelope('Mesh envelope scope is invalid')
  }
  if (nestedTooDeep(value)) throw invalidEnvelope('Mesh envelope is nested too deeply')
}

export function checkedEnvelope(value: unknown): MeshEnvelope {
  assertEnvelopeFields(value)
  return value
}

export function envelopeWithoutSignature({
  signature: _,
  ...signed
}: MeshEnvelope): Omit<MeshEnvelope, 'signature'> {
  return signed
}

/** Exactly the members that the encryption authenticates. */
export function envelopeHeader(source: EnvelopeHeader): EnvelopeHeader {
  const { version, deliveryPolicy, type, workspaceId, senderDeviceId, keyEpoch, id, createdAt, expiresAt } =
    source
  return {
    version,
    ...(deliveryPolicy && { deliveryPolicy }),
    type,
    workspaceId,
    senderDeviceId,
    keyEpoch,
    id,
    createdAt,
    expiresAt,
  }
}
