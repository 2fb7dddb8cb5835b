/*
 * Holds the state and the steps of one bug report form. Preparing fetches the report from the
 * host; edits change it here first and are then saved there. Sending, reviewing, copying,
 * exporting and starting anew share one action, whose busy flag is copied into the form and keeps
 * them from overlapping. What the host answers is merged into the report, and the views are drawn
 * from that.
 */
import { createStore, type StoreApi } from 'zustand/vanilla'
import type {
  BugReportDraft,
  BugReportPreview,
  BugReportState,
} from '../../host/core/records/support-records.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { shellApi } from '../bridge/bridge.ts'
import { unwrapResult } from '../bridge/call-results.ts'
import { reportTexts } from './texts.ts'

export interface ReportForm {
  /** Null while it is being prepared. */
  report: BugReportState | null
  /**
   * The host's preview of what would be sent. While it is set, the dialog shows it in place of the
   * fields.
   */
  review: BugReportPreview | null
  /** A send waits for its receipt: the host will send the same contents again. */
  pendingRetry: boolean
  confirmDiscard: boolean
  busy: boolean
  alert: string
  notice: string
  prepare(): Promise<void>
  edit(change: Partial<BugReportDraft>): Promise<void>
  showReview(): Promise<void>
  leaveReview(): void
  send(): Promise<void>
  copy(): Promise<void>
  exportSupportFile(): Promise<void>
  askToDiscard(asking: boolean): void
  startAnew(): Promise<void>
}

/**
 * The text must not change while a send is under way or unconfirmed, or the screen would differ
 * from what was sent.
 */
export const isLocked = ({ busy, pendingRetry, report }: ReportForm) =>
  busy || pendingRetry || Boolean(report?.receipt)

export const canSend = ({ busy, report }: ReportForm) => !busy && Boolean(report?.draft.description.trim())

/**
 * Copying and exporting are a way out when something has gone wrong. They need a report to work
 * on, and are pointless once there is a receipt.
 */
export const offersManualWays = ({ alert, pendingRetry, report }: ReportForm) =>
  (alert !== '' || pendingRetry) && report !== null && !report.receipt

/**
 * A send left unconfirmed by an earlier opening comes back as a retry: pending that isn't null,
 * with no receipt, gives true. With a receipt it gives false.
 */
const opened = (report: BugReportState) => ({
  report,
  review: null,
  pendingRetry: report.pending !== null && !report.receipt,
  confirmDiscard: false,
  notice: '',
})

/** One opening of the dialog. The report itself lives in the host, so the next opening finds it again. */
export function createReportForm(issue?: string): StoreApi<ReportForm> {
  const action = createAsyncAction()
  const { run } = action.getState()
  const prepared = async () => unwrapResult(await shellApi().bugReportPrepare(issue))

  return createStore<ReportForm>()((set, get) => {
    action.subscribe(({ busy }) => set({ busy }))
    const change = (fields: Partial<BugReportState>) =>
      set(({ report }) => ({ report: report && { ...report, ...fields } }))
    // Wraps the steps that need a report. The state is read at the time of the call, so a second
    // click during a running step returns at once. An old alert is cleared before the step starts.
    const withReport = (step: (report: BugReportState) => Promise<void>) => async () => {
      const { report, busy } = get()
      if (!report || busy) return
      set({ alert: '' })
      await step(report)
    }

    return {
      report: null,
      review: null,
      pendingRetry: false,
      confirmDiscard: false,
      busy: false,
      alert: '',
      notice: '',

      prepare: () =>
        prepared().then(
          (report) => set(opened(report)),
          () => set({ alert: reportTexts.unprepared }),
        ),

      async edit(fields) {
        const { report } = get()
        if (!report || isLocked(get())) return
        const draft = { ...report.draft, ...fields }
        // The new text goes into the store before the save is awaited, so typing shows at once and
        // is kept when the save fails.
        change({ draft })
        try {
          const answer = await shellApi().bugReportSave(draft)
          if (answer.ok) change(answer.value)
          else set({ alert: answer.message })
        } catch {
          set({ alert: reportTexts.unsaved })
        }
      },

      showReview: withReport(async ({ draft }) => {
        const answer = await run(() => shellApi().bugReportReview(draft))
        if (answer) set({ review: answer.report })
      }),
      leaveReview: () => set({ review: null }),

      send: withReport(async ({ draft }) => {
        set({ notice: '' })
        const result = await run(() => shellApi().bugReportSubmit(draft))
        // Without an answer nobody knows whether the report has gone out.
        if (!result) return set({ pendingRetry: true })
        // The warning is taken over before the outcome is looked at, since it can come with an
        // error as well as with a receipt.
        change({ storageWarning: result.storageWarning })
        // The host says whether the failed report may still count as sent: pending true keeps the
        // form locked for a retry, false opens it for editing.
        if ('error' in result) return set({ pendingRetry: result.pending, alert: result.error })
        change({ receipt: result.reference })
        set({ pendingRetry: false, review: null, confirmDiscard: false })
      }),

      copy: withReport(async ({ draft: { description }, details }) => {
        const answer = await run(() => shellApi().bugReportCopy({ description, details }))
        // Only null stands for failure, so an answer without a value still brings the notice.
        if (answer !== null) set({ notice: reportTexts.copied })
      }),

      exportSupportFile: withReport(async () => {
        const answer = await run(() => shellApi().bugReportExportSupport())
        if (answer && 'exported' in answer) set({ notice: reportTexts.exported })
      }),

      askToDiscard: (confirmDiscard) => set({ confirmDiscard }),

      startAnew: withReport(async () => {
        // Clearing comes first. If it fails, unwrapResult throws before anything is prepared, run
        // gives null, and the old report stays as it was.
        const report = await run(async () => {
          unwrapResult(await shellApi().bugReportClear())
          return prepared()
        })
        if (report) set(opened(report))
      }),
    }
  })
}
