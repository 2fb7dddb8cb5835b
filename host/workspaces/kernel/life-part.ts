import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { ConnectionBridgeKeeper } from '../../connections/bridge/bridge-keeper.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { StateBackupScheduler } from '../../recovery/retention/backup-scheduler.ts'
import { AppLife, type AppLifeOptions } from '../../runtime/app-life.ts'
import type { KernelContext } from './kernel-context.ts'

/** It comes before the runtime, which it steers, and before sharing, which asks it. */
export function buildAppLife({ sendEvent, stopIn }: KernelContext, needs: AppLifeOptions): AppLife {
  const life = new AppLife({ ...needs, sendEvent })
  stopIn('pause-schedules', () => life.close())
  return life
}

interface Surroundings {
  preview: { reload(): unknown }
  collaboration: WorkspaceCollaboration
  connectionBridge: ConnectionBridgeKeeper
  recoverySchedule: StateBackupScheduler | null
}

/** What begins anew whenever the app has come up, perhaps at another address. */
export function appIsReady({ sendEvent }: KernelContext, life: AppLife, surroundings: Surroundings): void {
  const { preview, collaboration, connectionBridge, recoverySchedule } = surroundings
  if (!life.runtimeAllowed) return
  collaboration.connectAppBridge()
  if (collaboration.syncBootstrapPending) return
  sendEvent('reload-app', {})
  void preview.reload()
  void connectionBridge.restart()
  recoverySchedule?.start()
}

/** Something that the app's page has asked its server for is different now, and nothing tells the page. */
export function reloadPage(
  { sendEvent }: KernelContext,
  life: AppLife,
  preview: Surroundings['preview'],
): void {
  if (!life.runtimeAllowed || life.url === null) return
  sendEvent('reload-app', {})
  void preview.reload()
}

/** Starting the app as a person or a switch asks for it. A device that has joined gets the app first. */
export function createAppOperations(life: AppLife, { bootstrap }: WorkspaceCollaboration) {
  const startWith = (start: () => Promise<AppRuntimeStatus>) =>
    bootstrap.requiresSharedBootstrap ? bootstrap.bootstrapSharedWorkspace() : start()
  return {
    /** The app's address; empty while it has none. */
    url: () => life.url ?? '',
    startApp: () => startWith(() => life.start()),
    restartApp: () => startWith(() => life.restart()),
  }
}
