import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Desktop, MainWindow, PageWorkers } from '../../../platform/desktop/desktop.ts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { bridgeMethods, type SendShellEvent } from '../../core/ipc/channels.ts'
import type { OpenExternal } from '../external-url.ts'
import type { Apps } from '../host.ts'
import { type BrowserRequestPolicy, installBrowserRequestPolicy, originOf } from './browser-request-policy.ts'
import type { ShellAddress } from './shell-address.ts'
import type { ShellDevServer } from './shell-dev-server.ts'
import { startupPage } from './startup-page.ts'
import { windowTitle } from './window-title.ts'

/** Two key-downs closer together than this are one press that a keyboard or remote desktop sent twice. */
const SAME_PRESS_MS = 25
const REPLAYED_DIAGNOSTICS = 5

export interface ShellWindowOptions {
  desktop: Desktop
  /** The built page with everything that belongs to it. */
  pageFolder: string
  address: ShellAddress
  /** Builds the page as it is edited, in a development run. */
  pageServer: Pick<ShellDevServer, 'url'> | null
  openExternal: OpenExternal
  onClosed: () => void
  /** The browser has crashed or was killed. While the window still opens, `open` fails instead. */
  onCrashed: () => void
  onSessionEnd: () => void
}

/** The main window: what its page may do, and all that the host tells it. */
export class ShellWindow {
  readonly #options: ShellWindowOptions
  #window: MainWindow | null = null
  #opening: Promise<void> | null = null
  #title = 'Quorlin'
  #shellLoaded = false
  #showsStartupPage = false
  #openingStep: string | undefined
  #lastZenPress = -Infinity

  constructor(options: ShellWindowOptions) {
    this.#options = options
  }

  get exists(): boolean {
    return this.#window !== null && !this.#window.destroyed
  }

  /** Whether it is focused and on the screen. */
  get inUse(): boolean {
    const window = this.#live()
    return window ? window.focused && window.visible && !window.minimised : false
  }

  open(apps: Apps): Promise<void> {
    this.#opening = this.#open(apps)
    return this.#opening
  }

  async #open(apps: Apps): Promise<void> {
    const { desktop, pageServer, onClosed, onCrashed, onSessionEnd } = this.#options
    const window = await desktop.createMainWindow({
      width: 1320,
      height: 860,
      title: this.#title,
      backgroundColor: '#1d2021',
      bridge: { name: 'quorlin', calls: bridgeMethods.invoke, events: bridgeMethods.subscribe },
      frameScript: this.#previewScript(),
      keys: [false, true].map((shift) => ({
        code: 'Backquote',
        control: true,
        shift,
        pressed: ({ repeat }) => this.#pressZen(repeat, apps),
      })),
    })
    this.#window = window
    const started = Promise.withResolvers<void>()
    let reportCrash = () =>
      started.reject(new CodedError('BROWSER_FAILED', 'Chromium ended while it started.'))
    window.onClosed(({ crashed }) => (crashed ? reportCrash() : onClosed()))
    window.onSessionEnd(onSessionEnd)
    window.onFinishedLoading((url) => this.#replayDiagnostics(url, apps))
    this.#guard(window, apps)
    window.setTitle(this.#title)
    const step = this.#openingStep
    // With an app open already, its page follows at once.
    if (apps.open && pageServer?.url !== null) started.resolve()
    else window.loadUrl(startupPage(step)).then(started.resolve, started.reject)
    await started.promise
    reportCrash = onCrashed
    this.#showsStartupPage = !apps.open
    if (this.#openingStep !== step) this.#tellStep(this.#openingStep)
  }

  readonly sendShellEvent: SendShellEvent = (name, payload) => {
    if (name === 'workspace-identity-changed') {
      this.setTitle((payload as { name?: string } | undefined)?.name)
    }
    if (name === 'workspace-transition') this.#tellStep((payload as { step?: string }).step)
    // Without a window nobody listens; a later page reads the state afresh.
    this.#live()?.sendEvent(name, payload)
  }

  /** The application's own page hears of it by the event. */
  #tellStep(step: string | undefined): void {
    this.#openingStep = step
    // A page that replaces the first one while that loads would fail the start.
    if (!this.#showsStartupPage || !step) return
    this.#live()
      ?.loadUrl(startupPage(step))
      .catch(() => {
        // The application's own page has taken its place.
      })
  }

  setTitle(name: string | null | undefined): void {
    this.#title = windowTitle(name)
    this.#live()?.setTitle(this.#title)
  }

  async loadShellPage(): Promise<void> {
    const window = this.#live()
    if (!window) return
    this.#shellLoaded = true
    this.#showsStartupPage = false
    const serverUrl = this.#options.pageServer?.url
    if (serverUrl) await window.loadUrl(serverUrl)
    else await window.loadFile(join(this.#options.pageFolder, 'index.html'))
  }

  /** Another app is open: its page starts from nothing. Before the first load there is nothing to renew. */
  reloadShell(): void {
    if (!this.#shellLoaded) return
    this.#live()
      ?.reload()
      .catch((error) => console.error(`[window] The page could not be reloaded: ${errorMessage(error)}`))
  }

  /** What pages of this origin have stored, which no window ever shows again. */
  async deleteStorage(origin: string): Promise<void> {
    await this.#live()?.session.deleteStorage(origin)
  }

  /** Those of the apps' pages; null without a window. */
  get pageWorkers(): PageWorkers | null {
    return this.#live()?.session.workers ?? null
  }

  async bringToFront(): Promise<void> {
    await this.#options.desktop.application.focus()
    const window = this.#live()
    if (!window) return
    if (window.minimised) await window.restore()
    if (!window.visible) await window.show()
    await window.focus()
  }

  /** Takes the window off the screen for good; nothing is sent to it any more. */
  async dismiss(): Promise<void> {
    // A window that is still opening would otherwise appear afterwards.
    await this.#opening?.catch(() => {})
    const window = this.#live()
    this.#window = null
    await window?.hide()
  }

  #live(): MainWindow | null {
    return this.#window?.destroyed ? null : this.#window
  }

  #previewScript(): string | undefined {
    try {
      return readFileSync(join(this.#options.pageFolder, 'preview-script.js'), 'utf8')
    } catch {
      // Nothing was built yet; the preview works without it, but tells nothing of the app's errors.
      return undefined
    }
  }

  #guard(window: MainWindow, apps: Apps): void {
    const { address, openExternal } = this.#options
    const report = (message: string) =>
      apps.open?.record({ kind: 'preview-boundary', level: 'warn', message })
    const policy = installBrowserRequestPolicy({
      session: window.session,
      getAssignedUrl: () => apps.open?.url ?? '',
      isShellUrl: address.isShellRequestUrl,
      report,
    })
    window.onNewWindowRefused(({ url, opener }) => {
      if (opener.isMainFrame && address.isShellUrl(opener.url)) void openExternal(url)
      else report('Blocked preview popup')
    })
    window.setNavigationGuard(({ url, isMainFrame }) =>
      isMainFrame ? this.#judgePage(url) : judgeFrame(policy, url, report),
    )
  }

  #judgePage(url: string): boolean {
    if (this.#options.address.isShellUrl(url)) return true
    void this.#options.openExternal(url)
    return false
  }

  #pressZen(repeat: boolean, apps: Apps): void {
    const now = performance.now()
    if (repeat || now - this.#lastZenPress < SAME_PRESS_MS) return
    this.#lastZenPress = now
    apps.open?.toggleZen()
  }

  #replayDiagnostics(url: string, apps: Apps): void {
    if (!this.#options.address.isShellUrl(url)) return
    const records = apps.open?.recentDiagnostics(REPLAYED_DIAGNOSTICS) ?? []
    for (const record of records) this.sendShellEvent('diag', record)
  }
}

function judgeFrame(policy: BrowserRequestPolicy, url: string, report: (message: string) => void): boolean {
  if (policy.allowFrameNavigation(url)) return true
  report(`Blocked preview navigation to ${originOf(url)}`)
  return false
}
