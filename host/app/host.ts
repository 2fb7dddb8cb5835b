import type { Desktop } from '../../platform/desktop/desktop.ts'
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { ValidatedIpc } from '../core/ipc/validated-ipc.ts'
import type { HostRecoveryRecord } from '../core/records/app-records.ts'
import type { DiagnosticRecord } from '../core/records/diagnostic-record.ts'
import type { DiagnosticsExport } from '../core/records/support-records.ts'
import type { UpdateService } from '../updates/update-service.ts'
import type { AppLifecycle } from './app-lifecycle.ts'
import type { OpenExternal } from './external-url.ts'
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

/** What exists before the first service is built, and works as long as the process lives. */
export interface Host {
  readonly desktop: Desktop
  readonly locations: Locations
  readonly dataRoot: string
  /** Only in a development run. */
  readonly pageServer: ShellDevServer | null
  readonly watchdog: MainWatchdog
  /** What the watchdog left behind when it had to bring the application back. */
  readonly recovery: HostRecoveryRecord | null
  readonly lifecycle: AppLifecycle
  readonly window: ShellWindow
  readonly updates: UpdateService
  readonly keyring: OsKeyring
  readonly dialogs: NativeDialogs
  readonly openExternal: OpenExternal
  readonly sendEvent: SendShellEvent
  /** For the application's own channels (updates and bug reports), which answer also while it shuts down. */
  readonly appIpc: ValidatedIpc
  /** For the channels of the apps, which are refused from then on. */
  readonly pausableIpc: ValidatedIpc
  /** Writes into the open app's journal. The application has none, so nothing is kept while no app is open. */
  record(observation: Observation): void
}
