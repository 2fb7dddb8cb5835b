import type { AppLife } from '../../runtime/app-life.ts'
import type { GuestFilesystem } from '../../runtime/contract/execution-contract.ts'
import type { GrantedFolder } from '../../runtime/folders/grant-record.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import type { PreviewHarness } from '../preview/preview-harness.ts'

export interface GuestFiles extends GuestFilesystem {
  /** The absolute guest path that a tool's argument means; throws for one that no tool may use. */
  resolve(path: string): string
}

export interface GuestCommands {
  startShell: RuntimeService['startForegroundBash']
  startCommand: RuntimeService['startForegroundCommand']
}

export interface CustomConnectionView {
  connection: string
  service: string
  origins: string[]
  connected: boolean
}

export interface ConnectionRequest {
  method?: string
  url?: string
  headers?: Record<string, string>
  body?: string
}

export interface ConnectionAnswer {
  status: number
  headers: Record<string, string>
  bodyBase64: string
}

export interface ToolConnections {
  list(): Promise<CustomConnectionView[]>
  request(
    conversationId: string,
    slot: string,
    request: ConnectionRequest,
    signal: AbortSignal,
  ): Promise<ConnectionAnswer>
}

export interface AppName {
  current(): string
  rename(name: string): unknown
}

/** All that an agent's tools can reach of the host. */
export interface ToolServices {
  /** Absent where the app cannot be renamed. */
  appName?: AppName
  /** The app's source on the host. */
  workspaceDir: string
  guestFiles: GuestFiles
  guestCommands: GuestCommands
  grantedFolders: { list(): GrantedFolder[] | Promise<GrantedFolder[]> }
  runtime: Pick<RuntimeService, 'logs' | 'restartIfBackendChanged'> &
    Pick<AppLife, 'status' | 'start' | 'stop' | 'restart'> & {
      cancelBackendRestart: AppLife['cancelRestartAfterTurn']
    }
  diagnostics: DiagnosticsRecorder
  checkpoints: Pick<ProjectLifecycle, 'list' | 'create' | 'restore'>
  preview: Pick<PreviewHarness, 'run'>
  connections: ToolConnections
}

/** The services as the tools of one conversation have them. */
export interface ConversationToolServices extends ToolServices {
  conversationId(): string | null
}
