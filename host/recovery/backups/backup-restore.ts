/*
 * Restores a backup over the app's data disk, with a way back if the result does not work. The
 * image is first rebuilt from chunks in a scratch file, then the current state may be captured as
 * a backup of its own, and the disk is replaced last, under maintenance. The replacement is
 * committed only after the caller's check passes; otherwise the previous disk is brought back and
 * checked too.
 */
import { scratchPath } from '../disk-entries.ts'
import { failingAs, recoveryFailure } from '../recovery-failures.ts'
import { BackupCapture } from './backup-capture.ts'
import { type BackupContext, findBackup, isCompatible, type StateDiskLease } from './backup-context.ts'
import type { StateBackup } from './backup-folder.ts'
import { summarizeBackup } from './backup-metadata.ts'
import type { BackupOperation } from './backup-queue.ts'

export type RestoreCheck = (restore: { operation: 'restore'; backupId: string; rollback: boolean }) => unknown

/**
 * A backup that cannot be found or read fails as damaged, and one that reads well but does not fit
 * as incompatible, so callers can tell the two apart.
 */
export async function findRestorableBackup(context: BackupContext, id: string): Promise<StateBackup> {
  const backup = await failingAs('RECOVERY_POINT_DAMAGED', () => findBackup(context, id))
  if (isCompatible(context, backup)) return backup
  throw recoveryFailure(
    'RECOVERY_POINT_INCOMPATIBLE',
    'This Recovery point uses a different runtime or system image and cannot be restored by this version of the app. Your current workspace has not been changed.',
  )
}

/** Puts an image in the data disk's place and keeps it only if `check` passes. */
export async function replaceStateDisk(
  lease: StateDiskLease,
  {
    image,
    volume,
    disposable = false,
    check,
    checkAfterRollback = () => {},
    bothFailed,
  }: {
    image: string
    volume: { logicalBytes: number; rawSha256: string }
    /** The image may become the disk. */
    disposable?: boolean
    check: () => unknown
    checkAfterRollback?: () => unknown
    bothFailed: string
  },
): Promise<void> {
  try {
    await lease.restoreFrom(image, { ...volume, disposable })
    await lease.verify(check)
    // The commit comes after the check, and a failure of the commit itself also leads to the
    // rollback below.
    await lease.commit()
  } catch (error) {
    try {
      await lease.rollback()
      await lease.verify(checkAfterRollback)
    } catch (cause) {
      // Carries both failures, that of the restore first; `cause` is the one from the rollback.
      throw new AggregateError([error, cause], bothFailed, { cause })
    }
    // The rollback worked, yet the restore still failed, so the caller gets the first error.
    throw error
  }
}

export async function restoreBackup(
  context: BackupContext,
  operation: BackupOperation,
  { id, createRecovery, check }: { id: string; createRecovery: boolean; check: RestoreCheck },
) {
  const { storage, backend, hostLease, audit, uuid } = context
  const backup = await findRestorableBackup(context, id)
  const { volume } = backup.metadata
  using _lease = hostLease.acquire()
  operation.enter('verifying')
  await using image = scratchPath(storage.transientPath('restore', `${uuid()}.raw`))
  // Done before the disk is touched: missing chunks or a cancellation here leave the current data
  // as it was.
  await storage.chunks.restoreFile(backup.stateManifest, image.path, { signal: operation.signal })

  // The host lease is already held by this function, which `holdsHostLease` tells the capture.
  const safety = createRecovery
    ? await new BackupCapture(context, operation, {
        kind: 'pre-operation',
        reason: `Before restoring ${id}`,
        resumeAfter: true,
        retainIds: [id],
      }).run({ holdsHostLease: true })
    : null
  const recoveryBackup = safety?.backup ?? null

  // The last point at which closing the queue stops the restore through `enter`; from here on the
  // disk is being replaced.
  operation.enter('restoring')
  await backend.withMaintenance('app-data restore', (lease) =>
    replaceStateDisk(lease, {
      image: image.path,
      volume,
      disposable: true,
      check: () => check({ operation: 'restore', backupId: id, rollback: false }),
      checkAfterRollback: () => check({ operation: 'restore', backupId: id, rollback: true }),
      bothFailed: 'Restore failed and the previous app data could not be resumed.',
    }),
  )
  audit('state_restore', {
    backupId: id,
    recoveryBackupId: recoveryBackup?.id ?? null,
    rawSha256: volume.rawSha256,
  })
  return { restored: true as const, backup: summarizeBackup(backup), recoveryBackup }
}
