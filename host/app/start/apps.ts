/*
 * Builds the kernel of the apps, with its channels, from services handed over as finished values,
 * so no step has to check whether they exist. `createApps` does everything that needs no open app
 * at once and returns `apps` for window, menu and quitting, next to two functions that the caller
 * runs when their turn comes. One router and one abort signal are shared by all sessions of the
 * kernel: switching apps moves the router from session to session, and a shutdown aborts the
 * signal first.
 */
import type { ModelService } from '../../assistant/models/model-service.ts'
import type { ConnectionsService } from '../../connections/connections-service.ts'
import { errorMessage } from '../../core/coded-error.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { redactText } from '../../core/redaction.ts'
import type { DesktopConnect } from '../../membership/desktop-connect.ts'
import type { DeviceIdentity } from '../../membership/device-identity.ts'
import { stagePrivateRecoveryImport } from '../../recovery/archive/private-import.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { AppKernel } from '../../workspaces/app-kernel.ts'
import { registerWorkspaceIpc } from '../../workspaces/channels/app-channels.ts'
import { WorkspaceIpcRouter } from '../../workspaces/channels/ipc-router.ts'
import { diagnosticMetadata } from '../../workspaces/kernel/diagnostic-metadata.ts'
import type { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import { WorkspaceSession } from '../../workspaces/workspace-session.ts'
import type { Apps, Host, OpenApp } from '../host.ts'
import type { Services } from './services.ts'

/**
 * `connect` is the one that may be null; the kernel, its sessions and the channels are all given
 * that null as it is.
 */
interface Needs {
  registry: WorkspaceRegistry
  modelService: ModelService
  deviceIdentity: DeviceIdentity
  connect: DesktopConnect | null
  connections: ConnectionsService
}

/** The open app as window, menu and quitting see it. */
function openApp({ kernel }: WorkspaceSession): OpenApp {
  // Made anew at each read of `apps.open`, with `id`, `name` and `url` as they are at that moment.
  // The functions keep working on the same kernel.
  return {
    id: kernel.record.localWorkspaceId,
    name: kernel.record.name,
    url: kernel.app.url(),
    recentDiagnostics: (count) => kernel.diagnostics.recent(count) as DiagnosticRecord[],
    exportDiagnostics: () => kernel.journal.exportData(diagnosticMetadata(kernel)),
    record: (observation) => void kernel.diagnostics.record(observation),
    toggleZen() {
      try {
        kernel.zen.set(!kernel.zen.get())
      } catch (error) {
        // The key press has no caller: on a full disk the error would end the application.
        kernel.diagnostics.record({ kind: 'config', operation: 'save', message: errorMessage(error) })
      }
    },
  }
}

/**
 * The pending transitions are asked first, because during a switch there may be no active session,
 * and the second line would then answer false in the middle of the work.
 */
function isBusy({ activeSession, pendingTransitions }: AppKernel<WorkspaceSession>): boolean {
  if (pendingTransitions > 0) return true
  if (!activeSession) return false
  const { life, runtime, assistant, recovery } = activeSession.kernel
  if (assistant.profileStatus().running || recovery?.busy) return true
  return life.busy || runtime.workspaceCommands.listActive().length > 0
}

/** Gives the apps their kernel and their channels. None is open before `openLastApp`. */
export function createApps(
  host: Host,
  { registry, modelService, deviceIdentity, connect, connections }: Needs,
): Pick<Services, 'apps' | 'openLastApp' | 'finishDeletions'> {
  const { desktop, locations, dialogs, sendEvent, window, pausableIpc } = host
  // Made before the kernel, since each session takes the signal, and aborted in `shutdown`.
  const quitting = new AbortController()
  const router = new WorkspaceIpcRouter(pausableIpc)
  const kernel: AppKernel<WorkspaceSession> = new AppKernel<WorkspaceSession>({
    registry,
    auth: modelService,
    connect,
    connections,
    emit: sendEvent,
    createSession: ({ record, paths }) =>
      new WorkspaceSession({
        record,
        paths,
        registry,
        ipcRouter: router,
        kernelOptions: {
          application: desktop.application,
          projectRoot: locations.projectRoot,
          compiledRoot: locations.compiledRoot,
          resourcesPath: locations.resources,
          sendEvent,
          dialogs,
          modelService,
          globalConnections: connections,
          deviceIdentity,
          connect,
          createOffscreenWindow: (options) => desktop.createOffscreenWindow(options),
          // A function and not the value, so a session gets the workers that the window has when
          // it asks.
          pageWorkers: () => window.pageWorkers,
          // `record.current` is read at the time of the rename, not when the session is made.
          // `kernel` too is read late: this closure is written while its constructor still runs.
          renameApp: (name) => kernel.renameWorkspace(record.current.localWorkspaceId, name),
          openRecoveryPrivateCopy: (copy) => kernel.openRecoveryPrivateCopy(copy),
          importRecoveryPrivateCopy: (archive) => kernel.importRecoveryPrivateCopy(archive),
          getIdleSeconds: () => desktop.power.idleSeconds(),
          isWindowInUse: () => window.inUse,
          quitting: quitting.signal,
        },
      }),
    async stagePrivateRecoveryImport(entry, archiveRoot, point) {
      // Disposed of when the block ends, whether the import succeeds or throws. Without the
      // `await` below, that would happen in the middle of the import.
      await using sourceWork = new SourceWork()
      await stagePrivateRecoveryImport(entry, archiveRoot, point, sourceWork)
    },
    // A switch runs in this order: the old session's channels go off, the new session's come on
    // together with its title, and the shell reloads at the end, when its page can find the new
    // channels.
    onSwitchBegin: () => router.deactivate(),
    onSessionActivated: (session) => {
      router.activate(session.ipcRegistrar)
      window.setTitle(session.record.current.name)
    },
    onSwitchEnd: () => window.reloadShell(),
  })
  // Comes after the kernel because it takes the kernel itself. Pages can call from here on, though
  // no app is open until `openLastApp`.
  registerWorkspaceIpc(pausableIpc, kernel, connect)

  const apps: Apps = {
    get open() {
      // With no active session this passes on the kernel's empty value, so callers write `open?.`.
      return kernel.activeSession && openApp(kernel.activeSession)
    },
    get busy() {
      return isBusy(kernel)
    },
    blockWork: () => router.deactivate(),
    shutdown() {
      // Aborting first lets work that listens to the signal stop before `kernel.shutdown` waits
      // for it.
      quitting.abort()
      return kernel.shutdown()
    },
  }

  async function openLastApp(): Promise<void> {
    // Apps that failed to open are listed with their errors. They are reported after the opening
    // because `host.record` needs an open app to write to; before that it drops the record.
    for (const { record, error } of await kernel.openAtStartup()) {
      reportUnopened(host, record.localWorkspaceId, error)
    }
    if (host.recovery) {
      host.record({
        kind: 'host-recovery',
        operation: 'watchdog-relaunch',
        level: 'error',
        message: 'Quorlin recovered after its main process stopped responding.',
        detail: host.recovery,
      })
    }
  }

  return {
    apps,
    openLastApp,
    // Left to the caller, so that opening the app doesn't wait for old folders to be deleted.
    finishDeletions: () => kernel.finishDeletions(),
  }
}

function reportUnopened({ record }: Host, localWorkspaceId: string, error: unknown): void {
  const message = `Could not open app ${localWorkspaceId} at startup`
  const reason = redactText(errorMessage(error), { maxLength: 1000 })
  // The console gets the message even when no app opened and `record` has nowhere to write. Both
  // get the redacted text of at most 1000 characters.
  console.error(`[startup] ${message}: ${reason}`)
  record({
    kind: 'host-recovery',
    operation: 'workspace-open',
    level: 'error',
    message,
    detail: { localWorkspaceId, error: reason },
  })
}
