/*
 * Composes the preview: the app's frame, the cover that explains its absence, the hint while
 * pointing and the veil while the assistant works. State comes from the shell, workspace and chat
 * stores; `previewCover` reduces it to one cover, and the markup draws that one. The pane owns the
 * ref to the iframe and shares it with the frame component, the message listener and the picker
 * sender. These read it at the moment of use, so they go on working when a retry swaps the iframe.
 */
import { useEffect, useRef, useState } from 'react'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { ReportIssueButton } from '../bug-report/report-issue-button.tsx'
import { useChatStore } from '../chat/chat-store.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { focusHome } from '../controls/focus-home.ts'
import { useOwnStore } from '../controls/use-own-store.ts'
import { MorphLoader } from '../morph/morph-loader.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { PreviewCard, PreviewProgress } from './preview-cards.tsx'
import { bringUpApp, previewCover } from './preview-cover.ts'
import { PreviewFrame } from './preview-frame.tsx'
import { followPreview, pickerSender } from './preview-messages.ts'
import { previewTexts } from './texts.ts'

interface PreviewPaneProps {
  /** Beside the chat the app has an edge of its own; in zen mode it fills the window. */
  framed: boolean
  /**
   * In milliseconds, for one attempt at loading; the frame's supervisor gets it as its timeout.
   */
  initialLoadTimeoutMs?: number
}

export function PreviewPane({ framed, initialLoadTimeoutMs = 30_000 }: PreviewPaneProps) {
  const { iframeUrl, iframeRevision, runtimeStatus, runtimeSetupStatus, elementPickerActive } =
    useShellUiStore()
  const { activeId, switching, switchStep } = useWorkspaceStore()
  const running = useChatStore((chat) => chat.running)
  const action = useOwnStore(createAsyncAction)
  const frame = useRef<HTMLIFrameElement>(null)
  // Kept in state because the sender remembers the last address and whether a pick was started. A
  // new one on each render would forget both and could not cancel a pick.
  const [sendPicker] = useState(() => pickerSender(() => frame.current?.contentWindow))

  // Subscribes anew when the address or the app changes, as the listener is bound to the origin of
  // one and saves files for the other. The returned function removes the old listener first.
  useEffect(
    () => followPreview(() => frame.current?.contentWindow, iframeUrl, activeId),
    [iframeUrl, activeId],
  )
  // On mounting with no pick this sends nothing, for the sender tells a page to cancel only after
  // it has told it to start.
  useEffect(() => sendPicker(iframeUrl, elementPickerActive), [sendPicker, iframeUrl, elementPickerActive])
  useEffect(() => {
    // A click on the element leaves the focus in the app, which would take the keys meant for this page.
    if (!elementPickerActive && document.activeElement === frame.current) focusHome()
  }, [elementPickerActive])

  // The veil gives way while the person is pointing, since they must see the app to choose an
  // element. Then `previewCover` is also told that nothing is morphing, so a restart shows its
  // progress text instead.
  const morphing = running && !elementPickerActive
  const cover = previewCover({
    runtime: runtimeStatus,
    setup: runtimeSetupStatus,
    acting: action.busy,
    switching,
    switchStep,
    morphing,
  })

  // Starts a stopped app and restarts a crashed one. The store is updated from the answer, and
  // left alone if the call yields no status.
  async function bringUp() {
    // A second click while the first call runs does nothing.
    if (action.busy) return
    const status = await action.run(bringUpApp)
    if (status) useShellUiStore.getState().setRuntimeStatus(status)
  }

  // Order matters in this markup: covers come after the frame and so lie over it. The frame exists
  // only while the app is live and no switch is under way, and its key discards the page whenever
  // app, revision or address changes; raising the revision is thus how a reload happens. The
  // veil's element stays mounted even when idle, so its blur can fade in and out, and it ignores
  // the pointer so that covers beneath stay clickable.
  return (
    <section
      aria-label={previewTexts.label}
      className={classes(
        'relative size-full overflow-hidden bg-surface',
        framed && 'rounded-xl border border-line',
      )}
    >
      {activeId !== null && !switching && runtimeStatus.state === 'live' && iframeUrl !== '' && (
        <PreviewFrame
          key={`${activeId} ${iframeRevision} ${iframeUrl}`}
          frame={frame}
          workspaceId={activeId}
          url={iframeUrl}
          revision={iframeRevision}
          timeoutMs={initialLoadTimeoutMs}
        />
      )}
      {cover.kind === 'progress' && <PreviewProgress text={cover.text} />}
      {cover.kind === 'blocked' && <PreviewCard {...previewTexts.blocked} />}
      {cover.kind === 'crashed' && (
        <PreviewCard alert title={previewTexts.crashed.title} text={cover.text}>
          <Button onClick={bringUp}>{previewTexts.retry}</Button>
          <ReportIssueButton
            size="default"
            issue={[previewTexts.crashed.title, runtimeStatus.error].filter(Boolean).join(': ')}
          />
        </PreviewCard>
      )}
      {cover.kind === 'paused' && (
        <PreviewCard {...previewTexts.paused}>
          <Button onClick={bringUp}>{previewTexts.start}</Button>
        </PreviewCard>
      )}
      {elementPickerActive && (
        <p className="pointer-events-none absolute top-3 left-1/2 w-max max-w-[calc(100%-1.5rem)] -translate-x-1/2 animate-appear rounded-full bg-ink px-3.5 py-1.5 text-center text-[13px] text-reverse shadow-lift">
          {previewTexts.pointing}
        </p>
      )}
      <div
        {...(morphing ? { role: 'status', 'aria-label': previewTexts.morphing } : {})}
        className={classes(
          'pointer-events-none absolute inset-0 grid place-items-center transition-[backdrop-filter] duration-200',
          morphing && 'backdrop-blur-[6px] backdrop-brightness-70',
        )}
      >
        {morphing && <MorphLoader className="size-32" />}
      </div>
    </section>
  )
}
