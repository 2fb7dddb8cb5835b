import { DesignPackService } from '../../assistant/design/design-pack-service.ts'
import { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import { createToolServices } from './tool-services.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

export function projectPart(kernel: WorkspaceKernel): void {
  const { paths, runtime, diagnostics, sendEvent, options } = kernel
  kernel.project = new ProjectLifecycle({
    paths,
    runtime,
    sourceWork: kernel.sourceWork,
    diagnostics,
    sendEvent,
    onSourceStateChange: (sourceState) => kernel.sourceStateChanged(sourceState),
  })
  kernel.designPacks = new DesignPackService({
    workspaceDir: paths.sourceDir,
    workspaceId: kernel.record.localWorkspaceId,
    starterDir: options.registry.templateDir,
    project: kernel.project,
    runtime,
    registry: options.registry,
    sendEvent,
  })
  kernel.toolServices = createToolServices(kernel)
}
