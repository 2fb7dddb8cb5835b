/*
 * Carries out the export and the clearing of support information and reports the outcome as a
 * toast. Failures aren't caught here but passed on to the caller.
 */
import { toast } from 'sonner'
import { shellApi } from '../bridge/bridge.ts'
import { unwrapResult } from '../bridge/call-results.ts'
import { supportTexts } from './texts.ts'

export async function exportSupportInfo(): Promise<void> {
  const answer = unwrapResult(await shellApi().diagnosticsExport())
  if ('cancelled' in answer) toast.message(supportTexts.exportCancelled)
  else toast.success(supportTexts.exported)
}

export async function clearSupportInfo(): Promise<void> {
  const { deleted } = unwrapResult(await shellApi().diagnosticsClear())
  // Having nothing to delete is a success as well: a count of 0 only changes the text.
  toast.success(deleted > 0 ? supportTexts.cleared : supportTexts.alreadyClear)
}
