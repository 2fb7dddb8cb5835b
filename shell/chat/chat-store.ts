import { create } from 'zustand'
import type { ChannelArgument } from '../../host/core/ipc/channels.ts'
import type { AgentEvent } from '../../host/core/records/assistant-records.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { shellApi } from '../bridge/bridge.ts'
import { failureCode, toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { pickedElementLabel, withSelectedElement } from '../preview/picked-element.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { startUpSettled } from '../ui-state/start-up-gate.ts'
import { changeByEvent, type Transcript } from './agent-events.ts'
import { chatErrorText } from './chat-errors.ts'
import {
  type ChatMessage,
  type ImageAttachment,
  type MessageFields,
  type MessagePatch,
  newMessage,
  opensTurn,
  withPatch,
} from './chat-message.ts'
import { chatTexts } from './texts.ts'

interface Chat extends Transcript {
  conversationId: string | null

  addMessage(fields: MessageFields): ChatMessage
  patchMessage(id: string, patch: MessagePatch): void
  pushHint(text: string): string
  pushError(text: string): string
  applyEvent(event: AgentEvent): void
  setConversation(id: string, messages?: ChatMessage[]): void
  /** Resolves when the host has worked through the prompt, or has queued it behind a running one. */
  send(text: string, images?: ImageAttachment[]): Promise<void>
  /** Sends a request of this chat once more, as it was. */
  retry(id: string): Promise<void>
  stop(): Promise<void>
}

type Prompt = ChannelArgument<'prompt'>
type Request = Pick<ChatMessage, 'text' | 'images' | 'pickedElement'>

/** The model gets the element's whole description; the conversation keeps the person's own words. */
function promptFor({ text, images: attachments = [], pickedElement: element }: Request): Prompt {
  const images = attachments.map(({ dataUrl, mimeType }) => ({ data: dataUrl, mimeType }))
  if (!element) return { text, images }
  const pickedElement = { label: pickedElementLabel(element), tagName: element.tagName.slice(0, 100) }
  return { text: withSelectedElement(text, element), images, display: { text, pickedElement } }
}

export const useChatStore = create<Chat>()((set, get) => {
  let newestRun = 0

  function tellFailure(failure: unknown, failedRequest?: string) {
    const needsModel = failureCode(failure) === 'NO_MODEL_PROVIDER'
    get().addMessage({ kind: 'error', text: chatErrorText(failure), failedRequest, needsModel })
  }

  async function run(request: Request) {
    const { id } = get().addMessage({ kind: 'user', ...request })
    const token = ++newestRun
    set({ _currentTextId: null, running: true })
    try {
      if (get().conversationId === null) {
        const { id } = unwrapResult(await shellApi().conversationCreate({}))
        // Stopped, or another conversation was opened, while this one was being created.
        if (token !== newestRun || !get().running) return
        set({ conversationId: id })
      }
      unwrapResult(await shellApi().prompt(promptFor(request)))
    } catch (failure) {
      tellFailure(failure, id)
    } finally {
      if (token === newestRun) set({ running: false })
    }
  }

  return {
    conversationId: null,
    messages: [],
    running: false,
    _currentTextId: null,
    _toolIds: new Map(),

    addMessage(fields) {
      const message = newMessage(fields)
      set(({ messages }) => ({ messages: [...messages, message] }))
      return message
    },
    patchMessage: (id, patch) => set(({ messages }) => ({ messages: withPatch(messages, id, patch) })),
    pushHint: (text) => get().addMessage({ kind: 'hint', text }).id,
    pushError: (text) => get().addMessage({ kind: 'error', text }).id,
    applyEvent: (event) => set((chat) => changeByEvent(chat, event)),
    setConversation: (conversationId, messages = []) =>
      set({ conversationId, messages, running: false, _currentTextId: null, _toolIds: new Map() }),

    async send(typed, images = []) {
      const text = typed.trim()
      if (text === '' && images.length === 0) return
      await startUpSettled
      if (useWorkspaceStore.getState().switching) return

      const { pendingPickedElement, clearPickedElement } = useShellUiStore.getState()
      const request = { text, images, pickedElement: pendingPickedElement ?? undefined }
      if (get().running) {
        get().pushHint(chatTexts.queued(text))
        return shellApi()
          .prompt({ ...promptFor(request), streamingBehavior: 'followUp' })
          .then(unwrapResult)
          .catch((failure) => tellFailure(failure))
      }
      clearPickedElement()
      await run(request)
    },

    async retry(id) {
      const request = get().messages.find((message) => message.id === id)
      if (!request || get().running || useWorkspaceStore.getState().switching) return
      const { text, images, pickedElement } = request
      await run({ text, images, pickedElement })
    },

    async stop() {
      const stoppedRun = newestRun
      const opener = get().messages.findLast(opensTurn)
      if (opener && get().running) get().patchMessage(opener.id, { stopped: true })
      try {
        const { followUp } = unwrapResult(await shellApi().agentQueueClear())
        for (const text of followUp) get().pushHint(chatTexts.notSent(text))
        unwrapResult(await shellApi().agentAbort())
      } catch (failure) {
        toastFailure(failure)
      } finally {
        // The run may end before its stop is answered, and the person may have sent the next request by then.
        if (stoppedRun === newestRun) set({ running: false })
      }
    },
  }
})
