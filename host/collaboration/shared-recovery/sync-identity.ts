/*
 * Works out the identity that a starting app gets: its bare replica, or the replica with one
 * unfinished step attached. The open generation jobs decide this. A recipient's activation is
 * looked for first and an owner's unpublished restore second, so the result carries at most one of
 * the two records. Each record is validated and compared with its job and the current replica
 * before it is handed out, and a mismatch throws instead of falling back to the bare replica.
 */
import {
  type RecoveryBootstrap,
  type RecoverySyncIdentity,
  type ReplicaActivation,
  validateRecoveryBootstrap,
  validateRecoverySyncIdentity,
  validateReplicaActivation,
  verifyDataGeneration,
} from '../../../runtime/app-sync/protocol/data-generation.mts'
import type { SharedGenerationJob } from '../../mesh/generations/generation-coordinator.ts'
import type { SharingSession } from '../sharing-session.ts'
import {
  generationJobMatchesActivation,
  isOwnerJob,
  isRecipientJob,
  type OwnerJob,
  type RecipientJob,
} from './generation-details.ts'

/** Which replica of which data generation an app is. */
export interface Replica {
  dataGeneration: number
  replicaIncarnationId: string | null
}

/** What the app is told at its start. The two records name a step that it must finish before it takes the identity. */
export interface RuntimeSyncIdentity extends Replica {
  replicaIncarnationId: string
  recoveryBootstrap?: RecoveryBootstrap
  replicaActivation?: ReplicaActivation
}

/**
 * Both parts must match, so one generation under two incarnations is two replicas. Two null
 * incarnations of the same generation count as equal.
 */
export function isSameReplica(left: Replica, right: Replica): boolean {
  return (
    left.dataGeneration === right.dataGeneration && left.replicaIncarnationId === right.replicaIncarnationId
  )
}

export function recoverySyncIdentity(
  { record, identity }: SharingSession,
  replica: Replica,
): RecoverySyncIdentity {
  const { workspaceId } = record
  return validateRecoverySyncIdentity({ ...replica, version: 1, workspaceId, deviceId: identity.deviceId })
}

export function runtimeSyncIdentity(
  session: SharingSession,
  openJobs: SharedGenerationJob[],
): RuntimeSyncIdentity {
  const { replica, access, isOwner, keyEpoch } = session
  if (!access.runtimeAllowed) return replica

  const activating = openJobs.filter(isRecipientJob).filter(({ detail }) => detail.replicaActivation)
  if (activating.length > 1) throw new Error('Multiple recipient replica activations are pending')
  if (activating[0]) return { ...replica, replicaActivation: pendingActivation(session, activating[0]) }

  // A job drops out once it is published, and also when the key changes: one made under epoch 3 is
  // passed over when the session is at 4.
  const restoring = openJobs
    .filter(isOwnerJob)
    .filter(({ publishedAt }) => publishedAt === null)
    .filter(({ detail }) => isOwner && detail.restoreBootstrap && detail.membershipKeyEpoch === keyEpoch)
  if (restoring.length > 1) throw new Error('Multiple shared Recovery runtime bootstraps are active')
  const [job] = restoring
  if (!job) return replica
  return { ...replica, recoveryBootstrap: pendingBootstrap(session, job) }
}

function scopeOf({ record, identity, keyEpoch }: SharingSession) {
  return { workspaceId: record.workspaceId, deviceId: identity.deviceId, membershipKeyEpoch: keyEpoch }
}

function pendingActivation(session: SharingSession, job: RecipientJob): ReplicaActivation {
  const { replica, certificate, authority } = session
  const { membershipKeyEpoch } = job.detail.certificate
  // The epoch comes from the job's certificate, not from the session, so a job issued under epoch
  // 3 is still checked against 3 after the session has moved to 4.
  const scope = { ...scopeOf(session), membershipKeyEpoch }
  const activation = validateReplicaActivation(job.detail.replicaActivation, scope)
  const { issuerDeviceId } = verifyDataGeneration(job.detail.certificate, {
    ...scope,
    ownerPublicKeyPem: authority.ownerPublicKeyPem,
    currentGeneration: job.parentGeneration,
  })
  // The app may still run as the previous incarnation or already as the new one, so a restart
  // after the switch gets the same activation again. The generation has no such leeway: it must
  // already be the job's.
  const incarnations = [activation.previousReplicaIncarnationId, activation.replicaIncarnationId]
  if (
    session.isOwner ||
    certificate.issuerDeviceId !== issuerDeviceId ||
    job.state !== 'waiting-for-peers' ||
    job.id !== activation.transitionId ||
    job.generation !== activation.dataGeneration ||
    job.generation !== replica.dataGeneration ||
    !generationJobMatchesActivation(job, activation) ||
    !incarnations.includes(replica.replicaIncarnationId)
  ) {
    throw new Error('Recipient bootstrap conflicts with its durable generation job')
  }
  return activation
}

function pendingBootstrap(session: SharingSession, job: OwnerJob): RecoveryBootstrap {
  const bootstrap = validateRecoveryBootstrap(job.detail.restoreBootstrap, scopeOf(session))
  const { transitionId, parent, next } = bootstrap
  // Generation and incarnation are compared as a pair: with parent 4/a and next 5/b, a session at
  // 5/a is refused.
  if (
    transitionId !== job.id ||
    parent.dataGeneration !== job.parentGeneration ||
    ![parent, next].some((replica) => isSameReplica(replica, session.replica))
  ) {
    throw new Error('Recovery runtime bootstrap conflicts with its durable owner job')
  }
  return bootstrap
}
