/**
 * Shapes for the state of an update, for a bug report from draft to receipt, and for exported
 * diagnostics. A draft grows into a preview and then a submission by extension, so a submission
 * holds the full text itself.
 */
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

export interface BugReportPreview extends BugReportDraft {
  details: string
  supportFile: string | null
}

export interface ReportSubmission extends BugReportPreview {
  version: 1
  submissionId: string
  createdAt: number
}

/**
 * The draft is nested here, while `pending` holds a submission with its own description and
 * address, so the two can differ.
 */
export interface SavedReport {
  draft: BugReportDraft
  details: string
  workspaceId: string | null
  supportFile: { id: string; text: string } | null
  pending: ReportSubmission | null
  receipt: string | null
}

/**
 * Adds to the saved members two that describe the current session's saving and sending.
 */
export interface BugReportState extends SavedReport {
  storageWarning: string
  sending: boolean
}

/** `pending`: a retry will send the same submission again. */
export type BugReportSubmitResult = { storageWarning: string } & (
  | { received: true; reference: string }
  | { error: string; pending: boolean }
)

export interface DiagnosticsExport {
  format: 'quorlin-diagnostics'
  version: 1
  metadata: unknown
  events: unknown[]
}
