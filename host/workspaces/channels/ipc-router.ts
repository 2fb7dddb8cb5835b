/*
 * Keeps each per-app channel registered once on the underlying IPC while the handlers behind it
 * change with the open app. Each app fills its own registrar, which reports new channels to the
 * router, and the router installs a forwarder for them. Activating a registrar points the
 * forwarders at its handlers; with none active, calls fail with WorkspaceSwitchingError.
 */
import type { Channel } from '../../core/ipc/channels.ts'
import type { IpcEvent, IpcHandler, ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import { WorkspaceSwitchingError } from '../app-kernel.ts'

type AnyHandler = (event: IpcEvent, argument: unknown) => unknown

export class WorkspaceIpcRegistrar implements ValidatedIpc {
  readonly handlers = new Map<string, AnyHandler>()
  readonly #onHandle: (channel: Channel) => void

  constructor(onHandle: (channel: Channel) => void) {
    this.#onHandle = onHandle
  }

  handle<C extends Channel>(channel: C, handler: IpcHandler<C>): void {
    // Duplicates are refused within one registrar only; separate apps register the same names.
    if (this.handlers.has(channel)) throw new Error(`Duplicate workspace IPC channel: ${channel}`)
    this.handlers.set(channel, handler as AnyHandler)
    this.#onHandle(channel)
  }
}

/** Forwards each per-app channel to the app that is open now. */
export class WorkspaceIpcRouter {
  readonly #ipc: ValidatedIpc
  readonly #installed = new Set<Channel>()
  #active: WorkspaceIpcRegistrar['handlers'] | null = null

  constructor(ipc: ValidatedIpc) {
    this.#ipc = ipc
  }

  get channels(): Channel[] {
    return [...this.#installed]
  }

  createRegistrar(): WorkspaceIpcRegistrar {
    return new WorkspaceIpcRegistrar((channel) => this.#install(channel))
  }

  activate(registrar?: WorkspaceIpcRegistrar | null): void {
    // Holds the registrar's live map, not a copy, so handlers added after activation are reachable
    // too.
    this.#active = registrar?.handlers ?? null
  }

  deactivate(): void {
    this.#active = null
  }

  #install(channel: Channel): void {
    // When a second app registers 'prompt', the forwarder from the first is still in place and
    // serves both.
    if (this.#installed.has(channel)) return
    this.#installed.add(channel)
    this.#ipc.handle(channel, async (event, argument) => {
      // Looked up per call, so a call already running stays with the app it started in.
      const handler = this.#active?.get(channel)
      if (!handler) throw new WorkspaceSwitchingError()
      return (await handler(event, argument)) as never
    })
  }
}
