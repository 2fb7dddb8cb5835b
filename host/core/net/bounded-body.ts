import { GrowingBuffer } from './growing-buffer.ts'

/** Reads an HTTP body whole. Past `maxBytes` it fails with `oversized()` and ends the stream, without reading on. */
export async function readBoundedBody(
  body: AsyncIterable<Uint8Array> | null,
  maxBytes: number,
  oversized: () => Error,
): Promise<Buffer> {
  const received = new GrowingBuffer()
  for await (const chunk of body ?? []) {
    if (received.length + chunk.length > maxBytes) throw oversized()
    received.append(chunk)
  }
  return received.bytes
}
