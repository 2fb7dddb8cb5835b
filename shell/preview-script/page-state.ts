/** What the window asks the app's page, to know whether it shows the app as it is now. */
export type PageState = {
  /** In milliseconds since 1970. */
  openedAt: number
  /** The app's development server doesn't bring what is missing here, or has changed. */
  shows: 'everything' | 'a part' | 'nothing'
  /** When something last failed in it that had not failed before; 0 for never. The updates of it can be lost. */
  failedAt: number
  /** The person has written or clicked in it at all, or only just. */
  used: 'never' | 'before' | 'now'
}

/** The development server logs so, and from then on drops the updates of that module. */
const FAILED_UPDATE = /^\[(vite|hmr)\] Failed to reload /
/** The app's own requests: it deals with their failures itself. */
const OWN_REQUESTS = ['fetch', 'xmlhttprequest', 'beacon', 'eventsource']
/** Pictures and style sheets: of these the server doesn't always tell when their file changes. */
const FILES = ['img', 'image', 'css', 'link', 'video', 'audio']
const FILE_ANSWERS_MS = 2000
/** Whatever tells a page of changed files comes from such an address. */
const UPDATER = /\/@vite\/client|webpack|\/_next\/|livereload/
const VITE_CLIENT = '/@vite/client'
const UPDATE_ENDS_MS = 2000
const MAX_KNOWN_FAILURES = 100
/** So long after their last key or click, a person counts as having stopped. */
const IN_USE_MS = 5000
const VISIBLE = 'img, svg, canvas, video, iframe, button, input, textarea, select'
/** Where frameworks put the app. */
const APP_ROOT = '#root, #app'

function isBlank(): boolean {
  const { body } = document
  // biome-ignore lint/performance/useDomNodeTextContent: the text of scripts and of what is hidden isn't seen.
  const isEmpty = () => body.innerText.trim() === '' && !body.querySelector(VISIBLE)
  return !body?.checkVisibility({ opacityProperty: true, visibilityProperty: true }) || isEmpty()
}

function isRootEmpty(): boolean {
  const root = document.querySelector(APP_ROOT)
  return root?.childElementCount === 0 && root.textContent.trim() === ''
}

/** The path of an address of the app's own; undefined for any other. */
function ownPath(address: string): string | undefined {
  const url = URL.parse(address)
  return url?.origin === location.origin ? url.pathname : undefined
}

async function hasChangedSince(path: string, loadedAt: number): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(FILE_ANSWERS_MS)
    const { headers } = await fetch(path, { method: 'HEAD', cache: 'no-store', signal })
    return Date.parse(headers.get('last-modified') ?? '') > loadedAt
  } catch {
    return false
  }
}

/**
 * Vite applies one update after another, and tells nobody of one that never ends, as when a module waits for an event that
 * is over. Returns whether that has happened.
 */
async function followUpdates(client: string): Promise<() => Promise<boolean>> {
  let update: PromiseWithResolvers<void> | undefined
  const { createHotContext } = await import(client)
  const updates = createHotContext('/quorlin')
  updates.on('vite:beforeUpdate', () => {
    update = Promise.withResolvers()
  })
  updates.on('vite:afterUpdate', () => update?.resolve())
  return () =>
    Promise.race([
      Promise.resolve(update?.promise).then(() => false),
      new Promise<boolean>((resolve) => setTimeout(resolve, UPDATE_ENDS_MS, true)),
    ])
}

/** Watches from the first script on. The app's page tells its state whenever the window asks. */
export function followPageState(
  shell: Window,
  send: (message: { __quorlin: 'page-state' } & PageState) => void,
) {
  let lacksPart = false
  let isUpdated = false
  let hadRoot = false
  let isUpdateStuck = async () => false
  let failedAt = 0
  const knownFailures = new Set<string>()
  let usedAt = -Infinity
  /** When each of the app's own files was loaded last, by its path. */
  const files = new Map<string, number>()
  const missingFiles = new Set<string>()

  /** What fails at each start of the app fails again with its updates, and loses none. */
  function noteFailure(message: string) {
    if (knownFailures.has(message)) return
    failedAt = Date.now()
    if (knownFailures.size < MAX_KNOWN_FAILURES) knownFailures.add(message)
  }

  const heard = (event: Event) => {
    const { target } = event
    if (target instanceof HTMLScriptElement && ownPath(target.src)) lacksPart = true
    if (target instanceof HTMLImageElement) missingFiles.add(ownPath(target.src) ?? '')
    if (event instanceof ErrorEvent && event.error) noteFailure(event.message)
  }
  addEventListener('error', heard, true)
  addEventListener('DOMContentLoaded', () => {
    hadRoot = document.querySelector(APP_ROOT) !== null
  })
  // Pictures of a style sheet and modules that are loaded later fail without an event.
  new PerformanceObserver((list) => {
    for (const entry of list.getEntries() as PerformanceResourceTiming[]) {
      const { name, initiatorType, responseStatus, responseEnd } = entry
      isUpdated ||= UPDATER.test(name)
      const path = ownPath(name)
      if (path === VITE_CLIENT) {
        const follow = async () => {
          isUpdateStuck = await followUpdates(name)
        }
        follow().catch(() => {
          // One that tells nothing of its updates.
        })
      }
      if (!path || OWN_REQUESTS.includes(initiatorType)) continue
      if (FILES.includes(initiatorType)) {
        files.set(path, performance.timeOrigin + responseEnd)
        if (responseStatus >= 400) missingFiles.add(path)
      } else if (responseStatus >= 400) lacksPart = true
    }
  }).observe({ type: 'resource', buffered: true })

  /** A file that is still missing, or was never the app's own, can't be brought by loading the page anew. */
  async function isIncomplete(): Promise<boolean> {
    // What ends the whole app leaves its root empty, whatever else is on the page.
    const hasEnded = knownFailures.size > 0 && isRootEmpty()
    const isReplaced = hadRoot && !document.querySelector(APP_ROOT)
    if (lacksPart || hasEnded || isReplaced || !isUpdated || (await isUpdateStuck())) return true
    const changes = files
      .entries()
      .map(([path, loadedAt]) => hasChangedSince(path, missingFiles.has(path) ? 0 : loadedAt))
    lacksPart = (await Promise.all(changes)).includes(true)
    return lacksPart
  }

  for (const type of ['keydown', 'input', 'pointerdown', 'pointermove']) {
    const used = (event: Event) => {
      const isHovering = event instanceof PointerEvent && event.buttons === 0
      if (event.isTrusted && !isHovering) usedAt = performance.now()
    }
    addEventListener(type, used, { capture: true, passive: true })
  }

  addEventListener('message', async ({ source, data }) => {
    if (source !== shell || data?.__quorlin !== 'page-state') return
    const shows = isBlank() ? 'nothing' : (await isIncomplete()) ? 'a part' : 'everything'
    const isUsed = performance.now() - usedAt < IN_USE_MS
    const used = isUsed ? 'now' : usedAt > 0 ? 'before' : 'never'
    send({ __quorlin: 'page-state', openedAt: performance.timeOrigin, shows, failedAt, used })
  })

  return {
    logged(text: string, error?: Error) {
      if (FAILED_UPDATE.test(text)) lacksPart = true
      if (error) noteFailure(text)
    },
  }
}
