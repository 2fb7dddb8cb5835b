/** Reads an HTTP body whole. Past `maxBytes` it fails with `oversized()` and ends the stream, without reading on. */
export async function readBoundedBody(
  body: AsyncIterable<Uint8Array> | null,
  maxBytes: number,
  oversized: () => Error,
): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > maxBytes) throw oversized()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}
