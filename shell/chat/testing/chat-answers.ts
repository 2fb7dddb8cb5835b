/*
 * Imitates the host's side of the chat for tests, with the conversations in an array and the
 * prompts that wait in a queue. The handlers share both, so what one changes the next one sees.
 * The caller's array is changed in place.
 */
import type {
  AgentEvent,
  ConversationInfo,
  ConversationMessage,
} from '../../../host/core/records/assistant-records.ts'
import type { Answers } from '../../testing/scripted-bridge.ts'

export interface StoredChat {
  info: ConversationInfo
  messages: ConversationMessage[]
}

export function storedChat(
  name: string | null,
  messages: ConversationMessage[] = [],
  hoursAgo = 0,
): StoredChat {
  const time = new Date(Date.now() - hoursAgo * 3_600_000).toISOString()
  const info = {
    id: crypto.randomUUID(),
    name,
    createdAt: time,
    updatedAt: time,
    messageCount: messages.length,
    lastMessagePreview: messages.at(-1)?.text.slice(0, 180) ?? '',
  }
  return { info, messages }
}

/** The small host's conversations. A prompt runs until the test sends its `done`, or the person stops it. */
export function chatAnswers(chats: StoredChat[], send: (event: AgentEvent) => void): Answers {
  const find = (id: string) => chats.find(({ info }) => info.id === id)!
  const queue: string[] = []

  function create() {
    // Added at the front, because the list is handed out in this order and its readers expect the
    // newest first.
    chats.unshift(storedChat(null))
    return chats[0]!.info
  }

  return {
    conversationList: () => ({ value: chats.map(({ info }) => info) }),
    conversationCreate: () => ({ value: create() }),
    conversationLoad: ({ id }) => ({ value: { messages: find(id).messages, running: false, queued: [] } }),
    conversationRename({ id, name }) {
      const chat = find(id)
      chat.info = { ...chat.info, name }
      return { value: chat.info }
    },
    conversationDelete({ id }) {
      chats.splice(chats.indexOf(find(id)), 1)
      // Evaluated after the removal. Deleting the last conversation creates an empty one, so there
      // is always an id to name as active.
      return { value: { id, activeId: (chats[0]?.info ?? create()).id } }
    },
    prompt({ text, streamingBehavior }) {
      // Only a follow-up is queued and answered at once.
      if (streamingBehavior !== 'followUp') return 'never'
      queue.push(text)
      return { value: undefined }
    },
    // The end of the run tells what was dropped.
    agentQueueClear: () => ({ value: { followUp: [...queue] } }),
    agentAbort() {
      // `splice(0)` empties the queue while reading it, so a second stop reports nothing twice.
      const notSent = queue.splice(0).map((text) => ({ id: crypto.randomUUID(), text }))
      send({ type: 'done', outcome: 'stopped', notSent })
      return { value: undefined }
    },
  }
}
