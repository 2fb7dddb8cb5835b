import { mkdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { fileSha256 } from '../../core/files/file-digest.ts'
import { EXPORTED_IMAGE_FILE, readBackupFile, STATE_BACKUP_FILES } from '../backups/backup-folder.ts'
import {
  BACKUP_SCHEMA_VERSION,
  refuseNewerBackup,
  STATE_RUNTIME_VERSION,
} from '../backups/backup-metadata.ts'
import { findMismatch, pointEntries, readSealedManifest, type SourceWorker } from '../points/point-folder.ts'
import { parseRecoveryPointMetadata, type RecoveryPointManifest } from '../points/point-manifest.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { ensure, readInteger, readObject } from '../stored-values.ts'

/** An extracted archive: the point's folder and, when it has app data, its exported backup. */
export function archiveEntries(root: string) {
  const state = join(root, 'state')
  return { point: join(root, 'point'), state, image: join(state, EXPORTED_IMAGE_FILE) }
}

const MIB = 1024 * 1024

/** Far more than a point needs. These files are read whole, some at every opening of the app, and are a stranger's. */
const MAX_BYTES = { manifest: 32 * MIB, preferences: MIB / 16, systemPackages: 4 * MIB }

async function requireSmallFile(directory: string, entry: keyof typeof MAX_BYTES): Promise<void> {
  const { size } = await stat(pointEntries(directory)[entry])
  ensure(size <= MAX_BYTES[entry], `Recovery ${entry} file is too large`)
}

/** Reads the manifest, and checks it and every file of the point against their digests. */
export async function verifyArchivedPointFiles(
  root: string,
  sourceWork: SourceWorker,
): Promise<RecoveryPointManifest> {
  const directory = archiveEntries(root).point
  await requireSmallFile(directory, 'manifest')
  const { bytes } = await readSealedManifest(directory)
  // Its version comes before the other files, which a newer version may not have.
  const point = parseRecoveryPointMetadata(JSON.parse(bytes.toString()))
  await requireSmallFile(directory, 'preferences')
  await requireSmallFile(directory, 'systemPackages')
  // An archive holds no folders, so a source without files has left no trace.
  await mkdir(pointEntries(directory).source, { recursive: true })
  const mismatch = await findMismatch(directory, point, sourceWork)
  ensure(!mismatch, `Recovery ${mismatch?.entry} integrity check failed`)
  return point
}

export async function readArchivedStateMetadata(root: string) {
  const invalid = 'Recovery app data metadata is invalid'
  const bytes = await readBackupFile(archiveEntries(root).state, STATE_BACKUP_FILES.metadata)
  const metadata = readObject(JSON.parse(bytes.toString()), invalid)
  refuseNewerBackup(metadata)
  const { logicalBytes, rawSha256, diskFormat, filesystem } = readObject(metadata.volume, invalid)
  ensure(typeof rawSha256 === 'string', invalid)
  return {
    metadata,
    volume: { logicalBytes: readInteger(logicalBytes, invalid, 1), rawSha256, diskFormat, filesystem },
  }
}

/** Checks what a new app needs of an archive beyond the point's own files. */
export async function verifyArchivedState(root: string, point: RecoveryPointManifest): Promise<void> {
  const { workspaceId, localWorkspaceId } = point.workspace
  if (!workspaceId || !localWorkspaceId) {
    throw recoveryFailure('RECOVERY_POINT_INCOMPATIBLE', 'Recovery archive point is incompatible')
  }
  if (point.state === null) return
  const { metadata, volume } = await readArchivedStateMetadata(root)
  const belongsToPoint =
    metadata.id === point.state?.backupId &&
    metadata.instanceId === localWorkspaceId &&
    volume.rawSha256 === point.state?.rawSha256
  const isUsable =
    metadata.schemaVersion === BACKUP_SCHEMA_VERSION &&
    metadata.runtimeVersion === STATE_RUNTIME_VERSION &&
    volume.diskFormat === 'raw' &&
    volume.filesystem === 'ext4'
  if (!belongsToPoint || !isUsable) {
    throw recoveryFailure(
      'RECOVERY_POINT_INCOMPATIBLE',
      'Recovery app data is incompatible with private import',
    )
  }
  const { image } = archiveEntries(root)
  ensure((await stat(image)).size === volume.logicalBytes, 'Recovery app data size mismatch')
  ensure((await fileSha256(image)) === volume.rawSha256, 'Recovery app data integrity failed')
}

export async function verifyRecoveryArchivePoint(
  root: string,
  sourceWork: SourceWorker,
): Promise<RecoveryPointManifest> {
  const point = await verifyArchivedPointFiles(root, sourceWork)
  await verifyArchivedState(root, point)
  return point
}
