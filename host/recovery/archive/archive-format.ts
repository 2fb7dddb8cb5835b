import { posix } from 'node:path'
import { ensure } from '../stored-values.ts'

/**
 * An archive is the magic, the length of the header, the header, the encrypted payload and its tag. The payload is
 * a gzip stream of records: a length, a JSON object and, after a file record, the file's bytes.
 *
 * Whatever else changes, keep the magic, a header of at most 64 KiB of JSON, and its `format`. Raise its `version` with
 * each change that today's reader can't take: it looks at that first, and asks for a newer Quorlin. All else that it
 * doesn't know it may call damaged.
 */

export const ARCHIVE_MAGIC = Buffer.from('QUORLIN-RECOVERY\0')
export const LENGTH_BYTES = 4
export const TAG_BYTES = 16
export const PIECE_BYTES = 1024 * 1024
export const PAYLOAD_MANIFEST_PATH = '.quorlin/archive-manifest.json'
export const PAYLOAD_FORMAT = { format: 'quorlin-recovery-payload', version: 1 } as const
export const NOT_A_RECORD = 'Recovery archive metadata record is invalid'

export const ARCHIVE_LIMITS = {
  headerBytes: 65_536,
  recordBytes: 16_384,
  pathLength: 1024,
  files: 1_000_000,
  fileBytes: 2 * 2 ** 40,
  totalBytes: 4 * 2 ** 40,
  manifestBytes: 16 * 2 ** 20,
} as const

export interface ArchivedFile {
  path: string
  size: number
  sha256: string
}

export interface RecoveryArchivePayloadManifest {
  format: typeof PAYLOAD_FORMAT.format
  version: typeof PAYLOAD_FORMAT.version
  createdAt: string
  metadata: unknown
  files: ArchivedFile[]
}

export type ArchiveProgress =
  | { phase: 'exporting'; completedBytes: number; totalBytes: number }
  | { phase: 'importing'; completedBytes: number; totalBytes: null }

export function assertArchivePath(path: unknown): string {
  ensure(
    typeof path === 'string' &&
      path !== '' &&
      path.length <= ARCHIVE_LIMITS.pathLength &&
      !/^\/|[\0\\]/.test(path),
    'Recovery archive path is invalid',
  )
  ensure(
    posix.normalize(path) === path && path.split('/').every((step) => !['', '.', '..'].includes(step)),
    'Recovery archive path escapes its root',
  )
  return path
}

/** A value as compact JSON behind its length. */
export function framed(value: object, maxBytes: number, tooLarge: string): Buffer {
  const json = Buffer.from(JSON.stringify(value))
  ensure(json.length <= maxBytes, tooLarge)
  const length = Buffer.alloc(LENGTH_BYTES)
  length.writeUInt32BE(json.length)
  return Buffer.concat([length, json])
}
