import { createAppOperations, createAppView } from './app-operations.ts'
import { buildCollaboration } from './collaboration-part.ts'
import { buildDiagnostics } from './diagnostics-part.ts'
import type { KernelContext } from './kernel-context.ts'
import { buildModels } from './models-part.ts'
import { buildProject } from './project-part.ts'
import { buildRuntime } from './runtime-part.ts'
import { buildSettings } from './settings-part.ts'
import { createToolServices } from './tool-services.ts'

/** The parts that a test may replace. */
export interface KernelParts {
  buildRuntime: typeof buildRuntime
}

/**
 * Builds the services of one app. A part takes the context and the earlier services that it needs, and returns what
 * it built, so a wrong order doesn't compile. Where an earlier service must reach a later one, it gets a callback.
 */
export async function buildKernel(context: KernelContext, parts: KernelParts = { buildRuntime }) {
  const { record, paths, application } = context
  const { journal, diagnostics, audit } = buildDiagnostics(context)
  const { config, zen } = buildSettings(context, { diagnostics })
  const { identity, collaboration } = await buildCollaboration(context)
  const view = createAppView(context, { collaboration })
  const { runtime, sourceWork } = await parts.buildRuntime(context, {
    journal,
    diagnostics,
    audit,
    collaboration,
    view,
  })
  const app = createAppOperations({ runtime })
  if (view.runtimeAllowed()) await runtime.prepareProject({ projectId: record.localWorkspaceId })
  const { project, designPacks } = buildProject(context, { runtime, sourceWork, diagnostics })
  const toolServices = createToolServices({ paths, runtime, diagnostics, project, view })
  const models = buildModels(context, { config })

  return {
    application,
    record,
    paths,
    journal,
    diagnostics,
    audit,
    config,
    zen,
    identity,
    collaboration,
    view,
    runtime,
    app,
    project,
    designPacks,
    toolServices,
    models,
  }
}

/** Every service of the open app. */
export type WorkspaceKernel = Awaited<ReturnType<typeof buildKernel>>
