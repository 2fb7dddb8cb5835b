import { setTimeout } from 'node:timers/promises'
import { fields } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier, SyncOperation } from '../../../runtime/app-sync/protocol.mts'
import { SYNC_BATCH_MAX_OPERATIONS } from '../app-bridge/sync-bridge-protocol.ts'
import { meshList, meshNumber, meshText } from '../mesh-context.ts'
import { errorCodeOf, MeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { type ShapeVersion, shapeActivationRequired } from '../shapes/shape-scope.ts'
import { validateOperationBatch } from './operation-batch.ts'
import { outboxOverHalfFull, outboxShareIsUsed } from './outbox-rows.ts'

/** Queues the app's own operations as they happen. Whatever is not queued here reaches the peers by catch-up. */
export class Broadcast {
  readonly #mesh: MeshService
  /** How far the app has told of its own operations, by origin. */
  readonly #heard: Frontier = {}

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  listen(): void {
    this.stopListening()
    this.#mesh.appBridge.on('operations', this.#onAppOperations)
  }

  stopListening(): void {
    this.#mesh.appBridge.off('operations', this.#onAppOperations)
  }

  /** Queues what the app has not told of yet: a page may save something as it closes. */
  async hearOut(): Promise<void> {
    const { appBridge, appReady, frontiers, incarnations } = this.#mesh
    const origin = incarnations.localOrigin()
    const heard = this.#heard[origin] ?? frontiers.local[origin]
    if (heard === undefined || !appReady()) return
    const frontier = await appBridge.frontier()
    const last = Math.min(frontier[origin] ?? 0, heard + SYNC_BATCH_MAX_OPERATIONS)
    if (last <= heard) return
    const range = await appBridge.range(origin, heard + 1, last)
    if (range?.outcome === 'committed')
      await this.broadcastOperations({ operations: range.operations, frontier })
  }

  /** `recipients` are for operations that a peer has asked for again. */
  async broadcastOperations(record: unknown): Promise<{ queuedOperations: number } | undefined> {
    const { life, shapes, peers, pending, outbox, report, incarnations, currentGeneration, settings } =
      this.#mesh
    const {
      operations: given,
      frontier = {},
      dataGeneration = currentGeneration(),
      recipients,
    } = fields(record)
    const generation = meshNumber(dataGeneration)
    const named = recipients === undefined || recipients === null ? null : meshList(recipients).map(meshText)
    if (life.quiesced) {
      throw new MeshError(
        'GENERATION_TRANSITION_ACTIVE',
        'Sync writes are quiesced for a data-generation transition',
      )
    }
    const shapeScope = shapes.currentScope()
    if (shapes.localUnverified(shapeScope)) throw shapeActivationRequired()
    if (!Array.isArray(given) || given.length === 0) return
    const operations = this.#admit(given, frontier, generation)
    if (!operations) return
    if (!named) this.#heard[incarnations.localOrigin()] = operations.at(-1)!.seq
    const peerIds = this.#recipients(named, shapeScope)
    const queuedOperations = peerIds.length * operations.length
    if (queuedOperations === 0) return { queuedOperations }
    if (!pending.hasRoom(queuedOperations)) {
      throw new MeshError('SYNC_BACKPRESSURE', 'Sync send queue is full; applying backpressure')
    }
    pending.add(peerIds, { operations, frontier: frontier as Frontier, shapeScope })
    const held = peerIds.find((peerId) => !peers.compatible(peerId))
    if (held) report.status(peers.repairRequired(held) ? 'repair required' : 'upgrade required')
    report.settle()
    await setTimeout(settings.batchDelayMs)
    await outbox.flush()
    return { queuedOperations }
  }

  readonly #onAppOperations = (record: unknown): void => {
    this.broadcastOperations(record).catch((error) => {
      // An owner who is changing the app is no failure: catch-up follows the next Shape.
      if (errorCodeOf(error) !== 'SHAPE_ACTIVATION_REQUIRED') this.#mesh.report.fail(error)
    })
  }

  /** Null for operations of another generation. */
  #admit(operations: unknown[], frontier: unknown, generation: number): SyncOperation[] | null {
    const { identity, incarnations, workspaceId, currentGeneration, quarantine } = this.#mesh
    const setAside = (reason: string) =>
      quarantine({ generation, senderId: identity.deviceId, envelope: { operations, frontier }, reason })
    if (generation !== currentGeneration()) {
      setAside('stale-local-outbound')
      return null
    }
    try {
      return validateOperationBatch(operations, {
        authenticatedOrigin: identity.deviceId,
        expectedReplicaIncarnation: incarnations.localOrigin(),
        workspaceId,
        dataGeneration: generation,
      })
    } catch (error) {
      setAside(`invalid-local-operation:${errorCodeOf(error) || 'invalid'}`)
      throw error
    }
  }

  /** A device that is lost, takes nothing or doesn't run the present Shape must not fill the queues for everybody. */
  #recipients(named: string[] | null, shapeScope: ShapeVersion | null): string[] {
    const { db, peers, shapes, frontiers } = this.#mesh
    const taking = peers
      .ids()
      .filter((peerId) => shapes.activeForPeer(peerId, shapeScope) && !outboxShareIsUsed(db, peerId))
    if (named) return taking.filter((peerId) => named.includes(peerId))
    const awayToo = !outboxOverHalfFull(db)
    // To one that is there, catch-up brings the earlier ones first.
    return taking.filter((peerId) =>
      peers.get(peerId)?.link.online ? !frontiers.isFarBehind(peerId) : awayToo,
    )
  }
}
