/*
 * Restores an app to one of its points, and finishes what an interrupted restore left behind. The
 * restore record on disk carries the state from one run to the next: `pending` while the app may
 * be half replaced, `complete` once only cleanup remains, and gone after that. On opening an app,
 * `prepareInterruptedRestore` has to run first and puts the safety point's files back.
 * `finishInterruptedRestore` later repeats the whole rollback, app data included. A restore that
 * fails while running uses the same rollback.
 */
import { basename, dirname } from 'node:path'
import { collectFailures } from '../../core/async/clean-up.ts'
import { CodedError, errorMessage, errorStack } from '../../core/coded-error.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import { removeEntries } from '../disk-entries.ts'
import { recoveryFailure, restoreUnfinished, safetyPointRetained } from '../recovery-failures.ts'
import { capturePoint } from './point-capture.ts'
import { assertBackupCompatible, backupIdOf, type PointContext } from './point-context.ts'
import { pointEntries } from './point-folder.ts'
import type { RecoveryPointManifest } from './point-manifest.ts'
import { applyPointSettings } from './point-settings.ts'
import { PointStore } from './point-store.ts'
import {
  type LocalRestoreRecord,
  localRestoreRecordPath,
  readLocalRestoreRecord,
  writeLocalRestoreRecord,
} from './restore-record.ts'

type PointFiles = Pick<PointContext, 'paths' | 'points' | 'sourceWork'>

/**
 * Replaces the open app with a point. A safety point and a record come first, so that a failure or a kill at any
 * moment ends at the target or back at the safety point.
 */
export class PointRestore {
  readonly #context: PointContext

  constructor(context: PointContext) {
    this.#context = context
  }

  #readRecord(): LocalRestoreRecord | null {
    const { paths, workspace } = this.#context
    return readLocalRestoreRecord(paths.recoveryDir, workspace.workspaceId)
  }

  #writeRecord(record: LocalRestoreRecord): void {
    writeLocalRestoreRecord(this.#context.paths.recoveryDir, record)
  }

  /**
   * A record of either phase blocks changes, because even a `complete` one still has its cleanup
   * ahead.
   */
  assertNoUnfinishedRestore(): void {
    if (this.#readRecord()) throw restoreUnfinished('making changes')
  }

  /** Whether an unfinished restore goes back to this point. */
  needs(id: string): boolean {
    return this.#readRecord()?.rollbackId === id
  }

  /**
   * Only `pending` blocks a start. With `complete` the app is whole again and just the cleanup is
   * left.
   */
  assertRuntimeStartAllowed(): void {
    if (this.#readRecord()?.phase === 'pending') throw restoreUnfinished('starting it')
  }

  assertInPlaceRestoreAllowed(): true {
    if (!this.#context.isShared()) return true
    throw new CodedError(
      'SHARED_RECOVERY_GENERATION_REQUIRED',
      'Shared app data cannot be restored in place until a signed generation transition is available; open this Recovery point as a private copy instead',
      {
        userMessage:
          "This shared app can't be restored in place; open the Recovery point as a private copy instead.",
      },
    )
  }

  /**
   * The target is verified and checked for compatibility before the app is held, so an unusable
   * point is refused early. A failure before `#begin` leaves no record, and so nothing to roll
   * back.
   */
  async restoreInPlace(id: string): Promise<{ restored: string; rollbackId: string }> {
    const context = this.#context
    const entry = context.journal.startOperation({
      subsystem: 'recovery',
      operation: 'restore',
      message: 'Restore Recovery point',
      detail: { id },
    })
    // Declared outside the hold so that the failure entry can name the safety point. It stays null
    // when the capture failed or wasn't reached.
    let rollbackId: string | null = null
    try {
      const target = await context.points.verify(id)
      await assertBackupCompatible(context, target)
      await context.hooks.hold('restore', async (app) => {
        // The target's id is passed in `protectIds` because the restore still needs that point
        // after the new one has been made.
        const safetyPoint = await capturePoint(context, {
          kind: 'pre-destructive',
          reason: `before-restore:${id}`,
          resumeAfterCapture: false,
          protectIds: [id],
        })
        rollbackId = safetyPoint.id
        // Where captures share blocks with the disk, a point says nothing about the room for a restore.
        const backupIds = [target, safetyPoint].flatMap((point) => backupIdOf(point) ?? [])
        await context.stateBackups.assertRoomToRestore(backupIds)
        // `#begin` is evaluated as an argument, so the pending record is written before
        // `#replaceWith` changes anything.
        await this.#replaceWith(target, this.#begin(id, rollbackId))
        // Reached only when the target passed its health check: after a rollback `#replaceWith`
        // throws, and this is skipped.
        app.wantRunning()
        await clearLocalRestore(this.#context)
        await context.hooks.afterRestore(target)
      })
      entry.succeed({ message: 'Recovery point restored', detail: { id, rollbackId } })
      return { restored: id, rollbackId: rollbackId! }
    } catch (error) {
      entry.fail({
        message: 'Recovery restore failed',
        detail: { id, rollbackId, error: errorMessage(error), stack: errorStack(error) },
      })
      throw error
    }
  }

  #begin(targetId: string, rollbackId: string): LocalRestoreRecord {
    const { workspaceId } = this.#context.workspace
    const record: LocalRestoreRecord = { version: 1, workspaceId, targetId, rollbackId, phase: 'pending' }
    this.#writeRecord(record)
    return record
  }

  async #replaceWith(target: RecoveryPointManifest, record: LocalRestoreRecord): Promise<void> {
    const { hooks } = this.#context
    // Outside the `try`, so a failure here starts no rollback. The pending record stays, and
    // `finishInterruptedRestore` goes back to the safety point.
    await hooks.beforeActivate()
    try {
      await this.activatePoint(target)
      await hooks.afterActivate()
      await hooks.healthCheck()
      // This write decides the outcome. A kill before it ends at the safety point, a kill after it
      // at the target.
      this.#writeRecord({ ...record, phase: 'complete' })
    } catch (error) {
      // The write above can fail after the new record has reached the disk. If `complete` can be
      // read back, the target has been accepted and must not be rolled back.
      if (this.#readRecord()?.phase === 'complete') throw error
      // If the rollback fails as well, this throws its own error, and `RECOVERY_ROLLED_BACK` isn't
      // reported.
      await this.#rollBackOrStop(record)
      const message = `Recovery restore failed and was rolled back: ${errorMessage(error)}`
      throw recoveryFailure('RECOVERY_ROLLED_BACK', message, error)
    }
  }

  /** Puts a verified point's source, settings and app data in place. */
  async activatePoint(point: RecoveryPointManifest): Promise<void> {
    const { stateBackups, hooks } = this.#context
    // Checked again before the first change, so a point that doesn't fit leaves the app as it was.
    // The files follow, then the stores are told to reread the preferences, and the app data comes
    // last. For a point without app data, no backup is restored.
    await assertBackupCompatible(this.#context, point)
    await placePointFiles(this.#context, point)
    hooks.onPreferencesRestored()
    const backupId = backupIdOf(point)
    if (backupId) await stateBackups.restore(backupId, { createRecovery: false })
  }

  /**
   * When the rollback fails, the guest is quiesced and the record is left in place, so the next
   * opening of the app can try again.
   */
  async #rollBackOrStop(record: LocalRestoreRecord): Promise<void> {
    try {
      await this.#rollBackToSafetyPoint(record)
    } catch (error) {
      await collectFailures([() => this.#context.hooks.quiesce()])
      throw safetyPointRetained(error)
    }
  }

  async #rollBackToSafetyPoint(record: LocalRestoreRecord): Promise<void> {
    const { points, hooks } = this.#context
    // Comes before any change: an app that is shared by now isn't rolled back in place, and its
    // record stays `pending`.
    this.assertInPlaceRestoreAllowed()
    await hooks.beforeActivate()
    // Verified anew, because the safety point may have been captured in an earlier run.
    await this.activatePoint(await points.verify(record.rollbackId))
    await hooks.afterActivate()
    await this.startSafetyPoint(record.rollbackId)
    // Written before the cleanup, so that a kill in between leaves only the cleanup to do and not
    // a second rollback.
    this.#writeRecord({ ...record, phase: 'complete' })
    await clearLocalRestore(this.#context)
  }

  /**
   * Resolves even when the health check fails, so that the rollback can go on to mark its record
   * `complete`.
   */
  async startSafetyPoint(id: string): Promise<void> {
    const { hooks, journal } = this.#context
    try {
      await hooks.healthCheck()
    } catch (error) {
      // People restore because their app is broken. Were this a failure, such an app could never be opened again.
      journal.record({
        subsystem: 'recovery',
        operation: 'rollback',
        severity: 'warn',
        message: 'The safety point is back, but the app does not start',
        detail: { id, error: errorMessage(error) },
      })
    }
  }

  /** The second step, once the guest can run: an interrupted restore always ends at its safety point. */
  async finishInterruptedRestore(): Promise<void> {
    // Read once, and both checks below use this copy. Without a record, or with a `complete` one,
    // the app isn't held at all.
    const record = this.#readRecord()
    if (record?.phase === 'complete') await clearLocalRestore(this.#context)
    if (record?.phase !== 'pending') return
    await this.#context.hooks.hold('restore', async () => {
      await this.#context.hooks.quiesce()
      await this.#rollBackOrStop(record)
    })
  }
}

/**
 * Takes only these three parts because `prepareInterruptedRestore` calls it before a full
 * `PointContext` is at hand.
 */
async function placePointFiles(
  { points, paths, sourceWork }: PointFiles,
  point: RecoveryPointManifest,
): Promise<void> {
  const directory = points.directoryOf(point.id)
  await sourceWork.run('restorePointSource', pointEntries(directory).source, paths.sourceDir)
  await applyPointSettings(directory, paths)
}

async function clearLocalRestore({
  paths,
  sourceWork,
}: Pick<PointFiles, 'paths' | 'sourceWork'>): Promise<void> {
  await sourceWork.run('settleSourceExchange', paths.sourceDir)
  // The record goes last: if settling fails or is cut off, the record is still there and the next
  // opening clears up again.
  await removeTreeInPieces(localRestoreRecordPath(paths.recoveryDir))
}

/** The first step of opening an app: the safety point's files are back before any service reads them. */
export async function prepareInterruptedRestore({
  paths,
  workspace: { workspaceId },
  sourceWork,
}: Pick<PointContext, 'paths' | 'workspace' | 'sourceWork'>): Promise<void> {
  const { recoveryDir, sourceDir, configPath, systemPackagesPath } = paths
  const points = new PointStore({ recoveryDir, workspaceId, sourceWork })
  // Read outside the `try`, so a record that can't be read isn't reported as a retained safety
  // point.
  const record = readLocalRestoreRecord(recoveryDir, workspaceId)
  try {
    // Runs even without a record, as does the removal of the record's own unfinished writes.
    await sourceWork.run('settleSourceExchange', sourceDir)
    await removeUnfinishedWrites(localRestoreRecordPath(recoveryDir))
    if (!record) return
    await removeUnfinishedWrites(configPath)
    await removeUnfinishedWrites(systemPackagesPath)
    // The `await` matters: without it a failed cleanup would leave this function without passing
    // through the `catch`.
    if (record.phase === 'complete') return await clearLocalRestore({ paths, sourceWork })
    const safetyPoint = await points.verify(record.rollbackId)
    // A point that lacks its data must change nothing: the second step could not finish.
    backupIdOf(safetyPoint)
    // The record stays `pending`, since `finishInterruptedRestore` still has to bring back the app
    // data.
    await placePointFiles({ paths, points, sourceWork }, safetyPoint)
  } catch (error) {
    throw safetyPointRetained(error)
  }
}

/** The temporary files that a kill leaves beside a file that is replaced atomically. */
async function removeUnfinishedWrites(file: string): Promise<void> {
  // For `config.json` this matches `config.json.7f.tmp`, but neither `config.json` itself nor
  // `other.json.7f.tmp`.
  const isUnfinished = (name: string) => name.startsWith(`${basename(file)}.`) && name.endsWith('.tmp')
  await removeEntries(dirname(file), isUnfinished)
}
