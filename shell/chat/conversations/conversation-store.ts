import { toast } from 'sonner'
import { create } from 'zustand'
import type { AgentEvent, ConversationInfo } from '../../../host/core/records/assistant-records.ts'
import { shellApi } from '../../bridge/bridge.ts'
import { failureMessage, toastFailure, unwrapResult } from '../../bridge/call-results.ts'
import { newestAnswer } from '../../bridge/newest-answer.ts'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { storedMessages } from '../agent-events.ts'
import type { ChatMessage } from '../chat-message.ts'
import { useChatStore } from '../chat-store.ts'
import { chatTexts, conversationTexts } from '../texts.ts'

interface ConversationList {
  /** Newest first. */
  items: ConversationInfo[]

  refresh(): Promise<void>
  create(): Promise<string | null>
  select(id: string): Promise<void>
  rename(id: string, name: string): Promise<void>
  remove(id: string): Promise<void>
  openNewest(): Promise<void>
  /** Opens the conversation in which the assistant is at work, else the newest, or the first of a new app. */
  bootstrap(): Promise<void>
}

const chat = useChatStore.getState

/**
 * Shows a conversation, and joins the run that is going in it. What happens while the host answers may or may not be in
 * the answer, so it is heard once more. False, with a toast, when the conversation can't be read.
 */
async function show(id: string, more: ChatMessage[] = []): Promise<boolean> {
  const meanwhile: AgentEvent[] = []
  const stopListening = shellApi().onAgentEvent((event) => meanwhile.push(event))
  try {
    const { messages, running, queued } = unwrapResult(await shellApi().conversationLoad({ id }))
    chat().setConversation(id, [...storedMessages(messages), ...more], running)
    for (const text of queued) chat().pushHint(chatTexts.queued(text))
    if (running) meanwhile.forEach(chat().applyEvent)
    return true
  } catch (failure) {
    toast.error(conversationTexts.openFailed, { description: failureMessage(failure) })
    return false
  } finally {
    stopListening()
  }
}

async function createEmpty(): Promise<string | null> {
  try {
    return unwrapResult(await shellApi().conversationCreate({})).id
  } catch (failure) {
    toastFailure(failure)
    return null
  }
}

export const useConversationListStore = create<ConversationList>()((set, get) => {
  const startRefresh = newestAnswer()
  /** What the person has chosen while the host is still opening it. */
  let chosen: string | null = null

  return {
    items: [],

    async refresh() {
      const isNews = startRefresh()
      try {
        const items = unwrapResult(await shellApi().conversationList())
        if (isNews()) set({ items })
      } catch (failure) {
        toastFailure(failure)
      }
    },

    async create() {
      const id = await createEmpty()
      if (id === null) return null
      await get().refresh()
      await get().select(id)
      return id
    },

    async select(id) {
      if (id !== (chosen ?? chat().conversationId)) {
        chosen = id
        if (chat().running) await chat().stop()
        const shown = await show(id)
        if (chosen === id) chosen = null
        if (!shown) return
      }
      useShellUiStore.getState().setSidebarOpen(false)
    },

    async rename(id, name) {
      try {
        unwrapResult(await shellApi().conversationRename({ id, name }))
        await get().refresh()
      } catch (failure) {
        toastFailure(failure)
      }
    },

    async remove(id) {
      await shellApi().conversationDelete({ id }).then(unwrapResult).catch(toastFailure)
      await get().refresh()
      if (id === chat().conversationId) await get().openNewest()
    },

    async openNewest() {
      const [newest] = get().items
      await (newest ? get().select(newest.id) : get().create())
    },

    async bootstrap() {
      await get().refresh()
      // What failed earlier in the start-up stays in view.
      const failures = chat().messages.filter((message) => message.kind === 'error')
      const { items } = get()
      const open = items.find(({ running }) => running) ?? items[0]
      if (open) return void (await show(open.id, failures))
      const id = await createEmpty()
      if (id === null) return
      chat().setConversation(id, failures)
      await get().refresh()
    },
  }
})
