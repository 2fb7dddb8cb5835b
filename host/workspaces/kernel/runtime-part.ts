import { statfsSync } from 'node:fs'
import { resolveRuntimeQuotas } from '../../runtime/policy/runtime-quotas.ts'
import { RuntimeService } from '../../runtime/runtime-service.ts'
import { createSecureRuntime } from '../../runtime/setup/secure-runtime.ts'
import { SourceWork } from '../../runtime/source/source-work.ts'
import { guestAppEnvironment } from './guest-environment.ts'
import { createBridgeToken, type WorkspaceKernel } from './workspace-kernel.ts'

const DEFAULT_FILE_SYSTEM_BYTES = 256 * 1024 ** 3

function fileSystemBytes(folder: string): number {
  try {
    const { blocks, bsize } = statfsSync(folder)
    return blocks * bsize
  } catch {
    return DEFAULT_FILE_SYSTEM_BYTES
  }
}

export async function runtimePart(kernel: WorkspaceKernel): Promise<void> {
  const { options, record, paths, audit } = kernel
  const { application } = options
  const sourceWork = new SourceWork()
  kernel.sourceWork = sourceWork
  kernel.stopIn('flush-state', () => sourceWork.dispose())
  await sourceWork.run('recoverInterruptedRestore', paths.sourceDir, paths.checkpointsDir)
  const secure = await createSecureRuntime({
    packaged: application.packaged,
    paths: options.registry.paths,
    projectRoot: options.projectRoot,
    compiledRoot: options.compiledRoot,
    resourcesPath: options.resourcesPath,
    instanceId: record.localWorkspaceId,
    quotas: resolveRuntimeQuotas({ fileSystemBytes: fileSystemBytes(paths.workspaceRoot) }),
    audit,
    sourceWork,
  })
  const runtime = new RuntimeService({
    paths,
    runtimeSetup: secure.runtimeSetup,
    backend: secure.backend,
    backendKind: secure.kind,
    sourceWork,
    diagnostics: kernel.diagnostics,
    journal: kernel.journal,
    integrationEnv: () =>
      guestAppEnvironment({
        workspaceId: record.workspaceId,
        deviceId: options.deviceId,
        collaboration: kernel.collaboration,
        appSyncRuntimeRoot: secure.appSyncRuntimeRoot,
        connectionsBridgeToken: createBridgeToken(),
      }),
    sendEvent: (name, status) => kernel.sendEvent(name, kernel.shownStatus(status)),
    onAppReady: () => {
      if (!kernel.collaboration.syncBootstrapPending) kernel.reloadApp()
    },
  })
  kernel.runtime = runtime
  kernel.stopIn('stop-app', () => runtime.disposeWorkloads())
  kernel.stopIn('stop-vm', () => runtime.disposeBackend())
  kernel.journal.record({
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
  if (kernel.runtimeAllowed) await runtime.prepareProject({ projectId: record.localWorkspaceId })
}
