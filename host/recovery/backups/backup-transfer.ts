/*
 * Moves backups out of the managed storage and back in as plain folders. An export is built beside
 * its destination and swapped in by renames, so an existing folder there is given up only once the
 * new one is in place. An import relies on the metadata and the disk image alone: it cuts the
 * image into chunks again, compares the resulting digest and size with the metadata, publishes the
 * backup and keeps it only if the quota allows. A failed import removes its staging folder and
 * tries to collect the chunks it added.
 */
import { copyFile, mkdir, rename } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { collectFailures } from '../../core/async/clean-up.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { isInside } from '../../core/files/is-inside.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { exists, scratchPath } from '../disk-entries.ts'
import { failingAs, recoveryFailure } from '../recovery-failures.ts'
import { ensure } from '../stored-values.ts'
import { type BackupContext, findBackup, isCompatible } from './backup-context.ts'
import {
  EXPORTED_IMAGE_FILE,
  readBackupFile,
  STATE_BACKUP_FILES,
  type StateBackup,
  trustedFileSize,
} from './backup-folder.ts'
import {
  parseBackupMetadata,
  type StateBackupMetadata,
  type StateBackupSummary,
  summarizeBackup,
} from './backup-metadata.ts'
import type { BackupOperation } from './backup-queue.ts'
import { extentBytes } from './extent-manifest.ts'

async function replaceFolder(staged: string, destination: string, previous: string): Promise<void> {
  const hadPrevious = await exists(destination)
  // Moved aside rather than deleted, so that it can be put back if the next rename fails.
  if (hadPrevious) await rename(destination, previous)
  try {
    await rename(staged, destination)
  } catch (error) {
    if (hadPrevious) await rename(previous, destination)
    throw error
  }
  await removeTreeInPieces(previous)
}

/** Writes a folder that needs no chunk store: the backup's three files and its rebuilt image. */
export async function exportBackup(
  context: BackupContext,
  operation: BackupOperation,
  id: string,
  givenDestination: string,
): Promise<StateBackupSummary> {
  const { storage, hostLease, audit, uuid } = context
  const backup = await findBackup(context, id)
  // A relative destination is taken from the process's working directory, and the check below
  // needs the absolute path.
  const destination = resolve(givenDestination)
  ensure(
    !isInside(destination, storage.root),
    'Manual export destination must be outside managed backup storage',
  )
  using _lease = hostLease.acquire()
  await using staging = scratchPath(`${destination}.incomplete-${uuid()}`)
  await mkdir(staging.path, { recursive: true, mode: 0o700 })
  operation.enter('exporting')
  // The files are copied byte for byte, because the completion record holds digests of their exact
  // content.
  for (const name of Object.values(STATE_BACKUP_FILES)) {
    await copyFile(join(backup.directory, name), join(staging.path, name))
  }
  await storage.chunks.restoreFile(backup.stateManifest, join(staging.path, EXPORTED_IMAGE_FILE), {
    signal: operation.signal,
  })
  // Flushed before the swap, since the previous export is deleted after it.
  await flushFolder(staging.path)
  await replaceFolder(staging.path, destination, `${destination}.previous-${uuid()}`)
  const { logicalBytes, storedBytes } = backup.metadata.volume
  audit('state_backup_export', { backupId: id, logicalBytes, storedBytes })
  return summarizeBackup(backup)
}

async function readExportedMetadata(context: BackupContext, directory: string): Promise<StateBackupMetadata> {
  // The size is of no use here; the call is made for its refusal of links and of anything but a
  // regular file.
  await trustedFileSize(
    join(directory, EXPORTED_IMAGE_FILE),
    'Imported state backup disk is not a trusted regular file',
  )
  const bytes = await readBackupFile(
    directory,
    STATE_BACKUP_FILES.metadata,
    'Imported state backup metadata is not a trusted regular file',
  )
  // A record that does not parse, belongs to another instance or does not fit is reported as
  // incompatible. Failures in reading the file happen earlier and keep their own error.
  return failingAs('RECOVERY_POINT_INCOMPATIBLE', async () => {
    const metadata = parseBackupMetadata(JSON.parse(bytes.toString()), context.instanceId)
    ensure(isCompatible(context, { metadata }), 'Imported state backup is incompatible with this app runtime')
    return metadata
  })
}

export async function importBackup(
  context: BackupContext,
  operation: BackupOperation,
  directory: string,
): Promise<StateBackupSummary> {
  const { storage } = context
  ensure(
    isAbsolute(directory) && !isInside(directory, storage.root),
    'State backup import requires an external trusted directory',
  )
  const metadata = await readExportedMetadata(context, directory)
  const { id, volume } = metadata
  const { complete, damaged } = await storage.scan()
  const existing = complete.find((backup) => backup.id === id)
  if (existing) {
    // A sound backup with this id makes the import a check of its chunks. If that fails, the image
    // is captured to supply them and the check runs once more; a second failure reaches the
    // caller.
    const verify = () => storage.chunks.verify(existing.stateManifest, { full: true })
    await verify().catch(async () => {
      // The image that is being imported has what this backup has lost.
      await storage.chunks.captureFile(join(directory, EXPORTED_IMAGE_FILE), { signal: operation.signal })
      await verify()
    })
    return summarizeBackup(existing)
  }

  const staging = storage.transientPath('incomplete', `import-${id}`)
  try {
    // The staging name depends on the id alone, so an interrupted import of the same backup may
    // have left this folder, and `mkdir` without `recursive` fails on an existing one.
    await removeTreeInPieces(staging)
    await mkdir(staging, { mode: 0o700 })
    operation.enter('importing')
    const { manifest } = await storage.chunks.captureFile(join(directory, EXPORTED_IMAGE_FILE), {
      signal: operation.signal,
    })
    // Comes before the removal of damaged copies, so an image that does not match its metadata
    // costs no existing backup.
    ensure(
      manifest.rawSha256 === volume.rawSha256 && manifest.logicalBytes === volume.logicalBytes,
      'Imported state backup integrity failed',
    )
    // A damaged copy of this very backup has the folder name that the sound one needs.
    for (const copy of damaged.filter((backup) => backup.id === id)) await storage.remove(copy)
    // The id and creation time stay, and with them the folder name. `storedBytes` is worked out
    // again from the new manifest, since the imported figure describes the chunks of another
    // store.
    const imported: StateBackupMetadata = {
      ...metadata,
      kind: 'pre-operation',
      reason: 'recovery-archive-import',
      volume: { ...volume, storedBytes: extentBytes(manifest) },
    }
    // The `await` is needed: without it a rejection would leave the function past the `catch`, and
    // the chunks of a refused import would not be collected.
    return await keepIfWithinQuota(context, await storage.publish(staging, imported, manifest))
  } catch (error) {
    // What can't be removed now goes with the next capture; the caller needs the first failure.
    await collectFailures([() => removeTreeInPieces(staging), () => storage.collectChunks([])])
    throw error
  }
}

async function keepIfWithinQuota(
  { storage }: BackupContext,
  backup: StateBackup,
): Promise<StateBackupSummary> {
  // Retention runs first with the new backup protected, so that backups nobody names make room
  // before the quota is judged. The free space of the host is not considered here.
  const { usage } = await storage.applyRetention([backup.id])
  if (usage.withinQuota) return summarizeBackup(backup)
  // Removes the folder alone; the error below leads the caller's `catch` to collect the chunks.
  await storage.remove(backup)
  throw recoveryFailure('RECOVERY_LIMIT_REACHED', 'Recovery storage limit cannot fit the imported app data')
}
