import { finiteNumber, plainObject } from '../core/loose-values.ts'
import type { SharingMember, SharingStatus } from '../core/records/sharing-records.ts'
import { outboxHolds } from '../mesh/database/queue-indexes.ts'
import type { RepairState } from '../mesh/repair/repair-rows.ts'
import { isOwnerJob, membersBehind } from './shared-recovery/generation-details.ts'
import type { SharingSession } from './sharing-session.ts'

const SHOWN_REPAIRS = new Set([
  'reset-required',
  'awaiting-snapshot',
  'receiving-snapshot',
  'confirmation-required',
])

/** Adds what only the open app knows to Connect's view of it. */
export function completeSharingStatus(
  { access, mesh, record, keyEpoch, openGenerationJobs }: SharingSession,
  base: SharingStatus,
  source: Pick<SharingStatus, 'unpublishedChanges' | 'changedByMember'>,
): SharingStatus {
  const syncing = access.remoteSyncAllowed ? mesh : null
  const restoring = openGenerationJobs.find(isOwnerJob)
  /**
   * It has come back and taken the new key, but not the owner's word on a restore from before that key. Earlier versions,
   * which don't say who they write as, never take it; all others do as soon as their app runs.
   */
  const missedRestore = ({ deviceId }: SharingMember) =>
    mesh !== null &&
    restoring !== undefined &&
    restoring.detail.membershipKeyEpoch < keyEpoch &&
    !base.membershipControl.awaitingAcknowledgements.includes(deviceId) &&
    membersBehind(mesh).includes(deviceId) &&
    mesh.frontiers.greetedOrigin(deviceId) === undefined &&
    outboxHolds(mesh.db, deviceId, 'membership')
  const isOnline = ({ deviceId, online }: SharingMember) =>
    online && !syncing?.peers.get(deviceId)?.link.hasJustLeft
  const memberView = (member: SharingMember): SharingMember => ({
    ...member,
    online: isOnline(member),
    ...(missedRestore(member) && { state: 'must join again, or update Quorlin' }),
    ...(record.deviceNames[member.deviceId] && { deviceName: record.deviceNames[member.deviceId] }),
    ...(base.role === 'owner' &&
      syncing && {
        waitingForApp:
          isOnline(member) === true && syncing.announcements.awaitingShapeConfirmation(member.deviceId),
      }),
  })
  // First data and that of a restore come without a request for a repair.
  const repairs = access.detached ? [] : (mesh?.repairs.all() ?? []).filter(({ request }) => request)
  return {
    ...base,
    members: base.members.map(memberView),
    access: { ...access },
    remoteSyncDisabled: !access.remoteSyncAllowed,
    detached: access.detached,
    sync: syncing?.diagnostics.status() ?? null,
    repairs: repairs.filter(({ state }) => SHOWN_REPAIRS.has(state)).map(repairView),
    ...source,
  }
}

function repairView(repair: RepairState) {
  const { peerId, state, request, manifest, evidenceId, confirmedAt } = repair
  const retainedFloor = finiteNumber(plainObject(request).retainedFloor, 0)
  const recordCount = manifest?.recordCount ?? 0
  const frontierOrigins = Object.keys(manifest?.frontier ?? {}).length
  return {
    peerId,
    state,
    retainedFloor,
    recordCount,
    chunks: manifest?.chunks.length ?? 0,
    frontierOrigins,
    evidenceId,
    confirmedAt,
    consequence: `This device is missing history no longer retained before sequence ${retainedFloor}. Quorlin will first preserve a Recovery copy, then merge ${recordCount} snapshot records by field and existence clocks and accept a ${frontierOrigins}-origin baseline. Newer local edits are kept; unavailable pre-baseline operation history cannot be recovered from this peer.`,
  }
}
