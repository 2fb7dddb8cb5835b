/*
 * Stands in for the desktop platform in memory. Code under test receives `desktop`, whose methods
 * note their arguments in public fields or keep the handlers and guards they are given. The test
 * drives the other direction: `tell` runs the listeners of an event, `call` runs a registered
 * bridge handler, and queued answers settle the dialogs. One shared state object lies behind the
 * window, changed by its methods and read by its getters.
 */
import type {
  BridgeCallEvent,
  Desktop,
  MainWindow,
  MainWindowOptions,
  MenuTemplate,
  MessageBoxOptions,
  NavigationGuard,
  OpenDialogOptions,
  PageFrame,
  SaveDialogOptions,
} from '../../../platform/desktop/desktop.ts'

type Listener = (...values: never[]) => unknown

/**
 * A desktop without a screen, for tests of the rules above it: what the system and the person would do is done by
 * calling `tell`, and everything that the application asks of it is written down.
 */
export class ScriptedDesktop {
  readonly events: { name: string; payload: unknown }[] = []
  readonly loaded: string[] = []
  readonly opened: string[] = []
  /** The origins whose storage was deleted. */
  readonly forgotten: string[] = []
  readonly boxes: MessageBoxOptions[] = []
  readonly choosers: (OpenDialogOptions | SaveDialogOptions)[] = []
  readonly exits: number[] = []
  readonly switches = new Map<string, string>()
  readonly handlers = new Map<string, (event: BridgeCallEvent, argument: unknown) => unknown>()
  menus: readonly MenuTemplate[] = []
  windowOptions: MainWindowOptions | null = null
  title = ''
  relaunches = 0
  lockFree = true
  /** Answers of the person, in order; without one a box is closed and a chooser cancelled. */
  answers: unknown[] = []
  requestGuard: (url: string) => boolean | Promise<boolean> = () => false
  navigationGuard: NavigationGuard = () => false
  addresses: Record<string, string[]> = {}
  windowState = { destroyed: false, focused: true, visible: true, minimised: false }
  readonly #listeners = new Map<string, Set<Listener>>()
  /**
   * The controller is not kept, so this signal never aborts.
   */
  readonly #pageGone = new AbortController().signal

  /**
   * Makes the subscribe function for one event name. Listeners sit in a set, so one that is added
   * twice is told once. The fields for the window and the desktop call this while they are being
   * initialised, so it must stay above them.
   */
  readonly #on = (name: string) => (listener: Listener) => {
    const listeners = this.#listeners.get(name) ?? new Set()
    this.#listeners.set(name, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  tell(name: string, ...values: unknown[]): void {
    // An event without listeners is no error. What listeners return is dropped, promises included,
    // but one that throws stops the rest and fails the caller.
    for (const listener of this.#listeners.get(name) ?? []) listener(...(values as never[]))
  }

  call(
    channel: string,
    argument?: unknown,
    frame: PageFrame = { url: this.loaded.at(-1) ?? '', isMainFrame: true },
  ) {
    // Without a frame from the test, the call comes from the main frame at the address loaded
    // last, or at an empty address before the first load.
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`No handler for ${channel}`)
    return handler({ frame, pageGone: this.#pageGone }, argument)
  }

  closeWindow({ crashed = false } = {}): void {
    // The state changes first, so that a listener for the closing already finds the window
    // destroyed.
    this.windowState.destroyed = true
    this.tell('closed', { crashed })
  }

  get desktop(): Desktop {
    return this.#desktop as unknown as Desktop
  }

  readonly #load = async (url: string) => {
    // The address is noted before the event, so listeners find it at the end of `loaded`.
    this.loaded.push(url)
    this.tell('finishedLoading', url)
  }

  /**
   * The four state flags are defined as getters because a plain copy would keep its first values.
   * This way a change to `windowState`, by a test or by a window method, shows at once.
   */
  readonly #window = Object.defineProperties(
    {
      session: {
        setRequestGuard: (guard: typeof this.requestGuard) => {
          this.requestGuard = guard
        },
        // A name that the test did not list resolves to no addresses; it does not fail.
        resolveHost: async (name: string) => this.addresses[name] ?? [],
        onDownloadCancelled: this.#on('download'),
        deleteStorage: async (origin: string) => this.forgotten.push(origin),
        workers: { oldestOf: () => null, retire: async () => {} },
      },
      setTitle: (title: string) => {
        this.title = title
      },
      loadUrl: this.#load,
      loadFile: (path: string) => this.#load(`file://${path}`),
      // A reload counts as a load: the same address is added to `loaded` once more.
      reload: () => this.#load(this.loaded.at(-1) ?? ''),
      sendEvent: (name: string, payload: unknown) => this.events.push({ name, payload }),
      show: async () => Object.assign(this.windowState, { visible: true }),
      hide: async () => Object.assign(this.windowState, { visible: false }),
      restore: async () => Object.assign(this.windowState, { minimised: false }),
      focus: async () => Object.assign(this.windowState, { focused: true }),
      onClosed: this.#on('closed'),
      onSessionEnd: this.#on('sessionEnd'),
      onFinishedLoading: this.#on('finishedLoading'),
      onNewWindowRefused: this.#on('newWindowRefused'),
      setNavigationGuard: (guard: NavigationGuard) => {
        this.navigationGuard = guard
      },
    },
    Object.fromEntries(
      (['destroyed', 'focused', 'visible', 'minimised'] as const).map((name) => [
        name,
        { get: () => this.windowState[name] },
      ]),
    ),
  ) as unknown as MainWindow

  readonly #desktop = {
    application: {
      name: 'Quorlin',
      version: '1.2.3',
      packaged: true,
      platform: 'linux',
      executable: process.execPath,
      launchArguments: ['--eval', ''],
      paths: {
        applicationData: '/data',
        downloads: '/home/bob/Downloads',
        resources: import.meta.dirname,
        data: '',
      },
      appendSwitch: (name: string, value = '') => this.switches.set(name, value),
      switchValue: (name: string) => this.switches.get(name),
      whenReady: async () => {},
      requestSingleInstanceLock: async () => this.lockFree,
      onSecondInstance: this.#on('secondInstance'),
      onBeforeQuit: this.#on('beforeQuit'),
      onWillQuit: this.#on('willQuit'),
      quit: () => {
        let prevented = false
        // Listeners run within `tell`, so the flag is settled by the next statement. A listener
        // that prevents the quit only after an await comes too late, and status 0 is already
        // noted.
        this.tell('beforeQuit', {
          preventDefault: () => {
            prevented = true
          },
        })
        if (!prevented) this.exits.push(0)
      },
      // The process of the test goes on, so code after this call still runs.
      exit: (status: number) => this.exits.push(status),
      relaunch: () => {
        this.relaunches += 1
      },
      focus: async () => {},
      setAccessibilityEnabled: () => {},
    },
    calls: {
      handle: (channel: string, handler: (event: BridgeCallEvent, argument: unknown) => unknown) => {
        this.handlers.set(channel, handler)
      },
    },
    dialogs: {
      messageBox: async (options: MessageBoxOptions) => {
        this.boxes.push(options)
        // Without a queued answer the cancel button is taken, or else the last one: index 2 of
        // three buttons. A queued 0 is an answer, while a queued null counts as none.
        return this.answers.shift() ?? options.cancelButton ?? options.buttons.length - 1
      },
      errorBox: async (title: string, message: string) => {
        this.boxes.push({ type: 'error', title, message, buttons: [] })
      },
      openDialog: async (options: OpenDialogOptions) => {
        this.choosers.push(options)
        // Boxes and choosers draw from the same queue, so a test must queue its answers in the
        // order in which they will be asked for. An error box takes none.
        return this.answers.shift() ?? null
      },
      saveDialog: async (options: SaveDialogOptions) => {
        this.choosers.push(options)
        return this.answers.shift() ?? null
      },
    },
    menu: {
      set: (menus: readonly MenuTemplate[]) => {
        this.menus = menus
      },
    },
    power: { onResume: this.#on('resume'), onShutdown: this.#on('shutdown') },
    secureStorage: {},
    createMainWindow: async (options: MainWindowOptions) => {
      this.windowOptions = options
      this.title = options.title
      // Each call returns the same window, so its state and listeners carry over from one to the
      // next.
      return this.#window
    },
    openExternal: async (url: string) => {
      this.opened.push(url)
    },
  }
}
