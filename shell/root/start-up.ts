import { toast } from 'sonner'
import { tellTrashed } from '../apps/trash-notice.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureCode, failureMessage, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { opensTurn } from '../chat/chat-message.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { useConversationListStore } from '../chat/conversations/conversation-store.ts'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { loadModelsInBackground } from '../models/model-events.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { settleStartUp } from '../ui-state/start-up-gate.ts'
import { recoveredTexts } from './texts.ts'

async function loadRuntimeStatus() {
  const before = useShellUiStore.getState().runtimeStatus
  const answer = unwrapResult(await shellApi().appRuntimeStatus())
  // A status event that came meanwhile is newer than this answer.
  const { runtimeStatus, setRuntimeStatus } = useShellUiStore.getState()
  if (runtimeStatus === before) setRuntimeStatus(answer)
}

async function tellRecovery() {
  if (!unwrapResult(await shellApi().hostRecoveryStatus())) return
  const { messages, pushError, retry } = useChatStore.getState()
  const last = messages.findLast(opensTurn)
  const interrupted = last?.cutOffBy === 'crash'
  // An instruction of the host's is not the person's to repeat.
  const request = interrupted && last.kind === 'user' ? last.id : undefined
  // A run that was cut off is told by its chat itself. In an empty chat the words would hide how to begin.
  if (messages.length > 0 && !interrupted) pushError(recoveredTexts.message)
  toast.error(recoveredTexts.title, {
    description: interrupted ? recoveredTexts.interrupted : recoveredTexts.idle,
    action: request && { label: recoveredTexts.retry, onClick: () => void retry(request) },
  })
}

async function tellSwitchNotice() {
  try {
    const answer = await shellApi().workspaceSwitchNotice()
    if (!answer.ok || !answer.value) return
    const { tone, message } = answer.value
    // An error may say at length what to do, and the person may not look yet while Quorlin starts.
    const untilClosed = { duration: Number.POSITIVE_INFINITY, closeButton: true }
    toast[tone](message, tone === 'error' ? untilClosed : {})
  } catch (failure) {
    toastFailure(failure)
  }
}

/** What a page loads before it is of use, in this order. A step that throws ends the sequence. */
const steps: (() => Promise<void> | void)[] = [
  async () => {
    await useWorkspaceStore.getState().load()
    tellTrashed()
    void tellSwitchNotice()
  },
  () => useDesignPackStore.getState().load(),
  async () => {
    if (unwrapResult(await shellApi().uiState()).zen) useShellUiStore.getState().setZen(true)
  },
  loadModelsInBackground,
  () => useShellUiStore.getState().refreshRuntimeSetup(),
  loadRuntimeStatus,
  () => useConversationListStore.getState().bootstrap(),
  tellRecovery,
]

export async function startPage(): Promise<void> {
  try {
    for (const step of steps) await step()
  } catch (failure) {
    // After a switch the page starts anew.
    if (failureCode(failure) !== 'WORKSPACE_SWITCHING')
      useChatStore.getState().pushError(failureMessage(failure))
  } finally {
    settleStartUp()
  }
}
