import { create } from 'zustand'
import type { ConversationMessage } from '../../host/core/records/assistant-records.ts'

interface Chat {
  messages: ConversationMessage[]
  /** The assistant is at work on the app. */
  running: boolean
  pushError(text: string): string
  pushHint(text: string): string
}

export const useChatStore = create<Chat>()((set) => {
  function push(kind: 'error' | 'hint', text: string): string {
    const id = `${kind}-${crypto.randomUUID()}`
    const message: ConversationMessage = { id, kind, text, createdAt: new Date().toISOString() }
    set((state) => ({ messages: [...state.messages, message] }))
    return id
  }
  return {
    messages: [],
    running: false,
    pushError: (text) => push('error', text),
    pushHint: (text) => push('hint', text),
  }
})
