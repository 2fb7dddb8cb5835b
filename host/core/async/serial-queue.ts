/** Runs operations one after another. A failure reaches its own caller and never holds up the next operation. */
export class SerialQueue {
  #tail: Promise<unknown> = Promise.resolve()
  #pending = 0

  /** The number of operations that run or wait. */
  get pending(): number {
    return this.#pending
  }

  run<T>(operation: () => T | PromiseLike<T>): Promise<T> {
    this.#pending++
    const result = this.#tail.then(operation).finally(() => this.#pending--)
    this.#tail = Promise.allSettled([result])
    return result
  }

  /** Resolves when every operation queued so far has ended, in whatever way. */
  async settled(): Promise<void> {
    await this.#tail
  }
}
