import { setImmediate as nextTurn } from 'node:timers/promises'

// Short enough that a page notices nothing of long work beside its requests.
const SLICE_MS = 12

/** Long work asks `used` at each step, and lets all else have its turn when the slice is used up. */
export class TimeSlice {
  #began = performance.now()

  get used(): boolean {
    return performance.now() - this.#began > SLICE_MS
  }

  async next(): Promise<void> {
    await nextTurn()
    this.#began = performance.now()
  }
}
