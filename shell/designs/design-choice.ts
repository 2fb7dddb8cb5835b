import { toast } from 'sonner'
import { explainFailure } from '../../host/core/environment-fault.ts'
import type { DesignPackView } from '../../host/core/records/design-records.ts'
import { failureCode, failureMessage } from '../bridge/call-results.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { useDesignPackStore } from './design-pack-store.ts'
import { chooserTexts } from './texts.ts'

/** What became of the app's look after a design change failed: the host's word where it has one. */
export function designFailureDescription(failure: unknown): string {
  const code = failureCode(failure)
  const message = failureMessage(failure)
  if (code === 'NO_MODEL_PROVIDER') return chooserTexts.needsModel
  if (code === 'DESIGN_RESTORE_FAILED' || code === 'OPERATION_IN_PROGRESS') return message
  const untouched = code === 'CHECKPOINT_FAILED' || /could not prepare a safe checkpoint/i.test(message)
  return explainFailure(failure, untouched ? chooserTexts.unchanged : chooserTexts.putBack)
}

/** The chooser closes at once: a change can take minutes, and the result arrives as a toast. */
export async function changeDesign(pack: DesignPackView): Promise<void> {
  const { activate, active, applying } = useDesignPackStore.getState()
  if (applying || pack.id === active?.id) return
  useShellUiStore.getState().setDesignChooserOpen(false)
  try {
    const answer = await activate(pack.id)
    // A newer wish for the app, such as a stop, can come first: then the design is the one before.
    if (!answer.noop && answer.active?.id === pack.id) toast.success(chooserTexts.changed(pack.label))
  } catch (failure) {
    toast.error(chooserTexts.failed(pack.label), { description: designFailureDescription(failure) })
  }
}

export async function restorePreviousDesign(): Promise<void> {
  if (!confirm(chooserTexts.restoreQuestion)) return
  try {
    await useDesignPackStore.getState().rollback()
    toast.success(chooserTexts.restored)
  } catch (failure) {
    toast.error(explainFailure(failure, chooserTexts.restoreFailed))
  }
}
