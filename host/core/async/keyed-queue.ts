import { SerialQueue } from './serial-queue.ts'

/** Runs the operations of one key one after another, and those of different keys side by side. */
export class KeyedQueue {
  readonly #queues = new Map<string, SerialQueue>()

  run<T>(key: string, operation: () => T | PromiseLike<T>): Promise<T> {
    const queue = this.#queues.get(key) ?? new SerialQueue()
    this.#queues.set(key, queue)
    return queue.run(operation).finally(() => {
      if (queue.pending === 0 && this.#queues.get(key) === queue) this.#queues.delete(key)
    })
  }

  /** Resolves when every operation queued so far has ended, in whatever way. */
  async settled(): Promise<void> {
    await Promise.all(this.#queues.values().map((queue) => queue.settled()))
  }
}
