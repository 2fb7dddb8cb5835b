/**
 * Shapes for a workspace as it is recorded, for the view of its identity, for its access and for a
 * short notice. They exist only for the type checker, so a record parsed from JSON needs its own
 * check.
 */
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

/**
 * `detached` stands beside a state of the same name, and the type lets the two disagree. Whoever
 * builds a value has to set both.
 */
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
