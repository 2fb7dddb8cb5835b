/*
 * Turns an update status into what the views show, and clicks into host calls. `statusLines` and
 * `updateButtons` depend on nothing but the status they are given. `act` and
 * `setAutomaticDownload` go through the store's `run`, which keeps the answer or turns a rejection
 * into the stored error, so callers have nothing to catch.
 */
import type { UpdateStatus } from '../../host/core/records/support-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { updateTexts } from './texts.ts'
import { useUpdateStore } from './update-store.ts'

/**
 * These are also the method names on the bridge, since `act` looks the method up by them.
 */
type Action = `appUpdate${'Check' | 'Download' | 'Cancel' | 'Restart' | 'RestartNormally'}`

export interface UpdateButton {
  label: string
  action: Action
  primary?: boolean
  disabled?: boolean
}

export const act = (action: Action) => useUpdateStore.getState().run(() => shellApi()[action]())

export const setAutomaticDownload = (automaticDownload: boolean) =>
  useUpdateStore.getState().run(() => shellApi().appUpdatePreferences({ automaticDownload }))

/**
 * `ready` is not busy, so `updateButtons` adds it by itself where a check must be locked.
 */
export const isBusy = ({ state }: UpdateStatus) =>
  ['checking', 'downloading', 'preparing', 'installing'].includes(state)

/**
 * The offer comes before the activity: `downloading` with 1.1.0 and no progress yet gives the line
 * for the available version, then the one with 0%.
 */
export function statusLines({ state, availableVersion, lastChecked, progress }: UpdateStatus): string[] {
  const offer =
    availableVersion && (state === 'ready' ? updateTexts.ready : updateTexts.available)(availableVersion)
  const activities: Partial<Record<UpdateStatus['state'], string | null>> = {
    idle: lastChecked && updateTexts.upToDate,
    checking: updateTexts.checking,
    downloading: updateTexts.downloading(Math.round(progress ?? 0)),
    preparing: updateTexts.preparing,
    installing: updateTexts.installing,
  }
  // Drops what is null, empty or undefined, so a state without an activity, such as `error`, adds
  // no line.
  return [offer, activities[state]].flatMap((line) => line || [])
}

export function updateButtons(status: UpdateStatus): UpdateButton[] {
  const { state, availableVersion, restartRequired } = status
  const failed = state === 'error'
  // Such a failure withdraws check and download and offers both restarts instead.
  const stuck = failed && restartRequired
  const buttons: [shown: boolean, UpdateButton][] = [
    [
      !restartRequired,
      {
        label: failed ? updateTexts.retryCheck : updateTexts.check,
        action: 'appUpdateCheck',
        disabled: isBusy(status) || state === 'ready',
      },
    ],
    [
      availableVersion !== null && (state === 'available' || failed) && !restartRequired,
      { label: updateTexts.download, action: 'appUpdateDownload', primary: !failed },
    ],
    [state === 'downloading', { label: updateTexts.cancel, action: 'appUpdateCancel' }],
    [state === 'ready' || stuck, { label: updateTexts.restart, action: 'appUpdateRestart', primary: true }],
    [stuck, { label: updateTexts.restartNormally, action: 'appUpdateRestartNormally' }],
  ]
  return buttons.flatMap(([shown, button]) => (shown ? button : []))
}
