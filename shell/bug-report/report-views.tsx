/*
 * Draws the three faces of a bug report: the fields to fill in, the review of what will be sent
 * and the receipt. All data comes in through props. Only the fields write back, through the form's
 * edit, and its store then hands them the new text. Locking is decided by isLocked, so both fields
 * freeze together.
 */
import { CircleCheck } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import type { BugReportDraft, BugReportPreview } from '../../host/core/records/support-records.ts'
import { ScrollArea } from '../controls/scroll-area.tsx'
import { TextField } from '../controls/text-field.tsx'
import { isLocked, type ReportForm } from './report-form.ts'
import { receiptTexts, reportTexts, reviewTexts } from './texts.ts'

/** The person goes on writing after the error's words or their earlier draft. */
function placeCaretAtEnd(field: HTMLTextAreaElement | null): void {
  // This function stands outside the component so that it stays the same between renders. React
  // then calls it when the field appears and, with null, when it goes; an inline one would run on
  // each render and throw the caret to the end while the person types in the middle.
  field?.setSelectionRange(field.value.length, field.value.length)
}

export function DraftFields({ form, draft }: { form: ReportForm; draft: BugReportDraft }) {
  // Ties the label to the text area with an id that is unique on the page, so a click on the label
  // focuses the field.
  const id = useId()
  return (
    <>
      <div className="flex flex-col gap-1.5">
        <label htmlFor={id} className="text-[13px] font-medium">
          {reportTexts.description}
        </label>
        <textarea
          id={id}
          ref={placeCaretAtEnd}
          // biome-ignore lint/a11y/noAutofocus: the field appears after the dialog has placed its own focus
          autoFocus
          rows={6}
          maxLength={6000}
          placeholder={reportTexts.descriptionHint}
          value={draft.description}
          disabled={isLocked(form)}
          onChange={(event) => form.edit({ description: event.target.value })}
          className="w-full cursor-text resize-none rounded-lg border border-line bg-surface px-3 py-2 select-text disabled:bg-canvas disabled:text-soft"
        />
      </div>
      <TextField
        label={reportTexts.replyEmail}
        type="email"
        autoComplete="email"
        maxLength={254}
        value={draft.replyEmail}
        disabled={isLocked(form)}
        onChange={(event) => form.edit({ replyEmail: event.target.value })}
      />
      {form.pendingRetry && <p className="text-soft">{reportTexts.frozen}</p>}
    </>
  )
}

/**
 * Keeps the line breaks of what the person wrote, breaks overlong words and lets the text be
 * selected for copying.
 */
function Entry({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <dt className="text-[13px] font-medium">{title}</dt>
      <dd className="cursor-text wrap-anywhere whitespace-pre-wrap text-soft select-text">{children}</dd>
    </div>
  )
}

/**
 * Shows the host's preview and not the draft, so the person sees what the host has put together.
 * An empty string falls back to a text of its own: a review without a reply address reads Not
 * provided instead of leaving a gap.
 */
export function ReportReview({ review }: { review: BugReportPreview }) {
  return (
    <dl className="flex flex-col gap-4">
      <Entry title={reviewTexts.message}>{review.description || reviewTexts.noMessage}</Entry>
      <Entry title={reviewTexts.replyEmail}>{review.replyEmail || reviewTexts.noReplyEmail}</Entry>
      <Entry title={reviewTexts.details}>
        <pre className="font-mono text-xs leading-4.5 whitespace-pre-wrap">{review.details}</pre>
      </Entry>
      <Entry title={reviewTexts.supportFile}>
        <p>{reviewTexts.exactCopy}</p>
        <ScrollArea
          role="region"
          aria-label={reviewTexts.contents}
          className="mt-1.5 max-h-52 rounded-lg bg-hover/60"
        >
          <pre className="px-3 py-2 font-mono text-xs leading-4.5 text-ink">
            {review.supportFile || reviewTexts.noSupportFile}
          </pre>
        </ScrollArea>
      </Entry>
    </dl>
  )
}

/**
 * The reference can be selected, because the person may need to quote it later. The caller works
 * out canReply from the draft, and it decides which closing line is true: a reply by email, or the
 * advice to keep the reference.
 */
export function Receipt({ reference, canReply }: { reference: string; canReply: boolean }) {
  return (
    <div role="status" className="flex flex-col gap-1.5">
      <p className="flex items-center gap-2 font-medium">
        <CircleCheck size={18} aria-hidden className="text-good" />
        {receiptTexts.thanks}
      </p>
      <p className="cursor-text select-text">
        {receiptTexts.reference}
        <span className="font-mono text-[13px]">{reference}</span>
      </p>
      <p className="text-soft">{canReply ? receiptTexts.willReply : receiptTexts.cannotReply}</p>
    </div>
  )
}
