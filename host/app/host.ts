import type { Desktop } from '../../platform/desktop/desktop.ts'
import type { ModelService } from '../assistant/models/model-service.ts'
import type { ConnectionsService } from '../connections/connections-service.ts'
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { HostRecoveryRecord } from '../core/records/app-records.ts'
import type { DiagnosticRecord } from '../core/records/diagnostic-record.ts'
import type { DiagnosticsExport } from '../core/records/support-records.ts'
import type { DesktopConnect } from '../membership/desktop-connect.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import type { UpdateService } from '../updates/update-service.ts'
import type { WorkspaceRegistry } from '../workspaces/registry/workspace-registry.ts'
import type { AppLifecycle } from './app-lifecycle.ts'
import type { NativeDialogs } from './native-dialogs.ts'
import type { OsKeyring } from './os-keyring.ts'
import type { Locations } from './start/locations.ts'
import type { MainWatchdog } from './watchdog/start-main-watchdog.ts'
import type { ShellDevServer } from './window/shell-dev-server.ts'
import type { ShellWindow } from './window/shell-window.ts'

export interface Observation {
  kind: string
  level: 'error' | 'warn'
  message: string
  operation?: string
  detail?: unknown
}

/** The open app, as far as window, menu and quitting must know it. */
export interface OpenApp {
  readonly id: string
  readonly name: string
  /** Where its preview answers; empty while it doesn't run. */
  readonly url: string
  /** The newest warnings and errors, oldest first. */
  recentDiagnostics(count: number): DiagnosticRecord[]
  exportDiagnostics(): Promise<DiagnosticsExport>
  record(observation: Observation): void
  toggleZen(): void
}

export interface Apps {
  /** Null while no app is open, as between two. */
  readonly open: OpenApp | null
  /** Whether something runs that a restart would cut off. */
  readonly busy: boolean
  /** From now on no call of the page reaches an app. */
  blockWork(): void
  shutdown(): Promise<{ errors: { stage: string; error: unknown }[] }>
}

/** What the steps of the start-up share: the first members exist from the beginning, a step sets each other. */
export interface Host {
  readonly desktop: Desktop
  readonly locations: Locations
  readonly dataRoot: string
  readonly keyring: OsKeyring
  readonly lifecycle: AppLifecycle
  /** Answers also while the application shuts down. */
  readonly appIpc: ValidatedIpc
  readonly pausableIpc: ValidatedIpc
  readonly window: ShellWindow
  readonly dialogs: NativeDialogs
  readonly updates: UpdateService
  readonly openExternal: (url: string) => Promise<void>
  readonly sendEvent: SendShellEvent

  /** Only in a development run. */
  pageServer: ShellDevServer | null
  registry: WorkspaceRegistry | null
  watchdog: MainWatchdog | null
  /** What the watchdog left behind, until the page has asked for it. */
  recovery: HostRecoveryRecord | null
  deviceIdentity: DeviceIdentity | null
  /** Stays null while Connect is turned off. */
  connect: DesktopConnect | null
  modelService: ModelService | null
  connections: ConnectionsService | null
  apps: Apps | null
}

/** One step of the start-up, awaited before the next. Its failure ends the start. */
export type ReadyStep = (host: Host) => unknown
