/*
 * Builds the two services that replace or restyle an app's source, and keeps the stored source
 * state in step with them. They depend on each other: design packs work through the project, while
 * a reset of the project has to tell the design packs that their source is gone. The second link
 * is a callback that runs later, which lets both be constants.
 */
import type { AssistantService } from '../../assistant/assistant-service.ts'
import { DesignPackService } from '../../assistant/design/design-pack-service.ts'
import type { PreviewHarness } from '../../assistant/preview/preview-harness.ts'
import type { WorkspaceRecord } from '../../core/records/app-records.ts'
import type { AppLife } from '../../runtime/app-life.ts'
import type { RuntimeService } from '../../runtime/runtime-service.ts'
import { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import type { Audit } from '../diagnostics/audit.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

interface Needs {
  preview: PreviewHarness
  life: AppLife
  runtime: RuntimeService
  sourceWork: SourceWork
  diagnostics: DiagnosticsRecorder
  audit: Audit
  /**
   * A function, not a value, so that the assistant is looked up at the time of use; null means
   * there is none.
   */
  getAssistant(): AssistantService | null
}

/** Stores whether the app is still the blank template, and tells the page when that changes. */
export function setSourceState(
  { appRecord, sendEvent }: KernelContext,
  sourceState: WorkspaceRecord['sourceState'],
): boolean {
  // An unchanged state is neither written nor announced, and false tells the caller so. Otherwise
  // the event follows the write.
  if (appRecord.current.sourceState === sourceState) return false
  appRecord.change((registry, id) => registry.setSourceState(id, sourceState))
  sendEvent('workspaces-changed', {})
  return true
}

export function buildProject(
  context: KernelContext,
  { preview, life, runtime, sourceWork, diagnostics, audit, getAssistant }: Needs,
) {
  const { paths, record, registry, sendEvent, stopIn } = context
  const project = new ProjectLifecycle({
    paths,
    life,
    runtime,
    sourceWork,
    diagnostics,
    sendEvent,
    resetPreview: preview.reset,
    // `designPacks` is declared further down, so this must not be called while the project is
    // still being constructed. The design packs hear of the new source first, then the assistant
    // is reset if there is one.
    resetAssistant() {
      designPacks.sourceReplaced()
      return getAssistant()?.reset()
    },
    onSourceStateChange: (sourceState) => setSourceState(context, sourceState),
  })
  const designPacks: DesignPackService = new DesignPackService({
    workspaceDir: paths.sourceDir,
    workspaceId: record.localWorkspaceId,
    starterDir: registry.templateDir,
    project,
    life,
    runtime,
    registry,
    getAssistant,
    sendEvent,
    audit,
  })
  // Shares its shutdown phase with the assistant.
  stopIn('stop-assistant', () => designPacks.interrupt())
  return { project, designPacks }
}
