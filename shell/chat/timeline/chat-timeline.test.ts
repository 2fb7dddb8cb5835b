/*
 * Checks how messages become timeline items, and how durations are written. Each case passes a
 * short conversation through buildChatTimeline and reduces the items to one line of words, which
 * is compared with the expected line.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChatMessage } from '../chat-message.ts'
import { message, secondsIn, toolCall } from '../testing/sample-messages.ts'
import { buildChatTimeline } from './chat-timeline.ts'
import { formatDuration } from './duration.ts'

/**
 * The fixed id is the one that outline puts among the open turns, so the state "open" unfolds this
 * request.
 */
const ask = (more?: Partial<ChatMessage>) => message('user', 'ask', { id: 'turn', ...more })
/**
 * Five seconds after the request, which gives a turn without endedAt its length.
 */
const say = (text: string) => message('assistant', text, { createdAt: secondsIn(5) })
const call = (pending = false) => toolCall('read', '', { pending })
const work = [ask({ endedAt: secondsIn(61) }), call(), call(), say('interim'), call(), say('final')]

function outline(messages: ChatMessage[], state: 'running' | 'closed' | 'open'): string {
  const items = buildChatTimeline(messages, state === 'running', new Set(state === 'open' ? ['turn'] : []))
  const words = items.map((item) => {
    if (item.type === 'message') return item.message.text
    if (item.type === 'tools') return `${item.tools.length} ${item.live ? 'live' : 'calls'}`
    // Round brackets mark a fold with nothing to open, square ones a fold that hides work.
    if (item.type === 'fold') return item.empty ? `(${item.label})` : `[${item.label}]`
    return item.type
  })
  return words.join(', ')
}

test('finished work folds away, and the running turn shows all of it', () => {
  // Some labels rest on missing or odd times. A stopped request without messages has no end, so
  // its label names no duration, and an end nine seconds before the start gives a bare "Worked". A
  // tool call made at the same moment as the request still counts as 1s.
  const cases: [ChatMessage[], Parameters<typeof outline>[1], string][] = [
    [work, 'closed', 'ask, [Worked for 1m 1s], final'],
    [work, 'open', 'ask, [Worked for 1m 1s], 2 calls, interim, 1 calls, final'],
    [work, 'running', 'ask, working, 2 calls, interim, 1 calls, final, thinking'],
    [[...work, ask({ id: 'next' })], 'running', 'ask, [Worked for 1m 1s], final, ask, working, thinking'],
    [[ask(), call(), call()], 'running', 'ask, working, 2 live'],
    [[ask(), call(true), message('approval', 'may I')], 'running', 'ask, working, 1 live, may I'],
    [[ask(), say('final')], 'closed', 'ask, final'],
    [[ask({ stopped: true }), say('half')], 'closed', 'ask, (You stopped after 5s), half'],
    [[ask({ stopped: true })], 'closed', 'ask, (You stopped this reply)'],
    [
      [ask(), message('hint', 'hint'), call(), message('error', 'error')],
      'closed',
      'ask, hint, [Worked for 1s], error',
    ],
    [[ask(), say('final'), call(), say(' ')], 'closed', 'ask, final, [Worked for 1s]'],
    [[message('activity', 'design', { endedAt: secondsIn(-9) }), call()], 'closed', 'design, [Worked]'],
    [[message('hint', 'hint'), call(true)], 'closed', 'hint, 1 calls'],
  ]
  for (const [messages, state, expected] of cases) assert.equal(outline(messages, state), expected)
})

test('durations', () => {
  // 59.5 seconds round up to 60, which is written as "1m" because units that are zero are left
  // out.
  const times = [0, Number.NaN, 59_500, 3_600_000, 3_725_000]
  assert.deepEqual(times.map(formatDuration), ['1s', '1s', '1m', '1h', '1h 2m 5s'])
})
