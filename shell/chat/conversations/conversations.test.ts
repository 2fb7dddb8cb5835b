/*
 * Plays the start, switching, joining and deleting of conversations through the real list and chat
 * stores against a scripted host, and checks the day groups and ages with fixed times. The stores
 * are module-wide and outlive a single test, so each test that uses them begins with freshPage.
 * Most steps go in through the list store, and the outcome is read from the chat store, the last
 * toast or the calls that the host has recorded.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChannelResults } from '../../../host/core/ipc/channels.ts'
import type { AgentEvent } from '../../../host/core/records/assistant-records.ts'
import { followHostEvents } from '../../root/host-events.ts'
import type { Answer } from '../../testing/scripted-bridge.ts'
import { freshPage, lastToast, lateAnswer } from '../../testing/store-stage.ts'
import { useChatStore } from '../chat-store.ts'
import { storedChat } from '../testing/chat-answers.ts'
import { message, toolCall } from '../testing/sample-messages.ts'
import { approval, says } from '../testing/scenes.ts'
import { groupConversationsByDay, relativeTimeLabel } from './conversation-list.ts'
import { useConversationListStore } from './conversation-store.ts'

const list = useConversationListStore.getState
const chat = useChatStore.getState

test('a new app gets its first conversation, and what failed before it stays in view', async () => {
  freshPage()
  chat().pushError('No models')
  await list().bootstrap()
  assert.equal(chat().messages[0]?.text, 'No models')
  assert.deepEqual(
    list().items.map(({ id }) => id),
    [chat().conversationId],
  )
})

test('another conversation stops the run first, and one that fails to load changes nothing', async () => {
  const [open, other] = [storedChat('Open'), storedChat('Other', [message('error', 'ECONNRESET')])]
  const host = freshPage({ chats: [open, other] })
  await list().bootstrap()
  // Set by hand, since no prompt was sent. It makes select take the path that stops the run before
  // it loads the other conversation.
  useChatStore.setState({ running: true })
  await list().select(other.info.id)
  assert.deepEqual(
    host.calls.slice(-2).map(({ method }) => method),
    ['agentAbort', 'conversationLoad'],
  )
  assert.match(chat().messages[0]!.text, /^Couldn't reach the model/)

  // From here on loading fails, so select must leave the other conversation in place and report
  // the failure in a toast.
  host.answers.conversationLoad = { failure: { code: 'INVALID_FILE', message: 'Damaged' } }
  await list().select(open.info.id)
  assert.deepEqual(
    [chat().conversationId, lastToast()?.title, lastToast()?.description],
    [other.info.id, 'Couldn’t open the conversation', 'Damaged'],
  )
})

test('a page that is loaded again joins the run, whatever it hears before the answer', async () => {
  // The running conversation is second in the list, so opening it shows that bootstrap prefers a
  // run over the newest entry.
  const [newest, working] = [storedChat('Renamed'), storedChat('Plants')]
  working.info.running = true
  const request = message('user', 'Add a shop')
  const call = toolCall('connection_request', '', { id: 'call', pending: true })
  const late = lateAnswer<Answer<ChannelResults['conversation-load']>>()
  const host = freshPage({ chats: [newest, working], answers: { conversationLoad: late.answer } })
  const stop = followHostEvents()
  const joining = list().bootstrap()
  // The store starts to listen just before it asks for the conversation. Once the call is
  // recorded, events sent from here on are collected for the replay.
  while (host.callsOf('conversationLoad').length === 0) await new Promise(setImmediate)
  const send = (event: AgentEvent) => host.send('onAgentEvent', event)
  send(says('I look', 'answer'))
  send({ type: 'tool-start', id: 'call', name: 'connection_request', summary: '' })
  const question = message('approval', '', { approval: approval('Shop', 'pending').approval })
  const answer = message('assistant', 'I', { id: 'answer' })
  late.give({ value: { messages: [request, answer, call, question], running: true, queued: ['And a map'] } })
  await joining
  // The store's own listening ended with the load, so these two events are not part of the replay.
  send(approval('Shop', 'allowed'))
  send({ type: 'tool-end', id: 'call', ok: true })
  assert.deepEqual(
    chat().messages.map(({ kind, text, pending }) => [kind, text, pending]),
    [
      ['user', 'Add a shop', undefined],
      ['assistant', 'I look', undefined],
      ['tool', '', false],
      ['approval', '', undefined],
      ['hint', 'Queued for later: And a map', undefined],
    ],
  )
  assert.equal(chat().messages[3]?.approval?.state, 'allowed')
  assert.deepEqual([chat().conversationId, chat().running], [working.info.id, true])

  // Cleared so that the comparison below sees only what select calls. The id is already the open
  // one, so it neither stops nor loads.
  host.calls.length = 0
  await list().select(working.info.id)
  assert.deepEqual(host.calls, [], 'a click on the open chat ends nothing')
  stop()
})

test('only deleting the open conversation opens another', async () => {
  const [open, second, third] = ['a', 'b', 'c'].map((name) => storedChat(name))
  freshPage({ chats: [open!, second!, third!] })
  await list().bootstrap()
  await list().remove(second!.info.id)
  assert.equal(chat().conversationId, open!.info.id)
  // The second one is gone by now, which makes the third the first of the refreshed list.
  await list().remove(open!.info.id)
  assert.equal(chat().conversationId, third!.info.id)
})

test('conversations are grouped by calendar days, also across a change of the clocks', () => {
  // Set before any date is made, because times without a zone are read as local. In Berlin the
  // clocks go forward on 29 March 2026, so that day has 23 hours.
  process.env.TZ = 'Europe/Berlin'
  const times = [
    '03-30T00:10',
    '03-29T01:00',
    '03-28T23:59',
    '03-23T00:00',
    '03-22T23:59',
    '02-28T00:00',
    '02-27T23:59',
  ]
  const items = [...times.map((time) => `2026-${time}`), '2025-02-01T12:00'].map((updatedAt) => ({
    ...storedChat(null).info,
    updatedAt,
  }))
  // Formatted by the same locale rules as the code under test, so the expected heading fits
  // whatever language the machine uses.
  const month = (year?: 'numeric') => new Date(2025, 1).toLocaleDateString(undefined, { month: 'long', year })
  // The times sit on both sides of each limit. 23 March is 7 calendar days back and 22 March is 8;
  // 28 February is 30 back, and 27 February is 31 and gets its month's name. Another year adds the
  // year to it.
  assert.deepEqual(
    groupConversationsByDay(items, new Date('2026-03-30T00:20')).map(({ label, items }) => [
      label,
      items.length,
    ]),
    [
      ['Today', 1],
      ['Yesterday', 1],
      ['Previous 7 days', 2],
      ['Previous 30 days', 2],
      [month(), 1],
      [month('numeric'), 1],
    ],
  )
})

test('ages are short', () => {
  const now = Date.parse('2026-03-30T12:00Z')
  // The second time is 5 minutes 59 seconds old and the third 90 minutes, so both show that ages
  // are rounded down.
  const times = ['2026-03-30T13:00Z', '2026-03-30T11:54:01Z', '2026-03-30T10:30Z', 'never', undefined]
  assert.deepEqual(
    times.map((time) => relativeTimeLabel(time, now)),
    ['now', '5m', '1h', '', ''],
  )
})
