/*
 * Checks values of unknown type before the Mesh uses them as typed ones. The small helpers hand
 * back the very value they were given or throw; the two record checks run lists of member names
 * through the authority helpers and return a shallow copy.
 */
import type {
  DataGenerationCertificate,
  ReplicaActivation,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import { fields, isSafeInteger } from '../../../runtime/app-sync/protocol/values.mts'

/**
 * The casts below hide a forgotten name from the type checker: a member missing from these lists
 * goes unchecked.
 */
const GENERATION_TEXTS = [
  'workspaceId',
  'baselineId',
  'issuerDeviceId',
  'transitionId',
  'baselineDigest',
  'ownerReplicaIncarnationId',
  'shapeId',
]
const GENERATION_INTEGERS = ['generation', 'parentGeneration', 'membershipKeyEpoch', 'syncSchemaVersion']
const ACTIVATION_TEXTS = [
  'transitionId',
  'deviceId',
  'workspaceId',
  'snapshotId',
  'manifestDigest',
  'previousReplicaIncarnationId',
  'replicaIncarnationId',
]

/**
 * An empty text passes.
 */
export function meshText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Mesh text field is invalid')
  return value
}

/**
 * Fractions and negative numbers pass; NaN, the infinities and a text such as '5' throw.
 */
export function meshNumber(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error('Mesh numeric field is invalid')
  return value
}

/**
 * The elements stay unknown, so the caller has to check each of them.
 */
export function meshList(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Error('Mesh list is invalid')
  return value
}

export function meshAuthorityText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Mesh authority text field is invalid')
  return value
}

export function meshAuthorityInteger(value: unknown): number {
  if (!isSafeInteger(value)) throw new Error('Mesh authority numeric field is invalid')
  return value
}

/** Checks the members that the Mesh stores and compares. It doesn't verify the signature. */
export function normalizeGenerationCertificate(value: unknown): DataGenerationCertificate {
  const certificate = fields(value)
  for (const name of GENERATION_TEXTS) meshAuthorityText(certificate[name])
  for (const name of GENERATION_INTEGERS) meshAuthorityInteger(certificate[name])
  // The number 2 is required: the text '2' fails as well.
  if (certificate.version !== 2) throw new Error('Mesh generation version is invalid')
  // Members outside the lists are kept in the copy, unchecked.
  return { ...certificate } as DataGenerationCertificate
}

/**
 * Unlike the certificate check, this one looks at texts only and at no version.
 */
export function checkReplicaActivationFields(value: unknown): ReplicaActivation {
  const activation = fields(value)
  for (const name of ACTIVATION_TEXTS) meshAuthorityText(activation[name])
  return { ...activation } as ReplicaActivation
}
