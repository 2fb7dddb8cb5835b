/*
 * Builds sharing records for tests and scenes from defaults, over which the given fields are laid.
 */
import type { SharingMember, SharingStatus, SharingSync } from '../../../host/core/records/sharing-records.ts'
import { activeAccess } from '../../testing/small-host.ts'

export function sampleMember(digit: string, fields: Partial<SharingMember> = {}): SharingMember {
  // The digit comes first in each group of eight, so members with different digits also differ in
  // their short ids: '1' gives "1f3c9e7b" as the first eight characters.
  const deviceId = `${digit}f3c9e7b`.repeat(8)
  return { key: deviceId, deviceId, name: `Device ${deviceId.slice(0, 8)}`, role: 'member', ...fields }
}

export function sampleSync(fields: Partial<SharingSync> = {}): SharingSync {
  return { state: 'up to date', syncProtocol: 4, peers: [], files: null, ...fields }
}

export const sampleOwner = sampleMember('0', { name: 'This device', role: 'owner', online: true })

/** An app that its owner has not shared yet. */
export function sampleSharing(fields: Partial<SharingStatus> = {}): SharingStatus {
  // The fields are spread last and replace whole values. A changed `sync` must therefore be
  // complete, which is what `sampleSync` is for.
  return {
    configured: true,
    state: 'online',
    role: 'owner',
    members: [sampleOwner],
    pending: [],
    membershipControl: {
      keyEpoch: 1,
      transitionId: null,
      revokedDeviceIds: [],
      awaitingAcknowledgements: [],
    },
    access: activeAccess,
    remoteSyncDisabled: false,
    detached: false,
    mailboxDelivery: true,
    sync: sampleSync(),
    ...fields,
  }
}
