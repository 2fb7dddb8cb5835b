import type { Desktop } from '../../../platform/desktop/desktop.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { createValidatedIpc, type IpcFailureRecord } from '../../core/ipc/validated-ipc.ts'
import { redactText } from '../../core/redaction.ts'
import { createDesktopUpdater } from '../../updates/desktop-updater.ts'
import { relaunchAppImage, runningAppImage } from '../../updates/installers/app-image-updater.ts'
import { AppLifecycle } from '../app-lifecycle.ts'
import { createExternalOpener } from '../external-url.ts'
import { askAfterFailedCleanup, describeFailure } from '../failure-dialogs.ts'
import type { Host } from '../host.ts'
import { createNativeDialogs } from '../native-dialogs.ts'
import { OsKeyring } from '../os-keyring.ts'
import { createShellAddress } from '../window/shell-address.ts'
import { createShellIpc } from '../window/shell-ipc.ts'
import { ShellWindow } from '../window/shell-window.ts'
import type { Locations } from './locations.ts'

export interface HostOptions {
  desktop: Desktop
  locations: Locations
  dataRoot: string
}

/** Makes what every step of the start-up may use. Nothing here waits, and nothing shows yet. */
export function createHost({ desktop, locations, dataRoot }: HostOptions): Host {
  const { application } = desktop
  const getServerUrl = () => host.pageServer?.url ?? null
  const address = createShellAddress(locations.pageFolder, getServerUrl)
  const openExternalUrl = createExternalOpener(desktop)
  const appImage = runningAppImage(application.platform, process.env)
  const disarm = () => host.watchdog?.disarm()

  const lifecycle = new AppLifecycle({
    isBusy: () => host.apps?.busy ?? false,
    blockWork: () => host.apps?.blockWork(),
    cleanup: async () => (await host.apps?.shutdown()) ?? { errors: [] },
    disarm,
    onFailure: (error) => reportFailedCleanup(host, error),
    relaunch: () => (appImage ? relaunchAppImage(appImage, application) : application.relaunch()),
    quit: () => application.quit(),
    exit: (status) => application.exit(status),
  })

  const window = new ShellWindow({
    desktop,
    pageFolder: locations.pageFolder,
    address,
    getServerUrl,
    pageIsAwaited: () => host.pageServer?.url === null,
    getApps: () => host.apps,
    openExternal: openExternalUrl,
    onClosed: () => application.quit(),
    onCrashed: () => void lifecycle.crash(),
    onSessionEnd: disarm,
  })

  const shellIpc = createShellIpc(desktop.calls, address)
  const record = (failure: IpcFailureRecord) =>
    host.apps?.open?.record({
      kind: 'ipc',
      level: 'error',
      message: `${failure.channel} failed: ${failure.message}`,
      detail: failure,
    })

  const host: Host = {
    desktop,
    locations,
    dataRoot,
    lifecycle,
    window,
    openExternal: openExternalUrl,
    keyring: new OsKeyring(desktop.secureStorage),
    appIpc: createValidatedIpc(shellIpc, { record }),
    pausableIpc: createValidatedIpc(shellIpc, { record, blocked: () => lifecycle.blocked }),
    dialogs: createNativeDialogs(desktop),
    updates: createDesktopUpdater({
      application,
      dataRoot,
      lifecycle,
      environment: process.env,
      emit: (status) => window.sendShellEvent('app-update-status', status),
      diagnose: (error) =>
        console.warn(`[desktop-update] ${redactText(errorMessage(error), { maxLength: 1000 })}`),
    }),
    sendEvent: window.sendShellEvent,
    pageServer: null,
    registry: null,
    watchdog: null,
    recovery: null,
    deviceIdentity: null,
    connect: null,
    modelService: null,
    connections: null,
    apps: null,
  }
  return host
}

async function reportFailedCleanup(host: Host, error: unknown): Promise<void> {
  console.error(`[shutdown] ${describeFailure(error)}`)
  try {
    await askAfterFailedCleanup(host.desktop, error, {
      windowExists: () => host.window.exists,
      restart: () => host.lifecycle.restartNormally(),
      exit: (status) => host.desktop.application.exit(status),
    })
  } catch (failure) {
    console.error(`[shutdown] ${describeFailure(failure)}`)
    // With a window the person can try to quit again. Without one the process would only keep the next from starting.
    if (!host.window.exists) host.desktop.application.exit(1)
  }
}
