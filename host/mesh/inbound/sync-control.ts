/*
 * Checks a control message for protocol, generation and kind, and passes it to the part of the
 * Mesh that `HANDLERS` names for its kind. Snapshot manifests and chunks must also fit the current
 * Shape. A handler's result becomes a verdict, while most failures leave as thrown errors for the
 * caller to sort out. When a snapshot message is refused, the receiver is told first, so that the
 * whole transfer ends with it.
 */
import { fields, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { SYNC_PROTOCOL_VERSION } from '../../../runtime/app-sync/protocol.mts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import type { Payload } from '../mesh-context.ts'
import { isMeshRejected, MeshError, meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { checkShapeScope } from '../shapes/shape-scope.ts'
import type { Verdict } from './inbound-rows.ts'

export type SyncControlKind =
  | 'generation-activated'
  | 'replica-incarnation'
  | 'shape-activated'
  | 'range-request'
  | 'reset-required'
  | 'snapshot-request'
  | 'snapshot-manifest'
  | 'snapshot-chunk'
  | 'snapshot-complete'

/**
 * Only a result of exactly `false` has a meaning: the part is busy and the message should come
 * again. Anything else, `undefined` included, commits it.
 */
type Handler = (mesh: MeshService, senderId: string, payload: Payload, createdAt: string) => unknown

/**
 * The keys are also the list of kinds that `#checkKind` accepts at run time, and the `Record` type
 * makes a new kind without a handler a type error.
 */
const HANDLERS: Record<SyncControlKind, Handler> = {
  'generation-activated': ({ identities }, from, payload, createdAt) =>
    identities.onGenerationActivated(from, payload, createdAt),
  'replica-incarnation': ({ identities }, from, payload, createdAt) =>
    identities.onAnnouncement(from, payload, createdAt),
  'shape-activated': ({ shapes }, from, payload) => shapes.record(from, payload),
  'range-request': ({ ranges }, from, payload) => ranges.answer(from, payload),
  'reset-required': ({ repairRequests }, from, payload) => repairRequests.onResetRequired(from, payload),
  'snapshot-request': ({ snapshotSender }, from, payload) => snapshotSender.onRequest(from, payload),
  'snapshot-manifest': ({ snapshotReceiver }, from, payload) => snapshotReceiver.onManifest(from, payload),
  'snapshot-chunk': ({ snapshotReceiver }, from, payload) => snapshotReceiver.onChunk(from, payload),
  'snapshot-complete': ({ snapshotSender }, from, payload, createdAt) =>
    snapshotSender.onComplete(from, payload, createdAt),
}

const invalidControl = (message: string) => meshRejected('INVALID_SYNC_CONTROL', message)
/**
 * Not made by `meshRejected`, because a message that waits for a Shape must not end its snapshot
 * transfer in `handleSyncControl`.
 */
const awaitingShape = (message: string) => new MeshError('AWAITING_SHAPE_ACTIVATION', message)

/** Checks the messages with which devices arrange catch-up, repair and identity, and hands each to its part. */
export class SyncControl {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  async handleSyncControl(payload: Payload, { senderDeviceId, createdAt }: MeshEnvelope): Promise<Verdict> {
    await this.#mesh.prepareShapeScope()
    // Stands outside the `try`, so a message with a wrong kind or generation never rejects a
    // snapshot that is under way.
    const kind = this.#checkKind(senderDeviceId, payload)
    const isSnapshot = kind === 'snapshot-manifest' || kind === 'snapshot-chunk'
    try {
      // One in whose place another is offered must not wait for its Shape.
      if (kind === 'snapshot-manifest') this.#mesh.snapshotReceiver.assertConfirmed(senderDeviceId, payload)
      if (isSnapshot) this.#checkSnapshotShape(senderDeviceId, payload.requiredShape)
      const taken = await HANDLERS[kind](this.#mesh, senderDeviceId, payload, createdAt)
      return taken === false ? { outcome: 'retryable', note: 'repair-in-progress' } : { outcome: 'committed' }
    } catch (error) {
      if (!isSnapshot || !isMeshRejected(error)) throw error
      // A chunk names its snapshot directly, a manifest has the id inside itself.
      const snapshotId = kind === 'snapshot-chunk' ? payload.snapshotId : fields(payload.manifest).id
      // The result tells whether this call was the first to reject the snapshot. The first refusal
      // is thrown on, so it is reported in full. For later chunks a short verdict without a
      // `reason` is enough.
      const first = await this.#mesh.snapshotReceiver.rejectIncomingSnapshot(
        senderDeviceId,
        snapshotId,
        error.code,
      )
      // The chunks behind a rejected one are dropped: they may be 64 MiB, and have nothing more to tell.
      if (kind === 'snapshot-chunk' && !first) return { outcome: 'rejected', code: error.code }
      throw error
    }
  }

  /**
   * Returns a kind only for the current generation. At generation 5, a message of 5 is handled,
   * one of 6 throws 'AWAITING_DATA_GENERATION', and 4 or 7 is invalid.
   */
  #checkKind(senderId: string, payload: Payload): SyncControlKind {
    const { kind, syncProtocol, dataGeneration, deviceId, replicaIncarnationId } = payload
    const generation = this.#mesh.currentGeneration()
    const ahead = dataGeneration === generation + 1
    if (syncProtocol !== SYNC_PROTOCOL_VERSION || (dataGeneration !== generation && !ahead)) {
      throw invalidControl('Sync control protocol or generation is invalid')
    }
    // `Object.hasOwn` keeps out inherited names: 'toString' would be found by `in`, and isn't a
    // kind.
    if (typeof kind !== 'string' || !Object.hasOwn(HANDLERS, kind))
      throw invalidControl('Unknown sync control kind')
    if (!ahead) return kind as SyncControlKind
    // A malformed announcement from the next generation is refused at once, since waiting wouldn't
    // make it valid. For the current generation these fields aren't checked here.
    if (kind === 'replica-incarnation' && (deviceId !== senderId || !matches(replicaIncarnationId, SHA256))) {
      throw invalidControl('Replica incarnation announcement is invalid')
    }
    throw new MeshError(
      'AWAITING_DATA_GENERATION',
      'Awaiting signed data generation before this sync control',
    )
  }

  #checkSnapshotShape(senderId: string, requiredShape: unknown): void {
    const { shapes } = this.#mesh
    const scope = shapes.currentScope()
    if (shapes.localUnverified(scope))
      throw awaitingShape('Snapshot is waiting for the local Shape to be verified again')
    const required = scope && withMeshError('SHAPE_SCOPE_REQUIRED', () => checkShapeScope(requiredShape))
    // Without a local scope there is nothing to compare with, so the snapshot passes as 'current'
    // even if it names no Shape.
    const state = scope && required ? shapes.requiredScopeState(senderId, required, scope) : 'current'
    if (state === 'stale')
      throw meshRejected('STALE_SHAPE_SCOPE', 'Snapshot requires a retired or older Shape')
    if (state === 'awaiting') throw awaitingShape('Snapshot is waiting for its required Shape activation')
  }
}
