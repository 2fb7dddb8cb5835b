import { GrowingBuffer } from '../../core/net/growing-buffer.ts'

const LINE_FEED = 0x0a
const BLANK_LINE = '\n\n'

/** The frames of an event stream, still as bytes. Each byte is searched once, since a frame can be megabytes long. */
export async function* eventFrames(stream: AsyncIterable<Buffer>, maxBytes: number): AsyncGenerator<Buffer> {
  let frame = new GrowingBuffer()
  for await (let rest of stream) {
    while (rest.length > 0) {
      const end = frameEnd(rest, frame.bytes)
      const piece = rest.subarray(0, end ?? rest.length)
      rest = rest.subarray(piece.length)
      if (frame.length + piece.length > maxBytes) throw new Error('Connections request frame is oversized')
      frame.append(piece)
      if (end === null) continue
      yield frame.bytes
      frame = new GrowingBuffer()
    }
  }
}

/** The offset just behind the first blank line, which may have begun before the chunk. */
function frameEnd(chunk: Buffer, before: Buffer): number | null {
  if (before.at(-1) === LINE_FEED && chunk[0] === LINE_FEED) return 1
  const at = chunk.indexOf(BLANK_LINE)
  return at === -1 ? null : at + BLANK_LINE.length
}
