import { createStore } from 'zustand/vanilla'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import { isIpcResult, toastFailure } from './call-results.ts'

export interface AsyncAction {
  busy: boolean
  /** What the latest run is called. Those before it may still wait for their answers. */
  pending: string | null
  /** The answer's value, or null after a failure, which has had its toast by then. */
  run<T>(start: () => Promise<IpcResult<T>>, key?: string): Promise<T | null>
  run<T>(start: () => Promise<T>, key?: string): Promise<T | null>
}

/** What a run named `<action> <target>` is doing to this target, when its action has a text; null while it is idle. */
export function doingText(pending: string | null, texts: Record<string, string>, target = ''): string | null {
  const [action = '', actionTarget = ''] = pending?.split(' ') ?? []
  return (actionTarget === target && texts[action]) || null
}

export function createAsyncAction() {
  let latest: symbol | null = null
  return createStore<AsyncAction>()((set) => ({
    busy: false,
    pending: null,
    async run(start: () => Promise<unknown>, key?: string) {
      const own = Symbol()
      latest = own
      set({ busy: true, pending: key ?? null })
      try {
        const answer = await start()
        if (!isIpcResult(answer)) return answer
        if (answer.ok) return answer.value
        toastFailure(answer)
        return null
      } catch (failure) {
        toastFailure(failure)
        return null
      } finally {
        if (latest === own) set({ busy: false, pending: null })
      }
    },
  }))
}
