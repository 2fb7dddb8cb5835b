import type { ShownMessage } from '../../host/core/records/assistant-records.ts'

/** A message of the host's, or one that the page made itself. */
export interface ChatMessage extends ShownMessage {
  /** In an error, or the hint after a crash: the id of the person's request that has failed. */
  failedRequest?: string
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

/** The request that an error at the end of these messages is about. None when the host itself has asked. */
export function requestThatFailed(messages: ChatMessage[]): string | undefined {
  const opener = messages.findLast(opensTurn)
  return opener?.kind === 'user' ? opener.id : undefined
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
