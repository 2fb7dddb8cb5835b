import { addAbortListener } from 'node:events'
import { mkdir } from 'node:fs/promises'
import { validateRecoverySyncIdentity } from '../../../runtime/app-sync/protocol/data-generation.mts'
import { errorMessage, errorStack } from '../../core/coded-error.ts'
import { scratchPath } from '../disk-entries.ts'
import { expiredPointIds } from '../retention/retention-plan.ts'
import { ensure } from '../stored-values.ts'
import { listPoints, type PointContext, reconcileReferences } from './point-context.ts'
import { pointEntries, sealPoint } from './point-folder.ts'
import {
  POINT_EXCLUSIONS,
  type PointState,
  RECOVERY_POINT_VERSION,
  type RecoveryPointKind,
  type RecoveryPointManifest,
} from './point-manifest.ts'
import { savePointSettings } from './point-settings.ts'

export interface CaptureRequest {
  kind: RecoveryPointKind
  reason: string
  /** When false, the guest stays stopped for the caller's next step. */
  resumeAfterCapture: boolean
  /** Points that this capture's retention must not remove. */
  protectIds: readonly string[]
}

async function backUpState(
  { stateBackups }: PointContext,
  { kind, reason, resumeAfterCapture }: CaptureRequest,
  syncIdentity: unknown,
  signal?: AbortSignal,
): Promise<PointState> {
  const result = await stateBackups.createBackup({
    kind: kind === 'automatic' ? 'automatic' : 'pre-operation',
    reason: `recovery:${reason}`,
    resumeAfter: resumeAfterCapture,
    signal,
  })
  ensure(!result.deferred, 'Recovery capture requires a completed app-data backup')
  const { id: backupId, rawSha256, contentSha256, missingFiles } = result.backup
  return {
    backupId,
    rawSha256,
    contentSha256,
    ...(syncIdentity !== undefined && { syncIdentity }),
    ...(missingFiles !== undefined && { missingFiles }),
  }
}

async function writePoint(
  context: PointContext,
  id: string,
  request: CaptureRequest,
  syncIdentity: unknown,
  lastSource: string | undefined,
  signal?: AbortSignal,
): Promise<RecoveryPointManifest> {
  const { points, paths, sourceWork } = context
  await using staging = scratchPath(points.transientPath('capture', id))
  await mkdir(staging.path, { mode: 0o700 })
  const { source } = pointEntries(staging.path)
  signal?.throwIfAborted()
  await sourceWork.run('copyRecoverySource', paths.sourceDir, source, lastSource)
  signal?.throwIfAborted()
  // Before the backup, so that a config that can't be read leaves no backup that nothing refers to.
  const settings = await savePointSettings(paths, staging.path)
  const files = await sourceWork.run('recoverySourceInventory', source)
  const state = await backUpState(context, request, syncIdentity, signal)
  const { localWorkspaceId, workspaceId, name } = context.workspace
  const manifest: RecoveryPointManifest = {
    version: RECOVERY_POINT_VERSION,
    id,
    kind: request.kind,
    reason: request.reason,
    createdAt: context.now().toISOString(),
    workspace: { localWorkspaceId, workspaceId, name },
    source: { files },
    state,
    ...settings,
    exclusions: POINT_EXCLUSIONS,
  }
  await sealPoint(staging.path, manifest)
  await points.publish(staging.path, id)
  return manifest
}

async function applyRetention(
  context: PointContext,
  kind: string,
  protectIds: readonly string[],
): Promise<void> {
  const protectedIds = new Set([...context.protectedPointIds(), ...protectIds])
  const now = context.now().toISOString()
  // What is dated later than now is older than the rest: the clock was ahead.
  const isDatedLater = ({ createdAt }: { createdAt: string }) => Number(createdAt > now)
  const sound = (await listPoints(context))
    .filter(({ damaged }) => !damaged)
    .sort((a, b) => isDatedLater(a) - isDatedLater(b))
  for (const id of expiredPointIds(kind, sound, context.retention)) {
    if (!protectedIds.has(id)) await context.points.removePoint(id)
  }
}

async function readSyncIdentity(context: PointContext): Promise<unknown> {
  if (!context.isShared()) return undefined
  const { workspaceId } = context.workspace
  return validateRecoverySyncIdentity(await context.hooks.captureSyncIdentity(), { workspaceId })
}

/** Stops the app and saves it as a point. The caller holds the service's queue. */
export async function capturePoint(
  context: PointContext,
  request: CaptureRequest,
): Promise<RecoveryPointManifest> {
  const { kind, reason, protectIds } = request
  const id = context.createId()
  const entry = context.journal.startOperation({
    subsystem: 'recovery',
    operation: 'capture',
    message: 'Capture Recovery point',
    detail: { id, kind, reason },
  })
  const isUnasked = kind === 'automatic'
  try {
    // The app need not stop for a point that can't be kept.
    await (isUnasked ? context.stateBackups.assertRoom() : context.stateBackups.assertHostSpace())
    // The app need not stand still while the points are read.
    const last = (await listPoints(context)).find(({ damaged }) => !damaged)
    const lastSource = last && pointEntries(context.points.directoryOf(last.id)).source
    const manifest = await context.hooks.hold('recovery point', async (app) => {
      // Nobody waits for this one when the app closes.
      const signal = isUnasked ? app.closing : undefined
      using _cutOff = signal && addAbortListener(signal, () => context.hooks.endGuest())
      // Only the running app can tell it.
      const syncIdentity = await readSyncIdentity(context)
      await context.hooks.quiesce()
      return await writePoint(context, id, request, syncIdentity, lastSource, signal)
    })
    // With the clock set back the new point is the oldest, and would be the first to go.
    await applyRetention(context, kind, [id, ...protectIds])
    await reconcileReferences(context)
    const stateBackupId = manifest.state?.backupId ?? null
    entry.succeed({
      message: 'Recovery point captured',
      detail: { id, kind, sourceFiles: manifest.source.files.length, stateBackupId },
    })
    return manifest
  } catch (error) {
    entry.fail({
      message: 'Recovery capture failed',
      detail: { id, kind, error: errorMessage(error), stack: errorStack(error) },
    })
    throw error
  }
}
