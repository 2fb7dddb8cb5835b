import type { Host } from '../host.ts'
import { quitOnSignals } from '../termination-signals.ts'
import { joinApps, readRegistry } from './app-steps.ts'
import { joinConnect } from './connect-steps.ts'
import { startConnections } from './connection-steps.ts'
import type { HostOptions } from './create-host.ts'
import { joinModels } from './model-steps.ts'
import { startHost } from './start-host.ts'
import {
  allowAssistiveTechnology,
  awaitPageServer,
  followPower,
  installSkills,
  loadDevice,
  loadPage,
  openWindow,
  scheduleUpdates,
  startPageServer,
  startWatchdog,
} from './start-steps.ts'
import { reportStrayFailures } from './stray-failures.ts'
import { joinBugReports } from './support-steps.ts'

/** Starts the application with all its services. Each joins here, with its own place in the order. */
export function start(options: HostOptions): Host {
  return startHost(options, (host) => {
    const { openLastApp } = joinApps(host)
    const { startModelService, recordModelDiagnostics } = joinModels(host)
    const { startConnect, confirmConnect } = joinConnect(host)
    joinBugReports(host)
    return [
      reportStrayFailures,
      quitOnSignals,
      scheduleUpdates,
      followPower,
      startPageServer,
      allowAssistiveTechnology,
      openWindow,
      readRegistry,
      startWatchdog,
      installSkills,
      startModelService,
      loadDevice,
      startConnect,
      startConnections,
      openLastApp,
      recordModelDiagnostics,
      awaitPageServer,
      loadPage,
      confirmConnect,
    ]
  })
}
