/*
 * Joins one app's record, paths and registry into a kernel context, builds the kernel from it and
 * connects it to the IPC channels. `initialize` has to succeed before `healthCheck`, `takeNewRoom`
 * or `nameChanged` is called, as they go through the `kernel` getter, which throws until then. One
 * shutdown plan spans the whole life: the context hands out its `stopIn`, and `dispose` runs it,
 * also when `initialize` fails.
 */
import { CodedError } from '../core/coded-error.ts'
import type { SwitchNotice } from '../core/records/app-records.ts'
import type { Session } from './app-kernel.ts'
import type { WorkspaceIpcRegistrar, WorkspaceIpcRouter } from './channels/ipc-router.ts'
import { workspaceChannelGroups } from './channels/workspace-channels.ts'
import type { KernelContext, KernelOptions } from './kernel/kernel-context.ts'
import { takeNewRoom } from './kernel/life-part.ts'
import { ShutdownPlan, type ShutdownReport } from './kernel/shutdown-plan.ts'
import { buildKernel, type KernelParts, type WorkspaceKernel } from './kernel/workspace-kernel.ts'
import type { WorkspacePaths } from './paths.ts'
import type { AppRecord } from './registry/app-record.ts'
import type { WorkspaceRegistry } from './registry/workspace-registry.ts'

export interface WorkspaceSessionOptions {
  record: AppRecord
  paths: WorkspacePaths
  registry: WorkspaceRegistry
  ipcRouter: WorkspaceIpcRouter
  kernelOptions: KernelOptions
  parts?: KernelParts
}

/** One open app: built once, checked once, ended once. */
export class WorkspaceSession implements Session {
  readonly record: AppRecord
  readonly ipcRegistrar: WorkspaceIpcRegistrar
  readonly context: KernelContext
  readonly #parts: KernelParts | undefined
  readonly #shutdownPlan = new ShutdownPlan()
  #kernel: WorkspaceKernel | null = null
  #disposal: Promise<ShutdownReport> | null = null

  constructor({ record, paths, registry, ipcRouter, kernelOptions, parts }: WorkspaceSessionOptions) {
    if (!record || !paths || !registry) {
      throw new CodedError('INVALID_ARGUMENT', 'Workspace kernel requires a registry-bound workspace')
    }
    this.record = record
    this.ipcRegistrar = ipcRouter.createRegistrar()
    // `record` is the value that `record.current` had at this moment; `appRecord` is the object it
    // was read from.
    this.context = {
      ...kernelOptions,
      appRecord: record,
      record: record.current,
      paths,
      registry,
      stopIn: this.#shutdownPlan.stopIn,
    }
    this.#parts = parts
  }

  get kernel(): WorkspaceKernel {
    if (!this.#kernel) throw new CodedError('SESSION_UNAVAILABLE', 'Workspace session is not initialized')
    return this.#kernel
  }

  /**
   * Unlike `kernel`, this may be read before `initialize`, and is then null.
   */
  get notice(): SwitchNotice | null {
    return this.#kernel?.openingNotice ?? null
  }

  async initialize(): Promise<this> {
    if (this.#disposal) throw new CodedError('SESSION_DISPOSED', 'Workspace session is disposed')
    if (this.#kernel) return this
    try {
      const kernel = await buildKernel(this.context, this.#parts)
      for (const register of workspaceChannelGroups) register(this.ipcRegistrar, kernel, this.context)
      // Stored only once all channel groups are registered, so a failure among them leaves
      // `kernel` throwing.
      this.#kernel = kernel
    } catch (error) {
      // Awaited first, so the caller sees the error only after the shut-down; a further
      // `initialize` then throws `SESSION_DISPOSED`.
      await this.dispose()
      throw error
    }
    return this
  }

  async healthCheck(): Promise<true> {
    const { life, runtime, app } = this.kernel
    // True here means that nothing was tested: no app is started when the runtime is not allowed
    // or its backend is unavailable.
    if (!life.runtimeAllowed || runtime.backendKind === 'unavailable') return true
    const status = await app.startApp()
    // Any other state means that the person has stopped or restarted the app meanwhile, which is no fault.
    if (status.state !== 'crashed') return true
    throw new CodedError('HEALTH_CHECK_FAILED', status.error ?? 'Workspace app failed its health check')
  }

  takeNewRoom(): Promise<boolean> {
    return takeNewRoom(this.kernel)
  }

  nameChanged(): void {
    this.kernel.collaboration.shareNames()
  }

  /**
   * Later calls get the promise of the first one, and so the same report. From that first call on,
   * `initialize` refuses.
   */
  dispose(): Promise<ShutdownReport> {
    // Starts in a later tick, so that a step which calls `dispose` again finds this promise stored.
    this.#disposal ??= Promise.resolve().then(() => this.#shutdownPlan.run())
    return this.#disposal
  }
}
