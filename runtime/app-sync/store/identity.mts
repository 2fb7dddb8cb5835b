import { randomBytes } from 'node:crypto'
import {
  type RecoveryBootstrap,
  type ReplicaActivation,
  validateRecoveryBootstrap,
  validateReplicaActivation,
} from '../protocol/data-generation.mts'
import { isScopedText, matches, SHA256 } from '../protocol/values.mts'
import type { Author } from './replica-memory.mts'

/** What the host tells an app about itself at each start. Without a host nothing is given. */
export type GivenIdentity = {
  workspaceId?: string
  deviceId?: string
  dataGeneration?: number
  replicaIncarnationId?: string
  recoveryBootstrap?: RecoveryBootstrap
  replicaActivation?: ReplicaActivation
  /** The first snapshot from another device is still to come. */
  awaitsSnapshot: boolean
}

// The host's own name for a device without a key.
const UNNAMED_DEVICE = 'local-device'
const UNNAMED_WORKSPACE = 'local-workspace'

export function newIncarnation(): string {
  return randomBytes(32).toString('hex')
}

function parsed<Value>(text: string | undefined, validate: (value: unknown) => Value): Value | undefined {
  if (!text) return undefined
  try {
    return validate(JSON.parse(text))
  } catch (error) {
    // The host judges this record again before each step that follows from it.
    console.error('Ignored an invalid sync record from the environment:', error)
    return undefined
  }
}

export function identityFromEnvironment(environment: NodeJS.ProcessEnv): GivenIdentity {
  const text = (name: string) => (isScopedText(environment[name]) ? environment[name] : undefined)
  const generation = Number(environment.QUORLIN_DATA_GENERATION)
  const incarnation = environment.QUORLIN_REPLICA_INCARNATION_ID
  return {
    workspaceId: text('QUORLIN_WORKSPACE_ID'),
    deviceId: text('QUORLIN_DEVICE_ID'),
    dataGeneration: Number.isSafeInteger(generation) && generation >= 1 ? generation : undefined,
    replicaIncarnationId: matches(incarnation, SHA256) ? incarnation : undefined,
    recoveryBootstrap: parsed(environment.QUORLIN_RECOVERY_BOOTSTRAP, validateRecoveryBootstrap),
    replicaActivation: parsed(environment.QUORLIN_REPLICA_ACTIVATION, validateReplicaActivation),
    awaitsSnapshot: environment.QUORLIN_SYNC_BOOTSTRAP === 'initial-snapshot',
  }
}

/** Who a new store is. */
export function firstAuthor(given: GivenIdentity): Author {
  // Data that a Recovery point brought back without a store still answers as the point's identity.
  const { workspaceId, deviceId, dataGeneration, replicaIncarnationId } =
    given.recoveryBootstrap?.captured ?? given
  return {
    workspaceId: workspaceId ?? UNNAMED_WORKSPACE,
    deviceId: deviceId ?? UNNAMED_DEVICE,
    dataGeneration: dataGeneration ?? 1,
    replicaIncarnationId: replicaIncarnationId ?? newIncarnation(),
  }
}

/**
 * Who an existing store is from this start on. The host's word counts, but never sets a store back to an
 * earlier generation, and not while a step is pending in which the host itself asks for the next identity.
 */
export function nextAuthor(stored: Author, given: GivenIdentity): Author {
  if (given.recoveryBootstrap) return stored
  const author = {
    ...stored,
    workspaceId: given.workspaceId ?? stored.workspaceId,
    deviceId: given.deviceId ?? stored.deviceId,
  }
  const generation = given.dataGeneration ?? stored.dataGeneration
  if (author.workspaceId === stored.workspaceId && generation < stored.dataGeneration) return author
  if (given.replicaActivation && generation === stored.dataGeneration) return author
  return {
    ...author,
    dataGeneration: generation,
    replicaIncarnationId:
      given.replicaIncarnationId ??
      (generation === stored.dataGeneration ? stored.replicaIncarnationId : newIncarnation()),
  }
}
