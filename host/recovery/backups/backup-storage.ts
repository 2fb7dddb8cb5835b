/*
 * Manages the folder that holds an app's backups and their shared chunk store, and decides what
 * may be deleted and whether there is room for more. A scan sorts the folders into complete,
 * damaged and unreadable, and retention and chunk collection both start from it. Backups share
 * chunks, so a chunk may go only when the needs of all backups that may be in use are known; when
 * in doubt, chunks stay and cleanup is put off. Room is judged from the stored bytes against a
 * quota and from the host's free bytes against a reserve.
 */
import { chmodSync, mkdirSync, realpathSync } from 'node:fs'
import { readdir, rename, statfs } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { CodedError, errorCode, hasErrorCode } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { removeTreeAtOnce } from '../../core/files/remove-tree.ts'
import { removeEntriesStartingWith } from '../disk-entries.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { newestFirst } from '../stored-values.ts'
import {
  backupFolderName,
  readBackup,
  type StateBackup,
  salvageManifest,
  writeBackupFiles,
} from './backup-folder.ts'
import { BACKUP_ID_PATTERN, type StateBackupMetadata } from './backup-metadata.ts'
import { type BackupIds, findBlockingBackup } from './backup-retention.ts'
import { createRecoveryChunkStore, type RecoveryChunkStore } from './chunk-store.ts'
import type { RecoveryExtentManifest } from './extent-manifest.ts'

/**
 * The length of a UUID in text form with its hyphens, as found at the end of a backup's folder
 * name.
 */
const ID_LENGTH = 36
/**
 * The leading dot keeps these entries out of `scan`. They lie in the backups folder itself, so
 * `publish` can turn a staging folder into a backup by renaming it within one parent.
 */
const TRANSIENT = { incomplete: '.incomplete-', deleting: '.deleting-', restore: '.restore-' } as const

export type BackupAudit = (operation: string, detail: Record<string, unknown>) => void

export interface BackupStorageOptions {
  backupsDir: string
  instanceId: string
  chunkBytes?: number
  quotaBytes: number
  hostFreeReserveBytes: number
  hostFreeBytes?: () => number | Promise<number>
  /** The backups that Recovery points name. */
  protectedBackupIds: () => BackupIds | Promise<BackupIds>
  audit: BackupAudit
}

interface DamagedBackup {
  id: string
  directory: string
  /**
   * Null when the manifest could not be salvaged, so the chunks this backup needs are unknown.
   */
  stateManifest: RecoveryExtentManifest | null
  /** Not damaged at all, but of a newer version, which alone can use it. */
  newer: boolean
}

export interface BackupScan {
  /** Newest first. */
  complete: StateBackup[]
  damaged: DamagedBackup[]
  /** A backup could not be read for a reason that may pass, such as a permission. */
  unreadable: boolean
}

export interface StorageUsage {
  totalStoredBytes: number
  quotaBytes: number
  withinQuota: boolean
  /**
   * Null when the free space could not be found out, which counts as not keeping the reserve.
   */
  hostFreeBytes: number | null
  hostFreeReserveBytes: number
  hostFreeSpaceSafe: boolean
  protectionState: 'active' | 'paused'
}

/** The sandbox ends what runs in it when the disk has less. */
const ROOM_FOR_APPS_BYTES = 2 ** 28

/**
 * One day, or 86,400,000 milliseconds.
 */
const REFUSAL_LASTS_MS = 24 * 60 * 60_000

const diskLow = () =>
  recoveryFailure('RECOVERY_DISK_LOW', 'Automatic Recovery paused to preserve host free space')

/**
 * Meant for a usage that fails `hasRoom`. When both limits are broken, the low disk is the one
 * reported.
 */
export function noRoom({ hostFreeSpaceSafe, totalStoredBytes, quotaBytes }: StorageUsage): Error {
  if (!hostFreeSpaceSafe) return diskLow()
  const message = `State backup quota exceeded (${totalStoredBytes} of ${quotaBytes} stored bytes)`
  return recoveryFailure('RECOVERY_LIMIT_REACHED', message)
}

/**
 * Leaves deferred cleanup out of account: `protectionState` can be paused while this is still
 * true.
 */
export const hasRoom = (usage: StorageUsage) => usage.withinQuota && usage.hostFreeSpaceSafe

/** Removes what killed captures, deletions and restores have left in a `backups` folder that nobody works in yet. */
export function removeBackupLeftovers(backupsDir: string): Promise<void> {
  return removeEntriesStartingWith(backupsDir, Object.values(TRANSIENT))
}

/** One app's `backups` folder: the backups in it, their chunks, and the removal of both. */
export class BackupStorage {
  readonly root: string
  readonly chunks: RecoveryChunkStore
  /**
   * Can be changed after construction; later judgements use the new value, not the one in the
   * options.
   */
  quotaBytes: number
  readonly #options: BackupStorageOptions
  #cleanupDeferred = false
  /** What the last backup that did not fit would have taken. */
  #refused: { storedBytes: number; diskBytes: number; time: number } | null = null

  constructor(options: BackupStorageOptions) {
    this.#options = options
    this.quotaBytes = options.quotaBytes
    mkdirSync(options.backupsDir, { recursive: true, mode: 0o700 })
    this.root = realpathSync(options.backupsDir)
    // The mode given to `mkdirSync` has no effect on a folder that already exists, so the
    // permissions are set here too.
    if (process.platform !== 'win32') chmodSync(this.root, 0o700)
    this.chunks = createRecoveryChunkStore({
      root: join(this.root, '.content-v3'),
      chunkBytes: options.chunkBytes,
    })
  }

  /** Whether the last retention pass met a damaged backup that forbids removing chunks. */
  get cleanupDeferred(): boolean {
    return this.#cleanupDeferred
  }

  transientPath(kind: keyof typeof TRANSIENT, name: string): string {
    return join(this.root, `${TRANSIENT[kind]}${name}`)
  }

  /**
   * Leaves the `.restore-` entries alone, unlike `removeBackupLeftovers`, since a restore may be
   * using one while this runs.
   */
  removeUnfinished(): Promise<void> {
    return removeEntriesStartingWith(this.root, [TRANSIENT.incomplete, TRANSIENT.deleting])
  }

  async scan(): Promise<BackupScan> {
    const scan: BackupScan = { complete: [], damaged: [], unreadable: false }
    const { chunkBytes } = this.chunks
    for (const entry of await readdir(this.root, { withFileTypes: true })) {
      const id = entry.name.slice(-ID_LENGTH)
      // Symbolic links are let in so that `readBackup` refuses them and they show up in the
      // result, instead of being passed over in silence.
      const isFolder = entry.isDirectory() || entry.isSymbolicLink()
      if (!isFolder || entry.name.startsWith('.') || !BACKUP_ID_PATTERN.test(id)) continue
      const directory = join(this.root, entry.name)
      try {
        scan.complete.push(await readBackup(directory, { instanceId: this.#options.instanceId, chunkBytes }))
      } catch (error) {
        const newer = hasErrorCode(error, 'RECOVERY_NEEDS_UPDATE')
        const stateManifest = await salvageManifest(directory, chunkBytes)
        // A missing file (ENOENT) or an error without a code means damage. Another code, such as
        // EACCES, may pass: the backup is then left out of both lists, and the flag stops the
        // removal of backups and chunks.
        if (!newer && ![null, 'ENOENT'].includes(errorCode(error))) scan.unreadable = true
        else scan.damaged.push({ id, directory, stateManifest, newer })
      }
    }
    scan.complete.sort((a, b) => newestFirst(a.metadata, b.metadata))
    return scan
  }

  /** Turns a staging folder into a backup, with one rename. */
  async publish(
    staging: string,
    metadata: StateBackupMetadata,
    stateManifest: RecoveryExtentManifest,
  ): Promise<StateBackup> {
    await writeBackupFiles(staging, metadata, stateManifest)
    const directory = join(this.root, backupFolderName(metadata))
    // Until this rename the files lie under the staging name, so a scan does not meet a
    // half-written backup. The parent is flushed afterwards because the rename changes the
    // parent's entries.
    await rename(staging, directory)
    await flushFolder(this.root)
    return { id: metadata.id, directory, metadata, stateManifest }
  }

  /** For good before its chunks are collected: after a power cut it must not be back without them. */
  async remove({ directory }: { directory: string }): Promise<void> {
    await removeTreeAtOnce(directory, this.transientPath('deleting', basename(directory)))
  }

  async usage(backups: readonly StateBackup[]): Promise<StorageUsage> {
    // While cleanup is deferred, the store may hold chunks that no complete backup accounts for,
    // so the whole store is measured. Otherwise the manifests given by the caller decide.
    const totalStoredBytes = this.#cleanupDeferred
      ? await this.chunks.totalBytes()
      : await this.chunks.storedBytes(backups.map(({ stateManifest }) => stateManifest))
    return this.#judge(totalStoredBytes, await this.#hostFreeBytes())
  }

  #judge(totalStoredBytes: number, hostFreeBytes: number | null): StorageUsage {
    const { quotaBytes } = this
    const { hostFreeReserveBytes } = this.#options
    const withinQuota = totalStoredBytes <= quotaBytes
    const hostFreeSpaceSafe = this.#keepsReserve(hostFreeBytes)
    return {
      totalStoredBytes,
      quotaBytes,
      withinQuota,
      hostFreeBytes,
      hostFreeReserveBytes,
      hostFreeSpaceSafe,
      protectionState: withinQuota && hostFreeSpaceSafe && !this.#cleanupDeferred ? 'active' : 'paused',
    }
  }

  /**
   * Takes the usage from before and after the refused backup. With 90 stored bytes before and 105
   * after, it remembers 15 as the likely cost of the next one.
   */
  noteRefusal(before: StorageUsage, after: StorageUsage): void {
    this.#refused = {
      storedBytes: after.totalStoredBytes - before.totalStoredBytes,
      diskBytes: (before.hostFreeBytes ?? 0) - (after.hostFreeBytes ?? 0),
      time: performance.now(),
    }
  }

  /** Fails when another backup is sure or likely to find no room. It is tried once a day all the same. */
  async assertRoom(): Promise<void> {
    const usage = await this.usage((await this.scan()).complete)
    if (!hasRoom(usage)) throw noRoom(usage)
    // `performance.now` does not follow changes of the system clock. The note is held in memory,
    // so a restart forgets it and the next backup is tried.
    if (!this.#refused || performance.now() - this.#refused.time > REFUSAL_LASTS_MS) return
    const { storedBytes, diskBytes } = this.#refused
    // With a quota of 100, 88 bytes stored and a refusal that took 15, the expected 103 is over
    // the quota and the backup is refused before any work. The free bytes cannot be null here,
    // because `hasRoom` has just passed.
    const expected = this.#judge(usage.totalStoredBytes + storedBytes, usage.hostFreeBytes! - diskBytes)
    if (!hasRoom(expected)) throw noRoom(expected)
  }

  async assertHostSpace(): Promise<void> {
    if (!this.#keepsReserve(await this.#hostFreeBytes())) throw diskLow()
  }

  async assertRoomToRestore(bytes: number): Promise<void> {
    // Unknown free space counts as 0, so any restore of more than 0 bytes is refused. The host
    // reserve plays no part in this check.
    if (((await this.#hostFreeBytes()) ?? 0) >= bytes) return
    throw recoveryFailure('RECOVERY_RESTORE_TOO_LARGE', `A restore would write ${bytes} bytes`)
  }

  /** For what is written while an app runs. */
  async assertRoomBesideApps(bytes = 0): Promise<void> {
    // The margin is 2 ** 28, or 268,435,456 bytes, and is required even when `bytes` is 0.
    if (((await this.#hostFreeBytes()) ?? 0) >= bytes + ROOM_FOR_APPS_BYTES) return
    throw new CodedError('ENOSPC', 'The disk has no more room beside running apps')
  }

  #keepsReserve(freeBytes: number | null): boolean {
    return freeBytes !== null && freeBytes >= this.#options.hostFreeReserveBytes
  }

  async #hostFreeBytes(): Promise<number | null> {
    const ofFileSystem = async () => {
      const { bavail, bsize } = await statfs(this.root)
      // `bavail` counts the blocks open to unprivileged users: 1,000 blocks of 4,096 bytes make
      // 4,096,000.
      return bavail * bsize
    }
    // `Promise.try` also turns a synchronous throw into a rejection, so both kinds of failure end
    // as null, meaning unknown.
    const free = await Promise.try(this.#options.hostFreeBytes ?? ofFileSystem).catch(() => null)
    return free !== null && Number.isSafeInteger(free) && free >= 0 ? free : null
  }

  /** Removes the chunks that no backup needs, unless some backup's needs are unknown. */
  async collectChunks(protectIds: BackupIds): Promise<void> {
    await this.#collectChunks(await this.scan(), protectIds, await this.#options.protectedBackupIds())
  }

  async #collectChunks({ complete, damaged, unreadable }: BackupScan, ...references: BackupIds[]) {
    // An unreadable backup is missing from both lists, so its chunks would look unused and be
    // deleted.
    if (unreadable || findBlockingBackup(damaged, ...references)) return
    // Damaged backups with a salvaged manifest keep their chunks as well. Those without one add
    // nothing, and have been found above not to be in use.
    await this.chunks.garbageCollect(
      [...complete, ...damaged].flatMap((backup) => backup.stateManifest ?? []),
    )
  }

  /**
   * Removes every backup that no Recovery point names, apart from those that the caller is still working on. Returns
   * those that remain.
   */
  async applyRetention(protectIds: BackupIds): Promise<{ backups: StateBackup[]; usage: StorageUsage }> {
    const scan = await this.scan()
    const referencedIds = await this.#options.protectedBackupIds()
    const blocking = findBlockingBackup(scan.damaged, protectIds, referencedIds)
    // Set by a blocking backup alone, not by an unreadable one or an unknown list, and worked out
    // afresh on each pass.
    this.#cleanupDeferred = blocking !== undefined
    if (scan.unreadable || blocking || protectIds === null || referencedIds === null) {
      this.#options.audit('cleanup_deferred', deferralDetail(scan, blocking))
      // No backup is removed on this path, but chunks that none needs may still go. The null makes
      // any damaged backup without a manifest forbid that.
      await this.#collectChunks(scan, null)
      return { backups: scan.complete, usage: await this.usage(scan.complete) }
    }

    const isUsed = ({ id }: { id: string }) => protectIds.includes(id) || referencedIds.includes(id)
    const remaining = {
      ...scan,
      complete: scan.complete.filter(isUsed),
      damaged: scan.damaged.filter(isUsed),
    }
    // The folders go before the chunks: if the process dies in between, surplus chunks are left
    // for a later pass, not backups that lack theirs.
    for (const backup of [...scan.complete, ...scan.damaged]) if (!isUsed(backup)) await this.remove(backup)
    await this.#collectChunks(remaining, protectIds, referencedIds)
    return { backups: remaining.complete, usage: await this.usage(remaining.complete) }
  }
}

function deferralDetail({ unreadable }: BackupScan, blocking?: { id: string }): Record<string, unknown> {
  // An unreadable backup is reported first, even if a damaged one blocks too. With neither, a null
  // list of ids is what remains as the cause.
  if (unreadable) return { reason: 'unreadable-backup' }
  return blocking
    ? { reason: 'damaged-backup', backupId: blocking.id }
    : { reason: 'unknown-recovery-reference' }
}
