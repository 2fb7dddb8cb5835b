/*
 * Fills a new app from another app's extracted archive in two stages. The first copies source and
 * settings, writes an intent file into the archive folder and moves that folder into the
 * workspace. The second looks for the folder when the app opens, verifies the point again,
 * replaces the state disk, has a program in the guest prepare the copy, and then deletes the
 * folder. The folder's name and the intent's `complete` flag carry the progress between them, so a
 * run that was cut off can be taken up again.
 */
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { errorMessage, hasErrorCode } from '../../core/coded-error.ts'
import { flushFolder } from '../../core/files/atomic-file.ts'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { removeTreeInPieces } from '../../core/files/remove-tree.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import type { ManagedStateBackend } from '../backups/backup-context.ts'
import { replaceStateDisk } from '../backups/backup-restore.ts'
import { exists } from '../disk-entries.ts'
import { pointEntries, type SourceWorker } from '../points/point-folder.ts'
import type { RecoveryPointManifest } from '../points/point-manifest.ts'
import { applyPointSettings } from '../points/point-settings.ts'
import { recoveryFailure } from '../recovery-failures.ts'
import { ensure } from '../stored-values.ts'
import { archiveEntries, readArchivedStateMetadata, verifyRecoveryArchivePoint } from './archived-point.ts'

const PREPARE_COPY =
  "import { initializePrivateCopy } from '/opt/quorlin/app-sync/private-copy.mjs'; await initializePrivateCopy(JSON.parse(process.argv[1]))"

/** The data store's own code for a newer store, as the program above prints it. */
const STORE_TOO_NEW = "code: 'STORE_TOO_NEW'"

const intentSchema = z.object({
  version: z.literal(1),
  workspaceId: z.string(),
  sourceWorkspaceId: z.string(),
  /** Whether the app data is in place and prepared. */
  complete: z.boolean(),
})

type PrivateRecoveryImportIntent = z.output<typeof intentSchema>

export interface PrivateImportGuest extends Pick<ManagedStateBackend, 'withMaintenance'> {
  /** Runs a program as the app's own user. */
  run(argv: string[]): Promise<{ status: string; stderr: string }>
}

export interface PrivateImportOptions {
  paths: WorkspacePaths
  workspace: { workspaceId: string }
  sourceWork: SourceWorker
  /** Null on a computer that can't run apps. */
  backend: PrivateImportGuest | null
  identity: { deviceId: string; replicaIncarnationId: string; expectedDataGeneration: number }
}

const privateRecoveryImportDir = (paths: WorkspacePaths) =>
  join(paths.workspaceRoot, 'private-recovery-import')
const intentPath = (root: string) => join(root, 'intent.json')

/** Fills a new app from another app's extracted archive. The app data has to wait until a guest can run. */
export async function stagePrivateRecoveryImport(
  { paths, workspaceId }: { paths: WorkspacePaths; workspaceId: string },
  archiveRoot: string,
  point: RecoveryPointManifest,
  sourceWork: SourceWorker,
): Promise<void> {
  const directory = archiveEntries(archiveRoot).point
  // The source folder is cleared first, so that no file already there mixes with the archived
  // ones.
  await removeTreeInPieces(paths.sourceDir)
  await sourceWork.run('copyRecoverySource', pointEntries(directory).source, paths.sourceDir)
  await applyPointSettings(directory, paths)
  const sourceWorkspaceId = point.workspace.workspaceId
  const intent: PrivateRecoveryImportIntent = { version: 1, workspaceId, sourceWorkspaceId, complete: false }
  // The intent goes in before the rename, so the folder doesn't turn up in the workspace without
  // one. If the app ends before the rename, the second stage finds nothing and reports that
  // nothing was staged.
  writeJsonAtomic(intentPath(archiveRoot), intent)
  await rename(archiveRoot, privateRecoveryImportDir(paths))
  await flushFolder(paths.workspaceRoot)
}

async function importAppData(
  { sourceWork, backend, identity }: PrivateImportOptions,
  root: string,
  { workspaceId, sourceWorkspaceId }: PrivateRecoveryImportIntent,
): Promise<void> {
  // The point is verified again because this may run at a later opening than the extraction did. A
  // point without app data returns next, so it needs no guest and a null `backend` is no error for
  // it.
  const point = await verifyRecoveryArchivePoint(root, sourceWork)
  if (point.state === null) return
  ensure(backend, 'Private Recovery data import requires the secure VM runtime')
  const { volume } = await readArchivedStateMetadata(root)
  const prepareCopy = async () => {
    const argument = JSON.stringify({ ...identity, workspaceId, sourceWorkspaceId })
    const { status, stderr } = await backend.run([
      'node',
      '--input-type=module',
      '-e',
      PREPARE_COPY,
      argument,
    ])
    const failed = `Private Recovery data preparation failed: ${stderr}`
    // This case is told apart before the general status check, because its code is the one that
    // the caller passes on unchanged. Other failures end up as unusable data.
    if (stderr.includes(STORE_TOO_NEW)) throw recoveryFailure('RECOVERY_NEEDS_UPDATE', failed)
    ensure(status === 'succeeded', failed)
  }
  // `prepareCopy` is handed over as the check, so a failure in it reaches replaceStateDisk while
  // the maintenance lease is still held.
  await backend.withMaintenance('private Recovery import', (lease) =>
    replaceStateDisk(lease, {
      image: archiveEntries(root).image,
      volume,
      check: prepareCopy,
      bothFailed: 'Private Recovery data import failed and the previous app data could not be resumed.',
    }),
  )
}

/** Gives a staged app its data, at each opening until that has succeeded. False when nothing was staged. */
export async function finishPrivateRecoveryImport(options: PrivateImportOptions): Promise<boolean> {
  const root = privateRecoveryImportDir(options.paths)
  const finished = `${root}.complete`
  // A run that ended between the final rename and the removal has left this folder behind. It must
  // be gone before a new rename to the same name.
  await removeTreeInPieces(finished)
  if (!(await exists(root))) return false
  // An intent of the wrong shape yields no data, so it fails the next check just as one for
  // another workspace does.
  const { data: intent } = intentSchema.safeParse(readJsonFile(intentPath(root), z.unknown()))
  ensure(intent?.workspaceId === options.workspace.workspaceId, 'Private Recovery import identity is invalid')
  if (!intent.complete) {
    await importAppData(options, root, intent).catch((error) => {
      if (hasErrorCode(error, 'RECOVERY_NEEDS_UPDATE')) throw error
      throw recoveryFailure('RECOVERY_DATA_UNUSABLE', errorMessage(error), error)
    })
    // Until this is written, a later opening repeats the whole data import. Afterwards it skips
    // straight to the clean-up, and data the app has changed since is not overwritten.
    writeJsonAtomic(intentPath(root), { ...intent, complete: true })
  }
  // The rename retires the folder in one step. Deleting it under its own name could stop halfway
  // and leave a folder without its intent, which would then fail at each opening.
  await rename(root, finished)
  await removeTreeInPieces(finished)
  return true
}
