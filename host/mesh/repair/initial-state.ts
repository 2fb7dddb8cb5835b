import { hash } from 'node:crypto'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { hasErrorCode } from '../../core/coded-error.ts'
import type { MeshService } from '../mesh-service.ts'
import type { ShapeVersion } from '../shapes/shape-scope.ts'
import { normalizeTransferManifest } from './snapshot-transfers.ts'

export type PreparedInitialState = { manifest: SnapshotManifest; digest: string }

/** The first data of a device that has joined, or that has entered a new generation. */
export class InitialState {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async prepareInitialState(): Promise<PreparedInitialState> {
    const { appBridge } = this.#mesh
    if (!appBridge.snapshotManifest)
      throw new Error('Initial-state preparation requires chunked snapshot support')
    const manifest = await appBridge.snapshotManifest()
    if (!manifest?.id || manifest.chunks.length === 0)
      throw new Error('Initial-state snapshot manifest is invalid')
    return { manifest, digest: hash('sha256', JSON.stringify(manifest)) }
  }

  /** `prepared` may be the bare manifest. `shape` is the one that it is for, where the source may have changed since. */
  async sendPreparedInitialState(peerId: string, prepared: unknown, shape?: ShapeVersion) {
    const { shapes, snapshotTransfers, snapshotSender } = this.#mesh
    const given = fields(fields(prepared).manifest ?? prepared)
    if (!given.id || !Array.isArray(given.chunks)) throw new Error('Prepared initial state is invalid')
    const requiredShape = shapes.assertActiveForPeer(peerId, shape)
    const manifest = normalizeTransferManifest(given)
    const transfer = snapshotTransfers.register(peerId, manifest, 'sending', requiredShape)
    if (transfer.state !== 'completed') await snapshotSender.queueSnapshotManifest(transfer, 'initial')
    return { chunked: true, snapshotId: manifest.id, chunks: manifest.chunks.length, requiredShape } as const
  }

  /** In one message where that fits, else in chunks. */
  async sendInitialState(peerId: string) {
    const { appBridge, shapes, outbox, currentGeneration } = this.#mesh
    try {
      const snapshot = await appBridge.snapshot()
      if (!snapshot) return { skipped: true } as const
      const requiredShape = shapes.assertActiveForPeer(peerId) ?? undefined
      const head = { syncProtocol: SYNC_PROTOCOL_VERSION, dataGeneration: currentGeneration(), requiredShape }
      const frontier = await appBridge.frontier()
      return await outbox.sendDurable('operations', { ...head, snapshot, operations: [], frontier }, peerId)
    } catch (error) {
      if (!hasErrorCode(error, 'SYNC_WIRE_LIMIT') || !appBridge.snapshotManifest) throw error
      shapes.assertActiveForPeer(peerId)
      return this.sendPreparedInitialState(peerId, await this.prepareInitialState())
    }
  }
}
