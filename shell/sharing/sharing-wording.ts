/*
 * Turns sharing records into the short texts that the sharing dialog and its notices show. The
 * functions read no store: they take a status, a member or counts and return strings or small
 * records, with the fixed phrases coming from the text tables.
 */
import type { FileSyncCounts, SharingMember, SharingStatus } from '../../host/core/records/sharing-records.ts'
import { capitalized } from '../chat/capitalized.ts'
import { formatBytes } from '../recovery/recovery-wording.ts'
import { compatibilityTexts, deviceTexts, shareTexts } from './texts.ts'

/** All is well in these, or the dialog's body says what is not. */
const QUIET_STATES = new Set([
  'up to date',
  'online',
  'syncing',
  'adding a device',
  'upgrade required',
  'repair required',
])

const shortId = (deviceId: string) => deviceId.slice(0, 8)
const countOfFiles = (count: number) => `${count} ${count === 1 ? 'file' : 'files'}`

export function sharingStatusSubtitle(status: SharingStatus | null, hasStatusError: boolean): string | null {
  // Without a role there is no sharing state to name. It counts as loading only while there is
  // neither a status nor an error.
  if (!status?.role) return status || hasStatusError ? shareTexts.unavailable : shareTexts.loading
  // The sync record's state comes first, and `||` lets an empty one fall through to the next.
  const state = status.sync?.state || status.state || 'offline'
  return QUIET_STATES.has(state) ? null : capitalized(state)
}

export function fileSyncProgressText({ pending, pendingBytes, waiting }: FileSyncCounts): string {
  // `pending` includes the waiting files, so 2 pending with 2 waiting leaves nothing downloading,
  // and only the waiting ones are named.
  const downloading = pending - waiting
  const wait = waiting === 1 ? 'waiting for a device that has it' : 'waiting for a device that has them'
  if (downloading <= 0) return `${countOfFiles(waiting)} ${wait}`
  const start = `${countOfFiles(downloading)} still downloading`
  return waiting > 0 ? `${start}, ${waiting} ${wait}` : `${start} (${formatBytes(pendingBytes)})`
}

export function filesWithoutRoomText(count: number): string {
  return `This app has no room for ${countOfFiles(count)} on this device`
}

export function memberWording({ name, deviceName, deviceId, role, state, online }: SharingMember) {
  // This device is recognised by its display name, so the record's name must match that text
  // exactly.
  const isLocal = name === deviceTexts.thisDevice
  const presence = state || (online ? 'online' : 'offline')
  // A remote device shows its short id only beside a device name of its own. A plain member gets
  // just the presence badge, while other roles are named before it.
  return {
    title: isLocal ? name : deviceName || name || deviceTexts.unnamed,
    aside: isLocal ? deviceName : deviceName && shortId(deviceId),
    badges: (role === 'member' ? [presence] : [role, presence]).map(capitalized),
  }
}

/** One line for each peer that speaks another sync protocol than this device. */
export function incompatiblePeers({ sync, members }: SharingStatus) {
  if (!sync) return []
  return sync.peers
    .filter((peer) => peer.syncProtocol !== sync.syncProtocol)
    .map(({ deviceId, syncProtocol }) => {
      const member = members.find(
        (candidate) => candidate.deviceId === deviceId || candidate.key === deviceId,
      )
      const name = member?.name || `${deviceTexts.unnamed} ${shortId(deviceId)}`
      const label = member?.role === 'owner' ? `${name} (owner)` : name
      // Null has to be tested first, since a comparison would treat it as 0 and call it older.
      // Against protocol 4 here, 5 is newer and 3 is older.
      const version = syncProtocol === null ? 'unknown' : syncProtocol > sync.syncProtocol ? 'newer' : 'older'
      return { deviceId, isNewer: version === 'newer', text: compatibilityTexts[version](label) }
    })
}
