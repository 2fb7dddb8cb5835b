import type { WorkspaceAccessState } from './app-records.ts'

export interface SharingMember {
  key: string
  name: string
  deviceId: string
  role: 'owner' | 'publisher' | 'member'
  deviceName?: string
  online?: boolean
  state?: string
  waitingForApp?: boolean
}

export interface SharingJoinRequest {
  key: string
  name: string
  deviceId: string
  inviteId?: string
}

export interface SharingRepair {
  peerId: string
  state: string
  /** When the person has agreed to it. Its state changes only with the Recovery copy. */
  confirmedAt: string | null
  consequence: string
  retainedFloor: number
  recordCount: number
  chunks: number
}

/** Of the `pending` files, `waiting` are on no device that is online. */
export interface FileSyncCounts {
  pending: number
  pendingBytes: number
  waiting: number
  /** Further files, for which the app's disk on this device has no room. Absent when there are none. */
  withoutRoom?: number
}

/** What the page reads of the Mesh's status. */
export interface SharingSync {
  state: string
  syncProtocol: number
  peers: { deviceId: string; syncProtocol: number | null }[]
  files: FileSyncCounts | null
}

export interface SharingStatus {
  configured: boolean
  state: string
  role: 'owner' | 'publisher' | 'member'
  members: SharingMember[]
  pending: SharingJoinRequest[]
  membershipControl: {
    keyEpoch: number
    transitionId: string | null
    revokedDeviceIds: string[]
    awaitingAcknowledgements: string[]
  }
  access: WorkspaceAccessState
  remoteSyncDisabled: boolean
  detached: boolean
  connectUnavailable?: boolean
  error?: string | null
  /** Absent when this device has no access. */
  mailboxDelivery?: boolean
  repairs?: SharingRepair[]
  sync?: SharingSync | null
  /** On the owner's device: members still run an earlier version. */
  unpublishedChanges?: boolean
  /** On a member's device: it runs a version of its own, and its data goes nowhere. */
  changedByMember?: boolean
}
