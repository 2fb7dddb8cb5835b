import type {
  FileStreamFailure,
  SignedFileRequest,
} from '../../../runtime/app-sync/protocol/file-transfer.mts'

export const SYNC_MESSAGE_ALPN = 'tech.vesk.quorlin.sync/1'

/** What a device publishes through Connect so that its peers can dial it. */
export interface IrohEndpointInfo {
  transport: 'iroh'
  endpointId: string
  ticket: string
  directAddresses: string[]
  relayUrl: string | null
  alpn: typeof SYNC_MESSAGE_ALPN
}

export interface UnavailableEndpoint {
  transport: 'iroh'
  available: false
  blocker: string | null
}

/** A peer as discovery described it: its endpoint is the `iroh` member of one of these. */
export interface TransportPeer {
  deviceId?: string
  transport?: unknown
  transports?: unknown
  endpointInfo?: unknown
  iroh?: unknown
}

export interface TransportMessage {
  /** The message's own unproven `deviceId`, else the sender's endpoint id. */
  peerId: string
  endpointId: string | null
  message: unknown
}

export interface TransportStatus {
  transport: 'iroh'
  package: string
  available: boolean
  blocker: string | null
  started: boolean
  endpointId: string | null
  connectedPeers: number
  relayMode: 'default' | 'disabled'
  lastMessageAt: string | null
}

export interface FileSource {
  bytes: number
  /** The first byte to send. */
  start: number
  /** Both positions are inclusive. */
  read(first: number, last: number): Promise<Uint8Array>
}

export type FileAnswer = { ok: false; code: FileStreamFailure } | { ok: true; source: FileSource }

/** `signedRequest` is whatever JSON the peer sent: the handler validates and authorises it. */
export type FileRequestHandler = (request: {
  signedRequest: unknown
  remoteEndpointId: string | null
}) => FileAnswer | Promise<FileAnswer>

export interface FileFetchOptions {
  onChunk(offset: number, bytes: Buffer): unknown
  signal?: AbortSignal
}

export type FileFetchResult =
  | { outcome: 'complete' }
  | { outcome: 'refused'; code: FileStreamFailure }
  | { outcome: 'failed'; error: string }

export interface FileTransport {
  serve(handler: FileRequestHandler): void
  fetch(peer: TransportPeer, request: SignedFileRequest, options: FileFetchOptions): Promise<FileFetchResult>
}

/** Moves JSON messages and byte streams between devices. Authorisation and meaning belong to its callers. */
export interface SyncTransport {
  readonly kind?: string
  start(): Promise<IrohEndpointInfo>
  stop(): Promise<void>
  getLocalEndpointInfo(): IrohEndpointInfo | UnavailableEndpoint
  connect(
    peer: TransportPeer,
  ): Promise<{ peerId: string; connected: true; endpointId?: string; reused?: true }>
  /** Succeeds once the bytes are handed over, also for a peer that has died: only an answer proves delivery. */
  send(deviceId: string, message: unknown): Promise<{ sent: true; bytes: number }>
  onMessage(listener: (message: TransportMessage) => void): () => void
  status(): TransportStatus
  readonly files?: FileTransport
  invalidatePeer?(deviceId: string): void
  disconnect?(deviceId: string): unknown
}

export const SYNC_TRANSPORT_METHODS = [
  'start',
  'stop',
  'getLocalEndpointInfo',
  'connect',
  'send',
  'onMessage',
  'status',
] as const

export function assertSyncTransport<Transport extends SyncTransport>(transport: Transport): Transport {
  const missing = SYNC_TRANSPORT_METHODS.find((name) => typeof transport[name] !== 'function')
  if (missing) throw new Error(`sync transport missing ${missing}()`)
  return transport
}
