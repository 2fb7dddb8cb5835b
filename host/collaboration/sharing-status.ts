import { finiteNumber, plainObject } from '../core/loose-values.ts'
import type { SharingMember, SharingStatus } from '../core/records/sharing-records.ts'
import type { MeshService } from '../mesh/mesh-service.ts'
import type { SharingSession } from './sharing-session.ts'

const SHOWN_REPAIRS = new Set([
  'reset-required',
  'awaiting-snapshot',
  'receiving-snapshot',
  'confirmation-required',
])

/** Adds what only the open app knows to Connect's view of it. */
export function completeSharingStatus(
  { access, mesh, record }: SharingSession,
  base: SharingStatus,
  unpublishedChanges: boolean,
): SharingStatus {
  const syncing = access.remoteSyncAllowed ? mesh : null
  const memberView = (member: SharingMember): SharingMember => ({
    ...member,
    ...(record.deviceNames[member.deviceId] && { deviceName: record.deviceNames[member.deviceId] }),
    ...(base.role === 'owner' &&
      syncing && {
        waitingForApp: member.online === true && syncing.awaitingShapeConfirmation(member.deviceId),
      }),
  })
  const repairs = access.detached ? [] : (mesh?.repairStates() ?? [])
  return {
    ...base,
    members: base.members.map(memberView),
    access: { ...access },
    remoteSyncDisabled: !access.remoteSyncAllowed,
    detached: access.detached,
    sync: syncing?.status() ?? null,
    repairs: repairs.filter(({ state }) => SHOWN_REPAIRS.has(state)).map(repairView),
    unpublishedChanges,
  }
}

function repairView(repair: ReturnType<MeshService['repairStates']>[number]) {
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
