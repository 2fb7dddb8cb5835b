import { backOffMs } from './back-off.ts'

const BACKOFF = { baseMs: 2_000, maxMs: 30_000 }

/** For what is done every half minute anyway: after a failure it is tried sooner, at first within two seconds. */
export class EarlyRetry {
  readonly #task: () => unknown
  #retries = 0
  #timer: NodeJS.Timeout | null = null

  constructor(task: () => unknown) {
    this.#task = task
  }

  /** Failures until the next attempt count as one. */
  failed(): void {
    const delay = backOffMs(this.#retries, BACKOFF)
    if (this.#timer || delay === BACKOFF.maxMs) return
    this.#retries++
    this.#timer = setTimeout(() => {
      this.#timer = null
      this.#task()
    }, delay).unref()
  }

  /** Call after a success, or when there is nothing more to try. */
  end(): void {
    if (this.#timer) clearTimeout(this.#timer)
    this.#timer = null
    this.#retries = 0
  }
}
