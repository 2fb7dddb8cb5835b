/*
 * Defines the record that describes a captured image and checks such records before they are used.
 * Capture builds one from the stored blocks; verifying, restoring and collecting pass theirs
 * through the validator first. What it returns is a fresh object with known fields only, so later
 * code can rely on sorted extents that stay inside the image.
 */
import { ensure, isDigest, readInteger, readObject } from '../stored-values.ts'

/** Deflate may make a chunk of random bytes slightly larger. */
export const COMPRESSION_MARGIN_BYTES = 65_536

export interface RecoveryExtent {
  offset: number
  length: number
  hash: string
  /**
   * Size of the chunk's file, which must match exactly when the chunk is read.
   */
  compressedBytes: number
}

/** Which chunk lies where in a disk image. Every byte that no extent covers is zero. */
export interface RecoveryExtentManifest {
  schemaVersion: 1
  algorithm: 'sha256'
  compression: 'deflate-raw'
  chunkBytes: number
  logicalBytes: number
  rawSha256: string
  extents: RecoveryExtent[]
}

export const EXTENT_FORMAT = { schemaVersion: 1, algorithm: 'sha256', compression: 'deflate-raw' } as const

const NOT_A_RECORD = 'Recovery extent record is invalid'

export function validateExtentManifest(value: unknown, chunkBytes: number): RecoveryExtentManifest {
  const manifest = readObject(value, NOT_A_RECORD)
  const format = { ...EXTENT_FORMAT, chunkBytes }
  ensure(
    Object.entries(format).every(([name, expected]) => manifest[name] === expected),
    'Recovery extent manifest is unsupported',
  )
  const logicalBytes = readInteger(manifest.logicalBytes, 'Recovery logical size is invalid', 1)
  const { rawSha256, extents: listed } = manifest
  // An image of 131073 bytes in chunks of 65536 has room for three extents at most.
  ensure(
    isDigest(rawSha256) && Array.isArray(listed) && listed.length <= Math.ceil(logicalBytes / chunkBytes),
    'Recovery extent manifest is invalid',
  )
  // End of the previous extent. Since no offset may lie below it, extents are in ascending order
  // and never overlap, which the rebuild needs to hash the image front to back.
  let end = 0
  const extents = listed.map((entry): RecoveryExtent => {
    const extent = readObject(entry, NOT_A_RECORD)
    const offset = readInteger(extent.offset, 'Recovery extent offset is invalid')
    const length = readInteger(extent.length, 'Recovery extent length is invalid', 1)
    const compressedBytes = readInteger(extent.compressedBytes, 'Recovery compressed size is invalid', 1)
    const { hash } = extent
    // Only the image's last block can be shorter than a chunk without leaving a gap of zeros
    // behind it.
    const isInPlace = offset % chunkBytes === 0 && offset >= end && offset + length <= logicalBytes
    const fitsChunk = length <= chunkBytes && compressedBytes <= chunkBytes + COMPRESSION_MARGIN_BYTES
    ensure(isInPlace && fitsChunk && isDigest(hash), 'Recovery extent is invalid')
    end = offset + length
    return { offset, length, hash, compressedBytes }
  })
  return { ...format, logicalBytes, rawSha256, extents }
}

/** The image's own cost: chunks that it shares with others, or holds twice, count each time. */
export function extentBytes({ extents }: RecoveryExtentManifest): number {
  return extents.reduce((sum, extent) => sum + extent.compressedBytes, 0)
}
