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

const REMEMBERED_POLICIES = 256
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

// A policy comes with every envelope. It is remembered under its whole content and everything it was verified against,
// so a changed one never finds an earlier result.
const policies = new Map<string, DeliveryPolicy>()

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

export function verifyCheckedMembershipCertificate(
  value: unknown,
  scope: Parameters<typeof verifyMembershipCertificate>[1],
): MembershipCertificate {
  return checkedMembershipCertificate(verifyMembershipCertificate(value, scope))
}

export function verifiedDeliveryPolicy(
  value: unknown,
  scope: { ownerPublicKeyPem: string; workspaceId: string },
): DeliveryPolicy {
  const key = JSON.stringify([scope.ownerPublicKeyPem, scope.workspaceId, value])
  const known = policies.get(key)
  if (known) return known
  const policy = verifyDeliveryPolicy(value, scope)
  if (policies.size >= REMEMBERED_POLICIES) policies.clear()
  if (key.length <= LONGEST_KEY) policies.set(key, policy)
  return policy
}
