/*
 * Runs the application's main window as a page in a Chromium browser that is steered over its
 * protocol. `open` collects the keys, takes the browser's first page, has `#prepare` equip the
 * page and its separate frames with scripts and guards, and waits for a first paint. From then on
 * notices from those scripts lead to the menu, a key's action or a fresh reading of the window's
 * state, while every load goes through `#load`. The getters answer from fields that such readings
 * fill. The end of the browser connection is the one place where the window becomes destroyed and
 * its listeners are told.
 */
import type { ProtocolSession, ProtocolValue } from '../browser/browser-connection.ts'
import type { RunningBrowser } from '../browser/browser-launch.ts'
import type { FilteringProxy } from '../browser/filtering-proxy.ts'
import { OWN_WORLD, PageGate, type PageQuestion } from '../browser/page-gate.ts'
import type { PageHost } from '../browser/page-host.ts'
import type {
  DesktopDialogs,
  MainWindow,
  MainWindowOptions,
  NavigationGuard,
  PageFrame,
  Unsubscribe,
} from '../desktop.ts'
import { Listeners } from '../listeners.ts'
import { acceleratorPattern, type DesktopMenu, type EditCommand } from './application-menu.ts'
import { setBackgroundColor } from './background-color.ts'
import type { BridgeRouter } from './bridge-router.ts'
import { browserKeys } from './browser-keys.ts'
import { FloodGuard } from './flood-guard.ts'
import { watchFrames } from './frame-watch.ts'
import { GuardedPage } from './guarded-page.ts'
import { HungFrames } from './hung-frames.ts'
import { type FrameNotice, type KeyPattern, pageScripts } from './page-scripts.ts'
import type { X11Display } from './x11-display.ts'

/**
 * What the window works with but does not create. `display` is undefined without X11, so each use
 * of it has to allow for that.
 */
export interface MainWindowParts {
  browser: RunningBrowser
  proxy: FilteringProxy
  pageHost: PageHost
  calls: BridgeRouter
  dialogs: DesktopDialogs
  menu: DesktopMenu
  display: X11Display | undefined
  packaged: boolean
}

/**
 * The pattern goes into the page's watcher script while `pressed` stays here; the index in `#keys`
 * connects the two.
 */
interface WindowKey {
  pattern: KeyPattern
  pressed(event: { repeat: boolean }): void
}

const FIRST_PAINT_LIMIT_MS = 3000
const CLOSE_LIMIT_MS = 3000
/**
 * Two crashes less than this far apart cost the page its window.
 */
const CRASH_PAUSE_MS = 10_000

export class ChromiumMainWindow implements MainWindow {
  readonly #parts: MainWindowParts
  readonly #options: MainWindowOptions
  readonly #keys: readonly WindowKey[]
  #hungFrames: HungFrames | undefined
  #floodGuard: FloodGuard | undefined
  /**
   * Set while `#open` runs. `open` hands out the window only afterwards, so its callers do not
   * meet it unset.
   */
  #page!: GuardedPage
  #gate!: PageGate
  #destroyed = false
  /**
   * This field and the next two hold the last known state, written by `#readState` and
   * `#setState`, so that the getters need not ask the browser.
   */
  #focused = false
  #visible = true
  #minimised = false
  /**
   * Set by `hide` and kept apart from `#visible`, so that a late reading of the page cannot make a
   * hidden window count as visible.
   */
  #hidden = false
  #screenWindow: number | undefined
  #ownUrl = ''
  /**
   * The first crash is thereby infinitely long after the one before, and never counts as a
   * repetition.
   */
  #lastCrash = -Infinity
  /** Those for whose answer the page stands still. */
  #questions = 0
  /** Its page has crashed twice, and nobody has asked for its end. */
  #pageLost = false
  /**
   * Tells an end that was asked for from a failure when the browser exits with an error code.
   */
  #closing = false
  #closed = new Listeners<[{ crashed: boolean }]>()

  static async open(parts: MainWindowParts, options: MainWindowOptions): Promise<ChromiumMainWindow> {
    const window = new ChromiumMainWindow(parts, options)
    await window.#open()
    return window
  }

  private constructor(parts: MainWindowParts, options: MainWindowOptions) {
    this.#parts = parts
    this.#options = options
    // The order counts: the watcher script gets the patterns in this order, and a notice names a
    // key by its index. The browser's own keys come last, with an action that does nothing.
    this.#keys = [
      ...(options.keys ?? []).map(
        ({ code, control = false, shift = false, alt = false, meta = false, pressed }) => ({
          pattern: { code, control, shift, alt, meta },
          pressed,
        }),
      ),
      ...parts.menu.keys().map(({ pattern, itemId }) => ({
        pattern,
        // A key that is held down runs its menu item once and not with each repetition.
        pressed: ({ repeat }: { repeat: boolean }) => !repeat && parts.menu.run(itemId),
      })),
      { pattern: acceleratorPattern('F10'), pressed: () => this.#showMenu() },
      ...browserKeys(parts.packaged).map((pattern) => ({ pattern, pressed: () => {} })),
    ]
  }

  get session() {
    return this.#page.session
  }
  get destroyed(): boolean {
    return this.#destroyed
  }
  get focused(): boolean {
    return this.#focused && !this.#hidden && !this.#destroyed
  }
  get visible(): boolean {
    return this.#visible && !this.#hidden && !this.#destroyed
  }
  get minimised(): boolean {
    return this.#minimised && !this.#destroyed
  }
  get url(): string {
    return this.#page.url
  }

  setTitle(title: string): void {
    this.#gate.setTitle(title)
  }

  loadFile(path: string): Promise<void> {
    return this.#load(this.#parts.pageHost.showFile(path))
  }

  async loadUrl(url: string): Promise<void> {
    return this.#load(url.startsWith('data:text/html') ? await this.#parts.pageHost.showData(url) : url)
  }

  reload(): Promise<void> {
    // By way of `#load`, so that a reload too removes hung frames first and renews the permission
    // for the page's origin.
    return this.#load(this.#page.browserUrl)
  }

  sendEvent(event: string, payload?: unknown): void {
    // Events sent after the end are dropped without an error, so callers need not watch for it.
    if (!this.#destroyed) this.#gate.sendEvent(event, payload)
  }

  async edit(command: EditCommand): Promise<void> {
    // The event names no key, only an editing command, which the browser carries out where the
    // focus is.
    await this.#page.protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
  }

  copyText(text: string): Promise<void> {
    return this.#gate.copyText(text)
  }

  async toggleFullScreen(): Promise<void> {
    // Asked of the browser each time, since the person can change the state without this class.
    const { windowState } = await this.#bounds()
    await this.#setState(windowState === 'fullscreen' ? 'normal' : 'fullscreen')
  }

  async show(): Promise<void> {
    // `#hidden` is set only where a screen window was found. In the other case, as when `hide` had
    // to minimise, `restore` brings the window back.
    const window = this.#hidden ? await this.screenWindow() : undefined
    this.#hidden = false
    if (window) this.#parts.display?.show(window)
    else await this.restore()
  }

  /** Without X11 a window cannot be unmapped, so it is minimised. */
  async hide(): Promise<void> {
    const window = await this.screenWindow()
    if (!window) return this.minimise()
    // Set before the window is unmapped, so `focused` and `visible` are false at once.
    this.#hidden = true
    this.#parts.display?.hide(window)
  }

  minimise(): Promise<void> {
    return this.#setState('minimized')
  }

  async restore(): Promise<void> {
    // Without the check, a window in full screen would be set back to its normal size.
    if (this.#minimised) await this.#setState('normal')
  }

  /** The X11 window id; undefined under Wayland. */
  async screenWindow(): Promise<number | undefined> {
    // Only a window that was found is kept; after an `undefined` the next call searches again.
    this.#screenWindow ??= await this.#parts.display?.findWindow(this.#parts.browser.process.pid!)
    return this.#screenWindow
  }

  async focus(): Promise<void> {
    await this.#page.protocol.send('Page.bringToFront')
  }

  async close(): Promise<void> {
    if (this.#destroyed) return
    // Has to precede the request, or an exit code other than 0 could be reported as a crash.
    this.#closing = true
    const { connection, process } = this.#parts.browser
    connection.browser.tell('Browser.close')
    // A page in an endless loop, or one that waits for an answer, would keep the browser open.
    const timer = setTimeout(() => process.kill('SIGKILL'), CLOSE_LIMIT_MS)
    // Clearing the timer in `finally` keeps the kill from going to a browser that has already
    // ended.
    await connection.closed.finally(() => clearTimeout(timer))
  }

  onClosed(listener: (end: { crashed: boolean }) => void): Unsubscribe {
    return this.#closed.add(listener)
  }

  /** Only Windows notifies a window that the session ends. */
  onSessionEnd(_listener: () => void): Unsubscribe {
    return () => {}
  }

  onFinishedLoading(listener: (url: string) => void): Unsubscribe {
    return this.#page.finishedLoading.add(listener)
  }

  onNewWindowRefused(listener: (request: { url: string; opener: PageFrame }) => void): Unsubscribe {
    return this.#page.newWindowRefused.add(listener)
  }

  setNavigationGuard(guard: NavigationGuard): void {
    this.#page.setNavigationGuard(guard)
  }

  async #open(): Promise<void> {
    const { browser, proxy, pageHost } = this.#parts
    // Registered before anything else is awaited, so an end during the opening is noticed too.
    browser.connection.closed.then(() => {
      // Set before the listeners are told: one that looks at the window finds it destroyed.
      this.#destroyed = true
      this.#hungFrames?.dispose()
      // `killed` is only true after a signal that this process sent.
      const { exitCode, killed } = browser.process
      // A browser that another process kills has an `exitCode` of null and `killed` false, which
      // makes this true. After `close`, or after the kill by its timer, it is false.
      const browserFailed = exitCode !== 0 && !killed && !this.#closing
      // `#pageLost` is needed besides, because `#recover` ends the window through `close`, which
      // sets `#closing`.
      this.#closed.tell({ crashed: browserFailed || this.#pageLost })
    })
    this.#page = await GuardedPage.open({
      connection: browser.connection,
      proxy,
      pageHost,
      openTarget: firstPage,
      prepare: (session, frameId, isMainFrame) => this.#prepare(session, frameId, isMainFrame),
    })
    this.#page.crashed.add(() => this.#recover())
    await this.#firstPaint()
    // The state is only a first reading; the next focus notice brings another, so a failure need
    // not stop the opening.
    await this.#readState().catch(() => {})
  }

  /** Before its page the browser paints its own colour; where possible the window appears only after that. */
  async #firstPaint(): Promise<void> {
    const deadline = performance.now() + FIRST_PAINT_LIMIT_MS
    // A window that opens behind others is not painted until someone looks at it.
    const limit = new Promise<boolean>((resolve) => setTimeout(resolve, FIRST_PAINT_LIMIT_MS, true))
    // A navigation that is still under way fails the evaluation, so it is repeated.
    while (!(await Promise.race([this.#isPainted(), limit])) && performance.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, 10))
    }
    // Reached after the time limit as well, so a page that is never painted does not leave the
    // window veiled.
    this.#parts.display?.unveil()
  }

  async #isPainted(): Promise<boolean> {
    // The callback of the second animation frame runs only after the first frame has been through
    // rendering. A document that did not come over `http:`, such as a blank first page, answers
    // false, and the caller asks again.
    const expression = `new Promise((done) =>
      requestAnimationFrame(() => requestAnimationFrame(() => done(location.protocol === 'http:'))))`
    const question = this.#page.protocol.send('Runtime.evaluate', { expression, awaitPromise: true })
    return question.then(
      ({ result }) => result.value === true,
      () => false,
    )
  }

  async #prepare(session: ProtocolSession, frameId: string, isMainFrame: boolean): Promise<void> {
    watchFrames(session, frameId, OWN_WORLD, (notice) => this.#notice(notice))
    if (isMainFrame) {
      this.#hungFrames = new HungFrames(session)
      // The callback lets the guard know when the page stands still because a person has yet to
      // answer.
      this.#floodGuard = new FloodGuard(this.#parts.browser, session, () => this.#questions > 0)
      void this.#floodGuard.watch()
    } else {
      // Not awaited: `watch` goes on until the frame is gone, and the frame would never be
      // prepared.
      void this.#hungFrames?.watch(session, frameId)
      this.#floodGuard?.add(session, frameId)
      // Listens before the domain is enabled, so that no crash falls in between. Failure to tell
      // the page is ignored, since the frame's element may be gone by then.
      session.on('Inspector.targetCrashed', () => this.#tellOfCrash(frameId).catch(() => {}))
      await session.send('Inspector.enable')
    }
    if (isMainFrame) await this.#preparePage(session, frameId)
    else if (this.#options.frameScript) {
      await session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#options.frameScript })
    }
    // Put into a world of its own, where the page's scripts cannot reach the watcher's variables.
    await session.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: OWN_WORLD,
      source: pageScripts.watcher(this.#keys.map((key) => key.pattern)),
    })
  }

  /**
   * Nothing else would tell the page that one of its frames shows only the browser's sad face. One that was ended for
   * a flood says `abort`.
   */
  async #tellOfCrash(frameId: string): Promise<void> {
    // Works through the main page, as the frame's own process is no longer there: it finds the
    // element that holds the frame, dispatches the event on it, and releases the handle so that
    // the page can free the element.
    const { protocol } = this.#page
    const { backendNodeId } = await protocol.send('DOM.getFrameOwner', { frameId })
    const { object } = await protocol.send('DOM.resolveNode', { backendNodeId })
    const type = this.#floodGuard?.hasEnded(frameId) ? 'abort' : 'error'
    const functionDeclaration = `function () { this.dispatchEvent(new Event('${type}')) }`
    await protocol.send('Runtime.callFunctionOn', { objectId: object.objectId, functionDeclaration })
    await protocol.send('Runtime.releaseObject', { objectId: object.objectId })
  }

  async #preparePage(session: ProtocolSession, frameId: string): Promise<void> {
    const { bridge, title, backgroundColor } = this.#options
    const { calls, pageHost } = this.#parts
    // The colour first: the window may be on the screen already.
    const colored = setBackgroundColor(session, backgroundColor)
    const opening = PageGate.open({
      ...{ session, frameId, bridge, title, calls, pageHost },
      askPerson: (question) => this.#askPerson(question),
      // A function and not a value, because the answer changes with each navigation.
      trustedUrl: () => (this.#showsOwnPage() ? this.url : undefined),
    })
    this.#gate = (await Promise.all([opening, colored]))[0]
  }

  async #load(url: string): Promise<void> {
    // Set before the navigation, so `#showsOwnPage` already measures by the new address while the
    // old page is still there.
    this.#ownUrl = url
    // An address that cannot be parsed throws here, before the browser is asked for anything.
    const { origin } = new URL(url)
    const permissions = ['clipboardSanitizedWrite']
    // Granted for the origin ahead of the load, so the page's first script can already write to
    // the clipboard.
    await this.#parts.browser.connection.browser.send('Browser.grantPermissions', { origin, permissions })
    // A frame in an endless loop could hold up the navigation, so it has to go first.
    await this.#hungFrames?.removeIfHung()
    await this.#page.load(url)
    // Going back would lead from the application to the page that was shown while it started.
    this.#page.protocol.tell('Page.resetNavigationHistory')
  }

  #notice(notice: FrameNotice): void {
    // The notice is only the occasion; the state is read anew, from the page and the browser.
    if ('focus' in notice) this.#readState().catch(() => {})
    else if ('menu' in notice) this.#showMenu(notice.menu.at)
    else if ('stopped' in notice) this.#page.reportStoppedNavigation(notice.stopped)
    else if ('item' in notice) this.#parts.menu.run(notice.item)
    else this.#keys[notice.key]?.pressed({ repeat: notice.repeat })
  }

  #showsOwnPage(): boolean {
    const origin = URL.parse(this.#ownUrl)?.origin
    // Opaque origins all read `null`, so without the second test two unrelated `data:` pages would
    // count as the same origin.
    return origin !== undefined && origin !== 'null' && origin === URL.parse(this.#page.browserUrl)?.origin
  }

  #showMenu(at?: { x: number; y: number }): void {
    // A position means that the pointer asked, which has its own set of menus. With none to show,
    // the gate is not troubled.
    const menus = at ? this.#parts.menu.menusUnderPointer : this.#parts.menu.menus
    if (menus.length > 0) this.#gate.showMenu({ menus, at })
  }

  async #readState(): Promise<void> {
    const [{ result }, bounds] = await Promise.all([
      this.#page.protocol.send('Runtime.evaluate', {
        expression:
          '[document.hasFocus(), document.visibilityState === "visible", document.activeElement?.tagName]',
        returnByValue: true,
      }),
      this.#bounds(),
    ])
    const [focused, visible, focusedTag] = result.value
    // A document has the focus as well when one of its frames does, and its active element is then
    // the frame. This switches the pings of `HungFrames` on and off.
    if (this.#hungFrames) this.#hungFrames.focusInFrame = focused && focusedTag === 'IFRAME'
    this.#focused = focused
    this.#minimised = bounds.windowState === 'minimized'
    // A minimised window does not count as visible, whatever the page says of itself.
    this.#visible = visible && !this.#minimised
  }

  async #bounds(): Promise<ProtocolValue> {
    const { browser } = this.#parts.browser.connection
    return (await browser.send('Browser.getWindowForTarget', { targetId: this.#page.targetId })).bounds
  }

  async #setState(windowState: 'normal' | 'minimized' | 'fullscreen'): Promise<void> {
    const { browser } = this.#parts.browser.connection
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: this.#page.targetId })
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    // Recorded at once so that the getters are right as soon as the caller goes on; the reading
    // below corrects it if need be.
    this.#minimised = windowState === 'minimized'
    this.#visible = !this.#minimised
    // Not awaited: a page that is blocked in `confirm` would not answer.
    this.#readState().catch(() => {})
  }

  /** A box that cannot be shown counts as one that was closed: the page waits for the answer. */
  async #askPerson({ kind, message }: PageQuestion): Promise<boolean> {
    this.#questions++
    // OK is the button at index 0 in both boxes, so the comparison below gives true for it and
    // false for Cancel.
    const [type, buttons] =
      kind === 'alert' ? (['info', ['OK']] as const) : (['question', ['OK', 'Cancel']] as const)
    try {
      return (await this.#parts.dialogs.messageBox({ type, title: this.#gate.title, message, buttons })) === 0
    } catch (error) {
      console.error(error)
      return false
    } finally {
      // In `finally`, because a count that stayed above 0 would make the flood guard take the page
      // for one that waits.
      this.#questions--
    }
  }

  /** A page that crashes comes back once; one that crashes again at once takes its window along. */
  #recover(): void {
    const now = performance.now()
    // With crashes at 20,000, 35,000 and 39,000 ms, the second is 15,000 after the first and
    // reloads the page; the third is 4,000 after the second and ends the window.
    const again = now - this.#lastCrash < CRASH_PAUSE_MS
    this.#lastCrash = now
    if (again) {
      // Set before `close`, so that the end is reported as a crash although the window brought it
      // about.
      this.#pageLost = true
      void this.close()
    } else {
      this.reload().catch((error) => console.error(error))
    }
  }
}

async function firstPage(browser: ProtocolSession): Promise<{ targetId: string }> {
  const { promise, resolve } = Promise.withResolvers<{ targetId: string }>()
  // Has to listen before discovery is switched on, as the browser then announces the targets that
  // exist already.
  const stop = browser.on('Target.targetCreated', ({ targetInfo }) => {
    // Only the id: Chromium 150 fails calls that name the `browserContextId` of its default profile.
    if (targetInfo.type === 'page') resolve({ targetId: targetInfo.targetId })
  })
  await browser.send('Target.setDiscoverTargets', { discover: true })
  // The first page wins: later ones cannot change a settled promise, and the listener is removed
  // once it has settled.
  return promise.finally(stop)
}
