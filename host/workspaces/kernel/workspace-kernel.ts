import type { AssistantService } from '../../assistant/assistant-service.ts'
import { createAppOperations, createAppView } from './app-operations.ts'
import { buildAssistant } from './assistant-part.ts'
import { buildCollaboration } from './collaboration-part.ts'
import { buildDiagnostics } from './diagnostics-part.ts'
import { buildFolders } from './folders-part.ts'
import type { KernelContext } from './kernel-context.ts'
import { buildModels } from './models-part.ts'
import { buildSystemPackages, settleSystemPackages } from './packages-part.ts'
import { buildProject } from './project-part.ts'
import { buildRuntime } from './runtime-part.ts'
import { buildSettings } from './settings-part.ts'
import { buildPreview, buildTools } from './tools-part.ts'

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
  let assistant: AssistantService | null = null
  const getAssistant = () => assistant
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
  const { folderGrants, folderAccess, hostFolders } = await buildFolders(context, {
    config,
    runtime,
    audit,
    view,
    app,
  })
  if (view.runtimeAllowed()) await runtime.prepareProject({ projectId: record.localWorkspaceId })
  const systemPackages = view.runtimeAllowed() ? buildSystemPackages(context, { runtime, audit }) : null
  if (systemPackages) await settleSystemPackages(systemPackages, { runtime, audit })
  const preview = buildPreview(context, { app, view, diagnostics })
  const { project, designPacks } = buildProject(context, {
    preview,
    runtime,
    sourceWork,
    diagnostics,
    getAssistant,
  })
  const { approvals, toolServices } = buildTools(context, {
    runtime,
    diagnostics,
    project,
    view,
    preview,
    connections: null,
    folderGrants,
  })
  const models = buildModels(context, { config })
  assistant = await buildAssistant(context, {
    models,
    toolServices,
    approvals,
    project,
    sourceWork,
    diagnostics,
  })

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
    folderAccess,
    hostFolders,
    project,
    designPacks,
    preview,
    approvals,
    toolServices,
    models,
    assistant,
  }
}

/** Every service of the open app. */
export type WorkspaceKernel = Awaited<ReturnType<typeof buildKernel>>
