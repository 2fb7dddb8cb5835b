/** What passes between the window's page and the host. Types only: the page shares them. */

export type ThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max'

// ---------------------------------------------------------------- apps

export interface WorkspaceRecord {
  version: 2
  localWorkspaceId: string
  workspaceId: string
  name: string
  nameRevision: number
  joined: boolean
  deviceNames: Record<string, string>
  deviceNamesRevision: number
  lifecycle: 'active' | 'trash'
  sourceState: 'blank' | 'shaped'
  activeDesignPackId: string | null
  joinRequestId: string | null
  createdAt: string
  updatedAt: string
  lastOpenedAt: string | null
  trashedAt: string | null
  onboardingCompletedAt: string | null
}

export interface WorkspaceIdentityView {
  id: string
  name: string
  canRename: boolean
  onboardingComplete: boolean
  sourceKind: 'managed'
}

export interface WorkspaceAccessState {
  state: 'active' | 'detached' | 'control-unavailable' | 'blocked'
  code: string | null
  message: string | null
  remoteSyncAllowed: boolean
  runtimeAllowed: boolean
  detached: boolean
  detachedAt: string | null
}

export interface SwitchNotice {
  tone: 'success' | 'error'
  message: string
}

/** What the watchdog left behind when it ended and relaunched a process that had gone silent. */
export type HostRecoveryRecord = Record<string, unknown>

// ---------------------------------------------------------------- running an app

export interface AppProcessStatus {
  state: 'stopped' | 'starting' | 'running' | 'stopping' | 'failed'
  revision: number
  changedAt: string
  pid: number | null
  command: string[] | null
  configPath: string | null
  configExists: boolean
  host: string
  port: number | null
  previewUrl: string | null
  healthUrl: string | null
  startedAt: string | null
  readyAt: string | null
  stoppedAt: string | null
  exitCode: number | null
  signal: string | null
  error: string | null
}

export type AppRuntimeState =
  'stopped' | 'starting' | 'restarting' | 'live' | 'stopping' | 'crashed' | 'blocked'

export type AppRuntimePhase =
  | 'preparing app'
  | 'stopping app process'
  | 'checking dependencies'
  | 'verifying existing dependencies'
  | 'installing dependencies'
  | 'starting app process'
  | 'getting shared data'
  | 'saving a recovery point'
  | 'waiting for active app work'
  | 'checkpointing and replacing project'
  | 'reinstalling project dependencies'
  | 'restarting unchanged project after replacement failure'
  | 'activation failed; restoring the previous source'

/** The page reads `state`, `phase`, `url` and `error`; the other members describe the app's process. */
export interface AppRuntimeStatus extends Partial<Omit<AppProcessStatus, 'state' | 'error'>> {
  state: AppRuntimeState
  rawState?: AppProcessStatus['state']
  phase: AppRuntimePhase | null
  url: string | null
  error: string | null
}

export interface RuntimeRemediation {
  code: string
  title: string
  steps: string[]
  detail: string | null
}

export interface RuntimeDoctorCheck {
  id: string
  status: 'pass' | 'fail'
  summary: string
  detail: unknown
  remediation?: RuntimeRemediation | null
}

export interface RuntimeDoctorReport {
  state: 'ready' | 'image-missing' | 'unavailable' | 'corrupt' | 'unsupported'
  ready: boolean
  checkedAt: string
  platform: { os: string; arch: string; key: string }
  runtime: {
    version: string
    packageName: string
    assetDigests: { addon: string; helper: string; firmware: string }
  } | null
  image: {
    platform: string
    reference: string
    manifestDigest: string
    archiveSha256: string
    archiveBytes: number
  } | null
  checks: RuntimeDoctorCheck[]
}

export interface RuntimeSetupStatus {
  state: 'idle' | 'verifying' | 'ready' | 'degraded' | 'blocked'
  executionAllowed: boolean
  error: { code: string; message: string } | null
  remediation?: RuntimeRemediation | null
  doctor?: RuntimeDoctorReport | null
  developmentMode?: boolean
  canRetry?: boolean
  updatedAt?: string
}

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

// ---------------------------------------------------------------- diagnostics

export interface DiagnosticRecord {
  id: number
  version: 1
  eventId: string
  occurredAt: string
  severity: 'debug' | 'info' | 'warn' | 'error'
  subsystem: string
  operation: string
  phase: string | null
  outcome: string | null
  correlationId: string | null
  durationMs: number | null
  message: string
  detail: unknown
}

// ---------------------------------------------------------------- designs

export interface DesignPackSkill {
  id: string
  [member: string]: unknown
}

export interface DesignPackView {
  id: string
  kind: 'theme' | 'known-system'
  label: string
  description: string
  componentFamily: string
  componentStyle: string
  preview: Partial<Record<'light' | 'dark', Partial<Record<string, string>>>>
  presentation: {
    previewKey?: string
    logoKey?: string | null
    logoLabel?: string | null
    trademarkOwner?: string
  }
  brief: string
  source: unknown
  license: unknown
  requiresFullMigration: boolean
  dependencies: unknown
  skills: unknown
  tokens?: { light: Record<string, string>; dark: Record<string, string> }
}

export interface DesignPackManifest {
  id: string
  kind?: string
  label?: string
  componentFamily?: string
  migration?: { checkpointId: string; previousDesignPackId: string | null; completedAt: string }
  [member: string]: unknown
}

export interface DesignPackCatalog {
  packs: DesignPackView[]
  active: DesignPackManifest | null
}

export interface DesignChange extends Record<string, unknown> {
  noop?: true
  active: DesignPackManifest | null
  recoveryCheckpointId?: string
}

// ---------------------------------------------------------------- assistant

export interface ModelInfo {
  provider: string
  id: string
  name: string
  reasoning: boolean
  thinkingLevels: ThinkingLevel[]
}

export interface ModelsPayload {
  models: ModelInfo[]
  current: ModelInfo | null
  thinkingLevel: ThinkingLevel
  thinkingLevels: ThinkingLevel[]
  capabilities: { modelSwitch: boolean; structuredQuestions: boolean; conversationRollback: boolean }
}

export interface ProviderStatus {
  id: 'openai' | 'anthropic'
  name: string
  auth: { type: 'oauth' | 'api_key'; name: string }[]
  installed: boolean
  version?: string
  configured: boolean
  effectiveAuthType: 'oauth' | 'api_key' | null
  blockedReason?: string
  updating?: string
}

export interface AuthStatus {
  providers: ProviderStatus[]
}

export type AuthLoginEvent = { flowId: string; provider: string } & (
  | { type: 'progress'; message: string }
  | { type: 'auth'; url: string }
  | { type: 'manual-input'; promptId: string; message: string; placeholder: string }
)

export interface PickedElementLabel {
  label: string
  tagName: string
}

export interface ConversationMessage {
  id: string
  kind: 'user' | 'assistant' | 'tool' | 'error' | 'hint' | 'activity' | 'approval'
  text: string
  createdAt: string
  reasoning?: string
  detail?: string
  activityTitle?: string
  activityCategory?: string
  images?: { dataUrl: string; mimeType: string; name?: string }[]
  toolName?: string
  toolSummary?: string
  pending?: boolean
  ok?: boolean | null
  pickedElement?: PickedElementLabel
  endedAt?: string
  stopped?: boolean
}

export interface ConversationInfo {
  id: string
  name: string | null
  createdAt: string
  updatedAt: string
  messageCount: number
  lastMessagePreview: string
}

export interface ConnectionApproval {
  id: string
  slot: string
  service: string
  origins: string[]
  state: 'pending' | 'allowed' | 'denied' | 'revoked'
}

export type AgentEvent =
  | { type: 'queue'; followUp: string[] }
  | { type: 'text'; delta: string; text: string }
  | { type: 'thinking'; delta: string; reasoning: string }
  | { type: 'tool-start'; id: string; name: string; summary: string }
  | { type: 'tool-update'; id: string; name: string }
  | { type: 'tool-end'; id: string; ok: boolean; error?: string }
  | {
      type: 'activity'
      id: string
      title: string
      text: string
      detail: string
      category: string
      createdAt: string
      startsTurn: boolean
    }
  | { type: 'approval'; approval: ConnectionApproval }
  | { type: 'done'; error?: string }

// ---------------------------------------------------------------- Recovery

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

// ---------------------------------------------------------------- Connections

export interface ConnectionRequirement {
  slot: string
  provider: string
  operations: string[]
  reviewDigest: string | null
  state: string
  label: string
  reason: string
  custom?: { service: string; origins: string[] } & Record<string, unknown>
  connection?: Record<string, unknown> | null
}

export interface ConnectionAccount extends Record<string, unknown> {
  id: string
  provider: string
}

export interface ConnectionsStatus {
  requirements: ConnectionRequirement[]
  accounts: ConnectionAccount[]
  vault: { available: boolean }
}

// ---------------------------------------------------------------- sharing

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
  pending: { key: string; name: string; deviceId: string }[]
  membershipControl?: unknown
  access: WorkspaceAccessState
  remoteSyncDisabled: boolean
  detached: boolean
  connectUnavailable?: boolean
  error?: string
  mailboxDelivery: boolean
  repairs?: Record<string, unknown>[]
  sync?: Record<string, unknown> | null
  unpublishedChanges?: boolean
}

// ---------------------------------------------------------------- updates and support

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
