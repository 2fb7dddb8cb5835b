/*
 * Builds chat messages for tests and scenes on a fixed clock. Messages start from one set of
 * defaults, tool calls add their own on top, and the caller's extra fields are spread last, so
 * they win. Whole conversations are put together from these pieces as plain arrays, in the order
 * in which the chat would hold them.
 */
import type { ChatMessage } from '../chat-message.ts'

const BEGINNING = Date.parse('2026-03-01T09:00:00.000Z')

/**
 * The offset may be negative, which gives a time before the beginning.
 */
export const secondsIn = (seconds: number) => new Date(BEGINNING + seconds * 1000).toISOString()

export function message(
  kind: ChatMessage['kind'],
  text: string,
  more: Partial<ChatMessage> = {},
): ChatMessage {
  // Without an override all messages carry the same creation time, so a turn's length has to come
  // from endedAt or a later createdAt.
  return { id: crypto.randomUUID(), kind, text, createdAt: secondsIn(0), ...more }
}

export function toolCall(toolName: string, toolSummary = '', more: Partial<ChatMessage> = {}): ChatMessage {
  return message('tool', '', { toolName, toolSummary, pending: false, ok: true, ...more })
}

/**
 * A function, so that each call makes fresh random ids. The 83 seconds are shown as "Worked for 1m
 * 23s".
 */
export const plantsTurn = () => [
  message('user', 'Make me a list of plants, with the day each was last watered.', {
    endedAt: secondsIn(83),
  }),
  toolCall('read', 'APP.md'),
  toolCall('read', 'src/App.jsx'),
  toolCall('bash', 'rg -n useRecords src'),
  message('assistant', 'The app is still empty. I’ll begin with the list, and keep it in the app’s data.'),
  toolCall('write', 'src/App.jsx'),
  toolCall('edit', 'api.mjs'),
  toolCall('bash', 'npm run build', { ok: false, text: 'src/App.jsx:14:8: Unexpected "}"\n\nExit code 1' }),
  toolCall('edit', 'src/App.jsx'),
  toolCall('app_runtime', '{"action":"restart"}'),
  toolCall('preview', '{"action":"snapshot"}'),
  message(
    'assistant',
    `Your plant list is ready.

- **Add a plant** with the field at the top.
- Press **Water** and today’s date is noted.
- Plants that have waited a week move to the top.

Would you like a photo for each plant, too?`,
  ),
]

export const richAnswer = `## How watering is worked out

Each plant has an \`intervalDays\`. It counts as *thirsty* once that many days have passed, as the [care guide](https://plants.example/care) suggests.

\`\`\`js
export function isThirsty(plant, today = new Date()) {
  return differenceInCalendarDays(today, new Date(plant.lastWateredAt)) >= plant.intervalDays
}
\`\`\`

| Plant | Room | Interval | Last watered | Light | Fertiliser |
| --- | --- | ---: | --- | --- | --- |
| Monstera | Kitchen | 7 | 2026-02-24 | Indirect | Monthly |
| Aloe | Office | 21 | 2026-02-09 | Direct | Never |

> Intervals are doubled from November to February.

1. Open a plant
2. Change its interval
   - shorter in summer

- [x] Thirsty plants come first
- [ ] ~~Reminders by mail~~
`

/** A chat of `count` messages: requests, each with some work and an answer. */
export function longChat(count: number): ChatMessage[] {
  // A turn takes four messages, and a fraction is dropped: a count of 10 gives two turns, thus 8
  // messages.
  return Array.from({ length: count / 4 }, (_, turn) => [
    message('user', `Request ${turn + 1}`, { endedAt: secondsIn(12) }),
    toolCall('read', 'src/App.jsx'),
    toolCall('edit', 'src/App.jsx'),
    message('assistant', `Answer ${turn + 1}. The list is **sorted** now:\n\n- by room\n- by \`name\``),
  ]).flat()
}
