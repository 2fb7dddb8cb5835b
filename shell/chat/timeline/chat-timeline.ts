/*
 * Turns the flat list of messages into the rows that the chat draws. The messages are first split
 * into turns, each begun by a message that opens one. The last turn of a running chat is then
 * shown in full under a timer, while the others keep their final answer and notices and fold the
 * rest. Which folds are open is decided by the caller, through a set of opener ids.
 */
import { type ChatMessage, opensTurn } from '../chat-message.ts'
import { timelineTexts } from '../texts.ts'
import { formatDuration } from './duration.ts'

export type TimelineItem = { key: string } & (
  | { type: 'message'; message: ChatMessage }
  | { type: 'tools'; tools: ChatMessage[]; live: boolean }
  | { type: 'fold'; turn: string; label: string; open: boolean; empty: boolean }
  | { type: 'working'; since: string }
  | { type: 'thinking' }
)

interface Turn {
  /** Absent for what stands before the first request. */
  opener?: ChatMessage
  messages: ChatMessage[]
}

const ALWAYS_SHOWN: ChatMessage['kind'][] = ['error', 'hint', 'approval']

function splitIntoTurns(messages: ChatMessage[]): Turn[] {
  const turns: Turn[] = []
  for (const message of messages) {
    // Blank answers are dropped before anything else, as one at the end would otherwise be taken
    // for the final answer and push the real one into the fold.
    if (message.kind === 'assistant' && message.text.trim() === '') continue
    const current = turns.at(-1)
    if (opensTurn(message)) turns.push({ opener: message, messages: [] })
    else if (current) current.messages.push(message)
    else turns.push({ messages: [message] })
  }
  return turns
}

/** Tool calls that follow each other become one item. */
function grouped(messages: ChatMessage[], running = false): TimelineItem[] {
  const items: TimelineItem[] = []
  for (const message of messages) {
    const last = items.at(-1)
    const live = running && message.pending === true
    if (message.kind !== 'tool') items.push({ type: 'message', key: message.id, message })
    else if (last?.type !== 'tools') items.push({ type: 'tools', key: message.id, tools: [message], live })
    else {
      last.tools.push(message)
      last.live ||= live
    }
  }
  return items
}

export function turnFoldLabelText(opener: ChatMessage, messages: ChatMessage[]): string {
  // A turn without endedAt ends with its last message. If there is none, the empty string parses
  // to NaN, the comparison below fails and the duration stays null.
  const end = opener.endedAt ?? messages.at(-1)?.createdAt ?? ''
  const elapsed = Date.parse(end) - Date.parse(opener.createdAt)
  const duration = elapsed >= 0 ? formatDuration(elapsed) : null
  if (opener.cutOffBy) return timelineTexts.cutOff(opener.cutOffBy, duration)
  return opener.stopped ? timelineTexts.stopped(duration) : timelineTexts.worked(duration)
}

function runningTurn({ opener, messages }: Turn): TimelineItem[] {
  const since = (opener ?? messages[0])?.createdAt ?? new Date().toISOString()
  const items = grouped(messages, true)
  const last = items.at(-1)
  // The last group stays live between two calls, when none is pending, and so stands in for the
  // thinking row.
  if (last?.type === 'tools') last.live = true
  else if (!messages.some((message) => message.pending)) items.push({ type: 'thinking', key: 'thinking' })
  return [{ type: 'working', key: 'working', since }, ...items]
}

function finishedTurn({ opener, messages }: Turn, openTurns: ReadonlySet<string>): TimelineItem[] {
  const finalAnswer = messages.findLast((message) => message.kind === 'assistant')
  const isWork = (message: ChatMessage) => message !== finalAnswer && !ALWAYS_SHOWN.includes(message.kind)
  const firstWork = messages.findIndex(isWork)
  const empty = firstWork === -1
  // Without an opener there is no id to fold by. A turn without work needs the line only to say
  // that it was stopped or cut off.
  if (!opener || (empty && !opener.stopped && !opener.cutOffBy)) return grouped(messages)

  // The fold stands where the work begins, so a hint before the first tool call stays above it.
  // Without work the index is -1, and the line goes to the top.
  const place = Math.max(firstWork, 0)
  const open = openTurns.has(opener.id)
  const label = turnFoldLabelText(opener, messages)
  return [
    ...grouped(messages.slice(0, place)),
    { type: 'fold', key: `fold-${opener.id}`, turn: opener.id, label, open, empty },
    ...grouped(messages.slice(place).filter((message) => open || !isWork(message))),
  ]
}

/** What the chat shows of its messages: the running turn in full, every other with its work folded away. */
export function buildChatTimeline(
  messages: ChatMessage[],
  running: boolean,
  openTurns: ReadonlySet<string>,
): TimelineItem[] {
  const turns = splitIntoTurns(messages)
  return turns.flatMap((turn) => [
    ...grouped(turn.opener ? [turn.opener] : []),
    ...(running && turn === turns.at(-1) ? runningTurn(turn) : finishedTurn(turn, openTurns)),
  ])
}

/** Where the turn begins that holds the message at `index`. */
export function turnStartAt(messages: ChatMessage[], index: number): number {
  // An index below zero, or no opener up to that point, gives 0. With requests at 0 and 4, index 6
  // gives 4.
  return Math.max(0, messages.slice(0, Math.max(0, index + 1)).findLastIndex(opensTurn))
}
