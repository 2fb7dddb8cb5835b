import type { Frontier, SyncOperation } from '../../runtime/app-sync/protocol.mts'
import type {
  SnapshotChunk,
  SnapshotManifest,
  SyncSnapshot,
} from '../../runtime/app-sync/snapshot-validator.mts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import type { ConnectMeshAdapter } from '../membership/connect/connect-mesh-adapter.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import type { MeshEnvelope } from '../membership/envelopes/mesh-envelope.ts'
import type {
  ApplyOutcome,
  CompactionResult,
  OperationPage,
  RangeExport,
  SnapshotApplyResult,
  SnapshotCompletion,
  SnapshotFinalizeOutcome,
  SnapshotImportProgress,
  SyncStatus,
} from './app-bridge/sync-bridge-protocol.ts'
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
  snapshot(): Maybe<SyncSnapshot>
  applySnapshot(snapshot: SyncSnapshot): Promise<SnapshotApplyResult>
  snapshotManifest?(): Maybe<SnapshotManifest>
  snapshotChunk(snapshotId: string, index: number): Maybe<SnapshotChunk>
  ensureSnapshotExport?(manifest: SnapshotManifest): Promise<SnapshotManifest>
  releaseSnapshot(snapshotId: string): Promise<unknown>
  beginSnapshotImport(manifest: SnapshotManifest, mode: string): Maybe<SnapshotImportProgress>
  importSnapshotChunk(chunk: SnapshotChunk): Maybe<SnapshotImportProgress>
  finalizeSnapshotImport(snapshotId: string): Maybe<SnapshotFinalizeOutcome>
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

export const MESH_SETTINGS: MeshSettings = {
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

export function answered<Answer>(answer: Answer | null | undefined, failure: string): Answer {
  if (answer === null || answer === undefined) throw new Error(failure)
  return answer
}
