import type { ConnectionApproval, ConversationMessage } from '../../host/core/records/assistant-records.ts'

/** A stored message, or one that the page made itself. Approvals are never stored. */
export interface ChatMessage extends ConversationMessage {
  approval?: ConnectionApproval
}

export type MessageFields = Pick<ChatMessage, 'kind'> & Partial<ChatMessage>
export type MessagePatch = Partial<ChatMessage> | ((message: ChatMessage) => Partial<ChatMessage>)
export type ImageAttachment = NonNullable<ChatMessage['images']>[number]

export function makeClientId(prefix = 'id'): string {
  return `${prefix}-${crypto.randomUUID()}`
}

export function newMessage({ id, ...fields }: MessageFields): ChatMessage {
  return { text: '', createdAt: new Date().toISOString(), ...fields, id: id ?? makeClientId(fields.kind) }
}

/** A turn begins with a request of the person or with an action of the host. */
export function opensTurn(message: ChatMessage): boolean {
  return message.kind === 'user' || message.kind === 'activity'
}

/** Every other message keeps its object, so its card is not drawn again. */
export function withPatch(
  messages: ChatMessage[],
  id: string | undefined,
  patch: MessagePatch,
): ChatMessage[] {
  const index = messages.findLastIndex((message) => message.id === id)
  const old = messages[index]
  if (!old) return messages
  return messages.with(index, { ...old, ...(typeof patch === 'function' ? patch(old) : patch) })
}
