import type { BridgeCallEvent, BridgeCalls } from '../desktop.ts'

type Handler = (event: BridgeCallEvent, argument: unknown) => unknown

export type BridgeAnswer = { value?: unknown } | { refused: string }

/** Every channel's one handler, whichever page calls it. */
export class BridgeRouter implements BridgeCalls {
  #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel ${channel} has a handler already`)
    this.#handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel)
  }

  /** Never rejects, and tells the page nothing of a failure but that there was one. */
  async answer(event: BridgeCallEvent, channel: string, argument: unknown): Promise<BridgeAnswer> {
    const handler = this.#handlers.get(channel)
    if (!handler) return { refused: `No handler is registered for ${channel}` }
    try {
      return { value: await handler(event, argument) }
    } catch (error) {
      console.error(error)
      return { refused: `The call of ${channel} failed` }
    }
  }
}
