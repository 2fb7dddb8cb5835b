import { createPublicKey, type KeyObject, randomUUID, verify } from 'node:crypto'
import type { DeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import {
  MESH_PROTOCOL_VERSION,
  type MembershipCertificate,
  type WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { type SigningIdentity, signRecord } from '../../../runtime/app-sync/protocol/signed-record.mts'
import { fields, isBoundedText, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../../../runtime/app-sync/protocol/wire.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { MeshError, meshRejected, withMeshError } from '../../mesh/mesh-error.ts'
import { decryptAesGcm, encryptAesGcm } from '../aes-gcm.ts'
import { verifyRevocationSnapshot } from '../authority/revocation-snapshot.ts'
import {
  isUnexpired,
  verifiedDeliveryPolicy,
  verifyCheckedMembershipCertificate,
} from '../authority/verified-records.ts'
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

export interface MeshCryptoOptions {
  workspace: WorkspaceKeyEpoch
  ownerPublicKeyPem: string
  connectPublicKeyPem?: string | null
  authorityRevision?: number
  now?: () => Date | number
  maxPayloadBytes?: number
  maxEnvelopeBytes?: number
  maxReplayEntries?: number
  /** Asked at every sealing. */
  deliveryPolicy?: () => DeliveryPolicy | null
}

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

/** The size as JSON. The ciphertext is nearly all of it and has nothing to escape, so it is only counted. */
function envelopeBytes(envelope: unknown): number {
  const { ciphertext } = fields(envelope)
  if (typeof ciphertext !== 'string') return Buffer.byteLength(JSON.stringify(envelope) ?? '')
  return (
    Buffer.byteLength(JSON.stringify({ ...fields(envelope), ciphertext: '' })) + Buffer.byteLength(ciphertext)
  )
}

/** Seals and opens the envelopes of one workspace in one key epoch. */
export class MeshCrypto {
  readonly workspace: WorkspaceKeyEpoch
  readonly ownerPublicKeyPem: string
  readonly connectPublicKeyPem: string | null
  authorityRevision: number
  readonly now: () => Date | number
  readonly maxPayloadBytes: number
  readonly maxEnvelopeBytes: number
  readonly maxReplayEntries: number
  readonly deliveryPolicy: () => DeliveryPolicy | null
  readonly members = new Map<string, MembershipCertificate>()
  readonly revoked = new Set<string>()
  /** Envelope id to the time it was last opened, oldest first. */
  readonly seen = new Map<string, number>()
  /** Parsing a key costs about as much as verifying with it. */
  readonly #signingKeys = new WeakMap<MembershipCertificate, KeyObject>()

  constructor(options: MeshCryptoOptions) {
    if (!options.workspace?.workspaceId || options.workspace.key?.length !== 32) {
      throw new Error('MeshCrypto requires a workspace key epoch')
    }
    this.workspace = options.workspace
    this.ownerPublicKeyPem = options.ownerPublicKeyPem
    this.connectPublicKeyPem = options.connectPublicKeyPem ?? null
    this.authorityRevision = options.authorityRevision ?? 0
    this.now = options.now ?? Date.now
    this.maxPayloadBytes = options.maxPayloadBytes ?? SYNC_WIRE_LIMITS.logicalPayloadBytes
    this.maxEnvelopeBytes = options.maxEnvelopeBytes ?? SYNC_WIRE_LIMITS.encryptedEnvelopeBytes
    this.maxReplayEntries = options.maxReplayEntries ?? 10_000
    this.deliveryPolicy = options.deliveryPolicy ?? (() => null)
  }

  applyRevocations(snapshot: unknown): readonly string[] {
    const { authorityRevision, revokedDeviceIds } = verifyRevocationSnapshot(snapshot, {
      connectPublicKeyPem: this.connectPublicKeyPem,
      workspaceId: this.workspace.workspaceId,
      now: this.now(),
      minimumRevision: this.authorityRevision,
    })
    this.authorityRevision = authorityRevision
    const canBeBlocked = (id: string) => this.members.has(id) && this.members.get(id)?.role !== 'owner'
    const blocked = revokedDeviceIds.filter(canBeBlocked)
    for (const deviceId of blocked) this.revoke(deviceId)
    return blocked
  }

  addMember(value: unknown): MembershipCertificate {
    const certificate = this.#verifyCertificate(value)
    this.members.set(certificate.deviceId, certificate)
    return certificate
  }

  assertMemberActive(deviceId: string): MembershipCertificate {
    if (this.revoked.has(deviceId)) {
      throw meshRejected('MESH_MEMBER_REVOKED', 'Mesh sender is not an active workspace member (revoked)')
    }
    const certificate = this.members.get(deviceId)
    // Retryable: the certificate may still be on its way.
    if (!certificate) {
      throw new MeshError(
        'MESH_MEMBER_UNKNOWN',
        'Mesh sender is not an active workspace member (certificate unknown)',
      )
    }
    return isUnexpired(certificate, this.now()) ? certificate : this.#verifyCertificate(certificate)
  }

  revoke(deviceId: string): void {
    this.revoked.add(deviceId)
    this.members.delete(deviceId)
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
    const certificate = this.assertMemberActive(senderIdentity.deviceId)
    const plaintext = Buffer.from(stableStringify(payload))
    if (plaintext.length > this.maxPayloadBytes)
      throw new MeshError('SYNC_WIRE_LIMIT', 'Mesh payload is oversized')
    const now = Number(this.now())
    const header = envelopeHeader({
      version: MESH_PROTOCOL_VERSION,
      deliveryPolicy: this.deliveryPolicy(),
      type,
      workspaceId: this.workspace.workspaceId,
      senderDeviceId: senderIdentity.deviceId,
      keyEpoch: this.workspace.epoch,
      id,
      createdAt: createdAt ?? new Date(now).toISOString(),
      expiresAt: expiresAt ?? new Date(now + ENVELOPE_LIFETIME_MS).toISOString(),
    })
    const encrypted = encryptAesGcm(this.workspace.key, plaintext, stableStringify(header))
    const envelope = signRecord(senderIdentity, {
      ...header,
      ...encrypted,
      ...(introduced && { certificate }),
    })
    if (envelopeBytes(envelope) > this.maxEnvelopeBytes)
      throw new MeshError('SYNC_WIRE_LIMIT', 'Mesh envelope is oversized')
    return envelope
  }

  open(envelope: unknown, options: OpenOptions = {}): OpenedEnvelope {
    const now = Number(this.now())
    const { workspaceId, epoch } = this.workspace
    if (envelopeBytes(envelope) > this.maxEnvelopeBytes)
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
    const sender = this.assertMemberActive(envelope.senderDeviceId)
    checkTimeBounds(envelope, now, options)
    this.#verifySignature(envelope, sender)
    if (envelope.deliveryPolicy !== undefined && envelope.deliveryPolicy !== null) {
      const scope = { ownerPublicKeyPem: this.ownerPublicKeyPem, workspaceId }
      withMeshError('INVALID_DELIVERY_POLICY', () => verifiedDeliveryPolicy(envelope.deliveryPolicy, scope))
    }
    const payload = this.#decrypt(envelope)
    return { duplicate: this.#remember(envelope.id, now), envelope, payload }
  }

  /** One of this device's own envelopes, expired or not, with a new lifetime. */
  resealLocal(envelope: MeshEnvelope, senderIdentity: SigningIdentity): MeshEnvelope {
    if (envelope.senderDeviceId !== senderIdentity.deviceId)
      throw new Error('Cannot renew another sender’s delivery')
    const { payload } = this.open(envelope, { allowExpiredPersisted: true, admittedAt: envelope.createdAt })
    return this.seal({ type: envelope.type, id: envelope.id, payload, senderIdentity })
  }

  #verifyCertificate(certificate: unknown): MembershipCertificate {
    const {
      ownerPublicKeyPem,
      workspace: { workspaceId, epoch },
      revoked: revokedDeviceIds,
    } = this
    return verifyCheckedMembershipCertificate(certificate, {
      ownerPublicKeyPem,
      workspaceId,
      epoch,
      revokedDeviceIds,
      now: this.now(),
    })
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
        decryptAesGcm(this.workspace.key, envelope, stableStringify(envelopeHeader(envelope))).toString(),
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
