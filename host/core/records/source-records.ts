export interface CheckpointMeta {
  id: string
  layout: string
  label: string
  auto: boolean
  createdAt: string
}

/** A checkpoint in the list; its time is unknown when its own record can't be read. */
export interface CheckpointEntry {
  id: string
  num: number
  label: string
  auto: boolean
  createdAt: string | null
}

export interface FolderGrantView {
  id: string
  localWorkspaceId?: string
  label: string
  hostPath: string
  guestPath: string
  mode: 'read' | 'write'
  status: 'applying' | 'granted' | 'error' | 'revoking' | 'revoked' | 'revoke-error' | 'unavailable'
  granted: boolean
  createdAt: string | null
  updatedAt: string | null
  revokedAt: string | null
  hasPlatformAccessReference: boolean
  error: string | null
}

export type FolderGrantAnswer = { folders: FolderGrantView[] } | { cancelled: true }
