import type { Host } from '../host.ts'
import { quitOnSignals } from '../termination-signals.ts'
import { joinApps, readRegistry } from './app-steps.ts'
import { inBackground, withHeadStart } from './background-step.ts'
import { contactConnect, startConnect } from './connect-steps.ts'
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

/**
 * A starting browser keeps all processors busy, and an app takes longer to come up than the window. So the browser
 * starts when the app is open and its server has had time to start, too. Nobody waits longer than that for a window.
 */
const APP_HEAD_START = { pauseMs: 120, limitMs: 500 }

/** Starts the application with all its services. Each joins here, with its own place in the order. */
export function start(options: HostOptions): Host {
  return startHost(options, (host) => {
    const { openLastApp } = joinApps(host)
    const { startModelService, recordModelDiagnostics } = joinModels(host)
    const skills = inBackground(installSkills)
    const firstContact = inBackground(contactConnect)
    /** The app's guest boots by now, and needs none of them. */
    const openTheRest = (host: Host) => {
      const opening = openWindow(host)
      skills.begin(host)
      firstContact.begin(host)
      return opening
    }
    joinBugReports(host)
    return [
      reportStrayFailures,
      quitOnSignals,
      scheduleUpdates,
      followPower,
      startPageServer,
      allowAssistiveTechnology,
      readRegistry,
      startWatchdog,
      startModelService,
      loadDevice,
      startConnect,
      startConnections,
      withHeadStart(openLastApp, openTheRest, APP_HEAD_START),
      recordModelDiagnostics,
      skills.finish,
      awaitPageServer,
      loadPage,
      firstContact.finish,
    ]
  })
}
