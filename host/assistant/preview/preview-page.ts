import { setTimeout as pause } from 'node:timers/promises'
import type { OffscreenWindow } from '../../../platform/desktop/desktop.ts'
import { runWithDeadline } from '../../core/async/deadline.ts'
import { CodedError, hasErrorCode } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { VISIBLE_TEXT_SCRIPT } from './preview-script.ts'
import { INVALID_DATA } from './preview-snapshot.ts'

const PREVIEW_LOAD_TIMEOUT_MS = 15_000
const PREVIEW_SCRIPT_TIMEOUT_MS = 4000
const PREVIEW_SCREENSHOT_TIMEOUT_MS = 5000
const INPUT_TIMEOUT_MS = 4000
export const TEXT_READ_TIMEOUT_MS = 1500
const READY_TIMEOUT_MS = 5000
const SETTLE_AFTER_LOAD_MS = 120

const READY_SCRIPT = `document.readyState !== 'loading' ||
  new Promise((resolve) => document.addEventListener('DOMContentLoaded', () => resolve(true)))`

export function sameOrigin(url: string, appUrl: string): boolean {
  const origin = URL.parse(url)?.origin
  return origin !== undefined && origin === URL.parse(appUrl)?.origin
}

/** The app's page in one offscreen window. Every call is limited in time: the page may hang. */
export class PreviewPage {
  readonly window: OffscreenWindow
  /** Of the latest snapshot; none after a navigation. */
  refs: ReadonlySet<string> = new Set()
  #pendingLoad: Promise<void> | null = null
  #lastCallTimedOut = false

  constructor(window: OffscreenWindow) {
    this.window = window
    window.onNavigated(() => {
      this.refs = new Set()
    })
  }

  load(url: string): Promise<void> {
    this.refs = new Set()
    const loading = this.#load(url).finally(() => {
      if (this.#pendingLoad === loading) this.#pendingLoad = null
    })
    this.#pendingLoad = loading
    return loading
  }

  /** Loads the app unless it is shown already; callers share one load. */
  async ensureLoaded(appUrl: string): Promise<void> {
    const isShown = sameOrigin(this.window.url, appUrl)
    await (this.#pendingLoad ?? (isShown ? this.#ready() : this.load(appUrl)))
  }

  /** A page in an endless loop never gives way to another: only a new window can show the mended app. */
  async destroyIfHung(): Promise<void> {
    if (this.#lastCallTimedOut) await this.#ready()
    if (this.#lastCallTimedOut) await this.window.destroy()
  }

  async runScript(expression: string, ms = PREVIEW_SCRIPT_TIMEOUT_MS): Promise<unknown> {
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
    const text = await this.runScript(VISIBLE_TEXT_SCRIPT, TEXT_READ_TIMEOUT_MS).catch(() => null)
    return typeof text === 'string' ? text : null
  }

  capturePng(): Promise<Buffer> {
    return this.#limited('screenshot', PREVIEW_SCREENSHOT_TIMEOUT_MS, () => this.window.capturePng())
  }

  click(point: { x: number; y: number }): Promise<void> {
    return this.#limited('click', INPUT_TIMEOUT_MS, async () => {
      for (const type of ['move', 'down', 'up'] as const) await this.window.sendMouse({ type, ...point })
    })
  }

  press(key: string): Promise<void> {
    return this.#limited('key press', INPUT_TIMEOUT_MS, async () => {
      for (const type of ['down', 'up'] as const) await this.window.sendKey({ type, key })
    })
  }

  insertText(text: string): Promise<void> {
    return this.#limited('text insertion', INPUT_TIMEOUT_MS, () => this.window.insertText(text))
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

  async #load(url: string): Promise<void> {
    try {
      await this.#limited('load', PREVIEW_LOAD_TIMEOUT_MS, () => this.window.loadUrl(url))
    } catch (error) {
      // A development server reloads its page by itself when it finds new dependencies.
      if (!hasErrorCode(error, 'LOAD_REPLACED')) throw error
    }
    await this.#ready()
  }

  async #ready(): Promise<void> {
    await this.runScript(READY_SCRIPT, READY_TIMEOUT_MS).catch(() => {
      // The call that follows meets the same trouble and reports it.
    })
    await pause(SETTLE_AFTER_LOAD_MS)
  }
}
