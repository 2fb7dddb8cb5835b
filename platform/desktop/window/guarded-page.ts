import type { BrowserConnection, ProtocolSession, ProtocolValue } from '../browser/browser-connection.ts'
import type { FilteringProxy } from '../browser/filtering-proxy.ts'
import type { PageHost } from '../browser/page-host.ts'
import type { BrowserSession, NavigationGuard, PageFrame } from '../desktop.ts'
import { DesktopError } from '../desktop-error.ts'
import { Listeners } from '../listeners.ts'
import { ServiceWorkers } from './service-workers.ts'

export interface GuardedPageOptions {
  connection: BrowserConnection
  proxy: FilteringProxy
  pageHost: PageHost
  /** Gives the target to show; all others that appear are closed. */
  openTarget(browser: ProtocolSession): Promise<{ targetId: string; browserContextId?: string }>
  /** Runs for the page and for each frame that has a process of its own, before any script there. */
  prepare(session: ProtocolSession, frameId: string, isMainFrame: boolean): Promise<unknown>
}

interface PendingLoad {
  url: string
  /** The browser shows the new page; what ends now is its own loading, or that of a page it gave way to. */
  arrived?: true
  resolve(): void
  reject(error: Error): void
}

export interface LoadFailure {
  code: number
  description: string
  url: string
}

/** All but cookies: the browser would delete those of every port of the host. */
const STORAGE_TYPES = 'cache_storage,file_systems,indexeddb,local_storage,service_workers'

/** The network errors that a load behind our proxy can end with; any other is -2, "failed". */
const ERROR_NUMBERS: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_INVALID_URL: -300,
  ERR_EMPTY_RESPONSE: -324,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
}

/** One page of a browser of our own, with everything that keeps it and its frames in their place. */
export class GuardedPage {
  readonly session: BrowserSession
  readonly newWindowRefused = new Listeners<[{ url: string; opener: PageFrame }]>()
  readonly finishedLoading = new Listeners<[string]>()
  readonly navigated = new Listeners<[string]>()
  readonly loadFailed = new Listeners<[LoadFailure]>()
  readonly crashed = new Listeners<[{ reason: string; exitCode: number }]>()
  readonly protocol: ProtocolSession
  readonly targetId: string
  #options: GuardedPageOptions
  #downloadCancelled = new Listeners<[string]>()
  #navigationGuard: NavigationGuard = () => false
  #url = ''
  #pendingLoad: PendingLoad | undefined
  #lastLoaderId = ''
  #frameUrls = new Map<string, string>()
  readonly #workers: ServiceWorkers

  static async open(options: GuardedPageOptions): Promise<GuardedPage> {
    const { browser } = options.connection
    const { targetId, browserContextId } = await options.openTarget(browser)
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const page = new GuardedPage(options, targetId, browser.child(sessionId))
    await Promise.all([
      browser.send('Fetch.enable', {
        handleAuthRequests: true,
        patterns: [{ urlPattern: '*', resourceType: 'Document' }],
      }),
      browser.send('Browser.setDownloadBehavior', {
        behavior: 'deny',
        eventsEnabled: true,
        browserContextId,
      }),
      browser.send('Browser.grantPermissions', { permissions: [], browserContextId }),
      browser.send('Target.setDiscoverTargets', { discover: true }),
      page.#prepareFrame(page.protocol, targetId),
      page.#workers.follow(),
    ])
    return page
  }

  private constructor(options: GuardedPageOptions, targetId: string, protocol: ProtocolSession) {
    this.#options = options
    this.targetId = targetId
    this.protocol = protocol
    this.#workers = new ServiceWorkers(protocol)
    const { proxy, connection } = options
    this.session = {
      setRequestGuard: (guard) => proxy.setGuard(guard),
      resolveHost: (name) => proxy.resolveHost(name),
      onDownloadCancelled: (listener) => this.#downloadCancelled.add(listener),
      deleteStorage: async (origin) => {
        await protocol.send('Storage.clearDataForOrigin', { origin, storageTypes: STORAGE_TYPES })
      },
      workers: this.#workers,
    }
    const { browser } = connection
    browser.on('Fetch.authRequired', (params) => this.#authorize(params))
    browser.on('Fetch.requestPaused', (params) => this.#judgeNavigation(params))
    browser.on('Browser.downloadWillBegin', ({ url }) => this.#downloadCancelled.tell(url))
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page' && targetInfo.targetId !== targetId) {
        browser.tell('Target.closeTarget', { targetId: targetInfo.targetId })
      }
    })
    browser.on('Target.targetInfoChanged', ({ targetInfo }) =>
      this.#frameUrls.set(targetInfo.targetId, targetInfo.url),
    )
    browser.on('Target.targetDestroyed', (params) => this.#frameUrls.delete(params.targetId))
    protocol.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) this.#arrive(frame.url + (frame.urlFragment ?? ''))
    })
    protocol.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.#arrive(url)
    })
    protocol.on('Page.lifecycleEvent', (event) => this.#advance(event))
    protocol.on('Inspector.targetCrashed', () => this.#crash())
    connection.closed.then(() => this.#endLoad(new DesktopError('WINDOW_CLOSED', 'The window was closed')))
  }

  get url(): string {
    return this.#options.pageHost.toCallerUrl(this.#url)
  }

  /** The address as the browser sees it. */
  get browserUrl(): string {
    return this.#url
  }

  setNavigationGuard(guard: NavigationGuard): void {
    this.#navigationGuard = guard
  }

  /** Tells the guard of a frame's navigation that was stopped before it made a request. */
  reportStoppedNavigation(url: string): void {
    this.#mayNavigate(url, false)
  }

  async load(url: string): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    this.#endLoad(new DesktopError('LOAD_REPLACED', 'Another page was loaded instead'))
    const load: PendingLoad = { url, resolve, reject }
    this.#pendingLoad = load
    // It can fail before it is returned, which must not count as an unhandled rejection.
    promise.catch(() => {})
    const answer = await this.protocol.send('Page.navigate', { url }).catch((error: Error) => error)
    if (this.#pendingLoad !== load) return promise
    if (answer instanceof Error) this.#endLoad(answer)
    else if (answer.errorText) this.#fail(url, answer.errorText)
    else if (answer.loaderId && answer.loaderId !== this.#lastLoaderId) load.arrived = true
    else this.#endLoad()
    return promise
  }

  async #prepareFrame(session: ProtocolSession, frameId: string): Promise<void> {
    const isMainFrame = frameId === this.targetId
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const frame = session.child(sessionId)
      if (targetInfo.type !== 'iframe') {
        // Workers are held back with the frames, and need nothing of us.
        frame.tell('Runtime.runIfWaitingForDebugger')
        session.tell('Target.detachFromTarget', { sessionId })
        return
      }
      // A frame whose preparation fails must not run at all, so only success lets it start.
      this.#prepareFrame(frame, targetInfo.targetId)
        .then(() => frame.send('Runtime.runIfWaitingForDebugger'))
        .catch(() => {})
    })
    session.on('Page.windowOpen', ({ url }) => {
      const opener = { url: isMainFrame ? this.url : (this.#frameUrls.get(frameId) ?? ''), isMainFrame }
      this.newWindowRefused.tell({ url, opener })
    })
    // The browser's own dialogs are never shown, and an unanswered one would block its page for good.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      session.tell('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })
    })
    await Promise.all([
      session.send('Page.enable'),
      isMainFrame && session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      isMainFrame && session.send('Inspector.enable'),
      this.#options.prepare(session, frameId, isMainFrame),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'service_worker', exclude: true }, {}],
      }),
    ])
  }

  #authorize({ requestId, authChallenge }: ProtocolValue): void {
    const authChallengeResponse =
      authChallenge.source === 'Proxy'
        ? { response: 'ProvideCredentials', ...this.#options.proxy.credentials }
        : { response: 'CancelAuth' }
    this.#options.connection.browser.tell('Fetch.continueWithAuth', { requestId, authChallengeResponse })
  }

  #judgeNavigation({ requestId, frameId, request }: ProtocolValue): void {
    const { browser } = this.#options.connection
    const url: string = request.url + (request.urlFragment ?? '')
    if (this.#mayNavigate(url, frameId === this.targetId))
      browser.tell('Fetch.continueRequest', { requestId })
    else browser.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  #mayNavigate(url: string, isMainFrame: boolean): boolean {
    if (isMainFrame && this.#pendingLoad?.url === url) return true
    try {
      return this.#navigationGuard({ url: this.#options.pageHost.toCallerUrl(url), isMainFrame })
    } catch (error) {
      console.error(error)
      return false
    }
  }

  #arrive(url: string): void {
    this.#url = url
    this.navigated.tell(this.url)
  }

  #advance({ frameId, loaderId, name }: ProtocolValue): void {
    if (name !== 'load' || frameId !== this.targetId) return
    // This can come before the answer that tells of the page's arrival.
    this.#lastLoaderId = loaderId
    if (this.#pendingLoad?.arrived) this.#endLoad()
    this.finishedLoading.tell(this.url)
  }

  #fail(url: string, errorText: string): void {
    const name = errorText.replace(/^net::/, '')
    const failure = {
      code: ERROR_NUMBERS[name] ?? -2,
      description: name,
      url: this.#options.pageHost.toCallerUrl(url),
    }
    this.#endLoad(new DesktopError('LOAD_FAILED', `${name} (${failure.code}) loading ${failure.url}`))
    this.loadFailed.tell(failure)
  }

  #crash(): void {
    this.#endLoad(new DesktopError('PAGE_CRASHED', 'The page crashed'))
    this.crashed.tell({ reason: 'crashed', exitCode: 0 })
  }

  #endLoad(error?: Error): void {
    const load = this.#pendingLoad
    this.#pendingLoad = undefined
    if (error) load?.reject(error)
    else load?.resolve()
  }
}
