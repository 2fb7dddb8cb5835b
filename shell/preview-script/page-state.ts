/** What the window asks the app's page, to know whether it shows the app as it is now. */
export type PageState = {
  /** In milliseconds since 1970. */
  openedAt: number
  /** What is missing here, or an older one, isn't mended by the development server. */
  shows: 'everything' | 'a part' | 'nothing'
  /** The person is writing in it, or has just clicked on something. */
  inUse: boolean
}

/** The development server logs so, and from then on drops the updates of that module. */
const FAILED_UPDATE = /^\[(vite|hmr)\] Failed to reload /
/** The app's own requests: it deals with their failures itself. */
const OWN_REQUESTS = ['fetch', 'xmlhttprequest', 'beacon', 'eventsource']
/** Only of these does the server not tell when their file changes. */
const PICTURES = ['img', 'image', 'css', 'video', 'audio']
const PICTURE_ANSWERS_MS = 2000
/** So long after their last key or click, a person counts as having stopped. */
const IN_USE_MS = 5000
const VISIBLE = 'img, svg, canvas, video, iframe, button, input, textarea, select'
/** Where frameworks put the app. It is empty once the app has crashed, whatever else is on the page. */
const APP_ROOT = '#root, #app'

function isBlank(): boolean {
  const { body } = document
  if (!body || document.querySelector(APP_ROOT)?.childElementCount === 0) return true
  // biome-ignore lint/performance/useDomNodeTextContent: the text of scripts and of what is hidden isn't seen.
  return body.innerText.trim() === '' && !body.querySelector(VISIBLE)
}

/** The path of an address of the app's own; undefined for any other. */
function ownPath(address: string): string | undefined {
  const url = URL.parse(address)
  return url?.origin === location.origin ? url.pathname : undefined
}

async function hasChangedSince(path: string, loadedAt: number): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(PICTURE_ANSWERS_MS)
    const { headers } = await fetch(path, { method: 'HEAD', cache: 'no-store', signal })
    return Date.parse(headers.get('last-modified') ?? '') > loadedAt
  } catch {
    return false
  }
}

/** Watches from the first script on. The app's page tells its state whenever the window asks. */
export function followPageState(
  shell: Window,
  send: (message: { __quorlin: 'page-state' } & PageState) => void,
) {
  let hasFailed = false
  let usedAt = -Infinity
  /** When each picture of the app's own was loaded last, by its path. */
  const pictures = new Map<string, number>()
  const missingPictures = new Set<string>()

  const heard = (event: Event) => {
    const { target } = event
    // A module that fails while the page loads is never updated either.
    const isUnfinished = event instanceof ErrorEvent && event.error && document.readyState !== 'complete'
    if (isUnfinished || (target instanceof HTMLScriptElement && ownPath(target.src))) hasFailed = true
    if (target instanceof HTMLImageElement) missingPictures.add(ownPath(target.src) ?? '')
  }
  addEventListener('error', heard, true)
  // Pictures of a style sheet and modules that are loaded later fail without an event.
  new PerformanceObserver((list) => {
    for (const entry of list.getEntries() as PerformanceResourceTiming[]) {
      const { name, initiatorType, responseStatus, responseEnd } = entry
      const path = ownPath(name)
      if (!path || OWN_REQUESTS.includes(initiatorType)) continue
      if (PICTURES.includes(initiatorType)) {
        pictures.set(path, performance.timeOrigin + responseEnd)
        if (responseStatus >= 400) missingPictures.add(path)
      } else if (responseStatus >= 400) hasFailed = true
    }
  }).observe({ type: 'resource', buffered: true })

  /** A picture that is still missing, or was never the app's own, can't be brought by loading the page anew. */
  async function lacksPart(): Promise<boolean> {
    if (hasFailed) return true
    const changes = pictures
      .entries()
      .map(([path, loadedAt]) => hasChangedSince(path, missingPictures.has(path) ? 0 : loadedAt))
    return (await Promise.all(changes)).includes(true)
  }

  for (const type of ['keydown', 'input', 'pointerdown']) {
    const used = ({ isTrusted }: Event) => {
      if (isTrusted) usedAt = performance.now()
    }
    addEventListener(type, used, { capture: true, passive: true })
  }

  addEventListener('message', async ({ source, data }) => {
    if (source !== shell || data?.__quorlin !== 'page-state') return
    const shows = isBlank() ? 'nothing' : (await lacksPart()) ? 'a part' : 'everything'
    const inUse = shows !== 'nothing' && performance.now() - usedAt < IN_USE_MS
    send({ __quorlin: 'page-state', openedAt: performance.timeOrigin, shows, inUse })
  })

  return {
    logged(text: string) {
      if (FAILED_UPDATE.test(text)) hasFailed = true
    },
  }
}
