import { fields, isSafeInteger, SHA256, timestampMs } from '../../../runtime/app-sync/protocol/values.mts'
import type { Frontier } from '../../../runtime/app-sync/protocol.mts'
import {
  type SnapshotManifest,
  type SparseReceipts,
  validateSnapshotReceipts,
} from '../../../runtime/app-sync/snapshot-validator.mts'
import { MAX_SEQUENCE_GAP } from '../../../runtime/app-sync/store-limits.mts'
import { CoalescedRun } from '../../core/async/coalesced-run.ts'
import type { MeshEnvelope } from '../../membership/envelopes/mesh-envelope.ts'
import {
  type CompactionResult,
  type LostNumbers,
  parseSyncFrontier,
} from '../app-bridge/sync-bridge-protocol.ts'
import type { Payload } from '../mesh-context.ts'
import { meshRejected, withMeshError } from '../mesh-error.ts'
import type { MeshService } from '../mesh-service.ts'

/** Of each origin, greetings name so many edits behind holes: the last ones. Of thousands, a device forgets the first. */
const TOLD_PAST_HOLES = 500

/** Longer than a greeting lives: later messages that arrive before it were sent in the same run. */
const OVERTAKING_MS = 120_000

const invalidFrontier = (message: string, cause?: unknown) =>
  meshRejected('INVALID_SYNC_CHECKPOINT', message, cause)

function checkedFrontier(value: unknown): Frontier {
  let frontier: Frontier
  try {
    frontier = parseSyncFrontier(value)
  } catch (cause) {
    throw invalidFrontier('Authenticated sync checkpoint is invalid', cause)
  }
  if (!Object.entries(frontier).every(([origin, seq]) => SHA256.test(origin) && isSafeInteger(seq, 0))) {
    throw invalidFrontier('Authenticated sync checkpoint entry is invalid')
  }
  return frontier
}

/** True when something that was there before is there no more, as after a backup was put back. */
export function lacks(now: Frontier, before: Frontier): boolean {
  return Object.entries(before).some(([origin, seq]) => (now[origin] ?? 0) < seq)
}

export function toldPastHoles(sparse: SparseReceipts): SparseReceipts {
  return Object.fromEntries(
    Object.entries(sparse).map(([origin, numbers]) => [origin, numbers.slice(-TOLD_PAST_HOLES)]),
  )
}

/** Of each origin with a hole in its history, the last edit behind it. */
function lastPastHoles(sparse: SparseReceipts): Frontier {
  return Object.fromEntries(Object.entries(sparse).map(([origin, numbers]) => [origin, numbers.at(-1) ?? 0]))
}

/**
 * How far each peer has said that it is, and so how much of this device's history the app may forget.
 *
 * A device's data only ever grows while it runs, so its messages raise what is known here. The first greeting of a run
 * replaces it: between two runs, the device may have been put back to a backup.
 *
 * Of the present generation, `mesh_frontiers` and `mesh_checkpoints` say the same: by peer, and by peer and origin.
 */
export class PeerFrontiers {
  readonly #mesh: MeshService
  readonly #lastRaised = new Map<string, { sentAt: number; frontier: Frontier }>()
  /** When each peer said last that it has its first data. */
  readonly #supplied = new Map<string, number>()
  /** The peers that have lost edits of their own, which this device still has. */
  readonly #robbed = new Set<string>()
  /** What each peer has behind holes, which its frontier doesn't tell. Earlier versions don't say it. */
  readonly #pastHoles = new Map<string, SparseReceipts>()
  /** The peers whose program goes by what greetings say of the data. Earlier ones pass over that. */
  readonly #heeding = new Set<string>()
  /** The peers that have said since the start what they lack, as far as their program tells that. */
  readonly #heard = new Set<string>()

  /** How far this device's own app is, as it told last. */
  #local: { generation: number; frontier: Frontier; pastHoles: SparseReceipts; lost: LostNumbers | null } = {
    generation: 0,
    frontier: {},
    pastHoles: {},
    lost: null,
  }
  #localFrontierMark: { origin: string; seq: number } | null = null
  /** The authors of edits that a peer has and this device lacked when its app told last how far it is. */
  #lackedAuthors: string[] = []

  /** What all had confirmed at each compaction, oldest first. */
  #confirmations: { at: number; origin: string; seq: number }[] = []
  readonly #compactions = new CoalescedRun(() => this.#compact())

  constructor(mesh: MeshService) {
    this.#mesh = mesh
  }

  /** Takes what a device says of itself, in `presence` or in a message of the mailbox. */
  takeGreeting(
    { type, senderDeviceId: peerId, createdAt }: MeshEnvelope,
    { frontier, capabilities }: Payload,
  ): void {
    const { db, currentGeneration, replay, catchUp } = this.#mesh
    const { direct, data } = fields(capabilities)
    const { run } = fields(direct)
    if (typeof run !== 'string') return void this.saveFrontier(peerId, frontier, createdAt)
    const reported = checkedFrontier(frontier)
    const sentAt = timestampMs(createdAt)
    const greeted = this.#greeted(peerId)
    const { origin } = fields(data)
    if (greeted.run === run) {
      // Its clock may have been set back, and its later messages must count.
      if (sentAt < greeted.sentAt || origin !== greeted.origin)
        this.#setGreeted(peerId, { run, sentAt: Math.min(sentAt, greeted.sentAt), origin })
      this.#raise(peerId, reported)
      return
    }
    // One that has waited in the mailbox since an earlier run. `presence` is never old.
    if (type === 'operations' && sentAt < greeted.sentAt) return
    const before = this.stored(peerId)
    const last = this.#lastRaised.get(peerId)
    const overtook = last && last.sentAt >= sentAt && last.sentAt < sentAt + OVERTAKING_MS
    db.unsynced(() => {
      db.run('DELETE FROM mesh_frontiers WHERE device_id = ?', peerId)
      db.run(
        'DELETE FROM mesh_checkpoints WHERE member_id = ? AND generation = ?',
        peerId,
        currentGeneration(),
      )
      this.#setGreeted(peerId, { run, sentAt, origin })
      this.#raise(peerId, reported)
      if (overtook) this.#raise(peerId, last.frontier)
    })
    const now = this.stored(peerId)
    if (!lacks(now, before)) return
    // What it has confirmed once counts no more.
    replay.clear(peerId)
    catchUp.resume(peerId)
  }

  /**
   * Messages overtake each other, so a frontier only rises. One from before the peer's present run may have waited in
   * the mailbox, and says nothing. Returns all that is known of the peer.
   */
  saveFrontier(peerId: string, value: unknown, createdAt: string): Frontier {
    const frontier = checkedFrontier(value)
    if (this.precedesRun(peerId, createdAt)) return this.stored(peerId)
    const sentAt = timestampMs(createdAt)
    if (sentAt >= (this.#lastRaised.get(peerId)?.sentAt ?? 0))
      this.#lastRaised.set(peerId, { sentAt, frontier })
    return this.#raise(peerId, frontier)
  }

  /** Takes a device's word on the data that it lacks where its frontier doesn't tell: its first, or edits of its own. */
  noteAwaited(
    { senderDeviceId: peerId, createdAt }: MeshEnvelope,
    { dataGeneration, frontier, capabilities }: Payload,
  ): void {
    const { db, generations, currentGeneration } = this.#mesh
    const { data } = fields(capabilities)
    if (data) this.#heeding.add(peerId)
    const { awaited, lost, sparse } = fields(data)
    if (sparse) {
      const told = withMeshError('INVALID_SYNC_CHECKPOINT', () => validateSnapshotReceipts(frontier, sparse))
      this.#pastHoles.set(peerId, told.sparseReceipts)
    }
    // While its app is stopped, as for a Recovery copy, it can't tell.
    if (data && typeof awaited !== 'boolean') return
    this.#heard.add(peerId)
    if (lost === true) this.#robbed.add(peerId)
    else this.#robbed.delete(peerId)
    if (awaited === false && dataGeneration === currentGeneration()) generations.noteArrived(peerId)
    const key = `awaits-data:${peerId}`
    if (typeof awaited !== 'boolean' || awaited === (db.meta(key) !== null)) return
    if (awaited && timestampMs(createdAt) <= (this.#supplied.get(peerId) ?? 0)) return
    db.unsynced(() => db.setMeta(key, awaited ? '1' : null))
  }

  /** The peer has taken a snapshot. */
  noteSupplied(peerId: string, createdAt: string, { sparseReceipts = {} }: SnapshotManifest): void {
    const pastHoles = this.#pastHoles.get(peerId)
    if (pastHoles) Object.assign(pastHoles, sparseReceipts)
    this.#supplied.set(peerId, timestampMs(createdAt))
    this.#mesh.db.setMeta(`awaits-data:${peerId}`, null)
  }

  stored(peerId: string): Frontier {
    const row = this.#mesh.db.get(
      'SELECT frontier_json FROM mesh_frontiers WHERE device_id = ?',
      { frontier_json: 'text' },
      peerId,
    )
    try {
      return parseSyncFrontier(JSON.parse(row?.frontier_json ?? '{}'))
    } catch {
      // Knowing nothing of a peer costs a catch-up from the start, and its next message mends the row.
      return {}
    }
  }

  /** How many of this device's operations the peer has confirmed. */
  confirmed(peerId: string): number {
    return this.stored(peerId)[this.#mesh.incarnations.localOrigin()] ?? 0
  }

  /** True for a peer whose app refuses this device's latest operations until it has earlier ones. */
  isFarBehind(peerId: string): boolean {
    const last = this.local[this.#mesh.incarnations.localOrigin()] ?? 0
    return last - this.confirmed(peerId) > MAX_SEQUENCE_GAP
  }

  peerCheckpoint(memberId: string, origin: string): number {
    const { db, currentGeneration } = this.#mesh
    const sql =
      'SELECT contiguous_seq FROM mesh_checkpoints WHERE member_id = ? AND origin_device_id = ? AND generation = ?'
    return (
      db.get(sql, { contiguous_seq: 'integer' }, memberId, origin, currentGeneration())?.contiguous_seq ?? 0
    )
  }

  checkpointStates() {
    return this.#mesh.db.select(
      'mesh_checkpoints WHERE generation = ? ORDER BY member_id, origin_device_id',
      {
        memberId: 'text',
        originDeviceId: 'text',
        generation: 'integer',
        contiguousSeq: 'integer',
        authenticatedAt: 'text',
      },
      this.#mesh.currentGeneration(),
    )
  }

  /** Before that, what is known of the peer may be from another time. */
  hasGreeted(peerId: string): boolean {
    return (
      this.#greeted(peerId).run !== undefined &&
      this.#mesh.db.has('mesh_frontiers WHERE device_id = ?', peerId)
    )
  }

  /** True for a message that was written before the peer's program started as it runs now. */
  precedesRun(peerId: string, createdAt: string): boolean {
    return timestampMs(createdAt) < this.#greeted(peerId).sentAt
  }

  /** Under which incarnation the peer has said last that it writes. Earlier versions don't say it. */
  greetedOrigin(peerId: string): unknown {
    return this.#greeted(peerId).origin
  }

  greetedRun(peerId: string): unknown {
    return this.#greeted(peerId).run ?? null
  }

  awaitsData(peerId: string): boolean {
    return this.#mesh.db.meta(`awaits-data:${peerId}`) !== null
  }

  /** Until then, an offer that it may just be taking can seem needless. */
  hasHeardFrom(peerId: string): boolean {
    return this.#heard.has(peerId)
  }

  hasLostEdits(peerId: string): boolean {
    return this.#robbed.has(peerId)
  }

  heedsGreetings(peerId: string): boolean {
    return this.#heeding.has(peerId)
  }

  /** As the app told it last. */
  get local(): Frontier {
    return this.#local.generation === this.#mesh.currentGeneration() ? this.#local.frontier : {}
  }

  /** Which of this device's numbers a backup has taken in the present generation, as the app told it last. */
  get lostNumbers(): LostNumbers | null {
    return this.#local.generation === this.#mesh.currentGeneration() ? this.#local.lost : null
  }

  /** Of each origin of which the peer lacks edits that this device has, the last that is here. */
  aheadOf(peerId: string): Frontier {
    const pastHoles = this.#pastHoles.has(peerId) ? lastPastHoles(this.#local.pastHoles) : {}
    const held = Object.entries({ ...this.local, ...pastHoles })
    return Object.fromEntries(held.filter(([origin]) => !this.holds(peerId, origin)))
  }

  /** True for a peer that has all edits of the origin that this device has. */
  holds(peerId: string, origin: string): boolean {
    const known = this.stored(peerId)[origin] ?? 0
    if (known < (this.local[origin] ?? 0)) return false
    const theirs = this.#pastHoles.get(peerId)?.[origin] ?? []
    const from = theirs.length < TOLD_PAST_HOLES ? known : (theirs[0] ?? known)
    const ours = this.#pastHoles.has(peerId) ? (this.#local.pastHoles[origin] ?? []) : []
    return ours.every((seq) => seq <= from || theirs.includes(seq))
  }

  async recordLocalFrontier(): Promise<{ origin: string; seq: number }> {
    const generation = this.#mesh.currentGeneration()
    const { appBridge } = this.#mesh
    const status = await appBridge.syncStatus?.()
    const frontier = status?.frontier ?? (await appBridge.frontier())
    const { receiptState, lost = null } = status ?? {}
    this.#local = { generation, frontier, pastHoles: receiptState?.sparse ?? {}, lost }
    const origin = this.#mesh.incarnations.localOrigin()
    this.#localFrontierMark = { origin, seq: frontier[origin] ?? 0 }
    this.#lackedAuthors = this.#authorsAheadOf(frontier)
    return this.#localFrontierMark
  }

  /** True while this device lacks edits that others have got from one that is away now. */
  awaitsAbsentAuthor(): boolean {
    const { peers } = this.#mesh
    return this.#lackedAuthors.some((deviceId) => peers.get(deviceId)?.link.online === false)
  }

  unacknowledgedLocalEdits(): boolean {
    const mark = this.#localFrontierMark
    return mark?.origin === this.#mesh.incarnations.localOrigin() && this.#confirmedByAll(mark) < mark.seq
  }

  compactOutbound(): Promise<CompactionResult | { skipped: true }> {
    return this.#compactions.run()
  }

  #authorsAheadOf(frontier: Frontier): string[] {
    const { peers, incarnations } = this.#mesh
    return peers.online().flatMap(({ deviceId: peerId }) => {
      const ahead = Object.entries(this.stored(peerId)).filter(
        ([origin, seq]) => seq > (frontier[origin] ?? 0),
      )
      const authors = ahead.map(([origin]) => incarnations.authorOf(origin))
      // The edits of a former incarnation went out again under the next.
      return authors.flatMap((author) => (author?.state === 'active' ? author.deviceId : []))
    })
  }

  #greeted(peerId: string): { run?: unknown; sentAt: number; origin?: unknown } {
    const { run, sentAt, origin } = fields(JSON.parse(this.#mesh.db.meta(`greeting:${peerId}`) ?? '{}'))
    return { run, sentAt: Number(sentAt ?? 0), origin }
  }

  #setGreeted(peerId: string, greeting: { run: string; sentAt: number; origin: unknown }): void {
    const { db } = this.#mesh
    db.unsynced(() => db.setMeta(`greeting:${peerId}`, JSON.stringify(greeting)))
  }

  #raise(peerId: string, reported: Frontier): Frontier {
    const { db, currentGeneration, incarnations, lostHistory, timestamp } = this.#mesh
    // A snapshot may come to the peer before its catch-up, and raises it above all numbers that were lost.
    lostHistory.noteStanding(peerId, reported[incarnations.localOrigin()] ?? 0, this.lostNumbers)
    const known = this.stored(peerId)
    const raised = Object.entries(reported).map(([origin, seq]) => [
      origin,
      Math.max(known[origin] ?? 0, seq),
    ])
    // Checked again for its size: with each message, a member could name more origins.
    const merged = checkedFrontier({ ...known, ...Object.fromEntries(raised) })
    const [generation, now] = [currentGeneration(), timestamp()]
    db.unsynced(() => {
      for (const [origin, seq] of Object.entries(reported)) {
        db.run(
          `INSERT INTO mesh_checkpoints (member_id, origin_device_id, generation, contiguous_seq, authenticated_at)
            VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
            contiguous_seq = max(contiguous_seq, excluded.contiguous_seq), authenticated_at = excluded.authenticated_at`,
          peerId,
          origin,
          generation,
          seq,
          now,
        )
      }
      const sql =
        'INSERT OR REPLACE INTO mesh_frontiers (device_id, frontier_json, updated_at) VALUES (?, ?, ?)'
      db.run(sql, peerId, JSON.stringify(merged), now)
    })
    return merged
  }

  async #compact(): Promise<CompactionResult | { skipped: true }> {
    const { appBridge, appReady, life } = this.#mesh
    if (!appReady() || life.stopping) return { skipped: true }
    const mark = await this.recordLocalFrontier()
    return appBridge.compact({ [mark.origin]: this.#confirmedLongAgo(mark) })
  }

  /** A device that is joining just now may need the latest edits too, and members hear of it only later. */
  #confirmedLongAgo(mark: { origin: string; seq: number }): number {
    const { now, settings } = this.#mesh
    const { origin } = mark
    const at = now()
    const known = this.#confirmations.filter((entry) => entry.origin === origin && entry.at <= at)
    known.push({ at, origin, seq: this.#confirmedByAll(mark) })
    const last = known.findLastIndex((entry) => entry.at <= at - settings.keepHistoryMs)
    this.#confirmations = known.slice(Math.max(0, last))
    return known[last]?.seq ?? 0
  }

  #confirmedByAll({ origin, seq }: { origin: string; seq: number }): number {
    const active = this.#mesh.peers.activeForCompaction()
    return Math.min(seq, ...active.map(({ deviceId }) => this.peerCheckpoint(deviceId, origin)))
  }
}
