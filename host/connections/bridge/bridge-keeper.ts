import { createBridgeToken } from '../../core/bridge-token.ts'
import type { AppRuntimeStatus } from '../../core/records/runtime-records.ts'
import type { LoadDeclaration } from '../slots/workspace-slots.ts'
import { type BridgeFacade, ConnectionsRuntimeBridge } from './runtime-bridge.ts'

export interface BridgeKeeperOptions {
  facade: BridgeFacade
  loadDeclaration: LoadDeclaration
  runtimeAllowed(): boolean
  onError(error: unknown): void
}

/**
 * Keeps a bridge only while the app's process runs. Once that has ended, any local program can take its port, and
 * a bridge that went on connecting there would give that program the person's accounts.
 */
export class ConnectionBridgeKeeper {
  readonly #options: BridgeKeeperOptions
  #token = createBridgeToken()
  /** Where the app answers; null while it doesn't run. */
  #url: string | null = null
  #bridge: ConnectionsRuntimeBridge | null = null
  #disposed = false

  constructor(options: BridgeKeeperOptions) {
    this.#options = options
  }

  /** For the environment of the app's next start. */
  newToken(): string {
    this.#token = createBridgeToken()
    return this.#token
  }

  /** Must hear of every change of the app's status. */
  follow({ rawState, url }: AppRuntimeStatus): void {
    this.#url = rawState === 'running' ? url : null
    if (this.#url === null) this.stop()
  }

  /** Starts a new bridge if the app runs and declares a slot. When its file is unreadable, the old bridge stays. */
  async restart(): Promise<void> {
    const { facade, loadDeclaration, runtimeAllowed, onError } = this.#options
    if (!runtimeAllowed()) return this.stop()
    try {
      const { connections } = await loadDeclaration()
      this.stop()
      if (this.#disposed || this.#url === null || Object.keys(connections).length === 0) return
      this.#bridge = new ConnectionsRuntimeBridge({ baseUrl: this.#url, token: this.#token, facade, onError })
      this.#bridge.start()
    } catch (error) {
      onError(error)
    }
  }

  stop(): void {
    this.#bridge?.stop()
    this.#bridge = null
  }

  dispose(): void {
    this.#disposed = true
    this.stop()
  }
}
