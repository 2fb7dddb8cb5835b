/*
 * Shows the running app in an iframe and covers it while it loads, or once it has failed or been
 * stopped. A supervisor holds the attempt and phase; events of the iframe and messages from its
 * page go to it, and its store drives what is drawn. A new attempt changes the iframe's key, so
 * React builds a fresh element instead of reusing the old one. Apart from that, a source change in
 * the shell store starts a check whether the page has missed it.
 */
import { type RefObject, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { shellApi } from '../bridge/bridge.ts'
import { toastFailure } from '../bridge/call-results.ts'
import { ReportIssueButton } from '../bug-report/report-issue-button.tsx'
import { Button } from '../controls/button.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { type FrameTarget, superviseFrame } from './frame-load.ts'
import { loadAnewIfMissed } from './missed-change.ts'
import { PreviewCard, PreviewProgress } from './preview-cards.tsx'
import { askPageState, hearFrame } from './preview-messages.ts'
import { previewTexts } from './texts.ts'

interface PreviewFrameProps extends FrameTarget {
  frame: RefObject<HTMLIFrameElement | null>
  timeoutMs: number
}

/**
 * Reads the store when called, not when rendered, because the supervisor keeps this one function
 * for its whole life.
 */
function cancelPicker() {
  const { elementPickerActive, cancelElementPicker } = useShellUiStore.getState()
  if (elementPickerActive) cancelElementPicker()
}

export function PreviewFrame({ frame, timeoutMs, ...target }: PreviewFrameProps) {
  // Made once per mount, so later changes to the target or timeout don't reach it. The parent
  // therefore puts app, revision and address into this component's key, and a new target mounts a
  // new supervisor.
  const [supervisor] = useState(() => superviseFrame(target, timeoutMs, cancelPicker))
  const { attempt, retries, phase } = useStore(supervisor.store)
  const change = useShellUiStore(({ sourceChange }) => sourceChange)
  // Time of mounting, used below as the earliest moment at which the page can have opened.
  const [framedAt] = useState(Date.now)

  useEffect(() => {
    supervisor.start()
    // The page's own `document` message can count as its arrival before the iframe's load event,
    // which waits for the page's resources too.
    const stopHearing = hearFrame(
      () => frame.current?.contentWindow,
      target.url,
      ({ kind }) => kind === 'document' && supervisor.documentArrived(),
    )
    // Listening ends before the supervisor is disposed of, so no late message reaches one that is
    // finished.
    return () => {
      stopHearing()
      supervisor.dispose()
    }
  }, [supervisor, frame, target.url])

  // Runs again when the phase changes, so a change that comes during loading is looked at as soon
  // as loading ends. The cleanup aborts the previous check; otherwise two loops could each reload
  // the frame.
  useEffect(() => {
    if (!change || phase === 'loading') return
    const replaced = new AbortController()
    const ask = async () => {
      // One that has never opened has nothing to say.
      const frameWindow = () => frame.current?.contentWindow
      // In the phases `failed` and `stopped` this gives null at once, without waiting for an
      // answer. The caller treats that like a page that hangs and reloads without regard to use.
      const page = phase === 'loaded' && (await askPageState(frameWindow, target.url, change.turnBeganAt))
      // Whatever it says, it is no older than its frame.
      return page ? { ...page, openedAt: Math.max(page.openedAt, framedAt) } : null
    }
    loadAnewIfMissed(change, ask, replaced.signal).catch(toastFailure)
    return () => replaced.abort()
  }, [change, phase, frame, target.url, framedAt])

  /** For the assistant; the person sees what happens to the app. */
  function report(message: string) {
    // A failed report is swallowed: the cover already tells the person what matters.
    shellApi()
      .reportDiag({ kind: 'runtime', level: 'error', message })
      .catch(() => {})
  }

  function crashed() {
    supervisor.crashed()
    report('The app’s page has crashed. It may have used too much memory.')
  }

  // Unlike a first crash, this is not followed by another attempt on its own, since the same page
  // would likely block the window again. The person has to press retry.
  function stopped() {
    supervisor.stopped()
    report(
      'The app’s page was stopped: it kept the window from responding. It may post messages, log to the console, open windows or take the focus thousands of times a second.',
    )
  }

  // Until then the iframe is inert and out of the tab order, so the keyboard can't reach a page
  // that lies under a cover.
  const loaded = phase === 'loaded'
  return (
    <>
      {/* biome-ignore lint/a11y/useIframeTitle: it would hang over the app as a tooltip. */}
      <iframe
        key={attempt}
        ref={frame}
        src={target.url}
        aria-label={previewTexts.frame}
        sandbox="allow-scripts allow-same-origin allow-forms"
        inert={!loaded}
        tabIndex={loaded ? 0 : -1}
        onLoad={() => supervisor.loaded(attempt)}
        // The window tells by these events. React hears them at a frame only on their way down.
        onErrorCapture={crashed}
        onAbortCapture={stopped}
        className="size-full bg-[Canvas]"
      />
      {phase === 'loading' && (
        <PreviewProgress text={retries === 0 ? previewTexts.opening : previewTexts.openingAgain} />
      )}
      {phase === 'stopped' && (
        <PreviewCard alert {...previewTexts.stopped}>
          <Button onClick={supervisor.retry}>{previewTexts.retry}</Button>
        </PreviewCard>
      )}
      {phase === 'failed' && (
        <PreviewCard alert {...previewTexts.unopened}>
          <Button onClick={supervisor.retry}>{previewTexts.retry}</Button>
          <ReportIssueButton size="default" issue={previewTexts.unopened.title} />
        </PreviewCard>
      )}
    </>
  )
}
