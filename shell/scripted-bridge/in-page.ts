import type { Answers } from './scripted-bridge.ts'
import { createSmallHost, type HostState } from './small-host.ts'

/** How the host behind the page is to behave, as JSON in the page's address: `?host={"appUrl":"…"}`. */
export interface PageScript {
  state?: HostState
  appUrl?: string
  answers?: Answers
  /** The solid is drawn even where that keeps the processor busy. */
  slow3d?: boolean
}

declare global {
  var scriptedHost: ReturnType<typeof createSmallHost>
}

const stateKey = 'scripted-host'

function hideRendererName() {
  const { prototype } = WebGL2RenderingContext
  const getExtension = prototype.getExtension as (name: string) => unknown
  prototype.getExtension = function (this: WebGL2RenderingContext, name: string) {
    return name === 'WEBGL_debug_renderer_info' ? null : getExtension.call(this, name)
  } as typeof prototype.getExtension
}

// The bridge belongs to the window's own page; the frames in it are the app's.
if (window === window.top) {
  const script: PageScript = JSON.parse(new URLSearchParams(location.search).get('host') ?? '{}')
  // A reload is what the real host does after a switch; every other visit starts afresh.
  const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  if (visit?.type !== 'reload') {
    sessionStorage.clear()
    localStorage.clear()
  }
  const kept = sessionStorage.getItem(stateKey)
  globalThis.scriptedHost = createSmallHost({
    ...script,
    state: kept ? JSON.parse(kept) : script.state,
    switched(state) {
      sessionStorage.setItem(stateKey, JSON.stringify(state))
      location.reload()
    },
  })
  globalThis.quorlin = globalThis.scriptedHost.api
  if (script.slow3d) hideRendererName()
}
