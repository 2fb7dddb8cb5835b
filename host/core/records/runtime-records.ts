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
  | 'waiting for shared data'
  | 'shared data is lost'
  | 'saving a recovery point'
  | 'waiting for active app work'
  | 'checkpointing and replacing project'
  | 'reinstalling project dependencies'
  | 'restarting unchanged project after replacement failure'
  | 'activation failed; restoring the previous source'

/** What the window is told after a turn of the assistant that has changed the source. Both in milliseconds since 1970. */
export interface SourceChange {
  turnBeganAt: number
  changedAt: number
}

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

/** The error of a joined app whose owner has not sent it in time. The page has its own words for it. */
export type SharedAppLate = 'Timed out waiting for the owner app Shape and initial state'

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
