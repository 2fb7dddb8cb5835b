import { ensure, readInteger } from '../stored-values.ts'
import { ARCHIVE_LIMITS } from './archive-format.ts'

/** Reads exact numbers of bytes from a stream of chunks. */
export class RecoveryArchiveReader {
  readonly #source: AsyncIterator<Buffer>
  readonly #buffered: Buffer[] = []
  #available = 0

  constructor(source: AsyncIterable<Buffer>) {
    this.#source = source[Symbol.asyncIterator]()
  }

  /** Buffers until there are `length` bytes or the stream has ended. */
  async fill(length: number): Promise<void> {
    while (this.#available < length) {
      const { done, value } = await this.#source.next()
      if (done) return
      this.#buffered.push(value)
      this.#available += value.length
    }
  }

  async read(length: number): Promise<Buffer> {
    readInteger(length, 'Recovery archive read length is invalid', 0, ARCHIVE_LIMITS.fileBytes)
    await this.fill(length)
    ensure(this.#available >= length, 'Recovery archive payload ended unexpectedly')
    const result = Buffer.allocUnsafe(length)
    for (let filled = 0; filled < length; ) {
      const chunk = this.#buffered.shift()!
      const copied = chunk.copy(result, filled)
      if (copied < chunk.length) this.#buffered.unshift(chunk.subarray(copied))
      filled += copied
    }
    this.#available -= length
    return result
  }

  /** To the end of the stream, which only an authentic archive reaches. */
  async skipRest(): Promise<void> {
    while (!(await this.#source.next()).done);
  }

  async done(): Promise<boolean> {
    await this.fill(1)
    return this.#available === 0
  }
}
