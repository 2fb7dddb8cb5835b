/*
 * Offers to publish local changes, and shows nothing while the sharing status reports none. Its
 * busy state comes from its own async action, while the other two conditions are read from the
 * sharing and chat stores.
 */
import { Upload } from 'lucide-react'
import { createAsyncAction } from '../bridge/async-action.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { Button } from '../controls/button.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { Tooltip } from '../controls/tooltip.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { shareChanges } from './share-actions.ts'
import { useSharingStore } from './sharing-store.ts'
import { shareChangesTexts } from './texts.ts'

export function ShareChangesButton() {
  const action = useOwnStore(createAsyncAction)
  // A status that has not arrived is null and compares unequal to true, so the button stays hidden
  // until the host has answered.
  const unpublished = useSharingStore(({ status }) => status?.unpublishedChanges === true)
  const assistantRuns = useChatStore(({ running }) => running)
  // The hooks must stay above this return, since React needs them to run in the same order on each
  // render.
  if (!unpublished) return null
  return (
    <Tooltip text={shareChangesTexts.tooltip}>
      <Button
        variant="outline"
        size="sm"
        className="shrink-0"
        disabled={action.busy || assistantRuns}
        onClick={() => shareChanges(action)}
      >
        {action.busy ? <Spinner size={14} /> : <Upload size={14} aria-hidden />}
        {action.busy ? shareChangesTexts.busy : shareChangesTexts.label}
      </Button>
    </Tooltip>
  )
}
