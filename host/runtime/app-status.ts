import type {
  AppProcessStatus,
  AppRuntimePhase,
  AppRuntimeState,
  AppRuntimeStatus,
} from '../core/records/runtime-records.ts'

/** What an app is, whoever acts on it. */
export type AppState =
  | { name: 'stopped' }
  | { name: 'starting' }
  | { name: 'live'; url: string }
  | { name: 'stopping' }
  | { name: 'crashed'; error: string }

export const RAW_STATES: Record<AppState['name'], AppProcessStatus['state']> = {
  stopped: 'stopped',
  starting: 'starting',
  live: 'running',
  stopping: 'stopping',
  crashed: 'failed',
}

/** What sharing has to say about an app's status. */
export interface SharingView {
  /** False once this device's access was removed. */
  readonly runtimeAllowed: boolean
  /** The first start of an app that this device has joined: it runs, or has failed. */
  readonly joining: 'running' | { error: string } | null
  /** The running app has been emptied by a restore, and its new data is still with another device, if there is any. */
  readonly awaitsData: 'waiting for shared data' | 'shared data is lost' | null
}

const GETTING_DATA = {
  state: 'starting',
  url: null,
  error: null,
  phase: 'getting shared data',
} satisfies {
  state: AppRuntimeState
  phase: AppRuntimePhase
  url: null
  error: null
}

/** While an app closes, nobody can start it. `phase` tells what is finished first. */
export function closingStatus(phase: AppRuntimePhase | null): AppRuntimeStatus {
  return { state: phase ? 'restarting' : 'stopping', url: null, phase, error: null }
}

/** A status as the window shows it. */
export function shownStatus(status: AppRuntimeStatus, sharing: SharingView | null): AppRuntimeStatus {
  if (sharing?.runtimeAllowed === false) {
    return { ...status, state: 'blocked', url: null, phase: null, error: 'Access removed' }
  }
  const joining = sharing?.joining ?? null
  if (joining === 'running') {
    return ['live', 'stopped', 'stopping'].includes(status.state) ? { ...status, ...GETTING_DATA } : status
  }
  // An empty app would look as if all had been lost.
  if (sharing?.awaitsData && status.state === 'live')
    return { ...status, ...GETTING_DATA, phase: sharing.awaitsData }
  if (joining && status.state === 'stopped') return { ...status, state: 'crashed', error: joining.error }
  return status
}
