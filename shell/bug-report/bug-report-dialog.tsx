/*
 * Shows the bug report dialog while the shell's store says that it is open. Each opening creates a
 * form store, prepares the report and then draws one of three bodies from it: the draft fields,
 * the review or the receipt. The footer follows the same state, so body and buttons change
 * together. The views hold no state of the report themselves; they call the form's methods and are
 * drawn again from what it sets.
 */
import { Bug } from 'lucide-react'
import { useEffect } from 'react'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogTitle } from '../controls/dialog.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { canSend, createReportForm, offersManualWays, type ReportForm } from './report-form.ts'
import { DraftFields, Receipt, ReportReview } from './report-views.tsx'
import { discardTexts, receiptTexts, reportTexts, reviewTexts } from './texts.ts'

/**
 * Reads the store at the moment of the click, so nothing here has to subscribe to it.
 */
const close = () => useShellUiStore.getState().setBugReportOpen(false)

function Contents({ form }: { form: ReportForm }) {
  const { report, review, alert } = form
  // No report together with an alert means that preparing has failed. OpenReport shows the alert,
  // so the line about preparing must go.
  if (!report)
    return alert ? null : (
      <p role="status" className="text-soft">
        {reportTexts.preparing}
      </p>
    )
  // The receipt comes before the review and the draft, because a report that has arrived can no
  // longer be changed. A reply address of blanks alone counts as none.
  if (report.receipt)
    return <Receipt reference={report.receipt} canReply={report.draft.replyEmail.trim() !== ''} />
  return review ? <ReportReview review={review} /> : <DraftFields form={form} draft={report.draft} />
}

/**
 * Keeping only takes the question away. Discarding goes through startAnew, whose fresh report also
 * resets confirmDiscard; if it fails, the question stays and can be answered again.
 */
function DiscardQuestion({ form }: { form: ReportForm }) {
  return (
    <div role="alert" className="flex flex-col gap-1 rounded-xl border border-line p-4">
      <p className="font-medium">{discardTexts.question}</p>
      {form.pendingRetry && <p className="text-soft">{discardTexts.maybeReceived}</p>}
      <div className="mt-2 flex gap-2">
        <Button
          autoFocus
          variant="outline"
          size="sm"
          disabled={form.busy}
          onClick={() => form.askToDiscard(false)}
        >
          {discardTexts.keep}
        </Button>
        <Button variant="destructive" size="sm" disabled={form.busy} onClick={form.startAnew}>
          {discardTexts.discard}
        </Button>
      </div>
    </div>
  )
}

function Footer({ form }: { form: ReportForm }) {
  const { report, review, busy, pendingRetry } = form
  // After a receipt there is nothing left to send, review or discard, so the choice is a new
  // report or closing.
  if (report?.receipt) {
    return (
      <>
        <Button variant="outline" disabled={busy} onClick={form.startAnew}>
          {receiptTexts.another}
        </Button>
        <Button autoFocus onClick={close}>
          {receiptTexts.done}
        </Button>
      </>
    )
  }
  // Send stays in place during the review, so the person needn't go back first. While a retry is
  // pending the same button reads Retry, and it works although the fields are locked, since
  // canSend doesn't look at pendingRetry.
  return (
    <>
      <p className="mb-1 w-full text-[13px] text-soft">{reportTexts.attachment}</p>
      {report && !review && (
        <Button variant="link" className="mr-auto -ml-3.5" disabled={busy} onClick={form.showReview}>
          {reviewTexts.title}
        </Button>
      )}
      {review ? (
        <Button variant="outline" disabled={busy} onClick={form.leaveReview}>
          {reviewTexts.back}
        </Button>
      ) : (
        <Button variant="outline" disabled={busy || !report} onClick={() => form.askToDiscard(true)}>
          {discardTexts.discard}
        </Button>
      )}
      <Button disabled={!canSend(form)} onClick={form.send}>
        {busy ? reportTexts.busy : pendingRetry ? reportTexts.retry : reportTexts.send}
      </Button>
    </>
  )
}

function OpenReport({ issue }: { issue?: string }) {
  const form = useOwnStore(() => createReportForm(issue))
  const { prepare, report, busy } = form
  // The void keeps the promise from being returned to React, which expects a cleanup function or
  // nothing. The form's updates leave prepare itself unchanged, so typing doesn't prepare the
  // report again.
  useEffect(() => void prepare(), [prepare])
  return (
    <Dialog open locked={busy} onOpenChange={close} className="max-w-xl">
      <DialogTitle className="flex items-center gap-2 px-6 pt-6 text-lg">
        <Bug size={18} aria-hidden />
        {form.review ? reviewTexts.title : reportTexts.title}
      </DialogTitle>
      <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-6 py-4">
        <Contents form={form} />
        {report?.storageWarning && (
          <p role="status" className="text-[13px] text-soft">
            {report.storageWarning}
          </p>
        )}
        <Alert text={form.alert} />
        {form.notice && <p role="status">{form.notice}</p>}
        {offersManualWays(form) && (
          <div className="flex gap-2">
            <Button variant="outline" size="sm" disabled={busy} onClick={form.copy}>
              {reportTexts.copy}
            </Button>
            <Button variant="outline" size="sm" disabled={busy} onClick={form.exportSupportFile}>
              {reportTexts.export}
            </Button>
          </div>
        )}
        {form.confirmDiscard && <DiscardQuestion form={form} />}
      </div>
      <footer className="flex flex-wrap items-center justify-end gap-2 border-t border-line px-6 py-4">
        <Footer form={form} />
      </footer>
    </Dialog>
  )
}

/** Each opening, and each new issue, gets a form of its own: a late answer to an earlier one reaches nobody. */
export function BugReportDialog() {
  const open = useShellUiStore((ui) => ui.bugReportOpen)
  const issue = useShellUiStore((ui) => ui.bugReportIssue)
  // A changed key makes React drop the old form and mount a new one, which is what ties a form to
  // a single issue.
  return open ? <OpenReport key={issue} issue={issue} /> : null
}
