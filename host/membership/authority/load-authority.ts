import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createWorkspaceKeyEpoch } from '../../../runtime/app-sync/protocol/membership.mts'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { CodedError } from '../../core/coded-error.ts'
import type { DeviceIdentity } from '../device-identity.ts'
import {
  CONTROL_JOBS_FOLDER,
  type MembershipTransitionMetadata,
  readWorkspaceMeshAuthority,
  requireAuthorityFile,
  storedDeliveryPolicy,
  type WorkspaceAuthorityFile,
  writeAuthorityFile,
} from './authority-file.ts'
import { issueCheckedMembershipCertificate, verifyCheckedMembershipCertificate } from './verified-records.ts'
import { WorkspaceMeshAuthority } from './workspace-authority.ts'
import { type RosterInput, verifyWorkspaceRoster } from './workspace-roster.ts'

export function loadWorkspaceMeshAuthority({
  file,
  workspaceId,
  identity,
  connectPublicKeyPem,
  now = Date.now,
}: {
  file: string
  workspaceId: string
  identity: Pick<DeviceIdentity, 'deviceId'>
  connectPublicKeyPem?: string | null
  now?: () => number
}): WorkspaceMeshAuthority {
  const stored = requireAuthorityFile(file, workspaceId)
  const { ownerPublicKeyPem, certificate, members } = stored
  const workspace = createWorkspaceKeyEpoch({
    workspaceId,
    epoch: typeof stored.epoch === 'number' ? stored.epoch : Number.NaN,
    key: Buffer.from(stored.key, 'base64url'),
  })
  if (!ownerPublicKeyPem) throw new Error('Workspace owner public key is missing')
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
  const blocked = stored.blockedMembers.map((member) =>
    verifyCheckedMembershipCertificate(member, {
      ownerPublicKeyPem,
      workspaceId,
      epoch: workspace.epoch,
      now: now(),
    }),
  )
  const state = {
    ...stored,
    ...roster,
    workspace,
    revoked,
    blocked: new Map(blocked.map((member) => [member.deviceId, member])),
    connectPublicKeyPem: connectPublicKeyPem ?? stored.connectPublicKeyPem,
    deliveryPolicy: storedDeliveryPolicy(stored, ownerPublicKeyPem),
  }
  return new WorkspaceMeshAuthority(file, state, now)
}

/** Whether the file names only a device that this installation was before its identity file was lost. */
export function isLeftBehind(file: string, { deviceId }: Pick<DeviceIdentity, 'deviceId'>): boolean {
  const stored = readWorkspaceMeshAuthority(file)
  const { deviceId: owner, role } = fields(stored?.certificate)
  if (!stored || typeof owner !== 'string' || owner === deviceId || role !== 'owner') return false
  return stored.members.every((member) => fields(member).deviceId === owner)
}

function lostIdentity({ certificate }: WorkspaceAuthorityFile): CodedError {
  const remedy =
    fields(certificate).role === 'owner'
      ? 'Without a backup, a member can open a Recovery point of the app as a private copy and share that.'
      : 'Without a backup, delete the app here and join it again with a new code.'
  return new CodedError('DEVICE_IDENTITY_LOST', 'Workspace membership does not authorize this device', {
    userMessage: `This app is shared with an earlier identity of this computer, which was lost with the file device-identity.secret.json. Put that file back into Quorlin’s data folder from a backup, and start Quorlin again. ${remedy}`,
  })
}

/** The workspace's authority, whoever its owner is; without a file, a new one that this device owns. */
export function createOwnerWorkspaceAuthority({
  file,
  workspaceId,
  ownerIdentity,
  now,
}: {
  file: string
  workspaceId: string
  ownerIdentity: DeviceIdentity
  now?: () => number
}): WorkspaceMeshAuthority {
  if (!file || !workspaceId || !ownerIdentity)
    throw new Error('Owner workspace authority input is incomplete')
  if (isLeftBehind(file, ownerIdentity)) {
    // Nobody shares the app, so nobody misses the earlier owner.
    rmSync(join(dirname(file), CONTROL_JOBS_FOLDER), { recursive: true, force: true })
    rmSync(file)
  }
  if (!readWorkspaceMeshAuthority(file)) {
    const workspace = createWorkspaceKeyEpoch({ workspaceId })
    const { publicMetadata: device, publicKeyPem: ownerPublicKeyPem, deviceId: localDeviceId } = ownerIdentity
    const certificate = issueCheckedMembershipCertificate({ workspace, ownerIdentity, device, role: 'owner' })
    writeWorkspaceAuthorityEpoch({
      file,
      workspace,
      ownerPublicKeyPem,
      certificate,
      members: [certificate],
      localDeviceId,
    })
  }
  return loadWorkspaceMeshAuthority({ file, workspaceId, identity: ownerIdentity, now })
}

interface AuthorityEpoch extends Omit<RosterInput, 'revoked'> {
  file: string
  revokedDeviceIds?: Iterable<string>
  lastMembershipTransition?: MembershipTransitionMetadata | null
  controlCheckedAt?: string | null
}

/** Replaces key and roster. The Connect key, its revision and the delivery policy outlast an epoch. */
export function writeWorkspaceAuthorityEpoch(epoch: AuthorityEpoch): string {
  const {
    file,
    workspace,
    ownerPublicKeyPem,
    lastMembershipTransition = null,
    controlCheckedAt = null,
  } = epoch
  if (
    !file ||
    !workspace.workspaceId ||
    workspace.key.length !== 32 ||
    !ownerPublicKeyPem ||
    !epoch.localDeviceId
  ) {
    throw new Error('Workspace authority epoch input is incomplete')
  }
  const revoked = new Set(epoch.revokedDeviceIds)
  const roster = verifyWorkspaceRoster({ ...epoch, revoked })
  const stored = readWorkspaceMeshAuthority(file)
  if (stored && stored.workspaceId !== workspace.workspaceId)
    throw new Error('Workspace authority scope is invalid')
  writeAuthorityFile(file, {
    ...roster,
    workspace,
    ownerPublicKeyPem,
    revoked,
    blocked: new Map(),
    lastMembershipTransition,
    controlCheckedAt,
    connectPublicKeyPem: stored?.connectPublicKeyPem ?? null,
    authorityRevision: stored?.authorityRevision ?? 0,
    deliveryPolicy: storedDeliveryPolicy(stored, ownerPublicKeyPem),
  })
  return file
}
