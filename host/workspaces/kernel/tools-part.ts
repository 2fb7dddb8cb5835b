/*
 * Builds the preview harness and the tool services of an app's assistant. The harness has to exist
 * first, because buildTools takes it among its needs. The approvals are made here, and the caller
 * and the tool services get the same instance, so both work on one set of them.
 */
import { installBrowserRequestPolicy } from '../../app/window/browser-request-policy.ts'
import { createPreviewHarness } from '../../assistant/preview/preview-harness.ts'
import { createConnectionApprovals } from '../../assistant/tools/connection-approvals.ts'
import type { SourceWork } from '../../runtime/source/source-work.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'
import { createToolServices, type ToolServicesNeeds } from './tool-services.ts'

interface PreviewNeeds {
  app: { url(): string }
  sourceWork: SourceWork
  diagnostics: DiagnosticsRecorder
}

/** The agent's own window on the app. It opens at the agent's first look. */
export function buildPreview(context: KernelContext, { app, sourceWork, diagnostics }: PreviewNeeds) {
  const preview = createPreviewHarness({
    workspaceUrl: app.url,
    // Asked anew at each call, through the source work that the runtime shares.
    lastSourceChange: () => sourceWork.run('lastSourceChange', context.paths.sourceDir),
    diagnostics,
    createWindow: context.createOffscreenWindow,
    installRequestPolicy: installBrowserRequestPolicy,
  })
  // This stage follows 'stop-assistant' and 'stop-app', so the harness outlasts the assistant that
  // looks through it.
  context.stopIn('close-preview', preview.close)
  return preview
}

export function buildTools(context: KernelContext, needs: Omit<ToolServicesNeeds, 'approvals'>) {
  const approvals = createConnectionApprovals((approval) =>
    context.sendEvent('agent-event', { type: 'approval', approval }),
  )
  return { approvals, toolServices: createToolServices(context, { ...needs, approvals }) }
}
