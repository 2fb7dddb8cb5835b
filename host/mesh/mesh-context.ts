import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Frontier, SyncOperation } from '../../runtime/app-sync/protocol.mts'
import type {
  SnapshotChunk,
  SnapshotManifest,
  SyncSnapshot,
} from '../../runtime/app-sync/snapshot-validator.mts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import type { ConnectMeshAdapter } from '../membership/connect/connect-mesh-adapter.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import { MeshCrypto } from '../membership/envelopes/mesh-crypto.ts'
import type { MeshEnvelope } from '../membership/envelopes/mesh-envelope.ts'
import type {
  ApplyOutcome,
  CompactionResult,
  OperationPage,
  RangeExport,
  RecordsDigest,
  SnapshotApplyResult,
  SnapshotCompletion,
  SnapshotFinalizeOutcome,
  SnapshotImportProgress,
  SyncStatus,
} from './app-bridge/sync-bridge-protocol.ts'
import { MeshStore, openMeshDatabase } from './database/mesh-store.ts'
import { Quarantine, type QuarantineEntry } from './database/set-aside.ts'
import { currentGeneration } from './generations/generation-rows.ts'
import type { ReplicaIncarnation } from './generations/replica-incarnations.ts'
import type { ShapeScope } from './shapes/shape-scope.ts'
import type { MeshStatus } from './status/mesh-diagnostics.ts'
import type { SyncTransport } from './transport/sync-transport.ts'

export const MESH_MAINTENANCE_INTERVAL_MS = 30_000
export const MESH_TRANSPORT_TIMEOUT_MS = 10_000

export type Payload = Record<string, unknown>

/** A stand-in for an app that is not running yet may have no answer. */
type Maybe<Answer> = Promise<Answer | null | undefined>

/** The app's data store as the Mesh uses it. */
export interface MeshAppBridge {
  /** False while there is no app to talk to. */
  readonly ready?: boolean
  /** Whether the app waits for its shared data, as was heard last. */
  readonly appIsWaiting?: boolean
  on(event: 'operations', listener: (batch: unknown) => void): unknown
  off(event: 'operations', listener: (batch: unknown) => void): unknown
  frontier(): Promise<Frontier>
  syncStatus?(): Promise<SyncStatus>
  operations(
    frontier: Frontier,
    options: { cursor: string | null; mayRenumber?: boolean },
  ): Promise<OperationPage>
  range(origin: string, from: number, to: number): Maybe<RangeExport>
  apply(operations: SyncOperation[], dataGeneration: number, origin: string): Promise<ApplyOutcome>
  compact(frontier: Frontier): Promise<CompactionResult>
  forgetReceipts?(origin: string): Promise<void>
  recordsDigest?(): Promise<RecordsDigest>
  snapshot(): Maybe<SyncSnapshot>
  applySnapshot(snapshot: SyncSnapshot): Promise<SnapshotApplyResult>
  snapshotManifest?(): Maybe<SnapshotManifest>
  snapshotChunk(snapshotId: string, index: number): Maybe<SnapshotChunk>
  ensureSnapshotExport?(manifest: SnapshotManifest): Promise<SnapshotManifest>
  releaseSnapshot(snapshotId: string): Promise<unknown>
  beginSnapshotImport(manifest: SnapshotManifest, mode: string): Maybe<SnapshotImportProgress>
  importSnapshotChunk(chunk: SnapshotChunk): Maybe<SnapshotImportProgress>
  finalizeSnapshotImport(
    snapshotId: string,
    as?: { replicaIncarnationId: string },
  ): Maybe<SnapshotFinalizeOutcome>
  confirmSnapshotImport(snapshotId: string): Maybe<SnapshotCompletion>
  discardSnapshotImport(snapshotId: string): Promise<unknown>
}

export type MessageContext = { envelope: MeshEnvelope; peerId: string }

type SnapshotSource = { senderDeviceId: string; snapshotId: string }

/** A rejected `MeshError` from a message's handler refuses the message; after any other failure it comes again. */
export interface MeshServiceHandlers {
  /** True while this device has joined and has no data yet. */
  initialEnrollmentPending?(): boolean
  shape?(payload: Payload, context: MessageContext): unknown
  membership?(payload: Payload, context: MessageContext): unknown
  'data-generation'?(payload: Payload, context: MessageContext | { source: 'connect' }): unknown
  deliveryPolicy?(policy: unknown): unknown
  /** Finalizes a generation's baseline; no outcome leaves the import to the Mesh. */
  generationSnapshotFinalize?(
    details: SnapshotSource & { progress: SnapshotImportProgress },
  ): Maybe<SnapshotFinalizeOutcome>
  /** The owner sends its present data, perhaps in place of a generation's baseline that is gone. */
  presentDataOffered?(details: SnapshotSource & { replicaActivation: unknown }): unknown
  generationSnapshotApplied?(details: SnapshotSource & { frontier: Frontier }): unknown
  generationAcknowledged?(details: Payload & { senderDeviceId: string }): unknown
  generationMaintenance?(): unknown
}

/** Places at which a test can stop a transfer. */
export interface MeshFaults {
  afterSnapshotFinalize?(): unknown
  afterSnapshotCompletion?(): unknown
}

export interface MeshServiceOptions {
  dbPath: string
  identity: Pick<DeviceIdentity, 'deviceId' | 'sign'>
  authority: WorkspaceMeshAuthority
  transport: SyncTransport
  appBridge: MeshAppBridge
  /** Where peers were last reached. After a new key, Connect knows none until each has heard of that key. */
  endpoints?: ReadonlyMap<string, unknown>
  connect?: ConnectMeshAdapter | null
  handlers?: MeshServiceHandlers
  faults?: MeshFaults
  /** The digest of the app's source as it is now, which is the id of its Shape. Null for one that can't be a Shape. */
  sourceShapeId?: () => string | null | undefined
  /** Spares the next `sourceShapeId` a long walk on the main loop. */
  prepareShapeScope?: () => Promise<void>
  /** True while the app doesn't run: work that needs it waits, instead of failing. */
  appIsAway?: () => boolean
  /** For the app's journal: what fails here, and why a peer gets nothing. */
  log?: (message: string) => void
  now?: () => Date
  random?: () => number
  settings?: Partial<MeshSettings>
}

/** How long the Mesh waits, and how much it takes at once. */
export interface MeshSettings {
  /** How often the refresh pass runs by itself. */
  maintenanceIntervalMs: number
  transportTimeoutMs: number
  retryBaseMs: number
  batchDelayMs: number
  maxConcurrentSends: number
  /** How long the app keeps edits that all members have. */
  keepHistoryMs: number
  maxPendingInboundRows: number
  maxPendingInboundBytes: number
  maxQueuedDispositionsPerPeer: number
}

const MESH_SETTINGS: MeshSettings = {
  maintenanceIntervalMs: MESH_MAINTENANCE_INTERVAL_MS,
  transportTimeoutMs: MESH_TRANSPORT_TIMEOUT_MS,
  retryBaseMs: 50,
  batchDelayMs: 25,
  maxConcurrentSends: 8,
  keepHistoryMs: 10 * 60_000,
  maxPendingInboundRows: 10_000,
  maxPendingInboundBytes: 64 * 1_048_576,
  maxQueuedDispositionsPerPeer: 5_000,
}

/** A peer's operations or snapshot reached the app. */
export type OperationsEvent = {
  from: string
  count: number
  queued: false
  snapshot: boolean
  snapshotApplied: boolean
  snapshotSkipped?: boolean
  chunked?: true
  snapshotId?: string
  frontier?: Frontier
}

type Message = [{ from: string; payload: Payload }]

export interface MeshEvents {
  status: [MeshStatus]
  quarantine: [{ generation: number | null; senderId: string | null; reason: string }]
  'replica-incarnation': [ReplicaIncarnation]
  'peer-revoked': [{ deviceId: string; reason: string }]
  'repair-required': [
    { from: string; originDeviceId: unknown; retainedFloor: unknown; manifest: SnapshotManifest | null },
  ]
  operations: [OperationsEvent]
  presence: [Payload & { deviceId: string }]
  membership: Message
  shape: Message
  'data-generation': Message
  'shape-barrier': [ShapeScope & { peerId: string; state: 'expected' | 'active' }]
  'file-ready': [{ hash: string; bytes: number }]
}

/** Where a MeshService is in its life. It only moves forward: a stopped one is never started again. */
class MeshLife {
  phase: 'constructed' | 'started' | 'stopping' | 'closed' = 'constructed'
  startedAtMs = 0
  /** A data generation is being switched: no operations travel meanwhile. */
  quiesced = false

  get started(): boolean {
    return this.phase === 'started'
  }

  get closed(): boolean {
    return this.phase === 'closed'
  }

  get stopping(): boolean {
    return this.phase === 'stopping' || this.phase === 'closed'
  }
}

/**
 * What every part of a MeshService works with, and what it is told from outside. It is built before the parts, which
 * may use it in their constructors.
 */
export class MeshContext extends EventEmitter<MeshEvents> {
  readonly db: MeshStore
  readonly identity: Pick<DeviceIdentity, 'deviceId' | 'sign'>
  /** Who belongs to the app, under the key that this Mesh runs under. */
  readonly authority: WorkspaceMeshAuthority
  readonly crypto: MeshCrypto
  readonly workspaceId: string
  readonly transport: SyncTransport
  readonly appBridge: MeshAppBridge
  readonly connect: ConnectMeshAdapter | null
  readonly handlers: MeshServiceHandlers
  readonly faults: MeshFaults
  readonly settings: MeshSettings
  readonly life = new MeshLife()
  readonly #options: MeshServiceOptions
  readonly #quarantine = new Quarantine()

  constructor(options: MeshServiceOptions) {
    super()
    const { dbPath, identity, authority, transport, appBridge } = options
    if (!dbPath || !identity || !authority || !transport || !appBridge)
      throw new Error('MeshService dependencies are incomplete')
    mkdirSync(dirname(dbPath), { recursive: true, mode: 0o700 })
    this.db = new MeshStore(openMeshDatabase(dbPath))
    this.identity = identity
    this.authority = authority
    this.crypto = new MeshCrypto(authority)
    this.workspaceId = authority.workspace.workspaceId
    this.transport = transport
    this.appBridge = appBridge
    this.connect = options.connect ?? null
    this.handlers = options.handlers ?? {}
    this.faults = options.faults ?? {}
    this.settings = { ...MESH_SETTINGS, ...options.settings }
    this.#options = options
  }

  /** Epoch milliseconds. */
  readonly now = (): number => (this.#options.now?.() ?? new Date()).getTime()
  /** The same time as ISO text. */
  readonly timestamp = (): string => new Date(this.now()).toISOString()
  readonly random = (): number => (this.#options.random ?? Math.random)()
  readonly log = (message: string): void => this.#options.log?.(message)
  readonly appReady = (): boolean => this.appBridge.ready !== false && !this.#options.appIsAway?.()
  readonly currentGeneration = (): number => currentGeneration(this.db)
  readonly sourceShapeId = (): string | null => this.#options.sourceShapeId?.() ?? null
  /** For callers that can wait: `sourceShapeId` then answers at once. */
  readonly prepareShapeScope = async (): Promise<void> => this.#options.prepareShapeScope?.()
  readonly quarantine = (entry: QuarantineEntry): void => this.#quarantine.record(this, entry)
}

export function answered<Answer>(answer: Answer | null | undefined, failure: string): Answer {
  if (answer === null || answer === undefined) throw new Error(failure)
  return answer
}

export function meshText(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Mesh text field is invalid')
  return value
}

export function meshNumber(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error('Mesh numeric field is invalid')
  return value
}

export function meshList(value: unknown): unknown[] {
  if (!Array.isArray(value)) throw new Error('Mesh list is invalid')
  return value
}
