import { CodedError } from '../core/coded-error.ts'
import type { WorkspaceRecord } from '../core/records/app-records.ts'
import type { Session } from './app-kernel.ts'
import type { WorkspaceIpcRegistrar, WorkspaceIpcRouter } from './channels/ipc-router.ts'
import { workspaceParts } from './kernel/build-order.ts'
import { type KernelOptions, WorkspaceKernel, type WorkspacePart } from './kernel/workspace-kernel.ts'
import type { WorkspacePaths } from './paths.ts'
import type { WorkspaceRegistry } from './registry/workspace-registry.ts'

export interface WorkspaceSessionOptions {
  record: WorkspaceRecord
  paths: WorkspacePaths
  registry: WorkspaceRegistry
  ipcRouter: WorkspaceIpcRouter
  kernelOptions: KernelOptions
  parts?: readonly WorkspacePart[]
}

/** One open app: built once, checked once, ended once. */
export class WorkspaceSession implements Session {
  readonly record: WorkspaceRecord
  readonly ipcRegistrar: WorkspaceIpcRegistrar
  readonly kernel: WorkspaceKernel
  #initialized = false
  #disposal: ReturnType<WorkspaceKernel['shutdown']> | null = null

  constructor({
    record,
    paths,
    registry,
    ipcRouter,
    kernelOptions,
    parts = workspaceParts,
  }: WorkspaceSessionOptions) {
    this.record = record
    this.ipcRegistrar = ipcRouter.createRegistrar()
    this.kernel = new WorkspaceKernel(
      { ...kernelOptions, record, paths, registry, ipc: this.ipcRegistrar },
      parts,
    )
  }

  async initialize(): Promise<this> {
    if (this.#disposal) throw new CodedError('SESSION_DISPOSED', 'Workspace session is disposed')
    if (this.#initialized) return this
    try {
      await this.kernel.initialize()
    } catch (error) {
      await this.dispose()
      throw error
    }
    this.#initialized = true
    return this
  }

  async healthCheck(): Promise<true> {
    const { kernel } = this
    if (!kernel.collaboration || !kernel.runtime) {
      throw new CodedError('SESSION_UNAVAILABLE', 'Workspace session is not initialized')
    }
    if (!kernel.runtimeAllowed || kernel.runtime.backendKind === 'unavailable') return true
    const status = await kernel.startApp()
    // Any other state means that the person has stopped or restarted the app meanwhile, which is no fault.
    if (status.state !== 'crashed') return true
    throw new CodedError('HEALTH_CHECK_FAILED', status.error ?? 'Workspace app failed its health check')
  }

  nameChanged(): void {
    this.kernel.collaboration.shareNames()
  }

  dispose(): ReturnType<WorkspaceKernel['shutdown']> {
    // The stages begin in a later tick: whoever disposes must first take this promise.
    this.#disposal ??= Promise.resolve().then(() => this.kernel.shutdown())
    return this.#disposal
  }
}
