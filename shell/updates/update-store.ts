/*
 * Holds the update status that the views share, fed by events from the host and by the answers to
 * calls. Both end in `receive`, which also announces a version that is ready; `run` wraps a call
 * and decides whether its answer may still be stored. Subscribing listens first and asks for the
 * status afterwards, so that no change falls between the two.
 */
import { toast } from 'sonner'
import { create } from 'zustand'
import { explainFailure } from '../../host/core/environment-fault.ts'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { UpdateStatus } from '../../host/core/records/support-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { readyToastTexts, updateTexts } from './texts.ts'

interface UpdateStore {
  status: UpdateStatus | null
  /** Why the last action failed as a call. Failures of the update itself are in the status. */
  error: string | null
  /**
   * A further `ready` for this version raises no toast; one for another version does.
   */
  lastReadyToastVersion: string | null
  receive(status: UpdateStatus): void
  run(call: () => Promise<IpcResult<UpdateStatus>>): Promise<void>
}

const showUpdates = () => useShellUiStore.getState().openSettings('updates')

/**
 * With a fixed id sonner replaces a toast that is still open, so a newer version does not stack a
 * second one.
 */
function showReadyToast(): void {
  toast.message(readyToastTexts.title, {
    id: 'desktop-update',
    action: { label: readyToastTexts.review, onClick: showUpdates },
    cancel: { label: readyToastTexts.later, onClick() {} },
  })
}

export const useUpdateStore = create<UpdateStore>()((set, get) => ({
  status: null,
  error: null,
  lastReadyToastVersion: null,

  receive(status) {
    // A new status from either source clears the error of an earlier call.
    set({ status, error: null })
    if (status.state !== 'ready' || status.availableVersion === get().lastReadyToastVersion) return
    set({ lastReadyToastVersion: status.availableVersion })
    showReadyToast()
  },

  async run(call) {
    // Compared by identity after the call: another object means that `receive` ran meanwhile.
    const before = get().status
    try {
      const answer = await call()
      if (!answer.ok) set({ error: answer.message })
      // Every change also comes as an event, so one that came meanwhile is at least as new as this answer.
      else if (get().status === before) get().receive(answer.value)
    } catch (failure) {
      set({ error: explainFailure(failure, updateTexts.failed) })
    }
  },
}))

export function subscribeUpdateEvents(): () => void {
  const api = shellApi()
  const { receive, run } = useUpdateStore.getState()
  const stops = [api.onAppUpdateStatus(receive), api.onAppUpdateRequested(showUpdates)]
  void run(() => api.appUpdateStatus())
  return () => {
    for (const stop of stops) stop()
  }
}
