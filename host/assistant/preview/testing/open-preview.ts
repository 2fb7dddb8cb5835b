import { TestSurroundings } from '../../../../platform/desktop/testing/test-surroundings.ts'
import { installBrowserRequestPolicy } from '../../../app/window/browser-request-policy.ts'
import { createDiagnosticsRecorder } from '../../../workspaces/diagnostics/diagnostics-recorder.ts'
import { createPreviewHarness } from '../preview-harness.ts'

/** The harness over a real offscreen window. */
export function openPreview(workspaceUrl: () => string) {
  const around = new TestSurroundings()
  const desktop = around.desktop()
  const diagnostics = createDiagnosticsRecorder({})
  const preview = createPreviewHarness({
    workspaceUrl,
    diagnostics,
    createWindow: (options) => desktop.createOffscreenWindow(options),
    installRequestPolicy: installBrowserRequestPolicy,
  })
  return {
    around,
    preview,
    diagnostics,
    async [Symbol.asyncDispose]() {
      await preview.close()
      await around.close()
    },
  }
}

/** The ref of the element with this name in a snapshot's text. */
export function refNamed(snapshot: string, name: string): string {
  const ref = new RegExp(`^- (e\\d+) \\S+ "${RegExp.escape(name)}"`, 'm').exec(snapshot)?.[1]
  if (!ref) throw new Error(`No element is named "${name}" in:\n${snapshot}`)
  return ref
}
