/*
 * Keeps a device's workspace authority as a JSON file and checks its shape when it is read back.
 * Reading goes from the text through the zod schema to a stored object in which certificates,
 * epoch and policy are still unknown values; load-authority.ts verifies those and builds the state
 * from them. Writing goes the other way, and flattens the maps and sets of that state to arrays.
 * An absent file is an ordinary answer, while text that can't be parsed or has the wrong shape
 * throws.
 */
import { readFileSync } from 'node:fs'
import { z } from 'zod'
import type { DeliveryPolicy } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import type {
  MembershipCertificate,
  WorkspaceKeyEpoch,
} from '../../../runtime/app-sync/protocol/membership.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { plainObject } from '../../core/loose-values.ts'

/**
 * A file with another number is refused and not converted, so raising this shuts out the files
 * already on disk.
 */
export const AUTHORITY_FILE_VERSION = 3
/** The owner's removal jobs lie in this folder beside the file. */
export const CONTROL_JOBS_FOLDER = 'mesh-control-jobs'

const INCOMPLETE = 'Workspace Mesh authority is incomplete; preserve it and use a fresh isolated workspace'
const INVALID_METADATA = 'Workspace membership transition metadata is invalid'
const INVALID_REVOKED = 'Workspace revoked device IDs are invalid'
const INVALID_REVISION = 'Saved workspace authority revision is invalid'

/**
 * Loose, so fields that aren't named here survive the read. The optional ones may be absent from
 * stored metadata: when `revokedDeviceIds` is, devicesOnlyBlocked looks for the list in the saved
 * transition job.
 */
const transitionMetadata = z.looseObject({
  transitionId: z.string(),
  digest: z.string(),
  newEpoch: z.number(),
  priorEpoch: z.number().optional(),
  removedDeviceId: z.string().optional(),
  revokedDeviceIds: z.array(z.string()).optional(),
  createdAt: z.string().optional(),
  adoptedAt: z.string().optional(),
  currentEpochBootstrap: z.boolean().optional(),
})

export type MembershipTransitionMetadata = z.output<typeof transitionMetadata>

/**
 * An absent field becomes null, while a value of another type fails with the given message.
 */
const optionalAuthorityText = (error: string) => z.string({ error }).nullable().default(null)

/** The members stand in the order in which their faults are reported. */
const authorityFile = z.object({
  version: z.literal(AUTHORITY_FILE_VERSION, {
    error: 'Workspace Mesh authority version is unsupported; preserve it and use a fresh isolated workspace',
  }),
  workspaceId: z.string({ error: INCOMPLETE }).min(1),
  members: z.array(z.unknown(), { error: INCOMPLETE }),
  key: z.string({ error: INCOMPLETE }),
  ownerPublicKeyPem: z.string({ error: INCOMPLETE }),
  revokedDeviceIds: z.array(z.string({ error: INVALID_REVOKED }), { error: INVALID_REVOKED }).default([]),
  blockedMembers: z.array(z.unknown()).default([]),
  authorityRevision: z.int({ error: INVALID_REVISION }).min(0, { error: INVALID_REVISION }).default(0),
  connectPublicKeyPem: optionalAuthorityText('Workspace authority Connect key is invalid'),
  controlCheckedAt: optionalAuthorityText('Workspace authority control time is invalid'),
  lastMembershipTransition: z.unknown().default(null),
  deliveryPolicy: z.unknown().default(null),
  epoch: z.unknown().default(null),
  certificate: z.unknown().default(null),
})

/** The file with its shape checked. Certificates, epoch and policy are still unverified. */
export type WorkspaceAuthorityFile = Readonly<
  z.output<typeof authorityFile> & { lastMembershipTransition: MembershipTransitionMetadata | null }
>

/**
 * The form held in memory. Both maps are keyed by device ID, and `revoked` may name devices whose
 * certificate isn't kept.
 */
export interface AuthorityState {
  workspace: WorkspaceKeyEpoch
  ownerPublicKeyPem: string
  connectPublicKeyPem: string | null
  authorityRevision: number
  certificate: MembershipCertificate
  members: Map<string, MembershipCertificate>
  revoked: Set<string>
  /** The certificates of those that Connect has blocked in this epoch. The owner needs them for the next. */
  blocked: Map<string, MembershipCertificate>
  lastMembershipTransition: MembershipTransitionMetadata | null
  controlCheckedAt: string | null
  deliveryPolicy: DeliveryPolicy | null
}

export function parseMembershipTransitionMetadata(value: unknown): MembershipTransitionMetadata {
  const result = transitionMetadata.safeParse(value)
  if (!result.success) throw new Error(INVALID_METADATA)
  return result.data
}

function parseAuthorityFile(value: unknown): WorkspaceAuthorityFile {
  const result = authorityFile.safeParse(plainObject(value))
  if (!result.success) throw new Error(result.error.issues[0]?.message)
  // Parsed apart from the schema, since null is allowed here and a bad value has a message of its
  // own.
  const last = result.data.lastMembershipTransition
  return {
    ...result.data,
    lastMembershipTransition: last === null ? null : parseMembershipTransitionMetadata(last),
  }
}

export function readWorkspaceMeshAuthority(file: string): WorkspaceAuthorityFile | null {
  let value: unknown
  try {
    value = JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    // Only an absent file gives null; one that can't be read or parsed must not pass for an app
    // that has no authority yet.
    if (hasErrorCode(error, 'ENOENT')) return null
    // No cause: a parser's message quotes the text, which holds the workspace key.
    throw new Error('Workspace Mesh authority is unreadable')
  }
  return parseAuthorityFile(value)
}

/**
 * The keys of the maps are dropped, because each certificate names its device. The revoked IDs are
 * sorted so that the same set is written in the same order. `updatedAt` is for the file alone: the
 * schema doesn't name it, so reading strips it.
 */
export function serializeWorkspaceMeshAuthority(state: AuthorityState) {
  return {
    version: AUTHORITY_FILE_VERSION,
    workspaceId: state.workspace.workspaceId,
    epoch: state.workspace.epoch,
    key: Buffer.from(state.workspace.key).toString('base64url'),
    ownerPublicKeyPem: state.ownerPublicKeyPem,
    connectPublicKeyPem: state.connectPublicKeyPem,
    authorityRevision: state.authorityRevision,
    certificate: state.certificate,
    members: [...state.members.values()],
    revokedDeviceIds: [...state.revoked].sort(),
    blockedMembers: [...state.blocked.values()],
    lastMembershipTransition: state.lastMembershipTransition,
    controlCheckedAt: state.controlCheckedAt,
    deliveryPolicy: state.deliveryPolicy,
    updatedAt: new Date().toISOString(),
  }
}

export function writeAuthorityFile(file: string, state: AuthorityState): void {
  writeJsonAtomic(file, serializeWorkspaceMeshAuthority(state))
}
