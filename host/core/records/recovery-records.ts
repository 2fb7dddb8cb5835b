export type RecoveryRole = 'owner' | 'publisher' | 'member'
export type RecoveryTier = 'daily' | 'weekly' | 'monthly'

export interface RecoveryPointView {
  id: string
  kind: string
  reason: string
  createdAt: string
  ownerCreated: boolean
  /** Attached files that the app data lacked; absent when they could not be counted. */
  missingFiles?: number
  /** Why the point can't be restored. */
  damaged?: string
  /** The reason is that only a newer version can. */
  newer?: true
  tier?: RecoveryTier
}

export interface RecoveryStorage {
  usedBytes: number
  limitBytes: number
  withinLimit: boolean
  hostFreeBytes: number | null
  hostFreeReserveBytes: number
  hostFreeSpaceSafe: boolean
}

export type RecoveryCapabilities = Record<
  'manage' | 'create' | 'delete' | 'export' | 'import' | 'openPrivateCopy' | 'publishShape' | 'restore',
  boolean
>

export interface AvailableRecoveryStatus {
  available: true
  protection: {
    state: 'active' | 'paused'
    lastSuccessfulAt: string | null
    /** The daily point that failed last, until one is saved. */
    lastFailure: { at: string; reason: string | null } | null
    schedule: Record<RecoveryTier, number>
  }
  storage: RecoveryStorage
  role: RecoveryRole
  shared: boolean
  capabilities: RecoveryCapabilities
  /** Newest first. */
  points: RecoveryPointView[]
}

export type RecoveryStatus = AvailableRecoveryStatus | { available: false; error?: string }

export interface RecoveryProgress {
  operation: 'export' | 'import'
  id?: string
  phase: 'exporting' | 'importing'
  completedBytes: number
  /** Unknown during an import. */
  totalBytes: number | null
}
