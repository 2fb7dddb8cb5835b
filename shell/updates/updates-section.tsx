/*
 * Draws the settings section for updates from the shared store: installed version, status lines,
 * progress, messages, controls and release notes. A click goes to the host through `act` or
 * `setAutomaticDownload`, and the new status comes back through the store and redraws the section.
 * Only whether the notes are open is kept locally. In the state `disabled` a link to the download
 * page takes the place of the controls.
 */
import { ExternalLink } from 'lucide-react'
import { useState } from 'react'
import type { UpdateStatus } from '../../host/core/records/support-records.ts'
import { Button, buttonClass } from '../controls/button.tsx'
import { DisclosureToggle } from '../controls/disclosure.tsx'
import { downloadPage, updateTexts } from './texts.ts'
import { useUpdateStore } from './update-store.ts'
import { act, isBusy, setAutomaticDownload, statusLines, updateButtons } from './update-view.ts'

/**
 * The same number is announced as the value and used as the width, so it has to lie between 0 and
 * 100.
 */
function Progress({ percent }: { percent: number }) {
  return (
    <div
      role="progressbar"
      aria-label={updateTexts.progress}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className="my-1 h-1.5 overflow-hidden rounded-full bg-line"
    >
      <div className="h-full bg-ink transition-[width]" style={{ width: `${percent}%` }} />
    </div>
  )
}

/**
 * The checkbox follows the stored status: a click only sends the wish to the host, and the tick
 * moves when an answer or event brings the new value. A call that fails therefore leaves it as it
 * was. The buttons are keyed by action, which works because no action appears twice in the list.
 */
function Controls({ status }: { status: UpdateStatus }) {
  return (
    <>
      <div className="flex flex-col gap-1">
        <label className="flex w-fit items-center gap-2.5 font-medium has-disabled:text-soft">
          <input
            type="checkbox"
            checked={status.automaticDownload}
            disabled={isBusy(status) || status.restartRequired}
            onChange={(event) => setAutomaticDownload(event.target.checked)}
            className="size-4 accent-ink"
          />
          {updateTexts.automatic}
        </label>
        <p className="text-[13px] text-soft">{updateTexts.note}</p>
      </div>
      <div className="flex flex-wrap gap-2">
        {updateButtons(status).map(({ label, action, primary, disabled }) => (
          <Button
            key={action}
            variant={primary ? 'default' : 'outline'}
            disabled={disabled}
            onClick={() => act(action)}
          >
            {label}
          </Button>
        ))}
      </div>
    </>
  )
}

/**
 * React renders the notes as plain text, so markup in them shows literally, and
 * `whitespace-pre-wrap` keeps their line breaks. They start closed at each mount.
 */
function ReleaseNotes({ text }: { text: string }) {
  const [open, setOpen] = useState(false)
  return (
    <div>
      <DisclosureToggle label={updateTexts.notes} open={open} onToggle={() => setOpen(!open)} />
      {open && <p className="mt-1 cursor-text wrap-anywhere whitespace-pre-wrap select-text">{text}</p>}
    </div>
  )
}

export function UpdatesSection() {
  const { status, error } = useUpdateStore()
  // Before the first answer or event there is nothing to draw; all that follows can rely on a
  // status.
  if (!status)
    return (
      <p role="status" className="text-soft">
        {updateTexts.loading}
      </p>
    )
  // While `progress` is still missing it counts as 0, and it is rounded as in `statusLines`, so
  // the bar and the text show the same number.
  const { state, currentVersion, progress, lastChecked, releaseNotes } = status
  // The error of a failed call hides the message of the status until the next status clears it.
  const message = error ?? status.message
  return (
    <section className="flex flex-col gap-5">
      <div className="flex flex-col gap-1 rounded-xl border border-line p-4">
        <p>
          {updateTexts.installed}
          <strong className="font-semibold">{currentVersion}</strong>
        </p>
        <div aria-live="polite" className="flex flex-col gap-1">
          {statusLines(status).map((line) => (
            <p key={line}>{line}</p>
          ))}
          {state === 'downloading' && <Progress percent={Math.round(progress ?? 0)} />}
          {message && (
            <p role="status" className={error || state === 'error' ? 'text-danger' : 'text-soft'}>
              {message}
            </p>
          )}
          {lastChecked && <p className="text-[13px] text-soft">{updateTexts.lastChecked(lastChecked)}</p>}
        </div>
      </div>
      {state === 'disabled' ? (
        <a
          href={downloadPage}
          target="_blank"
          rel="noopener"
          className={buttonClass({ variant: 'outline' }, 'self-start')}
        >
          {updateTexts.downloadQuorlin}
          <ExternalLink size={14} aria-hidden />
        </a>
      ) : (
        <Controls status={status} />
      )}
      {releaseNotes && <ReleaseNotes text={releaseNotes} />}
    </section>
  )
}
