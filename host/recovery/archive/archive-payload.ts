/*
 * Writes the records of a decrypted payload to disk as files and checks them against the manifest
 * that came with them. `extractRecords` takes one record at a time from the reader, has its file
 * written and hashed, and returns the set of paths once the end record agrees.
 * `readPayloadManifest` must run after it, because the manifest is itself one of the extracted
 * files. The records may not be authentic yet, so lengths, paths and totals are checked before
 * they are acted on.
 */
import { createHash } from 'node:crypto'
import { type FileHandle, mkdir, open, readFile } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { hasErrorCode } from '../../core/coded-error.ts'
import { encodePath } from '../../core/files/file-names.ts'
import { nonEmptyString, safeInteger } from '../../core/loose-values.ts'
import { ensureKnown } from '../recovery-failures.ts'
import { ensure, isDigest, readInteger, readObject } from '../stored-values.ts'
import {
  ARCHIVE_LIMITS,
  type ArchivedFile,
  type ArchiveProgress,
  assertArchivePath,
  LENGTH_BYTES,
  NOT_A_RECORD,
  PAYLOAD_FORMAT,
  PAYLOAD_MANIFEST_PATH,
  PIECE_BYTES,
  type RecoveryArchivePayloadManifest,
} from './archive-format.ts'
import type { RecoveryArchiveReader } from './archive-reader.ts'

/**
 * Buffers of different lengths are never equal, so only a full piece can match. A shorter last
 * piece is written even if it is all zeros.
 */
const ZEROS = Buffer.alloc(PIECE_BYTES)

export interface ExtractionOptions {
  onProgress?: (progress: ArchiveProgress) => void
  /** Asked before each write: an archive says only at its end how much it holds. */
  assertSpace?: () => Promise<void>
  signal?: AbortSignal
}

async function readRecord(reader: RecoveryArchiveReader): Promise<Record<string, unknown>> {
  const length = (await reader.read(LENGTH_BYTES)).readUInt32BE()
  // The shortest JSON object, `{}`, has 2 bytes.
  ensure(length >= 2 && length <= ARCHIVE_LIMITS.recordBytes, 'Recovery archive record header is invalid')
  return readObject(JSON.parse((await reader.read(length)).toString()), NOT_A_RECORD)
}

/**
 * File records and manifest entries pass the same checks; `where` changes only the message. Other
 * fields are dropped.
 */
function readFileEntry(entry: Record<string, unknown>, where: 'archive' | 'archive manifest'): ArchivedFile {
  const path = assertArchivePath(entry.path)
  const size = readInteger(entry.size, `Recovery ${where} file size is invalid`, 0, ARCHIVE_LIMITS.fileBytes)
  ensure(isDigest(entry.sha256), `Recovery ${where} file digest is invalid`)
  return { path, size, sha256: entry.sha256 }
}

async function createFile(staging: string, path: string): Promise<FileHandle> {
  const target = join(staging, ...path.split('/'))
  // The separator matters: without it, a sibling such as `out-2` would pass as being inside `out`.
  ensure(target.startsWith(staging + sep), 'Recovery archive path escaped staging')
  try {
    await mkdir(encodePath(dirname(target)), { recursive: true, mode: 0o700 })
    // The `wx` flag fails if the file exists, so a second record for a path can't overwrite the
    // first.
    return await open(encodePath(target), 'wx', 0o600)
  } catch (cause) {
    // These codes also appear when a path needs a folder where an earlier record made a file, as
    // with `a/b` after `a`.
    if (!hasErrorCode(cause, 'EEXIST', 'ENOTDIR')) throw cause
    throw new Error('Recovery archive contains duplicate paths', { cause })
  }
}

/** Pieces of zeros stay holes: a disk image is mostly those. */
async function extractFile(
  reader: RecoveryArchiveReader,
  staging: string,
  entry: ArchivedFile,
  { assertSpace, signal }: ExtractionOptions,
): Promise<void> {
  await using file = await createFile(staging, entry.path)
  const digest = createHash('sha256')
  for (let offset = 0; offset < entry.size; offset += PIECE_BYTES) {
    const piece = await reader.read(Math.min(PIECE_BYTES, entry.size - offset))
    // Hashed before zeros are skipped, since the digest covers the whole content.
    digest.update(piece)
    signal?.throwIfAborted()
    if (piece.equals(ZEROS)) continue
    await assertSpace?.()
    // One write may take fewer bytes than it was given, so the rest is written from where it
    // stopped.
    for (let done = 0; done < piece.length; ) {
      done += (await file.write(piece, done, piece.length - done, offset + done)).bytesWritten
    }
  }
  ensure(digest.digest('hex') === entry.sha256, `Recovery archive file integrity failed: ${entry.path}`)
  // Skipped pieces at the end leave the file short. A file of exactly 8 MiB of zeros has had no
  // write at all and is still empty here.
  await file.truncate(entry.size)
  await file.sync()
}

/** Writes every file record below `staging`, an empty folder, and returns the archive paths written. */
export async function extractRecords(
  reader: RecoveryArchiveReader,
  staging: string,
  options: ExtractionOptions = {},
): Promise<Set<string>> {
  const paths = new Set<string>()
  let completedBytes = 0
  for (;;) {
    const record = await readRecord(reader)
    if (record.type === 'end') {
      // Both counts include the manifest's own record.
      const counts =
        safeInteger(record.entries) === paths.size && safeInteger(record.totalBytes) === completedBytes
      // Asking whether the reader is done also drives the stream to its end, and a single byte
      // after the end record is refused.
      ensure(counts && (await reader.done()), 'Recovery archive end record is invalid')
      return paths
    }
    // Reading to the end first lets a forged archive fail authentication, before the type is
    // reported as unknown.
    if (record.type !== 'file') await reader.skipRest()
    ensureKnown(record.type, 'file', 'Recovery archive record type is invalid')
    // Compared before the new path is added, which leaves room for the manifest beside a full
    // 1,000,000 files.
    ensure(paths.size <= ARCHIVE_LIMITS.files, 'Recovery archive contains too many files')
    const entry = readFileEntry(record, 'archive')
    // Added before extraction, so a record that would pass the limit is refused before any of its
    // bytes are written.
    completedBytes += entry.size
    ensure(completedBytes <= ARCHIVE_LIMITS.totalBytes, 'Recovery archive expands beyond its limit')
    ensure(
      entry.path !== PAYLOAD_MANIFEST_PATH || entry.size <= ARCHIVE_LIMITS.manifestBytes,
      'Recovery archive manifest is too large',
    )
    await extractFile(reader, staging, entry, options)
    paths.add(entry.path)
    options.onProgress?.({ phase: 'importing', completedBytes, totalBytes: null })
  }
}

/** The extracted payload manifest, which must list exactly the other extracted files. */
export async function readPayloadManifest(
  staging: string,
  extracted: ReadonlySet<string>,
): Promise<RecoveryArchivePayloadManifest> {
  ensure(extracted.has(PAYLOAD_MANIFEST_PATH), NOT_A_RECORD)
  const text = await readFile(join(staging, PAYLOAD_MANIFEST_PATH), 'utf8')
  const manifest = readObject(JSON.parse(text), NOT_A_RECORD)
  const invalid = 'Recovery archive manifest is missing or invalid'
  for (const [name, known] of Object.entries(PAYLOAD_FORMAT)) ensureKnown(manifest[name], known, invalid)
  const { createdAt, metadata, files: listed } = manifest
  ensure(Array.isArray(listed), invalid)
  const files = listed.map((entry) => readFileEntry(readObject(entry, NOT_A_RECORD), 'archive manifest'))
  const expected = new Set([PAYLOAD_MANIFEST_PATH, ...files.map(({ path }) => path)])
  // Both checks are needed. If the manifest lists `a` twice and only `a` was extracted, the sets
  // agree but the counts, 3 and 2, don't. If `a` and `b` were extracted, the counts agree but the
  // sets don't.
  ensure(
    files.length + 1 === extracted.size && expected.symmetricDifference(extracted).size === 0,
    'Recovery archive inventory does not match its manifest',
  )
  // `metadata` is passed on unchecked, which is why its type is `unknown`.
  return { ...PAYLOAD_FORMAT, createdAt: nonEmptyString(createdAt), metadata, files }
}
