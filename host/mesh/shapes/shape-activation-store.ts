import { setTimeout } from 'node:timers/promises'
import { fields, isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import { MeshError, meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { type LocalShape, type ShapeActivationRecord, type ShapeBarrier, ShapeRows } from './shape-rows.ts'
import {
  checkShapeScope,
  type ShapeScope,
  type ShapeVersion,
  sameScope,
  sameVersion,
  shapeActivationRequired,
} from './shape-scope.ts'

const SHAPE_WAIT_POLL_MS = 25
/** A clock that was further ahead takes some more refusals. */
const OUTBID_MS = 10 * 365 * 86_400_000

export type ShapeActivationAttestation = Omit<ShapeActivationRecord, 'accepted'> & {
  sourceDigest: string
  runtimeReady: true
  activatedAt: string
}

export type ShapeWaitOptions = { timeoutMs?: number; signal?: AbortSignal }

const invalidActivation = (message: string) => meshRejected('INVALID_SHAPE_ACTIVATION', message)
const awaitingActivation = (message: string) => new MeshError('AWAITING_SHAPE_ACTIVATION', message)

/**
 * The barrier that keeps data written under a Shape from a peer until the peer has confirmed that it runs it.
 *
 * It is `expected` while a Shape is on its way to the peer, and `active` once the peer has confirmed one. Beside it
 * stands the peer's last word on what it runs, which may be a Shape that isn't `accepted` here. Data goes to the peer
 * only while both name the Shape that runs on this device.
 */
export class ShapeActivationStore {
  readonly #mesh: MeshService
  readonly #rows: ShapeRows

  constructor(mesh: MeshService) {
    this.#mesh = mesh
    this.#rows = new ShapeRows(mesh)
  }

  /** The Shape that runs here: the one that the app's source is, provided that this device has run or shared it. */
  currentScope(): ShapeScope | null {
    const shapeId = this.#mesh.sourceShapeId()
    const shape = shapeId && this.localState(shapeId)
    return shape ? { shapeId, syncSchemaVersion: shape.syncSchemaVersion, manifestDigest: null } : null
  }

  /** True when the source was a Shape and has been changed since. */
  localUnverified(scope: ShapeVersion | null = this.currentScope()): boolean {
    return !scope && this.activeShapeId() !== null
  }

  /** The last Shape that ran here, although the source may have been changed since. */
  activeShapeId(): string | null {
    return this.#rows.activeLocalId()
  }

  /** Brings the queues in line with the Shape that the app's source is now. */
  adoptSource(): void {
    const { db, peers } = this.#mesh
    const scope = this.currentScope()
    if (scope) this.activateLocal(scope)
    // Catch-up brings them their edits once they run this Shape.
    for (const peerId of peers.ids().filter((peerId) => !this.activeForPeer(peerId, scope)))
      db.run('DELETE FROM mesh_pending_operations WHERE peer_id = ?', peerId)
  }

  /**
   * Records that the app's source is this Shape. The others are told once the digest of its manifest is known, from when
   * it was sent or received. Queued operations of the same sync schema follow the new Shape.
   */
  activateLocal(activation: ShapeVersion & { manifestDigest?: string | null }): void {
    const scope = checkShapeScope(activation)
    this.#rows.activateLocal(scope)
    this.#mesh.db.run(
      'UPDATE mesh_pending_operations SET shape_id = ?1 WHERE sync_schema_version = ?2 AND shape_id <> ?1',
      scope.shapeId,
      scope.syncSchemaVersion,
    )
    this.#mesh.inbound.replaySoon()
  }

  /** Takes what peers have said over to a new key. Two that are never on together would else wait for each other. */
  keepPeerRecords(earlierEpoch: number): void {
    this.#rows.keepPeerRecords(earlierEpoch)
  }

  localState(shapeId: string): LocalShape | null {
    return this.#rows.local(shapeId) ?? null
  }

  localAttestation(scope: ShapeVersion | null = this.currentScope()): ShapeActivationAttestation | null {
    const shape = scope && this.localState(scope.shapeId)
    if (!scope || shape?.state !== 'active' || !sameVersion(shape, scope)) return null
    const record = this.#rows.record(this.#mesh.identity.deviceId)
    if (!record || !sameScope(record, shape)) return null
    return { ...record, sourceDigest: shape.shapeId, runtimeReady: true, activatedAt: shape.activatedAt }
  }

  /** After a start: a peer may know this device by a later Shape, which a backup has taken from it. */
  renewAttestation(): ShapeActivationAttestation | null {
    if (this.localAttestation()) this.#rows.renewRecord()
    return this.localAttestation()
  }

  /**
   * Says this device's word above the later one that a peer remembers: from before a backup of this device, or from when
   * its clock was ahead.
   */
  outbidAttestation(): ShapeActivationAttestation | null {
    const said = this.localAttestation()
    // A hostile peer can refuse every word.
    if (!said || said.activationRevision > this.#mesh.now() + 20 * OUTBID_MS) return null
    this.#rows.renewRecord(OUTBID_MS)
    return this.localAttestation()
  }

  /** True when a peer has refused this device's present word because it remembers a later one. */
  isOutdatedFor(peerId: string, refused: { activationRevision?: unknown }): boolean {
    const said = this.localAttestation()
    if (!said || refused.activationRevision !== said.activationRevision) return false
    // An owner also refuses the Shapes that it has replaced.
    const isOwner = this.#mesh.authority.isOwner(peerId)
    return !isOwner || sameScope(this.#rows.record(peerId), said)
  }

  /** Notes that a Shape is on its way to the peer. */
  expect(peerId: string, value: unknown): ShapeBarrier {
    if (!this.#mesh.peers.has(peerId)) throw new Error('Shape activation target is not an active member')
    const scope = checkShapeScope(value, true)
    if (this.activeForPeer(peerId, scope)) return this.#rows.barrier(peerId)!
    const barrier = this.#rows.setBarrier(peerId, scope, 'expected')
    this.#mesh.emit('shape-barrier', { peerId, state: 'expected', ...scope })
    return barrier
  }

  /** From here on the peer counts as having no Shape, and as having been sent none. */
  forget(peerId: string): void {
    const { db, shapeDeliveries } = this.#mesh
    db.transaction(() => {
      this.#rows.forget(peerId)
      shapeDeliveries.clear(peerId)
    })
  }

  /** A joining device that has no Shape yet may have run one all the same, before it was put back to a backup. */
  noteWithout(peerId: string, saidAt: string): void {
    const record = this.#rows.record(peerId)
    // The word may have been overtaken by the one that it runs the Shape now.
    if (record && record.activationRevision < timestampMs(saidAt)) this.forget(peerId)
  }

  /**
   * Takes a peer's attestation. Messages overtake each other, so a lower revision is an older word: but not in a greeting,
   * which is what the peer says now. A backup or a wrong clock may have set its revisions back.
   */
  record(peerId: string, attestation: unknown, { greeted = false } = {}): ShapeBarrier {
    const { db, peers, catchUp } = this.#mesh
    if (!peers.has(peerId)) throw new Error('Shape activation sender is not an active member')
    const record = checkAttestation(attestation)
    const scope = checkShapeScope(record)
    const current = this.currentScope()
    if (current?.shapeId === scope.shapeId && current.syncSchemaVersion > scope.syncSchemaVersion) {
      throw invalidActivation('Shape activation refers to a superseded local schema')
    }
    const stored = this.#rows.record(peerId)
    const isRepeated = stored?.activationRevision === record.activationRevision && sameScope(stored, scope)
    if (!stored || greeted || record.activationRevision > stored.activationRevision) {
      // Stored before it is accepted: the peer has left its earlier Shape in any case.
      if (!isRepeated) this.#rows.setRecord(peerId, { ...record, accepted: false })
    } else if (!isRepeated) {
      throw invalidActivation('Shape activation revision is stale or conflicts with its attested scope')
    }
    this.#assertAcceptable(scope, this.peerState(peerId))
    const barrier = db.transaction(() => {
      this.#rows.setRecord(peerId, { ...record, accepted: true })
      return this.#rows.setBarrier(peerId, scope, 'active')
    })
    this.#mesh.emit('shape-barrier', { peerId, state: 'active', ...scope })
    peers.noteClosed(peerId, false)
    catchUp.resume(peerId)
    return barrier
  }

  peerState(peerId: string): ShapeBarrier | null {
    return this.#rows.barrier(peerId) ?? null
  }

  activeForPeer(peerId: string, scope: ShapeVersion | null = this.currentScope()): boolean {
    if (!scope) return !this.localUnverified(null)
    const barrier = this.peerState(peerId)
    if (barrier?.state !== 'active' || !sameVersion(barrier, scope)) return false
    const record = this.#rows.record(peerId)
    return record?.accepted === true && sameScope(record, barrier)
  }

  /** True when the peer has said which Shape it runs, or that it still waits for its first data. */
  isHeard(peerId: string): boolean {
    return this.#rows.record(peerId) !== null || this.#mesh.frontiers.awaitsData(peerId)
  }

  /** True when the peer has said that it runs another Shape than the one it had confirmed, or was sent. */
  runsAnotherShape(peerId: string): boolean {
    return this.#rows.record(peerId)?.accepted === false
  }

  /** The peer runs a Shape that never ran here, while others did: this device may be the older one. */
  runsUnknownShape(peerId: string): boolean {
    const record = this.#rows.record(peerId)
    return record !== null && this.activeShapeId() !== null && this.localState(record.shapeId) === null
  }

  assertActiveForPeer(peerId: string, scope: ShapeVersion | null = this.currentScope()): ShapeScope | null {
    if (this.activeForPeer(peerId, scope)) return scope && checkShapeScope(scope)
    if (!scope) throw shapeActivationRequired()
    throw shapeActivationRequired('Receiver-confirmed Shape activation is required before data transfer')
  }

  /** Without a scope, for whichever Shape the peer is sent last. */
  async waitForActivation(
    peerId: string,
    scope: ShapeVersion | null,
    { timeoutMs = 300_000, signal }: ShapeWaitOptions = {},
  ): Promise<ShapeBarrier> {
    if (!isSafeInteger(timeoutMs, 1)) throw new Error('Shape activation timeout is invalid')
    for (const deadline = performance.now() + timeoutMs; performance.now() < deadline; ) {
      if (signal?.aborted) throw signal.reason ?? new Error('Shape activation wait was aborted')
      const barrier = this.peerState(peerId)
      if (barrier && this.activeForPeer(peerId, scope ?? barrier)) return barrier
      await setTimeout(SHAPE_WAIT_POLL_MS)
    }
    throw new MeshError(
      'SHAPE_ACTIVATION_TIMEOUT',
      'Timed out waiting for receiver-confirmed Shape activation',
    )
  }

  /** How the Shape that a peer's data requires relates to the one that runs here. */
  requiredScopeState(
    peerId: string,
    required: ShapeVersion,
    current: ShapeVersion,
  ): 'current' | 'stale' | 'awaiting' {
    if (sameVersion(required, current)) return 'current'
    const isStale =
      this.#retired(required) ||
      required.syncSchemaVersion < current.syncSchemaVersion ||
      // A backup may have taken a later Shape from this device, and the peer has since left that one too.
      this.activeForPeer(peerId, current)
    return isStale ? 'stale' : 'awaiting'
  }

  #retired({ shapeId }: ShapeVersion): boolean {
    return this.localState(shapeId)?.state === 'retired'
  }

  #assertAcceptable(scope: ShapeScope, barrier: ShapeBarrier | null): void {
    const retired = this.#retired(scope)
    const otherScope = barrier !== null && !sameVersion(barrier, scope)
    if (barrier?.state === 'expected') {
      if (retired && otherScope) throw invalidActivation('Shape activation refers to a retired local Shape')
      if (!sameScope(barrier, scope))
        throw awaitingActivation('Shape activation does not match the expected transfer')
      // It is what the peer was sent, even if this device has moved on for the sake of another.
      return
    }
    // Under a new key the owner signs the same version again, which only those get who lack it.
    const isOwnVersion = sameVersion(this.localAttestation(), scope)
    if (retired || (otherScope && !isOwnVersion)) {
      throw awaitingActivation('Awaiting local Shape activation before accepting peer activation')
    }
  }
}

function checkAttestation(value: unknown): ShapeActivationRecord {
  const {
    activationVersion,
    activationRevision,
    sourceDigest,
    runtimeReady,
    shapeId,
    syncSchemaVersion,
    manifestDigest,
  } = fields(value)
  if (activationVersion !== 1 || !isSafeInteger(activationRevision, 1)) {
    throw invalidActivation('Shape activation attestation version or revision is invalid')
  }
  const scope = withMeshError('INVALID_SHAPE_ACTIVATION', () =>
    checkShapeScope({ shapeId, syncSchemaVersion, manifestDigest }, true),
  )
  if (sourceDigest !== scope.shapeId || runtimeReady !== true) {
    throw invalidActivation('Shape activation attestation is invalid')
  }
  return { activationVersion, activationRevision, ...scope }
}
