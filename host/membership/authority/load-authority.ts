import { createWorkspaceKeyEpoch } from '../../../runtime/app-sync/protocol/membership.mts'
import type { DeviceIdentity } from '../device-identity.ts'
import {
  type MembershipTransitionMetadata,
  readWorkspaceMeshAuthority,
  requireAuthorityFile,
  storedDeliveryPolicy,
  writeAuthorityFile,
} from './authority-file.ts'
import { issueCheckedMembershipCertificate } from './verified-records.ts'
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
  const state = {
    ...stored,
    ...roster,
    workspace,
    revoked,
    connectPublicKeyPem: connectPublicKeyPem ?? stored.connectPublicKeyPem,
    deliveryPolicy: storedDeliveryPolicy(stored, ownerPublicKeyPem),
  }
  return new WorkspaceMeshAuthority(file, state, now)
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
    lastMembershipTransition,
    controlCheckedAt,
    connectPublicKeyPem: stored?.connectPublicKeyPem ?? null,
    authorityRevision: stored?.authorityRevision ?? 0,
    deliveryPolicy: storedDeliveryPolicy(stored, ownerPublicKeyPem),
  })
  return file
}
