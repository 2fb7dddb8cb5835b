import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Frontier } from '../../runtime/app-sync/protocol.mts'
import type { SnapshotManifest } from '../../runtime/app-sync/snapshot-validator.mts'
import type { WorkspaceMeshAuthority } from '../membership/authority/workspace-authority.ts'
import type { ConnectMeshAdapter } from '../membership/connect/connect-mesh-adapter.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import { MeshCrypto } from '../membership/envelopes/mesh-crypto.ts'
import { MeshStore, openMeshDatabase } from './database/mesh-store.ts'
import { Quarantine, type QuarantineEntry } from './database/set-aside.ts'
import { currentGeneration } from './generations/generation-rows.ts'
import type { ReplicaIncarnation } from './generations/replica-incarnations.ts'
import {
  MESH_SETTINGS,
  type MeshAppBridge,
  type MeshFaults,
  type MeshServiceHandlers,
  type MeshServiceOptions,
  type MeshSettings,
  type Payload,
} from './mesh-options.ts'
import type { ShapeScope } from './shapes/shape-scope.ts'
import type { MeshStatus } from './status/mesh-diagnostics.ts'
import type { SyncTransport } from './transport/sync-transport.ts'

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
export class MeshLife {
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
  readonly appReady = (): boolean => this.appBridge.ready !== false && !this.#options.appIsAway?.()
  readonly currentGeneration = (): number => currentGeneration(this.db)
  readonly sourceShapeId = (): string | null => this.#options.sourceShapeId?.() ?? null
  /** For callers that can wait: `sourceShapeId` then answers at once. */
  readonly prepareShapeScope = async (): Promise<void> => this.#options.prepareShapeScope?.()
  readonly quarantine = (entry: QuarantineEntry): void => this.#quarantine.record(this, entry)
}
