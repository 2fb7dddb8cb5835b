/*
 * Creates workspace keys, issues and verifies the certificates that admit devices, and answers
 * questions about what a role allows. Issuing and verifying both pass through `certificateBody`,
 * so the signature covers the same members on either side; a member added to only one of them
 * would go unsigned or unchecked. The role helpers at the end read `role` as given, so a
 * certificate should go through `verifyMembershipCertificate` before it reaches them.
 */
import { createPublicKey, type KeyObject, randomBytes, randomUUID } from 'node:crypto'
import { codedError } from './coded-error.mts'
import { type Signed, type SigningIdentity, signRecord, verifiedRecord } from './signed-record.mts'
import { fields, isProtocolTimestamp, isSafeInteger, matches, timestampMs } from './values.mts'

export const MEMBERSHIP_CERTIFICATE_VERSION = 2
export const MESH_PROTOCOL_VERSION = 2

export const MESH_ROLES = Object.freeze(['owner', 'publisher', 'member'] as const)
export type MeshRole = (typeof MESH_ROLES)[number]

/** The numbered key with which everything that a workspace's devices send each other is encrypted. */
export type WorkspaceKeyEpoch = Readonly<{ workspaceId: string; epoch: number; key: Uint8Array }>

type MembershipBody = {
  version: number
  workspaceId: string
  deviceId: string
  publicKeyPem: string
  role: MeshRole
  keyEpoch: number
  issuedAt: string
  /**
   * Null means that the certificate doesn't expire.
   */
  expiresAt: string | null
  issuerDeviceId: string
  keyAgreementPublicKeyPem: string
}

export type MembershipCertificate = Signed<MembershipBody>

export type DevicePublicKeys = { deviceId: string; publicKeyPem: string; keyAgreementPublicKeyPem: string }

const WORKSPACE_ID = /^[a-f0-9-]{36}$/

export function createWorkspaceKeyEpoch({
  workspaceId = randomUUID(),
  epoch = 1,
  key = randomBytes(32),
}: Partial<WorkspaceKeyEpoch> = {}): WorkspaceKeyEpoch {
  // Defaults replace only undefined, so an explicit null is refused here.
  if (
    !matches(workspaceId, WORKSPACE_ID) ||
    !isSafeInteger(epoch, 1) ||
    !(key instanceof Uint8Array) ||
    key.length !== 32
  ) {
    throw new Error('Invalid workspace key epoch')
  }
  // `Buffer.from` copies the bytes, so later changes to the caller's array don't reach the epoch.
  // The freeze protects the members but not the bytes of the key.
  return Object.freeze({ workspaceId, epoch, key: Buffer.from(key) })
}

/** Certifies a device. Only the workspace owner's identity may be given; nothing here can tell. */
export function issueMembershipCertificate({
  workspace,
  ownerIdentity,
  device,
  role = 'member',
  issuedAt = new Date().toISOString(),
  expiresAt = null,
}: {
  workspace: Pick<WorkspaceKeyEpoch, 'workspaceId' | 'epoch'>
  ownerIdentity: SigningIdentity
  device: DevicePublicKeys
  role?: MeshRole
  issuedAt?: string
  expiresAt?: string | null
}): MembershipCertificate {
  if (!MESH_ROLES.includes(role)) throw new Error('Invalid membership role')
  if (
    !workspace?.workspaceId ||
    typeof ownerIdentity?.sign !== 'function' ||
    !device?.deviceId ||
    !device.publicKeyPem
  ) {
    throw new Error('Membership certificate input is incomplete')
  }
  // The same check runs on verification, so a key that would be refused there is never signed
  // here.
  checkKeyAgreementKey(device.keyAgreementPublicKeyPem)
  return signRecord(
    ownerIdentity,
    certificateBody({
      version: MEMBERSHIP_CERTIFICATE_VERSION,
      workspaceId: workspace.workspaceId,
      deviceId: device.deviceId,
      publicKeyPem: device.publicKeyPem,
      role,
      keyEpoch: workspace.epoch,
      issuedAt,
      expiresAt,
      issuerDeviceId: ownerIdentity.deviceId,
      keyAgreementPublicKeyPem: device.keyAgreementPublicKeyPem,
    }),
  )
}

export function verifyMembershipCertificate(
  certificate: unknown,
  {
    ownerPublicKeyPem,
    workspaceId,
    epoch,
    now = new Date(),
    revokedDeviceIds = new Set(),
  }: {
    ownerPublicKeyPem: string
    workspaceId: string
    epoch: number
    now?: Date | number
    revokedDeviceIds?: ReadonlySet<string>
  },
): MembershipCertificate {
  const body = certificateBody(certificate)
  // Workspace and epoch must equal the caller's, so a certificate from an earlier epoch fails even
  // if it hasn't expired.
  if (
    body.version !== MEMBERSHIP_CERTIFICATE_VERSION ||
    body.workspaceId !== workspaceId ||
    body.keyEpoch !== epoch ||
    !MESH_ROLES.includes(body.role)
  ) {
    throw new Error('Membership certificate scope is invalid')
  }
  checkKeyAgreementKey(body.keyAgreementPublicKeyPem)
  if (revokedDeviceIds.has(body.deviceId)) throw new Error('Membership is revoked')
  // An expiry equal to `now` has already passed. `issuedAt` is judged for its form only and not
  // compared with the clock. The negated comparison refuses a NaN as well.
  if (
    !isProtocolTimestamp(body.issuedAt) ||
    (body.expiresAt !== null && !(timestampMs(body.expiresAt) > Number(now)))
  ) {
    throw new Error('Membership certificate is expired or malformed')
  }
  // The key comes from the caller and not from the certificate, which therefore can't vouch for
  // itself.
  return verifiedRecord(body, fields(certificate).signature, {
    publicKeyPem: ownerPublicKeyPem,
    failure: 'Membership signature is invalid',
  })
}

/** The members that the signature covers, as they stand: whoever verifies judges them next. */
function certificateBody(value: unknown): MembershipBody {
  const source = fields(value) as MembershipBody
  // Two members are adjusted before signing and verifying: the version becomes a number, and an
  // absent expiry becomes null.
  return {
    version: Number(source.version),
    workspaceId: source.workspaceId,
    deviceId: source.deviceId,
    publicKeyPem: source.publicKeyPem,
    role: source.role,
    keyEpoch: source.keyEpoch,
    issuedAt: source.issuedAt,
    expiresAt: source.expiresAt || null,
    issuerDeviceId: source.issuerDeviceId,
    keyAgreementPublicKeyPem: source.keyAgreementPublicKeyPem,
  }
}

function checkKeyAgreementKey(pem: unknown): void {
  // Stays undefined both for a value that isn't text and for text that can't be parsed, so the two
  // share one error.
  let key: KeyObject | undefined
  try {
    if (typeof pem === 'string') key = createPublicKey(pem)
  } catch {
    // Told below, like a key that isn't text at all.
  }
  if (!key) throw new Error('Membership key agreement public key is invalid')
  // A key of another type, such as an Ed25519 signing key, parses without trouble and has to be
  // refused separately.
  if (key.asymmetricKeyType !== 'x25519') {
    throw new Error('Membership key agreement public key must be X25519')
  }
}

type RoleHolder = Pick<MembershipCertificate, 'role'> | null | undefined

/** True once another device takes part, seen from this device's certificate or from its authority. */
export function isSharedWorkspace({
  certificate,
  authority,
  localDeviceId,
}: {
  certificate?: RoleHolder
  authority?: {
    members?: ReadonlyMap<string, unknown> | Record<string, unknown>
    revoked?: Iterable<string>
  } | null
  localDeviceId?: string
} = {}): boolean {
  // A device that isn't the owner implies another one that is, so the authority needn't be
  // consulted.
  if (certificate && certificate.role !== 'owner') return true
  const members = authority?.members ?? {}
  // A missing authority gives no members and an empty revoked set, and the answer is then false.
  const revoked = new Set(authority?.revoked)
  const deviceIds = members instanceof Map ? [...members.keys()] : Object.keys(members)
  // With members 'a' and 'b' and 'a' as the local device, the result is true until 'b' is revoked.
  // Without a local ID, any unrevoked member counts as another device.
  return deviceIds.some((deviceId) => deviceId !== localDeviceId && !revoked.has(deviceId))
}

export function canManageRecovery(certificate: RoleHolder): boolean {
  return certificate?.role === 'owner'
}

/**
 * Returns the same certificate with null and undefined removed from its type, so callers can go on
 * with the result.
 */
export function assertRecoveryRole<Certificate extends RoleHolder>(
  certificate: Certificate,
  action = 'manage Recovery',
): NonNullable<Certificate> {
  if (certificate && canManageRecovery(certificate)) return certificate
  const message = `Only a verified owner can ${action}`
  // The text is attached a second time as `userMessage`, so `action` should read well after "can".
  throw Object.assign(codedError('NOT_OWNER', message), { userMessage: message })
}

/**
 * Wider than `canManageRecovery`: publishers may do this too, while plain members and a missing
 * certificate are refused.
 */
export function canPublishShape(certificate: RoleHolder): boolean {
  return certificate?.role === 'owner' || certificate?.role === 'publisher'
}
