import { toast } from 'sonner'
import { create } from 'zustand'
import type { ConversationInfo } from '../../../host/core/records/assistant-records.ts'
import { shellApi } from '../../bridge/bridge.ts'
import { failureMessage, toastFailure, unwrapResult } from '../../bridge/call-results.ts'
import { newestAnswer } from '../../bridge/newest-answer.ts'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { chatErrorText } from '../chat-errors.ts'
import { type ChatMessage, requestThatFailed } from '../chat-message.ts'
import { useChatStore } from '../chat-store.ts'
import { conversationTexts } from '../texts.ts'

interface ConversationList {
  /** Newest first. */
  items: ConversationInfo[]

  refresh(): Promise<void>
  create(): Promise<string | null>
  select(id: string): Promise<void>
  rename(id: string, name: string): Promise<void>
  remove(id: string): Promise<void>
  openNewest(): Promise<void>
  /** Opens the newest conversation, or the first of a new app. */
  bootstrap(): Promise<void>
}

const chat = useChatStore.getState

/** Errors are stored in the provider's own words, and read here as they did when they happened. */
async function loadConversationMessages(id: string): Promise<ChatMessage[] | null> {
  try {
    const { messages } = unwrapResult(await shellApi().conversationLoad({ id }))
    return messages.map((message, place) =>
      message.kind === 'error'
        ? {
            ...message,
            text: chatErrorText(message.text),
            failedRequest: requestThatFailed(messages.slice(0, place)),
          }
        : message,
    )
  } catch (failure) {
    toast.error(conversationTexts.openFailed, { description: failureMessage(failure) })
    return null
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
      if (chat().running) await chat().stop()
      const messages = await loadConversationMessages(id)
      if (!messages) return
      chat().setConversation(id, messages)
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
      const [newest] = get().items
      const id = newest?.id ?? (await createEmpty())
      if (id === null) return
      const messages = newest ? await loadConversationMessages(id) : []
      // What failed earlier in the start-up stays in view.
      const failures = chat().messages.filter((message) => message.kind === 'error')
      if (messages) chat().setConversation(id, [...messages, ...failures])
      if (!newest) await get().refresh()
    },
  }
})
