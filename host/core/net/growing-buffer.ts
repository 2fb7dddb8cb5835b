/** Joins pieces as they come. Kept one by one, each would take 90 bytes, and a sender may send single bytes. */
export class GrowingBuffer {
  length = 0
  #room = Buffer.alloc(0)

  append(piece: Uint8Array): void {
    const length = this.length + piece.length
    if (length > this.#room.length) {
      const larger = Buffer.allocUnsafe(Math.max(length, 2 * this.#room.length))
      larger.set(this.bytes)
      this.#room = larger
    }
    this.#room.set(piece, this.length)
    this.length = length
  }

  get bytes(): Buffer {
    return this.#room.subarray(0, this.length)
  }
}
