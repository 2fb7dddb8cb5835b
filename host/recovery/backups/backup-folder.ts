/*
 * Reads and writes the folder of one state backup, in which a completion record seals the metadata
 * and the extent manifest with SHA-256 digests. Writing puts the completion record last, and
 * reading recomputes the digests over the bytes found on disk, so a folder that was cut short or
 * altered afterwards is refused. When a full read fails, the manifest can still be recovered if
 * its own digest matches, without looking at the metadata. Files are checked for type, link count
 * and size before they are read.
 */
import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { jsonFileText } from '../../core/files/json-file.ts'
import { plainObject } from '../../core/loose-values.ts'
import { writeNewFile } from '../disk-entries.ts'
import { ensure, sha256 } from '../stored-values.ts'
import { BACKUP_SCHEMA_VERSION, parseBackupMetadata, type StateBackupMetadata } from './backup-metadata.ts'
import { type RecoveryExtentManifest, validateExtentManifest } from './extent-manifest.ts'

/**
 * An export copies each file named here, so a name added to this object must exist in older
 * backups too, or exporting them fails.
 */
export const STATE_BACKUP_FILES = {
  metadata: 'metadata.json',
  manifest: 'state.manifest.json',
  completion: 'complete.json',
} as const

/** The rebuilt disk that an exported backup has beside its three files. */
export const EXPORTED_IMAGE_FILE = 'state.raw'

/**
 * 16 MiB, or 16,777,216 bytes; a file of exactly that size still passes.
 */
const MAX_FILE_BYTES = 16 * 1024 * 1024

export interface StateBackup {
  id: string
  directory: string
  metadata: StateBackupMetadata
  stateManifest: RecoveryExtentManifest
}

interface StateBackupCompletion {
  schemaVersion: typeof BACKUP_SCHEMA_VERSION
  metadataSha256: string
  manifestSha256: string
  rawSha256: string
}

/**
 * A `createdAt` of 2024-05-01T10:20:30.000Z gives `2024-05-01T10-20-30-000Z-` and then the id.
 * Windows forbids colons in file names. The id has to stay at the end, because the storage scan
 * cuts it from there.
 */
export function backupFolderName({ id, createdAt }: Pick<StateBackupMetadata, 'id' | 'createdAt'>): string {
  return `${new Date(createdAt).toISOString().replace(/[:.]/g, '-')}-${id}`
}

/**
 * `lstat` does not follow a symbolic link, so a link fails `isFile`. A link count above 1 means
 * that the same content can be changed through another name.
 */
export async function trustedFileSize(path: string, refusal: string): Promise<number> {
  const file = await lstat(path)
  ensure(file.isFile() && file.nlink === 1, refusal)
  return file.size
}

export async function readBackupFile(
  directory: string,
  name: string,
  refusal = `State backup ${name} is not a trusted regular file`,
): Promise<Buffer> {
  const path = join(directory, name)
  // The size is checked before the read, so that a huge file is refused instead of being loaded
  // into memory.
  ensure(
    (await trustedFileSize(path, refusal)) <= MAX_FILE_BYTES,
    'State backup metadata is unreasonably large',
  )
  return readFile(path)
}

const parseJson = (bytes: Buffer): unknown => JSON.parse(bytes.toString())

async function requireRealFolder(directory: string): Promise<void> {
  ensure((await lstat(directory)).isDirectory(), 'State backup is not a trusted directory')
}

export async function readBackup(
  directory: string,
  { instanceId, chunkBytes }: { instanceId: string; chunkBytes: number },
): Promise<StateBackup> {
  await requireRealFolder(directory)
  const metadataBytes = await readBackupFile(directory, STATE_BACKUP_FILES.metadata)
  const manifestBytes = await readBackupFile(directory, STATE_BACKUP_FILES.manifest)
  const completionBytes = await readBackupFile(directory, STATE_BACKUP_FILES.completion)
  const metadata = parseBackupMetadata(parseJson(metadataBytes), instanceId)
  const stateManifest = validateExtentManifest(parseJson(manifestBytes), chunkBytes)
  const completion = plainObject(parseJson(completionBytes))
  const { logicalBytes, rawSha256 } = metadata.volume
  ensure(completion.schemaVersion === BACKUP_SCHEMA_VERSION, 'State backup schema is unsupported')
  ensure(
    stateManifest.logicalBytes === logicalBytes && stateManifest.rawSha256 === rawSha256,
    'State backup digest metadata is invalid',
  )
  // The digests cover the raw bytes, not the parsed values: even a change of whitespace in a file
  // makes the backup fail.
  ensure(
    completion.metadataSha256 === sha256(metadataBytes) &&
      completion.manifestSha256 === sha256(manifestBytes) &&
      completion.rawSha256 === rawSha256,
    'State backup metadata integrity failed',
  )
  return { id: metadata.id, directory, metadata, stateManifest }
}

/** The manifest of a damaged backup, when it alone can still be trusted: it says which chunks to keep. */
export async function salvageManifest(
  directory: string,
  chunkBytes: number,
): Promise<RecoveryExtentManifest | null> {
  try {
    await requireRealFolder(directory)
    const manifestBytes = await readBackupFile(directory, STATE_BACKUP_FILES.manifest)
    const completion = plainObject(parseJson(await readBackupFile(directory, STATE_BACKUP_FILES.completion)))
    // The metadata is left out on purpose of this check: a backup whose metadata is lost or
    // unreadable can still say which chunks it needs.
    if (completion.manifestSha256 !== sha256(manifestBytes)) return null
    return validateExtentManifest(parseJson(manifestBytes), chunkBytes)
  } catch {
    return null
  }
}

export async function writeBackupFiles(
  directory: string,
  metadata: StateBackupMetadata,
  manifest: RecoveryExtentManifest,
): Promise<void> {
  const metadataText = jsonFileText(metadata)
  const manifestText = jsonFileText(manifest)
  // The digests are taken from the very strings written below. `rawSha256` comes from the
  // manifest, so the metadata's volume must carry the same value or `readBackup` will refuse the
  // folder.
  const completion: StateBackupCompletion = {
    schemaVersion: BACKUP_SCHEMA_VERSION,
    metadataSha256: sha256(metadataText),
    manifestSha256: sha256(manifestText),
    rawSha256: manifest.rawSha256,
  }
  await writeNewFile(join(directory, STATE_BACKUP_FILES.metadata), metadataText)
  await writeNewFile(join(directory, STATE_BACKUP_FILES.manifest), manifestText)
  await writeNewFile(join(directory, STATE_BACKUP_FILES.completion), jsonFileText(completion))
  await flushFolder(directory)
}
