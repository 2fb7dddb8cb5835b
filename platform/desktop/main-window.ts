/*
 * Opens and drives one Chromium window over the browser's debugging protocol. `open` builds the
 * object, lets `GuardedPage` open the page, installs the scripts through `#prepare`, and waits for
 * a first paint and a first reading of the window's state. After that, whatever goes to the page
 * runs through `#callGate`, and a call from the page arrives in `#hear` and is answered by
 * `#answerCall`. Both directions depend on `#gate`, which changes with each new page. Focus,
 * visibility and minimising are cached fields that `#readState` refreshes after focus notices and
 * after state changes made here.
 */
import { acceleratorPattern, type DesktopMenu, type EditCommand } from './application-menu.ts'
import type { BridgeRouter } from './bridge-router.ts'
import type { ProtocolSession, ProtocolValue } from './browser-connection.ts'
import { browserKeys } from './browser-keys.ts'
import type { RunningBrowser } from './browser-launch.ts'
import type {
  DesktopDialogs,
  MainWindow,
  MainWindowOptions,
  NavigationGuard,
  PageFrame,
  Unsubscribe,
} from './desktop.ts'
import { DesktopError } from './desktop-error.ts'
import type { FilteringProxy } from './filtering-proxy.ts'
import { watchFrames } from './frame-watch.ts'
import { GuardedPage } from './guarded-page.ts'
import { Listeners } from './listeners.ts'
import type { PageHost, PageQuestion } from './page-host.ts'
import { type FrameNotice, type KeyPattern, pageScripts } from './page-scripts.ts'
import type { X11Display } from './x11-display.ts'

/**
 * Without a `display`, `hide` minimises instead, and the window is not held back until its first
 * paint.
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
 * A frame reports a pressed key by its index in `#keys`, so that list must keep the order in which
 * its patterns went to the watcher script.
 */
interface WindowKey {
  pattern: KeyPattern
  pressed(event: { repeat: boolean }): void
}

/** Our own world in every frame, and the one function that it can call in the main frame. No page sees either. */
const WORLD = 'quorlin'
const BINDING = 'quorlinTell'
/**
 * The bridge script and the gate script both receive this word, so they must go on getting the
 * same one.
 */
const HANDSHAKE = 'quorlin-bridge'

const FIRST_PAINT_LIMIT_MS = 1000
const CLOSE_LIMIT_MS = 3000
const CRASH_PAUSE_MS = 10_000

export class ChromiumMainWindow implements MainWindow {
  readonly #parts: MainWindowParts
  readonly #options: MainWindowOptions
  readonly #keys: readonly WindowKey[]
  /**
   * Set by `#open`, not by the constructor; `open` hands out the window only after that.
   */
  #page!: GuardedPage
  #title: string
  #destroyed = false
  /**
   * This and the next two fields hold what `#readState` last found. The getters combine them with
   * `#hidden` and `#destroyed`.
   */
  #focused = false
  #visible = true
  #minimised = false
  /**
   * True only while the X server keeps the window off the screen. The browser knows nothing of it,
   * so `#readState` cannot find it out.
   */
  #hidden = false
  /**
   * Filled by the first search that succeeds; an undefined result is not kept, and the next call
   * searches again.
   */
  #screenWindow: number | undefined
  /** Execution context of our own world in the main frame's present page. */
  #gate: number | undefined
  /**
   * Identifier under which the browser holds the present gate script; undefined while a new one is
   * being registered.
   */
  #gateScript: string | undefined
  /**
   * The address last given to `#load`. Calls over the bridge are answered only while the page
   * shown matches it.
   */
  #trustedUrl = ''
  /**
   * The distance from minus infinity is infinite, so a first crash never counts as a repeated one.
   */
  #lastCrash = -Infinity
  #closed = new Listeners()

  static async open(parts: MainWindowParts, options: MainWindowOptions): Promise<ChromiumMainWindow> {
    const window = new ChromiumMainWindow(parts, options)
    await window.#open()
    return window
  }

  private constructor(parts: MainWindowParts, options: MainWindowOptions) {
    this.#parts = parts
    this.#options = options
    this.#title = options.title
    // The order is the window's own keys, the menu's, F10, then the browser's shortcuts, whose
    // handlers do nothing. An omitted modifier becomes false, so each pattern states all four.
    this.#keys = [
      ...(options.keys ?? []).map(
        ({ code, control = false, shift = false, alt = false, meta = false, pressed }) => ({
          pattern: { code, control, shift, alt, meta },
          pressed,
        }),
      ),
      ...parts.menu.keys().map(({ pattern, itemId }) => ({
        pattern,
        // A key that is held down runs its menu item once, not with every repetition.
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
  /**
   * Unlike the two getters above, this one ignores `#hidden`: a hidden window may be minimised as
   * well.
   */
  get minimised(): boolean {
    return this.#minimised && !this.#destroyed
  }
  get url(): string {
    return this.#page.url
  }

  /**
   * The page that is shown gets the title through the gate, later pages through the replaced
   * script. `#title` must be set first, because `#addGateScript` reads it.
   */
  setTitle(title: string): void {
    this.#title = title
    this.#callGate('holdTitle', title)
    this.#addGateScript(this.#page.protocol).catch(() => {})
  }

  /**
   * `showFile` also makes the file's folder the one that is served, so it has to run before the
   * browser asks for the address it returns.
   */
  loadFile(path: string): Promise<void> {
    return this.#load(this.#parts.pageHost.showFile(path))
  }

  loadUrl(url: string): Promise<void> {
    return this.#load(url)
  }

  reload(): Promise<void> {
    return this.#load(this.#page.browserUrl)
  }

  /**
   * Without a gate, as between two pages, the event is dropped and not kept for the next page.
   */
  sendEvent(event: string, payload?: unknown): void {
    this.#callGate('deliver', { event, payload })
  }

  /**
   * The key event names no key; the editing command attached to it does the work.
   */
  async edit(command: EditCommand): Promise<void> {
    await this.#page.protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
  }

  /**
   * Runs in the gate's context and counts as an act of the user, which browsers can demand before
   * a page may copy. Any result but true becomes an error for the caller.
   */
  async writeClipboard(text: string): Promise<void> {
    const { result } = await this.#page.protocol.send('Runtime.evaluate', {
      expression: pageScripts.copyText(text),
      contextId: this.#gate,
      userGesture: true,
    })
    if (result.value !== true) throw new DesktopError('CLIPBOARD', 'The text could not be copied')
  }

  /**
   * Every state except full screen leads to full screen, and the way back always ends in `normal`,
   * even for a window that was maximised before.
   */
  async toggleFullScreen(): Promise<void> {
    const { windowState } = await this.#bounds()
    await this.#setState(windowState === 'fullscreen' ? 'normal' : 'fullscreen')
  }

  /**
   * A window that `hide` took off the screen comes back through the X server; any other is at most
   * minimised and is restored by the browser.
   */
  async show(): Promise<void> {
    const window = this.#hidden ? await this.screenWindow() : undefined
    this.#hidden = false
    if (window) this.#parts.display?.show(window)
    else await this.restore()
  }

  /** Where nobody can take the window off the screen, it goes to the task bar. */
  async hide(): Promise<void> {
    const window = await this.screenWindow()
    if (!window) return this.minimise()
    // Set only once the window's number is known, so that the fallback to minimising leaves it
    // false and `show` then takes the path through `restore`.
    this.#hidden = true
    this.#parts.display?.hide(window)
  }

  minimise(): Promise<void> {
    return this.#setState('minimized')
  }

  async restore(): Promise<void> {
    // The check keeps a full-screen or maximised window from being reduced to `normal`.
    if (this.#minimised) await this.#setState('normal')
  }

  /** Its number on the X server, when that shows it. */
  async screenWindow(): Promise<number | undefined> {
    this.#screenWindow ??= await this.#parts.display?.findWindow(this.#parts.browser.process.pid!)
    return this.#screenWindow
  }

  async focus(): Promise<void> {
    await this.#page.protocol.send('Page.bringToFront')
  }

  /**
   * Asks the whole browser to end and resolves when its connection has closed. `#destroyed` is set
   * by the handler in `#open`, not here.
   */
  async close(): Promise<void> {
    if (this.#destroyed) return
    const { connection, process } = this.#parts.browser
    connection.browser.tell('Browser.close')
    // A page in an endless loop, or one that waits for an answer, would keep the browser open.
    const timer = setTimeout(() => process.kill('SIGKILL'), CLOSE_LIMIT_MS)
    // The timer must go even when the wait fails, or it would still send the signal to the process
    // later.
    await connection.closed.finally(() => clearTimeout(timer))
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.#closed.add(listener)
  }

  /** No system that this runs on tells a window of it. */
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
    // Set before the page opens, because a page can ask with `alert` while it is still loading.
    pageHost.askPerson = (question) => this.#askPerson(question)
    // The one place that marks the window as destroyed, whether the browser ended through `close`,
    // the kill timer or by itself.
    browser.connection.closed.then(() => {
      this.#destroyed = true
      this.#closed.tell()
    })
    // `#page` stays unset until this resolves, so `#prepare` works with the session it is given.
    this.#page = await GuardedPage.open({
      connection: browser.connection,
      proxy,
      pageHost,
      openTarget: firstPage,
      prepare: (session, frameId, isMainFrame) => this.#prepare(session, frameId, isMainFrame),
    })
    this.#page.crashed.add(() => this.#recover())
    await this.#firstPaint()
    await this.#readState()
  }

  /** Before its page the browser paints its own colour; where possible the window appears only after that. */
  async #firstPaint(): Promise<void> {
    const { display, browser } = this.#parts
    // The first callback runs before a frame is painted, the second before the next one, so by
    // then one frame has been through.
    const painted = this.#page.protocol.send('Runtime.evaluate', {
      expression: 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))',
      awaitPromise: true,
    })
    // A window that opens behind others is not painted until someone looks at it.
    await Promise.race([painted, new Promise((resolve) => setTimeout(resolve, FIRST_PAINT_LIMIT_MS))])
    await display?.unveil(browser.process.pid!)
  }

  /**
   * Runs for the main frame and for other frames. Both get the watcher script; only the main frame
   * gets the bridge, the questions, the gate and the menu, and only the others get `frameScript`.
   */
  async #prepare(session: ProtocolSession, frameId: string, isMainFrame: boolean): Promise<void> {
    watchFrames(session, frameId, WORLD, (notice) => this.#notice(notice))
    if (isMainFrame) {
      session.on('Runtime.bindingCalled', (params) => this.#hear(params))
      // The world's name and the frame's id must both match, since frames below the main one have
      // a world of that name too. Each new page brings a new id.
      session.on('Runtime.executionContextCreated', ({ context }) => {
        if (context.name === WORLD && context.auxData.frameId === frameId) this.#gate = context.id
      })
      // From here until the next page's context is reported, `#callGate` sends nothing.
      session.on('Runtime.executionContextsCleared', () => {
        this.#gate = undefined
      })
      const { name, calls, events } = this.#options.bridge
      // First of all scripts: it must already listen when the gate hands over its port.
      await session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScripts.bridge(name, calls, events, HANDSHAKE),
      })
      await session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScripts.questions(this.#parts.pageHost.questionAddress),
      })
      // Enabling also reports the contexts that exist already, so the listeners above have to be
      // in place first.
      await session.send('Runtime.enable')
      await session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
    }
    // Taken from `#keys` in order, since `#notice` uses the index that comes back to find the
    // handler.
    const patterns = this.#keys.map((key) => key.pattern)
    await Promise.all([
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: WORLD,
        source: pageScripts.watcher(patterns),
      }),
      isMainFrame && this.#addGateScript(session),
      isMainFrame &&
        session.send('Page.addScriptToEvaluateOnNewDocument', { worldName: WORLD, source: pageScripts.menu }),
      !isMainFrame &&
        this.#options.frameScript &&
        session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#options.frameScript }),
    ])
  }

  /** Each new page starts with the title of that moment, so the script is replaced with every title. */
  async #addGateScript(session: ProtocolSession): Promise<void> {
    // The field is emptied before the wait, so that a second call in the meantime cannot remove
    // the same script again.
    const previous = this.#gateScript
    this.#gateScript = undefined
    const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', {
      worldName: WORLD,
      source: pageScripts.gate(HANDSHAKE, BINDING, this.#title),
    })
    // The old script goes only after the new one is registered, so a page that starts in between
    // still finds a gate.
    if (previous) session.tell('Page.removeScriptToEvaluateOnNewDocument', { identifier: previous })
    this.#gateScript = identifier
  }

  async #load(url: string): Promise<void> {
    // Set before the page loads, so that its earliest calls are already compared with the new
    // address.
    this.#trustedUrl = url
    const { origin } = new URL(url)
    // An opaque origin, such as that of a file, reads as the text `null`, and no permission can be
    // granted to it.
    if (origin !== 'null') {
      const permissions = ['clipboardSanitizedWrite']
      await this.#parts.browser.connection.browser.send('Browser.grantPermissions', { origin, permissions })
    }
    await this.#page.load(url)
    // Going back would lead from the application to the page that was shown while it started.
    this.#page.protocol.tell('Page.resetNavigationHistory')
  }

  /**
   * A focus notice only prompts a new reading of the state. An index without a key is ignored.
   */
  #notice(notice: FrameNotice): void {
    if ('focus' in notice) this.#readState().catch(() => {})
    else if ('menu' in notice) this.#showMenu(notice.menu.at)
    else if ('item' in notice) this.#parts.menu.run(notice.item)
    else this.#keys[notice.key]?.pressed({ repeat: notice.repeat })
  }

  /**
   * The context must be the present gate and the page must match the address that was loaded;
   * otherwise the message is dropped before it is even parsed.
   */
  #hear({ payload, executionContextId }: ProtocolValue): void {
    if (executionContextId !== this.#gate || !this.#showsTrustedPage()) return
    this.#answerCall(JSON.parse(payload), executionContextId)
  }

  async #answerCall(message: ProtocolValue, gate: number): Promise<void> {
    const event = { frame: { url: this.url, isMainFrame: true } }
    // The gate's id was passed in by value, so it still names the page that asked, even if `#gate`
    // changes during this wait.
    const answer = await this.#parts.calls.answer(event, message.channel, message.argument)
    // The page that asked may be gone; its successor must not get the answer.
    if (gate === this.#gate) this.#callGate('deliver', { id: message.id, ...answer })
  }

  /**
   * Two files both have the origin `null`, so for them the whole address must agree: `a.html` does
   * not match `b.html`. Elsewhere the same origin is enough, whatever the path.
   */
  #showsTrustedPage(): boolean {
    const shown = URL.parse(this.#page.browserUrl)
    const trusted = URL.parse(this.#trustedUrl)
    if (!shown || !trusted) return false
    return trusted.origin === 'null' ? shown.href === trusted.href : shown.origin === trusted.origin
  }

  #showMenu(at?: { x: number; y: number }): void {
    const menus = this.#parts.menu.menus
    // With the focus in another frame the panel would not get the keys.
    if (menus.length > 0) this.#callGate('showMenu', { menus, at })
  }

  /**
   * The name becomes part of the code, so its type admits just these three functions. The value
   * travels as an argument and never as code. Nothing waits for the result, and without a gate the
   * call is dropped.
   */
  #callGate(name: 'deliver' | 'holdTitle' | 'showMenu', value: unknown): void {
    if (this.#gate === undefined || this.#destroyed) return
    this.#page.protocol.tell('Runtime.callFunctionOn', {
      functionDeclaration: `function (value) { ${name}(value) }`,
      executionContextId: this.#gate,
      arguments: [{ value }],
      silent: true,
    })
  }

  async #readState(): Promise<void> {
    const [{ result }, bounds] = await Promise.all([
      this.#page.protocol.send('Runtime.evaluate', {
        expression: '[document.hasFocus(), document.visibilityState === "visible"]',
        returnByValue: true,
      }),
      this.#bounds(),
    ])
    const [focused, visible] = result.value
    this.#focused = focused
    this.#minimised = bounds.windowState === 'minimized'
    // A minimised window counts as not visible, whatever its document reports.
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
    // Read back before the promise resolves, so that a caller who waited sees the new state in the
    // getters.
    await this.#readState()
  }

  /** A box that cannot be shown counts as one that was closed: the page waits for the answer. */
  async #askPerson({ kind, message }: PageQuestion): Promise<boolean> {
    // OK stands at index 0 in both cases, so the comparison below gives true for it alone.
    const [type, buttons] =
      kind === 'alert' ? (['info', ['OK']] as const) : (['question', ['OK', 'Cancel']] as const)
    try {
      return (await this.#parts.dialogs.messageBox({ type, title: this.#title, message, buttons })) === 0
    } catch (error) {
      console.error(error)
      return false
    }
  }

  /** A page that crashes comes back once; one that crashes again at once takes its window along. */
  #recover(): void {
    const now = performance.now()
    // After a crash at 20,000 ms, one at 25,000 is only 5,000 later and closes the window; one at
    // 31,000 loads the page again.
    const again = now - this.#lastCrash < CRASH_PAUSE_MS
    this.#lastCrash = now
    if (again) this.close()
    else this.reload().catch((error) => console.error(error))
  }
}

/**
 * Gives the target id of the first page that the browser reports. The listener is added before
 * discovery starts, because that also announces targets which exist already. Further pages change
 * nothing, as a promise resolves once.
 */
async function firstPage(browser: ProtocolSession): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>()
  const stop = browser.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.type === 'page') resolve(targetInfo.targetId)
  })
  await browser.send('Target.setDiscoverTargets', { discover: true })
  return promise.finally(stop)
}
