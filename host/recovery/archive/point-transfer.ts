/*
 * Moves one recovery point out of the app into an archive file under a password, and back in.
 * Export verifies the point, has its app data written to a scratch folder and gives both to the
 * archive writer, with metadata that names the executable files. Import extracts into a staging
 * folder, verifies the point, restores the executable bits and then compares workspace ids: a
 * point with this context's id is published under a new id, another one stays in staging for a new
 * app.
 */
import { randomUUID } from 'node:crypto'
import { exists, scratchPath } from '../disk-entries.ts'
import { assertStateReference, type PointContext } from '../points/point-context.ts'
import { sealPoint } from '../points/point-folder.ts'
import type { RecoveryPointManifest } from '../points/point-manifest.ts'
import { failingAs } from '../recovery-failures.ts'
import { ensure } from '../stored-values.ts'
import { exportRecoveryArchive } from './archive-export.ts'
import type { ArchiveProgress } from './archive-format.ts'
import { assertArchivePassword } from './archive-header.ts'
import { importRecoveryArchive } from './archive-import.ts'
import {
  archiveEntries,
  readArchivedStateMetadata,
  verifyArchivedPointFiles,
  verifyArchivedState,
} from './archived-point.ts'
import { listExecutables, markExecutables } from './executable-files.ts'

export interface Transfer {
  /** The archive file. */
  path: string
  password: string
  onProgress?: (progress: ArchiveProgress) => void
  /** Ends an import. */
  signal?: AbortSignal
}

export async function exportPoint(
  context: PointContext,
  id: string,
  { path, password, onProgress }: Transfer,
) {
  const { points, stateBackups, canRunApps } = context
  // A password that is refused costs neither a verification nor an exported backup, because this
  // check comes first.
  assertArchivePassword(password)
  const point = await points.verify(id)
  const backupId = assertStateReference(context, point)
  await using state = scratchPath(points.transientPath('export', randomUUID()))
  if (backupId) {
    await failingAs('RECOVERY_POINT_DAMAGED', async () => {
      if (canRunApps) await stateBackups.assertRoomToExport(backupId)
      await stateBackups.exportBackup(backupId, state.path)
    })
  }
  const executables = await listExecutables(points.directoryOf(id), point)
  // The `await` matters: `state` is disposed of when this function ends, and a bare return would
  // let that happen while the archive is still being written from it.
  return await exportRecoveryArchive({
    sourceDir: points.directoryOf(id),
    additionalRoots: backupId ? [{ prefix: 'state', root: state.path }] : [],
    destination: path,
    password,
    assertSpace: canRunApps ? stateBackups.assertRoomBesideApps : undefined,
    metadata: {
      workspaceId: point.workspace.workspaceId,
      pointId: id,
      createdAt: point.createdAt,
      ...(executables.length > 0 && { executables }),
    },
    onProgress,
  })
}

async function adoptPoint(
  context: PointContext,
  root: string,
  archived: RecoveryPointManifest,
  signal?: AbortSignal,
) {
  const { points, stateBackups } = context
  const entries = archiveEntries(root)
  // The point takes an id from this context in place of the archived one. Its state reference
  // changes likewise, to the id that the imported backup gets here.
  const point = { ...archived, id: context.createId(), kind: 'manual', reason: 'imported-archive' }
  if (assertStateReference(context, archived)) {
    ensure(await exists(entries.state), 'Recovery archive is missing its app-data payload')
    // Refuses data of a newer version as such.
    await readArchivedStateMetadata(root)
    point.state = { ...archived.state, backupId: (await stateBackups.importBackup(entries.state)).id }
  }
  // Sealing waits until the id and the backup id are final. The abort check after it is the last
  // one here, so a signal that comes during publishing no longer stops the import at this level.
  await sealPoint(entries.point, point)
  signal?.throwIfAborted()
  await points.publish(entries.point, point.id)
  return point
}

/**
 * Extracts an archive into `staging` and verifies it. A point of this app is added to its list. One of another app
 * stays in `staging`, from where it can become a new app.
 */
export function importArchive(
  context: PointContext,
  staging: string,
  { path, password, onProgress, signal }: Transfer,
): Promise<{ point: RecoveryPointManifest; foreign: boolean }> {
  return failingAs('RECOVERY_ARCHIVE_DAMAGED', async () => {
    const { manifest } = await importRecoveryArchive({
      archive: path,
      destination: staging,
      password,
      onProgress,
      signal,
      assertSpace: context.stateBackups.assertHostSpace,
    })
    const point = await verifyArchivedPointFiles(staging, context.sourceWork)
    // Only files that have passed verification become executable. This also has to come before
    // adoption, which publishes the folder from staging.
    await markExecutables(archiveEntries(staging).point, manifest)
    if (point.workspace.workspaceId === context.workspace.workspaceId) {
      return { point: await adoptPoint(context, staging, point, signal), foreign: false }
    }
    // A foreign point needs more than its own files: both workspace ids, and app data whose
    // versions, disk format, size and digest fit a new app.
    await verifyArchivedState(staging, point)
    return { point, foreign: true }
  })
}
