import { SerialQueue } from '../../core/async/serial-queue.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError } from '../../core/coded-error.ts'
import { reportingFailure, type ToolResult } from '../tools/guest-tool.ts'
import type { PreviewArgs } from '../tools/preview-tool.ts'
import { PREVIEW_ACTIONS } from './preview-actions.ts'
import { PreviewPage, type PreviewTimeLimits } from './preview-page.ts'
import { openPreviewWindow, type PreviewWindowOptions } from './preview-window.ts'

/** The agent's own view of the running app: one offscreen window, opened when first needed. */
export interface PreviewHarness {
  /**
   * Never rejects: a failure is an error result. What is newer in the source than `changedAt`, in milliseconds since 1970, was
   * written by the app itself.
   */
  run(args: PreviewArgs, signal?: AbortSignal, options?: { changedAt?: number }): Promise<ToolResult>
  /** The app has started anew. */
  reload(): Promise<void>
  /** Destroys the window; the next action opens another. */
  reset(): Promise<void>
  close(): Promise<void>
}

function notAllowed(url: string): string {
  return `Preview target URL is not allowed: ${url}`
}

export function createPreviewHarness(
  options: PreviewWindowOptions & { timeLimits?: PreviewTimeLimits },
): PreviewHarness {
  const { workspaceUrl, lastSourceChange, diagnostics } = options
  // Opening and destroying take turns, so that a window that is just opening is never left behind.
  const windowChanges = new SerialQueue()
  let page: PreviewPage | null = null
  let closed = false

  const livePage = () => (page?.window.destroyed ? null : page)

  async function loadedPage(): Promise<PreviewPage> {
    const url = workspaceUrl()
    if (!URL.canParse(url)) throw new Error(notAllowed(url))
    await livePage()?.destroyIfHung()
    const current = await windowChanges.run(async () => {
      if (closed) throw new CodedError('WINDOW_CLOSED', 'The preview is closed')
      page = livePage() ?? new PreviewPage(await openPreviewWindow(options), options.timeLimits)
      return page
    })
    await current.ensurePreviewLoaded(url)
    return current
  }

  const reset = () => windowChanges.run(async () => page?.window.destroy())

  async function reload(): Promise<void> {
    await livePage()?.destroyIfHung()
    const current = livePage()
    if (!current) return
    const url = workspaceUrl()
    if (!URL.canParse(url)) {
      diagnostics.record({
        kind: 'preview',
        level: 'warn',
        message: `Preview reload failed: ${notAllowed(url)}`,
      })
      return reset()
    }
    await current.load(url).catch(() => {
      // The window records a failed load, and the next action loads again.
    })
  }

  /**
   * After an error, a page can miss what is changed later. So each change is looked at in a new one, unless the agent
   * has used a sound page since: it may have opened what it now wants to see.
   */
  async function showChangedSource(changedAt: number): Promise<void> {
    const current = livePage()
    if (!current || !workspaceUrl() || changedAt < current.shownAt) return
    if ((await lastSourceChange()) > current.shownAt) await reload()
  }

  async function act(args: PreviewArgs, changedAt: number, signal?: AbortSignal): Promise<ToolResult> {
    const { action = 'snapshot' } = args
    const calledAt = Date.now()
    if (action === 'snapshot') await showChangedSource(changedAt)
    const result = await PREVIEW_ACTIONS[action](args, {
      loadedPage,
      refs: () => livePage()?.refs ?? new Map(),
      signal,
    })
    const current = livePage()
    const hasChanges = action === 'snapshot' || (action !== 'wait' && !current?.window.failed)
    if (current && hasChanges) current.shownAt = Math.max(current.shownAt, calledAt)
    return result
  }

  return {
    run: (args, signal, { changedAt = -Infinity } = {}) =>
      reportingFailure(`preview.${args.action ?? 'snapshot'}`, () =>
        untilAborted(act(args, changedAt, signal), signal),
      ),
    reload,
    reset,

    close() {
      closed = true
      return reset()
    },
  }
}
