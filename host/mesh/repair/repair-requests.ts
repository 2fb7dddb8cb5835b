import { fields, isSafeInteger, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import {
  type SnapshotManifest,
  validateSnapshotManifest,
} from '../../../runtime/app-sync/snapshot-validator.mts'
import { parseSyncFrontier } from '../app-bridge/sync-bridge-protocol.ts'
import { answered, type Payload } from '../mesh-context.ts'
import { meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'
import { repairPhase } from './repair-rows.ts'

export type RepairConfirmation = { confirmed?: boolean; evidenceId?: string | null }

const ASK_AGAIN_MS = 10 * 60_000

/**
 * How many origins of unknown devices a repair may leave here, of the 256 that a frontier has room for: at the owner for
 * each removal and once before, and at a member beyond those that the owner has.
 */
const UNKNOWN_ORIGINS = { most: 192, atOwner: 32, beyondOwner: 8 }

/** The edits for which a snapshot is offered: origin to the last of them. */
function namedIn({ originDeviceId, originReplicaIncarnationId, retainedFloor, missing }: Payload): Payload {
  return missing ? fields(missing) : { [String(originReplicaIncarnationId ?? originDeviceId)]: retainedFloor }
}

/** Messages about one snapshot overtake each other, so it is offered for all that any of them names. */
function joined(request: Payload, earlier: Payload): Payload {
  const missing = { ...namedIn(earlier) }
  for (const [origin, seq] of Object.entries(namedIn(request)))
    missing[origin] = Math.max(Number(seq), Number(missing[origin] ?? 0))
  const retainedFloor = Math.max(Number(request.retainedFloor), Number(earlier.retainedFloor))
  // Checked again for its size: with each message, a member could name more origins.
  return { ...request, retainedFloor, missing: parseSyncFrontier(missing) }
}

/** Snapshots that peers have offered to this device. None is asked for before the person has confirmed it. */
export class RepairRequests {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** False when the offer must wait for the end of a repair that is under way. */
  async onResetRequired(peerId: string, request: Payload): Promise<boolean> {
    const { appBridge, appReady, repairs, workspaceId, currentGeneration } = this.#mesh
    const scope = { workspaceId, dataGeneration: currentGeneration() }
    const manifest = request.manifest
      ? withMeshError('INVALID_SNAPSHOT', () => validateSnapshotManifest(request.manifest, scope))
      : null
    if (request.differs === true) this.#mesh.sameRecords.noteOffered(peerId)
    if (appReady()) {
      const { frontier, held } = await this.#readFrontier()
      if (this.#resetCovered(peerId, request, held)) return true
      if (manifest) this.#assertFewOrigins(peerId, frontier, manifest)
    }
    const repair = repairs.get(peerId)
    const same = repair?.manifest?.id === manifest?.id
    // Messages overtake each other. A peer has one offer at a time, so only its newest still stands.
    const isOlder = (manifest?.createdAt ?? '') < (repair?.manifest?.createdAt ?? '')
    if (repair && repairPhase(repair) === 'offered' && isOlder) return true
    if (repairPhase(repair) === 'arriving' && (same || isOlder || !manifest)) return same
    if (repair?.manifest && repairPhase(repair) === 'arriving')
      await appBridge.discardSnapshotImport(repair.manifest.id).catch(() => {})
    if (same && repair?.evidenceId) return true
    const standing = repairPhase(repair) === 'offered' ? repair : undefined
    const earlier = same ? standing?.request : null
    const whole = earlier ? withMeshError('INVALID_SYNC_CONTROL', () => joined(request, earlier)) : request
    // The person may have agreed to the earlier one just now.
    const confirmedAt = standing?.confirmedAt
    repairs.replace(peerId, { state: 'reset-required', request: whole, manifest, confirmedAt })
    const { originDeviceId, retainedFloor } = whole
    this.#mesh.emit('repair-required', { from: peerId, originDeviceId, retainedFloor, manifest })
    return true
  }

  /** `evidenceId` names the Recovery point that keeps the data as it was before. */
  async confirmRepair(peerId: string, { confirmed, evidenceId }: RepairConfirmation = {}) {
    const { db, appBridge, remoteAuthority, repairs, outbox, timestamp } = this.#mesh
    if (confirmed !== true || typeof evidenceId !== 'string' || evidenceId === '') {
      throw new Error('Sync repair requires explicit confirmation and preserved Recovery evidence')
    }
    const unavailable = 'A pinned sync repair offer is unavailable'
    const offered = repairs.get(peerId)
    const manifest = answered(offered?.state === 'reset-required' ? offered.manifest : null, unavailable)
    const snapshotId = manifest.id
    await remoteAuthority.assertRemoteAuthority(peerId)
    this.#assertFewOrigins(peerId, await appBridge.frontier(), manifest)
    const progress = await appBridge.beginSnapshotImport(manifest, 'merge')
    db.transaction(() => {
      const repair = repairs.of(peerId, snapshotId)
      if (repair?.state !== 'reset-required') throw new Error(unavailable)
      repairs.update(repair, { state: 'awaiting-snapshot', progress, evidenceId, confirmedAt: timestamp() })
      this.#ask(peerId, snapshotId)
    })
    await outbox.flush()
    return { peerId, state: 'awaiting-snapshot', snapshotId, evidenceId } as const
  }

  /** Asks again for snapshots of which nothing comes any more: a backup may have taken the request from the peer. */
  async askAgain(): Promise<void> {
    const { peers, repairs, outbox, now } = this.#mesh
    for (const repair of repairs.all()) {
      const { peerId, state, manifest, evidenceId, updatedAt } = repair
      const isComing = state === 'awaiting-snapshot' || state === 'receiving-snapshot'
      if (!isComing || !evidenceId || !peers.get(peerId)?.link.online) continue
      if (Math.abs(now() - timestampMs(updatedAt)) < ASK_AGAIN_MS) continue
      repairs.update(repair, { state })
      this.#ask(peerId, manifest?.id)
      await outbox.flush()
    }
  }

  /** Closes the offers whose missing history has arrived in another way. */
  async settle(): Promise<void> {
    const { appReady, repairs } = this.#mesh
    const waiting = () => repairs.all().filter(({ state }) => state === 'reset-required')
    if (!appReady() || waiting().length === 0) return
    const { held } = await this.#readFrontier()
    for (const repair of waiting()) {
      if (this.#resetCovered(repair.peerId, repair.request ?? {}, held))
        repairs.update(repair, { state: 'completed' })
    }
  }

  #ask(peerId: string, snapshotId: string | undefined): void {
    const { outbox } = this.#mesh
    outbox.queueDurable('sync-control', outbox.control('snapshot-request', { snapshotId }), peerId)
  }

  /** An app that waits for its data holds none, whatever numbers its frontier names. */
  async #readFrontier(): Promise<{ frontier: Frontier; held: Frontier | null }> {
    const { appBridge } = this.#mesh
    const status = await appBridge.syncStatus?.()
    const frontier = status?.frontier ?? (await appBridge.frontier())
    return { frontier, held: status?.waiting ? null : frontier }
  }

  /**
   * A removed device may have written under an id that this one has never heard of, and a member can invent any number. A
   * frontier never loses one. Once that member is removed, what each device has taken must find room in all of them
   * together: so a member takes few before the owner has them, and the owner more after each removal.
   */
  #assertFewOrigins(peerId: string, frontier: Frontier, manifest: SnapshotManifest): void {
    const { authority, incarnations, frontiers, peers } = this.#mesh
    const { members, revoked } = authority
    const isUnknown = (origin: string) =>
      !members.has(origin) && !revoked.has(origin) && incarnations.authorOf(origin) === null
    const here = Object.keys(frontier).filter(isUnknown)
    const given = Object.keys({ ...manifest.frontier, ...manifest.sparseReceipts }).filter(isUnknown)
    const all = new Set([...here, ...given])
    if (all.size === here.length) return
    const owner = peers.ids().find((id) => authority.isOwner(id))
    const doubtful = all.difference(new Set(owner ? Object.keys(frontiers.stored(owner)) : []))
    const few = owner ? UNKNOWN_ORIGINS.beyondOwner : UNKNOWN_ORIGINS.atOwner * (1 + revoked.size)
    // After a restore all write under new ids, and this device may not have heard of each member's yet.
    const unheard = peers.ids().filter((id) => incarnations.peerOrigin(id) === null).length
    const isCredible = peerId === owner || doubtful.size <= few + unheard
    if (isCredible && all.size <= UNKNOWN_ORIGINS.most) return
    throw meshRejected('INVALID_SNAPSHOT', 'Sync snapshot names more origins than this app can have')
  }

  #resetCovered(peerId: string, request: Payload, frontier: Frontier | null): boolean {
    // Restored data that nobody has edited since has only zeros in its frontier.
    if (!frontier) return false
    const { incarnations, lostHistory, sameRecords } = this.#mesh
    const { dataGeneration, originDeviceId, originReplicaIncarnationId, retainedFloor, missing } = request
    if (request.differs === true) return sameRecords.areSameAs(peerId)
    if (missing && dataGeneration === this.#mesh.currentGeneration()) {
      // An offer is made once, and may be needed though another peer is being asked when it comes.
      if (lostHistory.canReturnFrom(peerId) && Object.hasOwn(fields(missing), incarnations.localOrigin()))
        return false
      return Object.entries(fields(missing)).every(([origin, seq]) => (frontier[origin] ?? 0) >= Number(seq))
    }
    const origin = incarnations.peerOrigin(peerId)
    return (
      dataGeneration === this.#mesh.currentGeneration() &&
      originDeviceId === peerId &&
      origin !== null &&
      (originReplicaIncarnationId ?? originDeviceId) === origin &&
      isSafeInteger(retainedFloor, 1) &&
      isSafeInteger(frontier[origin], retainedFloor)
    )
  }
}
