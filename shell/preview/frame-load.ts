import { createStore } from 'zustand/vanilla'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { noteReload } from './reload-note.ts'

export interface FrameTarget {
  workspaceId: string
  url: string
  revision: number
}

export interface FrameLoad {
  /** Each attempt has a frame element of its own. */
  attempt: number
  /** 1 while the attempt is the one that was made without being asked for. */
  retries: 0 | 1
  phase: 'loading' | 'loaded' | 'failed' | 'stopped'
}

/** Whether the app that a frame was made for is still the one to be seen. */
function isWantedFrame({ workspaceId, url, revision }: FrameTarget): boolean {
  const { activeId, switching } = useWorkspaceStore.getState()
  const { runtimeStatus, iframeUrl, iframeRevision } = useShellUiStore.getState()
  return (
    activeId === workspaceId &&
    !switching &&
    runtimeStatus.state === 'live' &&
    iframeUrl === url &&
    iframeRevision === revision
  )
}

/** Watches one frame: a page that is not there in time, or crashes, is opened once more, then given up. */
export function superviseFrame(target: FrameTarget, timeoutMs: number, onLoad: () => void) {
  const store = createStore<FrameLoad>()(() => ({ attempt: 0, retries: 0, phase: 'loading' }))
  let timer: ReturnType<typeof setTimeout> | undefined
  let announced = false

  function open(attempt: number, retries: 0 | 1) {
    clearTimeout(timer)
    announced = false
    store.setState({ attempt, retries, phase: 'loading' })
    timer = setTimeout(() => {
      noteReload('it hadn’t opened in time')
      openAgain()
    }, timeoutMs)
  }

  function openAgain() {
    if (!isWantedFrame(target)) return
    clearTimeout(timer)
    const { attempt, retries } = store.getState()
    if (retries === 0) open(attempt + 1, 1)
    else store.setState({ phase: 'failed' })
  }

  function arrive() {
    // A stopped page may have announced itself before, and be heard only now.
    if (!isWantedFrame(target) || store.getState().phase === 'stopped') return
    clearTimeout(timer)
    store.setState({ phase: 'loaded' })
    onLoad()
  }

  return {
    store,
    start: () => open(0, 0),
    retry: () => open(store.getState().attempt + 1, 0),
    /** The page's document is there, as Quorlin's script in it tells. Its pictures may be late, or never come. */
    documentArrived() {
      announced = true
      arrive()
    },
    loaded(attempt: number) {
      if (attempt !== store.getState().attempt) return
      // The same document again, which the person may be pointing at by now.
      if (!announced) arrive()
      announced = false
    },
    crashed: openAgain,
    /** The window has ended the page to get free of it, and would have to again. */
    stopped() {
      clearTimeout(timer)
      store.setState({ phase: 'stopped' })
    },
    dispose: () => clearTimeout(timer),
  }
}
