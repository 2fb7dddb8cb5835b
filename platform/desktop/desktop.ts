/** Takes one listener off again; calling it twice does no harm. */
export type Unsubscribe = () => void

/** What `createDesktop` (in `create-desktop.ts`) is given. Nothing starts before `application.whenReady`. */
export interface DesktopOptions {
  name: string
  version: string
  /** False for a run from the sources. */
  packaged: boolean
  /** The folder of what the application ships. */
  resourcesDirectory: string
  /** Default: the running platform. */
  platform?: NodeJS.Platform
  /** Default: this process's environment. Tools such as `zenity` are looked for on its PATH. */
  environment?: NodeJS.ProcessEnv
}

export interface Desktop {
  readonly application: DesktopApplication
  readonly calls: BridgeCalls
  readonly dialogs: DesktopDialogs
  readonly menu: ApplicationMenu
  readonly secureStorage: SecureStorage
  readonly clipboard: DesktopClipboard
  readonly power: PowerMonitor

  /** The window is on the screen, in its background colour, when the promise resolves. One at a time. */
  createMainWindow(options: MainWindowOptions): Promise<MainWindow>
  createOffscreenWindow(options: OffscreenWindowOptions): Promise<OffscreenWindow>
  /** Hands a URL to the system's browser. The caller has judged it. */
  openExternal(url: string): Promise<void>
}

export interface DesktopApplication {
  name: string
  readonly version: string
  readonly packaged: boolean
  readonly platform: NodeJS.Platform
  readonly paths: ApplicationPaths
  /** The browser's; empty until the first window is open. */
  readonly frameworkVersion: string
  /** Of the script engine that runs this process. */
  readonly engineVersion: string
  /**
   * This program. Started with a script's path as its first argument it runs that script and nothing else;
   * started with `launchArguments` it is the application again.
   */
  readonly executable: string
  readonly launchArguments: readonly string[]

  /** Before ready only. A switch set twice keeps its last value. */
  appendSwitch(name: string, value?: string): void
  /** The value of a switch set earlier; undefined when it was not set. */
  switchValue(name: string): string | undefined

  /** Rejects with a `DesktopError` when there is no display or no browser. */
  whenReady(): Promise<void>
  readonly isReady: boolean

  /**
   * False when another process has the lock of `paths.data`; that process gets the data first. Rejects with a
   * `DesktopError` when that one is ending and takes too long.
   */
  requestSingleInstanceLock(data: unknown): Promise<boolean>
  releaseSingleInstanceLock(): Promise<void>
  /** A listener returns false while this process ends: the second one then waits a while to take its place. */
  onSecondInstance(listener: (data: unknown) => unknown): Unsubscribe

  /** Asks the listeners of `onBeforeQuit`; if none objects: closes the windows, tells `onWillQuit`, exits with 0. */
  quit(): void
  /** Ends the process with this status at once, without any event. */
  exit(status: number): never
  /** Starts the application again once this process has ended, however it ends. */
  relaunch(): void
  onBeforeQuit(listener: (event: QuitEvent) => void): Unsubscribe
  /** A promise that a listener returns is waited for, for two seconds at most. */
  onWillQuit(listener: () => void | Promise<void>): Unsubscribe

  /** Brings the application to the front, past other applications where the system lets it. */
  focus(): Promise<void>
  /** Lets assistive technology read the pages. Windows opened later have it. */
  setAccessibilityEnabled(enabled: boolean): void
  /** macOS only; elsewhere nothing happens. */
  setDockIcon(path: string): void
}

export interface ApplicationPaths {
  /** Where the platform keeps the data of applications, without the application's own name. */
  readonly applicationData: string
  readonly downloads: string
  readonly resources: string
  /** Profile, instance lock and key name live here. Set it before the lock is asked for. */
  data: string
}

export interface QuitEvent {
  preventDefault(): void
}

/**
 * Its `code` is one of `NO_DISPLAY`, `NO_BROWSER`, `BROWSER_FAILED`, `WINDOW_CLOSED`, `LOAD_FAILED`, `LOAD_REPLACED`,
 * `PAGE_CRASHED`, `STILL_CLOSING`, `NO_KEYRING`, `SEALED_DATA`, `CLIPBOARD`, `TOOL_MISSING` and `TOOL_FAILED`.
 */
export interface DesktopFailure extends Error {
  readonly code: string
}

// --- pages and their bridge

export interface PageFrame {
  /** A file URL for a page loaded with `loadFile`. */
  readonly url: string
  readonly isMainFrame: boolean
}

export interface BridgeCallEvent {
  /** The frame at the time of its call. Only the main frame's page has a bridge at all. */
  readonly frame: PageFrame
  /** Aborts when the page that called is gone: left, loaded anew or crashed. Its successor can't call before that. */
  readonly pageGone: AbortSignal
}

/**
 * Calls of the page's bridge. Argument and answer travel as JSON; an absent one stays absent. The page's
 * promise rejects when the channel has no handler, and when the handler fails (without the failure's text).
 */
export interface BridgeCalls {
  /** Throws when the channel already has a handler. */
  handle(channel: string, handler: (event: BridgeCallEvent, argument: unknown) => unknown): void
  removeHandler(channel: string): void
}

/** The one object that the page gets, before its own scripts run. */
export interface PageBridge {
  /** Its name on the page's global object. */
  name: string
  /** Method name to channel: (argument) => promise of the handler's answer. */
  calls: Readonly<Record<string, string>>
  /** Method name to event: (callback) => function that takes the callback off. */
  events: Readonly<Record<string, string>>
}

// --- the main window

export interface MainWindowOptions {
  width: number
  height: number
  title: string
  /** As #rrggbb; shown from the first paint until a page paints. */
  backgroundColor: string
  bridge: PageBridge
  /** Keys taken from every frame of the window before any page sees them. */
  keys?: readonly TakenKey[]
  /**
   * Text of a classic script that runs in every page of another origin inside the window, before that page's
   * own scripts and in their world. It has no bridge, only window messages.
   */
  frameScript?: string
}

export interface TakenKey {
  /** Physical key, as `KeyboardEvent.code` names it, such as `Backquote`. */
  code: string
  control?: boolean
  shift?: boolean
  alt?: boolean
  meta?: boolean
  pressed(event: { repeat: boolean }): void
}

export interface MainWindow {
  readonly session: BrowserSession
  readonly destroyed: boolean
  readonly focused: boolean
  readonly visible: boolean
  readonly minimised: boolean
  /** URL of the main frame's page; a file URL for a page loaded with `loadFile`. */
  readonly url: string

  /** The page cannot change it. */
  setTitle(title: string): void
  /** These resolve when the page has finished loading, and reject when it could not be loaded. */
  loadFile(path: string): Promise<void>
  loadUrl(url: string): Promise<void>
  reload(): Promise<void>
  /** Dropped when the window is gone. An absent payload stays absent. */
  sendEvent(event: string, payload?: unknown): void

  show(): Promise<void>
  hide(): Promise<void>
  restore(): Promise<void>
  focus(): Promise<void>
  close(): Promise<void>

  /** `crashed`: the browser or its page failed or was killed, and neither the person nor `close` had asked for the end. */
  onClosed(listener: (end: { crashed: boolean }) => void): Unsubscribe
  /** The system ends the person's session; given on Windows. */
  onSessionEnd(listener: () => void): Unsubscribe
  /** Every load of a page, also those that the page or `reload` began. */
  onFinishedLoading(listener: (url: string) => void): Unsubscribe
  /** No page ever gets a new window. This tells who wanted one, and for what. */
  onNewWindowRefused(listener: (request: { url: string; opener: PageFrame }) => void): Unsubscribe
  /** Asked for each navigation that a page begins. Without a guard none proceeds. */
  setNavigationGuard(guard: NavigationGuard): void
}

/** `url` is where it leads; `isMainFrame` tells which kind of frame would go there. */
export type NavigationGuard = (navigation: { url: string; isMainFrame: boolean }) => boolean

/**
 * One browser profile and its way to the network. Every permission is refused, but that the main window's
 * own page may write text to the clipboard. Every download is cancelled.
 */
export interface BrowserSession {
  /**
   * Asked for each http, https, ws and wss request, before anything is sent; a failure counts as no. Of an
   * encrypted request only the origin is known, and wss reads as https. Without a guard all are refused.
   */
  setRequestGuard(guard: (url: string) => boolean | Promise<boolean>): void
  /**
   * The addresses of a name, none when it has none. While a request is judged and sent, its name keeps the
   * addresses given here: the connection goes to one of them.
   */
  resolveHost(name: string): Promise<string[]>
  onDownloadCancelled(listener: (url: string) => void): Unsubscribe
  /** Deletes what the pages of an origin have stored, except for their cookies. */
  deleteStorage(origin: string): Promise<void>
  readonly workers: PageWorkers
}

/** The service workers that pages have registered. They answer for the pages' servers, also with what is long outdated. */
export interface PageWorkers {
  /** When the oldest one of an origin came from its server, in milliseconds since 1970; null when the origin has none. */
  oldestOf(origin: string): number | null
  /**
   * The next page of this origin comes from its server. One that is open keeps its worker, which may play a part of the server
   * that the page can't do without. What the origin keeps in its Cache Storage goes with the workers, and stays without one.
   */
  retire(origin: string): Promise<void>
}

// --- the offscreen window

export interface OffscreenWindowOptions {
  width: number
  height: number
  /** As #rrggbb. */
  backgroundColor: string
  muted: boolean
}

/** A page without a screen, in a profile of its own that lives in memory. It has no bridge. */
export interface OffscreenWindow {
  readonly session: BrowserSession
  readonly destroyed: boolean
  /** URL of the page shown; empty before the first load. */
  readonly url: string
  /** Whether the page still waits for an answer. Event streams and web sockets, which never end, don't count. */
  readonly fetching: boolean
  /** Whether the page has thrown an error that no code caught, or has logged one. */
  readonly failed: boolean

  loadUrl(url: string): Promise<void>
  /** Value of an expression in the page, as if run by a person's gesture; promises are awaited. JSON values only. */
  runScript(expression: string): Promise<unknown>
  capturePng(): Promise<Buffer>
  sendMouse(input: MouseInput): Promise<void>
  sendKey(input: KeyInput): Promise<void>
  /** Into the focused element, in one piece. */
  insertText(text: string): Promise<void>
  destroy(): Promise<void>

  onNewWindowRefused(listener: (request: { url: string; opener: PageFrame }) => void): Unsubscribe
  setNavigationGuard(guard: NavigationGuard): void
  /** Full and in-page navigations of the main frame. */
  onNavigated(listener: (url: string) => void): Unsubscribe
  /** `code` is the browser's network error number; -3 is a load that was given up. */
  onLoadFailed(listener: (failure: { code: number; description: string; url: string }) => void): Unsubscribe
  onRendererGone(listener: (details: { reason: string; exitCode: number }) => void): Unsubscribe
  /** An error that no code of the page has caught, also of a promise. */
  onPageError(listener: (message: string) => void): Unsubscribe
}

export interface MouseInput {
  type: 'move' | 'down' | 'up'
  x: number
  y: number
  button?: 'left' | 'middle' | 'right'
  clickCount?: number
}

export interface KeyInput {
  type: 'down' | 'up' | 'char'
  /** A name such as `Enter`, `Tab`, `Escape`, `Backspace`, `ArrowLeft` or one character; `Control+a` holds Control. */
  key: string
}

// --- dialogs, menu, storage and the rest

/** Dialogs stand over the main window when there is one. */
export interface DesktopDialogs {
  /** Null when the person cancelled. */
  openDialog(options: OpenDialogOptions): Promise<string | null>
  saveDialog(options: SaveDialogOptions): Promise<string | null>
  /** Index of the chosen button; `cancelButton` when the box was closed. */
  messageBox(options: MessageBoxOptions): Promise<number>
  /** Works before ready and without any window. Without a display it is written to the error console. */
  errorBox(title: string, message: string): Promise<void>
}

export interface FileFilter {
  name: string
  /** Without the dot. */
  extensions: readonly string[]
}

export interface OpenDialogOptions {
  choose: 'file' | 'directory'
  title: string
  /** Shown where the desktop's chooser lets its button be named. */
  buttonLabel?: string
  defaultPath?: string
  filters?: readonly FileFilter[]
}

export interface SaveDialogOptions {
  title: string
  /** A path, or a bare file name. */
  defaultPath?: string
  filters?: readonly FileFilter[]
}

export interface MessageBoxOptions {
  type: 'info' | 'question' | 'warning' | 'error'
  title?: string
  message: string
  detail?: string
  buttons: readonly string[]
  /** Index; default the first. */
  defaultButton?: number
  /** Index; default the last. */
  cancelButton?: number
}

/** Opens as a panel over the page with F10, or with a second click that the page has no use for. */
export interface ApplicationMenu {
  /** Replaces the whole menu. Its keys are those of the menu that was set when the window opened. */
  set(menus: readonly MenuTemplate[]): void
  readonly menus: readonly Menu[]
  /** Runs the item as a click would. Throws when the menu has no such item. */
  run(itemId: string): void
}

/** A whole standard menu by its role, or one of our own. */
export type MenuTemplate =
  | { role: 'appMenu' | 'fileMenu' | 'editMenu' | 'viewMenu' | 'windowMenu' }
  | { id: string; label: string; items: readonly MenuItemTemplate[] }

export interface MenuItemTemplate {
  id: string
  label: string
  /** Such as `Control+Shift+B`. */
  accelerator?: string
  run(): void
}

export interface Menu {
  readonly id: string
  readonly label: string
  readonly items: readonly MenuItem[]
}

export interface MenuItem {
  readonly id: string
  readonly label: string
  readonly accelerator?: string
}

/** Seals text with a key that only the person's own keyring holds. */
export interface SecureStorage {
  /** Never starts a keyring and never asks the person to unlock one. */
  isAvailable(): Promise<boolean>
  encryptString(text: string): Promise<Buffer>
  decryptString(sealed: Uint8Array): Promise<string>
}

export interface DesktopClipboard {
  writeText(text: string): Promise<void>
}

export interface PowerMonitor {
  /** Seconds since the person last touched keyboard or pointer; infinity when the system cannot tell. */
  idleSeconds(): Promise<number>
  onResume(listener: () => void): Unsubscribe
  /** Given on Linux and macOS, when the system is about to shut down. */
  onShutdown(listener: () => void): Unsubscribe
}
