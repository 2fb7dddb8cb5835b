/*
 * Assembles a working Recovery service over a data root, for tests and benches that need neither a
 * kernel nor a guest. Defaults come first and the caller's options are spread over them. Opening
 * settles what an earlier process left unfinished before it hands the app out, so opening the same
 * root again is how a recovery after a kill can be observed. The caller owns the result and has to
 * dispose of it.
 */
import { mkdtempDisposableSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { TestContext } from 'node:test'
import type { HeldApp } from '../../runtime/app-life.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { createDiagnosticJournal } from '../../workspaces/diagnostics/diagnostic-journal.ts'
import { ensureWorkspaceDirectories, globalPaths, workspacePaths } from '../../workspaces/paths.ts'
import { STATE_RUNTIME_VERSION } from '../backups/backup-metadata.ts'
import { createStateBackupService, type StateBackupServiceOptions } from '../backups/state-backup-service.ts'
import type { RecoveryHooks } from '../points/point-context.ts'
import { prepareInterruptedRestore } from '../points/point-restore.ts'
import { RecoveryService, type RecoveryServiceOptions } from '../recovery-service.ts'
import { createRecoverySettingsStore } from '../retention/recovery-settings.ts'
import { FileDiskBackend } from './file-disk-backend.ts'

/**
 * Fixed, so that two openings of one data root without an id meet the same folders.
 */
export const APP_ID = '11111111-1111-4111-8111-111111111111'

/**
 * Members of `hooks` and `backups` replace single defaults; the remaining options go to the
 * Recovery service as they are.
 */
export interface RecoverableAppOptions extends Partial<Omit<RecoveryServiceOptions, 'hooks'>> {
  id?: string
  hooks?: Partial<RecoveryHooks>
  backups?: Partial<StateBackupServiceOptions>
}

const nothing = () => {}

/** An app that never runs. */
const HELD_APP: HeldApp = {
  closing: new AbortController().signal,
  unwanted: new AbortController().signal,
  outdated: false,
  wantRunning: nothing,
  show: nothing,
  start: async () => {},
  stop: async () => {},
}

const HOOKS: RecoveryHooks = {
  // Runs the work at once and returns its result, with no waiting for other work.
  hold: (_reason, work) => work(HELD_APP),
  quiesce: nothing,
  endGuest: nothing,
  captureSyncIdentity: nothing,
  beforeActivate: nothing,
  onPreferencesRestored: nothing,
  afterActivate: nothing,
  preparePackages: nothing,
  healthCheck: nothing,
  afterRestore: nothing,
}

/**
 * Being async, it rejects when called, so the caller sees a failed operation and not a synchronous
 * throw.
 */
const unexpected = async () => {
  throw new Error('Nothing here expects this')
}

export function temporaryFolder(t: TestContext): string {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-recovery-'))
  // Runs after a failed test too.
  t.after(() => folder.remove())
  return folder.path
}

/** An app's folders with Recovery over them, opened in the kernel's order. Its data disk is a plain file. */
export async function openRecoverableApp(
  dataRoot: string,
  { id = APP_ID, backups, hooks, ...options }: RecoverableAppOptions = {},
) {
  const paths = ensureWorkspaceDirectories(workspacePaths(globalPaths(dataRoot), id))
  const workspace = { localWorkspaceId: id, workspaceId: id, name: 'Plants' }
  const sourceWork = new SourceWork()
  // Comes before the disk is mounted and the services are made, so that they find folders in which
  // no restore is half done.
  await prepareInterruptedRestore({ paths, workspace, sourceWork })
  const disk = new FileDiskBackend(join(paths.workspaceRoot, 'disk.raw'))
  // Creates the disk file if there is none; a backup taken before this would have nothing to read.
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
    // Refers to the service made further down, so it may be called only after that assignment. A
    // call during the creation of the backup service would throw a ReferenceError.
    protectedBackupIds: () => recovery.stateReferenceIds(),
    now: options.now,
    ...backups,
  })
  const settingsStore = createRecoverySettingsStore({ file: paths.recoverySettingsPath })
  // `options` is spread last and can replace each default here, even `paths` or `journal`. The
  // hooks were taken out of it beforehand, so a partial set doesn't wipe the others.
  const recovery: RecoveryService = new RecoveryService({
    ...{ paths, workspace, sourceWork, stateBackups, settingsStore },
    journal: createDiagnosticJournal({ db: new DatabaseSync(':memory:') }),
    hooks: { ...HOOKS, ...hooks },
    canRunApps: true,
    role: () => 'owner',
    isShared: () => false,
    protectedPointIds: () => [],
    openPrivateCopy: unexpected,
    importPrivateCopy: unexpected,
    sharedRestoreCoordinator: unexpected,
    ...options,
  })
  // Backups are put in order first, because recovery points refer to them by id.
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
    // The service that uses the others stops first, then the backups, then the source work.
    async [Symbol.asyncDispose]() {
      await recovery.stop()
      await stateBackups.dispose()
      await sourceWork.dispose()
    },
  }
}

export type RecoverableApp = Awaited<ReturnType<typeof openRecoverableApp>>
