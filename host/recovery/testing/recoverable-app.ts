import { mkdtempDisposableSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { ensureWorkspaceDirectories, globalPaths, workspacePaths } from '../../workspaces/paths.ts'
import { STATE_RUNTIME_VERSION } from '../backups/backup-metadata.ts'
import { createStateBackupService, type StateBackupServiceOptions } from '../backups/state-backup-service.ts'
import { RecoveryService, type RecoveryServiceOptions } from '../recovery-service.ts'
import { createRecoverySettingsStore } from '../retention/recovery-settings.ts'
import { FileDiskBackend } from './file-disk-backend.ts'

export const APP_ID = '11111111-1111-4111-8111-111111111111'

export interface RecoverableAppOptions extends Partial<RecoveryServiceOptions> {
  id?: string
  backups?: Partial<StateBackupServiceOptions>
}

export function temporaryFolder(t: TestContext): string {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-recovery-'))
  t.after(() => folder.remove())
  return folder.path
}

/** An app's folders with Recovery over them, opened in the kernel's order. Its data disk is a plain file. */
export async function openRecoverableApp(
  dataRoot: string,
  { id = APP_ID, backups, ...options }: RecoverableAppOptions = {},
) {
  const paths = ensureWorkspaceDirectories(workspacePaths(globalPaths(dataRoot), id))
  const workspace = { localWorkspaceId: id, workspaceId: id, name: 'Plants' }
  const sourceWork = new SourceWork()
  await new RecoveryService({ paths, workspace, sourceWork }).prepareInterruptedRestore()
  const disk = new FileDiskBackend(join(paths.workspaceRoot, 'disk.raw'))
  await disk.mount()
  const stateBackups = createStateBackupService({
    instanceId: id,
    backupsDir: paths.stateBackupsDir,
    backend: disk,
    imageManifestDigest: 'sha256:image',
    runtimeVersion: STATE_RUNTIME_VERSION,
    maintenanceLockPath: join(dataRoot, 'state-backup-maintenance'),
    chunkBytes: 65_536,
    hostFreeReserveBytes: 0,
    protectedBackupIds: () => recovery.stateReferenceIds(),
    now: options.now,
    ...backups,
  })
  const settingsStore = createRecoverySettingsStore({ file: paths.recoverySettingsPath })
  const recovery: RecoveryService = new RecoveryService({
    ...{ paths, workspace, sourceWork, stateBackups, settingsStore },
    ...options,
  })
  await stateBackups.reconcile()
  await recovery.reconcile()
  return {
    ...{ paths, workspace, sourceWork, disk, stateBackups, recovery },
    /** What unfinished work has left in the app's folders. */
    leftovers: () => [
      ...readdirSync(paths.recoveryDir).filter((name) => name.startsWith('.')),
      ...readdirSync(paths.stateBackupsDir).filter((name) => name.startsWith('.') && name !== '.content-v3'),
      ...readdirSync(join(paths.stateBackupsDir, '.content-v3', 'staging')),
      ...readdirSync(paths.workspaceRoot).filter((name) => /^(source|disk\.raw|.*\.json)\./.test(name)),
    ],
    async [Symbol.asyncDispose]() {
      await recovery.stop()
      await stateBackups.dispose()
      await sourceWork.dispose()
    },
  }
}

export type RecoverableApp = Awaited<ReturnType<typeof openRecoverableApp>>
