/*
 * Holds one bug report and takes it from an editable draft to a confirmed receipt. Every public
 * method first waits for the saved draft, which is read at most once. `submit` freezes the draft
 * as `pending`, stores it and sends it. An unconfirmed send keeps the frozen copy for the next
 * try, a refusal drops it, and a receipt ends the report until `clear`. Trouble with storage
 * doesn't stop reporting: it comes back as `storageWarning` beside the result.
 */
import { randomUUID } from 'node:crypto'
import { explainFailure } from '../../core/environment-fault.ts'
import type {
  BugReportDraft,
  BugReportPreview,
  BugReportState,
  BugReportSubmitResult,
  DiagnosticsExport,
  ReportSubmission,
  SavedReport,
} from '../../core/records/support-records.ts'
import { redactText } from '../../core/redaction.ts'
import { DRAFT_STORAGE_WARNING, DraftFile, type DraftKeyring, LOAD_WARNINGS } from './draft-file.ts'
import {
  MAX_SUPPORT_BYTES,
  MAX_TEXT_LENGTH,
  ReportRefusal,
  validateReportSubmission,
} from './report-submission.ts'
import { supportFileText } from './support-file.ts'
import { sendReport } from './support-service.ts'

const STILL_SENDING = 'Wait for the current submission to finish.'
const APP_CHANGED = 'The current app changed. Close and reopen the report to refresh its support file.'
const SUPPORT_FILE_UNAVAILABLE = 'The support file is unavailable. Please try again.'
const SUPPORT_FILE_TOO_LARGE =
  'The support file exceeds the upload limit. Please copy the report for manual email and export diagnostics from Settings.'
const UNCONFIRMED =
  'Receipt hasn’t been confirmed. Retry sends the same report and won’t create a second copy. You can also copy it for manual email.'

export interface BugReportClientOptions {
  directory: string
  keyring: DraftKeyring
  origin: string
  /** The local id of the open app. */
  getWorkspaceId: () => string | null
  getDetails: () => string
  getSupportData: () => DiagnosticsExport | Promise<DiagnosticsExport>
}

/**
 * A function and not a constant, because the report is changed in place and a shared object would
 * carry one report's text into the next.
 */
const emptyReport = (): SavedReport => ({
  draft: { description: '', replyEmail: '' },
  details: '',
  workspaceId: null,
  supportFile: null,
  pending: null,
  receipt: null,
})

/** One report at a time: edited, then frozen as `pending` so that every retry sends the same bytes, then received. */
export class BugReportClient {
  readonly #options: BugReportClientOptions
  readonly #file: DraftFile
  #report = emptyReport()
  #loaded: Promise<void> | null = null
  /** The file holds a draft that the keyring could not open in this run. It must not be written over. */
  #fileIsUnread = false
  #storageWarning = ''
  /**
   * Also covers the time in which `submit` still collects the support file and `pending` isn't set
   * yet.
   */
  #sending = false

  constructor(options: BugReportClientOptions) {
    this.#options = options
    this.#file = new DraftFile(options.directory, options.keyring)
  }

  /** Binds the report to the open app. `issue` fills an empty description. */
  async prepare(issue?: string): Promise<BugReportState> {
    await this.#load()
    if (this.#isEditable()) {
      const { getDetails, getWorkspaceId } = this.#options
      const { draft } = this.#report
      // Typed text wins over `issue`. The issue is redacted and cut to the limit before it enters
      // the draft, since it may carry local paths.
      if (!draft.description && issue?.trim())
        draft.description = redactText(issue, { maxLength: MAX_TEXT_LENGTH })
      // Dropping the support file makes the next preview or submission collect a fresh one for the
      // app that is open now.
      this.#report = {
        ...this.#report,
        details: getDetails(),
        workspaceId: getWorkspaceId(),
        supportFile: null,
      }
      const warning = this.#storageWarning
      await this.#store()
      // The dialog has not shown it yet, and the write has just cleared it.
      if (warning === LOAD_WARNINGS.damaged) this.#storageWarning ||= warning
    }
    // The caller gets a copy, so changing it can't alter the report held here.
    return { ...structuredClone(this.#report), storageWarning: this.#storageWarning, sending: this.#sending }
  }

  async save(draft: BugReportDraft): Promise<{ storageWarning: string }> {
    await this.#load()
    if (this.#isEditable()) {
      this.#take(draft)
      await this.#store()
    }
    return { storageWarning: this.#storageWarning }
  }

  /** The text of the support file that goes with this report. */
  async review(): Promise<string | null> {
    await this.#load()
    // A frozen report answers with its own support file, which may be null, even when another app
    // is open by now.
    return this.#report.pending ? this.#report.pending.supportFile : this.#supportFile()
  }

  /** The report exactly as it will be sent. */
  async preview(draft: BugReportDraft): Promise<BugReportPreview> {
    await this.#load()
    if (this.#report.pending) {
      const { description, replyEmail, details, supportFile } = this.#report.pending
      return { description, replyEmail, details, supportFile }
    }
    // A submission that isn't frozen yet is still being built from its own draft, and a preview
    // would put another draft in its place.
    if (this.#sending) throw new Error(STILL_SENDING)
    const contents = await this.#contents(draft)
    await this.#store()
    return contents
  }

  async submit(draft: BugReportDraft): Promise<BugReportSubmitResult> {
    await this.#load()
    // Nothing is awaited between this check and setting the flag, so two calls at once can't both
    // pass.
    if (this.#sending) throw new Error('A report is already being sent.')
    this.#sending = true
    try {
      const outcome = await this.#deliver(draft)
      return { ...outcome, storageWarning: this.#storageWarning }
    } finally {
      this.#sending = false
    }
  }

  async clear(): Promise<void> {
    // When nothing was read yet, the file needs no opening before it is deleted, and later calls
    // start from the empty report. A read that is already running is awaited, or it would bring
    // the discarded report back.
    this.#loaded ??= Promise.resolve()
    await this.#loaded
    if (this.#sending) throw new Error(STILL_SENDING)
    // Going on after a receipt discards nothing, least of all a draft that the person has not seen again.
    if (!(this.#fileIsUnread && this.#report.receipt)) {
      // The file goes first. If removing it fails, the call rejects and the report in memory is
      // still there.
      await this.#file.remove()
      this.#fileIsUnread = false
    }
    this.#report = emptyReport()
    this.#storageWarning = ''
  }

  async #deliver(draft: BugReportDraft) {
    // A received report isn't sent again, and the same reference is returned, also after a
    // restart.
    if (this.#report.receipt) return { received: true, reference: this.#report.receipt } as const
    let submission = this.#report.pending
    try {
      // A pending report is sent as it was frozen and `draft` is ignored. Only a first try, or one
      // after a refusal, freezes the draft.
      submission ??= await this.#freeze(draft)
    } catch (error) {
      return {
        error: error instanceof ReportRefusal ? error.message : SUPPORT_FILE_UNAVAILABLE,
        pending: false,
      }
    }
    const delivery = await sendReport(this.#options.origin, submission)
    if (delivery.outcome === 'unconfirmed')
      return { error: explainFailure(delivery.cause, UNCONFIRMED), pending: true }
    if (delivery.outcome === 'refused') {
      // Without `pending` the draft is editable again, and the next submission gets a new id.
      this.#report.pending = null
      await this.#store()
      return { error: delivery.reason, pending: false }
    }
    // `pending` stays beside the receipt, so `review` and `preview` go on showing what was sent
    // until `clear`.
    this.#report.receipt = submission.submissionId
    await this.#store()
    return { received: true, reference: submission.submissionId } as const
  }

  /** Saved before it is first sent: after a restart the retry must carry the same id. */
  async #freeze(draft: BugReportDraft): Promise<ReportSubmission> {
    const contents = await this.#contents(draft)
    // Validation throws before `pending` is set, so a refused draft stays editable.
    const submission = validateReportSubmission({
      version: 1,
      submissionId: randomUUID(),
      createdAt: Date.now(),
      ...contents,
    })
    this.#report.pending = submission
    await this.#store()
    return submission
  }

  async #contents(draft: BugReportDraft): Promise<BugReportPreview> {
    this.#take(draft)
    const supportFile = await this.#supportFile()
    return {
      description: draft.description,
      replyEmail: draft.replyEmail.trim(),
      details: this.#report.details,
      supportFile,
    }
  }

  async #supportFile(): Promise<string> {
    // Held in a variable because `prepare` or `clear` may replace the report during the wait
    // below. The file then lands on the old report and not on the new one.
    const report = this.#report
    // Checked even when the file is already collected: a report prepared for `plants` is refused
    // while `recipes` is open.
    if (report.workspaceId !== this.#options.getWorkspaceId()) throw new ReportRefusal(APP_CHANGED)
    if (!report.supportFile) {
      const text = supportFileText(await this.#options.getSupportData())
      if (Buffer.byteLength(text) > MAX_SUPPORT_BYTES) throw new ReportRefusal(SUPPORT_FILE_TOO_LARGE)
      // Two calls may collect at the same time. The first to finish sets the file and both return
      // that text, so what was shown is also what is sent.
      report.supportFile ??= { id: randomUUID(), text }
    }
    return report.supportFile.text
  }

  #isEditable(): boolean {
    return !this.#report.pending && !this.#report.receipt && !this.#sending
  }

  #take({ description, replyEmail }: BugReportDraft): void {
    const before = this.#report.draft
    // Unchanged text keeps the advice to unlock the keyring. Once something is edited, the warning
    // says instead that the new text lasts only until the app closes.
    const edited = description !== before.description || replyEmail !== before.replyEmail
    if (edited && this.#fileIsUnread) this.#storageWarning = DRAFT_STORAGE_WARNING
    this.#report.draft = { description, replyEmail }
  }

  async #store(): Promise<void> {
    // `||=` keeps a warning that is already there, such as the one about the locked draft. A
    // normal save replaces it, with an empty text on success.
    if (this.#fileIsUnread) this.#storageWarning ||= DRAFT_STORAGE_WARNING
    else this.#storageWarning = await this.#file.save(this.#report)
  }

  #load(): Promise<void> {
    // The promise is kept and not just its result, so calls that come at the same time share one
    // read.
    this.#loaded ??= this.#file.load().then((found) => {
      if (typeof found === 'object') this.#report = found
      else if (found !== 'none') this.#storageWarning = LOAD_WARNINGS[found]
      this.#fileIsUnread = found === 'locked'
    })
    return this.#loaded
  }
}

export function createBugReportClient(options: BugReportClientOptions): BugReportClient {
  return new BugReportClient(options)
}
