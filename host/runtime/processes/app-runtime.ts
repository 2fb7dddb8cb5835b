import { EventEmitter } from 'node:events'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  type AppRuntimeConfig,
  appRuntimeUrls,
  guestCwdToProjectPath,
  loadAppRuntimeConfig,
} from '../../core/app-config/app-runtime-config.ts'
import { abortError, CodedError, errorMessage, isAbortError } from '../../core/coded-error.ts'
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

/** One start of the app's server. Once a later start or a stop has superseded it, it no longer changes the status. */
interface Run {
  generation: number
  readiness: AbortController
}

/** Output brings the next health probe forward, but only so often: a server may log every probe that it fails. */
const MAX_EARLY_PROBES = 5
const AFTER_OUTPUT_MS = 20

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
  error: null,
} satisfies Partial<AppProcessStatus>

const now = () => new Date().toISOString()

function exitReason({ error, exitCode, signal }: ExecutionResult): string {
  if (error) return error
  return Number.isInteger(exitCode) ? `exit code ${exitCode}` : `signal ${signal ?? 'unknown'}`
}

/** The generated app's server: started in the guest, known to answer, stopped. */
export class AppRuntime extends EventEmitter<{ status: [AppProcessStatus]; log: [ExecutionLogEntry] }> {
  readonly #backend: ExecutionBackend
  readonly #appRoot: string
  readonly #options: AppRuntimeOptions
  readonly #logs: ExecutionLogBuffer
  #status: AppProcessStatus = {
    state: 'stopped',
    revision: 0,
    changedAt: now(),
    configPath: null,
    configExists: false,
    host: '127.0.0.1',
    startedAt: null,
    ...CLEARED,
  }
  /** The server's source as it was when the latest start began. */
  startedSource = ''
  config: AppRuntimeConfig | null = null
  #generation = 0
  #stopRequested = false
  #handle: ExecutionHandle | null = null
  #readiness: AbortController | null = null
  #starting: Promise<AppProcessStatus> | null = null
  #stopping: Promise<AppProcessStatus> | null = null

  constructor(options: AppRuntimeOptions) {
    super()
    this.#backend = requireExecutionBackend(options.backend)
    if (!options.appRoot) throw new CodedError('INVALID_ARGUMENT', 'AppRuntime requires appRoot')
    this.#appRoot = resolve(options.appRoot)
    this.#options = options
    this.#logs = new ExecutionLogBuffer({ maxBytes: options.maxLogBytes, maxEntries: options.maxLogEntries })
  }

  status(): AppProcessStatus {
    const { command } = this.#status
    return { ...this.#status, command: command && [...command] }
  }

  logs(options?: { after?: number; limit?: number }): ExecutionLogEntry[] {
    return this.#logs.list(options)
  }

  start(): Promise<AppProcessStatus> {
    const { state } = this.#status
    if (state === 'running') return Promise.resolve(this.status())
    if (state === 'starting' && this.#starting) return this.#starting
    if (state === 'stopping' && this.#stopping) return this.#stopping.then(() => this.start())
    const starting = this.#start()
    this.#starting = starting
    const forget = () => {
      if (this.#starting === starting) this.#starting = null
    }
    starting.then(forget, forget)
    return starting
  }

  stop(): Promise<AppProcessStatus> {
    this.#stopRequested = true
    if (this.#status.state === 'stopped' && !this.#handle) return Promise.resolve(this.status())
    if (this.#stopping) return this.#stopping
    const stopping = this.#stop()
    this.#stopping = stopping
    const forget = () => {
      if (this.#stopping === stopping) this.#stopping = null
    }
    stopping.then(forget, forget)
    return stopping
  }

  async restart(): Promise<AppProcessStatus> {
    const starting = this.#starting
    await this.stop()
    await starting?.catch(() => {
      // That start was overtaken; the one below tells how the app fares.
    })
    return this.start()
  }

  dispose(): Promise<AppProcessStatus> {
    return this.stop()
  }

  #move(state: AppProcessStatus['state'], fields: Partial<AppProcessStatus> = {}): void {
    this.#status = {
      ...this.#status,
      ...fields,
      state,
      revision: this.#status.revision + 1,
      changedAt: now(),
    }
    this.emit('status', this.status())
  }

  #isOvertaken(run: Run, handle?: ExecutionHandle): boolean {
    if (this.#stopRequested || this.#generation !== run.generation) return true
    return handle !== undefined && this.#handle !== handle
  }

  async #start(): Promise<AppProcessStatus> {
    try {
      this.#options.readiness?.assertReady('Instance app start')
    } catch (error) {
      this.#move('failed', { pid: null, error: errorMessage(error), stoppedAt: now() })
      throw error
    }
    const run: Run = { generation: ++this.#generation, readiness: new AbortController() }
    this.#stopRequested = false
    this.#readiness = run.readiness
    this.#move('starting', { ...CLEARED, startedAt: now() })
    let handle: ExecutionHandle | undefined
    try {
      handle = await this.#spawn(run)
      if (handle) await this.#becomeReady(run, handle)
    } catch (error) {
      if (!this.#isOvertaken(run) && this.#status.state !== 'stopping' && this.#status.state !== 'stopped') {
        await this.#fail(run, error)
      }
    } finally {
      if (this.#generation === run.generation) this.#readiness = null
    }
    return this.status()
  }

  async #spawn(run: Run): Promise<ExecutionHandle | undefined> {
    const signature = await this.#options.sourceSignature?.()
    if (this.#isOvertaken(run)) return
    this.startedSource = signature ?? ''
    const { loadConfig = loadAppRuntimeConfig, integrationEnv = {} } = this.#options
    const config = await loadConfig(this.#appRoot)
    this.config = config
    if (this.#isOvertaken(run)) return
    const integration = typeof integrationEnv === 'function' ? await integrationEnv(config) : integrationEnv
    if (this.#isOvertaken(run)) return
    const { app } = config
    const handle = this.#backend.spawnApp(app.command, {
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
    this.#handle = handle
    this.#watch(run, handle)
    const started = await handle.started
    if (this.#isOvertaken(run, handle)) return
    const status = handle.getStatus()
    const endpoint: PublishedEndpoint | null =
      handle.publishedEndpoint ?? started.publishedEndpoint ?? status.publishedEndpoint
    if (!endpoint) {
      throw new ExecutionContractError('Execution backend started the app without a published endpoint')
    }
    this.#move('starting', {
      pid: started.processId ?? status.processId,
      command: [...app.command],
      configPath: config.configPath,
      configExists: config.exists,
      host: endpoint.host,
      port: endpoint.port,
      ...appRuntimeUrls(config, endpoint),
    })
    return handle
  }

  async #becomeReady(run: Run, handle: ExecutionHandle): Promise<void> {
    const { healthCheck = probeHttpHealth } = this.#options
    const { signal } = run.readiness
    const { readyTimeoutMs, healthIntervalMs, healthRequestTimeoutMs } = this.config!.app
    const healthUrl = this.#status.healthUrl!
    const deadline = performance.now() + readyTimeoutMs
    let earlyProbes = 0
    while (performance.now() < deadline) {
      if (signal.aborted || this.#isOvertaken(run)) throw abortError('App readiness check was canceled')
      if (this.#handle !== handle || this.#status.state === 'failed') {
        throw new CodedError('APP_EXITED', this.#status.error ?? 'App process exited before becoming ready')
      }
      if (await this.#answers(healthCheck(healthUrl, { signal, timeoutMs: healthRequestTimeoutMs }))) {
        if (!this.#isOvertaken(run, handle)) this.#move('running', { readyAt: now(), error: null })
        return
      }
      const pause = Math.min(healthIntervalMs, deadline - performance.now())
      if (pause <= 0) continue
      const endedEarly = await this.#pause(pause, signal, earlyProbes < MAX_EARLY_PROBES ? handle : null)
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
      // An aborted start is noticed before the next probe.
      if (!signal.aborted) await sleep(AFTER_OUTPUT_MS)
      return true
    } finally {
      server?.off('log', onOutput)
    }
  }

  async #answers(probe: Promise<boolean>): Promise<boolean> {
    try {
      return await probe
    } catch (error) {
      if (isAbortError(error)) throw error
      return false
    }
  }

  async #fail(run: Run, cause: unknown): Promise<void> {
    const handle = this.#handle
    if (handle) {
      try {
        await this.#backend.stopApp(handle)
        await handle.result
      } catch (error) {
        this.#logs.append('stderr', `Could not stop failed app handle: ${errorMessage(error)}\n`)
      }
    }
    // Whoever stopped the app meanwhile is not told that it crashed.
    if (this.#isOvertaken(run)) return
    const error = errorMessage(cause)
    this.#move('failed', { pid: null, error, stoppedAt: now() })
    throw new CodedError('APP_START_FAILED', error, { cause })
  }

  #watch(run: Run, handle: ExecutionHandle): void {
    handle.on('log', (entry) => this.emit('log', this.#logs.adopt(entry, 'app')))
    handle.result.then(
      (result) => this.#exited(run, handle, result),
      (error) => {
        if (this.#handle !== handle || this.#generation !== run.generation || this.#stopRequested) return
        this.#handle = null
        this.#move('failed', { pid: null, error: errorMessage(error), stoppedAt: now() })
      },
    )
  }

  #exited(run: Run, handle: ExecutionHandle, result: ExecutionResult): void {
    if (this.#handle !== handle || this.#generation !== run.generation) return
    this.#handle = null
    const { state } = this.#status
    const end: Partial<AppProcessStatus> = {
      pid: null,
      exitCode: Number.isInteger(result.exitCode) ? result.exitCode : null,
      signal: result.signal ?? null,
      stoppedAt: result.finishedAt ?? now(),
    }
    if (state === 'stopping') Object.assign(this.#status, end)
    else if (this.#stopRequested || result.status === 'stopped')
      this.#move('stopped', { ...end, error: null })
    else if (state !== 'failed') {
      this.#move('failed', { ...end, error: `App process exited unexpectedly (${exitReason(result)})` })
    }
  }

  async #stop(): Promise<AppProcessStatus> {
    this.#readiness?.abort()
    this.#move('stopping', { error: null })
    const handle = this.#handle
    if (handle) {
      await this.#backend.stopApp(handle)
      await handle.result
    }
    if (this.#status.state === 'stopping') {
      this.#handle = null
      this.#move('stopped', { pid: null, stoppedAt: now(), error: null })
    }
    return this.status()
  }
}
