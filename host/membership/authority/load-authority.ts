/*
 * Opens the authority stored with an app, or creates one when the app has none that this device
 * can use. Loading turns the file's unchecked values into a live authority by verifying the
 * roster, the blocked certificates and the delivery policy against the owner's key. Creating makes
 * a first key, lets the owner certify itself and writes the file before returning. Between the two
 * stands the question of whose file it is: one that names another device leads either to a fresh
 * authority or to an error that tells the user how to recover.
 */
import { existsSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createWorkspaceKeyEpoch } from '../../../runtime/app-sync/protocol/membership.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { CodedError } from '../../core/coded-error.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import type { DeviceIdentity } from '../device-identity.ts'
import {
  CONTROL_JOBS_FOLDER,
  readWorkspaceMeshAuthority,
  type WorkspaceAuthorityFile,
  writeAuthorityFile,
} from './authority-file.ts'
import {
  issueCheckedMembershipCertificate,
  verifiedDeliveryPolicy,
  verifyCheckedMembershipCertificate,
} from './verified-records.ts'
import { WorkspaceMeshAuthority } from './workspace-authority.ts'
import { verifyWorkspaceRoster } from './workspace-roster.ts'

export function loadWorkspaceMeshAuthority({
  file,
  workspaceId,
  identity,
  now = Date.now,
}: {
  file: string
  workspaceId: string
  identity: Pick<DeviceIdentity, 'deviceId'>
  now?: () => number
}): WorkspaceMeshAuthority {
  const stored = readWorkspaceMeshAuthority(file)
  if (!stored) throw new Error('Workspace Mesh authority is missing')
  if (stored.workspaceId !== workspaceId) throw new Error('Workspace Mesh authority scope is invalid')
  const { ownerPublicKeyPem, certificate, members, deliveryPolicy } = stored
  const workspace = createWorkspaceKeyEpoch({
    workspaceId,
    epoch: typeof stored.epoch === 'number' ? stored.epoch : Number.NaN,
    key: Buffer.from(stored.key, 'base64url'),
  })
  if (!ownerPublicKeyPem) throw new Error('Workspace owner public key is missing')
  // Asked before the roster is verified, so that a lost identity file gets its own code and a
  // remedy instead of a general verification error.
  if (fields(certificate).deviceId !== identity.deviceId) throw lostIdentity(stored)
  const revoked = new Set(stored.revokedDeviceIds)
  const localDeviceId = identity.deviceId
  const roster = verifyWorkspaceRoster({
    workspace,
    ownerPublicKeyPem,
    certificate,
    members,
    revoked,
    localDeviceId,
    now: now(),
  })
  // Blocked devices hold certificates of the present epoch, so they are verified against it just
  // as the members are.
  const blocked = stored.blockedMembers.map((member) =>
    verifyCheckedMembershipCertificate(member, {
      ownerPublicKeyPem,
      workspaceId,
      epoch: workspace.epoch,
      now: now(),
    }),
  )
  // The order matters: the verified values come after the stored ones and replace them. With
  // `stored` last, unverified data from the file would end up in the authority.
  const state = {
    ...stored,
    ...roster,
    workspace,
    revoked,
    blocked: new Map(blocked.map((member) => [member.deviceId, member])),
    deliveryPolicy:
      deliveryPolicy === null
        ? null
        : verifiedDeliveryPolicy(deliveryPolicy, { ownerPublicKeyPem, workspaceId }),
  }
  return new WorkspaceMeshAuthority(file, state, now)
}

/** Whether the file names only a device that this installation was before its identity file was lost. */
function isLeftBehind(file: string, { deviceId }: Pick<DeviceIdentity, 'deviceId'>): boolean {
  // True for a file whose owner is another device and whose only member is that owner. With owner
  // A, members [A] and this device B, the file may be replaced; with members [A, C] it may not,
  // because C still shares the app. The member certificates aren't verified here, only their IDs
  // are compared.
  const stored = readWorkspaceMeshAuthority(file)
  const { deviceId: owner, role } = fields(stored?.certificate)
  if (!stored || typeof owner !== 'string' || owner === deviceId || role !== 'owner') return false
  return stored.members.every((member) => fields(member).deviceId === owner)
}

/**
 * An owner has nobody to send it a new code, so its remedy is an exported archive, while a member
 * can join again.
 */
function lostIdentity({ certificate }: WorkspaceAuthorityFile): CodedError {
  const remedy =
    fields(certificate).role === 'owner'
      ? 'Without a backup, import an archive of the app that you exported earlier, and share the new app.'
      : 'Without a backup, join the app again with a new code.'
  return new CodedError('DEVICE_IDENTITY_LOST', 'Workspace membership does not authorize this device', {
    userMessage: `This app is shared with an earlier identity of this computer, which was lost with the file device-identity.secret.json. Put that file back into Quorlin’s data folder from a backup, and start Quorlin again. ${remedy}`,
  })
}

/** The authority that is stored with an app. An app that has none, and that this device has not joined, gets one of its own. */
export function openWorkspaceMeshAuthority(
  { workspaceId, joined, paths }: Pick<WorkspaceEntry, 'workspaceId' | 'joined' | 'paths'>,
  identity: DeviceIdentity,
  now?: () => number,
): WorkspaceMeshAuthority {
  const file = paths.meshAuthorityPath
  // Without its folder the app has been deleted or moved to the trash since the record was read.
  const isMissing = !existsSync(file) || isLeftBehind(file, identity)
  // A new authority is made only if all three conditions hold. A joined app with a missing file
  // goes on to loading, which throws, since a key made here would not be the one the other devices
  // share. An app whose folder is gone fails in the same way and isn't given a new file.
  return !joined && isMissing && existsSync(paths.workspaceRoot)
    ? createOwnerWorkspaceAuthority({ file, workspaceId, ownerIdentity: identity, now })
    : loadWorkspaceMeshAuthority({ file, workspaceId, identity, now })
}

/** A new authority with a first key, in place of one that was left behind. */
export function createOwnerWorkspaceAuthority({
  file,
  workspaceId,
  ownerIdentity,
  now = Date.now,
}: {
  file: string
  workspaceId: string
  ownerIdentity: DeviceIdentity
  now?: () => number
}): WorkspaceMeshAuthority {
  // The jobs are those of the earlier owner, whom nobody misses: nobody shares the app.
  if (existsSync(file)) rmSync(join(dirname(file), CONTROL_JOBS_FOLDER), { recursive: true, force: true })
  const workspace = createWorkspaceKeyEpoch({ workspaceId })
  const { publicMetadata: device, publicKeyPem: ownerPublicKeyPem, deviceId } = ownerIdentity
  // The owner's certificate is signed with its own identity, so the roster starts with a member
  // that verifies against `ownerPublicKeyPem` like those added later.
  const certificate = issueCheckedMembershipCertificate({ workspace, ownerIdentity, device, role: 'owner' })
  const state = {
    ...{ workspace, ownerPublicKeyPem, certificate },
    members: new Map([[deviceId, certificate]]),
    revoked: new Set<string>(),
    blocked: new Map(),
    ...{ connectPublicKeyPem: null, authorityRevision: 0 },
    ...{ lastMembershipTransition: null, controlCheckedAt: null, deliveryPolicy: null },
  }
  // Written before it is handed out. The key is new, and if it were used without being saved, the
  // next start would make a different one.
  writeAuthorityFile(file, state)
  return new WorkspaceMeshAuthority(file, state, now)
}
