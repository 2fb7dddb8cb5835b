import { hash } from 'node:crypto'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import { backOffMs, isBackedOff } from '../../core/async/back-off.ts'
import { KeyedFlights } from '../../core/async/keyed-flights.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { type ShapeVersion, sameVersion } from '../shapes/shape-scope.ts'
import { normalizeTransferManifest, type SnapshotTransferRecord } from './snapshot-transfers.ts'

export type PreparedInitialState = { manifest: SnapshotManifest; digest: string }

const SEND_AGAIN = { baseMs: 30_000, maxMs: 3_600_000 }

/** The first data of a device that has joined, or that has entered a new generation. */
export class InitialState {
  readonly #mesh: MeshService
  /** By peer. A snapshot that it refuses can be 64 MB. */
  readonly #sent = new Map<string, { times: number; until: number }>()
  readonly #sending = new KeyedFlights<void>()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * Gives a member its first data for as long as it says that it has none. What was once sent doesn't matter: a new
   * Shape, a new key or an old backup can have come in between.
   */
  async supply(peerId: string): Promise<void> {
    if (this.#isDue(peerId)) await this.#sending.run(peerId, () => this.#send(peerId))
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

  /** Pins the present data for a peer and sends it. */
  async sendPresentState(peerId: string, shape?: ShapeVersion) {
    const prepared = await this.prepareInitialState()
    return this.sendPreparedInitialState(peerId, prepared, shape).catch(async (error) => {
      // A transfer that has begun keeps it, for the next attempt.
      await this.#mesh.snapshotTransfers.releaseUnretainedSnapshot(prepared.manifest.id).catch(() => {
        // The app may be gone, too; the first failure is what counts.
      })
      throw error
    })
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
      return this.sendPresentState(peerId)
    }
  }

  #isDue(peerId: string): boolean {
    const { appBridge, authority, identity, life, frontiers, shapes, transfers, generations, appReady } =
      this.#mesh
    return (
      frontiers.awaitsData(peerId) &&
      // An owner that was put back to a backup may wait for data itself.
      !appBridge.appIsWaiting &&
      // Members take first data from nobody else.
      authority.assertMemberActive(identity.deviceId).role === 'owner' &&
      life.started &&
      !life.quiesced &&
      appReady() &&
      shapes.activeForPeer(peerId) &&
      // An approval and a restore bring it the data that they have pinned.
      !transfers.isAdding(peerId) &&
      !generations.awaitsBaseline(peerId)
    )
  }

  async #send(peerId: string): Promise<void> {
    const { shapes, snapshotTransfers, snapshotSender, now } = this.#mesh
    const scope = shapes.assertActiveForPeer(peerId)
    const underWay = snapshotTransfers.open(peerId).filter(({ state }) => state === 'sending')
    const fits = ({ shapeJson }: SnapshotTransferRecord) =>
      scope ? sameVersion(JSON.parse(shapeJson ?? 'null'), scope) : true
    if (underWay.some((transfer) => fits(transfer) && !snapshotSender.wasLost(transfer))) return
    // The peer has lost it, or refuses it since it was made under another Shape.
    for (const transfer of underWay) snapshotTransfers.reject(transfer)
    const { times = 0, until = 0 } = this.#sent.get(peerId) ?? {}
    if (isBackedOff(until, now(), SEND_AGAIN)) return
    this.#sent.set(peerId, { times: times + 1, until: now() + backOffMs(times, SEND_AGAIN) })
    await this.sendPresentState(peerId)
  }
}
