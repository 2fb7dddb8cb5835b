import type { AgentEvent, ConnectionApproval } from '../../host/core/records/assistant-records.ts'
import { chatErrorText } from './chat-errors.ts'
import { type ChatMessage, newMessage, opensTurn, requestThatFailed, withPatch } from './chat-message.ts'
import { chatTexts } from './texts.ts'

/** What the agent's events act on. */
export interface Transcript {
  messages: ChatMessage[]
  /** The assistant is at work on the app. */
  running: boolean
  /** The answer that streamed text and reasoning go into. */
  _currentTextId: string | null
  /** From the engine's id of a call that has not ended to the id of its message. */
  _toolIds: ReadonlyMap<string, string>
}

type Change = Partial<Transcript>
type EventOf<T extends AgentEvent['type']> = Extract<AgentEvent, { type: T }>

function activity({ messages, running }: Transcript, event: EventOf<'activity'>): Change {
  if (messages.some((message) => message.id === event.id)) return {}
  const message = newMessage({
    kind: 'activity',
    id: event.id || undefined,
    text: event.text || chatTexts.activityText,
    detail: event.detail,
    activityTitle: event.title || chatTexts.activityTitle,
    activityCategory: event.category,
    createdAt: event.createdAt || new Date().toISOString(),
  })
  return { messages: [...messages, message], _currentTextId: null, running: running || event.startsTurn }
}

/** An event holds the whole text so far, so a piece that was missed does no harm. */
function streamed(
  chat: Transcript,
  field: 'text' | 'reasoning',
  whole: string | undefined,
  delta = '',
): Change {
  if (chat._currentTextId !== null) {
    const grown = (answer: ChatMessage) => ({ [field]: whole ?? (answer[field] ?? '') + delta })
    return { messages: withPatch(chat.messages, chat._currentTextId, grown) }
  }
  const content = whole ?? delta
  if (content.trim() === '') return {}
  const answer = newMessage({ kind: 'assistant', [field]: content })
  return { messages: [...chat.messages, answer], _currentTextId: answer.id }
}

function approvalChanged({ messages }: Transcript, approval: ConnectionApproval): Change {
  const card = messages.findLast((message) => message.approval?.id === approval.id)
  if (card) return { messages: withPatch(messages, card.id, { approval }) }
  return { messages: [...messages, newMessage({ kind: 'approval', approval })] }
}

function toolStarted({ messages, _toolIds }: Transcript, event: EventOf<'tool-start'>): Change {
  if (_toolIds.has(event.id)) return { _currentTextId: null }
  const tool = newMessage({
    kind: 'tool',
    toolName: event.name || 'tool',
    toolSummary: event.summary ?? '',
    pending: true,
    ok: null,
  })
  return {
    messages: [...messages, tool],
    _currentTextId: null,
    _toolIds: new Map(_toolIds).set(event.id, tool.id),
  }
}

function toolEnded({ messages, _toolIds }: Transcript, { id, ok, error }: EventOf<'tool-end'>): Change {
  const remaining = new Map(_toolIds)
  remaining.delete(id)
  const outcome = { pending: false, ok, ...(error && { detail: error }) }
  return { messages: withPatch(messages, _toolIds.get(id), outcome), _toolIds: remaining }
}

function runError(messages: ChatMessage[], error: string): ChatMessage {
  return newMessage({
    kind: 'error',
    text: chatErrorText(error),
    failedRequest: requestThatFailed(messages),
  })
}

function done(chat: Transcript, error: string | undefined): Change {
  const messages = withPatch(chat.messages, chat.messages.findLast(opensTurn)?.id, ({ endedAt }) => ({
    endedAt: endedAt ?? new Date().toISOString(),
  }))
  return {
    messages: error ? [...messages, runError(messages, error)] : messages,
    _currentTextId: null,
    running: false,
  }
}

export function changeByEvent(chat: Transcript, event: AgentEvent): Change {
  switch (event.type) {
    case 'activity':
      return activity(chat, event)
    case 'text':
      return streamed(chat, 'text', event.text, event.delta)
    case 'thinking':
      return streamed(chat, 'reasoning', event.reasoning, event.delta)
    case 'approval':
      return approvalChanged(chat, event.approval)
    case 'tool-start':
      return toolStarted(chat, event)
    case 'tool-end':
      return toolEnded(chat, event)
    case 'done':
      return done(chat, event.error)
    default:
      return {}
  }
}
