import { createAppPage } from './app-page.ts'
import { buildAssistant } from './assistant-part.ts'
import { buildCollaboration, type LaterServices } from './collaboration-part.ts'
import { buildConnections } from './connections-part.ts'
import { buildDiagnostics } from './diagnostics-part.ts'
import { buildFolders } from './folders-part.ts'
import type { KernelContext } from './kernel-context.ts'
import { appIsReady, buildAppLife, createAppOperations } from './life-part.ts'
import { buildModels } from './models-part.ts'
import { buildSystemPackages } from './packages-part.ts'
import { buildProject } from './project-part.ts'
import { buildRecovery, finishRecoveryImport, prepareRecovery } from './recovery-part.ts'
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
  const later: Partial<LaterServices> = {}
  const getAssistant = () => later.assistant ?? null
  await prepareRecovery(context)
  const { journal, diagnostics, audit } = buildDiagnostics(context)
  const { config, zen, reloadPreferences } = buildSettings(context, { diagnostics })
  const life = buildAppLife(context, {
    journal,
    diagnostics,
    endAssistantRun: (by) => getAssistant()?.endRun(by),
  })
  const { identity, collaboration, members } = await buildCollaboration(context, { diagnostics, life, later })
  const { connections, connectionBridge, turnWatch, onConnectionBound } = buildConnections(context, {
    config,
    journal,
    diagnostics,
    audit,
    life,
  })
  const { runtime, sourceWork } = await parts.buildRuntime(context, {
    journal,
    audit,
    collaboration,
    connectionBridge,
    life,
  })
  const { folderGrants, folderAccess, hostFolders } = await buildFolders(context, {
    config,
    runtime,
    audit,
    life,
  })
  const systemPackages = life.runtimeAllowed ? buildSystemPackages(context, { runtime, audit }) : null
  if (life.runtimeAllowed) {
    await runtime.prepareProject({ projectId: record.localWorkspaceId, signal: context.quitting })
    await finishRecoveryImport(context, { runtime, sourceWork, collaboration })
  }
  const recovery = life.runtimeAllowed
    ? await buildRecovery(context, {
        life,
        runtime,
        sourceWork,
        systemPackages,
        collaboration,
        journal,
        audit,
        getAssistant,
        interruptDesignChange: () => later.designPacks?.interrupt('recovery-point'),
        onPreferencesRestored: reloadPreferences,
      })
    : null
  const openingNotice = (await systemPackages?.settle(life)) ?? recovery?.takeNotice() ?? null
  const app = createAppOperations(life, collaboration)
  const preview = buildPreview(context, { app, sourceWork, diagnostics })
  const page = createAppPage(context, { life, sourceWork, preview, diagnostics })
  const { project, designPacks } = buildProject(context, {
    preview,
    life,
    runtime,
    sourceWork,
    diagnostics,
    audit,
    getAssistant,
  })
  const { approvals, toolServices } = buildTools(context, {
    runtime,
    diagnostics,
    project,
    life,
    preview,
    connections,
    folderGrants,
  })
  const models = buildModels(context, { config })
  const assistant = await buildAssistant(context, {
    life,
    models,
    toolServices,
    approvals,
    turnWatch,
    project,
    sourceWork,
    page,
    diagnostics,
  })
  // Where apps can't run, points can only be seen, exported and deleted.
  const activeRecovery = runtime.backendKind === 'unavailable' ? null : recovery
  const recoverySchedule =
    activeRecovery &&
    buildRecoverySchedule(context, { recovery: activeRecovery, runtime, assistant, diagnostics, life })
  Object.assign(later, {
    project,
    preview,
    designPacks,
    assistant,
    recovery: activeRecovery,
    recoverySchedule,
  })
  // Only now: the health checks of packages and of a restore have started the app before there was anyone to tell.
  life.onReady = () => appIsReady(life, { page, collaboration, connectionBridge, recoverySchedule })
  // The page has asked its server about the connection, and nothing else tells it.
  onConnectionBound(() => page.loadAnew('an account was connected'))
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
    life,
    collaboration,
    members,
    runtime,
    app,
    folderAccess,
    hostFolders,
    project,
    designPacks,
    preview,
    page,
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
