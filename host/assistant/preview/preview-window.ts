import type { BrowserSession, Desktop, OffscreenWindow } from '../../../platform/desktop/desktop.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import { sameOrigin } from './preview-page.ts'

const PREVIEW_VIEWPORT = { width: 1024, height: 768 }
const NAVIGATION_ABORTED = -3

export interface PreviewWindowOptions {
  /** Where the app answers; empty while it doesn't run. */
  workspaceUrl: () => string
  /** When the app's source was changed last, in milliseconds since 1970. */
  lastSourceChange: () => Promise<number>
  diagnostics: Pick<DiagnosticsRecorder, 'record'>
  viewport?: { width: number; height: number }
  createWindow: Desktop['createOffscreenWindow']
  installRequestPolicy: (options: {
    session: BrowserSession
    getAssignedUrl: () => string
    report: (message: string) => void
  }) => { allowFrameNavigation(url: string): boolean }
}

/** A window that shows only the app, reaches only the app and public hosts, and reports what it refuses. */
export async function openPreviewWindow(options: PreviewWindowOptions): Promise<OffscreenWindow> {
  const { workspaceUrl, diagnostics, viewport = PREVIEW_VIEWPORT } = options
  // The page of an app that restarts goes on asking for it, which is no attempt to reach anything else.
  let lastUrl = ''
  const assignedUrl = () => {
    lastUrl = workspaceUrl() || lastUrl
    return lastUrl
  }
  const report = (level: 'warn' | 'error', message: string, detail?: unknown) =>
    void diagnostics.record({ kind: 'preview', level, message, detail })

  const window = await options.createWindow({ ...viewport, backgroundColor: '#ffffff', muted: true })
  const policy = options.installRequestPolicy({
    session: window.session,
    getAssignedUrl: assignedUrl,
    report: (message) => report('warn', message),
  })
  window.setNavigationGuard(({ url, isMainFrame }) => {
    const allowed = isMainFrame ? sameOrigin(url, assignedUrl()) : policy.allowFrameNavigation(url)
    if (!allowed) report('warn', `Blocked preview navigation outside workspace: ${url}`)
    return allowed
  })
  window.onLoadFailed(({ code, description, url }) => {
    if (code !== NAVIGATION_ABORTED)
      report('error', `Preview failed to load: ${description || code}`, { code, url })
  })
  window.onRendererGone((details) => {
    report('error', 'Preview renderer process exited.', details)
    void window.destroy()
  })
  return window
}
