/*
 * Captures, verifies, restores, deletes, exports and imports the Recovery points of an open app,
 * handing the work to the points and archive modules and deciding when each piece may run. Changes
 * wait in a queue that rejects them once the service is stopped, and many also refuse to start
 * while a restore is unfinished. A capture first takes a second queue, shared with whoever holds
 * the app, and then the main one. Listing and verifying use the same point store without waiting
 * in either queue. The caller runs `reconcile` before anything else and `stop` at the end.
 */
import { randomUUID } from 'node:crypto'
import { SerialQueue } from '../core/async/serial-queue.ts'
import { untilAborted } from '../core/async/until-aborted.ts'
import { CodedError, hasErrorCode, userMessageOf } from '../core/coded-error.ts'
import type { SwitchNotice } from '../core/records/app-records.ts'
import type { AvailableRecoveryStatus, RecoveryRole } from '../core/records/recovery-records.ts'
import type { HeldApp } from '../runtime/app-life.ts'
import { noteCutOffImport, takeCutOffImport } from './archive/cut-off-import.ts'
import { exportPoint, importArchive, type Transfer } from './archive/point-transfer.ts'
import { scratchPath } from './disk-entries.ts'
import { GenerationRestore, type GenerationScope } from './points/generation-restore.ts'
import { type CaptureRequest, capturePoint } from './points/point-capture.ts'
import { listPoints, type PointContext, reconcileReferences } from './points/point-context.ts'
import type { RecoveryPointManifest } from './points/point-manifest.ts'
import { PointRestore } from './points/point-restore.ts'
import { PointStore } from './points/point-store.ts'
import type { RecoveryPointSummary } from './points/point-summary.ts'
import { describeRecovery } from './points/recovery-status.ts'
import { recoveryFailure } from './recovery-failures.ts'
import type { RecoverySettingsStore } from './retention/recovery-settings.ts'
import { ensure } from './stored-values.ts'

type TransferOptions = Pick<Transfer, 'onProgress'>

type Defaulted = 'now' | 'createId'

/**
 * The clock and the id maker are optional here because the constructor has defaults for them;
 * `points` is left out because the service builds that store itself.
 */
export interface RecoveryServiceOptions
  extends Omit<PointContext, Defaulted | 'points'>,
    Partial<Pick<PointContext, Defaulted>> {
  settingsStore: RecoverySettingsStore
  role(): RecoveryRole
  /** Both open a new app in place of this one, which stops this service. */
  openPrivateCopy(point: RecoveryPointManifest, directory: string): Promise<object>
  importPrivateCopy(archive: { archiveRoot: string; point: RecoveryPointManifest }): Promise<object>
  sharedRestoreCoordinator(request: { id: string }): Promise<object>
}

/** The Recovery points of one open app. What changes anything runs on one queue; reading runs beside it. */
export class RecoveryService {
  readonly #options: RecoveryServiceOptions
  readonly #context: PointContext
  readonly #points: PointStore
  readonly #restore: PointRestore
  readonly #generation: GenerationRestore
  readonly #queue = new SerialQueue()
  /**
   * Captures, and whoever keeps the app for several steps. Each of those steps needs the queue, so a capture in between
   * would wait for the app, and the next step for that capture.
   */
  readonly #holders = new SerialQueue()
  /**
   * Imports are counted apart from the queue, since opening the private copy and removing the
   * scratch folder happen outside it.
   */
  #imports = 0
  /**
   * Set only when an automatic capture fails, and cleared by the next capture of whatever kind
   * that succeeds.
   */
  #lastFailure: AvailableRecoveryStatus['protection']['lastFailure'] = null
  readonly #closing = new AbortController()

  constructor(options: RecoveryServiceOptions) {
    const { paths, workspace, sourceWork, journal } = options
    this.#options = options
    this.#points = new PointStore({
      recoveryDir: paths.recoveryDir,
      workspaceId: workspace.workspaceId,
      sourceWork,
      onDamaged: (detail) => {
        const message = 'Recovery point is damaged'
        journal.record({ subsystem: 'recovery', operation: 'list', severity: 'warn', message, detail })
      },
    })
    // The options are spread after the defaults so that a given `now` or `createId` wins.
    this.#context = {
      now: () => new Date(),
      createId: randomUUID,
      ...options,
      points: this.#points,
    }
    this.#restore = new PointRestore(this.#context)
    this.#generation = new GenerationRestore(this.#context, this.#restore)
  }

  get role(): RecoveryRole {
    return this.#options.role()
  }

  get isShared(): boolean {
    return this.#context.isShared()
  }

  /**
   * An import that is also waiting in the queue is counted twice, which does no harm because only
   * the difference from zero matters.
   */
  get busy(): boolean {
    return this.#queue.pending + this.#holders.pending + this.#imports > 0
  }

  /**
   * The check runs twice: a call made after the stop is rejected at once, and one that was already
   * waiting is rejected when its turn comes, before its operation begins. Being async, the method
   * reports both as a rejection and not as a synchronous throw.
   */
  async #enqueue<T>(operation: () => Promise<T>): Promise<T> {
    this.#assertRunning()
    return this.#queue.run(() => {
      this.#assertRunning()
      return operation()
    })
  }

  /**
   * The unfinished restore is looked for inside the queue, at the operation's turn, so that one
   * left behind by an operation further ahead is noticed too.
   */
  #enqueueChange<T>(operation: () => Promise<T>): Promise<T> {
    return this.#enqueue(() => {
      this.#restore.assertNoUnfinishedRestore()
      return operation()
    })
  }

  #assertRunning(): void {
    // This throws the reason given to `abort`, so callers see the `RECOVERY_STOPPED` error from
    // `stop`.
    this.#closing.signal.throwIfAborted()
  }

  /** The running operation finishes, unless it is an import; those behind it fail. */
  stop(): Promise<void> {
    // The abort has to come before the wait: it makes the queued operations fail at their turn, so
    // that settling takes no longer than the one already running.
    this.#closing.abort(new CodedError('RECOVERY_STOPPED', 'Recovery is stopped because this app is closing'))
    return this.#queue.settled()
  }

  /** What the person must know of the last time that the app was open. It is told once. */
  takeNotice(): SwitchNotice | null {
    return takeCutOffImport(this.#context.paths.recoveryDir)
  }

  list(): Promise<RecoveryPointSummary[]> {
    return listPoints(this.#context)
  }

  async status(): Promise<AvailableRecoveryStatus> {
    const [points, usage] = await Promise.all([this.list(), this.#context.stateBackups.status()])
    const { role, isShared: shared } = this
    const { canRunApps } = this.#options
    return describeRecovery({ points, usage, lastFailure: this.#lastFailure, role, shared, canRunApps })
  }

  verify(id: string): Promise<RecoveryPointManifest> {
    return this.#points.verify(id)
  }

  stateReferenceIds(): Promise<string[] | null> {
    return this.#points.stateReferenceIds()
  }

  capture({
    kind = 'manual',
    reason = 'user-requested',
    resumeAfterCapture = true,
    protectIds = [],
  }: Partial<CaptureRequest> = {}): Promise<RecoveryPointManifest> {
    const take = async () => {
      try {
        const point = await capturePoint(this.#context, { kind, reason, resumeAfterCapture, protectIds })
        this.#lastFailure = null
        return point
      } catch (error) {
        // Nobody asked for it, so nobody would hear of it either.
        const at = this.#context.now().toISOString()
        if (kind === 'automatic') this.#lastFailure = { at, reason: userMessageOf(error) }
        throw error
      }
    }
    return this.#holders.run(() => this.#enqueueChange(take))
  }

  delete(id: string): Promise<{ deleted: string }> {
    // This uses the plain queue because the unfinished-restore check is conditional here. If apps
    // can't run and the restore doesn't need this point, the deletion goes ahead; in the other
    // cases an unfinished restore blocks it.
    return this.#enqueue(async () => {
      // Where the disk has no room for a guest, an unfinished restore may be waiting for just this.
      if (this.#options.canRunApps || this.#restore.needs(id)) this.#restore.assertNoUnfinishedRestore()
      const { stateBackups, protectedPointIds } = this.#context
      const point = await this.#points.readPointSummary(id, await stateBackups.damagedIds())
      ensure(point, 'Unknown Recovery point')
      // A damaged point may be deleted whatever its kind; an intact one only if it was made
      // manually.
      ensure(point.damaged || point.kind === 'manual', 'Automatic Recovery points are managed by retention')
      if (protectedPointIds().includes(id)) {
        const message = 'This Recovery point is in use by an unfinished shared restore'
        throw recoveryFailure('RECOVERY_POINT_NEEDED', message)
      }
      // The point is removed first, so that the references are then reconciled with the points
      // that remain.
      await this.#points.removePoint(id)
      await reconcileReferences(this.#context).catch(() => {
        // The point is deleted; the next capture frees its space.
      })
      return { deleted: id }
    })
  }

  setStorageLimit(limitBytes: number): Promise<AvailableRecoveryStatus> {
    return this.#enqueueChange(async () => {
      const { settingsStore, stateBackups } = this.#options
      // `saveLimit` is evaluated first, so a limit that it refuses never reaches the quota.
      await stateBackups.setQuotaBytes(settingsStore.saveLimit(limitBytes).limitBytes)
      return this.status()
    })
  }

  async restore(id: string): Promise<object> {
    // Checked here because the shared path doesn't go through `#enqueueChange`. The in-place path
    // checks again when its turn in the queue comes.
    this.#restore.assertNoUnfinishedRestore()
    // Outside the queue: the coordinator calls queued operations itself.
    if (this.isShared) return this.#options.sharedRestoreCoordinator({ id })
    return this.#enqueueChange(() => this.#restore.restoreInPlace(id))
  }

  verifyGenerationPoint(id: string, scope: GenerationScope): Promise<RecoveryPointManifest> {
    return this.#generation.verify(id, scope)
  }

  /** Keeps the app for several of the steps below. */
  holdApp<T>(work: (app: HeldApp) => Promise<T>): Promise<T> {
    // The work occupies the holders' queue until it ends, so it must not await `capture` or
    // another `holdApp`: these would wait for the very work that waits for them.
    return this.#holders.run(() => this.#context.hooks.hold('restore', work))
  }

  prepareGenerationRestore(id: string, scope: GenerationScope) {
    return this.#enqueueChange(() => {
      // Role and sharing are read at the operation's turn, not when it was requested, as either
      // could change while it waits.
      ensure(
        this.isShared && this.role === 'owner',
        'Signed shared Recovery generation coordination is unavailable',
      )
      return this.#generation.prepare(id, scope)
    })
  }

  activateGenerationPoint(id: string): Promise<RecoveryPointManifest> {
    // Activating, rolling back and completing skip the unfinished-restore check that preparing
    // makes, so they can still run while a restore is unfinished.
    return this.#enqueue(() => this.#generation.activate(id))
  }

  rollbackGenerationPoint(id: string): Promise<RecoveryPointManifest> {
    return this.#enqueue(() => this.#generation.rollBack(id))
  }

  completeGenerationRestore(point: RecoveryPointManifest): Promise<RecoveryPointManifest> {
    return this.#enqueue(() => this.#generation.complete(point))
  }

  assertRuntimeStartAllowed(): void {
    this.#restore.assertRuntimeStartAllowed()
  }

  /** Finishes and sweeps what the last run left. It comes before any other use of the service. */
  reconcile(): Promise<void> {
    // `#enqueueChange` would refuse to run because of the very restore that has to be finished
    // here. That restore comes first, before leftover transient entries are removed, and the
    // references are reconciled last, with what is left. Where apps can't run, the restore stays
    // unfinished.
    return this.#enqueue(async () => {
      if (this.#options.canRunApps) await this.#restore.finishInterruptedRestore()
      await this.#points.removeTransientEntries()
      await reconcileReferences(this.#context)
    })
  }

  export(id: string, destination: string, password: string, { onProgress }: TransferOptions = {}) {
    // An export changes no point, but on the queue no deletion or capture from this service can
    // run while it reads.
    return this.#enqueue(() => exportPoint(this.#context, id, { path: destination, password, onProgress }))
  }

  async import(
    archivePath: string,
    password: string,
    { onProgress }: TransferOptions = {},
  ): Promise<RecoveryPointManifest | { privateCopy: object }> {
    const { signal } = this.#closing
    this.#imports++
    try {
      // The scratch folder is disposed of when this block is left, which is after the catch
      // handler and before `finally`. The service therefore counts as busy until the clean-up is
      // over.
      await using staging = scratchPath(this.#points.transientPath('import', randomUUID()))
      return await this.#import(staging.path, { path: archivePath, password, onProgress, signal }).catch(
        (error) => {
          // Closing the app doesn't wait for the clean-up, which comes after this.
          if (hasErrorCode(error, 'RECOVERY_STOPPED', 'WORKSPACE_SWITCHING')) {
            noteCutOffImport(this.#context.paths.recoveryDir, archivePath)
          }
          throw error
        },
      )
    } finally {
      this.#imports--
    }
  }

  async #import(staging: string, transfer: Transfer) {
    // The signal goes to the import and also ends the wait for it, so a stop isn't held up until
    // the import itself reacts.
    const read = () => untilAborted(importArchive(this.#context, staging, transfer), transfer.signal)
    const { point, foreign } = await this.#enqueueChange(read)
    // A point of this app is complete at this stage. A foreign one is opened from the staging
    // folder, which stays in place because `import` awaits this method before disposing of it.
    if (!foreign) return point
    // Outside the queue: the switch to the new app waits for it.
    return { privateCopy: await this.#options.importPrivateCopy({ archiveRoot: staging, point }) }
  }

  async openAsPrivateCopy(id: string): Promise<object> {
    // Verification comes first, so a point that fails it is never handed on to be opened.
    const point = await this.verify(id)
    return this.#options.openPrivateCopy(point, this.#points.directoryOf(id))
  }
}
