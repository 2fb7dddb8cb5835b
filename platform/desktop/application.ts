/*
 * Carries an application through its life: default paths are worked out at construction, switches
 * are gathered until it is ready, and quitting runs in fixed steps. `quit` asks the before-quit
 * listeners, closes the windows, gives the will-quit listeners a limited time and exits; `exit`
 * skips all of that. Windows, outside programs and the instance lock are left to other objects,
 * while the ready promise and the quitting flag kept here decide what may still happen.
 */
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { findBrowser } from './browser/browser-launch.ts'
import type {
  ApplicationPaths,
  DesktopApplication,
  DesktopOptions,
  QuitEvent,
  Unsubscribe,
} from './desktop.ts'
import { DesktopError } from './desktop-error.ts'
import { Listeners } from './listeners.ts'
import type { ExternalTools } from './system/external-tools.ts'
import { InstanceLock } from './system/instance-lock.ts'

const WILL_QUIT_LIMIT_MS = 2000

/** What the windows do for the application as a whole. */
export interface ApplicationWindows {
  focus(): Promise<void>
  closeAll(): Promise<void>
  browserVersion(): string
}

export class DesktopProcess implements DesktopApplication {
  name: string
  readonly version: string
  readonly packaged: boolean
  readonly platform: NodeJS.Platform
  readonly paths: ApplicationPaths
  readonly engineVersion = process.versions.v8
  readonly executable = process.execPath
  /**
   * Starts with the script's path, since only the executable is cut off, so `relaunch` can pass it
   * on unchanged.
   */
  readonly launchArguments: readonly string[] = process.argv.slice(1)
  accessibilityEnabled = false
  #tools: ExternalTools
  #windows: ApplicationWindows
  #switches = new Map<string, string>()
  #ready: Promise<void> | undefined
  #isReady = false
  #quitting = false
  #lock: InstanceLock | undefined
  #secondInstance = new Listeners<[unknown]>()
  #beforeQuit = new Listeners<[QuitEvent]>()
  #willQuit = new Listeners()

  constructor(options: DesktopOptions, tools: ExternalTools, windows: ApplicationWindows) {
    this.name = options.name
    this.version = options.version
    this.packaged = options.packaged
    this.platform = options.platform ?? process.platform
    this.#tools = tools
    this.#windows = windows
    const { environment } = tools
    const home = environment.HOME || os.homedir()
    const applicationData = applicationDataFolder(this.platform, environment, home)
    this.paths = {
      applicationData,
      downloads: downloadsFolder(environment, home),
      resources: options.resourcesDirectory,
      data: path.join(applicationData, options.name),
    }
  }

  get frameworkVersion(): string {
    return this.#windows.browserVersion()
  }
  get isReady(): boolean {
    return this.#isReady
  }

  appendSwitch(name: string, value = ''): void {
    if (this.#isReady) throw new Error(`The switch ${name} comes too late: the desktop is ready`)
    this.#switches.set(name, value)
  }

  switchValue(name: string): string | undefined {
    return this.#switches.get(name)
  }

  /** `password-store` chooses our own storage's keyring; the browser itself keeps no secret there. */
  browserSwitches(): string[] {
    const given = [...this.#switches].filter(([name]) => name !== 'password-store')
    if (this.accessibilityEnabled) given.push(['force-renderer-accessibility', ''])
    // The browser looks for an X server unless the session names its kind.
    if (!this.#tools.environment.DISPLAY) given.push(['ozone-platform', 'wayland'])
    // For example, `ozone-platform` with `wayland` becomes `--ozone-platform=wayland`, while an
    // empty value leaves just `--force-renderer-accessibility`.
    return given.map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  }

  whenReady(): Promise<void> {
    // `#becomeReady` has no `await`, so its work is done before this returns: on success
    // `appendSwitch` throws from here on. A failure is kept too, and later calls reject with it.
    this.#ready ??= this.#becomeReady()
    return this.#ready
  }

  async requestSingleInstanceLock(data: unknown): Promise<boolean> {
    // Built on the first request with the data folder of that moment, so `paths.data` has to be
    // set before. One listener that returns false makes the callback's answer false; without
    // listeners it is true.
    this.#lock ??= new InstanceLock(
      this.paths.data,
      (heard) => !this.#secondInstance.tell(heard).includes(false),
    )
    return this.#lock.acquire(data)
  }

  async releaseSingleInstanceLock(): Promise<void> {
    await this.#lock?.release()
  }

  onSecondInstance(listener: (data: unknown) => unknown): Unsubscribe {
    return this.#secondInstance.add(listener)
  }

  onBeforeQuit(listener: (event: QuitEvent) => void): Unsubscribe {
    return this.#beforeQuit.add(listener)
  }

  onWillQuit(listener: () => void | Promise<void>): Unsubscribe {
    return this.#willQuit.add(listener)
  }

  quit(): void {
    if (this.#quitting) return
    let prevented = false
    this.#beforeQuit.tell({
      preventDefault: () => {
        prevented = true
      },
    })
    // A listener may have called `quit` itself, and that inner call is then already ending the
    // application. When prevented, the flag stays false, so a later `quit` asks again.
    if (prevented || this.#quitting) return
    this.#quitting = true
    this.#end().catch((error) => {
      console.error(error)
      this.exit(1)
    })
  }

  exit(status: number): never {
    process.exit(status)
  }

  /**
   * Only prepares the new start; this process runs on until something else ends it. The command
   * travels as separate arguments, so spaces in its paths survive the shell.
   */
  relaunch(): void {
    // The shell waits for the end of its input, which is the end of this process, and only then becomes the application.
    const waiter = spawn(
      '/bin/sh',
      ['-c', 'read -r _; exec "$@" </dev/null', 'sh', this.executable, ...this.launchArguments],
      {
        detached: true,
        stdio: ['pipe', 'inherit', 'inherit'],
        env: this.#tools.environment,
      },
    )
    waiter.on('error', (error) => console.error(error))
    waiter.unref()
  }

  focus(): Promise<void> {
    return this.#windows.focus()
  }

  setAccessibilityEnabled(enabled: boolean): void {
    this.accessibilityEnabled = enabled
  }

  /** Only macOS has a dock, and this layer has no window there. */
  setDockIcon(_path: string): void {}

  async #becomeReady(): Promise<void> {
    const { DISPLAY, WAYLAND_DISPLAY } = this.#tools.environment
    if (!DISPLAY && !WAYLAND_DISPLAY) {
      throw new DesktopError('NO_DISPLAY', 'Quorlin needs a graphical session to open its window.')
    }
    // Called only for its error when no browser is installed; `#isReady` then stays false.
    findBrowser(this.#tools)
    this.#isReady = true
  }

  async #end(): Promise<void> {
    await this.#windows.closeAll()
    // `allSettled` counts a rejected promise as done, so the status stays 0. Work that needs 5 s
    // is cut off by the exit after 2 s.
    const told = Promise.allSettled(this.#willQuit.tell())
    const limit = new Promise((resolve) => setTimeout(resolve, WILL_QUIT_LIMIT_MS))
    await Promise.race([told, limit])
    this.exit(0)
  }
}

function applicationDataFolder(
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
  home: string,
): string {
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support')
  if (platform === 'win32') return environment.APPDATA || path.join(home, 'AppData', 'Roaming')
  // With `||` an empty variable counts as unset. For the home `/home/a` the result is then
  // `/home/a/.config`.
  return environment.XDG_CONFIG_HOME || path.join(home, '.config')
}

/** The person may have moved or translated the folder; `user-dirs.dirs` then names it. */
function downloadsFolder(environment: NodeJS.ProcessEnv, home: string): string {
  const notes = path.join(environment.XDG_CONFIG_HOME || path.join(home, '.config'), 'user-dirs.dirs')
  try {
    // The `m` flag finds the entry at the start of any line; one behind a `#` does not match.
    const noted = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(notes, 'utf8'))?.[1]
    // With the home `/home/a`, `$HOME/Files` becomes `/home/a/Files`; the lookahead leaves a name
    // such as `$HOMEWORK` alone.
    if (noted) return noted.replace(/^\$HOME(?=\/|$)/, home)
  } catch {
    // Without that file it has its usual name.
  }
  return path.join(home, 'Downloads')
}
