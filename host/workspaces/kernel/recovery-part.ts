/*
 * Sets up an app's recovery in stages. Before other services read anything, `prepareRecovery`
 * settles the state disk and finishes with an interrupted restore. `buildRecovery` then joins
 * backups of state, recovery points and collaboration into one service, reconciles both stores and
 * makes each start of the app ask recovery first. `finishRecoveryImport` fills an app made from an
 * archive, for which it needs the runtime and the sync identity.
 */
import { join } from 'node:path'
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import { collectFailures } from '../../core/async/clean-up.ts'
import { userError } from '../../core/coded-error.ts'
import { isShortOfSpace } from '../../core/environment-fault.ts'
import { type AppHookOptions, createAppHooks } from '../../recovery/app-hooks.ts'
import { finishPrivateRecoveryImport } from '../../recovery/archive/private-import.ts'
import type { ManagedStateBackend } from '../../recovery/backups/backup-context.ts'
import { STATE_RUNTIME_VERSION } from '../../recovery/backups/backup-metadata.ts'
import { removeBackupLeftovers } from '../../recovery/backups/backup-storage.ts'
import { createStateBackupService } from '../../recovery/backups/state-backup-service.ts'
import { pointEntries } from '../../recovery/points/point-folder.ts'
import { prepareInterruptedRestore } from '../../recovery/points/point-restore.ts'
import { RecoveryService } from '../../recovery/recovery-service.ts'
import { createRecoverySettingsStore } from '../../recovery/retention/recovery-settings.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import { MicrosandboxExecutionBackend } from '../../runtime/backend/execution-backend.ts'
import { settleStateDisk } from '../../runtime/disks/state-disk.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import { runtimePlaces } from '../../runtime/setup/runtime-places.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import type { KernelContext } from './kernel-context.ts'
import type { SystemPackages } from './packages-part.ts'

/**
 * These three, like the rest of the needs, are passed straight on to the app hooks.
 */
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

/** Before any service reads source or settings, and before the disk is asked whether it has room for a guest. */
export async function prepareRecovery(context: KernelContext): Promise<void> {
  const { paths, record, registry, application } = context
  // The runtime's places are worked out from the registry's paths, which replace the app's own in
  // the spread context.
  const { msbHome } = runtimePlaces({ ...context, packaged: application.packaged, paths: registry.paths })
  await collectFailures([
    // What can't be settled now is met again by the first guest, which tells of it.
    () => settleStateDisk(msbHome, record.localWorkspaceId),
    () => removeBackupLeftovers(paths.stateBackupsDir),
  ])
  // A queue for this step alone, disposed of when the function ends. Unlike the two clean-ups
  // above, a failure of the restore rejects and so reaches the caller.
  await using sourceWork = new SourceWork()
  await prepareInterruptedRestore({ paths, workspace: record, sourceWork })
}

/** Gives an app that was made from another app's archive its data. */
export async function finishRecoveryImport(
  { paths, record, deviceIdentity: { deviceId } }: KernelContext,
  { runtime, sourceWork, collaboration }: Pick<Needs, 'runtime' | 'sourceWork' | 'collaboration'>,
): Promise<void> {
  // Without the microsandbox backend the import gets null in place of a way to run commands.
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
            // Wrapped in a function so that the method keeps its backend as `this`.
            withMaintenance: (...args) => backend.withMaintenance(...args),
            // Passes on the command's result, not the handle of the started command.
            run: (command) => workspaceCommands.startWorkspaceCommand({ command }).result,
          }
        : null,
  })
}

type StateBackend = ManagedStateBackend & Pick<MicrosandboxExecutionBackend, 'imageManifestDigest'>

/** Null where apps can't run, unless the disk is too full for them: then Recovery points may be what fills it. */
function stateBackendOf({ backend, runtimeSetup }: RuntimeService): StateBackend | null {
  if (backend instanceof MicrosandboxExecutionBackend) return backend
  // With no setup to ask, or with a fault other than lack of space, there is no recovery service
  // at all.
  if (!runtimeSetup || !isShortOfSpace(runtimeSetup.status())) return null
  // Being async, it rejects instead of throwing at once, as callers of these promise-returning
  // methods expect.
  const refuse = async () => {
    throw userError('RUNTIME_UNAVAILABLE', 'Apps can’t run yet. Free up some space, then open Quorlin again.')
  }
  // Work that needs a guest is refused with a message for the person, while the services
  // themselves can still be built.
  return { imageManifestDigest: '', withMaintenance: refuse, readStateContentDigest: refuse }
}

/** Null without the secure runtime. */
export async function buildRecovery(context: KernelContext, needs: Needs): Promise<RecoveryService | null> {
  const { paths, record, registry, stopIn } = context
  const { runtime, sourceWork, systemPackages, collaboration, journal, audit } = needs
  const backend = stateBackendOf(runtime)
  // Returns before any shutdown step or start check is set.
  if (!backend) return null

  // The store is shared with the recovery service; the size limit for backups is read from it
  // once, as the backup service is built.
  const settingsStore = createRecoverySettingsStore({ file: paths.recoverySettingsPath })
  const stateBackups = createStateBackupService({
    instanceId: record.localWorkspaceId,
    backupsDir: paths.stateBackupsDir,
    backend,
    imageManifestDigest: backend.imageManifestDigest,
    runtimeVersion: STATE_RUNTIME_VERSION,
    maxBackupBytes: settingsStore.load().limitBytes,
    maintenanceLockPath: join(registry.paths.runtimeDir, 'state-backup-maintenance'),
    // `recovery` is assigned only below, so the backup service must not ask for this while it is
    // being created. Reconciling, which comes after both exist, may. The ids are those of backups
    // that recovery still refers to.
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
    canRunApps: runtime.backendKind !== 'unavailable',
    // Role, sharing and referenced points are read from collaboration at each call, so that a
    // change of membership counts without rebuilding the service.
    role: () => collaboration.membershipCertificate.role,
    isShared: () => collaboration.isSharedWorkspace(),
    sharedRestoreCoordinator: ({ id }) => collaboration.restoreSharedGeneration(id),
    protectedPointIds: () => collaboration.generations.referencedRecoveryPointIds(),
    hooks: createAppHooks({
      ...needs,
      // Without system packages this gives undefined and the hook has nothing to wait for.
      applyDeclaredPackages: (app) => systemPackages?.restore(app),
      captureSyncIdentity: (app) => collaboration.generations.captureSyncIdentity(app),
    }),
    importPrivateCopy: context.importRecoveryPrivateCopy,
    openPrivateCopy({ workspace, createdAt }, directory) {
      // An unnamed workspace becomes “App”, followed by the point's day as the host's locale and
      // time zone write it.
      const name = `${workspace.name || 'App'} — ${new Date(createdAt).toLocaleDateString()}`
      return context.openRecoveryPrivateCopy({ sourceDir: pointEntries(directory).source, name })
    },
  })
  // Set before the first await below, so a start that is asked for during reconciling is already
  // checked.
  needs.life.assertStartAllowed = () => recovery.assertRuntimeStartAllowed()
  // Both steps are registered before reconciling too, so shutdown knows of the services even when
  // that fails.
  stopIn('stop-recovery', () => recovery.stop())
  stopIn('drain-backups', () => stateBackups.dispose())
  // Backups are reconciled first and then the recovery points; a failure of either rejects the
  // build.
  await stateBackups.reconcile()
  await recovery.reconcile()
  return recovery
}
