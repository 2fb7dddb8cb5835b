import { fields, matches, SHA256 } from '../../../runtime/app-sync/protocol/values.mts'
import { CoalescedRun } from '../../core/async/coalesced-run.ts'
import { canonicalSha256 } from '../../core/canonical-json.ts'
import type { ReceiptState } from '../app-bridge/sync-bridge-protocol.ts'
import { toldPastHoles } from '../catch-up/peer-frontiers.ts'
import type { MeshService } from '../mesh-service.ts'
import { type RepairState, repairPhase } from './repair-rows.ts'

const LOOK_AGAIN_MS = 10 * 60_000
/** After so many passes that each found new edits, the app counts as one that is never quiet. */
const MOST_BUSY_PASSES = 20

/** `edits` stands for those that the records consist of. Only of the same ones must the records be the same. */
type Records = { edits: string; digest: string }

/** Who asks wants to hear the other's, too. */
type Told = Records & { asks: boolean }

/** `given`: the peer has merged all that is here. */
type Comparison = 'same' | 'different' | 'given'

/**
 * Devices may hold other records although no frontier tells it. A member can send each of the others another edit under the
 * same number. And who was put back to backups more than once has lost edits of several histories: whoever has the highest
 * numbers of them needn't have the others. So after a removal, after a set-back and once a device has gone whose repair
 * was taken, the owner and each member compare their records, until they have been the same once. Where they differ, each
 * offers the other a snapshot, and merging both makes them the same.
 */
export class SameRecords {
  readonly #mesh: MeshService
  #own: Records | null = null
  #lookedAt = Number.NEGATIVE_INFINITY
  /** What the app's edits were at the last pass. */
  #edits: string | null = null
  #busyPasses = 0
  readonly #told = new Map<string, Told>()
  readonly #answers = new CoalescedRun(() => this.#answer())

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** For a greeting. */
  get toTell(): Told | null {
    const asks = this.#asks
    return this.#own && (asks || this.#isAsked) ? { ...this.#own, asks } : null
  }

  /** True for a peer that is to be offered all records. */
  differFrom(peerId: string): boolean {
    return this.#comparison(peerId) === 'different'
  }

  areSameAs(peerId: string): boolean {
    return this.#comparison(peerId) === 'same'
  }

  noteTold(peerId: string, records: unknown): void {
    const { edits, digest, asks } = fields(records)
    if (!matches(edits, SHA256) || !matches(digest, SHA256)) return void this.#told.delete(peerId)
    this.#told.set(peerId, { edits, digest, asks: asks === true })
    this.#compare(peerId)
    // By the next pass, a busy app has other edits.
    if (asks === true) this.#mesh.defer(() => this.#answers.run(), this.#mesh.report.noteError)
  }

  /** The peer has found a difference. It may know better. */
  noteOffered(peerId: string): void {
    if (this.areSameAs(peerId)) this.#set(peerId, null)
  }

  /** The peer has taken a snapshot from here. */
  noteGiven(peerId: string): void {
    if (this.differFrom(peerId)) this.#set(peerId, 'given')
  }

  /** What has come in here with a snapshot, others may lack. */
  noteMerged(): void {
    this.#own = null
    for (const peerId of this.#partners()) this.#set(peerId, null)
  }

  /** Looks at the records while no edits come in, if there ever is such a time, and not often unless a peer waits for it. */
  async refresh(): Promise<void> {
    const edits = await this.#presentEdits()
    if (edits === null) return
    this.#busyPasses = edits === this.#edits ? 0 : this.#busyPasses + 1
    this.#edits = edits
    const isTime = this.#busyPasses === 0 || this.#busyPasses > MOST_BUSY_PASSES
    const isDue = isTime && Math.abs(this.#mesh.now() - this.#lookedAt) > LOOK_AGAIN_MS
    if (isDue || this.#isAskedOf(edits)) await this.#look(edits)
  }

  async #answer(): Promise<void> {
    const edits = await this.#presentEdits()
    if (edits !== null && this.#isAskedOf(edits)) await this.#look(edits)
  }

  /** Null while there is nothing to compare. */
  async #presentEdits(): Promise<string | null> {
    const { appBridge, appReady, repairs } = this.#mesh
    // What a device that has gone was asked for may never come.
    const isArriving = (repair: RepairState) =>
      repairPhase(repair) === 'arriving' && this.#isThere(repair.peerId)
    if (repairs.all().some(isArriving) || !appReady() || !(this.#isAsked || this.#asks)) return null
    const status = await appBridge.syncStatus?.()
    return !status || status.waiting ? null : this.#editsOf(status.receiptState)
  }

  /** Reads all records, which takes a while. The peers hear of it at once, before there are further edits. */
  async #look(edits: string): Promise<void> {
    const { appBridge, presence, now, defer } = this.#mesh
    if (this.#own?.edits === edits) return
    const records = await appBridge.recordsDigest?.()
    if (!records) return
    this.#lookedAt = now()
    this.#own = { edits: this.#editsOf(records.receiptState), digest: records.digest }
    for (const peerId of this.#partners()) this.#compare(peerId)
    defer(() => presence.greetOnline())
  }

  get #asks(): boolean {
    // A peer that was found to be different may have become the same since, and say no more of it.
    return this.#open().some((peerId) => this.#mayDiffer || this.#comparison(peerId) !== null)
  }

  get #isAsked(): boolean {
    return this.#told.values().some((told) => told.asks)
  }

  #isAskedOf(edits: string): boolean {
    return this.#told.values().some((told) => told.asks && told.edits === edits)
  }

  get #mayDiffer(): boolean {
    const { authority, frontiers, repairs } = this.#mesh
    // Such a device may have been set back, and gone before it had its lost edits again from one of the others.
    const hasRepairedAndGone = ({ peerId, state, evidenceId }: RepairState) =>
      state === 'snapshot-applied' && evidenceId !== null && !this.#isThere(peerId)
    return (
      authority.revoked.size > 0 || frontiers.lostNumbers !== null || repairs.all().some(hasRepairedAndGone)
    )
  }

  #compare(peerId: string): void {
    const told = this.#told.get(peerId)
    if (!this.#partners().includes(peerId) || !told || told.edits !== this.#own?.edits) return
    if (told.digest === this.#own.digest) this.#set(peerId, 'same')
    else if (this.#comparison(peerId) !== 'given') this.#set(peerId, 'different')
  }

  /** The partners that are there and have not been the same yet. */
  #open(): string[] {
    return this.#partners().filter((peerId) => this.#isThere(peerId) && !this.areSameAs(peerId))
  }

  #isThere(peerId: string): boolean {
    return this.#mesh.peers.get(peerId)?.link.online === true
  }

  /** All members are the same as the owner, and so as each other. */
  #partners(): string[] {
    const { authority, identity, peers } = this.#mesh
    return peers.ids().filter((peerId) => authority.isOwner(peerId) || authority.isOwner(identity.deviceId))
  }

  #editsOf({ frontier, sparse }: ReceiptState): string {
    const written = Object.entries(frontier).filter(([, seq]) => seq > 0)
    return canonicalSha256([written.sort(), Object.entries(toldPastHoles(sparse)).sort()])
  }

  #comparison(peerId: string): Comparison | null {
    const [scope, comparison] = (this.#mesh.db.meta(`same-records:${peerId}`) ?? '').split(':')
    return scope === this.#scope ? (comparison as Comparison) : null
  }

  #set(peerId: string, comparison: Comparison | null): void {
    if (this.#comparison(peerId) === comparison) return
    this.#mesh.db.setMeta(`same-records:${peerId}`, comparison && `${this.#scope}:${comparison}`)
  }

  get #scope(): string {
    const { authority, frontiers, currentGeneration } = this.#mesh
    const scope = `${authority.workspace.epoch}.${currentGeneration()}`
    const { lostNumbers } = frontiers
    return lostNumbers ? `${scope}.${lostNumbers.upTo}` : scope
  }
}
