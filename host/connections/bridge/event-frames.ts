const LINE_FEED = 0x0a
const BLANK_LINE = '\n\n'

/** The frames of an event stream, still as bytes. Each byte is searched once, since a frame can be megabytes long. */
export async function* eventFrames(stream: AsyncIterable<Buffer>, maxBytes: number): AsyncGenerator<Buffer> {
  let pieces: Buffer[] = []
  let size = 0
  for await (let rest of stream) {
    while (rest.length > 0) {
      const end = frameEnd(rest, pieces.at(-1))
      const piece = rest.subarray(0, end ?? rest.length)
      rest = rest.subarray(piece.length)
      pieces.push(piece)
      size += piece.length
      if (size > maxBytes) throw new Error('Connections request frame is oversized')
      if (end === null) continue
      yield Buffer.concat(pieces)
      pieces = []
      size = 0
    }
  }
}

/** The offset just behind the first blank line, which may have begun in the previous chunk. */
function frameEnd(chunk: Buffer, previous: Buffer | undefined): number | null {
  if (previous?.at(-1) === LINE_FEED && chunk[0] === LINE_FEED) return 1
  const at = chunk.indexOf(BLANK_LINE)
  return at === -1 ? null : at + BLANK_LINE.length
}
