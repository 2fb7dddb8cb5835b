import type { AssistantService } from '../../assistant/assistant-service.ts'
import type { DesignPackService } from '../../assistant/design/design-pack-service.ts'
import type { RecoveryService } from '../../recovery/recovery-service.ts'
import { createAppOperations, createAppView } from './app-operations.ts'
import { buildAssistant } from './assistant-part.ts'
import { buildCollaboration, type LaterServices } from './collaboration-part.ts'
import { buildConnections } from './connections-part.ts'
import { buildDiagnostics } from './diagnostics-part.ts'
import { buildFolders } from './folders-part.ts'
import type { KernelContext } from './kernel-context.ts'
import { buildModels } from './models-part.ts'
import { buildSystemPackages, settleSystemPackages } from './packages-part.ts'
import { buildProject } from './project-part.ts'
import { buildRecovery, finishRecoveryImport, prepareInterruptedRestore } from './recovery-part.ts'
import { buildRecoverySchedule } from './recovery-schedule-part.ts'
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
  let designs: DesignPackService | null = null
  let recovery: RecoveryService | null = null
  const getAssistant = () => assistant
  await prepareInterruptedRestore(context)
  const { journal, diagnostics, audit } = buildDiagnostics(context)
  const { config, zen, reloadPreferences } = buildSettings(context, { diagnostics })
  const { identity, collaboration, members } = await buildCollaboration(context, {
    diagnostics,
    later: (): LaterServices => ({ view, runtime, project, preview, assistant, recovery, recoverySchedule }),
  })
  const view = createAppView(context, { collaboration })
  const { connections, connectionBridge, turnWatch } = buildConnections(context, {
    config,
    journal,
    diagnostics,
    audit,
    view,
  })
  const { runtime, sourceWork } = await parts.buildRuntime(context, {
    journal,
    diagnostics,
    audit,
    collaboration,
    connectionBridge,
    view,
    assertStartAllowed: () => recovery?.assertRuntimeStartAllowed(),
  })
  const app = createAppOperations({ runtime, collaboration })
  const { folderGrants, folderAccess, hostFolders } = await buildFolders(context, {
    config,
    runtime,
    audit,
    view,
    app,
  })
  const systemPackages = view.runtimeAllowed() ? buildSystemPackages(context, { runtime, audit }) : null
  if (view.runtimeAllowed()) {
    await runtime.prepareProject({ projectId: record.localWorkspaceId })
    await finishRecoveryImport(context, { runtime, sourceWork, collaboration })
    recovery = await buildRecovery(context, {
      runtime,
      sourceWork,
      systemPackages,
      collaboration,
      journal,
      audit,
      view,
      getAssistant,
      interruptDesignChange: () => designs?.interrupt('recovery-point'),
      onPreferencesRestored: reloadPreferences,
    })
  }
  const openingNotice =
    systemPackages && (await settleSystemPackages(context, systemPackages, { runtime, audit }))
  const preview = buildPreview(context, { app, view, diagnostics })
  const { project, designPacks } = buildProject(context, {
    preview,
    runtime,
    sourceWork,
    diagnostics,
    audit,
    getAssistant,
  })
  designs = designPacks
  const { approvals, toolServices } = buildTools(context, {
    runtime,
    diagnostics,
    project,
    view,
    preview,
    connections,
    folderGrants,
  })
  const models = buildModels(context, { config })
  assistant = await buildAssistant(context, {
    models,
    toolServices,
    approvals,
    turnWatch,
    project,
    sourceWork,
    diagnostics,
  })
  const recoverySchedule =
    recovery && buildRecoverySchedule(context, { recovery, runtime, assistant, diagnostics, view })
  // Only now: the health checks of packages and of a restore start the app before `later` has its services.
  view.onAppReady(() => collaboration.connectAppBridge())
  collaboration.startAuthorityRefresh()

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
    members,
    view,
    runtime,
    app,
    folderAccess,
    hostFolders,
    project,
    designPacks,
    preview,
    connections,
    approvals,
    toolServices,
    models,
    assistant,
    recovery,
    recoverySchedule,
    openingNotice,
  }
}

/** Every service of the open app. */
export type WorkspaceKernel = Awaited<ReturnType<typeof buildKernel>>
