import { setTimeout as sleep } from 'node:timers/promises'
import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { describeFailure, showStartFailure } from '../failure-dialogs.ts'
import type { Apps, Host } from '../host.ts'
import { applicationMenu } from '../window/application-menu.ts'
import { createHost, type HostOptions } from './create-host.ts'
import { buildServices } from './services.ts'

/**
 * A starting browser keeps all processors busy, and an app takes longer to come up than the window. So the browser
 * starts when the app is open and its server has had time to start, too. Nobody waits longer than that for a window.
 */
const APP_HEAD_START_MS = 120
const WINDOW_DELAY_LIMIT_MS = 500

/** A terminal that is closed ends its programs with SIGHUP, and that is as much a wish to quit as the others. */
const QUIT_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const

/** The parts that a test may replace. */
export interface StartParts {
  buildServices: typeof buildServices
}

/**
 * Starts the application on a data root that is its own. Each step takes what earlier ones returned; what may be
 * needed at any moment, as the way out, is in the host, which comes first. Throws for what is wrong before any window
 * can open.
 */
export async function start(options: HostOptions, parts: StartParts = { buildServices }): Promise<void> {
  const { application, power } = options.desktop
  setSwitches(application)
  let apps: Apps | null = null
  const host = createHost(options, () => apps)
  const { lifecycle, window, updates, pageServer } = host
  followProcess(host)
  try {
    await application.whenReady()
    if (lifecycle.blocked) return
    updates.start()
    power.onResume(() => void updates.resume())
    power.onShutdown(host.watchdog.disarm)
    application.setAccessibilityEnabled(true)

    const services = parts.buildServices(host)
    apps = services.apps
    const appOpened = begun(services.openLastApp())
    await Promise.race([
      appOpened.then(() => sleep(APP_HEAD_START_MS)),
      sleep(WINDOW_DELAY_LIMIT_MS, undefined, { ref: false }),
    ])
    // The person may quit while the application still starts.
    if (lifecycle.blocked) return await appOpened

    setMenu(host)
    const windowOpened = begun(window.open(apps))
    // The app's guest boots by now, and needs neither of them.
    const skillsInstalled = begun(services.installSkills())
    const connectAnswered = begun(services.contactConnect())
    await appOpened
    await windowOpened
    void services.finishDeletions()
    await skillsInstalled
    await pageServer?.ready
    if (lifecycle.blocked) return
    await window.loadShellPage()
    await connectAnswered
  } catch (error) {
    if (lifecycle.blocked) console.error(describeFailure(error))
    else await failStart(host, apps, error)
  }
}

/** Switches that the browser must know before it starts. */
function setSwitches(application: DesktopApplication): void {
  if (application.platform === 'linux') {
    application.appendSwitch('password-store', 'gnome-libsecret')
    application.appendSwitch('disable-gpu-process-crash-limit')
  }
  if (application.platform === 'win32') {
    const disabled = application.switchValue('disable-features')
    const features = [disabled, 'CalculateNativeWinOcclusion'].filter(Boolean)
    application.appendSwitch('disable-features', features.join(','))
  }
}

function followProcess({ desktop, lifecycle, window, updates, pageServer, record }: Host): void {
  const { application } = desktop
  application.onSecondInstance(() => {
    if (lifecycle.quitting) return false
    window.bringToFront().catch((error) => console.error(describeFailure(error)))
  })
  application.onBeforeQuit((event) => lifecycle.beforeQuit(event))
  application.onWillQuit(() => updates.stop())
  application.onWillQuit(() => pageServer?.close())
  // The orderly quit begins before anything else that listens for these signals.
  for (const signal of QUIT_SIGNALS) process.prependListener(signal, () => void lifecycle.quit())
  // A promise that failed with nobody waiting for it must not end the application and the person's work with it.
  process.on('unhandledRejection', (error) => {
    const message = describeFailure(error)
    console.error(message)
    record({ kind: 'host', operation: 'stray-failure', level: 'error', message })
  })
}

/** For what is awaited later: until then, its failure must not count as unhandled. */
function begun<T>(running: Promise<T>): Promise<T> {
  running.catch(() => {})
  return running
}

function setMenu({ desktop, updates, sendEvent }: Host): void {
  function checkForUpdates(): void {
    sendEvent('app-update-requested', undefined)
    void updates.check()
  }
  const reportBug = () => sendEvent('bug-report-requested', undefined)
  desktop.menu.set(applicationMenu(desktop.application.platform, { checkForUpdates, reportBug }))
}

async function failStart(host: Host, apps: Apps | null, error: unknown): Promise<void> {
  const { desktop, watchdog, window, updates, pageServer } = host
  // First of all, or the exit that follows would be taken for a crash.
  watchdog.disarm()
  console.error(describeFailure(error))
  // The person must learn of the failure whatever else goes wrong now. An app may be open already.
  await Promise.allSettled([window.dismiss(), pageServer?.close(), apps?.shutdown()])
  await showStartFailure(desktop, error, updates).catch((failure) => console.error(describeFailure(failure)))
  // An installer that has taken over ends the process itself.
  if (updates.status().state !== 'installing') desktop.application.exit(1)
}
