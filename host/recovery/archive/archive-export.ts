/*
 * Packs folders and in-memory files into one compressed and encrypted archive. A first pass walks
 * the folders and hashes each file into a sorted list of entries, from which the manifest is made.
 * A second pass reads the contents again and streams them as records through gzip and the cipher
 * into a temporary file, which is then renamed. The sources must stay unchanged between the
 * passes, because the sizes and digests written are those of the first.
 */
import { createCipheriv, createHash, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lstat, mkdir, open, readdir, rename, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { decodeName, encodePath } from '../../core/files/file-names.ts'
import { scratchPath } from '../disk-entries.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { compareText, ensure, sha256 } from '../stored-values.ts'
import {
  ARCHIVE_LIMITS,
  ARCHIVE_MAGIC,
  type ArchivedFile,
  type ArchiveProgress,
  assertArchivePath,
  framed,
  PAYLOAD_FORMAT,
  PAYLOAD_MANIFEST_PATH,
  PIECE_BYTES,
  type RecoveryArchivePayloadManifest,
} from './archive-format.ts'
import { assertArchivePassword, CIPHER, createArchiveHeader } from './archive-header.ts'

export interface ArchiveExportOptions {
  /** Archived under the prefix `point`. */
  sourceDir: string
  additionalRoots?: readonly { prefix: string; root: string }[]
  virtualFiles?: Readonly<Record<string, string | Buffer>>
  /** Archive paths of files or whole folders. */
  exclude?: readonly string[]
  destination: string
  password: string
  metadata?: unknown
  onProgress?: (progress: ArchiveProgress) => void
  /** Asked before each write: how far an archive can be compressed shows only on the way. */
  assertSpace?: () => Promise<void>
}

/**
 * For a file on disk, `content` opens a new stream at each call: once for the digest and once for
 * the export. File contents are thus not held in memory between the passes.
 */
interface Entry extends ArchivedFile {
  content(): AsyncIterable<Buffer> | Iterable<Buffer>
}

function ensureFits(fits: boolean, message: string): void {
  if (!fits) throw recoveryFailure('RECOVERY_ARCHIVE_TOO_LARGE', message)
}

/** A folder's entry may have a name that an archive can't hold. Only an app's source has such names. */
function archivePathOf(path: string): string {
  try {
    return assertArchivePath(path)
  } catch (cause) {
    // For `point/src/a\b.txt` the user is shown `a\b.txt`.
    const name = path.slice(path.lastIndexOf('/') + 1)
    throw new CodedError('RECOVERY_ARCHIVE_NAME', errorMessage(cause), {
      userMessage: `An archive can’t hold “${name}” in your app’s source: its path has a “\\” or is too long. Ask the assistant to rename it, then create and export a new Recovery point.`,
      cause,
    })
  }
}

function virtualEntry(path: string, content: string | Buffer): Entry {
  const bytes = Buffer.from(content)
  return { path: assertArchivePath(path), size: bytes.length, sha256: sha256(bytes), content: () => [bytes] }
}

async function fileEntry(path: string, source: string, size: number): Promise<Entry> {
  ensureFits(size <= ARCHIVE_LIMITS.fileBytes, 'Recovery archive file size is invalid')
  // A 100-byte file gets a buffer of 101 bytes instead of a full piece. The added one also keeps
  // the value above zero for an empty file.
  const highWaterMark = Math.min(size + 1, PIECE_BYTES)
  const content = () => createReadStream(encodePath(source), { highWaterMark })
  const digest = createHash('sha256')
  // Hashed ahead of the export, since the digest goes into the manifest and into the record before
  // the content.
  for await (const piece of content()) digest.update(piece)
  return { path, size, sha256: digest.digest('hex'), content }
}

async function* collectArchiveFiles(
  folder: string,
  prefix: string,
  excluded: ReadonlySet<string>,
): AsyncGenerator<Entry> {
  // Names are read as raw bytes, because Node's own decoding replaces bytes that aren't valid
  // UTF-8, and the path would then no longer open.
  for (const name of (await readdir(encodePath(folder), 'buffer')).map(decodeName)) {
    const path = archivePathOf(`${prefix}/${name}`)
    // Skipped before it is looked at, so an excluded folder is never entered and an excluded link
    // doesn't fail the export.
    if (excluded.has(path)) continue
    const source = join(folder, name)
    // `lstat` describes a link itself; `stat` would follow it, and the check below would never see
    // one.
    const found = await lstat(encodePath(source))
    ensure(!found.isSymbolicLink(), 'Recovery archives cannot contain links')
    ensure(found.isDirectory() || found.isFile(), 'Recovery archives support regular files only')
    if (found.isDirectory()) yield* collectArchiveFiles(source, path, excluded)
    else yield await fileEntry(path, source, found.size)
  }
}

const totalSize = (entries: readonly Entry[]) => entries.reduce((sum, { size }) => sum + size, 0)

async function collectEntries(options: ArchiveExportOptions): Promise<Entry[]> {
  const { sourceDir, additionalRoots = [], virtualFiles = {}, exclude = [] } = options
  const excluded = new Set(exclude.map(assertArchivePath))
  const entries: Entry[] = []
  for (const { prefix, root } of [{ prefix: 'point', root: sourceDir }, ...additionalRoots]) {
    ensure(isAbsolute(root), 'Recovery additional archive root is invalid')
    for await (const entry of collectArchiveFiles(root, assertArchivePath(prefix), excluded)) {
      // `push` returns the new length, so the walk stops at the first file over the limit.
      ensureFits(entries.push(entry) <= ARCHIVE_LIMITS.files, 'Recovery archive contains too many files')
    }
  }
  entries.push(...Object.entries(virtualFiles).map(([path, content]) => virtualEntry(path, content)))
  // The manifest's own path is counted in. Three distinct entries give a set of 4; a repeated
  // path, or an entry that uses the manifest's path, gives 3 and fails.
  const paths = new Set([PAYLOAD_MANIFEST_PATH, ...entries.map(({ path }) => path)])
  ensure(paths.size === entries.length + 1, 'Recovery archive contains duplicate paths')
  ensureFits(totalSize(entries) <= ARCHIVE_LIMITS.totalBytes, 'Recovery archive is too large')
  // Sorted so that the order in the archive doesn't depend on the order in which folders list
  // their names.
  return entries.sort((a, b) => compareText(a.path, b.path))
}

async function* records(
  entries: readonly Entry[],
  { onProgress, assertSpace }: Pick<ArchiveExportOptions, 'onProgress' | 'assertSpace'>,
) {
  const record = (value: object) =>
    framed(value, ARCHIVE_LIMITS.recordBytes, 'Recovery archive record metadata is too large')
  const totalBytes = totalSize(entries)
  let completedBytes = 0
  // The content is raw and has no end mark of its own: the size in the record before it tells
  // where the next record begins.
  for (const { path, size, sha256, content } of entries) {
    yield record({ type: 'file', path, size, sha256 })
    for await (const piece of content()) {
      await assertSpace?.()
      yield piece
    }
    // Progress moves by whole files and counts the manifest, which comes first: with a manifest of
    // 200 bytes and one file of 800, it reports 200 and then 1,000 of 1,000.
    completedBytes += size
    onProgress?.({ phase: 'exporting', completedBytes, totalBytes })
  }
  yield record({ type: 'end', entries: entries.length, totalBytes })
}

/** Compresses and encrypts a stream of records into a new file, and returns the file's size. */
export async function writeSealedPayload(
  path: string,
  password: string,
  payload: AsyncIterable<Buffer> | Iterable<Buffer>,
): Promise<number> {
  const { header, dataKey, payloadIv } = await createArchiveHeader(password)
  // `using` disposes of the key when the function ends, also when it throws.
  using key = dataKey
  const prefix = Buffer.concat([
    ARCHIVE_MAGIC,
    framed(header, ARCHIVE_LIMITS.headerBytes, 'Recovery archive header is too large'),
  ])
  // The prefix stays unencrypted but is authenticated with the payload: if a byte of it changes,
  // the tag no longer matches.
  const cipher = createCipheriv(CIPHER, key, payloadIv).setAAD(prefix)
  async function* seal(compressed: AsyncIterable<Buffer>) {
    yield prefix
    for await (const piece of compressed) yield cipher.update(piece)
    // The tag exists only after `final`, so it comes last: prefix, ciphertext, tag.
    yield Buffer.concat([cipher.final(), cipher.getAuthTag()])
  }
  // `wx` fails if the path exists already, and the mode gives access to the owner alone.
  await using file = await open(path, 'wx', 0o600)
  await pipeline(payload, createGzip({ level: 6, chunkSize: PIECE_BYTES }), (compressed) =>
    writeFile(file, seal(compressed)),
  )
  // Flushed before `saveArchive` renames it, so that the final name doesn't come to stand for
  // content that isn't on disk yet.
  await file.sync()
  return (await file.stat()).size
}

/** Writes the file under its name only when it is whole. */
async function saveArchive(
  destination: string,
  password: string,
  payload: AsyncIterable<Buffer>,
): Promise<number> {
  try {
    await mkdir(dirname(destination), { recursive: true, mode: 0o700 })
    // Lies beside the destination, so the rename stays within one folder and replaces an older
    // archive in one step.
    await using temporary = scratchPath(`${destination}.incomplete-${randomUUID()}`)
    const bytes = await writeSealedPayload(temporary.path, password, payload)
    await rename(temporary.path, destination)
    await flushFolder(dirname(destination))
    return bytes
  } catch (error) {
    // Errors from the payload arrive here too, such as a source that can't be read or a failing
    // `assertSpace`, and get the same code.
    throw recoveryFailure('RECOVERY_ARCHIVE_UNSAVED', errorMessage(error), error)
  }
}

/** Writes the folders as one encrypted file. A file at the destination stays until the new one is whole. */
export async function exportRecoveryArchive(options: ArchiveExportOptions) {
  const { sourceDir, destination, password, metadata = {} } = options
  ensure(
    isAbsolute(sourceDir) && isAbsolute(destination),
    'Recovery archive export requires trusted absolute paths',
  )
  // Checked before the folders are read and hashed, which can take long.
  assertArchivePassword(password)
  const entries = await collectEntries(options)
  // Lists the entries but not itself, since it can't contain its own digest.
  const manifest: RecoveryArchivePayloadManifest = {
    ...PAYLOAD_FORMAT,
    createdAt: new Date().toISOString(),
    metadata: structuredClone(metadata),
    files: entries.map(({ path, size, sha256 }) => ({ path, size, sha256 })),
  }
  const manifestEntry = virtualEntry(PAYLOAD_MANIFEST_PATH, `${JSON.stringify(manifest)}\n`)
  ensureFits(manifestEntry.size <= ARCHIVE_LIMITS.manifestBytes, 'Recovery archive manifest is too large')

  const bytes = await saveArchive(destination, password, records([manifestEntry, ...entries], options))
  return { destination, bytes, manifest }
}
