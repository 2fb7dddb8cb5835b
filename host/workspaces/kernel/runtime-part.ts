/*
 * Builds the secure runtime of a workspace and the service that runs its app on it. One source
 * work instance is made first, because both of them share it; then unfinished checkpoints are
 * removed, the secure runtime is set up, and its parts are handed to the service. Clean-ups are
 * registered along the way, and a journal entry ends the build.
 */
import { statfsSync } from 'node:fs'
import { starterPackageFiles } from '../../assistant/design/starter-packages.ts'
import type { WorkspaceCollaboration } from '../../collaboration/collaboration.ts'
import type { ConnectionBridgeKeeper } from '../../connections/bridge/bridge-keeper.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import { resolveRuntimeQuotas } from '../../runtime/policy/runtime-quotas.ts'
import { RuntimeService } from '../../runtime/runtime-service.ts'
import { createSecureRuntime } from '../../runtime/setup/secure-runtime.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import { guestAppEnvironment } from './guest-environment.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  journal: DiagnosticJournal
  audit: Audit
  collaboration: WorkspaceCollaboration
  connectionBridge: ConnectionBridgeKeeper
  life: AppLife
}

const DEFAULT_FILE_SYSTEM_BYTES = 256 * 1024 ** 3

/**
 * Total size of the file system that holds the folder, not its free space: 1,000,000 blocks of
 * 4096 bytes give 4,096,000,000. If statfs throws, as for a missing folder, 256 GiB is assumed, so
 * that quotas can still be worked out.
 */
function fileSystemBytes(folder: string): number {
  try {
    const { blocks, bsize } = statfsSync(folder)
    return blocks * bsize
  } catch {
    return DEFAULT_FILE_SYSTEM_BYTES
  }
}

export async function buildRuntime(context: KernelContext, needs: Needs) {
  const { application, record, paths, stopIn } = context
  const { journal, audit, collaboration, connectionBridge, life } = needs
  const sourceWork = new SourceWork()
  // Registered before the first await, so the source work is disposed of even if a later step of
  // the build throws.
  stopIn('flush-state', () => sourceWork.dispose())
  await sourceWork.run('removeUnfinishedCheckpoints', paths.checkpointsDir)
  const secure = await createSecureRuntime({
    packaged: application.packaged,
    paths: context.registry.paths,
    projectRoot: context.projectRoot,
    compiledRoot: context.compiledRoot,
    resourcesPath: context.resourcesPath,
    instanceId: record.localWorkspaceId,
    quotas: resolveRuntimeQuotas({ fileSystemBytes: fileSystemBytes(paths.workspaceRoot) }),
    audit,
    sourceWork,
    closing: life.closing,
    starters: () => starterPackageFiles(context.registry.templateDir),
  })
  const runtime = new RuntimeService({
    paths,
    runtimeSetup: secure.runtimeSetup,
    backend: secure.backend,
    backendKind: secure.kind,
    packageArchives: secure.packageArchives,
    sourceWork,
    life,
    journal,
    // A function rather than a fixed object: each call asks the bridge for a new token and reads
    // the collaboration as it is then.
    integrationEnv: () =>
      guestAppEnvironment({
        workspaceId: record.workspaceId,
        deviceId: context.deviceIdentity.deviceId,
        collaboration,
        appSyncRuntimeRoot: secure.appSyncRuntimeRoot,
        connectionsBridgeToken: connectionBridge.newToken(),
      }),
  })
  // Workloads end before the backend they run on. The order of the stages ensures that, not the
  // order of these two lines.
  stopIn('stop-app', () => runtime.disposeWorkloads())
  stopIn('stop-vm', () => runtime.disposeBackend())
  // Reached only when each step above has succeeded, which is why the outcome is fixed.
  journal.record({
    subsystem: 'kernel',
    operation: 'workspace-session-start',
    outcome: 'succeeded',
    message: 'Workspace session initialized',
    detail: {
      quorlinVersion: application.version,
      packaged: application.packaged,
      platform: process.platform,
      architecture: process.arch,
      frameworkVersion: application.frameworkVersion || null,
      engineVersion: application.engineVersion,
      backend: secure.kind,
      runtimeSetup: secure.runtimeSetup.status().state,
    },
  })
  return { runtime, sourceWork }
}
