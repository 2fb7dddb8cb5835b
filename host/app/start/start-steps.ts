/*
 * Offers the single steps of the start-up, each a function of the host that a sequence can run one
 * after another. They pass results on through the host's fields: `startPageServer` leaves the
 * server that `awaitPageServer` waits for, and `startWatchdog` leaves the watchdog that a system
 * shutdown disarms. A step that returns a promise holds the next one back until it settles, and a
 * step that throws ends the sequence.
 */
import { join } from 'node:path'
import { agentPaths } from '../../assistant/models/agent-paths.ts'
import { installBuiltinSkills } from '../../assistant/prompt/builtin-skills.ts'
import { loadDeviceIdentity } from '../../membership/device-identity.ts'
import { runningAppImage } from '../../updates/installers/app-image-updater.ts'
import { globalPaths } from '../../workspaces/paths.ts'
import type { Host } from '../host.ts'
import { consumeMainRecoveryMarker } from '../watchdog/recovery-marker.ts'
import { startMainWatchdog } from '../watchdog/start-main-watchdog.ts'
import { applicationMenu } from '../window/application-menu.ts'
import { readShellDevPort, startShellDevServer } from '../window/shell-dev-server.ts'

export function scheduleUpdates({ updates }: Host): void {
  updates.start()
}

export function followPower(host: Host): void {
  host.desktop.power.onResume(() => void host.updates.resume())
  // Disarmed so that the end of the process isn't taken for a crash. The field is read when the
  // event comes, so this step may run before `startWatchdog`.
  host.desktop.power.onShutdown(() => host.watchdog?.disarm())
}

export function startPageServer(host: Host): void {
  const { packaged, shellSource } = host.locations
  // An installed application loads the built page. `pageServer` then stays unset, and
  // `awaitPageServer` has nothing to wait for.
  if (packaged) return
  host.pageServer = startShellDevServer({ shellFolder: shellSource, port: readShellDevPort(process.env) })
}

export function allowAssistiveTechnology({ desktop }: Host): void {
  desktop.application.setAccessibilityEnabled(true)
}

export async function openWindow({ desktop, window, updates, sendEvent }: Host): Promise<void> {
  function checkForUpdates(): void {
    sendEvent('app-update-requested', undefined)
    void updates.check()
  }
  const reportBug = () => sendEvent('bug-report-requested', undefined)
  desktop.menu.set(applicationMenu(desktop.application.platform, { checkForUpdates, reportBug }))
  await window.open()
}

export function startWatchdog(host: Host): void {
  const { executable, launchArguments, platform } = host.desktop.application
  const appImage = runningAppImage(platform, process.env)
  const markerPath = join(host.dataRoot, 'main-watchdog-recovery.json')
  // Read before the new watchdog starts, because both use the same path: what lies there now comes
  // from an earlier run.
  host.recovery = consumeMainRecoveryMarker(markerPath)
  // For an AppImage the image itself is started again, without arguments. Otherwise it is the
  // executable, with a copy of the arguments of this launch.
  host.watchdog = startMainWatchdog({
    module: host.locations.watchdogModule,
    markerPath,
    executable: appImage ?? executable,
    argv: appImage ? [] : [...launchArguments],
  })
}

export function installSkills({ dataRoot, locations }: Host): Promise<void> {
  return installBuiltinSkills(agentPaths(dataRoot).skillsDir, locations.projectRoot)
}

export function loadDevice(host: Host): void {
  const { deviceIdentityPath } = globalPaths(host.dataRoot)
  host.deviceIdentity = loadDeviceIdentity({ secretPath: deviceIdentityPath })
}

export async function awaitPageServer({ pageServer }: Host): Promise<void> {
  await pageServer?.ready
}

export function loadPage({ window }: Host): Promise<void> {
  return window.loadShellPage()
}
