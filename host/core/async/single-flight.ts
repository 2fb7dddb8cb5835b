/** One run shared by simultaneous callers. A call that comes after the run has ended starts a new one. */
export class SingleFlight<T> {
  #current: Promise<T> | null = null

  /** The run in progress, if there is one. */
  get current(): Promise<T> | null {
    return this.#current
  }

  run(task: () => T | PromiseLike<T>): Promise<T> {
    this.#current ??= Promise.try(task).finally(() => {
      this.#current = null
    })
    return this.#current
  }
}
