/*
 * Connects the bug report dialog's IPC channels to the one report that the client holds. Most
 * handlers only pass the call on. Copying and exporting also use the functions in `ManualWaysOut`,
 * which give the person a way to send the report by hand.
 */
import { CodedError } from '../../core/coded-error.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import type { ValidatedIpc } from '../../core/ipc/validated-ipc.ts'
import type { BugReportClient } from './bug-report-client.ts'
import { bugReportClipboardText } from './report-texts.ts'

export interface ManualWaysOut {
  copy(text: string): Promise<void>
  /** Null when the person cancels. */
  chooseSupportFile(): Promise<string | null>
}

export function registerBugReportIpc(
  ipc: ValidatedIpc,
  client: BugReportClient,
  { copy, chooseSupportFile }: ManualWaysOut,
): void {
  ipc.handle('bug-report-prepare', (_event, issue) => client.prepare(issue))
  ipc.handle('bug-report-save', (_event, draft) => client.save(draft))
  ipc.handle('bug-report-review', async (_event, draft) => ({ report: await client.preview(draft) }))
  ipc.handle('bug-report-submit', (_event, draft) => client.submit(draft))
  ipc.handle('bug-report-clear', () => client.clear())
  ipc.handle('bug-report-copy', (_event, report) => copy(bugReportClipboardText(report)))
  ipc.handle('bug-report-export-support', async () => {
    // The text is fetched before the file dialog opens, so a missing support file or a changed app
    // ends in an error and nobody picks a path for nothing.
    const text = await client.review()
    if (!text)
      throw new CodedError('SUPPORT_FILE_MISSING', 'no support file', {
        userMessage: 'This report has no support file.',
      })
    const path = await chooseSupportFile()
    // Cancelling the dialog is an ordinary answer and not an error, and nothing is written.
    if (path === null) return { cancelled: true }
    await writeFileAtomic(path, text)
    return { exported: true }
  })
}
