import { setTimeout as pause } from 'node:timers/promises'
import type { OffscreenWindow } from '../../../platform/desktop/desktop.ts'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { CodedError, errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { VISIBLE_TEXT_SCRIPT } from './page-operations.ts'
import { INVALID_DATA } from './preview-snapshot.ts'

/** In milliseconds. `quickScript` is for calls whose failure an action can do without. */
export const PREVIEW_TIME_LIMITS = {
  load: 15_000,
  ready: 5000,
  script: 4000,
  quickScript: 1500,
  screenshot: 5000,
  input: 4000,
}
export type PreviewTimeLimits = typeof PREVIEW_TIME_LIMITS

const QUIET_MS = 120
const MAX_SETTLE_MS = 3000
/** Few charts take longer to draw themselves. */
const MAX_MOTION_MS = 1500

const READY_SCRIPT = `document.readyState !== 'loading' ||
  new Promise((resolve) => document.addEventListener('DOMContentLoaded', () => resolve(true)))`

/** React shows a part of the page that was loaded later up to 300 ms late. */
const HELD_BACK_MS = 320

/** Resolves when nothing in the page has changed for a moment, or after `ms`. */
const quietScript = (ms: number) => `new Promise((resolve) => {
  const loadedAt = performance.getEntriesByType('navigation')[0]?.domContentLoadedEventEnd ?? 0
  const mayHoldBack = () =>
    performance.getEntriesByType('resource').some(({ initiatorType, startTime, responseEnd }) =>
      (initiatorType === 'script' || initiatorType === 'other') &&
      startTime > loadedAt && performance.now() - responseEnd < ${HELD_BACK_MS})
  const moment = () => setTimeout(() => mayHoldBack() ? quiet = moment() : end(), ${QUIET_MS})
  let quiet = moment()
  const observer = new MutationObserver(() => {
    clearTimeout(quiet)
    quiet = moment()
  })
  const last = setTimeout(end, ${ms})
  function end() {
    observer.disconnect()
    clearTimeout(last)
    resolve(true)
  }
  observer.observe(document, { subtree: true, childList: true, characterData: true, attributes: true })
})`

/** Vite answers so for a package that it bundles anew meanwhile, and the reload that it announces can come too early. */
const OUTDATED_SCRIPT = `performance.getEntriesByType('resource').some(({ responseStatus }) => responseStatus === 504)`

export function sameOrigin(url: string, appUrl: string): boolean {
  const origin = URL.parse(url)?.origin
  return origin !== undefined && origin === URL.parse(appUrl)?.origin
}

/** The app's page in one offscreen window. Every call is limited in time: the page may hang. */
export class PreviewPage {
  readonly window: OffscreenWindow
  readonly limits: PreviewTimeLimits
  /** Of the latest snapshot, each with its element's name; none after a navigation. */
  refs: ReadonlyMap<string, string> = new Map()
  /** Until when the page has the app's changes, in milliseconds since 1970. */
  shownAt = 0
  #pendingLoad: Promise<void> | null = null
  #settled = false
  #lastCallTimedOut = false

  constructor(window: OffscreenWindow, limits = PREVIEW_TIME_LIMITS) {
    this.limits = limits
    this.window = window
    window.onNavigated(() => {
      this.refs = new Map()
      this.#settled = false
    })
  }

  load(url: string): Promise<void> {
    this.refs = new Map()
    this.shownAt = Date.now()
    const loading = this.#load(url).finally(() => {
      if (this.#pendingLoad === loading) this.#pendingLoad = null
    })
    this.#pendingLoad = loading
    return loading
  }

  /** Loads the app unless it is shown already; callers share one load. */
  async ensurePreviewLoaded(appUrl: string): Promise<void> {
    const isShown = sameOrigin(this.window.url, appUrl)
    await (this.#pendingLoad ?? (isShown ? this.#ready() : this.load(appUrl)))
  }

  /** A page in an endless loop never gives way to another: only a new window can show the mended app. */
  async destroyIfHung(): Promise<void> {
    if (this.#lastCallTimedOut) await this.#ready()
    if (this.#lastCallTimedOut) await this.window.destroy()
  }

  async runPreviewScript(expression: string, ms = this.limits.script): Promise<unknown> {
    // Caught in the page, where the message comes without a stack.
    const wrapped = `(async () => {
      try { return { ok: true, value: await (${expression}) } }
      catch (error) { return { ok: false, message: String(error?.message ?? error) } }
    })()`
    const { ok, value, message } = plainObject(
      await this.#limited('script', ms, () => this.window.runScript(wrapped)),
    )
    if (ok === true) return value
    throw new Error(ok === false ? nonEmptyString(message, 'Preview script failed') : INVALID_DATA)
  }

  /** Null when the page does not tell it. */
  async visibleText(): Promise<string | null> {
    const text = await this.runPreviewScript(VISIBLE_TEXT_SCRIPT, this.limits.quickScript).catch(() => null)
    return typeof text === 'string' ? text : null
  }

  /** Shows a chart when it has drawn itself. What never stops moving is shown as it is after a while. */
  async capturePng(): Promise<Buffer> {
    const capture = () => this.#limited('screenshot', this.limits.screenshot, () => this.window.capturePng())
    const deadline = performance.now() + MAX_MOTION_MS
    let picture = await capture()
    while (performance.now() < deadline) {
      await pause(QUIET_MS)
      const next = await capture().catch(() => picture)
      if (next.equals(picture)) break
      picture = next
    }
    return picture
  }

  click(point: { x: number; y: number }): Promise<void> {
    return this.#limited('click', this.limits.input, async () => {
      for (const type of ['move', 'down', 'up'] as const) await this.window.sendMouse({ type, ...point })
    })
  }

  press(key: string): Promise<void> {
    return this.#limited('key press', this.limits.input, async () => {
      for (const type of ['down', 'up'] as const) await this.window.sendKey({ type, key })
    })
  }

  insertText(text: string): Promise<void> {
    return this.#limited('text insertion', this.limits.input, () => this.window.insertText(text))
  }

  async #limited<T>(what: string, ms: number, call: () => Promise<T>): Promise<T> {
    const error = () => {
      this.#lastCallTimedOut = true
      return new CodedError('TIMEOUT', `preview ${what} timed out`)
    }
    const answer = await runWithDeadline(call, { ms, error })
    this.#lastCallTimedOut = false
    return answer
  }

  async #load(url: string, isRepeated = false): Promise<void> {
    try {
      await this.#limited('load', this.limits.load, async () => {
        // These would answer with the app as it was.
        await this.window.session.workers.retire(new URL(url).origin)
        await this.window.loadUrl(url)
      })
    } catch (error) {
      // A development server reloads its page by itself, when it starts anew or finds new dependencies.
      if (!hasErrorCode(error, 'LOAD_REPLACED') && !errorMessage(error).startsWith('ERR_ABORTED')) throw error
    }
    await this.#ready()
    const { quickScript } = this.limits
    const isOutdated =
      !isRepeated && (await this.runPreviewScript(OUTDATED_SCRIPT, quickScript).catch(() => false))
    if (isOutdated === true) await this.#load(url, true)
  }

  async #ready(): Promise<void> {
    await this.runPreviewScript(READY_SCRIPT, this.limits.ready).catch(() => {
      // The call that follows meets the same trouble and reports it.
    })
    if (this.#settled) await pause(QUIET_MS)
    // An action may have begun a request or a navigation.
    if (!this.#settled || this.window.fetching) await this.#settle()
  }

  /** Until the page has its data: nothing is being fetched, and nothing has changed for a moment. */
  async #settle(): Promise<void> {
    const deadline = performance.now() + MAX_SETTLE_MS
    do {
      this.#settled = true
      const left = Math.max(0, Math.round(deadline - performance.now()))
      // A page that is just being replaced can't answer; its successor is looked at next.
      await this.runPreviewScript(quietScript(left), left + this.limits.quickScript).catch(() =>
        pause(QUIET_MS),
      )
    } while ((this.window.fetching || !this.#settled) && performance.now() < deadline)
    this.#settled = true
  }
}
