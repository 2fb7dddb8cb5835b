/*
 * Issues and verifies the owner's signed step from one data generation to the next, and checks the
 * unsigned records that tell which replica takes part in such a step. Issuing and verifying run
 * the same way: gather a body from named members, judge it by shared rules, put a frozen copy of
 * the frontier in it, and only then sign it or check the signature. The other validators rebuild a
 * value from its named members and compare the result with what the caller expects, where an
 * expectation left out is met.
 */
import { randomUUID } from 'node:crypto'
import { codedError } from './coded-error.mts'
import { isIncarnationFrontier } from './generation-baseline.mts'
import { atLeast, digest, identifier, is, type MemberRules, rebuild } from './member-rules.mts'
import type { MembershipCertificate } from './membership.mts'
import { type Signed, type SigningIdentity, signRecord, verifiedRecord } from './signed-record.mts'
import { fields, IDENTIFIER, isProtocolTimestamp, isSafeInteger, matches, SHA256 } from './values.mts'

export const DATA_GENERATION_PROTOCOL_VERSION = 2

type DataGenerationBody = {
  version: typeof DATA_GENERATION_PROTOCOL_VERSION
  transitionId: string
  workspaceId: string
  generation: number
  parentGeneration: number
  membershipKeyEpoch: number
  shapeId: string
  syncSchemaVersion: number
  baselineId: string
  baselineDigest: string
  ownerReplicaIncarnationId: string
  /**
   * Null when no recovery is the source; issuing and verifying both turn an empty text into null,
   * so that the signed body has one form.
   */
  sourceRecoveryId: string | null
  frontier: Readonly<Record<string, number>>
  issuedAt: string
  issuerDeviceId: string
}

/** The owner's word that one generation of an app's data follows another, from a given baseline. */
export type DataGenerationCertificate = Signed<DataGenerationBody>

/**
 * Counts from the generation in force: with `currentGeneration` 1 the certificate has parent 1 and
 * generation 2. The baseline's id and digest come from the caller and are judged here by form
 * alone.
 */
export function issueDataGeneration({
  workspaceId,
  currentGeneration = 1,
  transitionId = randomUUID(),
  membershipKeyEpoch,
  shapeId,
  syncSchemaVersion,
  baselineId,
  baselineDigest,
  ownerReplicaIncarnationId,
  sourceRecoveryId = null,
  frontier = {},
  ownerIdentity,
  ownerCertificate,
  issuedAt = new Date().toISOString(),
}: {
  workspaceId: string
  currentGeneration?: number
  transitionId?: string
  membershipKeyEpoch: number
  shapeId: string
  syncSchemaVersion: number
  baselineId: string
  baselineDigest: string
  ownerReplicaIncarnationId: string
  sourceRecoveryId?: string | null
  frontier?: Record<string, number>
  ownerIdentity: SigningIdentity
  ownerCertificate: MembershipCertificate
  issuedAt?: string
}): DataGenerationCertificate {
  // The owner certificate must have been verified before the call; this step ties it to the
  // signing device and the workspace. A missing certificate ends in the same error.
  if (
    ownerCertificate?.role !== 'owner' ||
    ownerCertificate.deviceId !== ownerIdentity?.deviceId ||
    ownerCertificate.workspaceId !== workspaceId
  ) {
    throw new Error('Only the verified workspace owner can issue a data generation')
  }
  const body: DataGenerationBody = {
    version: DATA_GENERATION_PROTOCOL_VERSION,
    transitionId,
    workspaceId,
    generation: currentGeneration + 1,
    parentGeneration: currentGeneration,
    membershipKeyEpoch,
    shapeId,
    syncSchemaVersion,
    baselineId,
    baselineDigest,
    ownerReplicaIncarnationId,
    sourceRecoveryId: sourceRecoveryId || null,
    frontier,
    issuedAt,
    issuerDeviceId: ownerIdentity.deviceId,
  }
  if (
    !isSafeInteger(currentGeneration, 1) ||
    !hasGenerationIds(body) ||
    (body.sourceRecoveryId !== null && !matches(body.sourceRecoveryId, IDENTIFIER)) ||
    membershipKeyEpoch !== ownerCertificate.keyEpoch
  ) {
    throw new Error('Data generation input is invalid')
  }
  return signRecord(ownerIdentity, withOwnFrontier(body))
}

export function verifyDataGeneration(
  certificate: unknown,
  {
    ownerPublicKeyPem,
    workspaceId,
    currentGeneration = 1,
    membershipKeyEpoch,
  }: {
    ownerPublicKeyPem: string
    workspaceId: string
    currentGeneration?: number
    membershipKeyEpoch?: number | null
  },
): DataGenerationCertificate {
  const source = fields(certificate) as DataGenerationCertificate
  // Rebuilt from named members, with the same defaults as in issuing, because the signature is
  // checked against this body and not against the received object. A member that is not listed
  // here has no part in the check.
  const body: DataGenerationBody = {
    version: source.version,
    transitionId: source.transitionId,
    workspaceId: source.workspaceId,
    generation: source.generation,
    parentGeneration: source.parentGeneration,
    membershipKeyEpoch: source.membershipKeyEpoch,
    shapeId: source.shapeId,
    syncSchemaVersion: source.syncSchemaVersion,
    baselineId: source.baselineId,
    baselineDigest: source.baselineDigest,
    ownerReplicaIncarnationId: source.ownerReplicaIncarnationId,
    sourceRecoveryId: source.sourceRecoveryId || null,
    frontier: source.frontier ?? {},
    issuedAt: source.issuedAt,
    issuerDeviceId: source.issuerDeviceId,
  }
  // Only the direct successor passes: with `currentGeneration` 3 the parent must be 3 and the
  // generation 4, so a repeated certificate for 3 and a jump to 5 are both refused. The key epoch
  // counts only when the caller gives one.
  if (
    body.version !== DATA_GENERATION_PROTOCOL_VERSION ||
    body.workspaceId !== workspaceId ||
    body.parentGeneration !== currentGeneration ||
    body.generation !== currentGeneration + 1 ||
    !hasGenerationIds(body) ||
    !isExpected(body.membershipKeyEpoch, membershipKeyEpoch) ||
    !isProtocolTimestamp(body.issuedAt)
  ) {
    throw new Error('Data generation scope is invalid')
  }
  const owned = withOwnFrontier(body)
  // The frontier is known to be well formed by now. It must also name the owner's own incarnation,
  // so an absent frontier, read as empty above, is refused here at the latest.
  if (!Object.hasOwn(owned.frontier, owned.ownerReplicaIncarnationId)) {
    throw new Error('Data generation baseline does not bind the owner incarnation')
  }
  return verifiedRecord(owned, source.signature, {
    publicKeyPem: ownerPublicKeyPem,
    failure: 'Data generation signature is invalid',
  })
}

/** What issuing and verifying judge alike: the ids, the digests and the numbers beside the generation. */
function hasGenerationIds(body: DataGenerationBody): boolean {
  return (
    matches(body.transitionId, IDENTIFIER) &&
    matches(body.baselineId, IDENTIFIER) &&
    isSafeInteger(body.membershipKeyEpoch) &&
    matches(body.shapeId, SHA256) &&
    matches(body.baselineDigest, SHA256) &&
    matches(body.ownerReplicaIncarnationId, SHA256) &&
    isSafeInteger(body.syncSchemaVersion, 1)
  )
}

/**
 * A shallow copy is enough to detach the frontier, since its values are numbers. The body passed
 * in stays as it was.
 */
function withOwnFrontier(body: DataGenerationBody): DataGenerationBody {
  if (!isIncarnationFrontier(body.frontier)) throw new Error('Data generation frontier is invalid')
  return { ...body, frontier: Object.freeze({ ...body.frontier }) }
}

/** An expectation that is not given is met by everything. */
function isExpected(value: unknown, expectation: unknown): boolean {
  // Only undefined and null count as not given; an expected 0 or empty text is still compared.
  return expectation === undefined || expectation === null || value === expectation
}

/** A device's record that it replaced its replica incarnation by importing a generation's baseline. */
export type ReplicaActivation = {
  version: 1
  workspaceId: string
  deviceId: string
  dataGeneration: number
  membershipKeyEpoch: number
  transitionId: string
  snapshotId: string
  manifestDigest: string
  previousReplicaIncarnationId: string
  replicaIncarnationId: string
}

/**
 * The first transition leads from generation 1 to 2, so an activation with a number below 2 is
 * refused.
 */
const REPLICA_ACTIVATION: MemberRules<ReplicaActivation> = {
  version: is(1),
  workspaceId: identifier,
  deviceId: digest,
  dataGeneration: atLeast(2),
  membershipKeyEpoch: atLeast(1),
  transitionId: identifier,
  snapshotId: identifier,
  manifestDigest: digest,
  previousReplicaIncarnationId: digest,
  replicaIncarnationId: digest,
}

type ReplicaExpectations = {
  workspaceId?: string | null
  deviceId?: string | null
  membershipKeyEpoch?: number | null
}

export function validateReplicaActivation(
  value: unknown,
  expected: ReplicaExpectations = {},
): ReplicaActivation {
  const activation = rebuild(value, REPLICA_ACTIVATION)
  // An incarnation that equals the previous one is refused, as nothing would have been replaced.
  // Malformed, stale and foreign values share one code, by which a caller can tell this failure
  // from others.
  if (
    !activation ||
    activation.replicaIncarnationId === activation.previousReplicaIncarnationId ||
    !isExpected(activation.workspaceId, expected.workspaceId) ||
    !isExpected(activation.deviceId, expected.deviceId) ||
    !isExpected(activation.membershipKeyEpoch, expected.membershipKeyEpoch)
  ) {
    throw codedError(
      'INVALID_REPLICA_ACTIVATION',
      'Replica activation is missing, unsupported, stale, or foreign',
    )
  }
  return activation
}

/** Which replica of which generation a copy of an app's data is. */
export type RecoverySyncIdentity = {
  version: 1
  workspaceId: string
  deviceId: string
  dataGeneration: number
  replicaIncarnationId: string
}

/**
 * Generation 1 is valid here, unlike in an activation, because a copy may stem from data that
 * never went through a transition.
 */
const RECOVERY_SYNC_IDENTITY: MemberRules<RecoverySyncIdentity> = {
  version: is(1),
  workspaceId: identifier,
  deviceId: digest,
  dataGeneration: atLeast(1),
  replicaIncarnationId: digest,
}

export function validateRecoverySyncIdentity(
  value: unknown,
  expected: Pick<ReplicaExpectations, 'workspaceId' | 'deviceId'> = {},
): RecoverySyncIdentity {
  const identity = rebuild(value, RECOVERY_SYNC_IDENTITY)
  if (
    !identity ||
    !isExpected(identity.workspaceId, expected.workspaceId) ||
    !isExpected(identity.deviceId, expected.deviceId)
  ) {
    throw new Error('Recovery captured Sync identity is missing, unsupported, or foreign')
  }
  return identity
}

/** The identities of an app that is restored into a new data generation. */
export type RecoveryBootstrap = {
  version: 1
  transitionId: string
  membershipKeyEpoch: number
  /** What the app ran as before the restore. */
  parent: RecoverySyncIdentity
  /** What the restored data was captured as. */
  captured: RecoverySyncIdentity
  /** What the app becomes. */
  next: RecoverySyncIdentity
}

export function validateRecoveryBootstrap(
  value: unknown,
  expected: ReplicaExpectations = {},
): RecoveryBootstrap {
  const { version, transitionId, membershipKeyEpoch, ...identities } = fields(value)
  if (
    version !== 1 ||
    !matches(transitionId, IDENTIFIER) ||
    !isSafeInteger(membershipKeyEpoch, 1) ||
    !isExpected(membershipKeyEpoch, expected.membershipKeyEpoch)
  ) {
    throw new Error('Recovery runtime bootstrap is missing, unsupported, or stale')
  }
  // The parent is held against the caller's expectations and then serves as the expectation for
  // the other two, which binds all three to one workspace and one device. The order matters: the
  // parent must be valid before it can judge the others.
  const parent = validateRecoverySyncIdentity(identities.parent, expected)
  const captured = validateRecoverySyncIdentity(identities.captured, parent)
  const next = validateRecoverySyncIdentity(identities.next, parent)
  // With a parent at generation 5, the captured data may be of 1 to 5 and the next must be 6. The
  // next incarnation must differ from both others, while parent and captured may share theirs.
  if (
    captured.dataGeneration > parent.dataGeneration ||
    next.dataGeneration !== parent.dataGeneration + 1 ||
    next.replicaIncarnationId === parent.replicaIncarnationId ||
    next.replicaIncarnationId === captured.replicaIncarnationId
  ) {
    throw new Error('Recovery runtime bootstrap does not describe a forward transition')
  }
  return { version, transitionId, membershipKeyEpoch, parent, captured, next }
}
