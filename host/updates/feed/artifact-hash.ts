/*
 * Hashes a file as a stream, so that a large download is not held in memory, and compares hash and
 * size with the expected ones.
 */
import { createHash } from 'node:crypto'
import { constants, open } from 'node:fs/promises'
import { check } from './update-checks.ts'

const PIECE_BYTES = 1024 * 1024

export interface ArtifactHash {
  /** In base64. */
  sha512: string
  size: number
}

export async function hashArtifactFile(path: string): Promise<ArtifactHash> {
  // Without O_NONBLOCK a named pipe in the file's place would hold the open for ever.
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK)
  // Asked of the open handle, not the path, so the file checked is the one that gets hashed.
  check((await file.stat()).isFile(), 'Update artifact is not a regular file')
  const hash = createHash('sha512')
  let size = 0
  for await (const piece of file.createReadStream({ highWaterMark: PIECE_BYTES, autoClose: false })) {
    hash.update(piece)
    size += piece.length
  }
  return { sha512: hash.digest('base64'), size }
}

/**
 * Rejects for a missing or unreadable file too, not only for a mismatch.
 */
export async function verifyDownloadedArtifact(path: string, expected: ArtifactHash): Promise<ArtifactHash> {
  const found = await hashArtifactFile(path)
  check(
    found.sha512 === expected.sha512 && found.size === expected.size,
    'Downloaded update failed integrity verification',
  )
  return found
}
