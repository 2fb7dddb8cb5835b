/*
 * Builds a preview harness for tests over an offscreen window of the test desktop, with real
 * diagnostics and the browser request policy, and returns it with the parts a test needs to steer
 * it. The time limits are one object that starts at the patient value and that `limitCallsTo`
 * rewrites in place. The result is async-disposable, so `await using` closes everything when the
 * test's scope ends. A test reads a snapshot from the preview, and `refNamed` turns an element's
 * name into the ref in that text.
 */
import { TestSurroundings } from '../../../../platform/desktop/testing/test-surroundings.ts'
import { installBrowserRequestPolicy } from '../../../app/window/browser-request-policy.ts'
import { createDiagnosticsRecorder } from '../../../workspaces/diagnostics/diagnostics-recorder.ts'
import { createPreviewHarness } from '../preview-harness.ts'
import { PREVIEW_TIME_LIMITS, type PreviewTimeLimits } from '../preview-page.ts'

/** Enough for any call on an overloaded machine. */
export const PATIENT_MS = 120_000

/** The harness over a real offscreen window. */
export function openPreview(workspaceUrl: () => string, lastSourceChange = async () => 0) {
  // The test owns these surroundings and the desktop made from them; the returned dispose function
  // closes them.
  const around = new TestSurroundings()
  const desktop = around.desktop()
  const diagnostics = createDiagnosticsRecorder({})
  // A copy, because `limitCallsTo` overwrites its values and `PREVIEW_TIME_LIMITS` is shared by
  // whatever else imports it.
  const timeLimits = { ...PREVIEW_TIME_LIMITS }
  const limitCallsTo = (ms: number) => {
    for (const call of Object.keys(timeLimits) as (keyof PreviewTimeLimits)[]) timeLimits[call] = ms
  }
  // Runs before the harness is created, so that it receives the patient limits from the start. A
  // test that wants a timeout calls `limitCallsTo` later with a small number.
  limitCallsTo(PATIENT_MS)
  const preview = createPreviewHarness({
    workspaceUrl,
    lastSourceChange,
    diagnostics,
    timeLimits,
    createWindow: (options) => desktop.createOffscreenWindow(options),
    installRequestPolicy: installBrowserRequestPolicy,
  })
  return {
    around,
    limitCallsTo,
    preview,
    diagnostics,
    async [Symbol.asyncDispose]() {
      // The preview goes first, because its window was created by the desktop that `around`
      // supplies.
      await preview.close()
      await around.close()
    },
  }
}

/** The ref of the element with this name in a snapshot's text. */
export function refNamed(snapshot: string, name: string): string {
  // Matches an unindented line such as `- e12 button "Save"`, which gives `e12` for the name
  // `Save`. The name is escaped, so that brackets or dots in it are taken literally, and the
  // quotes around it make the whole name count: `Save` does not find `Save all`. When several
  // elements share the name, the first one wins.
  const ref = new RegExp(`^- (e\\d+) \\S+ "${RegExp.escape(name)}"`, 'm').exec(snapshot)?.[1]
  if (!ref) throw new Error(`No element is named "${name}" in:\n${snapshot}`)
  return ref
}
