/*
 * Carries JSON messages and file fetches between devices over one Iroh endpoint. A start binds the
 * endpoint and sets an accept loop going, which hands an incoming connection, by its ALPN, to the
 * file server or the message reader. Outgoing messages use connections kept by device id, so
 * `connect` has to come before `send`; a file fetch dials for itself under the file ALPN. `#bound`
 * is the state that the rest hangs on: code that has awaited something compares it with the value
 * it began with, since a stop or a restart may have come between.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Connection, Endpoint, Incoming } from '@number0/iroh'
import {
  FILE_STREAM_ALPN,
  type SignedFileRequest,
} from '../../../runtime/app-sync/protocol/file-transfer.mts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { nonEmptyString, plainObject } from '../../core/loose-values.ts'
import { readBoundedBody } from '../../core/net/bounded-body.ts'
import {
  IROH_PACKAGE,
  type IrohBinding,
  irohBindingCandidates,
  irohBlocker,
  loadIrohBinding,
} from './iroh-binding.ts'
import { IrohConnections, irohAddress, irohLocalEndpointInfo, peerIrohEndpoint } from './iroh-connections.ts'
import { FileServer, fetchFile } from './iroh-files.ts'
import { closeConnection, stopReading, streamPieces, textBytes, writeBytes } from './iroh-streams.ts'
import { bindToRememberedPort, loadTransportSecretKey } from './kept-endpoint.ts'
import {
  assertSyncTransport,
  type FileFetchOptions,
  type FileFetchResult,
  type FileTransport,
  type IrohEndpointInfo,
  SYNC_MESSAGE_ALPN,
  type SyncTransport,
  type TransportMessage,
  type TransportPeer,
  type TransportStatus,
  type UnavailableEndpoint,
} from './sync-transport.ts'

export const IROH_MESSAGE_MAX_BYTES = 16 * 1024 * 1024
const NOT_STARTED = 'Iroh transport is not started'
/** Lets the last messages leave before the endpoint closes. */
const STOP_GRACE_MS = 10

export interface IrohTransportOptions {
  /** Without it, every start has a new endpoint id. */
  secretPath?: string
  relayMode?: TransportStatus['relayMode']
  log?: (entry: { level: 'warning'; message: string }) => void
}

/**
 * What one start has made. Each start builds a new object, so comparing identities tells one run
 * of the transport from the next.
 */
interface Bound {
  iroh: IrohBinding
  endpoint: Endpoint
  connections: IrohConnections
}

export function createIrohTransport(options: IrohTransportOptions = {}): IrohTransport {
  return assertSyncTransport(new IrohTransport(options))
}

/** One message travels on one stream. Each side sends only over connections that it has dialled itself. */
export class IrohTransport implements SyncTransport {
  readonly kind = 'iroh'
  readonly files: FileTransport = {
    serve: (handler) => {
      // The file server outlives the endpoint, so a handler may be set before the first start and
      // stays across restarts.
      this.#fileServer.handler = handler
    },
    fetch: (peer, request, options) => this.#fetch(peer, request, options),
  }
  readonly #options: IrohTransportOptions
  readonly #lifecycle = new SerialQueue()
  readonly #fileServer = new FileServer()
  readonly #connections = new Map<string, Connection>()
  /**
   * Counts `invalidatePeer` calls by device id, so that `connect` can tell whether one came during
   * its dial.
   */
  readonly #invalidations = new Map<string, number>()
  readonly #listeners = new Set<(message: TransportMessage) => void>()
  #bound: Bound | null = null
  #published: IrohEndpointInfo | null = null
  #loadFailure: string | null = null
  #lastMessageAt: string | null = null

  constructor(options: IrohTransportOptions) {
    this.#options = options
  }

  start(): Promise<IrohEndpointInfo> {
    return this.#lifecycle.run(async () => {
      // A repeated start binds nothing and adds no second accept loop; it only publishes the
      // endpoint's current addresses.
      if (!this.#bound) {
        this.#bound = await this.#bind()
        // Not awaited, because the loop lasts as long as the endpoint. It handles its own errors.
        void this.#acceptAll(this.#bound)
      }
      return this.#publish(this.#bound)
    })
  }

  stop(): Promise<void> {
    return this.#lifecycle.run(async () => {
      const endpoint = this.#bound?.endpoint
      if (!endpoint) return
      // Cleared before the wait, so that the accept loop and pending dials see the stop at once
      // and `#warn` falls silent.
      this.#bound = null
      await sleep(STOP_GRACE_MS)
      this.#connections.clear()
      this.#invalidations.clear()
      await endpoint.close()
    })
  }

  /** Read anew each time: a laptop's addresses change with its network. */
  getLocalEndpointInfo(): IrohEndpointInfo | UnavailableEndpoint {
    if (this.#bound) return this.#publish(this.#bound)
    // After a stop this is still the last published endpoint. Before any start it is the
    // unavailable form, with a null blocker unless loading the binding has failed.
    return this.#published ?? { transport: 'iroh', available: false, blocker: this.#loadFailure }
  }

  async connect(peer: TransportPeer): ReturnType<SyncTransport['connect']> {
    if (!this.#bound) await this.start()
    const peerId = peer.deviceId
    if (!peerId) throw new Error('Iroh transport connect requires peer.deviceId')
    if (this.#isConnected(peerId)) return { peerId, connected: true, reused: true }
    const remote = peerIrohEndpoint(peer)
    if (!remote) throw new Error('Iroh transport connect requires peer.transport.iroh endpoint info')
    const bound = this.#bound
    if (!bound) throw new Error(NOT_STARTED)

    // Taken before the dial, to be compared after it.
    const invalidations = this.#invalidations.get(peerId)
    const connection = await bound.connections.dial(irohAddress(bound.iroh, remote), SYNC_MESSAGE_ALPN)
    const endpointId = connection.remoteId().toString()
    // The dial may have outlasted a stop or an invalidation. If the count was undefined before and
    // is 1 now, the peer was invalidated meanwhile, and storing this connection would bring back
    // what the caller wanted gone.
    if (this.#bound !== bound || this.#invalidations.get(peerId) !== invalidations) {
      closeConnection(connection)
      throw new Error('Iroh peer connection was superseded')
    }
    // Two calls for one peer can dial at the same time. The first to be stored stays, and the
    // later one is closed; a stored connection that has closed is replaced.
    if (this.#isConnected(peerId)) closeConnection(connection)
    else this.#connections.set(peerId, connection)
    return { peerId, endpointId, connected: true }
  }

  async send(deviceId: string, message: unknown): Promise<{ sent: true; bytes: number }> {
    const connection = this.#connections.get(deviceId)
    if (!connection) throw new Error(`Iroh transport is not connected to peer ${deviceId}`)
    // A falsy message, such as null or an empty string, goes out as `{}`.
    const bytes = Buffer.from(JSON.stringify(message || {}))
    const { send, recv } = await connection.openBi()
    void stopReading(recv)
    await writeBytes(send, bytes)
    // The end of the stream is the end of the message: the receiver collects bytes up to there
    // before it parses them.
    await send.finish()
    this.#noteActivity()
    return { sent: true, bytes: bytes.length }
  }

  onMessage(listener: (message: TransportMessage) => void): () => void {
    this.#listeners.add(listener)
    // The listeners are a set: a function added twice is called once per message, and either
    // returned callback removes it.
    return () => void this.#listeners.delete(listener)
  }

  invalidatePeer(deviceId: string): void {
    if (!deviceId) return
    // Counted even when no connection is stored, since a dial to this peer may be under way.
    this.#invalidations.set(deviceId, (this.#invalidations.get(deviceId) ?? 0) + 1)
    const connection = this.#connections.get(deviceId)
    this.#connections.delete(deviceId)
    if (connection) closeConnection(connection)
  }

  /** Doesn't load the binding: until a start has tried it, it counts as available when its library is there. */
  status(): TransportStatus {
    // A failed load outweighs the rest. Otherwise a published endpoint or a candidate library
    // means no blocker, and only without both is `irohBlocker` asked for the reason.
    const blocker =
      this.#loadFailure ?? (this.#published || irohBindingCandidates().length > 0 ? null : irohBlocker())
    return {
      transport: 'iroh',
      package: IROH_PACKAGE,
      available: blocker === null,
      blocker,
      started: this.#bound !== null,
      endpointId: this.#published?.endpointId ?? null,
      connectedPeers: this.#connections.size,
      relayMode: this.#options.relayMode ?? 'default',
      lastMessageAt: this.#lastMessageAt,
    }
  }

  async #bind(): Promise<Bound> {
    // The failure is kept for `status` and the endpoint info as well as thrown; a later load that
    // succeeds clears it.
    const iroh = await loadIrohBinding().catch((error) => {
      this.#loadFailure = errorMessage(error)
      throw error
    })
    this.#loadFailure = null
    const { secretPath, relayMode } = this.#options
    const secretKey = await loadTransportSecretKey(secretPath, () => iroh.SecretKey.generate().toBytes())
    const alpns = [SYNC_MESSAGE_ALPN, FILE_STREAM_ALPN].map(textBytes)
    // May be called several times while ports are tried, so each attempt gets a new builder. An
    // empty list sets no address and leaves the choice to Iroh.
    function bindTo(addresses: string[]): Promise<Endpoint> {
      const builder = iroh.Endpoint.builder()
      builder.applyN0()
      builder.secretKey(secretKey)
      builder.alpns(alpns)
      if (relayMode === 'disabled') builder.relayMode(iroh.RelayMode.disabled())
      for (const address of addresses) builder.bindAddr(address)
      return builder.bind()
    }
    const endpoint = await (secretPath ? bindToRememberedPort(`${secretPath}.port`, bindTo) : bindTo([]))
    return { iroh, endpoint, connections: new IrohConnections(endpoint) }
  }

  #publish({ iroh, endpoint }: Bound): IrohEndpointInfo {
    this.#published = irohLocalEndpointInfo(iroh, endpoint)
    return this.#published
  }

  #isConnected(deviceId: string): boolean {
    // An open connection has a null close reason. A missing one gives undefined, which isn't null,
    // and so counts as not connected.
    return this.#connections.get(deviceId)?.closeReason() === null
  }

  async #acceptAll(bound: Bound): Promise<void> {
    try {
      // Compares with this run's own object: after a stop and a new start `#bound` is set again,
      // yet the old loop must end.
      const isOpen = () => this.#bound === bound
      while (isOpen()) {
        const incoming = await bound.endpoint.acceptNext()
        // What a closed endpoint accepts never settles, and would keep the process from ending.
        if (!incoming || !isOpen()) return
        // Not awaited, so that a slow handshake doesn't hold up the next caller. Its failure is
        // logged here and leaves the loop running.
        this.#accept(incoming, bound).catch((error) => this.#warn('Iroh incoming connection failed', error))
      }
    } catch (error) {
      this.#warn('Iroh accept failed', error)
    }
  }

  async #accept(incoming: Incoming, { connections }: Bound): Promise<void> {
    const accepting = await incoming.accept()
    const alpn = Buffer.from(await accepting.alpn()).toString()
    const connection = connections.add(await accepting.connect())
    if (alpn !== FILE_STREAM_ALPN) return this.#receiveAll(connection)
    await this.#fileServer.accept(connection).catch((error) => this.#warn('Iroh file stream failed', error))
  }

  async #receiveAll(connection: Connection): Promise<void> {
    const endpointId = connection.remoteId().toString()
    const oversized = () => new Error('Message is oversized')
    while (this.#bound) {
      // It fails when the connection is gone, which is how every connection ends.
      const stream = await connection.acceptBi().catch(() => null)
      if (!stream) return
      // Nothing is sent back. Only a reset frees the stream at once: its sender may open a hundred, then it waits.
      stream.send.reset(0n).catch(() => {})
      try {
        // Messages on one connection are read one after another, in the order their streams are
        // accepted. One that is oversized or isn't JSON is logged, and the loop goes on to the
        // next stream.
        const bytes = await readBoundedBody(streamPieces(stream.recv), IROH_MESSAGE_MAX_BYTES, oversized)
        const message: unknown = JSON.parse(bytes.toString())
        const peerId = nonEmptyString(plainObject(message).deviceId, endpointId)
        this.#noteActivity()
        for (const listener of this.#listeners) listener({ peerId, endpointId, message })
      } catch (error) {
        this.#warn('Iroh message read failed', error)
      }
    }
  }

  async #fetch(
    peer: TransportPeer,
    request: SignedFileRequest,
    options: FileFetchOptions,
  ): Promise<FileFetchResult> {
    // Unlike `connect`, a fetch doesn't start the transport, and it reports trouble as a result
    // instead of throwing.
    if (!this.#bound) return { outcome: 'failed', error: NOT_STARTED }
    const { iroh, connections } = this.#bound
    const remote = peerIrohEndpoint(peer)
    if (!remote) return { outcome: 'failed', error: 'Peer has no Iroh endpoint' }
    // The address is built inside `dial`, so that an error from it also becomes a failed result in
    // `fetchFile`.
    const dial = () => connections.dial(irohAddress(iroh, remote), FILE_STREAM_ALPN)
    const result = await fetchFile(dial, request, options)
    if (result.outcome === 'complete') this.#noteActivity()
    return result
  }

  /**
   * Marks sent and received messages and completed file fetches; refused or failed fetches leave
   * the time as it was.
   */
  #noteActivity(): void {
    this.#lastMessageAt = new Date().toISOString()
  }

  /** Stopping breaks off whatever runs, and that is no news. */
  #warn(what: string, error: unknown): void {
    if (this.#bound) this.#options.log?.({ level: 'warning', message: `${what}: ${errorMessage(error)}` })
  }
}
