import { validateRecoverySyncIdentity } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { errorMessage } from '../../core/coded-error.ts'
import type { HeldApp } from '../../runtime/app-life.ts'
import type { DiagnosticJournal } from '../../workspaces/diagnostics/diagnostic-journal.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import type { StateBackupService } from '../backups/state-backup-service.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import type { SourceWorker } from './point-folder.ts'
import type { PointState, RecoveryPointManifest } from './point-manifest.ts'
import type { PointStore } from './point-store.ts'

/** How Recovery gets at the app and the assistant. */
export interface RecoveryHooks {
  /**
   * Has the app to itself while it works, and leaves it to become what the person wants. Within a hold it only runs the
   * work.
   */
  hold<T>(reason: 'recovery point' | 'restore', work: (app: HeldApp) => Promise<T>): Promise<T>
  quiesce(): unknown
  /** Cuts off whatever still runs in the guest. */
  endGuest(): unknown
  /** Asks the app, which must run for that, whose data it has. */
  captureSyncIdentity(): unknown
  beforeActivate(): unknown
  /** `config.json` has been rewritten, and stores that hold it in memory must read it again. */
  onPreferencesRestored(): void
  afterActivate(): unknown
  /** The restored source may need other npm and system packages than those that are installed. */
  preparePackages(): unknown
  /** Starts the app, and fails unless it comes up. */
  healthCheck(): unknown
  afterRestore(point: RecoveryPointManifest): unknown
}

/** What capture, restore, export and import of one app share. */
export interface PointContext {
  paths: Pick<WorkspacePaths, 'recoveryDir' | 'sourceDir' | 'configPath' | 'systemPackagesPath'>
  /** The app's live record: its name may change. */
  workspace: RecoveryPointManifest['workspace']
  points: PointStore
  sourceWork: SourceWorker
  stateBackups: StateBackupService
  journal: Pick<DiagnosticJournal, 'startOperation' | 'record'>
  hooks: RecoveryHooks
  /** Points kept of each kind other than automatic. */
  retention?: Readonly<Record<string, number>>
  now(): Date
  createId(): string
  /** False while the disk has no room for a guest. Then points can be seen, exported and deleted. */
  canRunApps: boolean
  isShared(): boolean
  protectedPointIds(): readonly string[]
}

function assertCapturedWhileShared({ syncIdentity }: PointState, workspaceId: string): void {
  try {
    validateRecoverySyncIdentity(syncIdentity, { workspaceId })
  } catch (error) {
    if (syncIdentity !== undefined) throw error
    throw recoveryFailure('RECOVERY_POINT_PREDATES_SHARING', errorMessage(error), error)
  }
}

/** The id of the point's backup, or null for a point without app data. */
export function backupIdOf({ state }: RecoveryPointManifest): string | null {
  if (state === null) return null
  if (!state?.backupId) {
    throw recoveryFailure(
      'RECOVERY_POINT_DAMAGED',
      'Recovery point is missing its captured app-data reference',
    )
  }
  return state.backupId
}

/** As `backupIdOf`, for a point that this app can be put back to. */
export function assertStateReference(context: PointContext, point: RecoveryPointManifest): string | null {
  const backupId = backupIdOf(point)
  if (point.state && context.isShared()) {
    assertCapturedWhileShared(point.state, context.workspace.workspaceId)
  }
  return backupId
}

export async function assertBackupCompatible(
  context: PointContext,
  point: RecoveryPointManifest,
): Promise<void> {
  const backupId = assertStateReference(context, point)
  if (backupId) await context.stateBackups.assertRestoreCompatible(backupId)
}

export async function listPoints({ points, stateBackups }: PointContext) {
  return points.list(await stateBackups.damagedIds())
}

/** Lets the backup service clean up what no point uses any more. */
export async function reconcileReferences({ points, stateBackups }: PointContext): Promise<void> {
  await stateBackups.garbageCollect({ protectIds: await points.stateReferenceIds() })
}
