import { backOffMs } from '../core/async/back-off.ts'

const MINUTE = 60_000
const FIRST_CHECK_MS = 30_000
const USUAL_PAUSE_MS = 6 * 60 * MINUTE
const RETRY_PAUSE = { baseMs: MINUTE, maxMs: 256 * MINUTE }

/** When the next quiet check runs. Every pause varies by a tenth, so that installations don't ask all at once. */
export class CheckSchedule {
  readonly #check: () => unknown
  #timer: NodeJS.Timeout | undefined
  #failures = 0
  #stopped = false

  constructor(check: () => unknown) {
    this.#check = check
  }

  start(): void {
    this.#after(FIRST_CHECK_MS)
  }

  succeeded(): void {
    this.#failures = 0
    this.#after(USUAL_PAUSE_MS)
  }

  failed(): void {
    this.#failures++
    this.#after(backOffMs(this.#failures, RETRY_PAUSE))
  }

  stop(): void {
    this.#stopped = true
    clearTimeout(this.#timer)
  }

  #after(pause: number): void {
    clearTimeout(this.#timer)
    if (this.#stopped) return
    const run = () => {
      // A check that is skipped, as during a download, reports nothing and must not be the last.
      this.#after(USUAL_PAUSE_MS)
      this.#check()
    }
    this.#timer = setTimeout(run, pause * (0.9 + 0.2 * Math.random())).unref()
  }
}
