import type { Frontier } from '../protocol.mts'
import { SyncStoreError } from './store-error.mts'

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
