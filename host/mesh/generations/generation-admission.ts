/*
 * Creates and checks the signed statement that lists a digest for every generation transition up
 * to the present one. Signing and verifying both go through the same validation, which rebuilds
 * the body from its known members, so both sides work on the same shape. Verification then
 * compares the scope with what the caller expects before it checks the owner's signature.
 */
import {
  type Signed,
  type SigningIdentity,
  signRecord,
  verifiedRecord,
} from '../../../runtime/app-sync/protocol/signed-record.mts'
import { fields, isSafeInteger, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { canonicalSha256 } from '../../core/canonical-json.ts'

export const GENERATION_ADMISSION_MAX_TRANSITIONS = 256

type AdmissionScope = { workspaceId: string; recipientDeviceId: string; membershipKeyEpoch: number }

type AdmissionBody = AdmissionScope & {
  version: 1
  generation: number
  transitions: { generation: number; digest: string }[]
}

/**
 * The owner's word, under the present key epoch and for one device, on every generation so far. With it a device that
 * joins late can trust certificates of epochs that it never saw.
 */
export type GenerationAdmission = Signed<AdmissionBody>

export function generationTransitionDigest({
  certificate,
  baseline,
}: {
  certificate?: unknown
  baseline?: unknown
}): string {
  // Certificate and baseline are hashed together, so a change in either gives another digest.
  return canonicalSha256({ certificate, baseline })
}

export function validateGenerationAdmission(value: unknown): AdmissionBody {
  const { version, workspaceId, recipientDeviceId, membershipKeyEpoch, generation, transitions } =
    fields(value)
  // Generation 1 has no transition, so generation 4 needs exactly three entries, for 2, 3 and 4.
  // The limit of 256 entries makes 257 the highest generation that can be admitted.
  if (
    version !== 1 ||
    typeof workspaceId !== 'string' ||
    workspaceId === '' ||
    !matches(recipientDeviceId, SHA256) ||
    !isSafeInteger(membershipKeyEpoch, 1) ||
    !isSafeInteger(generation, 2) ||
    !Array.isArray(transitions) ||
    transitions.length !== generation - 1 ||
    transitions.length > GENERATION_ADMISSION_MAX_TRANSITIONS
  ) {
    throw new Error('Generation admission scope is invalid')
  }
  // The entry at index 0 must be generation 2, index 1 generation 3, and so on, which rules out
  // gaps, duplicates and another order.
  const history = transitions.map(fields).map(({ generation, digest }, index) => {
    if (generation !== index + 2 || !matches(digest, SHA256))
      throw new Error('Generation admission history is invalid')
    return { generation, digest }
  })
  return { version, workspaceId, recipientDeviceId, membershipKeyEpoch, generation, transitions: history }
}

export function verifyGenerationAdmission(
  value: unknown,
  expected: AdmissionScope & { ownerPublicKeyPem: string },
): GenerationAdmission {
  const body = validateGenerationAdmission(value)
  // A genuine signature isn't enough: an admission for another device, workspace or key epoch is
  // refused here.
  if (
    (['workspaceId', 'recipientDeviceId', 'membershipKeyEpoch'] as const).some(
      (name) => body[name] !== expected[name],
    )
  ) {
    throw new Error('Generation admission scope is invalid')
  }
  const failure = 'Generation admission signature is invalid'
  return verifiedRecord(body, fields(value).signature, { publicKeyPem: expected.ownerPublicKeyPem, failure })
}

export function signGenerationAdmission(
  owner: SigningIdentity,
  body: Omit<AdmissionBody, 'version'>,
): GenerationAdmission {
  // An invalid body throws before anything is signed.
  return signRecord(owner, validateGenerationAdmission({ ...body, version: 1 }))
}
