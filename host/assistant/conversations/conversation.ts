import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import { validateFileValue } from '../../core/files/json-file.ts'
import type { ChannelArgument } from '../../core/ipc/channels.ts'
import type {
  AgentEvent,
  ConversationInfo,
  ConversationMessage,
  Interruption,
  RunEnd,
  ShownMessage,
} from '../../core/records/assistant-records.ts'

const MAX_NAME_LENGTH = 160
const DERIVED_NAME_LENGTH = 80
const PREVIEW_LENGTH = 180

const INTERRUPTIONS = [
  'recovery-point',
  'recovery-restore',
  'checkpoint-restore',
  'design-change',
  'shared-version',
  'removed-access',
  'model-providers',
  'closed-app',
  'crash',
] as const satisfies Interruption[]

const text = z.string()

const messageSchema = z.object({
  id: text,
  kind: z.enum(['user', 'assistant', 'tool', 'error', 'hint', 'activity', 'approval']),
  text,
  createdAt: text,
  reasoning: text.optional(),
  detail: text.optional(),
  activityTitle: text.optional(),
  activityCategory: text.optional(),
  images: z.array(z.object({ dataUrl: text, mimeType: text, name: text.optional() })).optional(),
  toolName: text.optional(),
  toolSummary: text.optional(),
  pending: z.boolean().optional(),
  ok: z.boolean().nullable().optional(),
  pickedElement: z.object({ label: text.max(200), tagName: text.max(100) }).optional(),
  endedAt: text.optional(),
  stopped: z.boolean().optional(),
  /** A later release may know more of them. */
  cutOffBy: z.enum(INTERRUPTIONS).optional().catch(undefined),
}) satisfies z.ZodType<ConversationMessage>

const runSchema = z.object({
  id: z.uuid(),
  status: z.enum(['running', 'completed', 'cancelled', 'failed', 'interrupted']),
  startedAt: text,
  endedAt: text.optional(),
})

export const conversationSchema = z.object({
  version: z.literal(1),
  id: z.uuid(),
  name: text.nullable(),
  createdAt: text,
  updatedAt: text,
  provider: z.enum(['openai', 'anthropic']).nullable(),
  model: text.nullable(),
  /** The engine's own thread or session, which a later harness resumes. */
  nativeSessionId: text.optional(),
  messages: z.array(messageSchema),
  runs: z.array(runSchema),
})

export type Conversation = z.output<typeof conversationSchema>
export type ConversationRun = z.output<typeof runSchema>

/** Who ends a run before it is done: the person, or something that needs the app or the engine. */
export type Ending = 'stop' | Interruption
export type TurnEnd = Exclude<RunEnd, { outcome: 'refused' }>

/** The conversation of the file at `path`, which is named by its id. */
export function parseConversation(text: string, path: string): Conversation {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (cause) {
    // The parser's own message quotes the conversation.
    throw new CodedError('INVALID_FILE', `${path} is not valid JSON`, { cause })
  }
  const conversation = validateFileValue(value, conversationSchema, path)
  if (conversation.id !== basename(path, '.json')) {
    throw new CodedError('INVALID_FILE', 'Conversation identity mismatch')
  }
  return conversation
}

export const now = () => new Date().toISOString()

export const conversationName = (name = '') => name.trim().slice(0, MAX_NAME_LENGTH) || null

export function newConversation(name?: string): Conversation {
  const createdAt = now()
  return {
    version: 1,
    id: randomUUID(),
    name: conversationName(name),
    createdAt,
    updatedAt: createdAt,
    provider: null,
    model: null,
    messages: [],
    runs: [],
  }
}

export function newMessage(
  kind: ConversationMessage['kind'],
  fields: Partial<Omit<ConversationMessage, 'kind'>> = {},
): ConversationMessage {
  return { id: randomUUID(), kind, text: '', createdAt: now(), ...fields }
}

export function promptMessage({
  id,
  text,
  images = [],
  display,
}: ChannelArgument<'prompt'>): ConversationMessage {
  const pictures = images.map(({ data, mimeType }) => ({
    dataUrl: data.startsWith('data:') ? data : `data:${mimeType};base64,${data}`,
    mimeType,
  }))
  return newMessage('user', {
    ...(id && { id }),
    text: display?.text ?? text,
    ...(display?.pickedElement && { pickedElement: display.pickedElement }),
    ...(pictures.length > 0 && { images: pictures }),
  })
}

/** What a checkpoint before this turn is called. A prompt may be nothing but pictures, or an element of the page. */
export function titleOf({ activityTitle, text, pickedElement, images = [] }: ConversationMessage): string {
  return (
    activityTitle || text.trim() || pickedElement?.label || (images.length > 1 ? 'Pictures' : 'A picture')
  )
}

/** The messages with those that aren't stored, each where it came up. */
export function withUnstored(messages: readonly ShownMessage[], unstored: ShownMessage[]): ShownMessage[] {
  const all = [...messages]
  for (const message of unstored) {
    const later = all.findIndex(({ createdAt }) => createdAt > message.createdAt)
    all.splice(later === -1 ? all.length : later, 0, message)
  }
  return all
}

/** An entry of the host in the chat. */
export interface Activity {
  title: string
  text: string
  /** What the agent is told, or what the person may want to know. */
  detail: string
  category: string
}

export function activityMessage({ title, text, detail, category }: Activity): ConversationMessage {
  return newMessage('activity', { text, detail, activityTitle: title, activityCategory: category })
}

export function activityEvent(
  { id, text, createdAt, detail = '', activityTitle = '', activityCategory = '' }: ConversationMessage,
  startsTurn: boolean,
): AgentEvent {
  const about = { title: activityTitle, text, detail, category: activityCategory }
  return { type: 'activity', id, ...about, createdAt, startsTurn }
}

export function conversationInfo({
  id,
  name,
  createdAt,
  updatedAt,
  messages,
  runs,
}: Conversation): ConversationInfo {
  const spoken = messages.filter(({ kind }) => kind === 'user' || kind === 'assistant')
  const firstPrompt = spoken.find(({ kind }) => kind === 'user')
  return {
    id,
    name: name ?? (firstPrompt?.text.slice(0, DERIVED_NAME_LENGTH) || null),
    createdAt,
    updatedAt,
    messageCount: spoken.length,
    lastMessagePreview: spoken.at(-1)?.text.slice(0, PREVIEW_LENGTH) ?? '',
    ...(runs.some(({ status }) => status === 'running') && { running: true }),
  }
}

/** Closes what a process that died has left running. False when there was nothing. */
export function closeInterruptedRuns({ runs, messages }: Conversation): boolean {
  const interrupted = runs.filter(({ status }) => status === 'running')
  if (interrupted.length === 0) return false
  for (const run of interrupted) {
    run.status = 'interrupted'
    run.endedAt = now()
    const request = messages.find(({ createdAt }) => createdAt === run.startedAt)
    // Nobody knows when the process died; its last message is near enough.
    if (request) Object.assign(request, { cutOffBy: 'crash', endedAt: messages.at(-1)?.createdAt })
  }
  for (const message of messages.filter(({ pending }) => pending)) {
    message.pending = false
    message.ok = false
  }
  messages.push(
    newMessage('hint', { text: 'The previous run was interrupted. Review the app before continuing.' }),
  )
  return true
}
