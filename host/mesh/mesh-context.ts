import type { Frontier } from '../../runtime/app-sync/protocol.mts'
import type { SnapshotManifest } from '../../runtime/app-sync/snapshot-validator.mts'
import type { ConnectMeshAdapter } from '../membership/connect/connect-mesh-adapter.ts'
import type { DeviceIdentity } from '../membership/device-identity.ts'
import type { MeshCrypto } from '../membership/envelopes/mesh-crypto.ts'
import type { MeshStore } from './database/mesh-store.ts'
import type { QuarantineEntry } from './database/set-aside.ts'
import type { ReplicaIncarnation } from './generations/replica-incarnations.ts'
import type { MeshAppBridge, MeshFaults, MeshServiceHandlers, Payload } from './mesh-options.ts'
import type { ShapeScope } from './shapes/shape-scope.ts'
import type { MeshStatus } from './status/mesh-diagnostics.ts'
import type { StatusReporter } from './status/status-reporter.ts'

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

  get stopping(): boolean {
    return this.phase === 'stopping' || this.phase === 'closed'
  }
}

/** What every part of one MeshService shares. */
export interface MeshContext {
  db: MeshStore
  identity: Pick<DeviceIdentity, 'deviceId' | 'sign'>
  crypto: MeshCrypto
  workspaceId: string
  appBridge: MeshAppBridge
  connect: ConnectMeshAdapter | null
  handlers: MeshServiceHandlers
  faults: MeshFaults
  life: MeshLife
  report: StatusReporter
  /** Epoch milliseconds. */
  now(): number
  /** The same time as ISO text. */
  timestamp(): string
  random(): number
  appReady(): boolean
  currentGeneration(): number
  emit<Name extends keyof MeshEvents>(name: Name, ...event: MeshEvents[Name]): void
  quarantine(entry: QuarantineEntry): void
  /** Runs a task after the current call, if the service runs then. Its failure becomes the status by default. */
  defer(task: () => unknown, onFailure?: (error: unknown) => void): void
}
