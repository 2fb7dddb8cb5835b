import { timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import type { OperationPage } from '../app-bridge/sync-bridge-protocol.ts'
import type { MeshService } from '../mesh-service.ts'
import { repairPhase } from './repair-rows.ts'

const HEEDED_AGAIN_MS = 7 * 86_400_000
const LOST_NUMBERS = 'lost-numbers'
const keyOf = (peerId: string) => `lost-edits:${peerId}`
const pastHoleKeyOf = (peerId: string) => `lost-edits-past-hole:${peerId}`
const RETURNED = ':returned'

/** The edits of this device after number `after` and up to `upTo` are not those that its peers have under these numbers. */
type LostNumbers = { generation: number; after: number; upTo: number }

/**
 * A device whose disk was set back learns it from a peer that holds later edits of it. The app then gives its edits new
 * numbers, for which each other device may have to confirm a repair. A claim can be false, so a member that has caused
 * this once is not heeded for a week, unless another says the same or nobody else would pay for it.
 *
 * The lost edits come back with the snapshot of a peer that has them, for which this device asks in its greetings. It
 * asks one at a time, and another when that one goes: so it remembers of each peer how many of them it has.
 */
export class LostHistory {
  readonly #mesh: MeshService

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Reads the app's history for a peer that has so much of it: perhaps more than the app itself. */
  async operationsFor(peerId: string, held: Frontier, cursor: string | null = null): Promise<OperationPage> {
    const { appBridge, incarnations } = this.#mesh
    const claimed = held[incarnations.localOrigin()] ?? 0
    const read = (mayRenumber: boolean) => appBridge.operations(held, { cursor, mayRenumber })
    let page = await read(this.#heeds(peerId))
    if (claimed > page.localFrontier && this.#isSeconded(peerId, page)) page = await read(true)
    if (page.renumbered) this.#noteRenumbered(peerId, claimed)
    return page
  }

  /** Takes how many edits of this device a peer has, before that changes with what it is sent. */
  noteStanding(peerId: string, seq: number): void {
    const lost = this.#lost
    if (!lost || seq <= lost.after || seq > lost.upTo) return
    this.#mesh.db.setMeta(keyOf(peerId), `${lost.generation}:${seq}`)
  }

  /** Notes that a peer has this edit, but not all before it. Another peer may have those, and is asked as well. */
  notePastHole(peerId: string, seq: number): void {
    const { db } = this.#mesh
    const lost = this.#lost
    if (!lost || seq <= lost.after || seq > lost.upTo) return
    const noted = `${lost.generation}:${seq}`
    // The peer keeps its hole until its own repair is confirmed.
    if (db.meta(pastHoleKeyOf(peerId)) !== noted + RETURNED) db.setMeta(pastHoleKeyOf(peerId), noted)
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

  noteReturned(peerId: string): void {
    const { db, peers } = this.#mesh
    const pastHole = db.meta(pastHoleKeyOf(peerId))
    if (pastHole && !pastHole.endsWith(RETURNED)) db.setMeta(pastHoleKeyOf(peerId), pastHole + RETURNED)
    const returned = this.#heldBy(peerId)
    for (const id of peers.ids().filter((id) => this.#heldBy(id) <= returned)) db.setMeta(keyOf(id), null)
    const lost = this.#lost
    if (!lost || returned <= lost.after) return
    // The peer goes on standing at that number until its own repair is confirmed.
    const rest: LostNumbers | null = returned < lost.upTo ? { ...lost, after: returned } : null
    db.setMeta(LOST_NUMBERS, rest && JSON.stringify(rest))
  }

  #heeds(peerId: string): boolean {
    const { db, authority, peers, now } = this.#mesh
    if (authority.members.get(peerId)?.role === 'owner') return true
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

  /** `upTo` is the number that made the app renumber its edits. */
  #noteRenumbered(peerId: string, upTo: number): void {
    const { db, frontiers, incarnations, quarantine, timestamp, currentGeneration } = this.#mesh
    const had = this.#lost?.after ?? frontiers.local[incarnations.localOrigin()] ?? 0
    // The frontier may already be that of the new numbers.
    const after = Math.min(had, upTo - 1)
    const lost: LostNumbers = { generation: currentGeneration(), after, upTo }
    db.setMeta(this.#heededKeyOf(peerId), timestamp())
    db.setMeta(LOST_NUMBERS, JSON.stringify(lost))
    quarantine({ senderId: peerId, envelope: null, reason: 'claimed-later-edits-of-this-device' })
  }

  get #lost(): LostNumbers | null {
    const { db, currentGeneration } = this.#mesh
    const lost: LostNumbers | null = JSON.parse(db.meta(LOST_NUMBERS) ?? 'null')
    return lost?.generation === currentGeneration() ? lost : null
  }

  /** The last of the lost edits that the peer has and has not given back, be it with all before it or not. */
  #lastOf(peerId: string): number {
    const lost = this.#lost
    const [generation, seq, returned] = (this.#mesh.db.meta(pastHoleKeyOf(peerId)) ?? '').split(':')
    const isLost = generation === String(lost?.generation) && !returned && Number(seq) > (lost?.after ?? 0)
    return Math.max(this.#heldBy(peerId), isLost ? Number(seq) : 0)
  }

  #heldBy(peerId: string): number {
    // Earlier versions stored the generation alone.
    const [generation, seq = Number.POSITIVE_INFINITY] = (this.#mesh.db.meta(keyOf(peerId)) ?? '').split(':')
    return generation === String(this.#mesh.currentGeneration()) ? Number(seq) : 0
  }
}
