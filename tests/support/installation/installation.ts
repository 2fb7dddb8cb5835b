import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Browser, FrameLocator, Page } from 'playwright-core'
import { applyDesignPack } from '../../../host/assistant/design/apply-design-pack.ts'
import {
  bridgeMethods,
  type Channel,
  type ChannelArgument,
  type ChannelResults,
} from '../../../host/core/ipc/channels.ts'
import { type GlobalPaths, globalPaths, type WorkspacePaths } from '../../../host/workspaces/paths.ts'
import {
  type CreateOptions,
  WorkspaceRegistry,
} from '../../../host/workspaces/registry/workspace-registry.ts'
import { TestSurroundings } from '../../../platform/desktop/testing/test-surroundings.ts'
import { type Patience, until } from '../until.ts'
import { DIST } from '../world/places.ts'
import type { SecondNetwork } from '../world/second-network.ts'
import { shareUnpackedImage } from '../world/unpacked-image.ts'
import { writeTree } from '../write-tree.ts'
import { installTemplatePackages } from './installed-template.ts'
import { Keyring } from './keyring.ts'
import { NativeDialog } from './native-dialog.ts'
import { isAlive, processesWithHome, signalIfAlive } from './processes.ts'
import { StandInPrograms } from './stand-in-programs.ts'
import { connectToBrowser, loadedPage, openDebuggingPort } from './window-connection.ts'

const run = promisify(execFile)
const STARTING: Patience = { every: 50 }
const SHOWN_OUTPUT = 4000

export interface InstallationOptions {
  /** Added to the environment of every start. */
  environment?: NodeJS.ProcessEnv
  /** False: a computer on which no keyring runs, until `keyring.unlock()`. */
  keyring?: boolean
  /** What is started, when it is not the built application in `dist/`. */
  command?: string[]
  /** Where it runs, when that is not the world's own network. The test's `fetch` can't reach its app there. */
  network?: SecondNetwork
  /** The application's name, when it is to choose its usual data root and not be given a custom one. */
  usualDataRootOf?: string
}

export interface AppOptions extends CreateOptions {
  /** The whole source, in the template's place. Without a `package.json` nothing is installed. */
  files?: Record<string, string>
}

type CallArguments<C extends Channel> =
  undefined extends ChannelArgument<C> ? [argument?: ChannelArgument<C>] : [argument: ChannelArgument<C>]

/** Quorlin on a computer of its own (home, display, bus, keyring), and the person in front of it. */
export class Installation implements AsyncDisposable {
  /** Its home folder and environment; `tool` puts a shell script first on its search path. */
  readonly surroundings = new TestSurroundings()
  readonly paths: GlobalPaths
  readonly keyring = new Keyring(this.surroundings)
  readonly programs = new StandInPrograms(this.surroundings)
  /** Dialogs that are open and that `nextDialog` has not handed out. */
  readonly dialogs: NativeDialog[] = []
  /** Addresses that were given to the person's own browser and that `nextOpenedAddress` has not handed out. */
  readonly openedAddresses: string[] = []
  /** What the processes started by `launch` have printed. */
  output = ''
  readonly #slot: Disposable
  readonly #command: string[]
  readonly #network: SecondNetwork | undefined
  #pid: number | null = null
  #child: ChildProcess | null = null
  #browser: Browser | null = null
  #page: Page | null = null
  #disposal: Promise<void> | undefined

  static async create(slot: Disposable, options: InstallationOptions = {}): Promise<Installation> {
    const installation = new Installation(slot, options)
    try {
      await Promise.all([installation.surroundings.openDisplay(), installation.surroundings.openBus()])
      if (options.keyring !== false) await installation.keyring.unlock()
      return installation
    } catch (error) {
      await installation.dispose()
      throw error
    }
  }

  private constructor(
    slot: Disposable,
    { environment, command, network, usualDataRootOf }: InstallationOptions,
  ) {
    this.#slot = slot
    this.#command = command ?? [join(DIST, 'node'), join(DIST, 'host', 'main.mjs')]
    this.#network = network
    const own = this.surroundings.environment
    for (const name of ['NODE_TEST_CONTEXT', 'XDG_CACHE_HOME', 'QUORLIN_MSB_HOME']) delete own[name]
    this.paths = globalPaths(this.surroundings.path(usualDataRootOf ? `.config/${usualDataRootOf}` : 'data'))
    Object.assign(own, usualDataRootOf ? {} : { QUORLIN_DATA_DIR: this.paths.globalRoot }, environment)
    shareUnpackedImage(this.paths.microsandboxHome)
    openDebuggingPort(this.surroundings)
    this.programs.set('xdg-open', ([address]) => void this.openedAddresses.push(address!))
    this.programs.set('zenity', (words, ended) => {
      const dialog = new NativeDialog(words)
      this.dialogs.push(dialog)
      ended.addEventListener('abort', () => {
        if (this.dialogs.includes(dialog)) this.dialogs.splice(this.dialogs.indexOf(dialog), 1)
      })
      return dialog.answered
    })
  }

  /** The page of the real window. Each start has a new one. */
  get page(): Page {
    if (!this.#page) throw new Error('Quorlin has not been started')
    return this.#page
  }

  /** The open app's own page, in the preview. */
  get app(): FrameLocator {
    return this.page.frameLocator('iframe')
  }

  /** The main process. */
  get pid(): number {
    if (this.#pid === null) throw new Error('Quorlin has not been started')
    return this.#pid
  }

  /** The list of apps on disk. Change it only while Quorlin is not running. */
  get registry(): WorkspaceRegistry {
    const { globalRoot } = this.paths
    return new WorkspaceRegistry({
      globalRoot,
      templateDir: join(DIST, 'workspace-template'),
      applyDesignPack: (sourceDir, packId, starterDir) => applyDesignPack(sourceDir, packId, { starterDir }),
    })
  }

  /** An app from before the next start: the template, installed already. Without any, Quorlin greets a new person. */
  async addApp({ files, ...options }: AppOptions = {}): Promise<WorkspacePaths> {
    const { paths } = await this.registry.create(options)
    if (files) {
      for (const name of readdirSync(paths.sourceDir))
        rmSync(join(paths.sourceDir, name), { recursive: true })
      writeTree(paths.sourceDir, files)
    } else {
      await installTemplatePackages(paths, this.paths.microsandboxHome)
    }
    return paths
  }

  /** Starts Quorlin and waits for its page. */
  async start(environment?: NodeJS.ProcessEnv): Promise<Page> {
    this.launch(environment)
    return this.#connect()
  }

  /** Only starts the process: for a start that will fail, or a second one beside the first. */
  launch(environment: NodeJS.ProcessEnv = {}): ChildProcess {
    const [program, ...words] = [...(this.#network?.commandPrefix ?? []), ...this.#command]
    const child = spawn(program!, words, {
      cwd: this.surroundings.folder,
      env: { ...this.surroundings.environment, ...environment },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
      })
    }
    if (this.#pid === null || !isAlive(this.#pid)) {
      this.#child = child
      this.#pid = child.pid!
    }
    return child
  }

  /** An orderly end, as at a log-out. */
  quit(): Promise<number | null> {
    signalIfAlive(this.pid, 'SIGTERM')
    return this.ended()
  }

  /** `kill -9`, and the watchdog with it: nothing comes back before the next `start`. */
  async kill(): Promise<void> {
    for (const { pid, words } of processesWithHome(this.surroundings.folder)) {
      if (words.includes('--main-watchdog-worker')) signalIfAlive(pid, 'SIGKILL')
    }
    await this.crash()
  }

  /** `kill -9` of the main process alone: the watchdog will start another, for which `cameBack` waits. */
  async crash(): Promise<void> {
    signalIfAlive(this.pid, 'SIGKILL')
    await this.ended()
  }

  async restart(): Promise<Page> {
    await this.quit()
    return this.start()
  }

  /** Returns the exit status; null after a signal, or when the test has not started this process itself. */
  async ended(): Promise<number | null> {
    const child = this.#child?.pid === this.pid ? this.#child : null
    const hasEnded = () => (child ? (child.exitCode ?? child.signalCode) !== null : !isAlive(this.pid))
    await until('Quorlin to end', hasEnded, STARTING)
    return child?.exitCode ?? null
  }

  /** Waits for the page of a main process that the watchdog or an update has started in the last one's place. */
  async cameBack(): Promise<Page> {
    await this.ended()
    const findMain = () =>
      processesWithHome(this.surroundings.folder).find(({ words }) => words[1]?.endsWith('/main.mjs'))
    this.#pid = (await until('Quorlin to start again', findMain, STARTING)).pid
    return this.#connect()
  }

  /** Like `until`, but it fails as soon as the main process has ended, and then shows what that has printed. */
  until<T>(what: string, look: () => T | Promise<T>, patience?: Patience): ReturnType<typeof until<T>> {
    const lookWhileAlive = async () => {
      const wasAlive = isAlive(this.pid)
      const found = await look()
      if (!found && !wasAlive) throw new Error(`Quorlin has ended before: ${what}`)
      return found
    }
    return until(what, lookWhileAlive, patience).catch((error: Error) => {
      const dialogs = this.dialogs.map(({ title, text }) => `\nOpen dialog "${title}": ${text}`).join('')
      throw new Error(`${error.message}${dialogs}\n${this.output.slice(-SHOWN_OUTPUT)}`, { cause: error })
    })
  }

  /** Calls a channel through the page's bridge. A refusal is thrown, with its `code` and `message`. */
  async call<C extends Channel>(channel: C, ...argument: CallArguments<C>): Promise<ChannelResults[C]> {
    const method = Object.keys(bridgeMethods.invoke).find((name) => bridgeMethods.invoke[name] === channel)!
    const answer = await this.page.evaluate(
      ([name, values]) => Reflect.get(globalThis, 'quorlin')[name](...values),
      [method, argument] as [string, unknown[]],
    )
    if (answer.ok) return answer.value
    throw Object.assign(new Error(), answer)
  }

  /** Waits until the open app is live, and returns its address. Fails at once when it has crashed. */
  appIsLive(): Promise<string> {
    const look = async () => {
      // No answer comes while apps are switched or the page reloads.
      const status = await this.call('app-runtime-status').catch(() => null)
      if (status?.state === 'crashed') throw new Error(`The app has crashed: ${status.error}`)
      return status?.state === 'live' && status.url
    }
    return this.until('the app to be live', look, STARTING)
  }

  nextDialog(): Promise<NativeDialog> {
    return this.until('a dialog', () => this.dialogs.shift())
  }

  nextOpenedAddress(): Promise<string> {
    return this.until('an address to be opened', () => this.openedAddresses.shift())
  }

  /** Real keys and clicks, and questions about windows. Its answer is empty when it fails or finds nothing. */
  async xdotool(...words: string[]): Promise<string> {
    const { stdout } = await run('xdotool', words, { env: this.surroundings.environment }).catch(
      (error) => error,
    )
    return stdout.trim()
  }

  /** The whole screen as a PNG. A file below `/tmp` would go with the world. */
  async screenshot(file: string): Promise<void> {
    await run('import', ['-window', 'root', file], { env: this.surroundings.environment })
  }

  dispose(): Promise<void> {
    this.#disposal ??= this.#end()
    return this.#disposal
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.dispose()
  }

  async #connect(): Promise<Page> {
    await this.#browser?.close()
    this.#browser = null
    const look = async () => {
      // The browser of a killed main process answers for a moment longer, and then drops the connection.
      if (!this.#browser?.isConnected()) {
        this.#browser = await connectToBrowser(
          join(this.paths.globalRoot, 'desktop', 'browser'),
          this.#network,
        )
      }
      if (this.dialogs.some(({ title }) => /could not start/.test(title))) throw new Error('The start failed')
      return this.#browser && loadedPage(this.#browser)
    }
    this.#page = await this.until('the page of the window', look, STARTING)
    return this.#page
  }

  async #end(): Promise<void> {
    using _slot = this.#slot
    using _programs = this.programs
    for (const dialog of this.dialogs) dialog.cancel()
    if (this.#pid !== null) await this.kill()
    await this.#browser?.close()
    // A guest's supervisor removes its control groups when its host is gone, unless it is killed first.
    const sandboxes = join(this.paths.microsandboxHome, 'sandboxes')
    const isRunning = (name: string) => existsSync(join(sandboxes, name, 'running.json'))
    await until('the guests to end', () => !existsSync(sandboxes) || !readdirSync(sandboxes).some(isRunning))
    for (const { pid } of processesWithHome(this.surroundings.folder)) signalIfAlive(pid, 'SIGKILL')
    await this.surroundings.close()
  }
}
