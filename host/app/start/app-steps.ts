/*
 * Puts the apps on the host in steps that depend on their order. `readRegistry` leaves the
 * registry on the host, `joinApps` registers the channels while there is still no kernel, and the
 * `openLastApp` that it returns builds the kernel from services that earlier steps left on the
 * host, throwing when one is missing. The channels reach the kernel through a function, so they
 * find it once it is set. After that, window, menu and quitting go through `host.apps`, which asks
 * the kernel anew at each read.
 */
import { applyDesignPack } from '../../assistant/design/apply-design-pack.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { setWatchdogPauseHook } from '../../core/native-addon.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { redactText } from '../../core/redaction.ts'
import { stagePrivateRecoveryImport } from '../../recovery/archive/private-import.ts'
import { createSandboxDataRemoval } from '../../runtime/sandbox/sandbox-data.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { AppKernel } from '../../workspaces/app-kernel.ts'
import { registerWorkspaceIpc } from '../../workspaces/channels/app-channels.ts'
import { WorkspaceIpcRouter } from '../../workspaces/channels/ipc-router.ts'
import { diagnosticMetadata } from '../../workspaces/kernel/diagnostic-metadata.ts'
import { WorkspaceRegistry } from '../../workspaces/registry/workspace-registry.ts'
import { WorkspaceSession } from '../../workspaces/workspace-session.ts'
import type { Apps, Host, OpenApp } from '../host.ts'
import { runtimeLocations } from './locations.ts'

type Kernel = AppKernel<WorkspaceSession>

/** The open app as window, menu and quitting see it. */
function openApp({ kernel, record }: WorkspaceSession): OpenApp {
  // `id`, `name` and `url` are copied when the object is made, while the functions go to the live
  // kernel. A holder that keeps this object after a rename still has the old name; reading
  // `host.apps.open` again makes a new one.
  return {
    id: record.localWorkspaceId,
    name: record.name,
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
 * Quitting may ask while no app is open. Then each optional chain gives undefined, `runtime` is
 * undefined, and the last line answers false, unless a transition is pending. A transition counts
 * even with no active session, since between two apps there may be none to ask.
 */
function isBusy(appKernel: Kernel): boolean {
  const runtime = appKernel.activeSession?.kernel.runtime
  if (appKernel.pendingTransitions > 0) return true
  if (appKernel.activeSession?.kernel.assistant.profileStatus().running) return true
  if (appKernel.activeSession?.kernel.recovery?.busy) return true
  return runtime !== undefined && (runtime.isBusy() || runtime.workspaceCommands.listActive().length > 0)
}

function createAppKernel(
  host: Host,
  registry: WorkspaceRegistry,
  router: WorkspaceIpcRouter,
  quitting: AbortSignal,
): Kernel {
  const { desktop, locations, dialogs, sendEvent, deviceIdentity, window, modelService, connections } = host
  // These three are optional on the host, so a wrong order of start-up steps stops here with a
  // clear message instead of failing later inside a session. `host.connect` has no such check,
  // because the service can be switched off.
  if (!modelService) throw new Error('The model service must be started first')
  if (!connections) throw new Error('Connections must be started first')
  if (!deviceIdentity) throw new Error('The device identity must be loaded first')
  const { application } = desktop
  const appKernel: Kernel = new AppKernel<WorkspaceSession>({
    registry,
    auth: modelService,
    connect: host.connect,
    connections,
    emit: sendEvent,
    createSession: ({ record, paths }) =>
      new WorkspaceSession({
        record,
        paths,
        registry,
        ipcRouter: router,
        kernelOptions: {
          application,
          projectRoot: locations.projectRoot,
          compiledRoot: locations.compiledRoot,
          resourcesPath: locations.resources,
          sendEvent,
          dialogs,
          modelService,
          globalConnections: connections,
          deviceIdentity,
          connect: host.connect,
          createOffscreenWindow: (options) => desktop.createOffscreenWindow(options),
          // `appKernel` is still being constructed where this closure is written. That works
          // because the name is read when the closure is called; a call during the constructor
          // would throw.
          renameApp: (name) => appKernel.renameWorkspace(record.localWorkspaceId, name),
          openRecoveryPrivateCopy: (copy) => appKernel.openRecoveryPrivateCopy(copy),
          importRecoveryPrivateCopy: (archive) => appKernel.importRecoveryPrivateCopy(archive),
          getIdleSeconds: () => desktop.power.idleSeconds(),
          isWindowInUse: () => window.inUse,
          quitting,
        },
      }),
    async stagePrivateRecoveryImport(entry, archiveRoot, point) {
      // `await using` disposes of the source work when the block ends, also after a failure. The
      // `await` on the next line is therefore needed: returning the bare promise would dispose of
      // it while the import still uses it. The inner call is the imported function, not this
      // method.
      await using sourceWork = new SourceWork()
      await stagePrivateRecoveryImport(entry, archiveRoot, point, sourceWork)
    },
    // From here until `onSessionActivated` the router has no session's channels active, so a page
    // of the old app can't reach the new one.
    onSwitchBegin: () => router.deactivate(),
    onSessionActivated: (session) => {
      router.activate(session.ipcRegistrar)
      window.setTitle(session.record.name)
    },
    onSwitchEnd: () => window.reloadShell(),
  })
  return appKernel
}

export function readRegistry(host: Host): void {
  host.registry = new WorkspaceRegistry({
    globalRoot: host.dataRoot,
    templateDir: host.locations.workspaceTemplate,
    removeRuntimeData: createSandboxDataRemoval(runtimeLocations(host.locations, host.dataRoot)),
    // Adapts a positional call to the options object that `applyDesignPack` takes.
    applyDesignPack: (sourceDir, packId, starterDir) => applyDesignPack(sourceDir, packId, { starterDir }),
  })
}

/** The apps' own part of the start-up: their channels at once, the last opened app when its turn comes. */
export function joinApps(host: Host): { openLastApp: () => Promise<void> } {
  const router = new WorkspaceIpcRouter(host.pausableIpc)
  let appKernel: Kernel | null = null
  // Both are passed as functions because neither value is there yet: `appKernel` stays null until
  // `openLastApp` sets it, and `host.connect` is set by its own step.
  registerWorkspaceIpc(
    host.pausableIpc,
    () => appKernel,
    () => host.connect,
  )
  // The watchdog is looked up at each load, so it may be put on the host later than this line.
  // With none, the load simply runs.
  setWatchdogPauseHook((load) => (host.watchdog ? host.watchdog.whilePaused(load) : load()))

  return {
    async openLastApp() {
      const registry = host.registry
      if (!registry) throw new Error('The registry of apps must be read first')
      const quitting = new AbortController()
      const kernel = createAppKernel(host, registry, router, quitting.signal)
      // Set before the first app opens, so the channels registered above have a kernel while it is
      // opening.
      appKernel = kernel
      // Also set before `openAtStartup` is awaited: a quit during a slow opening then finds
      // something to shut down.
      host.apps = {
        get open() {
          return kernel.activeSession && openApp(kernel.activeSession)
        },
        get busy() {
          return isBusy(kernel)
        },
        blockWork: () => router.deactivate(),
        shutdown() {
          // The signal went to the kernel of each session, so their work hears of the quit before
          // the shutdown begins to wait.
          quitting.abort()
          return kernel.shutdown()
        },
      } satisfies Apps
      // A failed opening comes back as an entry in the list rather than as an exception, so one
      // broken app doesn't keep the start-up from going on.
      for (const { record, error } of await kernel.openAtStartup()) {
        reportUnopened(host, record.localWorkspaceId, error)
      }
      reportRelaunch(host)
      // What earlier runs could not delete may take long, and nobody waits for it.
      void registry.finishDeletions()
    },
  }
}

function reportUnopened(host: Host, localWorkspaceId: string, error: unknown): void {
  const message = `Could not open app ${localWorkspaceId} at startup`
  // Redacted and cut to 1000 characters once, before both uses, so the console and the journal get
  // the same text.
  const reason = redactText(errorMessage(error), { maxLength: 1000 })
  console.error(`[startup] ${message}: ${reason}`)
  // The record goes to the journal of whichever app is open by now. When none could be opened it
  // is dropped, and the console line above is what remains.
  host.apps?.open?.record({
    kind: 'host-recovery',
    operation: 'workspace-open',
    level: 'error',
    message,
    detail: { localWorkspaceId, error: reason },
  })
}

function reportRelaunch(host: Host): void {
  // Set when an earlier run left a recovery marker. This runs after the opening, since the record
  // needs an open app to go to.
  if (!host.recovery) return
  host.apps?.open?.record({
    kind: 'host-recovery',
    operation: 'watchdog-relaunch',
    level: 'error',
    message: 'Quorlin recovered after its main process stopped responding.',
    detail: host.recovery,
  })
}
