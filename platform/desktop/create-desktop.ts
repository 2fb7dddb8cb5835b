/*
 * Builds the desktop on Chromium processes and wires its services together. Each window gets a
 * browser of its own, launched behind a filtering proxy that is given the window's page host;
 * `openOrEnd` then either hands over the opened window or kills that browser. The services are
 * built first and reach the main window through callbacks, which look it up at the time of the
 * call and so follow it when it is replaced.
 */
import path from 'node:path'
import { DesktopProcess } from './application.ts'
import { killBrowser, launchBrowser, type RunningBrowser } from './browser/browser-launch.ts'
import { FilteringProxy } from './browser/filtering-proxy.ts'
import { PageHost } from './browser/page-host.ts'
import type {
  Desktop,
  DesktopOptions,
  MainWindow,
  MainWindowOptions,
  OffscreenWindow,
  OffscreenWindowOptions,
} from './desktop.ts'
import { DesktopError } from './desktop-error.ts'
import { ZenityDialogs } from './system/dialogs.ts'
import { ExternalTools } from './system/external-tools.ts'
import { SystemPowerMonitor } from './system/power-monitor.ts'
import { KeyringStorage } from './system/secure-storage.ts'
import { DesktopMenu } from './window/application-menu.ts'
import { colorNumber } from './window/background-color.ts'
import { BridgeRouter } from './window/bridge-router.ts'
import { ChromiumMainWindow } from './window/main-window.ts'
import { ChromiumOffscreenWindow } from './window/offscreen-window.ts'
import { X11Display } from './window/x11-display.ts'

/** `xdg-open` may not exit while the browser that it started stays open. */
const OPENED_AFTER_MS = 3000
/** Long enough for a computer that is busy with other things. */
const WINDOW_LIMIT_MS = 60_000

export function createDesktop(options: DesktopOptions): Desktop {
  return new ChromiumDesktop(options)
}

class ChromiumDesktop implements Desktop {
  readonly application: DesktopProcess
  readonly calls = new BridgeRouter()
  readonly dialogs: ZenityDialogs
  readonly menu: DesktopMenu
  readonly secureStorage: KeyringStorage
  readonly power: SystemPowerMonitor
  readonly clipboard = { writeText: (text: string) => this.#openWindow().copyText(text) }
  #tools: ExternalTools
  #mainWindow: ChromiumMainWindow | undefined
  #browserVersion = ''
  /**
   * Shared by the power monitor and the main window. The first attempt's outcome is kept, also
   * when it is undefined.
   */
  #display: Promise<X11Display | undefined> | undefined

  constructor(options: DesktopOptions) {
    this.#tools = new ExternalTools(options.environment ?? process.env)
    // No window exists yet at this point, so `focus` and `closeAll` do nothing until there is one.
    this.application = new DesktopProcess(options, this.#tools, {
      focus: async () => this.#mainWindow?.focus(),
      closeAll: async () => this.#mainWindow?.close(),
      browserVersion: () => this.#browserVersion,
    })
    this.dialogs = new ZenityDialogs(this.#tools, () => this.#dialogParent())
    // The data path is read when it is needed, because the application may still change it after
    // construction.
    this.secureStorage = new KeyringStorage(this.#tools, () => this.application.paths.data)
    this.power = new SystemPowerMonitor(this.#tools, () => this.#openDisplay())
    this.menu = new DesktopMenu({
      quit: () => this.application.quit(),
      reload: () => report(this.#openWindow().reload()),
      toggleFullScreen: () => report(this.#openWindow().toggleFullScreen()),
      minimise: () => report(this.#openWindow().minimise()),
      closeWindow: () => report(this.#openWindow().close()),
      edit: (command) => report(this.#openWindow().edit(command)),
    })
  }

  async createMainWindow(options: MainWindowOptions): Promise<MainWindow> {
    if (this.#mainWindow && !this.#mainWindow.destroyed) throw new Error('The main window is open already')
    const pageHost = new PageHost()
    // `showBlank` runs while the switches are put together, so the page host can answer the
    // `--app` address before the browser starts.
    const parts = await this.#startBrowser('browser', pageHost, [
      ...this.application.browserSwitches(),
      `--app=${pageHost.showBlank(blankPage(options))}`,
      `--window-size=${options.width},${options.height}`,
      `--class=${this.application.name}`,
    ])
    const display = await this.#openDisplay()
    display?.veilWindowOf(parts.browser.process.pid!, colorNumber(options.backgroundColor))
    const { calls, dialogs, menu, application } = this
    this.#mainWindow = await openOrEnd(parts.browser, async () => {
      // Stored before the window opens; until then `browserVersion` gives the empty string.
      this.#browserVersion = await parts.browser.version
      const { packaged } = application
      return ChromiumMainWindow.open({ ...parts, display, calls, dialogs, menu, packaged }, options)
    })
    return this.#mainWindow
  }

  async createOffscreenWindow(options: OffscreenWindowOptions): Promise<OffscreenWindow> {
    const parts = await this.#startBrowser('offscreen-browser', new PageHost(), [
      '--headless=new',
      ...(options.muted ? ['--mute-audio'] : []),
    ])
    // The window is not kept here, so neither `closeAll` nor the menu reaches it: its caller has
    // to destroy it.
    return openOrEnd(parts.browser, () => ChromiumOffscreenWindow.open(parts, options))
  }

  async #startBrowser(profile: string, pageHost: PageHost, switches: string[]) {
    const proxy = new FilteringProxy(pageHost)
    const browser = await launchBrowser({
      tools: this.#tools,
      profileDirectory: path.join(this.application.paths.data, profile),
      proxyUrl: await proxy.listen(),
      switches,
    })
    // The proxy lives exactly as long as the browser's connection, however that ends.
    browser.connection.closed.then(() => proxy.close())
    return { browser, proxy, pageHost }
  }

  async openExternal(url: string): Promise<void> {
    const opener = this.#tools.startAndLeave('xdg-open', [url])
    // The first outcome counts, and later ones are ignored. An exit with status 3 after one second
    // rejects; after five seconds the timer has already resolved the promise.
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, OPENED_AFTER_MS)
    opener.on('error', reject)
    // The status is null when a signal ended the tool, which rejects too.
    opener.on('exit', (status) => {
      if (status === 0) resolve()
      else reject(new DesktopError('TOOL_FAILED', `The system could not open the link (${status})`))
    })
    return promise.finally(() => clearTimeout(timer))
  }

  #openDisplay(): Promise<X11Display | undefined> {
    // The promise is stored before it settles, so callers that come at the same time share one
    // connection.
    this.#display ??= X11Display.connect(this.#tools.environment)
    return this.#display
  }

  async #dialogParent(): Promise<string | undefined> {
    if (!this.#mainWindow || this.#mainWindow.destroyed) return undefined
    return (await this.#mainWindow.screenWindow())?.toString()
  }

  /**
   * For actions that make no sense without a window: it throws where `#dialogParent` gives
   * undefined.
   */
  #openWindow(): ChromiumMainWindow {
    if (!this.#mainWindow || this.#mainWindow.destroyed)
      throw new DesktopError('WINDOW_CLOSED', 'No window is open')
    return this.#mainWindow
  }
}

/** Ends the browser when its window cannot be opened, or not in time: it would otherwise run on unseen. */
async function openOrEnd<Window>(browser: RunningBrowser, open: () => Promise<Window>): Promise<Window> {
  // `open` also waits for events, which a browser that has ended never sends.
  const ended = browser.connection.closed.then(() => {
    throw new DesktopError('BROWSER_FAILED', 'Chromium ended while it opened its window.')
  })
  // `ended` can reject while the version is still awaited, before the race listens to it. Without
  // this handler Node would treat that as an unhandled rejection.
  ended.catch(() => {})
  try {
    await browser.version
    // The limit starts once the browser has told its version. `using` clears the timer when the
    // block is left, so `return await` is needed: a plain `return` would clear it at once and
    // bypass the `catch`.
    using _limit = setTimeout(() => killBrowser(browser.process), WINDOW_LIMIT_MS)
    return await Promise.race([ended, open()])
  } catch (error) {
    killBrowser(browser.process)
    throw error
  }
}

/**
 * Without `<` and `&` the title stays plain text: `R&D <b>` becomes `RD b>`. The parser adds the
 * style of the late `<html>` tag to the root element that it has already created.
 */
function blankPage({ title, backgroundColor }: MainWindowOptions): string {
  return `<!doctype html><title>${title.replace(/[<&]/g, '')}</title><html style="background:${backgroundColor}">`
}

/**
 * Menu commands return nothing to wait for, so a failed action is logged here instead of becoming
 * an unhandled rejection.
 */
function report(action: Promise<unknown>): void {
  action.catch((error) => console.error(error))
}
