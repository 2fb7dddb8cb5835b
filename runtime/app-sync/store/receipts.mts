import { matches, SHA256 } from '../protocol/values.mts'
import { SYNC_WIRE_LIMITS } from '../protocol/wire.mts'
import type { Frontier } from '../protocol.mts'
import { SNAPSHOT_LIMITS, type SnapshotReceipts, type SparseReceipts } from '../snapshot-validator.mts'
import { MAX_SEQUENCE_GAP, MAX_SPARSE_RECEIPTS_PER_ORIGIN } from '../store-limits.mts'

/** Which operations of one origin are in the records: all up to `applied`, and the rising ones of `sparse`. */
export type Receipt = { applied: number; sparse: number[] }

export type Receipts = Map<string, Receipt>

export type SequenceRange = { from: number; to: number }

const MOST_RANGES = 4_096

/** Notes an operation; false when it was there before. */
export function receive(receipt: Receipt, seq: number): boolean {
  const { sparse } = receipt
  if (seq <= receipt.applied) return false
  if (seq === receipt.applied + 1) {
    receipt.applied = seq
    absorb(receipt)
    return true
  }
  let place = sparse.length
  while (place > 0 && (sparse[place - 1] as number) > seq) place -= 1
  if (sparse[place - 1] === seq) return false
  sparse.splice(place, 0, seq)
  return true
}

/** Sequences that have become contiguous move below the frontier. */
function absorb(receipt: Receipt): void {
  let count = 0
  for (const seq of receipt.sparse) {
    if (seq > receipt.applied + 1) break
    receipt.applied = Math.max(receipt.applied, seq)
    count += 1
  }
  if (count > 0) receipt.sparse.splice(0, count)
}

/** True while every peer would still accept these receipts. */
export function withinLimits(receipts: Receipts): boolean {
  let count = 0
  for (const { applied, sparse } of receipts.values()) {
    count += sparse.length
    if (sparse.length > MAX_SPARSE_RECEIPTS_PER_ORIGIN) return false
    if ((sparse.at(-1) ?? 0) > applied + MAX_SEQUENCE_GAP) return false
  }
  return count <= SNAPSHOT_LIMITS.sparseReceipts && receipts.size < SNAPSHOT_LIMITS.origins
}

/**
 * Adds what a snapshot already contains. A receipt beyond the limits is forgotten: its operation comes again. The last of
 * an origin stays, since by that one other devices tell whether the snapshot has arrived.
 */
export function mergeReceipts(receipts: Receipts, { frontier, sparseReceipts }: SnapshotReceipts): void {
  let room = SNAPSHOT_LIMITS.sparseReceipts - SNAPSHOT_LIMITS.origins
  const origins = new Set([...receipts.keys(), ...Object.keys(frontier), ...Object.keys(sparseReceipts)])
  for (const origin of origins) {
    // Other devices refuse the whole frontier for one that is no incarnation, or for one too many.
    const fits = matches(origin, SHA256) && receipts.size < SNAPSHOT_LIMITS.origins - 1
    if (!fits && !receipts.has(origin)) continue
    const known = receipts.get(origin) ?? { applied: 0, sparse: [] }
    const applied = Math.max(known.applied, Object.hasOwn(frontier, origin) ? (frontier[origin] ?? 0) : 0)
    const added = Object.hasOwn(sparseReceipts, origin) ? (sparseReceipts[origin] as number[]) : []
    const sparse = [...new Set([...known.sparse, ...added])]
      .filter((seq) => seq > applied && seq <= applied + MAX_SEQUENCE_GAP)
      .sort((left, right) => left - right)
    const merged = { applied, sparse }
    absorb(merged)
    const most = Math.max(1, Math.min(MAX_SPARSE_RECEIPTS_PER_ORIGIN, room))
    merged.sparse = merged.sparse.slice(-most)
    room -= merged.sparse.length
    receipts.set(origin, merged)
  }
}

export function frontierOf(receipts: Receipts): Frontier {
  return Object.fromEntries([...receipts].map(([origin, { applied }]) => [origin, applied]))
}

export function sparseOf(receipts: Receipts): SparseReceipts {
  return Object.fromEntries(
    [...receipts]
      .filter(([, { sparse }]) => sparse.length > 0)
      .map(([origin, { sparse }]) => [origin, [...sparse]]),
  )
}

/** The holes below the sparse receipts, in pieces that can be asked for. */
export function missingRanges(receipts: Receipts): Record<string, SequenceRange[]> {
  const missing: Record<string, SequenceRange[]> = {}
  let room = MOST_RANGES
  for (const [origin, { applied, sparse }] of receipts) {
    const ranges: SequenceRange[] = []
    let next = applied + 1
    for (const seq of sparse) {
      for (; next < seq && room > 0; room -= 1) {
        const to = Math.min(seq - 1, next + SYNC_WIRE_LIMITS.batchOperations - 1)
        ranges.push({ from: next, to })
        next = to + 1
      }
      next = seq + 1
    }
    if (ranges.length > 0) missing[origin] = ranges
  }
  return missing
}
