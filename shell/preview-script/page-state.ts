import { isDrawn } from './element-at-point.ts'
import { LoadedFiles, ownPath } from './loaded-files.ts'
import { listen } from './unfelt.ts'
import { VitePage } from './vite-page.ts'

/** Why a page may not show the app as it is now, in the journal's words. */
export const LACKS = {
  everything: 'it showed nothing',
  script: 'one of its scripts could not be loaded',
  updates: 'the app’s server tells its pages of no changes',
  update: 'an update of it has failed, or has not ended',
  app: 'the app in it had ended',
  file: 'a file that it had loaded has changed',
  notice: 'it was told of no change',
  server: 'a service worker had answered for the app’s server',
} as const

/** What the window asks the app's page, to know whether it shows the app as it is now. */
export type PageState = {
  /** In milliseconds since 1970. */
  openedAt: number
  lacks: keyof typeof LACKS | null
  /** A module of the app can't be built. The page says so, and another would show no more. */
  hasBuildError: boolean
  /** When something last failed in it that had not failed before; 0 for never. The updates of it can be lost. */
  failedAt: number
  /** The person has written or clicked in it at all, or only just. */
  used: 'never' | 'before' | 'now'
}

/** The development server logs so, and from then on drops the updates of that module. */
const FAILED_UPDATE = /^\[(vite|hmr)\] Failed to reload /
/** The app's own requests: it deals with their failures itself. */
const OWN_REQUESTS = ['fetch', 'xmlhttprequest', 'beacon', 'eventsource']
/** Whatever tells a page of changed files comes from such an address, or leaves such a name. */
const UPDATER = /\/@vite\/client|webpack|\/_next\/|livereload/
const UPDATER_IN_BUNDLE = /^(webpack|parcel)HotUpdate/
/** It loads each update as a script. Others may send it over a connection that no page sees. */
const LOADING_UPDATER = /^webpackHotUpdate/
const MAX_KNOWN_FAILURES = 100
/** So long after their last key or click, a person counts as having stopped. */
const IN_USE_MS = 5000
const VISIBLE = 'img, svg, canvas, video, iframe, button, input, textarea, select'
/** Where frameworks put the app. */
const APP_ROOT = '#root, #app'

function hasArea(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return width * height > 0
}

/** A web component, whose content no look at the document finds. */
function hasOwnContent(element: Element): boolean {
  return (element.shadowRoot !== null || element.localName.includes('-')) && hasArea(element)
}

/** All that is seen of some apps is a coloured shape. The root has its colour also while the app is missing. */
function isShape(element: Element): boolean {
  return !element.matches(APP_ROOT) && isDrawn(element) && hasArea(element)
}

function isBlank(): boolean {
  const { body } = document
  // biome-ignore lint/performance/useDomNodeTextContent: the text of scripts and of what is hidden isn't seen.
  const hasText = () => body.innerText.trim() !== ''
  const isSeen = (element: Element) => hasOwnContent(element) || isShape(element)
  const isEmpty = () =>
    !hasText() && !body.querySelector(VISIBLE) && ![...body.querySelectorAll('*')].some(isSeen)
  // A picture that is opened by itself has none.
  if (!body) return document.documentElement?.localName === 'html'
  return !body.checkVisibility({ opacityProperty: true, visibilityProperty: true }) || isEmpty()
}

function isRootEmpty(): boolean {
  const root = document.querySelector(APP_ROOT)
  return root?.childElementCount === 0 && root.textContent.trim() === '' && !hasOwnContent(root)
}

/** Watches from the first script on. The app's page tells its state whenever the window asks. */
export function followPageState(
  shell: Window,
  send: (message: { __quorlin: 'page-state' } & PageState) => void,
) {
  const openedAt = performance.timeOrigin
  const isFromWorker = Boolean(navigator.serviceWorker?.controller)
  const files = new LoadedFiles()
  const vite = new VitePage()
  let lacksScript = false
  let hasFailedUpdate = false
  /** Address or name. */
  let updater = ''
  let lastScriptAt = openedAt
  /** Of the first turn that has left something. The next turns ask only about their own changes. */
  let missed: { turnBeganAt: number; lacks: 'server' | 'file' | 'notice' } | null = null
  let hadRoot = false
  let failedAt = 0
  const knownFailures = new Set<string>()
  let usedAt = -Infinity

  /** What fails at each start of the app fails again with its updates, and loses none. */
  function noteFailure(message: string) {
    if (knownFailures.has(message)) return
    failedAt = Date.now()
    if (knownFailures.size < MAX_KNOWN_FAILURES) knownFailures.add(message)
  }

  const heard = (event: Event) => {
    const { target } = event
    if (target instanceof HTMLScriptElement && ownPath(target.src)) lacksScript = true
    const picture = target instanceof HTMLImageElement && ownPath(target.src)
    if (picture) files.addMissing(picture)
    if (event instanceof ErrorEvent && event.error) noteFailure(event.message)
  }
  listen('error', heard, { capture: true })
  listen('DOMContentLoaded', () => {
    hadRoot = document.querySelector(APP_ROOT) !== null
  })
  // Pictures of a style sheet and modules that are loaded later fail without an event.
  new PerformanceObserver((list) => {
    for (const entry of list.getEntries() as PerformanceResourceTiming[]) {
      const { name, initiatorType, responseStatus, responseEnd } = entry
      if (UPDATER.test(name)) updater ||= name
      const path = ownPath(name)
      if (!path) continue
      const isFile = LoadedFiles.has(entry)
      const isScript = !isFile && !OWN_REQUESTS.includes(initiatorType)
      if (isFile) files.add(path, entry)
      if (isScript) vite.loaded(path, entry)
      if (isScript && responseStatus >= 400) lacksScript = true
      if (isScript) lastScriptAt = openedAt + responseEnd
    }
  }).observe({ type: 'resource', buffered: true })

  /** Infinity when that can't be known. */
  function toldAt(): number {
    if (vite.isServing) return vite.toldAt
    return LOADING_UPDATER.test(updater) ? lastScriptAt : Infinity
  }

  async function whatMissed(turnBeganAt: number) {
    if (isFromWorker && openedAt > turnBeganAt) return 'server'
    if (await files.haveChanged(turnBeganAt)) return 'file'
    return toldAt() < turnBeganAt ? 'notice' : null
  }

  async function whatLacks(turnBeganAt: number): Promise<PageState['lacks']> {
    updater ||= Object.keys(window).find((name) => UPDATER_IN_BUNDLE.test(name)) ?? ''
    // What ends the whole app leaves its root empty, whatever else is on the page.
    const hasEnded = knownFailures.size > 0 && isRootEmpty()
    const isReplaced = hadRoot && !document.querySelector(APP_ROOT)
    if (isBlank()) return 'everything'
    if (lacksScript) return 'script'
    if (!updater) return 'updates'
    if (hasEnded || isReplaced) return 'app'
    if (hasFailedUpdate || (await vite.isUpdateStuck())) return 'update'
    // What a turn has changed may still arrive while the window asks about that turn.
    if (missed && missed.turnBeganAt !== turnBeganAt) return missed.lacks
    const lacks = await whatMissed(turnBeganAt)
    missed = lacks && { turnBeganAt, lacks }
    return lacks
  }

  for (const type of ['keydown', 'input', 'pointerdown', 'pointermove'] as const) {
    const used = (event: Event) => {
      const isHovering = event instanceof PointerEvent && event.buttons === 0
      if (event.isTrusted && !isHovering) usedAt = performance.now()
    }
    listen(type, used, { capture: true, passive: true })
  }

  listen('message', async ({ source, data }) => {
    if (source !== shell || data?.__quorlin !== 'page-state') return
    const hasBuildError = await vite.hasBuildError()
    const lacks = hasBuildError ? null : await whatLacks(Number(data.turnBeganAt))
    const isUsed = performance.now() - usedAt < IN_USE_MS
    const used = isUsed ? 'now' : usedAt > 0 ? 'before' : 'never'
    send({ __quorlin: 'page-state', openedAt, lacks, hasBuildError, failedAt, used })
  })

  return {
    logged(text: string, error?: Error) {
      if (FAILED_UPDATE.test(text)) hasFailedUpdate = true
      if (error) noteFailure(text)
    },
  }
}
