/*
 * Turns an encrypted archive file into a folder. The file is decrypted and unzipped as a stream
 * while its records are written to a staging folder beside the destination, so plaintext reaches
 * the disk before the tag at the file's end has been checked. For that reason the order in
 * `importRecoveryArchive` matters: the sealed payload must be read to its end, then the manifest
 * compared, and only then is staging renamed.
 */
import { createDecipheriv, randomUUID } from 'node:crypto'
import { type FileHandle, lstat, mkdir, open, rename } from 'node:fs/promises'
import { dirname, isAbsolute, resolve } from 'node:path'
import { Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { errorCode } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { exists, scratchPath } from '../disk-entries.ts'
import { ensure } from '../stored-values.ts'
import { ARCHIVE_LIMITS, ARCHIVE_MAGIC, LENGTH_BYTES, PIECE_BYTES, TAG_BYTES } from './archive-format.ts'
import { CIPHER, unlockArchiveHeader } from './archive-header.ts'
import { type ExtractionOptions, extractRecords, readPayloadManifest } from './archive-payload.ts'
import { RecoveryArchiveReader } from './archive-reader.ts'

/**
 * 17 bytes of magic and 4 of length, so the header starts at byte 21.
 */
const HEADER_OFFSET = ARCHIVE_MAGIC.length + LENGTH_BYTES
const AUTHENTICATION_FAILED = 'Recovery archive authentication failed'

export interface ArchiveImportOptions extends ExtractionOptions {
  archive: string
  /** A folder that does not exist yet. */
  destination: string
  password: string
}

/**
 * The buffer starts with whatever was in memory, so a short read is refused and never returned.
 */
async function readAt(file: FileHandle, position: number, length: number, tooShort: string): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  ensure(bytesRead === length, tooShort)
  return buffer
}

/** The magic, the header's length and the header. */
async function readPrefix(file: FileHandle): Promise<Buffer> {
  const notAnArchive = 'Recovery archive format is invalid'
  const start = await readAt(file, 0, HEADER_OFFSET, notAnArchive)
  ensure(start.subarray(0, ARCHIVE_MAGIC.length).equals(ARCHIVE_MAGIC), notAnArchive)
  const length = start.readUInt32BE(ARCHIVE_MAGIC.length)
  // Checked before it sizes a buffer, since four bytes could ask for almost 4 GiB.
  ensure(length >= 1 && length <= ARCHIVE_LIMITS.headerBytes, 'Recovery archive header size is invalid')
  return Buffer.concat([
    start,
    await readAt(file, HEADER_OFFSET, length, 'Recovery archive header is incomplete'),
  ])
}

/** Runs `read` over the decrypted records. What it reads is authentic only once this function has returned. */
async function readSealedPayload<T>(
  file: FileHandle,
  password: string,
  read: (reader: RecoveryArchiveReader) => Promise<T>,
): Promise<T> {
  const prefix = await readPrefix(file)
  const header: unknown = JSON.parse(prefix.subarray(HEADER_OFFSET).toString())
  const { dataKey, payloadIv } = await unlockArchiveHeader(header, password)
  using key = dataKey
  // The tag fills the last 16 bytes. With a prefix of 600 bytes in a file of 1000, the payload is
  // bytes 600 to 983.
  const end = (await file.stat()).size - TAG_BYTES
  ensure(end > prefix.length, 'Recovery archive payload is missing')
  const tag = await readAt(file, end, TAG_BYTES, 'Recovery archive authentication tag is missing')
  // The prefix is authenticated as the bytes on disk, so a change to the magic, the length or the
  // header also fails the tag.
  const decipher = createDecipheriv(CIPHER, key, payloadIv).setAAD(prefix).setAuthTag(tag)

  let authentic = false
  async function* decrypt() {
    // Runs at least once, because `end` lies beyond the prefix. A payload of 2.5 MiB gives pieces
    // of 1, 1 and 0.5 MiB, and the tag is checked before the third is yielded.
    for (let position = prefix.length; position < end; position += PIECE_BYTES) {
      const length = Math.min(PIECE_BYTES, end - position)
      const piece = decipher.update(await readAt(file, position, length, AUTHENTICATION_FAILED))
      // The tag is checked before the last piece is passed on, since gzip may end its output without asking for more.
      if (position + length === end) verifyTag()
      yield piece
    }
  }
  function verifyTag(): void {
    try {
      decipher.final()
      authentic = true
    } catch (cause) {
      throw new Error(AUTHENTICATION_FAILED, { cause })
    }
  }

  const gunzip = createGunzip({ chunkSize: PIECE_BYTES })
  // Lets at most one decrypted piece wait in the queue.
  const compressed = Readable.from(decrypt(), { highWaterMark: 1 })
  // `pipe` doesn't pass errors on. Without this handler a failed read or tag would leave the
  // reader waiting.
  compressed.on('error', (error) => gunzip.destroy(error)).pipe(gunzip)
  gunzip.on('error', () => {
    // The reader gets it, also when it begins to read only later.
  })
  try {
    const result = await read(new RecoveryArchiveReader(gunzip))
    ensure(authentic, AUTHENTICATION_FAILED)
    return result
  } catch (cause) {
    // Damaged ciphertext often shows first as a zlib error or as broken JSON, before the tag is
    // reached. Other errors, such as a full disk, pass through unchanged.
    const isGarbled = cause instanceof SyntaxError || errorCode(cause)?.startsWith('Z_')
    throw isGarbled ? new Error(AUTHENTICATION_FAILED, { cause }) : cause
  } finally {
    compressed.destroy()
    gunzip.destroy()
  }
}

/** Extracts an archive. The destination appears only when all of the archive has proved authentic. */
export async function importRecoveryArchive({
  archive,
  destination,
  password,
  ...extraction
}: ArchiveImportOptions) {
  ensure(
    isAbsolute(archive) && isAbsolute(destination),
    'Recovery archive import requires trusted absolute paths',
  )
  const found = await lstat(archive)
  // The smallest size let through is 21 + 16 = 37 bytes.
  const hasArchiveSize = found.size >= HEADER_OFFSET + TAG_BYTES && found.size <= ARCHIVE_LIMITS.totalBytes
  // `lstat` doesn't follow links, so a symbolic link is not a file here. A file with a second hard
  // link is refused as well.
  ensure(found.isFile() && found.nlink === 1 && hasArchiveSize, 'Recovery archive file is invalid')

  await using file = await open(archive, 'r')
  // In the destination's own parent folder, so that the rename stays on one file system.
  await using staging = scratchPath(`${resolve(destination)}.incomplete-${randomUUID()}`)
  const extracted = await readSealedPayload(file, password, async (reader) => {
    // Runs only after the header has been unlocked, so a wrong password creates no folder.
    await mkdir(staging.path, { recursive: true, mode: 0o700 })
    return extractRecords(reader, staging.path, extraction)
  })
  const manifest = await readPayloadManifest(staging.path, extracted)
  // On some platforms `rename` would replace an empty folder without an error.
  ensure(!(await exists(destination)), 'Recovery import destination already exists')
  await rename(staging.path, destination)
  await flushFolder(dirname(destination))
  return { destination, manifest }
}
