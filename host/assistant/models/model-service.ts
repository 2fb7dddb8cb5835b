import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Observation } from '../../app/host.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { errorMessage, userError } from '../../core/coded-error.ts'
import type { AuthStatus, ModelInfo, ProviderStatus } from '../../core/records/assistant-records.ts'
import { CliInstallation, type CliInstallationOptions, type SetupTask } from '../engines/cli-installation.ts'
import { logoutCli, type SignInTask, signInWithCli } from '../engines/cli-sign-in.ts'
import { type AuthMode, type EngineLaunch, NOT_CONNECTED, type ProviderId } from '../engines/engine.ts'
import { ENGINES, PROVIDER_IDS } from '../engines/engine-catalog.ts'
import { type AgentPaths, agentPaths } from './agent-paths.ts'
import { type AuthModes, openAuthModes } from './auth-modes.ts'
import { type EngineAccountOptions, engineAccount } from './engine-accounts.ts'
import type { ProviderCredentialStore } from './provider-credentials.ts'
import { blockedReasonOf, providerStatus } from './provider-status.ts'

const SECOND_LOOK_MS = 30_000

export interface ModelServiceOptions extends CliInstallationOptions {
  globalRoot: string
  credentials: ProviderCredentialStore
  onDiagnostic(observation: Observation): void
  appVersion?: string
  userHome?: string
  modelEndpoint?: string
  secondLookMs?: number
}

interface Provider {
  status: ProviderStatus
  models: ModelInfo[]
}

/** The one owner of the engines in this process: installs them, signs them in and out, and knows their models. */
export class ModelService {
  readonly paths: AgentPaths
  /** The first discovery pass, which begins with the service. Until it ends, nothing is listed. Never rejects. */
  readonly discovered: Promise<void>

  readonly #accounts: EngineAccountOptions
  readonly #clientVersion: string
  readonly #onDiagnostic: ModelServiceOptions['onDiagnostic']
  readonly #modes: AuthModes
  readonly #installation: CliInstallation
  readonly #passes = new SerialQueue()
  readonly #listeners = new Set<() => void>()
  readonly #updating = new Map<ProviderId, string>()
  readonly #lifetime = new AbortController()
  readonly #updates: Promise<void>
  #providers: Provider[] = []
  #setup: Promise<unknown> | null = null

  constructor(options: ModelServiceOptions) {
    const { credentials, onDiagnostic, modelEndpoint, appVersion = '0.0.0', userHome = homedir() } = options
    const paths = agentPaths(options.globalRoot)
    for (const folder of [paths.skillsDir, paths.engineDir, paths.accountsDir]) {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
    }
    this.paths = paths
    this.#accounts = { paths, credentials, userHome, modelEndpoint }
    this.#clientVersion = appVersion
    this.#onDiagnostic = onDiagnostic
    this.#modes = openAuthModes(paths.authModesPath, ({ path, backupPath, error }) =>
      onDiagnostic({
        kind: 'auth',
        operation: 'load',
        level: 'error',
        message: `Saved provider connections were damaged and set aside as ${basename(backupPath)}; connect again.`,
        detail: { path, backupPath, error: errorMessage(error) },
      }),
    )
    this.#installation = new CliInstallation(paths.engineDir, options)
    this.discovered = this.refresh()
    // Only the end of the service cuts the wait short.
    this.#lookAgain(options.secondLookMs ?? SECOND_LOOK_MS).catch(() => {})
    this.#updates = this.discovered.then(async () => {
      for (const provider of PROVIDER_IDS) await this.#updateEarlierVersion(provider)
    })
  }

  models(): ModelInfo[] {
    return this.#providers.flatMap(({ models }) => models)
  }

  status(): AuthStatus {
    const providers = this.#providers.map(({ status }) => {
      const updating = this.#updating.get(status.id)
      return updating ? { ...status, updating } : status
    })
    return { providers }
  }

  /** Calls the listener whenever the models or the status may have changed; returns how to stop that. */
  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Runs a discovery pass of its own, after those that were asked for earlier. */
  refresh(): Promise<void> {
    return this.#passes.run(async () => {
      this.#providers = await Promise.all(PROVIDER_IDS.map((provider) => this.#discover(provider)))
      this.#changed()
    })
  }

  install(provider: ProviderId, task: SetupTask): Promise<void> {
    return this.#setUp(() => this.#ensure(provider, this.#whileAlive(task)))
  }

  /** Signs in with a subscription, unless the engine has one already. A stored API key stays stored. */
  connect(provider: ProviderId, request: SignInTask): Promise<void> {
    return this.#setUp(async () => {
      const task = this.#whileAlive(request)
      const launch = await this.#ensure(provider, task)
      const signedIn = async () => (await ENGINES[provider].inspect('oauth', launch, task.signal)).connected
      if (!(await signedIn())) {
        await signInWithCli(ENGINES[provider], launch, task)
        if (!(await signedIn())) {
          throw userError(
            'CLI_LOGIN_FAILED',
            'Sign-in could not be verified. Try again; no API billing was selected.',
          )
        }
      }
      task.signal.throwIfAborted()
      this.#modes.set(provider, 'oauth')
    })
  }

  disconnect(provider: ProviderId): Promise<void> {
    return this.#setUp(async () => {
      if (this.#modes.get(provider) === 'api_key') {
        // No engine has stored the key, so there is nothing to sign out of.
        await this.#accounts.credentials.remove(provider)
        this.#modes.set(provider, 'oauth')
      } else if (this.#installation.has(provider)) {
        await logoutCli(ENGINES[provider], await this.#launchIn(provider, 'oauth'))
      }
    })
  }

  async setApiKey(provider: ProviderId, key: string): Promise<void> {
    await this.#accounts.credentials.setApiKey(provider, key)
    this.#modes.set(provider, 'api_key')
    await this.refresh()
  }

  /** What starts a connected provider's engine in a conversation's folder. */
  async launch(provider: ProviderId, cwd: string): Promise<EngineLaunch> {
    await this.discovered
    if (!this.#providers.some(({ status }) => status.id === provider && status.configured)) {
      throw userError('NO_MODEL_PROVIDER', 'Connect this provider before sending')
    }
    return { ...(await this.#launchIn(provider, this.#modes.get(provider))), cwd }
  }

  /** Ends the processes of discovery and set-up, which would outlive the application, and waits for key writes. */
  async dispose(): Promise<void> {
    this.#listeners.clear()
    this.#lifetime.abort()
    await Promise.allSettled([this.#setup, this.#updates, this.#passes.settled()])
    await this.#accounts.credentials.flush()
  }

  /** While the computer is busy starting up, an engine may answer too late. Those that did answer are left alone. */
  async #lookAgain(afterMs: number): Promise<void> {
    await this.discovered
    await sleep(afterMs, undefined, { signal: this.#lifetime.signal, ref: false })
    await this.#passes.run(async () => {
      for (const [index, { status }] of this.#providers.entries()) {
        if (!status.blockedReason) continue
        this.#providers = this.#providers.with(index, await this.#discover(status.id))
        this.#changed()
      }
    })
  }

  async #discover(provider: ProviderId): Promise<Provider> {
    const { signal } = this.#lifetime
    const mode = this.#modes.get(provider)
    const installed = this.#installation.has(provider)
    try {
      const { connected, models } = installed
        ? await ENGINES[provider].inspect(mode, await this.#launchIn(provider, mode), signal)
        : NOT_CONNECTED
      return { status: providerStatus(provider, { mode, installed, connected }), models }
    } catch (error) {
      this.#warn('model-catalog', `Could not inspect the official ${provider} engine`, error)
      const blockedReason = blockedReasonOf(error)
      return {
        status: providerStatus(provider, {
          mode,
          // A damaged engine counts as none: then the person is offered to install it.
          installed: installed && !this.#installation.canRepair(provider, error),
          connected: false,
          blockedReason,
        }),
        models: [],
      }
    }
  }

  async #launchIn(provider: ProviderId, mode: AuthMode): Promise<EngineLaunch> {
    const account = await engineAccount(provider, mode, this.#accounts)
    const executable = await this.#installation.resolve(provider, account.env, this.#lifetime.signal)
    return { ...account, executable, cwd: this.paths.engineDir, clientVersion: this.#clientVersion }
  }

  async #ensure(provider: ProviderId, task: SetupTask): Promise<EngineLaunch> {
    const { env } = await engineAccount(provider, 'oauth', this.#accounts)
    const executable = await this.#installation.ensure(provider, env, task)
    return { env, executable, cwd: this.paths.engineDir, clientVersion: this.#clientVersion }
  }

  async #setUp(step: () => Promise<unknown>): Promise<void> {
    if (this.#setup) throw userError('OPERATION_IN_PROGRESS', 'Provider setup is already in progress.')
    this.#setup = step()
    try {
      await this.#setup
    } finally {
      this.#setup = null
    }
    await this.refresh()
  }

  /** After an update of the application, whoever had an engine gets the release that is pinned now. */
  async #updateEarlierVersion(provider: ProviderId): Promise<void> {
    const onProgress = (text: string) => {
      this.#updating.set(provider, text)
      this.#changed()
    }
    try {
      if (this.#installation.has(provider) || !(await this.#installation.hasEarlierVersion(provider))) return
      onProgress(`Updating ${ENGINES[provider].name}…`)
      await this.install(provider, { signal: this.#lifetime.signal, onProgress })
    } catch (error) {
      this.#warn('engine-update', `Could not update the official ${provider} engine`, error)
    }
    if (this.#updating.delete(provider)) this.#changed()
  }

  #whileAlive<T extends SetupTask>(task: T): T {
    return { ...task, signal: AbortSignal.any([task.signal, this.#lifetime.signal]) }
  }

  #warn(kind: string, message: string, error: unknown): void {
    if (this.#lifetime.signal.aborted) return
    this.#onDiagnostic({ kind, level: 'warn', message, detail: { error: errorMessage(error) } })
  }

  #changed(): void {
    for (const listener of this.#listeners) listener()
  }
}
