import type { MeshMessage } from '../peers/peer-link.ts'
import {
  type FileRequestHandler,
  SYNC_MESSAGE_ALPN,
  type SyncTransport,
  type TransportMessage,
} from '../transport/sync-transport.ts'

export type Packet = MeshMessage & { from: string; to: string }

type Endpoint = { listeners: Set<(message: TransportMessage) => void>; serve?: FileRequestHandler }

/** Transports in one process, whose messages can be dropped, delayed, repeated and so reordered. */
export class FaultyNetwork {
  /** After how many milliseconds each copy of a packet arrives. No copy is a loss, which the sender doesn't notice. */
  fate: (packet: Packet) => number[] = () => [0]
  /** Devices without a direct route to or from anybody. */
  readonly isolated = new Set<string>()
  /** Devices that don't answer a dial at all, as when they are off. */
  readonly silent = new Set<string>()
  /** Devices that are just being killed: what their orderly end would still send is lost. */
  readonly silenced = new Set<string>()
  /** Devices whose transport can't start. */
  readonly broken = new Set<string>()
  readonly #endpoints = new Map<string, Endpoint>()

  /** Hands a device a message, as any stranger could. */
  deliver(to: string, message: unknown, from = 'stranger'): void {
    for (const listener of this.#endpoints.get(to)?.listeners ?? [])
      listener({ peerId: from, endpointId: from, message })
  }

  transport(from: string): SyncTransport {
    const own: Endpoint = { listeners: new Set() }
    const started = () => this.#endpoints.get(from) === own
    const info = {
      transport: 'iroh' as const,
      endpointId: from,
      ticket: from,
      directAddresses: [],
      relayUrl: null,
      alpn: SYNC_MESSAGE_ALPN as typeof SYNC_MESSAGE_ALPN,
    }
    const reach = (to = '') => {
      const endpoint = this.#endpoints.get(to)
      if (!endpoint || !started() || this.isolated.has(from) || this.isolated.has(to))
        throw new Error('No route to the peer')
      return endpoint
    }
    return {
      start: async () => {
        if (this.broken.has(from)) throw new Error('The transport is broken')
        this.#endpoints.set(from, own)
        return info
      },
      stop: async () => void (started() && this.#endpoints.delete(from)),
      getLocalEndpointInfo: () => (started() ? info : { transport: 'iroh', available: false, blocker: null }),
      connect: async ({ deviceId = '' }) => {
        if (this.silent.has(deviceId)) await new Promise(() => {})
        return reach(deviceId) && { peerId: deviceId, connected: true }
      },
      send: async (to, message) => {
        if (this.silenced.has(from)) throw new Error('The device is off')
        reach(to)
        const text = JSON.stringify(message)
        for (const delay of this.fate({ ...(message as MeshMessage), from, to })) {
          setTimeout(() => this.deliver(to, JSON.parse(text), from), delay)
        }
        return { sent: true, bytes: text.length }
      },
      onMessage: (listener) => {
        own.listeners.add(listener)
        return () => own.listeners.delete(listener)
      },
      status: () =>
        ({
          ...{
            transport: 'iroh',
            package: 'none',
            available: true,
            blocker: null,
            started: started(),
            endpointId: from,
          },
          ...{ connectedPeers: 0, relayMode: 'disabled', lastMessageAt: null },
        }) as const,
      files: {
        serve: (handler) => {
          own.serve = handler
        },
        fetch: async ({ deviceId }, signedRequest, { onChunk }) => {
          try {
            const answer = await reach(deviceId).serve!({ signedRequest, remoteEndpointId: from })
            if (!answer.ok) return { outcome: 'refused', code: answer.code }
            const { start, bytes, read } = answer.source
            for (let offset = start; offset < bytes; offset += 1_048_576) {
              reach(deviceId)
              await onChunk(offset, Buffer.from(await read(offset, Math.min(bytes, offset + 1_048_576) - 1)))
            }
            return { outcome: 'complete' }
          } catch (error) {
            return { outcome: 'failed', error: String(error) }
          }
        },
      },
    }
  }
}
