/**
 * A fixed set of buffers that worker threads fill or read, so that memory does not grow with the image.
 * Results are taken in the order in which their work was started.
 */
export class BlockWindow<T> implements AsyncDisposable {
  readonly #blockBytes: number
  readonly #limit: number
  readonly #take: (result: T, block: Buffer) => unknown
  readonly #free: Buffer[] = []
  readonly #started: { block: Buffer; result: Promise<T> }[] = []

  constructor(blockBytes: number, limit: number, take: (result: T, block: Buffer) => unknown) {
    this.#blockBytes = blockBytes
    this.#limit = limit
    this.#take = take
  }

  /** Runs `work` with a buffer of its own; waits only while all buffers are in use. */
  async start(work: (block: Buffer) => Promise<T>): Promise<void> {
    if (this.#started.length >= this.#limit) await this.#takeOldest()
    const block = this.#free.pop() ?? Buffer.from(new SharedArrayBuffer(this.#blockBytes))
    const result = work(block)
    result.catch(() => {
      // It is thrown when its turn comes.
    })
    this.#started.push({ block, result })
  }

  async finish(): Promise<void> {
    while (this.#started.length > 0) await this.#takeOldest()
  }

  async #takeOldest(): Promise<void> {
    const { block, result } = this.#started.shift()!
    await this.#take(await result, block)
    this.#free.push(block)
  }

  /** After a failure, no thread may still write when the caller cleans up. */
  async [Symbol.asyncDispose](): Promise<void> {
    await Promise.allSettled(this.#started.map(({ result }) => result))
  }
}
