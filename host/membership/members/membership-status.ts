/*
 * Builds the sharing view of one workspace from its local authority and, when Connect answers,
 * from Connect's lists. A stored restriction decides first. Otherwise the workspace is prepared,
 * which leads to an online or an offline view, and a failure on the way becomes an offline or a
 * restricted one. These views all start from the same local view and override the fields that they
 * know better, so the order of the spreads matters.
 */
import { mailboxDeliveryAllowed } from '../../../runtime/app-sync/protocol/delivery-policy.mts'
import { environmentFaultOf, explainFailure } from '../../core/environment-fault.ts'
import type { WorkspaceAccessState } from '../../core/records/app-records.ts'
import type { SharingMember, SharingStatus } from '../../core/records/sharing-records.ts'
import type { WorkspaceEntry } from '../../workspaces/registry/workspace-registry.ts'
import { devicesOnlyBlocked } from '../authority/blocked-devices.ts'
import type { WorkspaceMeshAuthority } from '../authority/workspace-authority.ts'
import { WRONG_CLOCK } from '../connect/connect-errors.ts'
import {
  type ConnectMember,
  type MembershipControl,
  type PendingJoin,
  unacknowledged,
} from '../connect/connect-records.ts'
import { transitionJobsFolder } from '../connect/control-refresh.ts'
import { type ConnectServiceStatus, OFFLINE_STATE } from '../connect/service-status.ts'
import { storedRestriction, workspaceAccessState } from '../connect/workspace-access.ts'
import type { WorkspaceControl } from '../connect/workspace-control.ts'

type MemberEntry = Pick<SharingMember, 'deviceId' | 'role' | 'online' | 'state'>

/**
 * Cuts the id to its first eight characters: `0123456789ab` becomes "Device 01234567". Ids that
 * share those characters get the same name, so entries are told apart by `key`.
 */
export const shortName = (deviceId: string) => `Device ${deviceId.slice(0, 8)}`

export function sharingMemberView(entry: MemberEntry, ownDeviceId: string): SharingMember {
  return {
    key: entry.deviceId,
    name: entry.deviceId === ownDeviceId ? 'This device' : shortName(entry.deviceId),
    ...entry,
  }
}

/** The sharing view as far as membership knows it. It never fails because Connect is unreachable or refuses. */
export async function readSharingStatus(
  workspaces: WorkspaceControl,
  entry: WorkspaceEntry,
): Promise<SharingStatus> {
  const status = await readStatus(workspaces, entry)
  // A view that already has an error keeps it, and a detached device keeps its own message. The
  // null or absent error of the other views gives way to the clock's.
  const isCause = workspaces.client.clockIsWrong && !status.error && !status.detached
  return isCause ? { ...status, error: WRONG_CLOCK } : status
}

async function readStatus(workspaces: WorkspaceControl, entry: WorkspaceEntry): Promise<SharingStatus> {
  const { client, identity, service } = workspaces
  const restriction = storedRestriction(entry, identity.deviceId)
  // Returns before `prepare`, so a restriction on record is shown without asking Connect for
  // control or lists.
  if (restriction) return restrictedView(workspaces.localAuthority(entry), restriction)
  try {
    const { authority, control } = await workspaces.prepare(entry)
    if (!control) return offlineView(authority, service.status)
    // Only the owner asks for pending joins; for others the empty array passes through
    // `Promise.all` as it is. If either request fails, the whole view comes from the catch below.
    const [members, pending] = await Promise.all([
      client.listMembers(entry),
      authority.certificate.role === 'owner' ? client.pendingJoins(entry) : [],
    ])
    const blocked = new Set(
      authority.certificate.role === 'owner'
        ? devicesOnlyBlocked(authority, transitionJobsFolder(entry))
        : [],
    )
    return onlineView(authority, control, withBlocked(members, blocked), pending)
  } catch (error) {
    // Only an unavailable Connect keeps the local roster in view. Any other access code narrows it
    // to this device. The authority is read again because `prepare` may have failed before
    // returning one.
    const access = workspaces.accessAfter(entry, error)
    const authority = workspaces.localAuthority(entry)
    return access.code === 'WORKSPACE_CONTROL_UNAVAILABLE'
      ? offlineView(authority, service.status)
      : restrictedView(authority, access)
  }
}

/**
 * The base of the other views, made without a request. A detached device names itself as the only
 * revoked id, whatever the stored set holds.
 */
function localView(authority: WorkspaceMeshAuthority, access: WorkspaceAccessState): SharingStatus {
  const { certificate, members, workspace, lastMembershipTransition, revoked } = authority
  return {
    configured: true,
    // Also while Connect answers: only a running Mesh can say that the data is in sync.
    state: access.detached ? 'access removed' : OFFLINE_STATE,
    role: certificate.role,
    members: Array.from(members.values(), (member) => sharingMemberView(member, certificate.deviceId)),
    pending: [],
    membershipControl: {
      keyEpoch: workspace.epoch,
      transitionId: lastMembershipTransition?.transitionId ?? null,
      revokedDeviceIds: access.detached ? [certificate.deviceId] : [...revoked],
      awaitingAcknowledgements: [],
    },
    access,
    remoteSyncDisabled: !access.remoteSyncAllowed,
    detached: access.detached,
  }
}

/**
 * Replaces the roster with this device alone, shown as offline. Without detachment the error is
 * null, which leaves room for the clock error in `readSharingStatus`.
 */
function restrictedView(authority: WorkspaceMeshAuthority, access: WorkspaceAccessState): SharingStatus {
  const { certificate } = authority
  return {
    ...localView(authority, access),
    members: [sharingMemberView({ ...certificate, online: false }, certificate.deviceId)],
    error: access.detached ? access.message : null,
  }
}

function offlineView(authority: WorkspaceMeshAuthority, { error }: ConnectServiceStatus): SharingStatus {
  // "Offline" would send the person looking at a network that works.
  const isLocked = environmentFaultOf(error)?.kind === 'locked-keyring'
  // When the keyring isn't locked, spreading `false` adds nothing, so `error` stays absent.
  return {
    ...localView(authority, workspaceAccessState('WORKSPACE_CONTROL_UNAVAILABLE')),
    connectUnavailable: true,
    ...(isLocked && { error: explainFailure(error, null) }),
    mailboxDelivery: mailboxDeliveryAllowed(authority.deliveryPolicy),
  }
}

/** The owner can only remove what is in the list, and Connect may have dropped the devices that it blocks. */
function withBlocked(listed: ConnectMember[], blocked: ReadonlySet<string>): MemberEntry[] {
  // Blocked devices leave Connect's list first, so that one in both places appears once. With A
  // and B listed and B and C blocked, the result is A, then B and C as blocked.
  const others = listed.filter(({ deviceId }) => !blocked.has(deviceId))
  const state = 'blocked by Connect'
  return [...others, ...Array.from(blocked, (deviceId) => ({ deviceId, role: 'member' as const, state }))]
}

function onlineView(
  authority: WorkspaceMeshAuthority,
  control: MembershipControl,
  members: MemberEntry[],
  pending: PendingJoin[],
): SharingStatus {
  const { keyEpoch, transitionId, revokedDeviceIds } = control
  // Without a transition there is nothing to acknowledge. The members checked here include the
  // blocked devices that `withBlocked` appended.
  const awaitingAcknowledgements = transitionId ? unacknowledged(members, control) : []
  return {
    ...localView(authority, workspaceAccessState('WORKSPACE_ACCESS_ACTIVE')),
    members: members.map((member) => sharingMemberView(member, authority.certificate.deviceId)),
    pending: pending.map((request) => ({ key: request.id, name: shortName(request.deviceId), ...request })),
    membershipControl: { keyEpoch, transitionId, revokedDeviceIds, awaitingAcknowledgements },
    mailboxDelivery: mailboxDeliveryAllowed(authority.deliveryPolicy),
  }
}
