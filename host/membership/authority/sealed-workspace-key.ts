/*
 * Seals a workspace key for one recipient device and opens it there. Sealing makes a one-time
 * X25519 pair, agrees on a secret with the recipient's public key, derives a wrap key from it and
 * has the owner sign the result. Opening goes the other way and checks the signature before it
 * derives anything. Both sides derive through `withWrapKey`, so workspace, epoch, recipient and
 * owner are bound into the key: change one of them and another wrap key comes out.
 */
import { diffieHellman, generateKeyPairSync, hash, hkdfSync } from 'node:crypto'
import { z } from 'zod'
import type { DevicePublicKeys, WorkspaceKeyEpoch } from '../../../runtime/app-sync/protocol/membership.mts'
import type { SealedWorkspaceKey } from '../../../runtime/app-sync/protocol/membership-transition.mts'
import {
  type SigningIdentity,
  signRecord,
  verifiedRecord,
} from '../../../runtime/app-sync/protocol/signed-record.mts'
import { stableStringify } from '../../core/canonical-json.ts'
import { decryptAesGcm, encryptAesGcm } from '../aes-gcm.ts'
import { type DeviceIdentity, parsePublicKey } from '../device-identity.ts'

const ALGORITHM = 'X25519-HKDF-SHA256+A256GCM'
/** Every device must derive with the same label: another one can open no key that was sealed before. */
const WRAP_KEY_LABEL = 'quorlin-workspace-key-bootstrap-v1'
const INVALID_SCOPE = 'Sealed workspace key scope is invalid'

type SealedKeyScope = Pick<
  SealedWorkspaceKey,
  'workspaceId' | 'keyEpoch' | 'recipientDeviceId' | 'ownerDeviceId'
>

/**
 * Unknown fields do not fail the parse. Only its success is used, so they stay on the value and
 * count in the body whose signature is checked.
 */
const sealedKeyFields = z.object({
  workspaceId: z.string(),
  keyEpoch: z.int().min(1),
  recipientDeviceId: z.string(),
  ownerDeviceId: z.string(),
  algorithm: z.string(),
  ephemeralPublicKeyPem: z.string(),
  iv: z.string(),
  tag: z.string(),
  ciphertext: z.string(),
  signature: z.string(),
})

export function assertSealedWorkspaceKeyFields(value: unknown): asserts value is SealedWorkspaceKey {
  if (!sealedKeyFields.safeParse(value).success) throw new Error(INVALID_SCOPE)
}

/**
 * Picks the four fields by name, so a whole sealed record gives the same text as the bare scope
 * did at sealing. Another field or version here changes the derived key, and keys sealed before no
 * longer open.
 */
function sealedKeyScope({ workspaceId, keyEpoch, recipientDeviceId, ownerDeviceId }: SealedKeyScope) {
  return { version: 1 as const, workspaceId, keyEpoch, recipientDeviceId, ownerDeviceId }
}

/**
 * The hash of the scope is the salt, the label is the info, and 32 bytes make an AES-256 key.
 * `Buffer.from` shares the memory of the derived bytes, so wiping the result wipes them too.
 */
function deriveWorkspaceKeyWrapKey(sharedSecret: Buffer, scopeText: string): Buffer {
  return Buffer.from(
    hkdfSync('sha256', sharedSecret, hash('sha256', scopeText, 'buffer'), WRAP_KEY_LABEL, 32),
  )
}

function withWrapKey<T>(
  sharedSecret: Buffer,
  scope: SealedKeyScope,
  use: (key: Buffer, scopeText: string) => T,
): T {
  const scopeText = stableStringify(sealedKeyScope(scope))
  const wrapKey = deriveWorkspaceKeyWrapKey(sharedSecret, scopeText)
  try {
    return use(wrapKey, scopeText)
  } finally {
    // Runs after a throw as well. `use` must finish synchronously and must not keep the key, which
    // is all zeros afterwards.
    wrapKey.fill(0)
  }
}

export function sealWorkspaceKey({
  workspace,
  ownerIdentity,
  recipient,
}: {
  workspace: WorkspaceKeyEpoch
  ownerIdentity: SigningIdentity
  recipient: Pick<DevicePublicKeys, 'deviceId' | 'keyAgreementPublicKeyPem'>
}): SealedWorkspaceKey {
  if (
    !workspace.workspaceId ||
    workspace.key.length !== 32 ||
    !recipient.deviceId ||
    !recipient.keyAgreementPublicKeyPem
  ) {
    throw new Error('Workspace key sealing input is incomplete')
  }
  const publicKey = parsePublicKey(recipient.keyAgreementPublicKeyPem, 'x25519')
  if (!publicKey) throw new Error('Recipient key agreement key must be X25519')
  // A new pair for each sealing gives another wrap key even for the same scope. Only the public
  // half goes into the record.
  const ephemeral = generateKeyPairSync('x25519')
  const scope = sealedKeyScope({
    workspaceId: workspace.workspaceId,
    keyEpoch: workspace.epoch,
    recipientDeviceId: recipient.deviceId,
    ownerDeviceId: ownerIdentity.deviceId,
  })
  const sharedSecret = diffieHellman({ privateKey: ephemeral.privateKey, publicKey })
  return signRecord(ownerIdentity, {
    ...scope,
    algorithm: ALGORITHM,
    ephemeralPublicKeyPem: ephemeral.publicKey.export({ type: 'spki', format: 'pem' }).toString(),
    ...withWrapKey(sharedSecret, scope, (key, scopeText) => encryptAesGcm(key, workspace.key, scopeText)),
  })
}

export function openSealedWorkspaceKey({
  sealed,
  recipientIdentity,
  ownerPublicKeyPem,
}: {
  sealed: unknown
  recipientIdentity: Pick<DeviceIdentity, 'deviceId' | 'deriveSharedSecret'>
  ownerPublicKeyPem: string
}): WorkspaceKeyEpoch {
  assertSealedWorkspaceKeyFields(sealed)
  if (sealed.algorithm !== ALGORITHM || sealed.recipientDeviceId !== recipientIdentity.deviceId) {
    throw new Error(INVALID_SCOPE)
  }
  // The owner signed the record before it had a signature, so that field has to come off first.
  const { signature, ...body } = sealed
  verifiedRecord(body, signature, {
    publicKeyPem: ownerPublicKeyPem,
    failure: 'Sealed workspace key owner signature is invalid',
  })
  if (!parsePublicKey(sealed.ephemeralPublicKeyPem, 'x25519'))
    throw new Error('Sealed workspace key has an invalid ephemeral key')
  let key: Buffer
  try {
    const sharedSecret = recipientIdentity.deriveSharedSecret(sealed.ephemeralPublicKeyPem)
    // `sealed` serves twice: as the scope for the derivation and as the source of the encrypted
    // parts.
    key = withWrapKey(sharedSecret, sealed, (wrapKey, scopeText) => decryptAesGcm(wrapKey, sealed, scopeText))
  } catch (cause) {
    throw new Error('Sealed workspace key authentication failed', { cause })
  }
  if (key.length !== 32) throw new Error('Sealed workspace key is invalid')
  return Object.freeze({ workspaceId: sealed.workspaceId, epoch: sealed.keyEpoch, key })
}
