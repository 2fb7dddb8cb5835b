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

export interface SharingStatus {
  configured: boolean
  state: string
  role: 'owner' | 'publisher' | 'member'
  members: SharingMember[]
  pending: { key: string; name: string; deviceId: string; inviteId?: string }[]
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
  repairs?: Record<string, unknown>[]
  sync?: Record<string, unknown> | null
  unpublishedChanges?: boolean
}
