import { createPublicKey, type KeyObject, randomUUID, verify } from 'node:crypto'
import {
  MESH_PROTOCOL_VERSION,
  type MembershipCertificate,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { type SigningIdentity, signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { fields, isBoundedText, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { MAX_VALUE_DEPTH, nestedTooDeep } from '../../../runtime/app-sync/protocol.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { MeshError, meshRejected, withMeshError } from '../../mesh/mesh-error.ts'
import { decryptAesGcm, encryptAesGcm } from '../aes-gcm.ts'
import { verifiedDeliveryPolicy } from '../authority/verified-records.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import {
  assertEnvelopeFields,
  envelopeHeader,
  envelopeWithoutSignature,
  invalidEnvelope,
  MESH_MESSAGE_TYPES,
  type MeshEnvelope,
  type MeshMessageType,
} from './mesh-envelope.ts'

export const MESH_CLOCK_SKEW_MS = 300_000
const ENVELOPE_LIFETIME_MS = 10_080 * 60_000
/** Leaves room for the levels above a record's values. */
const MAX_PAYLOAD_DEPTH = 2 * MAX_VALUE_DEPTH

export interface SealInput {
  type: MeshMessageType
  payload: unknown
  senderIdentity: SigningIdentity
  id?: string
  createdAt?: string
  expiresAt?: string
  /** Shows the sender's certificate to whoever may not know it. */
  introduced?: boolean
}

/** For an envelope that this device admitted earlier and kept. */
export interface OpenOptions {
  allowExpiredPersisted?: boolean
  admittedAt?: string | number | null
}

export interface OpenedEnvelope {
  /** A repeated delivery is reported, not refused: the Mesh settles it from its own records. */
  duplicate: boolean
  envelope: MeshEnvelope
  payload: unknown
}

/** What sealing and opening ask of the authority. */
export type SealingAuthority = Pick<
  WorkspaceMeshAuthority,
  'workspace' | 'ownerPublicKeyPem' | 'deliveryPolicy' | 'now' | 'assertMemberActive'
>

/** The size as JSON. The ciphertext is nearly all of it and has nothing to escape, so it is only counted. */
function envelopeBytes(envelope: unknown): number {
  const { ciphertext } = fields(envelope)
  if (typeof ciphertext !== 'string') return Buffer.byteLength(JSON.stringify(envelope) ?? '')
  return (
    Buffer.byteLength(JSON.stringify({ ...fields(envelope), ciphertext: '' })) + Buffer.byteLength(ciphertext)
  )
}

/** Seals and opens the envelopes of one workspace under one key, for the members that the authority has. */
export class MeshCrypto {
  readonly authority: SealingAuthority
  readonly maxReplayEntries: number
  /** Envelope id to the time it was last opened, oldest first. */
  readonly seen = new Map<string, number>()
  /** Parsing a key costs about as much as verifying with it. */
  readonly #signingKeys = new WeakMap<MembershipCertificate, KeyObject>()

  constructor(authority: SealingAuthority, { maxReplayEntries = 10_000 } = {}) {
    this.authority = authority
    this.maxReplayEntries = maxReplayEntries
  }

  seal({
    type,
    payload,
    senderIdentity,
    id = randomUUID(),
    createdAt,
    expiresAt,
    introduced = false,
  }: SealInput): MeshEnvelope {
    if (!MESH_MESSAGE_TYPES.includes(type)) throw new Error('Unknown Mesh message type')
    const { workspace, deliveryPolicy } = this.authority
    const certificate = this.authority.assertMemberActive(senderIdentity.deviceId)
    const plaintext = Buffer.from(stableStringify(payload))
    if (plaintext.length > SYNC_WIRE_LIMITS.logicalPayloadBytes)
      throw new MeshError('SYNC_WIRE_LIMIT', 'Mesh payload is oversized')
    const now = this.authority.now()
    const header = envelopeHeader({
      version: MESH_PROTOCOL_VERSION,
      deliveryPolicy,
      type,
      workspaceId: workspace.workspaceId,
      senderDeviceId: senderIdentity.deviceId,
      keyEpoch: workspace.epoch,
      id,
      createdAt: createdAt ?? new Date(now).toISOString(),
      expiresAt: expiresAt ?? new Date(now + ENVELOPE_LIFETIME_MS).toISOString(),
    })
    const encrypted = encryptAesGcm(workspace.key, plaintext, stableStringify(header))
    const envelope = signRecord(senderIdentity, {
      ...header,
      ...encrypted,
      ...(introduced && { certificate }),
    })
    if (envelopeBytes(envelope) > SYNC_WIRE_LIMITS.encryptedEnvelopeBytes)
      throw new MeshError('SYNC_WIRE_LIMIT', 'Mesh envelope is oversized')
    return envelope
  }

  open(envelope: unknown, options: OpenOptions = {}): OpenedEnvelope {
    const {
      ownerPublicKeyPem,
      workspace: { workspaceId, epoch },
    } = this.authority
    const now = this.authority.now()
    if (envelopeBytes(envelope) > SYNC_WIRE_LIMITS.encryptedEnvelopeBytes)
      throw meshRejected('SYNC_WIRE_LIMIT', 'Mesh envelope is oversized')
    assertEnvelopeFields(envelope)
    if (
      envelope.version !== MESH_PROTOCOL_VERSION ||
      !MESH_MESSAGE_TYPES.includes(envelope.type) ||
      envelope.workspaceId !== workspaceId ||
      envelope.keyEpoch !== epoch ||
      // Thousands of ids are remembered, and an answer repeats the id.
      !isBoundedText(envelope.id, 256)
    ) {
      throw invalidEnvelope('Mesh envelope scope is invalid')
    }
    const sender = this.authority.assertMemberActive(envelope.senderDeviceId)
    checkTimeBounds(envelope, now, options)
    this.#verifySignature(envelope, sender)
    if (envelope.deliveryPolicy !== undefined && envelope.deliveryPolicy !== null) {
      withMeshError('INVALID_DELIVERY_POLICY', () =>
        verifiedDeliveryPolicy(envelope.deliveryPolicy, { ownerPublicKeyPem, workspaceId }),
      )
    }
    const payload = this.#decrypt(envelope)
    if (nestedTooDeep(payload, MAX_PAYLOAD_DEPTH))
      throw invalidEnvelope('Mesh envelope payload is nested too deeply')
    return { duplicate: this.#remember(envelope.id, now), envelope, payload }
  }

  /** One of this device's own envelopes, expired or not, with a new lifetime. */
  resealLocal(envelope: MeshEnvelope, senderIdentity: SigningIdentity): MeshEnvelope {
    if (envelope.senderDeviceId !== senderIdentity.deviceId)
      throw new Error('Cannot renew another sender’s delivery')
    const { payload } = this.open(envelope, { allowExpiredPersisted: true, admittedAt: envelope.createdAt })
    return this.seal({ type: envelope.type, id: envelope.id, payload, senderIdentity })
  }

  #verifySignature(envelope: MeshEnvelope, sender: MembershipCertificate): void {
    const key = this.#signingKeys.get(sender) ?? createPublicKey(sender.publicKeyPem)
    this.#signingKeys.set(sender, key)
    // Anyone can send JSON that is nested too deeply to be put in order.
    const signed = withMeshError('INVALID_ENVELOPE', () =>
      stableStringify(envelopeWithoutSignature(envelope)),
    )
    if (!verify(null, Buffer.from(signed), key, Buffer.from(envelope.signature, 'base64url'))) {
      throw invalidEnvelope('Mesh envelope signature is invalid')
    }
  }

  #decrypt(envelope: MeshEnvelope): unknown {
    try {
      return JSON.parse(
        decryptAesGcm(
          this.authority.workspace.key,
          envelope,
          stableStringify(envelopeHeader(envelope)),
        ).toString(),
      )
    } catch (error) {
      throw invalidEnvelope('Mesh envelope authentication failed', error)
    }
  }

  /** True when the id was remembered already. */
  #remember(id: string, now: number): boolean {
    const known = this.seen.delete(id)
    this.seen.set(id, now)
    for (const oldest of this.seen.keys()) {
      if (this.seen.size <= this.maxReplayEntries) break
      this.seen.delete(oldest)
    }
    return known
  }
}

function checkTimeBounds(
  envelope: MeshEnvelope,
  now: number,
  { admittedAt, allowExpiredPersisted }: OpenOptions,
): void {
  // It may lie in the future: the clock can have been set back since.
  const admission = typeof admittedAt === 'string' ? timestampMs(admittedAt) : (admittedAt ?? now)
  if (!Number.isFinite(admission)) throw invalidEnvelope('Mesh admission time is invalid')
  const createdAt = timestampMs(envelope.createdAt)
  const expiresAt = timestampMs(envelope.expiresAt)
  const withinBounds =
    createdAt <= admission + MESH_CLOCK_SKEW_MS &&
    expiresAt > createdAt &&
    (allowExpiredPersisted || expiresAt > now)
  if (!withinBounds) throw invalidEnvelope('Mesh envelope replay bounds are invalid')
}
