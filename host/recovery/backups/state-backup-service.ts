/*
 * Assembles the backup service from one storage, one host lease and one queue, which the capture,
 * restore and transfer helpers share through a common context. Options are checked first, so a bad
 * ID, path or limit throws before a service exists. Work that writes, and the check of stored
 * chunks, goes through the queue, while listings, status and room checks read storage directly and
 * don't wait. Changing the quota, reconciling and cleaning up all end in the same retention pass,
 * which also yields the returned status. After disposal the service can't be used again.
 */
import { randomUUID } from 'node:crypto'
import { isAbsolute } from 'node:path'
import { assertRecoveryStorageLimit, MIN_RECOVERY_LIMIT_BYTES } from '../retention/recovery-settings.ts'
import { ensure, readInteger } from '../stored-values.ts'
import { BackupCapture, type BackupRequest } from './backup-capture.ts'
import { type BackupContext, findBackup } from './backup-context.ts'
import type { StateBackup } from './backup-folder.ts'
import { BACKUP_ID_PATTERN, type StateBackupSummary, summarizeBackup } from './backup-metadata.ts'
import { BackupQueue, type StateBackupMaintenanceStatus } from './backup-queue.ts'
import { findRestorableBackup, type RestoreCheck, restoreBackup } from './backup-restore.ts'
import type { BackupIds } from './backup-retention.ts'
import {
  BackupStorage,
  type BackupStorageOptions,
  removeBackupLeftovers,
  type StorageUsage,
} from './backup-storage.ts'
import { exportBackup, importBackup } from './backup-transfer.ts'
import { HostLease } from './host-lease.ts'

const GIB = 2 ** 30
const BAD_LIMITS = 'State backup retention/quota is invalid'

/**
 * Storage settings are optional here except `protectedBackupIds`, without which retention could
 * not tell which backups are still in use. The quota is given as `maxBackupBytes`, not under its
 * storage name.
 */
export interface StateBackupServiceOptions
  extends Pick<BackupContext, 'instanceId' | 'backend' | 'imageManifestDigest' | 'runtimeVersion'>,
    Partial<Pick<BackupContext, 'now' | 'uuid'>>,
    Pick<BackupStorageOptions, 'protectedBackupIds'>,
    Partial<Omit<BackupStorageOptions, 'instanceId' | 'quotaBytes' | 'protectedBackupIds'>> {
  backupsDir: string
  /** The quota until `setQuotaBytes` sets another. */
  maxBackupBytes?: number
  /**
   * Apps given the same path take turns: while one holds the lock, another's captures are deferred
   * and its restores refused.
   */
  maintenanceLockPath?: string
  /** Runs before a restored disk is committed; when it fails, the previous disk comes back. */
  restartAndHealthCheck?: RestoreCheck
  onStatus?: (status: StateBackupMaintenanceStatus) => void
}

export interface StateBackupStatus extends StorageUsage {
  backups: StateBackupSummary[]
  count: number
  totalLogicalBytes: number
  maintenance: StateBackupMaintenanceStatus
}

/** Keeps backups of one app's data disk. Operations that change anything run one at a time. */
export function createStateBackupService(options: StateBackupServiceOptions) {
  const { backend, imageManifestDigest, runtimeVersion, backupsDir } = options
  const { now = () => new Date(), uuid = randomUUID, audit = () => {} } = options
  // Lower-cased before the check, and used in this form by storage and context, so that the same
  // ID in capitals still means the same app.
  const instanceId = options.instanceId.toLowerCase()
  ensure(BACKUP_ID_PATTERN.test(instanceId), 'State backup instance ID is invalid')
  ensure(isAbsolute(backupsDir), 'State backup service requires trusted storage and a managed-state backend')
  const hostLease = new HostLease(options.maintenanceLockPath)
  // The options are spread first so that the checked values below replace the raw ones. Without
  // limits in the options the quota is 16 GiB and the free-space reserve 2 GiB.
  const storage = new BackupStorage({
    ...options,
    instanceId,
    audit,
    quotaBytes: readInteger(options.maxBackupBytes ?? 16 * GIB, BAD_LIMITS, MIN_RECOVERY_LIMIT_BYTES),
    hostFreeReserveBytes: readInteger(options.hostFreeReserveBytes ?? 2 * GIB, BAD_LIMITS),
  })
  const context: BackupContext = {
    instanceId,
    imageManifestDigest,
    runtimeVersion,
    backend,
    storage,
    hostLease,
    audit,
    now,
    uuid,
  }
  const queue = new BackupQueue(now, options.onStatus)

  // `totalLogicalBytes` counts each volume in full, whatever the backups share: two backups of a
  // 10 GiB volume give 20 GiB, however little is stored.
  function statusOf({ backups, usage }: { backups: StateBackup[]; usage: StorageUsage }): StateBackupStatus {
    return {
      backups: backups.map(summarizeBackup),
      count: backups.length,
      totalLogicalBytes: backups.reduce((sum, { metadata }) => sum + metadata.volume.logicalBytes, 0),
      ...usage,
      maintenance: queue.status,
    }
  }

  /** What a backup takes once it is rebuilt. */
  async function imageBytes(id: string): Promise<number> {
    const { stateManifest } = await findBackup(context, id)
    // Adds up only the recorded extents, not the size of the volume: extents of 4 MiB and 8 MiB
    // make 12 MiB even on a much larger disk.
    return stateManifest.extents.reduce((sum, { length }) => sum + length, 0)
  }

  // Can remove backups, so it must be called from inside `queue.run`, as its three callers do.
  const applyRetention = async (protectIds: BackupIds = []) =>
    statusOf(await storage.applyRetention(protectIds))

  return Object.freeze({
    // The application asks for neither of these two, nor for `verify` and `onStatus`: what it shows comes from its points.
    maintenanceStatus: () => queue.status,
    inventory: async () => (await storage.scan()).complete.map(summarizeBackup),
    // Backups marked `newer` are left out, since being written by a newer version is no damage.
    // The empty array makes `flatMap` drop them.
    damagedIds: async () => (await storage.scan()).damaged.flatMap(({ id, newer }) => (newer ? [] : id)),

    // One scan serves both the list and the usage, so the two describe the same set of backups.
    async status(): Promise<StateBackupStatus> {
      const backups = (await storage.scan()).complete
      return statusOf({ backups, usage: await storage.usage(backups) })
    },

    /** For other work that fills the disk, too. */
    assertHostSpace: () => storage.assertHostSpace(),

    // Meant to be asked before the app is stopped. It rejects with `RECOVERY_LIMIT_REACHED` when
    // the quota is the obstacle and `RECOVERY_DISK_LOW` when free space is.
    assertRoom: () => storage.assertRoom(),

    async assertRestoreCompatible(id: string): Promise<void> {
      await findRestorableBackup(context, id)
    },

    /** Each of these can be rebuilt beside the present disk. */
    async assertRoomToRestore(ids: string[]): Promise<void> {
      // Each backup is measured alone and the sizes are not added: for images of 3 and 4 bytes
      // there must be room for 4, not 7. The first that doesn't fit ends the loop.
      for (const id of ids) await storage.assertRoomToRestore(await imageBytes(id))
    },

    /** The app keeps running while its backup is rebuilt. */
    assertRoomToExport: async (id: string) => storage.assertRoomBesideApps(await imageBytes(id)),

    assertRoomBesideApps: () => storage.assertRoomBesideApps(),

    // Called without arguments this is a scheduled automatic backup. With `resumeAfter` false the
    // guest stays stopped for the caller's next step. The result may be a deferral without a
    // backup, so callers must look at `deferred` first.
    createBackup: ({
      kind = 'automatic',
      reason = 'scheduled',
      resumeAfter = true,
      retainIds = [],
      signal,
    }: Partial<BackupRequest> = {}) =>
      queue.run('backup', (operation) =>
        new BackupCapture(context, operation, { kind, reason, resumeAfter, retainIds, signal }).run(),
      ),

    restore: (id: string, { createRecovery = true } = {}) =>
      queue.run('restore', (operation) => {
        // Without a check from the options nothing can object, and the restored disk is committed
        // straight away.
        const check = options.restartAndHealthCheck ?? (() => {})
        return restoreBackup(context, operation, { id, createRecovery, check })
      }),

    verify: (id: string, { full = true } = {}) =>
      queue.run('verify', async (operation) => {
        const backup = await findBackup(context, id)
        // Taken after the lookup, so an unknown ID fails without the host-wide lock. `using` gives
        // it back when the check ends, also when it throws.
        using _lease = hostLease.acquire()
        operation.enter('verifying')
        await storage.chunks.verify(backup.stateManifest, { full })
        return summarizeBackup(backup)
      }),

    exportBackup: (id: string, destination: string) =>
      queue.run('export', (operation) => exportBackup(context, operation, id, destination)),

    importBackup: (directory: string) =>
      queue.run('import', (operation) => importBackup(context, operation, directory)),

    async setQuotaBytes(limitBytes: number): Promise<StateBackupStatus> {
      // Checked before queueing: a bad limit is rejected at once, and the old quota stays.
      const quotaBytes = assertRecoveryStorageLimit(
        readInteger(limitBytes, 'Recovery storage limit is invalid', 1),
      )
      return queue.run('quota', () => {
        // Set inside the queue, so that a running operation sees one quota from start to end. The
        // retention that follows applies the new limit right away instead of at the next backup.
        storage.quotaBytes = quotaBytes
        return applyRetention()
      })
    },

    reconcile: ({ protectIds }: { protectIds?: BackupIds } = {}) =>
      queue.run('reconcile', async () => {
        // Runs in the queue because a capture or import under way has unfinished files of its own,
        // which must not be taken for leftovers.
        await removeBackupLeftovers(storage.root)
        return applyRetention(protectIds)
      }),

    garbageCollect: ({ protectIds }: { protectIds?: BackupIds } = {}) =>
      queue.run('cleanup', () => applyRetention(protectIds)),

    async dispose(): Promise<void> {
      if (queue.closed) return
      // Must come first: once the queue has closed, no operation is writing the files that the
      // next two steps remove.
      await queue.close()
      await storage.removeUnfinished()
      await storage.collectChunks([])
    },
  })
}

export type StateBackupService = ReturnType<typeof createStateBackupService>
