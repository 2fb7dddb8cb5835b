/*
 * Presents a page in a browser process of its own as a window that can be loaded, scripted,
 * photographed and sent input. `GuardedPage` does the loading and guarding, while the class here
 * turns calls into protocol commands on that page. Protocol events flow the other way, into a map
 * of pending requests and a record of page errors, from which `fetching` and `failed` are read.
 * The window lives and dies with its browser: `destroy` kills the process, and a closed connection
 * marks the window destroyed.
 */
import type { ProtocolSession } from '../browser/browser-connection.ts'
import type { RunningBrowser } from '../browser/browser-launch.ts'
import type { FilteringProxy } from '../browser/filtering-proxy.ts'
import type { PageHost } from '../browser/page-host.ts'
import type {
  KeyInput,
  MouseInput,
  NavigationGuard,
  OffscreenWindow,
  OffscreenWindowOptions,
  PageFrame,
  Unsubscribe,
} from '../desktop.ts'
import { Listeners } from '../listeners.ts'
import { setBackgroundColor } from './background-color.ts'
import { GuardedPage } from './guarded-page.ts'
import { keyEvent } from './key-names.ts'

const MOUSE_EVENTS = { move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' } as const
const KEY_EVENTS = { down: 'keyDown', up: 'keyUp', char: 'char' } as const

/** A page in a browser without a screen: a hidden tab of the visible one would never be painted. */
export class ChromiumOffscreenWindow implements OffscreenWindow {
  readonly #browser: RunningBrowser
  readonly #page: GuardedPage
  /**
   * The same map that `followRequests` goes on changing; the window only reads its size.
   */
  readonly #requests: ReadonlyMap<string, string>
  /**
   * Set by `destroy` before the kill, or else when the connection closes by itself. The difference
   * tells an expected end from a sudden one.
   */
  #destroyed = false
  #rendererGone = new Listeners<[{ reason: string; exitCode: number }]>()
  readonly #errors: PageErrors

  static async open(
    parts: { browser: RunningBrowser; proxy: FilteringProxy; pageHost: PageHost },
    options: OffscreenWindowOptions,
  ): Promise<ChromiumOffscreenWindow> {
    const { width, height } = options
    // Made before the page, because `prepare` hands both to the session while no window object
    // exists yet.
    const requests = new Map<string, string>()
    const errors = new PageErrors()
    const page = await GuardedPage.open({
      connection: parts.browser.connection,
      proxy: parts.proxy,
      pageHost: parts.pageHost,
      openTarget: async (browser) => {
        // A browser context of its own keeps nothing on the disk.
        const { browserContextId } = await browser.send('Target.createBrowserContext')
        const target = { url: 'about:blank', browserContextId, width, height }
        const { targetId } = await browser.send('Target.createTarget', target)
        return { targetId, browserContextId }
      },
      prepare: async (session, _frameId, isMainFrame) => {
        // The viewport and both trackers belong to the main frame's session; a session of another
        // frame gets none of them.
        if (!isMainFrame) return
        await Promise.all([
          setLook(session, options),
          followRequests(session, requests),
          errors.follow(session),
        ])
      },
    })
    return new ChromiumOffscreenWindow(parts.browser, page, requests, errors)
  }

  private constructor(
    browser: RunningBrowser,
    page: GuardedPage,
    requests: ReadonlyMap<string, string>,
    errors: PageErrors,
  ) {
    this.#browser = browser
    this.#page = page
    this.#requests = requests
    this.#errors = errors
    // A crash of the page is told but leaves `destroyed` false, since the browser is still
    // running.
    page.crashed.add((details) => this.#rendererGone.tell(details))
    browser.connection.closed.then(() => {
      // Must be read before the next line overwrites it, or every end would look expected.
      const expected = this.#destroyed
      this.#destroyed = true
      // The exit code is null while the process has not ended and when a signal ended it; both
      // give -1.
      if (!expected) this.#rendererGone.tell({ reason: 'killed', exitCode: browser.process.exitCode ?? -1 })
    })
  }

  get session() {
    return this.#page.session
  }
  get destroyed(): boolean {
    return this.#destroyed
  }
  get url(): string {
    return this.#page.url
  }
  get fetching(): boolean {
    return this.#requests.size > 0
  }
  get failed(): boolean {
    return this.#errors.any
  }

  loadUrl(url: string): Promise<void> {
    return this.#page.load(url)
  }

  async runScript(expression: string): Promise<unknown> {
    // A promise is awaited and its result comes back as a copy, so only values that can be
    // serialised get through. An expression that gives undefined has no `value`, which reads as
    // undefined again.
    const { result, exceptionDetails } = await this.#page.protocol.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    // An Error has a description with its stack. Other thrown values, such as a string, may have
    // none, and then the general text is used.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async capturePng(): Promise<Buffer> {
    const { data } = await this.#page.protocol.send('Page.captureScreenshot', { format: 'png' })
    return Buffer.from(data, 'base64')
  }

  async sendMouse({ type, x, y, button = 'left', clickCount = 1 }: MouseInput): Promise<void> {
    // A move names no button and no click count, whatever the caller passed.
    const pressed = type === 'move' ? { button: 'none' } : { button, clickCount }
    await this.#page.protocol.send('Input.dispatchMouseEvent', { type: MOUSE_EVENTS[type], x, y, ...pressed })
  }

  async sendKey({ type, key }: KeyInput): Promise<void> {
    // A `char` carries its text as it is, so é needs no key name. The other types go through
    // `keyEvent`, and a name it does not know rejects the call.
    const event = type === 'char' ? { text: key } : keyEvent(key)
    await this.#page.protocol.send('Input.dispatchKeyEvent', { type: KEY_EVENTS[type], ...event })
  }

  async insertText(text: string): Promise<void> {
    await this.#page.protocol.send('Input.insertText', { text })
  }

  async destroy(): Promise<void> {
    // A repeated call returns at once, without waiting for the connection to close.
    if (this.#destroyed) return
    this.#destroyed = true
    // Nothing in it is worth an orderly end, and a page in an endless loop would not take part in one.
    this.#browser.process.kill('SIGKILL')
    await this.#browser.connection.closed
  }

  onNewWindowRefused(listener: (request: { url: string; opener: PageFrame }) => void): Unsubscribe {
    return this.#page.newWindowRefused.add(listener)
  }

  setNavigationGuard(guard: NavigationGuard): void {
    this.#page.setNavigationGuard(guard)
  }

  onNavigated(listener: (url: string) => void): Unsubscribe {
    return this.#page.navigated.add(listener)
  }

  onLoadFailed(listener: (failure: { code: number; description: string; url: string }) => void): Unsubscribe {
    return this.#page.loadFailed.add(listener)
  }

  onRendererGone(listener: (details: { reason: string; exitCode: number }) => void): Unsubscribe {
    return this.#rendererGone.add(listener)
  }

  onPageError(listener: (message: string) => void): Unsubscribe {
    return this.#errors.uncaught.add(listener)
  }
}

/** Keeps `requests` to those whose answer the shown document awaits, each with the id of its document's loader. */
async function followRequests(session: ProtocolSession, requests: Map<string, string>): Promise<void> {
  // A redirect reports the same `requestId` again, so it replaces its entry and still counts once.
  // An event stream is left out because it stays open by design and would keep `fetching` true.
  session.on('Network.requestWillBeSent', ({ requestId, loaderId, type }) => {
    // The script of a shared worker belongs to no document, and its end is told only to the worker.
    if (loaderId && type !== 'EventSource') requests.set(requestId, loaderId)
  })
  for (const end of ['Network.loadingFinished', 'Network.loadingFailed']) {
    session.on(end, ({ requestId }) => requests.delete(requestId))
  }
  // What a document still awaited when it was replaced has no end either.
  session.on('Page.frameNavigated', ({ frame }) => {
    // A subframe's navigation leaves the main document, and what that awaits, in place.
    if (frame.parentId) return
    // When the main frame goes from loader A to loader B, entries of A are dropped, while the new
    // document's own request already carries B and stays. Deleting from a map during its iteration
    // is allowed.
    for (const [requestId, loaderId] of requests) if (loaderId !== frame.loaderId) requests.delete(requestId)
  })
  // Enabled only after the listeners are in place, so no event is reported before someone hears
  // it. `PageErrors` keeps the same order.
  await session.send('Network.enable')
}

/**
 * Records whether the shown document has had an error and passes on the uncaught ones. Logged
 * errors set `any` but are not told to `uncaught`.
 */
class PageErrors {
  readonly uncaught = new Listeners<[string]>()
  /** In the document that is shown, also among those that it has logged. */
  any = false

  async follow(session: ProtocolSession): Promise<void> {
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => {
      this.any = true
      // Keeps the first line only: a description of "Error: no" followed by its stack becomes
      // "Error: no". A thrown string has no description and is taken from `value`. Splitting
      // always yields at least one part, hence the `!` below.
      const [message] = String(exception?.description ?? exception?.value ?? text).split('\n', 1)
      this.uncaught.tell(message!)
    })
    session.on('Runtime.consoleAPICalled', ({ args }) => {
      // Looks at the arguments, not at the kind of call: `console.log(new Error())` counts,
      // `console.error('text')` does not.
      this.any ||= args.some(({ subtype }: { subtype?: string }) => subtype === 'error')
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      // A new main document starts without errors; a subframe's navigation does not wipe those of
      // the page around it.
      if (!frame.parentId) this.any = false
    })
    await session.send('Runtime.enable')
  }
}

/**
 * With a scale factor of 1, a screenshot has as many pixels as the page has CSS pixels: 1024 by
 * 768 gives an image of just that size.
 */
async function setLook(session: ProtocolSession, options: OffscreenWindowOptions): Promise<void> {
  const { width, height, backgroundColor } = options
  await Promise.all([
    session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    }),
    setBackgroundColor(session, backgroundColor),
  ])
}
