/*
 * Puts together the object through which the assistant's tools reach an app: its files, commands,
 * running state, checkpoints, preview and connections. It keeps no state of its own but passes
 * calls on to the runtime, the app's life, the project and the preview harness, some of them
 * behind a check. Methods that are handed on as values are bound to their owner, as they would
 * lose their this otherwise.
 */
import type { PreviewHarness } from '../../assistant/preview/preview-harness.ts'
import { type AppConnections, approvedConnections } from '../../assistant/tools/approved-connections.ts'
import type { ConnectionApprovals } from '../../assistant/tools/connection-approvals.ts'
import type { ToolServices } from '../../assistant/tools/tool-services.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { FolderGrantService } from '../../runtime/folders/folder-grant-service.ts'
import { resolveGuestPath } from '../../runtime/policy/guest-paths.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

export interface ToolServicesNeeds {
  runtime: RuntimeService
  diagnostics: DiagnosticsRecorder
  project: ProjectLifecycle
  life: AppLife
  preview: PreviewHarness
  approvals: ConnectionApprovals
  /** Null for an app without Connections. */
  connections: AppConnections | null
  /** Null where there is no secure runtime to mount folders in. */
  folderGrants: Pick<FolderGrantService, 'activeForAssistant'> | null
}

export function createToolServices(
  { paths, record, renameApp }: Pick<KernelContext, 'paths' | 'record' | 'renameApp'>,
  { runtime, diagnostics, project, life, preview, approvals, connections, folderGrants }: ToolServicesNeeds,
): ToolServices {
  // Without renameApp the first spread adds nothing, so appName is absent rather than undefined.
  // Its current reads the record at each call, not once at the build.
  return {
    ...(renameApp && { appName: { current: () => record.name, rename: renameApp } }),
    workspaceDir: paths.sourceDir,
    guestFiles: { ...runtime.files, resolve: resolveGuestPath },
    guestCommands: {
      startShell: runtime.startForegroundBash.bind(runtime),
      startCommand: runtime.startForegroundCommand.bind(runtime),
    },
    grantedFolders: { list: () => folderGrants?.activeForAssistant() ?? [] },
    runtime: {
      status: () => life.status(),
      logs: runtime.logs.bind(runtime),
      // The work is passed as a function, so it doesn't begin until forAssistant calls it. The
      // same holds for the stop and the restart.
      start: () => life.forAssistant('the start', () => life.start()),
      stop: () => life.forAssistant('the stop', () => life.stop()),
      restart: () => life.forAssistant('the restart', () => life.restart()),
      // Answers null, without asking the runtime, as long as life doesn't allow one.
      restartIfBackendChanged: async () => (life.runtimeAllowed ? runtime.restartIfBackendChanged() : null),
      cancelBackendRestart: () => life.cancelRestartAfterTurn(),
    },
    diagnostics,
    checkpoints: {
      list: project.list.bind(project),
      create: project.create.bind(project),
      restore: project.restore.bind(project),
    },
    preview: {
      // Readiness is checked at each run. As the method is async, a check that throws reaches the
      // caller as a rejected promise, and the preview isn't run.
      async run(args, signal, options) {
        runtime.readiness.assertReady('Preview')
        return preview.run(args, signal, options)
      },
    },
    connections: approvedConnections({ connections, approvals, runtimeAllowed: () => life.runtimeAllowed }),
  }
}
