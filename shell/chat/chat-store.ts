/*
 * Holds the open conversation and turns what the person does into calls to the host. A request
 * goes from send or retry into run, which shows it at once, creates a conversation if there is
 * none, and hands the prompt over. What the engine does comes back separately as events, which
 * applyEvent folds into the same messages and running flag. Answers and events can arrive in
 * either order and after a newer request has begun, so code that continues after an await compares
 * ids before it ends a run.
 */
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
  /**
   * Null until a conversation is set or the first request creates one; run creates one only while
   * this is null.
   */
  conversationId: string | null

  addMessage(fields: MessageFields): ChatMessage
  patchMessage(id: string, patch: MessagePatch): void
  pushHint(text: string): string
  pushError(text: string): string
  applyEvent(event: AgentEvent): void
  setConversation(id: string, messages?: ChatMessage[], running?: boolean): void
  /** Resolves when the host has worked through the prompt, or has queued it behind a running one. */
  send(text: string, images?: ImageAttachment[]): Promise<void>
  /** Sends a request of this chat once more, as it was. */
  retry(id: string): Promise<void>
  stop(): Promise<void>
}

type Prompt = ChannelArgument<'prompt'>
/**
 * The part of a message that can be sent again. Id and outcome are left out, since each run makes
 * its own.
 */
type Request = Pick<ChatMessage, 'text' | 'images' | 'pickedElement'>

/** The model gets the element's whole description; the conversation keeps the person's own words. */
function promptFor({ text, images: attachments = [], pickedElement: element }: Request): Prompt {
  const images = attachments.map(({ dataUrl, mimeType }) => ({ data: dataUrl, mimeType }))
  // Without an element the text is the same for the model and the chat, so no display is sent
  // along.
  if (!element) return { text, images }
  const pickedElement = { label: pickedElementLabel(element), tagName: element.tagName.slice(0, 100) }
  return { text: withSelectedElement(text, element), images, display: { text, pickedElement } }
}

export const useChatStore = create<Chat>()((set, get) => {
  // Looked up afresh at each call, so comparing an id with it tells whether a newer turn has begun
  // since.
  const newestRequest = () => get().messages.findLast(opensTurn)?.id

  /** The host tells the end of a run, but a request that hasn't become one ends here. */
  function endUnlessOvertaken(request: string | undefined, outcome: 'stopped' | 'refused') {
    // If 'One' is refused after 'Two' has started, the ids differ and 'Two' keeps running. If an
    // event has already ended the run, nothing happens either.
    if (get().running && request === newestRequest()) get().applyEvent({ type: 'done', outcome })
  }

  function tellFailure(failure: unknown, failedRequest?: string) {
    const refusal = failureCode(failure)
    get().addMessage({ kind: 'error', text: chatErrorText(failure), failedRequest, refusal })
  }

  async function run(request: Request) {
    // The id is made here and goes to the host with the prompt, so events and refusals can name
    // this very message.
    const { id } = get().addMessage({ kind: 'user', id: crypto.randomUUID(), ...request })
    set({ running: true })
    try {
      if (get().conversationId === null) {
        const conversation = unwrapResult(await shellApi().conversationCreate({}))
        // Stopped, or another conversation was opened, while this one was being created.
        if (!get().running || newestRequest() !== id) return
        // Set only after the check, so a conversation created for a stopped request does not
        // become the open one.
        set({ conversationId: conversation.id })
      }
      unwrapResult(await shellApi().prompt({ id, ...promptFor(request) }))
    } catch (failure) {
      // The end of the run may have told it already.
      if (get().messages.some(({ failedRequest }) => failedRequest === id)) return
      endUnlessOvertaken(id, 'refused')
      tellFailure(failure, id)
    }
  }

  return {
    conversationId: null,
    messages: [],
    running: false,

    addMessage(fields) {
      const message = newMessage(fields)
      set(({ messages }) => ({ messages: [...messages, message] }))
      return message
    },
    patchMessage: (id, patch) => set(({ messages }) => ({ messages: withPatch(messages, id, patch) })),
    pushHint: (text) => get().addMessage({ kind: 'hint', text }).id,
    pushError: (text) => get().addMessage({ kind: 'error', text }).id,
    applyEvent: (event) => set((chat) => changeByEvent(chat, event)),
    setConversation: (conversationId, messages = [], running = false) =>
      set({ conversationId, messages, running }),

    async send(typed, images = []) {
      const text = typed.trim()
      if (text === '' && images.length === 0) return
      // The start-up may open a stored conversation. Going on sooner would find conversationId
      // null and create another one beside it.
      await startUpSettled
      // Read after the wait, because a switch may have begun meanwhile.
      if (useWorkspaceStore.getState().switching) return

      const { pendingPickedElement, clearPickedElement } = useShellUiStore.getState()
      const request = { text, images, pickedElement: pendingPickedElement ?? undefined }
      // A request during a run is queued by the host. It gets a hint in place of a user message
      // and has no id here, so its failure is told without a failedRequest.
      if (get().running) {
        get().pushHint(chatTexts.queued(text))
        return shellApi()
          .prompt({ ...promptFor(request), streamingBehavior: 'followUp' })
          .then(unwrapResult)
          .catch((failure) => tellFailure(failure))
      }
      // Cleared before the run, so that the next request does not carry the same element again.
      clearPickedElement()
      await run(request)
    },

    async retry(id) {
      const request = get().messages.find((message) => message.id === id)
      if (!request || get().running || useWorkspaceStore.getState().switching) return
      // Only these fields are passed on. run spreads the request after the new id, so a whole
      // message would bring its old id back.
      const { text, images, pickedElement } = request
      await run({ text, images, pickedElement })
    },

    async stop() {
      // Remembered before the calls, since another request may start while they are being
      // answered.
      const stopped = newestRequest()
      try {
        unwrapResult(await shellApi().agentQueueClear())
        unwrapResult(await shellApi().agentAbort())
      } catch (failure) {
        toastFailure(failure)
      }
      // Stands outside the try, so the page leaves the running state even when the host fails.
      endUnlessOvertaken(stopped, 'stopped')
    },
  }
})
