import type { Frontier } from './protocol.mts'
import { SyncStoreError } from './store/store-error.mts'

export const MAX_RECORD_BYTES = 262_144
export const MAX_SPARSE_RECEIPTS_PER_ORIGIN = 2_048
/** How far above its origin's frontier an operation may be received. */
export const MAX_SEQUENCE_GAP = 100_000

export const MAX_SNAPSHOT_COMPLETIONS = 100_000
export const MAX_ACTIVE_SNAPSHOT_IMPORTS = 64
export const MAX_ACTIVE_SNAPSHOT_EXPORTS = 64
export const SNAPSHOT_COMPLETION_RETENTION_MS = 1_080 * 3_600_000
export const SNAPSHOT_IMPORT_RETENTION_MS = 744 * 3_600_000
/** After this time a pin counts as forgotten: it holds back neither a new pin nor compaction. */
export const SNAPSHOT_PIN_FORGOTTEN_MS = 744 * 3_600_000

// Leaves numbers to count on with, also on a computer whose date is centuries ahead.
const HIGHEST_EVER = 2 ** 53 - 2 ** 48

/**
 * Refuses a clock or sequence number from outside that is above the present time in microseconds. Counting
 * never gets there, all devices share the limit, and it rises: what one store took, the others take soon after.
 */
export function assertPlausible(counter: number): void {
  if (counter <= Math.min(Date.now() * 1_000, HIGHEST_EVER)) return
  throw new SyncStoreError(
    'SYNC_COUNTER_AHEAD',
    'A clock or sequence number of another device is ahead of the present time: check the date on both devices',
    503,
  )
}

export function assertPlausibleFrontier(frontier: Frontier): void {
  for (const sequence of Object.values(frontier)) assertPlausible(sequence)
}
