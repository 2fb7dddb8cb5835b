import { statfs } from 'node:fs/promises'
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { ConnectionBridgeKeeper } from '../../connections/bridge/bridge-keeper.ts'
import { environmentFaultOf, isShortOfSpace } from '../../core/environment-fault.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { StateBackupScheduler } from '../../recovery/retention/backup-scheduler.ts'
import { AppLife, type AppLifeOptions } from '../../runtime/app-life.ts'
import { HAS_FAILED_DISKS } from '../../runtime/runtime-service.ts'
import { MINIMUM_DISK_BYTES } from '../../runtime/setup/runtime-doctor.ts'
import type { AppPage } from './app-page.ts'
import type { KernelContext } from './kernel-context.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

/** It comes before the runtime, which it steers, and before sharing, which asks it. */
export function buildAppLife({ sendEvent, stopIn }: KernelContext, needs: AppLifeOptions): AppLife {
  const life = new AppLife({ ...needs, sendEvent })
  stopIn('pause-schedules', () => life.close())
  return life
}

interface Surroundings {
  page: AppPage
  collaboration: WorkspaceCollaboration
  connectionBridge: ConnectionBridgeKeeper
  recoverySchedule: StateBackupScheduler | null
}

/** What begins anew whenever the app has come up, perhaps at another address. */
export function appIsReady(life: AppLife, surroundings: Surroundings): void {
  const { page, collaboration, connectionBridge, recoverySchedule } = surroundings
  if (!life.runtimeAllowed) return
  collaboration.connectAppBridge()
  if (collaboration.syncBootstrapPending) return
  void page.loadAnew('the app has started')
  void connectionBridge.restart()
  recoverySchedule?.start()
}

const startLackedRoom = ({ state }: AppLife): boolean =>
  state.name === 'crashed' &&
  (HAS_FAILED_DISKS.test(state.error) || environmentFaultOf(state.error)?.kind === 'full-disk')

/**
 * Call when the disk has more room: starts an app that had too little. False for one that was opened without a guest
 * for that reason, and has to be opened again.
 */
export async function takeNewRoom({ runtime, life, app, paths }: WorkspaceKernel): Promise<boolean> {
  const { bavail, bsize } = await statfs(paths.workspaceRoot)
  if (bavail * bsize < MINIMUM_DISK_BYTES) return true
  if (isShortOfSpace(runtime.setupStatus())) return false
  if (startLackedRoom(life)) await app.startApp()
  return true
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
