import { create } from 'zustand'
import type { ConversationMessage } from '../../host/core/records/assistant-records.ts'

interface Chat {
  messages: ConversationMessage[]
  /** The assistant is at work on the app. */
  running: boolean
  pushError(text: string): string
}

export const useChatStore = create<Chat>()((set) => ({
  messages: [],
  running: false,
  pushError(text) {
    const id = `error-${crypto.randomUUID()}`
    const message: ConversationMessage = { id, kind: 'error', text, createdAt: new Date().toISOString() }
    set((state) => ({ messages: [...state.messages, message] }))
    return id
  },
}))
