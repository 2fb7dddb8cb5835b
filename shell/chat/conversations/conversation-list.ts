/*
 * Turns conversation records into what the sidebar shows: names, day headings, short ages and
 * search results. The functions keep no state and leave their input unchanged, and the present
 * moment is a parameter, so a fixed time can be passed in. Searching keeps the order of the list,
 * on which the grouping relies.
 */
import type { ConversationInfo } from '../../../host/core/records/assistant-records.ts'
import { conversationTexts } from '../texts.ts'

export interface DayGroup {
  label: string
  items: ConversationInfo[]
}

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/**
 * Must stay in ascending order, as dayLabel takes the first bound that fits: 5 days back passes
 * over 0 and 1 and stops at 7.
 */
const DAY_LABELS: [upToDays: number, label: string][] = [
  [0, conversationTexts.today],
  [1, conversationTexts.yesterday],
  [7, conversationTexts.lastWeek],
  [30, conversationTexts.lastMonth],
]

export const nameOf = (conversation: ConversationInfo) => conversation.name || conversationTexts.untitled
export const lastChangeOf = (conversation: ConversationInfo) =>
  conversation.updatedAt || conversation.createdAt

const midnightOf = (time: Date) => new Date(time).setHours(0, 0, 0, 0)

function dateText(time: Date, now: Date, parts: Intl.DateTimeFormatOptions): string {
  const year = time.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return time.toLocaleDateString(undefined, { ...parts, year })
}

function dayLabel(time: Date, now: Date): string {
  // Rounded, since a day on which the clocks change has 23 or 25 hours.
  const days = Math.round((midnightOf(now) - midnightOf(time)) / DAY)
  return DAY_LABELS.find(([upTo]) => days <= upTo)?.[1] ?? dateText(time, now, { month: 'long' })
}

export function groupConversationsByDay(conversations: ConversationInfo[], now = new Date()): DayGroup[] {
  const groups: DayGroup[] = []
  for (const conversation of conversations) {
    const label = dayLabel(new Date(lastChangeOf(conversation)), now)
    // Only neighbours are joined, so the input has to be ordered by last change. Otherwise a label
    // could come twice, and the sidebar uses it as a key.
    if (groups.at(-1)?.label !== label) groups.push({ label, items: [] })
    groups.at(-1)!.items.push(conversation)
  }
  return groups
}

export function relativeTimeLabel(time: string | undefined, now = Date.now()): string {
  const then = new Date(time ?? '')
  const age = now - then.getTime()
  // A missing or unreadable time makes an invalid Date, whose age is NaN.
  if (Number.isNaN(age)) return ''
  // A time ahead of `now` has a negative age and ends here too.
  if (age < MINUTE) return conversationTexts.now
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m`
  if (age < DAY) return `${Math.floor(age / HOUR)}h`
  if (age < 7 * DAY) return then.toLocaleDateString(undefined, { weekday: 'short' })
  return dateText(then, new Date(now), { month: 'short', day: 'numeric' })
}

export function searchConversations(conversations: ConversationInfo[], query: string): ConversationInfo[] {
  // A blank query becomes empty text, which every text includes, so nothing is filtered out.
  const wanted = query.trim().toLowerCase()
  return conversations.filter((conversation) =>
    [nameOf(conversation), conversation.lastMessagePreview].some((text) =>
      text.toLowerCase().includes(wanted),
    ),
  )
}
