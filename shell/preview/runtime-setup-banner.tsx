/*
 * Shows the state of the runtime setup as a banner with an icon, a message and, where one applies,
 * a button. The status and the busy flag come from the shell's UI store; runtimeSetupMessage turns
 * the status into words and an action, and a click on the button runs prepareRuntime. The banner
 * keeps no state of its own, so it changes when the store does.
 */
import { CircleCheck, Play, RotateCw, TriangleAlert } from 'lucide-react'
import { ReportIssueButton } from '../bug-report/report-issue-button.tsx'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { Spinner } from '../controls/spinner.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { prepareRuntime, runtimeSetupMessage } from './runtime-setup.ts'
import { setupTexts } from './setup-texts.ts'

export function RuntimeSetupBanner() {
  const status = useShellUiStore((ui) => ui.runtimeSetupStatus)
  const busy = useShellUiStore((ui) => ui.runtimeSetupBusy)
  // Nothing is drawn before a status is known or once setup is ready, so the lookup below only
  // gets the other states.
  if (!status || status.state === 'ready') return null

  const { title, detail, action } = runtimeSetupMessage(status)
  // Drives the warning border, the triangle and the report button. Of the other states, verifying
  // gets a spinner and the rest, such as idle, the check mark.
  const degraded = status.state === 'degraded'
  return (
    <section
      aria-label={setupTexts.region}
      aria-live="polite"
      className={classes(
        'mx-2 mb-2 flex shrink-0 items-center gap-3 rounded-xl border bg-surface px-4 py-3',
        degraded ? 'border-warning' : 'border-line',
      )}
    >
      {degraded ? (
        <TriangleAlert size={18} aria-hidden className="shrink-0 text-warning" />
      ) : status.state === 'verifying' ? (
        <Spinner />
      ) : (
        <CircleCheck size={18} aria-hidden className="shrink-0 text-good" />
      )}
      <div className="min-w-0 flex-1 cursor-text select-text">
        <p className="font-medium">{title}</p>
        <p className="whitespace-pre-line text-soft">{detail}</p>
      </div>
      {action && (
        <Button size="sm" disabled={busy} onClick={prepareRuntime}>
          {action === 'setup' ? <Play size={14} aria-hidden /> : <RotateCw size={14} aria-hidden />}
          {action === 'setup' ? setupTexts.setUp : setupTexts.retry}
        </Button>
      )}
      {degraded && <ReportIssueButton issue={`${title}. ${detail}`} />}
    </section>
  )
}
