import { create } from 'zustand'
import type { ChannelResults } from '../../host/core/ipc/channels.ts'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { SharingStatus } from '../../host/core/records/sharing-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureCode, failureMessage, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { newestAnswer } from '../bridge/newest-answer.ts'

const THROTTLE_MS = 10_000
const WATCH_INTERVAL_MS = 5_000

interface SharingStore {
  status: SharingStatus | null
  statusError: string | null
  /** This device's own requests to join other people's apps. */
  joinRequests: ChannelResults['sharing-join-requests']
  refreshStatus(): Promise<void>
  refresh(): Promise<void>
}

/** A refresh that never rejects, never applies an answer after a newer one, and toasts once for a run of failures. */
function refresher<T>(
  call: () => Promise<IpcResult<T>>,
  apply: (value: T) => void,
  onFailure?: (text: string) => void,
) {
  const takeTicket = newestAnswer()
  let failing = false
  return async () => {
    const isNewest = takeTicket()
    try {
      const value = unwrapResult(await call())
      if (!isNewest()) return
      failing = false
      apply(value)
    } catch (failure) {
      if (!isNewest()) return
      const code = failureCode(failure)
      if (code !== 'NO_WORKSPACE_OPEN') onFailure?.(failureMessage(failure))
      // Neither is a fault: most people never set up Connect.
      const expected = code === 'NO_WORKSPACE_OPEN' || code === 'CONNECT_NOT_CONFIGURED'
      if (!expected && !failing) toastFailure(failure)
      failing = !expected
    }
  }
}

export const useSharingStore = create<SharingStore>()((set) => {
  const refreshStatus = refresher(
    () => shellApi().sharingStatus(),
    (status) => set({ status, statusError: null }),
    (statusError) => set({ statusError }),
  )
  const refreshJoinRequests = refresher(
    () => shellApi().sharingJoinRequests(),
    (joinRequests) => set({ joinRequests }),
  )
  return {
    status: null,
    statusError: null,
    joinRequests: [],
    refreshStatus,
    async refresh() {
      await Promise.all([refreshStatus(), refreshJoinRequests()])
    },
  }
})

let lastThrottledAt = Number.NEGATIVE_INFINITY

export function refreshSharingThrottled(): void {
  const now = performance.now()
  if (now - lastThrottledAt < THROTTLE_MS) return
  lastThrottledAt = now
  void useSharingStore.getState().refresh()
}

/** For an open dialog: no event tells of a join request or of a device that comes online, so it asks. */
export function watchSharingStatus(): () => void {
  refreshSharingThrottled()
  return repeat(useSharingStore.getState().refreshStatus, WATCH_INTERVAL_MS)
}

/** Waits between runs, so that a slow host is not asked again before it has answered. */
function repeat(run: () => Promise<void>, pauseMs: number): () => void {
  let stopped = false
  const next = async () => {
    await run()
    if (!stopped) timer = setTimeout(next, pauseMs)
  }
  let timer = setTimeout(next, pauseMs)
  return () => {
    stopped = true
    clearTimeout(timer)
  }
}
