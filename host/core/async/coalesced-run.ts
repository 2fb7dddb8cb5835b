/**
 * One run at a time. A call during a run may have news that the run has missed, so it gets a follow-up, which all
 * such calls share.
 */
export class CoalescedRun<T> {
  readonly #task: () => Promise<T>
  #current: Promise<T> | null = null
  #followUp: Promise<T> | null = null

  constructor(task: () => Promise<T>) {
    this.#task = task
  }

  run(): Promise<T> {
    if (this.#followUp) return this.#followUp
    if (!this.#current) return this.#start()
    this.#followUp = Promise.allSettled([this.#current]).then(() => {
      this.#followUp = null
      return this.#start()
    })
    return this.#followUp
  }

  /** Resolves when the run in progress and its follow-up have ended, in whatever way. */
  async settled(): Promise<void> {
    await Promise.allSettled([this.#current, this.#followUp])
  }

  #start(): Promise<T> {
    this.#current = Promise.resolve()
      .then(this.#task)
      .finally(() => {
        this.#current = null
      })
    return this.#current
  }
}
