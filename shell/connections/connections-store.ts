import { create } from 'zustand'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { ConnectionsStatus } from '../../host/core/records/connection-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureMessage, unwrapResult } from '../bridge/call-results.ts'
import { newestAnswer } from '../bridge/newest-answer.ts'

interface ConnectionsStore {
  connections: ConnectionsStatus | null
  loadError: string | null
  refresh(): Promise<void>
  /** Makes one call, and reloads when it has changed something or has found the tab out of date. */
  change<T>(call: () => Promise<IpcResult<T>>): Promise<IpcResult<T>>
}

// A late answer would show a revoked account as connected.
const startLoad = newestAnswer()

export const useConnectionsStore = create<ConnectionsStore>()((set, get) => ({
  connections: null,
  loadError: null,

  async refresh() {
    const isNewest = startLoad()
    try {
      const connections = unwrapResult(await shellApi().connectionsStatus())
      if (isNewest()) set({ connections, loadError: null })
    } catch (failure) {
      if (isNewest()) set({ loadError: failureMessage(failure) })
    }
  },

  async change(call) {
    const result = await call()
    if (result.ok || result.code === 'REVIEW_CHANGED') await get().refresh()
    return result
  },
}))

/** Loads at once and at every event, until the returned function is called. */
export function subscribeConnectionEvents(): () => void {
  const refresh = () => void useConnectionsStore.getState().refresh()
  const subscriptions = [shellApi().onConnectionsChanged(refresh), shellApi().onConnectionOAuthEvent(refresh)]
  refresh()
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
  }
}
