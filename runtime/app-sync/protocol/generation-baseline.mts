/*
 * Judges an untrusted baseline from the outside in: its own members, then the manifest, the
 * frontier, the sparse receipts and at last the chunks. The order matters, since each step relies
 * on what the earlier ones have narrowed; the receipts, for instance, are measured against a
 * frontier already known to be valid. Any failure ends in `refuse`, which throws, so a normal
 * return means that all steps passed.
 */
import {
  hasOnlyMembers,
  isChunkDescriptor,
  MANIFEST_MEMBERS,
  SNAPSHOT_LIMITS,
  type SnapshotManifest,
} from '../snapshot-validator.mts'
import {
  IDENTIFIER,
  isPlainObject,
  isProtocolTimestamp,
  isSafeInteger,
  matches,
  type PlainObject,
  SHA256,
} from './values.mts'

/** The pinned snapshot from which a new data generation starts. */
export type GenerationBaseline = {
  id: string
  digest: string
  shapeId: string
  syncSchemaVersion: number
  manifest: SnapshotManifest
}

const BASELINE_MEMBERS = new Set(['id', 'digest', 'shapeId', 'syncSchemaVersion', 'manifest'])
const MAX_BASELINE_RECEIPTS_PER_ORIGIN = 4_096

/**
 * The return type `never` lets the compiler keep the narrowed types after each guard that calls
 * this.
 */
function refuse(reason: string): never {
  throw new Error(`Data generation baseline ${reason}`)
}

/** A frontier in which every origin is a replica incarnation. */
export function isIncarnationFrontier(value: unknown): value is Record<string, number> {
  if (!isPlainObject(value)) return false
  const entries = Object.entries(value)
  return (
    entries.length >= 1 &&
    entries.length <= SNAPSHOT_LIMITS.origins &&
    entries.every(([origin, sequence]) => SHA256.test(origin) && isSafeInteger(sequence, 0))
  )
}

/**
 * Judges the baseline that a generation certificate names. Its manifest is judged more strictly than a
 * common snapshot's in its origins, and more loosely in its id and its receipts.
 */
export function validateGenerationBaseline(baseline: unknown): asserts baseline is GenerationBaseline {
  if (!isPlainObject(baseline) || !hasOnlyMembers(baseline, BASELINE_MEMBERS)) {
    refuse('has invalid or unknown fields')
  }
  // Only the form of the digest is judged here; it isn't recomputed from the manifest.
  if (
    !matches(baseline.id, IDENTIFIER) ||
    !matches(baseline.digest, SHA256) ||
    !matches(baseline.shapeId, SHA256) ||
    !isSafeInteger(baseline.syncSchemaVersion, 1)
  ) {
    refuse('metadata is invalid')
  }
  const { manifest } = baseline
  if (!isPlainObject(manifest) || !hasOnlyMembers(manifest, MANIFEST_MEMBERS)) {
    refuse('has invalid or unknown fields')
  }
  // The manifest must carry the baseline's own id, which ties the two together. Generation 1 is
  // refused.
  if (
    manifest.version !== 1 ||
    manifest.snapshotVersion !== 2 ||
    manifest.id !== baseline.id ||
    !matches(manifest.workspaceId, IDENTIFIER) ||
    !matches(manifest.replicaIncarnationId, SHA256) ||
    !isSafeInteger(manifest.dataGeneration, 2) ||
    !isSafeInteger(manifest.recordCount, 0) ||
    manifest.recordCount > SNAPSHOT_LIMITS.records ||
    !isProtocolTimestamp(manifest.createdAt)
  ) {
    refuse('manifest is invalid')
  }
  if (!isIncarnationFrontier(manifest.frontier)) refuse('frontier is invalid')
  // Receipts may be absent altogether, but a null is judged as a value and refused.
  if (manifest.sparseReceipts !== undefined && !areReceipts(manifest.sparseReceipts, manifest.frontier)) {
    refuse('receipts are invalid')
  }
  checkChunks(manifest.chunks)
}

function areReceipts(value: unknown, frontier: Record<string, number>): boolean {
  if (!isPlainObject(value)) return false
  // Origins in both maps count once: three in the frontier and two in the receipts, one of them
  // shared, make four towards the limit.
  const origins = new Set([...Object.keys(frontier), ...Object.keys(value)])
  return (
    origins.size <= SNAPSHOT_LIMITS.origins &&
    Object.entries(value).every(
      ([origin, sequences]) => SHA256.test(origin) && risesAbove(sequences, frontier[origin] ?? 0),
    )
  )
}

function risesAbove(sequences: unknown, floor: number): boolean {
  if (!Array.isArray(sequences) || sequences.length > MAX_BASELINE_RECEIPTS_PER_ORIGIN) return false
  // Each sequence must exceed the one before it, starting from the floor. With floor 5, [7, 9]
  // passes and [7, 7] fails, since the second 7 is below 8. `every` stops at the first failure, so
  // a bad value never serves as `previous`. An empty list passes.
  let previous = floor
  return sequences.every((sequence) => {
    const rises = isSafeInteger(sequence, previous + 1)
    previous = sequence
    return rises
  })
}

function checkChunks(chunks: unknown): void {
  if (!Array.isArray(chunks) || chunks.length < 1 || chunks.length > SNAPSHOT_LIMITS.chunks) {
    refuse('chunks are invalid')
  }
  let totalBytes = 0
  // The index goes along so that a descriptor is judged for its place in the list.
  for (const [index, chunk] of (chunks as PlainObject[]).entries()) {
    if (!isPlainObject(chunk) || !isChunkDescriptor(chunk, index)) refuse('chunk is invalid')
    totalBytes += chunk.bytes
  }
  // Chunks that are acceptable one by one may still add up to too much.
  if (totalBytes > SNAPSHOT_LIMITS.totalBytes) refuse('snapshot is oversized')
}
