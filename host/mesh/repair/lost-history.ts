import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { SnapshotManifest } from '../../../runtime/app-sync/snapshot-validator.mts'
import type { LostNumbers, OperationPage } from '../app-bridge/sync-bridge-protocol.ts'
import type { MeshService } from '../mesh-service.ts'
import { repairPhase } from './repair-rows.ts'

const HEEDED_AGAIN_MS = 7 * 86_400_000
const RETURNED_KEY = 'lost-edits-returned'
const keyOf = (peerId: string) => `lost-edits:${peerId}`
const pastHoleKeyOf = (peerId: string) => `lost-edits-past-hole:${peerId}`
const RETURNED = ':returned'

/** The lost edits up to number `seq` came back with a snapshot of device `from`. */
type Returned = { generation: number; seq: number; from: string }

/**
 * A device whose disk was set back learns it from a peer that holds later edits of it. The app then gives its edits new
 * numbers, for which each other device may have to confirm a repair. A claim can be false, so a member that has caused
 * this once is not heeded for a week, unless another says the same or nobody else would pay for it.
 *
 * The lost edits come back with the snapshot of a peer that has them, for which this device asks in its greetings. It
 * asks one at a time, and another when that one goes: so it remembers of each peer how many of them it has. The app
 * tells which numbers were theirs.
 */
export class LostHistory {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Reads the app's history for a peer that has so many edits of it: perhaps more than the app itself. */
  async operationsFor(peerId: string, claimed: number, cursor: string | null = null): Promise<OperationPage> {
    const { appBridge, incarnations } = this.#mesh
    // The app looks for its own origin alone, and all that a peer names may be too long for a header.
    const held = { [incarnations.localOrigin()]: claimed }
    const read = (mayRenumber: boolean) => appBridge.operations(held, { cursor, mayRenumber })
    let page = await read(this.#heeds(peerId))
    if (claimed > page.localFrontier && this.#isSeconded(peerId, page)) page = await read(true)
    if (page.renumbered) this.#noteRenumbered(peerId)
    return page
  }

  /** Takes how many edits of this device a peer has, before that changes with what it is sent. */
  noteStanding(peerId: string, seq: number, lost: LostNumbers | null): void {
    const { db, defer } = this.#mesh
    if (isLost(seq, lost)) {
      const isNews = db.meta(keyOf(peerId)) !== this.#noted(seq)
      db.setMeta(keyOf(peerId), this.#noted(seq))
      // By the end of a pass under way it is known who has most of them, and the next one's greetings ask that peer.
      if (isNews) defer(() => this.#mesh.refreshAnew())
    }
    // A backup has taken them from the peer too.
    else if (lost && seq <= lost.after) db.setMeta(keyOf(peerId), null)
  }

  /** Notes that a peer has this edit, but not all before it. Another peer may have those, and is asked as well. */
  notePastHole(peerId: string, seq: number, { lost }: OperationPage): void {
    const { db } = this.#mesh
    // The peer keeps its hole until its own repair is confirmed.
    if (isLost(seq, lost) && db.meta(pastHoleKeyOf(peerId)) !== this.#noted(seq) + RETURNED)
      db.setMeta(pastHoleKeyOf(peerId), this.#noted(seq))
  }

  /** True for each peer that has some of the lost edits. */
  canReturnFrom(peerId: string): boolean {
    return this.#lastOf(peerId) > 0
  }

  /** True for the peer that is to give the lost edits back. */
  isWith(peerId: string): boolean {
    const held = this.#lastOf(peerId)
    const isBetter = ({ deviceId }: { deviceId: string }) => {
      const other = this.#lastOf(deviceId)
      return other > held || (other === held && deviceId < peerId)
    }
    // Taken back, an offer would not be made again: the peer may never hear that another was asked for a moment.
    const hasOffered = repairPhase(this.#mesh.repairs.get(peerId)) !== 'settled'
    return held > 0 && (hasOffered || !this.#mesh.peers.online().some(isBetter))
  }

  /** Takes what has come in with a peer's snapshot. It may be from before the peer had all that it has now. */
  async noteReturned(peerId: string, { frontier, sparseReceipts }: SnapshotManifest): Promise<void> {
    const { db, appBridge, incarnations, currentGeneration } = this.#mesh
    const origin = incarnations.localOrigin()
    const seq = frontier[origin] ?? 0
    const pastHole = this.#notedIn(pastHoleKeyOf(peerId))
    // The peer's own repair closes its hole, and then the frontier tells.
    const last = Math.max(seq, sparseReceipts?.[origin]?.at(-1) ?? 0)
    if (pastHole > 0 && last >= pastHole) db.setMeta(pastHoleKeyOf(peerId), this.#noted(pastHole) + RETURNED)
    const held = this.#notedIn(keyOf(peerId))
    // In an update, the app may have forgotten which numbers were lost. Where it knows them, the peer is noted again.
    if (held <= seq) db.setMeta(keyOf(peerId), null)
    const status = await appBridge.syncStatus?.()
    // After its own repair, the peer stands above all numbers that were lost.
    const lastLost = isLost(seq, status?.lost ?? null) ? seq : Math.min(held, seq)
    if (lastLost <= this.#returned) return
    const returned: Returned = { generation: currentGeneration(), seq: lastLost, from: peerId }
    db.setMeta(RETURNED_KEY, JSON.stringify(returned))
  }

  #heeds(peerId: string): boolean {
    const { db, authority, peers, now } = this.#mesh
    if (authority.isOwner(peerId)) return true
    const lastAt = db.meta(this.#heededKeyOf(peerId))
    if (lastAt === null) return true
    const sinceMs = Math.abs(now() - timestampMs(lastAt))
    // Who has been away since then needs a snapshot as it is.
    const othersPay = peers.ids().some((id) => id !== peerId && peers.awayMs(id) <= sinceMs)
    return !othersPay || sinceMs > HEEDED_AGAIN_MS
  }

  /** Whether another peer has later edits of this device too. */
  #isSeconded(peerId: string, { localFrontier }: OperationPage): boolean {
    const { peers, frontiers } = this.#mesh
    return peers.ids().some((id) => id !== peerId && frontiers.confirmed(id) > localFrontier)
  }

  /** After a removal all are heeded anew: a peer may have its claim from the snapshot of the one that is gone. */
  #heededKeyOf(peerId: string): string {
    return `lost-history:${this.#mesh.authority.workspace.epoch}:${peerId}`
  }

  #noteRenumbered(peerId: string): void {
    const { db, quarantine, timestamp } = this.#mesh
    db.setMeta(this.#heededKeyOf(peerId), timestamp())
    quarantine({ senderId: peerId, envelope: null, reason: 'claimed-later-edits-of-this-device' })
  }

  #noted(seq: number): string {
    return `${this.#mesh.currentGeneration()}:${seq}`
  }

  /** Up to where the lost edits are here again. The word of a member that was removed since doesn't count. */
  get #returned(): number {
    const { db, authority, currentGeneration } = this.#mesh
    const returned: Returned | null = JSON.parse(db.meta(RETURNED_KEY) ?? 'null')
    const counts = returned?.generation === currentGeneration() && !authority.revoked.has(returned.from)
    return counts ? returned.seq : 0
  }

  /** The last of the lost edits that the peer has and that are not back, be it with all before it or not. */
  #lastOf(peerId: string): number {
    const last = Math.max(this.#notedIn(keyOf(peerId)), this.#notedIn(pastHoleKeyOf(peerId)))
    return last > this.#returned ? last : 0
  }

  /** What was noted in the present generation and has not been given back; 0 for none. */
  #notedIn(key: string): number {
    const [generation, seq = 0, returned] = (this.#mesh.db.meta(key) ?? '').split(':')
    return generation === String(this.#mesh.currentGeneration()) && !returned ? Number(seq) : 0
  }
}

function isLost(seq: number, lost: LostNumbers | null): boolean {
  return lost !== null && seq > lost.after && seq <= lost.upTo
}
