export interface UpdateStatus {
  state:
    | 'disabled'
    | 'idle'
    | 'checking'
    | 'available'
    | 'downloading'
    | 'ready'
    | 'preparing'
    | 'installing'
    | 'error'
  currentVersion: string
  availableVersion: string | null
  automaticDownload: boolean
  progress: number | null
  lastChecked: string | null
  message: string | null
  restartRequired: boolean
  releaseNotes: string | null
}

export interface BugReportDraft {
  description: string
  replyEmail: string
}

export interface BugReportState {
  draft: BugReportDraft
  details: string
  workspaceId: string | null
  supportFile: { id: string; text: string } | null
  pending: Record<string, unknown> | null
  receipt: string | null
  storageWarning: string
  sending: boolean
}
