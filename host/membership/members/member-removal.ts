import { errorCode, errorMessage, userError } from '../../core/coded-error.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { devicesOnlyBlocked } from '../authority/blocked-devices.ts'
import { createMembershipTransition } from '../authority/epoch-transition.ts'
import {
  transitionJobPath,
  unfinishedTransitionJobs,
  writeMembershipTransitionJob,
} from '../authority/transition-jobs.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { type ConnectMember, unacknowledged } from '../connect/connect-records.ts'
import { ControlRefresh, transitionJobsFolder } from '../connect/control-refresh.ts'
import type { WorkspaceControl } from '../connect/workspace-control.ts'
import { isOwnKey } from '../device-identity.ts'
import { shortName } from './membership-status.ts'

export type RemovalResult = {
  revoked: true
  localDataDeleted: false
  transitionId: string | null
  keyEpoch: number
  pendingAcknowledgements: string[]
}

/** Trying again won't help, so the person is told the reason. */
function refusedRemoval(error: unknown) {
  return userError(errorCode(error) ?? 'REMOVAL_REFUSED', errorMessage(error), { cause: error })
}

/** Moves the workspace to a new key. Once its job file is written, later refreshes finish whatever fails here. */
export function removeMember(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  removedDeviceId: string,
): Promise<RemovalResult> {
  return workspaces.asOwner(
    entry,
    new Error('Only the workspace owner can remove members'),
    async (prepared) => {
      // An earlier attempt that failed half-way may have been finished since.
      const isRemoved =
        prepared.revoked.has(removedDeviceId) &&
        !devicesOnlyBlocked(prepared, transitionJobsFolder(entry)).includes(removedDeviceId)
      const authority = isRemoved ? prepared : await changeKey(workspaces, entry, prepared, removedDeviceId)
      const control = await workspaces.client.membershipControl(entry)
      return {
        revoked: true,
        localDataDeleted: false,
        transitionId: control.transitionId,
        keyEpoch: authority.workspace.epoch,
        pendingAcknowledgements: unacknowledged([...authority.members.values()], control),
      }
    },
  )
}

async function changeKey(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
  prepared: WorkspaceMeshAuthority,
  removedDeviceId: string,
): Promise<WorkspaceMeshAuthority> {
  const folder = transitionJobsFolder(entry)
  if (unfinishedTransitionJobs(folder).some(({ job }) => job.state !== 'awaiting-acks')) {
    throw new Error('Another membership transition has not finished local activation')
  }
  const activeDevices = await workspaces.client.listMembers(entry)
  const { workspace, transition } = planRemoval(workspaces, entry, prepared, activeDevices, removedDeviceId)
  const { transitionId } = transition
  writeMembershipTransitionJob(transitionJobPath(folder, transitionId), {
    state: 'prepared',
    workspaceId: entry.workspaceId,
    removedDeviceId,
    transition,
    ownerWorkspaceKey: Buffer.from(workspace.key).toString('base64url'),
    preparedAt: new Date(workspaces.now()).toISOString(),
  })
  const refresh = new ControlRefresh(workspaces, entry, prepared)
  const authority = await refresh.driveOwnerTransitionJobs()
  if (refresh.refusals.has(transitionId)) throw refusedRemoval(refresh.refusals.get(transitionId))
  return authority
}

function planRemoval(
  { identity: ownerIdentity, client, askedRemovals }: WorkspaceControl,
  entry: WorkspaceEntry,
  authority: WorkspaceMeshAuthority,
  activeDevices: ConnectMember[],
  removedDeviceId: string,
) {
  const { members } = authority
  // A device that Connect blocks and lists as a member goes on as one: only the owner removes it.
  const onlyBlocked = devicesOnlyBlocked(authority, transitionJobsFolder(entry))
  const nameOf = (deviceId: string) => entry.deviceNames[deviceId] ?? shortName(deviceId)
  const revoked = new Set(authority.revoked)
  for (const device of activeDevices) {
    if (onlyBlocked.includes(device.deviceId) && isCertified(authority, device))
      revoked.delete(device.deviceId)
  }
  revoked.add(removedDeviceId)
  // The new key is sealed to the others' keys: Connect's word alone must not put a device on the list, or off it.
  const unknown = activeDevices.filter((device) => !isCertified(authority, device))
  if (unknown.some(({ deviceId }) => deviceId === removedDeviceId)) {
    // Of two that the owner doesn't know, neither could go first. So they go together, once it has asked for both.
    const asked = askedRemovals.getOrInsertComputed(entry.workspaceId, () => new Set())
    asked.add(removedDeviceId)
    for (const { deviceId } of unknown) if (asked.has(deviceId)) revoked.add(deviceId)
  }
  try {
    const unexpected = unknown.find(({ deviceId }) => !revoked.has(deviceId))
    if (unexpected) {
      throw new Error(
        `Quorlin Connect lists “${nameOf(unexpected.deviceId)}” as a member of this app, but this device doesn’t know it. Open the app there, or remove it first.`,
      )
    }
    const listed = new Set([removedDeviceId, ...activeDevices.map(({ deviceId }) => deviceId)])
    const missing = [...members.keys()].find((deviceId) => !listed.has(deviceId))
    if (missing) {
      throw new Error(
        `Quorlin Connect doesn’t list “${nameOf(missing)}” as a member of this app. The new key would shut that device out too, so nothing was changed.`,
      )
    }
    return createMembershipTransition({
      authority,
      ownerIdentity,
      activeDevices,
      removedDeviceId,
      revoked,
      // With a wrong clock it would be refused, by Connect or by the members.
      now: () => client.time(),
    })
  } catch (error) {
    throw refusedRemoval(error)
  }
}

function isCertified({ members, blocked }: WorkspaceMeshAuthority, device: ConnectMember): boolean {
  const certificate = members.get(device.deviceId) ?? blocked.get(device.deviceId)
  return (
    certificate?.publicKeyPem === device.publicKeyPem &&
    certificate.keyAgreementPublicKeyPem === device.keyAgreementPublicKeyPem &&
    isOwnKey(device.deviceId, device.publicKeyPem)
  )
}
