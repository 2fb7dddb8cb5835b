/*
 * Builds the parts that exist before any service or app: watchdog, lifecycle, window, updater and
 * the two sets of channels. The apps come later, so whatever needs them asks `getApps` at the time
 * of use and has an answer for null. The parts also refer to each other through closures, which
 * lets the lifecycle name a window that is made after it. The order matters most at the start,
 * where the recovery marker is read before a new watchdog gets its path.
 */
import { join } from 'node:path'
import type { Desktop } from '../../../platform/desktop/desktop.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { createValidatedIpc, type IpcFailureRecord } from '../../core/ipc/validated-ipc.ts'
import { setWatchdogPauseHook } from '../../core/native-addon.ts'
import { redactText } from '../../core/redaction.ts'
import { createDesktopUpdater } from '../../updates/desktop-updater.ts'
import { relaunchAppImage, runningAppImage } from '../../updates/installers/app-image-updater.ts'
import { registerUpdateIpc } from '../../updates/update-channels.ts'
import { AppLifecycle } from '../app-lifecycle.ts'
import { createExternalOpener } from '../external-url.ts'
import { reportFailedCleanup } from '../failure-dialogs.ts'
import type { Apps, Host, Observation } from '../host.ts'
import { registerHostRecoveryIpc } from '../host-recovery.ts'
import { createNativeDialogs } from '../native-dialogs.ts'
import { OsKeyring } from '../os-keyring.ts'
import { consumeMainRecoveryMarker } from '../watchdog/recovery-marker.ts'
import { startMainWatchdog } from '../watchdog/start-main-watchdog.ts'
import { createShellAddress } from '../window/shell-address.ts'
import { readShellDevPort, startShellDevServer } from '../window/shell-dev-server.ts'
import { createShellIpc } from '../window/shell-ipc.ts'
import { ShellWindow } from '../window/shell-window.ts'
import type { Locations } from './locations.ts'

export interface HostOptions {
  desktop: Desktop
  locations: Locations
  dataRoot: string
}

/**
 * Makes what every service may use, and what a person may need while the application starts. A quit or a failure
 * before the apps are there has nothing to shut down and no journal to write to; hence `getApps`.
 */
export function createHost({ desktop, locations, dataRoot }: HostOptions, getApps: () => Apps | null): Host {
  const { application } = desktop
  // Read before the check for a packaged application, so the variable is looked at there too.
  const port = readShellDevPort(process.env)
  const pageServer = locations.packaged
    ? null
    : startShellDevServer({ shellFolder: locations.shellSource, port })
  const appImage = runningAppImage(application.platform, process.env)
  const markerPath = join(dataRoot, 'main-watchdog-recovery.json')
  // Must come before the watchdog starts: both use the same path, and a marker read later could be
  // from this run instead of the one before.
  const recovery = consumeMainRecoveryMarker(markerPath)
  // For an AppImage the image file is what has to be started again, without arguments. Otherwise
  // it is the executable with a copy of its launch arguments.
  const watchdog = startMainWatchdog({
    module: locations.watchdogModule,
    markerPath,
    executable: appImage ?? application.executable,
    argv: appImage ? [] : [...application.launchArguments],
  })
  setWatchdogPauseHook(watchdog.whilePaused)
  // With no app open there is no journal, and the observation is dropped without an error.
  const record = (observation: Observation) => getApps()?.open?.record(observation)

  // Before the apps are there, the application counts as idle, blocking does nothing, and the
  // cleanup reports an empty list of errors, so a quit goes through.
  const lifecycle = new AppLifecycle({
    isBusy: () => getApps()?.busy ?? false,
    blockWork: () => getApps()?.blockWork(),
    cleanup: async () => (await getApps()?.shutdown()) ?? { errors: [] },
    disarm: watchdog.disarm,
    onFailure: (error) =>
      reportFailedCleanup(desktop, error, {
        // `window` is declared further down. The closure reads it when a cleanup fails; called
        // before that declaration has run, it would throw.
        windowExists: () => window.exists,
        restart: () => lifecycle.restartNormally(),
      }),
    relaunch: () => (appImage ? relaunchAppImage(appImage, application) : application.relaunch()),
    quit: () => application.quit(),
    exit: (status) => application.exit(status),
  })

  const openExternal = createExternalOpener(desktop)
  const address = createShellAddress(locations.pageFolder, pageServer)
  const window = new ShellWindow({
    desktop,
    pageFolder: locations.pageFolder,
    pageServer,
    address,
    openExternal,
    // Closing the window quits the application as a whole, through the same path as any other
    // quit.
    onClosed: () => application.quit(),
    onCrashed: () => void lifecycle.crash(),
    onSessionEnd: watchdog.disarm,
  })
  // Handed on as a bare function and called without the window before it, so `sendShellEvent` must
  // not depend on how it is called.
  const sendEvent = window.sendShellEvent
  const updates = createDesktopUpdater({
    application,
    dataRoot,
    lifecycle,
    environment: process.env,
    emit: (status) => sendEvent('app-update-status', status),
    diagnose: (error) =>
      console.warn(`[desktop-update] ${redactText(errorMessage(error), { maxLength: 1000 })}`),
  })

  const shellIpc = createShellIpc(desktop.calls, address)
  // A failed call from the page also goes to the open app's journal, under the name of its
  // channel.
  const recordFailure = (failure: IpcFailureRecord) => {
    const message = `${failure.channel} failed: ${failure.message}`
    record({ kind: 'ipc', level: 'error', message, detail: failure })
  }
  // Two layers over the same shell channels. Calls on `appIpc` are answered even while the
  // lifecycle is blocked, which updates and recovery need during a quit. Calls on `pausableIpc`,
  // which the apps use, are checked against `lifecycle.blocked` each time.
  const appIpc = createValidatedIpc(shellIpc, { record: recordFailure })
  const pausableIpc = createValidatedIpc(shellIpc, {
    record: recordFailure,
    blocked: () => lifecycle.blocked,
  })
  registerUpdateIpc(appIpc, updates)
  registerHostRecoveryIpc(appIpc, recovery)

  return {
    desktop,
    locations,
    dataRoot,
    pageServer,
    watchdog,
    recovery,
    lifecycle,
    window,
    updates,
    keyring: new OsKeyring(desktop.secureStorage),
    dialogs: createNativeDialogs(desktop),
    openExternal,
    sendEvent,
    appIpc,
    pausableIpc,
    record,
  }
}
