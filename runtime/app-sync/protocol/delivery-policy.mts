/*
 * Issues and verifies the owner's signed choice whether messages may wait in the mailbox. Both
 * ways pass through one set of member rules first, so a policy is signed or checked only in its
 * normalized form; the last function reads the choice from a policy, or from its absence.
 */
import {
  atLeast,
  digest,
  flag,
  identifier,
  is,
  type MemberRules,
  rebuild,
  timestamp,
} from './member-rules.mts'
import { type Signed, type SigningIdentity, signRecord, verifiedRecord } from './signed-record.mts'
import { fields } from './values.mts'

export const DELIVERY_POLICY_VERSION = 1

type DeliveryPolicyBody = {
  version: typeof DELIVERY_POLICY_VERSION
  kind: 'delivery-policy'
  workspaceId: string
  /** Grows by one with every change; the highest valid one counts. */
  revision: number
  /** Whether sealed messages may wait in the mailbox for a device that is offline. */
  mailbox: boolean
  issuedAt: string
  issuerDeviceId: string
}

export type DeliveryPolicy = Signed<DeliveryPolicyBody>

const DELIVERY_POLICY: MemberRules<DeliveryPolicyBody> = {
  version: is(DELIVERY_POLICY_VERSION),
  kind: is('delivery-policy'),
  workspaceId: identifier,
  revision: atLeast(1),
  mailbox: flag,
  issuedAt: timestamp,
  issuerDeviceId: digest,
}

function normalizeDeliveryPolicy(value: unknown): DeliveryPolicyBody {
  const body = rebuild(value, DELIVERY_POLICY)
  if (!body) throw new Error('Delivery policy is invalid')
  return body
}

export function issueDeliveryPolicy({
  workspaceId,
  ownerIdentity,
  revision,
  mailbox,
  issuedAt = new Date().toISOString(),
}: Pick<DeliveryPolicyBody, 'workspaceId' | 'revision' | 'mailbox'> & {
  ownerIdentity: SigningIdentity
  issuedAt?: string
}): DeliveryPolicy {
  // Held to the same rules as a received policy, so a revision of 0 throws before anything is
  // signed.
  const body = normalizeDeliveryPolicy({
    version: DELIVERY_POLICY_VERSION,
    kind: 'delivery-policy',
    workspaceId,
    revision,
    mailbox,
    issuedAt,
    issuerDeviceId: ownerIdentity.deviceId,
  })
  return signRecord(ownerIdentity, body)
}

export function verifyDeliveryPolicy(
  policy: unknown,
  { ownerPublicKeyPem, workspaceId }: { ownerPublicKeyPem: string; workspaceId: string },
): DeliveryPolicy {
  const body = normalizeDeliveryPolicy(policy)
  if (body.workspaceId !== workspaceId) throw new Error('Delivery policy scope is invalid')
  // The signature is no part of the member rules, so it is read from the received policy and not
  // from the normalized body.
  return verifiedRecord(body, fields(policy).signature, {
    publicKeyPem: ownerPublicKeyPem,
    failure: 'Delivery policy signature is invalid',
  })
}

/** Without a policy the mailbox may be used. */
export function mailboxDeliveryAllowed(policy?: { mailbox?: unknown } | null): boolean {
  // Only an exact false closes the mailbox; a policy without the member, or with null in it,
  // leaves it open.
  return policy?.mailbox !== false
}
