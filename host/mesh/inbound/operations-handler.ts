/*
 * Takes a peer's decoded payload of operations, with or without a snapshot, to a verdict. Checks
 * that need no app come first: `#objection` looks at the state of the Mesh, `#validate` at the
 * contents. Then the caller's claim is taken, and `#apply` hands the batch to the app bridge,
 * queued by sender. The app's answer decides whether the message is retried, refused or committed.
 * A commit also records the row, asks for missing ranges and passes on the sender's frontier.
 */
import { SYNC_PROTOCOL_VERSION, type SyncOperation } from '../../../runtime/app-sync/protocol.mts'
import { type SyncSnapshot, validateSnapshotPayload } from '../../../runtime/app-sync/snapshot-validator.mts'
import { KeyedQueue } from '../../core/async/keyed-queue.ts'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import type { Payload } from '../mesh-context.ts'
import { errorCodeOf, meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { validateOperationBatch } from '../outbox/operation-batch.ts'
import { assertFromOwner } from '../repair/snapshot-receiver.ts'
import { checkShapeScope, type ShapeScope } from '../shapes/shape-scope.ts'
import { INBOUND_BUSY, type Verdict } from './inbound-rows.ts'

/**
 * What `#validate` gives for a good payload. It must not get a field named `outcome`, since
 * `handle` tells a `Verdict` from a `Batch` by that key alone. `dataGeneration` is the number that
 * the contents were checked against, and it goes to the app unchanged even if the batch has to
 * queue.
 */
type Batch = { operations: SyncOperation[]; snapshot: SyncSnapshot | null; dataGeneration: number }

export const LOCAL_SHAPE_UNVERIFIED = 'local-shape-unverified'
/** The app has no room for an edit behind a hole. */
export const RECEIPTS_FULL = 'SYNC_RECEIPTS_FULL'

const wait = (code: string, note: string): Verdict => ({ outcome: 'retryable', code, note })
const refuse = (code: string, reason: string, error?: unknown): Verdict => ({
  outcome: 'rejected',
  code,
  reason,
  error,
})

export const upgradeRequired = () => meshRejected('SYNC_UPGRADE_REQUIRED', 'Peer sync upgrade is required')

/** Decides whether a peer's batch is applied now, waits or is refused, and hands it to the app. */
export class OperationsHandler {
  readonly #mesh: MeshService
  /** Batches of one sender that overtook each other would look like holes in its history. */
  readonly #applying = new KeyedQueue()

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /**
   * After `prepareShapeScope` nothing is awaited until `claim` has been called, so the state that
   * the checks judged can't change before the claim. When `claim` returns false, the app hasn't
   * been given anything. An error thrown while applying leaves this method as a throw, not as a
   * verdict, and the row isn't committed.
   */
  async handle(envelope: MeshEnvelope, payload: Payload, claim: () => boolean): Promise<Verdict> {
    const { db, inboundRows: rows, frontiers, ranges, diagnostics, appBridge } = this.#mesh
    const from = envelope.senderDeviceId
    await this.#mesh.prepareShapeScope()
    const batch = this.#objection(from, payload) ?? this.#validate(from, payload)
    if ('outcome' in batch) return batch
    if (!claim()) return INBOUND_BUSY
    const { snapshotState, answer } = await this.#applying.run(from, () => this.#apply(from, batch))
    // `answer` is null for a batch without operations, which therefore passes both checks and is
    // committed. When the receipts are full and no hole of this sender is known, waiting would
    // bring nothing, so the message is rejected, without a `reason`.
    if (answer?.outcome === 'retryable') {
      // While an edit waits here, its sender's catch-up does too, and nothing else would bring those before it.
      if (answer.code === RECEIPTS_FULL && !(await this.#knowsHoleOf(from)))
        return { outcome: 'rejected', code: RECEIPTS_FULL }
      return { outcome: 'retryable', note: answer.error || 'app apply is retryable' }
    }
    if (answer?.outcome === 'rejected') {
      // An app that refuses without a code gives the code 'APP_REJECTED' and the reason
      // 'app-rejected-operation:rejected'.
      const { code } = answer
      const reason = `app-rejected-operation:${code || 'rejected'}`
      return { outcome: 'rejected', code: code || 'APP_REJECTED', reason, byApp: true }
    }
    // The app has the batch on its own disk, and would know it again.
    db.unsynced(() => rows.commit(envelope))
    if (answer) {
      diagnostics.captureReceipts(answer)
      ranges.requestMissingRanges(from, answer.receiptState)
    }
    // A batch without operations has no answer to take the frontier from, so the app is asked for
    // it.
    const frontier = answer?.frontier ?? (await appBridge.frontier())
    // A snapshot without operations is no greeting: its frontier is saved in the ordinary way, as
    // with edits.
    const isGreeting = batch.operations.length === 0 && !batch.snapshot
    if (isGreeting) frontiers.takeGreeting(envelope, payload)
    if (isGreeting) frontiers.noteAwaited(envelope, payload)
    else frontiers.saveFrontier(from, payload.frontier ?? {}, envelope.createdAt)
    const event = {
      from,
      count: batch.operations.length,
      queued: false,
      snapshot: batch.snapshot !== null,
    } as const
    return {
      outcome: 'committed',
      frontier,
      // Nothing is emitted here. Whoever receives the verdict calls `announce`, and the event then
      // also tells whether the snapshot was applied or skipped.
      announce: () => this.#mesh.emit('operations', { ...event, ...snapshotState }),
    }
  }

  /**
   * The first objection wins, so the order decides what the sender is told: with both an old Shape
   * and another generation it hears of the Shape. Null means that the batch may go on to
   * `#validate`.
   */
  #objection(from: string, payload: Payload): Verdict | null {
    const { life, peers, shapes, report, currentGeneration } = this.#mesh
    if (life.quiesced) return wait('GENERATION_TRANSITION_ACTIVE', 'generation-transition-active')
    if (payload.syncProtocol !== SYNC_PROTOCOL_VERSION) {
      report.status('upgrade required')
      return refuse('INCOMPATIBLE_SYNC_PROTOCOL', 'incompatible-sync-protocol', upgradeRequired())
    }
    const scope = shapes.currentScope()
    if (shapes.localUnverified(scope)) return wait('AWAITING_SHAPE_ACTIVATION', LOCAL_SHAPE_UNVERIFIED)
    // Without a current scope no Shape is demanded, and `requiredShape` isn't even read.
    const shapeObjection = scope && this.#shapeObjection(from, payload.requiredShape, scope)
    if (shapeObjection) return shapeObjection
    if (peers.repairRequired(from))
      return refuse('STALE_MEMBER_REPAIR_REQUIRED', 'stale-member-repair-required')
    // Only the same generation passes. At generation 3, a batch of 2 and a batch of 4 are refused
    // alike, whereas `SyncControl` lets a message that is one ahead wait.
    if (payload.dataGeneration !== currentGeneration())
      return refuse('STALE_DATA_GENERATION', 'stale-inbound-operation')
    // A call would wait for the app, and with it the replay pass that may hold the Shape which starts the app.
    return this.#mesh.appReady() ? null : wait('APP_BRIDGE_NOT_READY', 'app-not-ready')
  }

  #shapeObjection(from: string, requiredShape: unknown, scope: ShapeScope): Verdict | null {
    const { shapes } = this.#mesh
    let required: ShapeScope
    try {
      required = checkShapeScope(requiredShape)
    } catch (error) {
      const code = 'SHAPE_SCOPE_REQUIRED'
      return refuse(code, 'missing-or-invalid-shape-scope', meshRejected(code, errorMessage(error)))
    }
    // Every state other than 'current' and 'stale' means waiting, so the message is kept for a
    // Shape that may still be activated.
    const state = shapes.requiredScopeState(from, required, scope)
    if (state === 'current') return null
    if (state === 'stale') return refuse('STALE_SHAPE_SCOPE', 'stale-shape-scope')
    return wait('AWAITING_SHAPE_ACTIVATION', 'awaiting-shape-activation')
  }

  #validate(from: string, payload: Payload): Batch | Verdict {
    const { incarnations, workspaceId, currentGeneration } = this.#mesh
    const scope = { workspaceId, dataGeneration: currentGeneration() }
    // Operations are checked against this incarnation. As long as none is known for the sender
    // they can't be judged, so they wait and aren't refused.
    const expectedReplicaIncarnation = incarnations.peerOrigin(from)
    if (!expectedReplicaIncarnation)
      return wait('AWAITING_REPLICA_INCARNATION', 'awaiting-replica-incarnation')
    try {
      const operations = withMeshError('INVALID_OPERATION', () =>
        validateOperationBatch(payload.operations ?? [], {
          ...scope,
          authenticatedOrigin: from,
          expectedReplicaIncarnation,
        }),
      )
      // Operations may come from any sender that got this far, but a snapshot has to pass
      // `assertFromOwner` before its contents are looked at. A throw from here ends in the same
      // `catch` as a malformed batch, so good operations are refused along with a bad snapshot.
      if (payload.snapshot) assertFromOwner(this.#mesh, from)
      const snapshot = payload.snapshot
        ? withMeshError('INVALID_SNAPSHOT', () => validateSnapshotPayload(payload.snapshot, scope))
        : null
      return { operations, snapshot, dataGeneration: scope.dataGeneration }
    } catch (error) {
      return refuse(errorCodeOf(error), `invalid-inbound-operation:${errorCodeOf(error)}`, error)
    }
  }

  /** Whether the app tells of edits that it lacks before others of the sender. They are asked for until they come. */
  async #knowsHoleOf(from: string): Promise<boolean> {
    const { appBridge, incarnations } = this.#mesh
    // `syncStatus` is optional. A bridge without it counts as knowing no hole, and `handle` then
    // rejects the edit.
    const status = await appBridge.syncStatus?.()
    return status?.receiptState.missingRanges[incarnations.peerOrigin(from) ?? ''] !== undefined
  }

  async #apply(from: string, { operations, snapshot, dataGeneration }: Batch) {
    const { appBridge, life } = this.#mesh
    // Asked here and not in `handle`, because the batch may have stood in the queue while the Mesh
    // began to stop.
    if (life.stopping) throw new Error('Mesh is stopping')
    const snapshotState = { snapshotApplied: false, snapshotSkipped: false }
    try {
      if (snapshot) snapshotState.snapshotApplied = (await appBridge.applySnapshot(snapshot)).initialized
    } catch (error) {
      // A store that already has contents only makes the snapshot superfluous, and the operations
      // below are still applied. Any other error ends the batch before its operations reach the
      // app.
      if (!hasErrorCode(error, 'SNAPSHOT_STORE_NOT_EMPTY')) throw error
      snapshotState.snapshotSkipped = true
    }
    const answer = operations.length > 0 ? await appBridge.apply(operations, dataGeneration, from) : null
    return { snapshotState, answer }
  }
}
