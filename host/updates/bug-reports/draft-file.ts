/*
 * Stores the report in one encrypted file and reads it back. What is read passes a schema, and a
 * pending submission passes the full submission check again, so a broken file can't enter the
 * client as a report. Loading and saving answer with a state or a warning instead of rejecting,
 * while `remove` does reject. Saves and removals run one after another through a queue.
 */
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { OsKeyring } from '../../app/os-keyring.ts'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { hasErrorCode } from '../../core/coded-error.ts'
import { explainFailure } from '../../core/environment-fault.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import type { SavedReport } from '../../core/records/support-records.ts'
import { ID_PATTERN, validateReportSubmission } from './report-submission.ts'

const ATTACHMENT_POLICY = 'filtered-diagnostics-v1'

export const DRAFT_STORAGE_WARNING =
  'This draft is kept only until Quorlin closes because protected storage is unavailable.'
const NOT_SAVED = 'Couldn’t save this draft securely. Keep Quorlin open until you finish reporting.'
export const LOAD_WARNINGS = {
  locked:
    'A saved draft could not be unlocked. Unlock your system keyring and restart Quorlin to recover it.',
  damaged: 'The saved report could not be recovered. You can still create a new report.',
}

/**
 * A file with another `attachmentPolicy` doesn't parse and is loaded as `damaged`.
 */
const savedSchema = z.object({
  draft: z.object({ description: z.string(), replyEmail: z.string() }),
  attachmentPolicy: z.literal(ATTACHMENT_POLICY),
  details: z.string(),
  workspaceId: z.string().nullable(),
  receipt: z.string().regex(ID_PATTERN).nullable(),
  supportFile: z.object({ id: z.string(), text: z.string() }).nullable(),
  pending: z.unknown().transform((value) => (value === null ? null : validateReportSubmission(value))),
})

export type DraftKeyring = Pick<OsKeyring, 'available' | 'encryptString' | 'decryptString'>
export type LoadedDraft = SavedReport | 'none' | keyof typeof LOAD_WARNINGS

/** The one draft on disk, sealed by the keyring or not written at all. Changes happen in the order of their calls. */
export class DraftFile {
  readonly #path: string
  readonly #keyring: DraftKeyring
  readonly #changes = new SerialQueue()

  constructor(directory: string, keyring: DraftKeyring) {
    this.#path = join(directory, 'draft.encrypted')
    this.#keyring = keyring
  }

  async load(): Promise<LoadedDraft> {
    try {
      // Read before the keyring is asked, so a missing file means `none` even when the keyring is
      // locked.
      const sealed = await readFile(this.#path)
      if (!(await this.#canSeal())) return 'locked'
      const { attachmentPolicy, ...saved } = savedSchema.parse(
        JSON.parse(await this.#keyring.decryptString(sealed)),
      )
      return saved
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return 'none'
      // The difference matters to the client: it leaves a `locked` file alone but writes over a
      // `damaged` one.
      return hasErrorCode(error, 'NO_KEYRING') ? 'locked' : 'damaged'
    }
  }

  /** Answers the warning for the person, which is empty when the draft is safe. */
  save(report: SavedReport): Promise<string> {
    // The text is made at the time of the call, so changes to the report while the save waits in
    // the queue don't get into it. The collected support file is left out, but a pending
    // submission keeps its own, because a retry must send it unchanged.
    const text = JSON.stringify({ ...report, supportFile: null, attachmentPolicy: ATTACHMENT_POLICY })
    return this.#changes
      .run(async () => {
        // Without a keyring the write is skipped, and a file from an earlier save stays as it is.
        if (!(await this.#canSeal())) return DRAFT_STORAGE_WARNING
        await writeFileAtomic(this.#path, await this.#keyring.encryptString(text))
        return ''
      })
      .catch((error) => explainFailure(error, NOT_SAVED))
  }

  remove(): Promise<void> {
    return this.#changes.run(() => rm(this.#path, { force: true }))
  }

  /**
   * An error while asking counts as no keyring.
   */
  #canSeal(): Promise<boolean> {
    return this.#keyring.available().catch(() => false)
  }
}
