import type { RuntimeService } from '../../runtime/runtime-service.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../paths.ts'
import type { AppView } from './app-operations.ts'

export interface ToolServicesOptions {
  paths: WorkspacePaths
  runtime: RuntimeService
  diagnostics: DiagnosticsRecorder
  project: ProjectLifecycle
  view: Pick<AppView, 'runtimeAllowed'>
}

/** All that an agent's tools can reach of the host. */
export function createToolServices(services: ToolServicesOptions) {
  const { paths, runtime, diagnostics, project, view } = services
  return {
    workspaceDir: paths.sourceDir,
    guestFiles: {
      read: runtime.readGuestFile.bind(runtime),
      write: runtime.writeGuestFile.bind(runtime),
      mkdir: runtime.makeGuestDirectory.bind(runtime),
      stat: runtime.statGuestPath.bind(runtime),
    },
    guestCommands: {
      startShell: runtime.startForegroundBash.bind(runtime),
      startCommand: runtime.startForegroundCommand.bind(runtime),
    },
    runtime: {
      status: runtime.status.bind(runtime),
      logs: runtime.logs.bind(runtime),
      start: runtime.start.bind(runtime),
      stop: runtime.stop.bind(runtime),
      restart: runtime.restart.bind(runtime),
      restartIfBackendChanged: async () => (view.runtimeAllowed() ? runtime.restartIfBackendChanged() : null),
      cancelBackendRestart: runtime.cancelBackendRestart.bind(runtime),
    },
    diagnostics,
    checkpoints: {
      list: project.list.bind(project),
      create: project.create.bind(project),
      restore: project.restore.bind(project),
    },
  }
}

export type ToolServices = ReturnType<typeof createToolServices>
