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
  label: string
  mode: 'read' | 'write'
  status: 'applying' | 'granted' | 'error' | 'revoking' | 'revoked' | 'revoke-error' | 'unavailable'
  granted: boolean
}

export type FolderGrantAnswer = { folders: FolderGrantView[] } | { cancelled: true }
