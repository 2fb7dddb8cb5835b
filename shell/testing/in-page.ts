import type { StoredChat } from '../chat/testing/chat-answers.ts'
import type { Answers } from './scripted-bridge.ts'
import { createSmallHost, type HostState } from './small-host.ts'

/** How the host behind the page is to behave, as JSON in the page's address: `?host={"appUrl":"…"}`. */
export interface PageScript {
  state?: HostState
  appUrl?: string
  chats?: StoredChat[]
  answers?: Answers
  /** The solid is drawn even where that keeps the processor busy. */
  slow3d?: boolean
}

declare global {
  var scriptedHost: ReturnType<typeof createSmallHost>
}

function hideRendererName() {
  const { prototype } = WebGL2RenderingContext
  const getExtension = prototype.getExtension as (name: string) => unknown
  prototype.getExtension = function (this: WebGL2RenderingContext, name: string) {
    return name === 'WEBGL_debug_renderer_info' ? null : getExtension.call(this, name)
  } as typeof prototype.getExtension
}

/** What ends by the clock would end too early for a test on a busy machine. */
function liftTimeLimits() {
  // The toaster keeps its toasts for as long as the page counts as hidden.
  if (window === window.top) Object.defineProperty(document, 'hidden', { value: true })
  // In the app's frame, this is how long the script waits for a source map.
  else AbortSignal.timeout = () => new AbortController().signal
}

liftTimeLimits()

// The bridge belongs to the window's own page; the frames in it are the app's.
if (window === window.top) {
  const script: PageScript = JSON.parse(new URLSearchParams(location.search).get('host') ?? '{}')
  // A reload is what the real host does after a switch; every other visit starts afresh. The state lies in the
  // history entry: on a busy machine the page is back before its session storage is.
  const kept: HostState | null = history.state
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (kept === null && visit?.type !== 'reload') localStorage.clear()
  globalThis.scriptedHost = createSmallHost({
    ...script,
    state: kept ?? script.state,
    switched(state) {
      history.replaceState(state, '')
      location.reload()
    },
  })
  globalThis.quorlin = globalThis.scriptedHost.api
  if (script.slow3d) hideRendererName()
}
