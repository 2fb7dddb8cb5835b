export interface RecoveryPointSummary {
  id: string
  kind: string
  reason: string
  createdAt: string
  stateBackupId?: string | null
  missingFiles?: number
  damaged?: string
}

export interface RecoveryStatus extends Record<string, unknown> {
  available: boolean
  error?: string
  points?: RecoveryPointSummary[]
}

export interface RecoveryProgress {
  operation: 'export' | 'import'
  id?: string
  phase: string
  completedBytes: number
  totalBytes: number
}
