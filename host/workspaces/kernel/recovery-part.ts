import { join } from 'node:path'
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import { type AppHookOptions, createAppHooks } from '../../recovery/app-hooks.ts'
import { finishPrivateRecoveryImport } from '../../recovery/archive/private-import.ts'
import { STATE_RUNTIME_VERSION } from '../../recovery/backups/backup-metadata.ts'
import { createStateBackupService } from '../../recovery/backups/state-backup-service.ts'
import { pointEntries } from '../../recovery/points/point-folder.ts'
import { prepareInterruptedRestore } from '../../recovery/points/point-restore.ts'
import { RecoveryService } from '../../recovery/recovery-service.ts'
import { createRecoverySettingsStore } from '../../recovery/retention/recovery-settings.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import { MicrosandboxExecutionBackend } from '../../runtime/backend/execution-backend.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import type { KernelContext } from './kernel-context.ts'
import type { SystemPackages } from './packages-part.ts'

interface Needs
  extends Pick<AppHookOptions, 'getAssistant' | 'interruptDesignChange' | 'onPreferencesRestored'> {
  life: AppLife
  runtime: RuntimeService
  sourceWork: SourceWork
  systemPackages: SystemPackages | null
  collaboration: WorkspaceCollaboration
  journal: DiagnosticJournal
  audit: Audit
}

/** Before any service reads source or settings. */
export async function prepareRecovery({ paths, record }: KernelContext): Promise<void> {
  await using sourceWork = new SourceWork()
  await prepareInterruptedRestore({ paths, workspace: record, sourceWork })
}

/** Gives an app that was made from another app's archive its data. */
export async function finishRecoveryImport(
  { paths, record, deviceIdentity: { deviceId } }: KernelContext,
  { runtime, sourceWork, collaboration }: Pick<Needs, 'runtime' | 'sourceWork' | 'collaboration'>,
): Promise<void> {
  const { backend, workspaceCommands } = runtime
  const { replicaIncarnationId } = collaboration.runtimeSyncIdentity
  await finishPrivateRecoveryImport({
    paths,
    workspace: record,
    sourceWork,
    identity: { deviceId, replicaIncarnationId, expectedDataGeneration: 1 },
    backend:
      backend instanceof MicrosandboxExecutionBackend
        ? {
            withMaintenance: (...args) => backend.withMaintenance(...args),
            run: (command) => workspaceCommands.startWorkspaceCommand({ command }).result,
          }
        : null,
  })
}

/** Null without the secure runtime. */
export async function buildRecovery(context: KernelContext, needs: Needs): Promise<RecoveryService | null> {
  const { paths, record, registry, stopIn } = context
  const { runtime, sourceWork, systemPackages, collaboration, journal, audit } = needs
  const { backend } = runtime
  if (!(backend instanceof MicrosandboxExecutionBackend)) return null

  const settingsStore = createRecoverySettingsStore({ file: paths.recoverySettingsPath })
  const stateBackups = createStateBackupService({
    instanceId: record.localWorkspaceId,
    backupsDir: paths.stateBackupsDir,
    backend,
    imageManifestDigest: backend.imageManifestDigest,
    runtimeVersion: STATE_RUNTIME_VERSION,
    maxBackupBytes: settingsStore.load().limitBytes,
    maintenanceLockPath: join(registry.paths.runtimeDir, 'state-backup-maintenance'),
    protectedBackupIds: () => recovery.stateReferenceIds(),
    audit: (operation, detail) => audit('state-backups', operation, `State backup: ${operation}`, detail),
  })
  const recovery: RecoveryService = new RecoveryService({
    paths,
    workspace: record,
    sourceWork,
    stateBackups,
    settingsStore,
    journal,
    role: () => collaboration.membershipCertificate.role,
    isShared: () => collaboration.isSharedWorkspace(),
    sharedRestoreCoordinator: ({ id }) => collaboration.restoreSharedGeneration(id),
    protectedPointIds: () => collaboration.generations.referencedRecoveryPointIds(),
    hooks: createAppHooks({
      ...needs,
      applyDeclaredPackages: (app) => systemPackages?.restore(app),
      captureSyncIdentity: (app) => collaboration.generations.captureSyncIdentity(app),
    }),
    importPrivateCopy: context.importRecoveryPrivateCopy,
    openPrivateCopy({ workspace, createdAt }, directory) {
      const name = `${workspace.name || 'App'} — ${new Date(createdAt).toLocaleDateString()}`
      return context.openRecoveryPrivateCopy({ sourceDir: pointEntries(directory).source, name })
    },
  })
  needs.life.assertStartAllowed = () => recovery.assertRuntimeStartAllowed()
  stopIn('stop-recovery', () => recovery.stop())
  stopIn('drain-backups', () => stateBackups.dispose())
  await stateBackups.reconcile()
  await recovery.reconcile()
  return recovery
}
