/*
 * Makes one backup of the app's state disk, or finds that none is needed or possible now. A run
 * first cleans up and applies retention, then looks for a whole, compatible backup to compare
 * with, checks room and takes the host lease. The disk is copied under a maintenance lease into a
 * staging folder, stored as chunks and published, and a second retention pass decides whether the
 * result may stay. Automatic runs may end as unchanged, or as deferred when clean-up is blocked;
 * the other kinds are stored even if nothing has changed.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { collectFailures } from '../../core/async/clean-up.ts'
import { errorMessage, errorStack } from '../../core/coded-error.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import type { StateDiskCapture } from '../../runtime/disks/maintenance-lease.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { ensure, isDigest, readInteger } from '../stored-values.ts'
import { type BackupContext, isCompatible, type StateDiskLease } from './backup-context.ts'
import { backupFolderName, type StateBackup } from './backup-folder.ts'
import {
  BACKUP_ID_PATTERN,
  BACKUP_SCHEMA_VERSION,
  type BackupVolume,
  isBackupKind,
  MAX_REASON_LENGTH,
  readName,
  type StateBackupKind,
  type StateBackupMetadata,
  type StateBackupSummary,
  summarizeBackup,
} from './backup-metadata.ts'
import { type BackupOperation, MAX_ERROR_LENGTH } from './backup-queue.ts'
import { hasRoom, noRoom, type StorageUsage } from './backup-storage.ts'
import { extentBytes, type RecoveryExtentManifest } from './extent-manifest.ts'

export interface BackupRequest {
  kind: StateBackupKind
  reason: string
  /** Boots the guest again as soon as its disk is copied. */
  resumeAfter: boolean
  /** Backups that this capture's retention must not delete. */
  retainIds: readonly string[]
  /** Ends the backup as soon as may be. */
  signal?: AbortSignal
}

type Deferral = 'cleanup-deferred' | 'global-maintenance'

/**
 * The three flags exclude each other, so testing one of them narrows the type. A deferred result
 * carries the backup it would have been compared with, or null if there was no usable one.
 */
export type BackupResult =
  | { created: true; unchanged: false; deferred: false; backup: StateBackupSummary; quota: StorageUsage }
  | { created: false; unchanged: true; deferred: false; backup: StateBackupSummary }
  | { created: false; unchanged: false; deferred: true; reason: Deferral; backup: StateBackupSummary | null }

function unchanged(reference: StateBackup): BackupResult {
  return { created: false, unchanged: true, deferred: false, backup: summarizeBackup(reference) }
}

function deferred(reason: Deferral, reference?: StateBackup): BackupResult {
  const backup = reference ? summarizeBackup(reference) : null
  return { created: false, unchanged: false, deferred: true, reason, backup }
}

/**
 * `logicalBytes` is the full size of the disk and `storedBytes` what its extents add up to.
 * `missingFiles` is left out when the capture reports null, so the stored metadata has no such
 * key.
 */
function describeVolume(disk: StateDiskCapture, manifest: RecoveryExtentManifest): BackupVolume {
  return {
    name: readName(disk.volumeName, 'Captured state volume name is invalid'),
    diskFormat: readName(disk.diskFormat, 'Captured state disk format is invalid'),
    filesystem: readName(disk.filesystem, 'Captured state filesystem is invalid'),
    logicalBytes: manifest.logicalBytes,
    storedBytes: extentBytes(manifest),
    rawSha256: manifest.rawSha256,
    contentSha256: disk.contentSha256,
    ...(disk.missingFiles === null ? {} : { missingFiles: disk.missingFiles }),
  }
}

/** One backup, from the decision whether it is needed to the retention pass after it. */
export class BackupCapture {
  readonly #context: BackupContext
  readonly #operation: BackupOperation
  readonly #request: BackupRequest
  readonly #automatic: boolean
  readonly #signal: AbortSignal
  /**
   * Usage as it was before the copy, kept so that a refusal can be noted with the figures from
   * both sides of the attempt.
   */
  #usageBefore: StorageUsage | null = null

  constructor(context: BackupContext, operation: BackupOperation, request: BackupRequest) {
    ensure(isBackupKind(request.kind), 'State backup kind is invalid')
    this.#context = context
    this.#operation = operation
    this.#request = request
    this.#automatic = request.kind === 'automatic'
    // Either source ends the copying and the chunk storing: the queue's operation or the one who
    // asked for this backup.
    this.#signal = AbortSignal.any([operation.signal, ...(request.signal ? [request.signal] : [])])
  }

  /**
   * Pass `holdsHostLease` when the caller already has the host lease. Otherwise the run tries to
   * take it, and gives up as deferred rather than waiting if it is held elsewhere.
   */
  async run({ holdsHostLease = false } = {}): Promise<BackupResult> {
    const { storage, backend, hostLease } = this.#context
    // Leftovers of earlier captures go first, so the usage that the room checks below rely on
    // doesn't count them.
    await storage.removeUnfinished()
    const { backups, usage } = await storage.applyRetention(this.#request.retainIds)
    const latest = backups.find((backup) => isCompatible(this.#context, backup))
    // Points of unchanged data share one backup, and must not share what that has lost.
    const isWhole = latest && (await storage.chunks.verify(latest.stateManifest).catch(() => false))
    // A backup whose chunks are damaged, or can't be verified, is no reference. An automatic run
    // then captures the disk even though the content may be unchanged.
    const reference = isWhole ? latest : undefined
    // Comparing digests first spares an automatic run the maintenance and the copy. If the guest's
    // digest equals that of the reference, the run ends here without the host lease.
    if (this.#automatic && reference) {
      this.#enter('checking')
      const digest = await backend.readStateContentDigest()
      ensure(isDigest(digest), 'Managed-state preflight returned an invalid digest')
      if (digest === reference.metadata.volume.contentSha256) return unchanged(reference)
    }
    // With clean-up deferred, an automatic run steps back. Another kind goes on while there is
    // room and fails only when storage is full, since retention can't make space for it.
    if (storage.cleanupDeferred && this.#automatic) return deferred('cleanup-deferred', reference)
    if (storage.cleanupDeferred && !hasRoom(usage)) {
      throw recoveryFailure(
        'RECOVERY_CLEANUP_BLOCKED',
        'Recovery storage is full, and space cannot be reclaimed until the damaged Recovery point is deleted',
      )
    }
    this.#usageBefore = usage
    // The copy would take what is left, only to be deleted again.
    if (!usage.hostFreeSpaceSafe) throw noRoom(usage)
    if (holdsHostLease) return this.#capture(reference)
    using lease = hostLease.tryAcquire()
    // The `await` keeps the host lease until the capture has ended; `using` would otherwise
    // release it as soon as the promise is returned.
    return lease ? await this.#capture(reference) : deferred('global-maintenance', reference)
  }

  /**
   * Each change of phase is also a point where the request can be ended, between steps that don't
   * take the signal themselves.
   */
  #enter(phase: Parameters<BackupOperation['enter']>[0]): void {
    this.#request.signal?.throwIfAborted()
    this.#operation.enter(phase)
  }

  /**
   * Owns the staging folder from its creation until it is published or removed. A failure from
   * then on is audited, and the folder and unused chunks are cleaned up before the error goes on
   * to the caller.
   */
  async #capture(reference?: StateBackup): Promise<BackupResult> {
    const { storage, backend, audit, now, uuid } = this.#context
    const { kind, resumeAfter, retainIds } = this.#request
    const identity = { id: uuid().toLowerCase(), createdAt: now().toISOString() }
    ensure(BACKUP_ID_PATTERN.test(identity.id), 'State backup UUID source returned an invalid ID')
    const staging = storage.transientPath('incomplete', backupFolderName(identity))
    const detail = { backupId: identity.id, kind }
    try {
      await mkdir(staging, { mode: 0o700 })
      if (!this.#automatic) audit('state_backup_started', { ...detail, outcome: 'started' })
      this.#enter('capturing')
      return await backend.withMaintenance(
        'app-data capture',
        (lease) => this.#copyAndStore(lease, staging, identity, reference),
        { resume: resumeAfter },
      )
    } catch (error) {
      audit(this.#automatic ? 'automatic_failed' : 'state_backup_failed', {
        ...detail,
        outcome: 'failed',
        error: errorMessage(error).slice(0, MAX_ERROR_LENGTH),
        stack: errorStack(error),
      })
      // What can't be removed now goes with the next capture; the caller needs the first failure.
      await collectFailures([() => removeTreeInPieces(staging), () => storage.collectChunks(retainIds)])
      throw error
    }
  }

  async #copyAndStore(
    lease: StateDiskLease,
    staging: string,
    { id, createdAt }: Pick<StateBackupMetadata, 'id' | 'createdAt'>,
    reference?: StateBackup,
  ): Promise<BackupResult> {
    const { storage, instanceId, imageManifestDigest, runtimeVersion } = this.#context
    const { kind, reason, resumeAfter } = this.#request
    const image = join(staging, 'capture.raw')
    const disk = await lease.captureTo(image, this.#signal)
    const logicalBytes = readInteger(disk.logicalBytes, 'Captured state logical size is invalid', 1)
    ensure(isDigest(disk.contentSha256), 'Captured state semantic digest is invalid')
    // This compares again, now with the digest of the copy itself, because the earlier one was
    // read before maintenance began. If the data has come back to the reference's content
    // meanwhile, the copy is dropped.
    if (this.#automatic && disk.contentSha256 === reference?.metadata.volume.contentSha256) {
      await removeTreeInPieces(staging)
      return unchanged(reference)
    }
    // The lease is released once the copy is complete, so the app needn't wait for the slower
    // storing. What follows reads only the copy, not the live disk.
    if (resumeAfter) {
      this.#enter('resuming')
      await lease.release()
    }
    this.#enter('finalizing')
    const { manifest } = await storage.chunks.captureFile(image, { signal: this.#signal })
    ensure(manifest.logicalBytes === logicalBytes, 'Captured state disk size changed during finalization')
    // The chunks now hold the content, so the raw image goes before the folder is published. Left
    // there, it would take up the disk's space a second time.
    await rm(image)
    const metadata: StateBackupMetadata = {
      schemaVersion: BACKUP_SCHEMA_VERSION,
      id,
      instanceId,
      kind,
      reason: reason.slice(0, MAX_REASON_LENGTH),
      createdAt,
      imageManifestDigest,
      runtimeVersion,
      volume: describeVolume(disk, manifest),
    }
    return this.#keepIfItFits(await storage.publish(staging, metadata, manifest))
  }

  /**
   * Room can be judged only once the backup is stored, as its size isn't known before. Its own id
   * is therefore kept from this retention pass together with `retainIds`: with one id requested,
   * two backups are exempt. If there is still no room after older ones have gone, the new backup
   * is removed again and the run fails.
   */
  async #keepIfItFits(published: StateBackup): Promise<BackupResult> {
    const { storage, audit } = this.#context
    const { usage } = await storage.applyRetention([published.id, ...this.#request.retainIds])
    if (!hasRoom(usage)) {
      await storage.remove(published)
      if (this.#usageBefore) storage.noteRefusal(this.#usageBefore, usage)
      throw noRoom(usage)
    }
    const backup = summarizeBackup(published)
    const { id: backupId, kind, logicalBytes, storedBytes, rawSha256 } = backup
    const event = this.#automatic ? 'automatic_completed' : 'state_backup'
    // The audit entry comes after the room check, so a backup that was removed again is not
    // recorded as completed.
    audit(event, { backupId, kind, logicalBytes, storedBytes, rawSha256 })
    return { created: true, unchanged: false, deferred: false, backup, quota: usage }
  }
}
