import type {
  AgentEvent,
  ConnectionApproval,
  NotSent,
  Refusal,
  RunEnd,
  ShownMessage,
} from '../../host/core/records/assistant-records.ts'
import { chatErrorText } from './chat-errors.ts'
import {
  type ChatMessage,
  type MessageFields,
  type MessagePatch,
  newMessage,
  opensTurn,
  requestThatFailed,
  withPatch,
} from './chat-message.ts'
import { chatTexts } from './texts.ts'

/** What the agent's events act on. */
export interface Transcript {
  messages: ChatMessage[]
  /** The assistant is at work on the app. */
  running: boolean
}

type EventOf<T extends AgentEvent['type']> = Extract<AgentEvent, { type: T }>

/** Adds the message, or patches the one that is there already. */
function withMessage(messages: ChatMessage[], fields: MessageFields, patch?: MessagePatch): ChatMessage[] {
  if (messages.findLastIndex(({ id }) => id === fields.id) === -1) return [...messages, newMessage(fields)]
  return patch ? withPatch(messages, fields.id, patch) : messages
}

function activity(event: EventOf<'activity'>): MessageFields {
  return {
    kind: 'activity',
    id: event.id || undefined,
    text: event.text || chatTexts.activityText,
    detail: event.detail,
    activityTitle: event.title || chatTexts.activityTitle,
    activityCategory: event.category,
    createdAt: event.createdAt || new Date().toISOString(),
  }
}

function withApproval(messages: ChatMessage[], approval: ConnectionApproval): ChatMessage[] {
  const card = messages.findLast((message) => message.approval?.id === approval.id)
  return withMessage(messages, { kind: 'approval', approval, id: card?.id }, { approval })
}

const aboutFailure = (messages: ChatMessage[], error: unknown) => ({
  text: chatErrorText(error),
  failedRequest: requestThatFailed(messages),
})

/** An instruction of the host is explained by whoever has given it. */
function withRefusal(messages: ChatMessage[], refusal?: Refusal): ChatMessage[] {
  const request = messages.find(({ id }) => id === refusal?.request)
  if (!refusal || request?.kind !== 'user') return messages
  const { code } = refusal
  const about = { text: chatErrorText(refusal), failedRequest: request.id, refusal: code }
  return [...messages, newMessage({ kind: 'error', ...about })]
}

function withEnd(messages: ChatMessage[], end: RunEnd): ChatMessage[] {
  const ended = withPatch(messages, messages.findLast(opensTurn)?.id, ({ endedAt }) => ({
    endedAt: endedAt ?? new Date().toISOString(),
    ...(end.outcome === 'stopped' && { stopped: true }),
    ...(end.outcome === 'cut-off' && { cutOffBy: end.by }),
  }))
  if (end.outcome === 'refused') return withRefusal(ended, end.refusal)
  if (end.outcome !== 'failed') return ended
  return withMessage(ended, { kind: 'error', id: end.id, ...aboutFailure(ended, end.error) })
}

/** An event holds all that there is so far, so one that comes twice, or after what it tells is known, does no harm. */
export function changeByEvent(chat: Transcript, event: AgentEvent): Partial<Transcript> {
  const { messages } = chat
  switch (event.type) {
    case 'request':
      return { messages: withMessage(messages, event.message), running: true }
    case 'activity':
      return {
        messages: withMessage(messages, activity(event)),
        running: chat.running || event.startsTurn,
      }
    case 'text': {
      const { id, text } = event
      return { messages: withMessage(messages, { kind: 'assistant', id, text }, { text }) }
    }
    case 'thinking': {
      const { id, reasoning } = event
      return { messages: withMessage(messages, { kind: 'assistant', id, reasoning }, { reasoning }) }
    }
    case 'approval':
      return { messages: withApproval(messages, event.approval) }
    case 'tool-start': {
      const { id, name, summary } = event
      const call = { toolName: name || 'tool', toolSummary: summary, pending: true, ok: null }
      return { messages: withMessage(messages, { kind: 'tool', id, ...call }) }
    }
    case 'tool-end': {
      const { id, ok, error } = event
      return { messages: withPatch(messages, id, { pending: false, ok, ...(error && { detail: error }) }) }
    }
    case 'done': {
      const { notSent = [] } = event
      const hint = ({ id, text }: NotSent) => ({ kind: 'hint' as const, id, text: chatTexts.notSent(text) })
      const ended = withEnd(messages, event)
      return {
        messages: notSent.reduce((all, request) => withMessage(all, hint(request)), ended),
        running: false,
      }
    }
    default:
      return {}
  }
}

/** The hint that a crash leaves. The line of its turn tells of the crash, so it says only what to do. */
function aboutCrash(earlier: ChatMessage[]): Partial<ChatMessage> {
  if (earlier.findLast(opensTurn)?.cutOffBy !== 'crash') return {}
  return { text: chatTexts.afterCrash, failedRequest: requestThatFailed(earlier) }
}

/** Errors are stored in the provider's own words, and read here as they did when they happened. */
export function storedMessages(messages: ShownMessage[]): ChatMessage[] {
  return messages.map((message, place) => {
    const earlier = () => messages.slice(0, place)
    if (message.kind === 'error') {
      const { refusal: code, text } = message
      return { ...message, ...aboutFailure(earlier(), code ? { code, message: text } : text) }
    }
    return message.kind === 'hint' ? { ...message, ...aboutCrash(earlier()) } : message
  })
}
