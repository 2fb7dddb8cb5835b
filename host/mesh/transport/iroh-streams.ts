import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Connection, RecvStream, SendStream } from '@number0/iroh'

/** Bytes cross into the binding as arrays of numbers, converted on the main loop: larger pieces would block it. */
const CROSSING_BYTES = 64 * 1024

const SMALL_MESSAGE_BYTES = 8 * 1024

/** Streams write side by side, and their pieces would add up to a block: each piece gets a turn of the loop. */
let lastTurn: Promise<void> = Promise.resolve()
function ownTurn(): Promise<void> {
  lastTurn = lastTurn.then(() => nextTurn())
  return lastTurn
}

const fullPiece = new Array<number>(CROSSING_BYTES).fill(0)

export const textBytes = (text: string): number[] => [...Buffer.from(text)]

export function closeConnection(connection: Connection): void {
  connection.close(0n, [])
}

export async function writeBytes(stream: SendStream, bytes: Uint8Array): Promise<void> {
  for (let start = 0; start < bytes.length; start += CROSSING_BYTES) {
    if (bytes.length > SMALL_MESSAGE_BYTES) await ownTurn()
    await stream.writeAll(asNumbers(bytes.subarray(start, start + CROSSING_BYTES)))
  }
}

/** Five times as fast as `Array.from`. The result holds only until the next call: the binding copies it at once. */
function asNumbers(piece: Uint8Array): number[] {
  const numbers = piece.length === CROSSING_BYTES ? fullPiece : new Array<number>(piece.length)
  for (let place = 0; place < piece.length; place++) numbers[place] = piece[place]!
  return numbers
}

export async function readExactly(stream: RecvStream, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  for (let start = 0; start < length; start += CROSSING_BYTES) {
    bytes.set(await stream.readExact(Math.min(CROSSING_BYTES, length - start)), start)
  }
  return bytes
}

/** A stream's bytes up to its end. Leaving early stops the stream, so that its sender doesn't wait for ever. */
export async function* streamPieces(stream: RecvStream): AsyncGenerator<Uint8Array> {
  let ended = false
  try {
    while (!ended) {
      const piece = await stream.read(CROSSING_BYTES)
      ended = piece.length === 0
      yield Uint8Array.from(piece)
    }
  } finally {
    if (!ended) await stopReading(stream)
  }
}

export async function stopReading(stream: RecvStream): Promise<void> {
  // It fails for a stream that has ended already.
  await stream.stop(0n).catch(() => {})
}
