/*
 * Builds the assistant of one workspace from services made elsewhere and returns it once it is
 * initialized. The assistant and its tools share one runtime, the one in `toolServices`. What it
 * needs to know or cause outside itself goes through callbacks: a signature of the source, the
 * mark that the source has been shaped, and the page's reaction to a turn that changed it.
 */
import { AssistantService } from '../../assistant/assistant-service.ts'
import { createHarness } from '../../assistant/harness/create-harness.ts'
import type { ModelAccess } from '../../assistant/models/model-access.ts'
import type { ConnectionApprovals } from '../../assistant/tools/connection-approvals.ts'
import type { ToolServices } from '../../assistant/tools/tool-services.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { AppPage } from './app-page.ts'
import type { TurnWatch } from './connections-part.ts'
import type { KernelContext } from './kernel-context.ts'
import { setSourceState } from './project-part.ts'

interface Needs {
  life: AppLife
  models: ModelAccess
  toolServices: ToolServices
  approvals: ConnectionApprovals
  turnWatch: TurnWatch
  project: ProjectLifecycle
  sourceWork: SourceWork
  page: AppPage
  diagnostics: DiagnosticsRecorder
}

export async function buildAssistant(context: KernelContext, needs: Needs): Promise<AssistantService> {
  const { paths, modelService, sendEvent, stopIn } = context
  const { life, models, toolServices, approvals, turnWatch, project, sourceWork, page, diagnostics } = needs
  const assistant = new AssistantService({
    paths,
    models,
    // Called per conversation, with that conversation's own `emit`, while the model service and
    // the tools are the same for each harness.
    createHarness: (conversation, emit) => createHarness({ modelService, toolServices }, conversation, emit),
    runtime: toolServices.runtime,
    project,
    turnWatch,
    approvals,
    diagnostics,
    sendEvent,
    appReleased: () => life.releasedForPrompt(),
    sourceSignature: () => sourceWork.run('turnSignature', paths.sourceDir),
    onSourceChanged: () => setSourceState(context, 'shaped'),
    showChangedSource: page.turnHasChangedSource,
  })
  // Registered before `initialize`, so that the disposal is already in place if initializing fails
  // or the workspace stops meanwhile.
  stopIn('stop-assistant', () => assistant.dispose())
  await assistant.initialize()
  return assistant
}
