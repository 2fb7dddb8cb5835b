import type { DesktopApplication } from '../../../platform/desktop/desktop.ts'
import { registerUpdateIpc } from '../../updates/update-channels.ts'
import { describeFailure, showStartFailure } from '../failure-dialogs.ts'
import type { Host, ReadyStep } from '../host.ts'
import { registerHostRecoveryIpc } from '../host-recovery.ts'
import { readShellDevPort } from '../window/shell-dev-server.ts'
import { createHost, type HostOptions } from './create-host.ts'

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

function followApplication(host: Host): void {
  const { application } = host.desktop
  application.onSecondInstance(() => {
    if (host.lifecycle.quitting) return false
    host.window.bringToFront().catch((error) => console.error(describeFailure(error)))
  })
  application.onBeforeQuit((event) => host.lifecycle.beforeQuit(event))
  application.onWillQuit(() => host.updates.stop())
  application.onWillQuit(() => host.pageServer?.close())
}

async function runReadySequence(host: Host, steps: readonly ReadyStep[]): Promise<void> {
  for (const step of steps) {
    // The person may quit while the application still starts.
    if (host.lifecycle.blocked) return
    await step(host)
  }
}

async function failStart(host: Host, error: unknown): Promise<void> {
  // First of all, or the exit that follows would be taken for a crash.
  host.watchdog?.disarm()
  console.error(describeFailure(error))
  // The person must learn of the failure whatever else goes wrong now. An app may be open already.
  await Promise.allSettled([host.window.dismiss(), host.pageServer?.close(), host.apps?.shutdown()])
  await showStartFailure(host.desktop, error, host.updates).catch((failure) =>
    console.error(describeFailure(failure)),
  )
  // An installer that has taken over ends the process itself.
  if (host.updates.status().state !== 'installing') host.desktop.application.exit(1)
}

/**
 * Starts the application on a data root that is its own. `join` lets the services register their channels and gives
 * the steps that follow once the desktop is ready. Throws for what is wrong before any window can open.
 */
export function startHost(options: HostOptions, join: (host: Host) => readonly ReadyStep[]): Host {
  const { application } = options.desktop
  setSwitches(application)
  readShellDevPort(process.env)
  const host = createHost(options)
  registerUpdateIpc(host.appIpc, host.updates)
  registerHostRecoveryIpc(host.appIpc, host)
  const steps = join(host)
  followApplication(host)
  application
    .whenReady()
    .then(() => runReadySequence(host, steps))
    .catch((error) => {
      if (host.lifecycle.blocked) console.error(describeFailure(error))
      else return failStart(host, error)
    })
  return host
}
