/*
 * Provides the separate steps for putting a shared app back to an earlier point: check it, take a
 * safety point, swap the data, then either confirm or go back. The object keeps no progress
 * between calls. The steps that swap data take only an ID and verify that point again, so they can
 * be called after a restart. Each takes and gives up its own hold on the app.
 */
import { validateRecoverySyncIdentity } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { ensure } from '../stored-values.ts'
import { capturePoint } from './point-capture.ts'
import { assertBackupCompatible, type PointContext } from './point-context.ts'
import type { RecoveryPointManifest } from './point-manifest.ts'
import type { PointRestore } from './point-restore.ts'

export interface GenerationScope {
  deviceId: string
  /**
   * The highest generation that a point may carry.
   */
  parentGeneration: number
}

/** The local steps of restoring a shared app. Their order, and going on after a kill, are the caller's job. */
export class GenerationRestore {
  readonly #context: PointContext
  readonly #restore: PointRestore

  constructor(context: PointContext, restore: PointRestore) {
    this.#context = context
    this.#restore = restore
  }

  async verify(id: string, { deviceId, parentGeneration }: GenerationScope): Promise<RecoveryPointManifest> {
    const { points, workspace } = this.#context
    const point = await points.verify(id)
    await assertBackupCompatible(this.#context, point)
    const scope = { workspaceId: workspace.workspaceId, deviceId }
    const { dataGeneration } = validateRecoverySyncIdentity(point.state?.syncIdentity, scope)
    // With a parent generation of 7, points from 5 or 7 pass and one from 8 is refused.
    ensure(
      dataGeneration <= parentGeneration,
      'Recovery captured Sync identity is newer than current authority',
    )
    return point
  }

  /** Takes the safety point, and leaves the app stopped. */
  async prepare(id: string, scope: GenerationScope) {
    // Comes first, so that an unusable target fails while the app is still running.
    const target = await this.verify(id, scope)
    // Capturing also runs retention, which could remove the very point to be restored;
    // `protectIds` prevents that.
    const rollback = await capturePoint(this.#context, {
      kind: 'pre-destructive',
      reason: `before-shared-generation:${id}`,
      resumeAfterCapture: false,
      protectIds: [id],
    })
    return { target, rollback }
  }

  /** Leaves the app stopped: the caller, who holds it, starts it to move it to the new generation. */
  async activate(id: string): Promise<RecoveryPointManifest> {
    const { points, hooks } = this.#context
    // Verified before the hold, so a damaged point is refused without stopping the app.
    const point = await points.verify(id)
    return hooks.hold('restore', async () => {
      await hooks.quiesce()
      // A failure here ends the step before any data has been swapped, unlike in `rollBack`, which
      // carries on.
      await hooks.beforeActivate()
      await this.#restore.activatePoint(point)
      await hooks.afterActivate()
      await hooks.preparePackages()
      return point
    })
  }

  /**
   * Takes the ID of the safety point from `prepare`, not of the target. Unlike `activate`, it
   * starts the app itself.
   */
  async rollBack(id: string): Promise<RecoveryPointManifest> {
    const { points, hooks } = this.#context
    const point = await points.verify(id)
    return hooks.hold('restore', async () => {
      await hooks.quiesce()
      // Nothing may keep the safety point from coming back.
      await collectFailures([() => hooks.beforeActivate()])
      await this.#restore.activatePoint(point)
      await hooks.afterActivate()
      await this.#restore.startSafetyPoint(id)
      return point
    })
  }

  async complete(point: RecoveryPointManifest): Promise<RecoveryPointManifest> {
    const { hooks } = this.#context
    return hooks.hold('restore', async () => {
      // `afterRestore` is reached only by a healthy app. A failed check rejects and undoes
      // nothing, which leaves the choice of `rollBack` to the caller.
      await hooks.healthCheck()
      await hooks.afterRestore(point)
      return point
    })
  }
}
