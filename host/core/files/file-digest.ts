import { createHash } from 'node:crypto'
import { closeSync, createReadStream, openSync, readSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

const PIECE_BYTES = 1024 * 1024

export async function fileSha256(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path, { highWaterMark: PIECE_BYTES }), hash)
  return hash.digest('hex')
}

let piece: Buffer | undefined

/** For workers and small files. */
export function fileSha256Sync(path: string | Buffer): { bytes: number; sha256: string } {
  piece ??= Buffer.allocUnsafe(PIECE_BYTES)
  const file = openSync(path, 'r')
  try {
    const hash = createHash('sha256')
    let bytes = 0
    for (let count = readSync(file, piece); count > 0; count = readSync(file, piece)) {
      hash.update(piece.subarray(0, count))
      bytes += count
    }
    return { bytes, sha256: hash.digest('hex') }
  } finally {
    closeSync(file)
  }
}

/** Changes when the file is replaced or written to. */
export async function fileIdentity(path: string): Promise<string> {
  const { dev, ino, size, ctimeNs } = await stat(path, { bigint: true })
  return [dev, ino, size, ctimeNs].join(':')
}

const known = new Map<string, { identity: string; digest: string }>()

/** Reads a large file once in the life of this process, and again only after it was replaced or written to. */
export async function rememberedFileSha256(path: string): Promise<string> {
  const identity = await fileIdentity(path)
  const before = known.get(path)
  if (before?.identity === identity) return before.digest
  const digest = await fileSha256(path)
  known.set(path, { identity, digest })
  return digest
}
