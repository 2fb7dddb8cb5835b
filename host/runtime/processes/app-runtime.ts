import { EventEmitter } from 'node:events'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  type AppRuntimeConfig,
  appRuntimeUrls,
  guestCwdToProjectPath,
  loadAppRuntimeConfig,
} from '../../core/app-config/app-runtime-config.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import type { AppProcessStatus } from '../../core/records/runtime-records.ts'
import { ExecutionLogBuffer } from '../backend/execution-log-buffer.ts'
import {
  type ExecutionBackend,
  ExecutionContractError,
  type ExecutionHandle,
  type ExecutionLogEntry,
  type ExecutionResult,
  type PublishedEndpoint,
  requireExecutionBackend,
} from '../contract/execution-contract.ts'
import type { ReadinessGate } from '../setup/runtime-setup.ts'
import { probeHttpHealth } from './http-health.ts'

type Environment = Record<string, string>
export type IntegrationEnvironment =
  Environment | ((config: AppRuntimeConfig) => Environment | Promise<Environment>)

export interface AppRuntimeOptions {
  backend: ExecutionBackend
  appRoot: string
  maxLogBytes?: number
  maxLogEntries?: number
  loadConfig?: (appRoot: string) => Promise<AppRuntimeConfig>
  healthCheck?: typeof probeHttpHealth
  readiness?: ReadinessGate | null
  integrationEnv?: IntegrationEnvironment
  sourceSignature?: () => string | Promise<string>
}

/** Output brings the next health probe forward, but only so often: a server may log every probe that it fails. */
const MAX_EARLY_PROBES = 5
const AFTER_OUTPUT_MS = 20

/** What the server's process is and was. */
export type ServerStatus = Omit<AppProcessStatus, 'state' | 'revision' | 'changedAt' | 'error'>

const CLEARED = {
  pid: null,
  command: null,
  port: null,
  previewUrl: null,
  healthUrl: null,
  readyAt: null,
  stoppedAt: null,
  exitCode: null,
  signal: null,
} satisfies Partial<ServerStatus>

const now = () => new Date().toISOString()

function exitReason({ error, exitCode, signal }: ExecutionResult): string {
  if (error) return error
  return Number.isInteger(exitCode) ? `exit code ${exitCode}` : `signal ${signal ?? 'unknown'}`
}

const endOf = ({ exitCode, signal, finishedAt }: ExecutionResult) => ({
  pid: null,
  exitCode: Number.isInteger(exitCode) ? exitCode : null,
  signal: signal ?? null,
  stoppedAt: finishedAt ?? now(),
})

const exitError = (result: ExecutionResult) => `App process exited unexpectedly (${exitReason(result)})`

/**
 * The generated app's server: started in the guest, known to answer, stopped. There is one at most; whoever starts and
 * stops it does so one call after the other. `ended` tells of an end that nobody has asked for, with the error unless
 * the guest was taken away.
 */
export class AppRuntime extends EventEmitter<{ ended: [error: string | null]; log: [ExecutionLogEntry] }> {
  readonly #backend: ExecutionBackend
  readonly #appRoot: string
  readonly #options: AppRuntimeOptions
  readonly #logs: ExecutionLogBuffer
  #status: ServerStatus = {
    configPath: null,
    configExists: false,
    host: '127.0.0.1',
    startedAt: null,
    ...CLEARED,
  }
  /** The server's source as it was when the latest start began. */
  startedSource = ''
  config: AppRuntimeConfig | null = null
  #server: ExecutionHandle | null = null

  constructor(options: AppRuntimeOptions) {
    super()
    this.#backend = requireExecutionBackend(options.backend)
    if (!options.appRoot) throw new CodedError('INVALID_ARGUMENT', 'AppRuntime requires appRoot')
    this.#appRoot = resolve(options.appRoot)
    this.#options = options
    this.#logs = new ExecutionLogBuffer({ maxBytes: options.maxLogBytes, maxEntries: options.maxLogEntries })
  }

  status(): ServerStatus {
    const { command } = this.#status
    return { ...this.#status, command: command && [...command] }
  }

  logs(options?: { after?: number; limit?: number }): ExecutionLogEntry[] {
    return this.#logs.list(options)
  }

  /** Answers the app's address once the app answers. After a failure or an abort nothing of the server is left. */
  async start(signal: AbortSignal): Promise<string> {
    signal.throwIfAborted()
    this.#options.readiness?.assertReady('Instance app start')
    // One that could not be stopped holds the app's port.
    await this.stop()
    this.#update({ ...CLEARED, startedAt: now() })
    try {
      const server = await this.#spawn(signal)
      await this.#answer(server, signal)
      this.#update({ readyAt: now() })
      return this.#status.previewUrl!
    } catch (error) {
      await this.stop().catch((stopError) =>
        this.#logs.append('stderr', `Could not stop failed app handle: ${errorMessage(stopError)}\n`),
      )
      signal.throwIfAborted()
      throw new CodedError('APP_START_FAILED', errorMessage(error), { cause: error })
    }
  }

  async stop(): Promise<void> {
    const server = this.#server
    if (!server) return
    this.#server = null
    try {
      await this.#backend.stopApp(server)
      this.#update(endOf(await server.result))
    } catch (error) {
      this.#server = server
      throw error
    }
  }

  #update(fields: Partial<ServerStatus>): void {
    this.#status = { ...this.#status, ...fields }
  }

  async #spawn(signal: AbortSignal): Promise<ExecutionHandle> {
    const { loadConfig = loadAppRuntimeConfig, integrationEnv = {}, sourceSignature } = this.#options
    // A large source is read for long, and a start that was called off must not wait for that.
    this.startedSource = (await untilAborted(Promise.resolve(sourceSignature?.()), signal)) ?? ''
    const config = await loadConfig(this.#appRoot)
    this.config = config
    const integration = typeof integrationEnv === 'function' ? await integrationEnv(config) : integrationEnv
    signal.throwIfAborted()
    const { app } = config
    const server = this.#backend.spawnApp(app.command, {
      cwd: guestCwdToProjectPath(app.cwd),
      env: {
        ...app.env,
        HOST: '0.0.0.0',
        PORT: String(app.guestPort),
        APP_ROOT: '/workspace',
        APP_DATA_DIR: '/state',
        QUORLIN_APP_DATA_DIR: '/state',
        ...integration,
      },
      guestPort: app.guestPort,
      source: 'app',
      stopTimeoutMs: app.stopTimeoutMs,
    })
    this.#server = server
    server.on('log', (entry) => this.emit('log', this.#logs.adopt(entry, 'app')))
    const started = await untilAborted(server.started, signal)
    const status = server.getStatus()
    const endpoint: PublishedEndpoint | null =
      server.publishedEndpoint ?? started.publishedEndpoint ?? status.publishedEndpoint
    if (!endpoint) {
      throw new ExecutionContractError('Execution backend started the app without a published endpoint')
    }
    this.#update({
      pid: started.processId ?? status.processId,
      command: [...app.command],
      configPath: config.configPath,
      configExists: config.exists,
      host: endpoint.host,
      port: endpoint.port,
      ...appRuntimeUrls(config, endpoint),
    })
    return server
  }

  /** Fails when the server ends first. From its first answer on, its end is an event. */
  async #answer(server: ExecutionHandle, signal: AbortSignal): Promise<void> {
    const ended = new AbortController()
    let isReady = false
    void server.result.then((result) => {
      if (this.#server !== server) return
      if (!isReady) return ended.abort(new CodedError('APP_EXITED', exitError(result)))
      this.#server = null
      this.#update(endOf(result))
      this.emit('ended', result.status === 'stopped' ? null : exitError(result))
    })
    await this.#probe(server, AbortSignal.any([signal, ended.signal]))
    ended.signal.throwIfAborted()
    isReady = true
  }

  async #probe(server: ExecutionHandle, signal: AbortSignal): Promise<void> {
    const { healthCheck = probeHttpHealth } = this.#options
    const { readyTimeoutMs, healthIntervalMs, healthRequestTimeoutMs } = this.config!.app
    const healthUrl = this.#status.healthUrl!
    const deadline = performance.now() + readyTimeoutMs
    let earlyProbes = 0
    while (performance.now() < deadline) {
      const answers = await healthCheck(healthUrl, { signal, timeoutMs: healthRequestTimeoutMs }).catch(
        () => false,
      )
      signal.throwIfAborted()
      if (answers) return
      const pause = Math.min(healthIntervalMs, deadline - performance.now())
      if (pause <= 0) continue
      const endedEarly = await this.#pause(pause, signal, earlyProbes < MAX_EARLY_PROBES ? server : null)
      if (endedEarly) earlyProbes++
    }
    throw new CodedError(
      'BOOT_TIMEOUT',
      `App did not become ready at ${healthUrl} within ${readyTimeoutMs}ms`,
    )
  }

  /** Waits for the next probe. True when output of `server` cut the wait short: it may be ready now. */
  async #pause(longest: number, signal: AbortSignal, server: ExecutionHandle | null): Promise<boolean> {
    const output = new AbortController()
    const onOutput = () => output.abort()
    server?.once('log', onOutput)
    try {
      await sleep(longest, undefined, { signal: AbortSignal.any([signal, output.signal]) })
      return false
    } catch {
      signal.throwIfAborted()
      await sleep(AFTER_OUTPUT_MS)
      return true
    } finally {
      server?.off('log', onOutput)
    }
  }
}
