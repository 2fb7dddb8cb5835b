import { z } from 'zod'
import {
  type DeliveryPolicy,
  verifyDeliveryPolicy,
} from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import {
  issueMembershipCertificate,
  MESH_ROLES,
  type MembershipCertificate,
  verifyMembershipCertificate,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'

export type CertificateScope = Parameters<typeof verifyMembershipCertificate>[1]

const REMEMBERED_RECORDS = 4096
/** Several times what an honest record needs. Members that no signature covers can make one as long as a message. */
const LONGEST_KEY = 8192
const INVALID_FIELDS = 'Membership certificate fields are invalid'

const certificateFields = z.object({
  version: z.number(),
  workspaceId: z.string(),
  deviceId: z.string(),
  publicKeyPem: z.string(),
  issuedAt: z.string(),
  issuerDeviceId: z.string(),
  signature: z.string(),
  role: z.enum(MESH_ROLES),
  keyEpoch: z.number(),
  expiresAt: z.string().nullable(),
  keyAgreementPublicKeyPem: z.string().optional(),
})

// A roster is verified at every control check and a policy with every envelope. Each is remembered under its whole
// content and everything it was verified against, so a changed record never finds an earlier result.
const certificates = new Map<string, MembershipCertificate>()
const policies = new Map<string, DeliveryPolicy>()

function remember<T>(verified: Map<string, T>, key: string, record: T): T {
  if (key.length > LONGEST_KEY) return record
  if (verified.size >= REMEMBERED_RECORDS) verified.clear()
  verified.set(key, record)
  return record
}

export const membershipCertificateSchema = z.custom<MembershipCertificate>(
  (value) => certificateFields.safeParse(value).success,
  INVALID_FIELDS,
)

export function assertMembershipCertificateFields(value: unknown): asserts value is MembershipCertificate {
  if (!certificateFields.safeParse(value).success) throw new Error(INVALID_FIELDS)
}

export function checkedMembershipCertificate(value: unknown): MembershipCertificate {
  assertMembershipCertificateFields(value)
  return value
}

export function issueCheckedMembershipCertificate(
  input: Parameters<typeof issueMembershipCertificate>[0],
): MembershipCertificate {
  return checkedMembershipCertificate(issueMembershipCertificate(input))
}

export function isUnexpired({ expiresAt }: MembershipCertificate, now: Date | number): boolean {
  return expiresAt === null || timestampMs(expiresAt) > Number(now)
}

export function verifyCheckedMembershipCertificate(
  value: unknown,
  scope: CertificateScope,
): MembershipCertificate {
  const key = JSON.stringify([scope.ownerPublicKeyPem, scope.workspaceId, scope.epoch, value])
  const known = certificates.get(key)
  if (known && !scope.revokedDeviceIds?.has(known.deviceId) && isUnexpired(known, scope.now ?? Date.now())) {
    return known
  }
  return remember(certificates, key, checkedMembershipCertificate(verifyMembershipCertificate(value, scope)))
}

export function verifiedDeliveryPolicy(
  value: unknown,
  scope: { ownerPublicKeyPem: string; workspaceId: string },
): DeliveryPolicy {
  const key = JSON.stringify([scope.ownerPublicKeyPem, scope.workspaceId, value])
  return policies.get(key) ?? remember(policies, key, verifyDeliveryPolicy(value, scope))
}
