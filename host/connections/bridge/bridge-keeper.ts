import { createBridgeToken } from '../../core/bridge-token.ts'
import type { LoadDeclaration } from '../slots/workspace-slots.ts'
import { type BridgeFacade, ConnectionsRuntimeBridge } from './runtime-bridge.ts'

export interface BridgeKeeperOptions {
  facade: BridgeFacade
  loadDeclaration: LoadDeclaration
  /** Where the app answers; null while it may not be reached. */
  appUrl(): string | null
  onError(error: unknown): void
}

/**
 * Keeps a bridge only while the app's process runs. Once that has ended, any local program can take its port, and
 * a bridge that went on connecting there would give that program the person's accounts. So `stop` must be called then.
 */
export class ConnectionBridgeKeeper {
  readonly #options: BridgeKeeperOptions
  #token = createBridgeToken()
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

  /** Starts a new bridge if the app runs and declares a slot. When its file is unreadable, the old bridge stays. */
  async restart(): Promise<void> {
    const { facade, loadDeclaration, appUrl, onError } = this.#options
    try {
      const { connections } = await loadDeclaration()
      this.stop()
      const baseUrl = appUrl()
      if (this.#disposed || baseUrl === null || Object.keys(connections).length === 0) return
      this.#bridge = new ConnectionsRuntimeBridge({ baseUrl, token: this.#token, facade, onError })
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
