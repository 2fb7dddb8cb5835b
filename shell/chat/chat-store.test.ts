/*
 * Runs the real chat store against a scripted host and checks the conversation that comes out. A
 * test sets up a page with freshPage, drives the store through send, retry and stop or feeds it
 * agent events, then compares the messages, the running flag and the calls that reached the host.
 * The order in which answers and events arrive matters in most of these tests, so they hold
 * answers back with lateAnswer and let pending work proceed with answered. The last test stands
 * apart and checks only the wording of errors.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChannelArgument } from '../../host/core/ipc/channels.ts'
import type { AgentEvent, ConversationInfo } from '../../host/core/records/assistant-records.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { startPage } from '../root/start-up.ts'
import type { Answer } from '../testing/scripted-bridge.ts'
import { freshPage, lastToast, lateAnswer } from '../testing/store-stage.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { chatErrorText } from './chat-errors.ts'
import { useChatStore } from './chat-store.ts'
import { storedChat } from './testing/chat-answers.ts'
import { message } from './testing/sample-messages.ts'
import { approval, says } from './testing/scenes.ts'

/**
 * The getter itself is kept, not its result: each chat() reads the state of that moment, so a
 * message taken earlier stays the old object after a change.
 */
const chat = useChatStore.getState
const lines = () => chat().messages.map(({ kind, text }) => `${kind}: ${text}`)
/**
 * setImmediate fires after the promise callbacks that are already waiting, so awaiting this lets a
 * send run on until it needs something that has not been answered.
 */
const answered = () => new Promise(setImmediate)
/**
 * Events are applied one after the other in the same tick, so no waiting send or stop can continue
 * between two of them.
 */
const hear = (...events: AgentEvent[]) => events.forEach(chat().applyEvent)
const succeeds = { value: undefined }

// This one stands first: the start-up settles once in a page's life.
test('the first request waits for the start-up and goes into the conversation that it opened', async () => {
  const stored = storedChat('Plants')
  const host = freshPage({ chats: [stored], answers: { prompt: succeeds } })
  // Not awaited, because send cannot finish before startPage has run. The blanks around the word
  // are trimmed, so the host gets 'Hello'.
  const sent = chat().send('  Hello ')
  await answered()
  assert.deepEqual(host.callsOf('prompt'), [])
  await startPage()
  await sent
  // The message in the chat and the prompt share one id. The run is still on after the prompt has
  // succeeded, since a success does not clear the running flag in the store.
  const [request] = chat().messages
  assert.deepEqual(host.callsOf('prompt'), [{ id: request?.id, text: 'Hello', images: [] }])
  assert.deepEqual([chat().conversationId, lines(), chat().running], [stored.info.id, ['user: Hello'], true])

  // send looks at switching before it looks at running. The run from above is still on, yet this
  // text is not even queued, and the count of prompts stays at one.
  useWorkspaceStore.setState({ switching: true })
  await chat().send('Too late')
  assert.equal(host.callsOf('prompt').length, 1)
})

test('events become answers, tool calls and one end', async () => {
  freshPage()
  void chat().send('Plants')
  await answered()
  // Taken before the events, so that the check below can compare the object itself and not just
  // its fields.
  const request = chat().messages[0]
  // Eleven events leave five messages. The request has the id of the line already there and adds
  // none; 'I' followed by 'I will look' reads 'I will look'; the second start of tool a and the
  // end of an unknown tool add nothing; both approvals land on one card.
  hear(
    { type: 'request', message: message('user', 'Plants', { id: request!.id }) },
    { type: 'thinking', id: 'first', delta: 'Hm', reasoning: 'Hm' },
    says('I', 'first'),
    says('I will look', 'first'),
    { type: 'tool-start', id: 'a', name: 'bash', summary: 'ls' },
    { type: 'tool-start', id: 'a', name: 'bash', summary: 'ls' },
    { type: 'tool-end', id: 'unknown', ok: true },
    approval('Shop', 'pending'),
    approval('Shop', 'allowed'),
    { type: 'tool-end', id: 'a', ok: false, error: 'No such file' },
    says('Sorry', 'second'),
  )
  const [first, answer, tool, card] = chat().messages
  assert.equal(first, request, 'a message that did not change keeps its object')
  assert.deepEqual(
    [answer?.reasoning, tool?.pending, tool?.ok, tool?.detail, card?.approval?.state],
    ['Hm', false, false, 'No such file', 'allowed'],
  )
  const notSent = [{ id: 'waiting', text: 'And a map' }]
  const failure = { type: 'done', outcome: 'failed', error: '429', id: 'error', notSent } as const
  // The same end is heard twice and must leave one error and one hint. The bare '429' comes out as
  // the sentence about the rate limit, and the text in notSent becomes the hint.
  hear(failure, failure)
  assert.deepEqual(lines(), [
    ...['user: Plants', 'assistant: I will look', 'tool: ', 'approval: ', 'assistant: Sorry'],
    'error: Rate limit reached. Wait a few seconds and try again.',
    'hint: Not sent: And a map',
  ])
  assert.ok(!chat().running && chat().messages[0]?.endedAt)
})

test('an action of the host is shown once, and runs only when it starts a turn', () => {
  freshPage()
  const about = { type: 'activity', title: '', text: '', detail: '', category: '', createdAt: '' } as const
  // An activity that starts no turn adds its message but leaves the chat idle.
  hear({ ...about, id: 'a', startsTurn: false })
  assert.equal(chat().running, false)
  // Activity b comes twice under one id, so with a there are two messages, not three.
  hear({ ...about, id: 'b', startsTurn: true }, { ...about, id: 'b', startsTurn: true })
  assert.deepEqual([chat().running, chat().messages.length], [true, 2])
})

test('the model gets the picked element, the chat the person’s words, and a retry is the same request', async () => {
  // The 401 in this message changes nothing: a failure with this code is shown word for word,
  // while the uncoded 'unexpected status 401 Unauthorized' in the last test turns into "There's a
  // problem".
  const failure = { code: 'NO_MODEL_PROVIDER', message: 'Connect a provider first (401).' }
  const host = freshPage({ answers: { prompt: { failure } } })
  const element = { label: 'button “Save”', tagName: 'BUTTON' }
  useShellUiStore.getState().receivePickedElement({ ...element, selector: '#save' })
  await chat().send('Make it green', [{ dataUrl: 'data:image/png;base64,AA', mimeType: 'image/png' }])
  assert.deepEqual(lines(), ['user: Make it green', 'error: Connect a provider first (401).'])

  const [request, error] = chat().messages
  assert.deepEqual([error?.failedRequest, error?.refusal], [request?.id, 'NO_MODEL_PROVIDER'])
  // A prompt in between, so the retry has to find the older request by its id. The refusals have
  // ended the runs before it, or retry would return without sending.
  await chat().send('Never mind')
  await chat().retry(request!.id)
  // The gap skips the call for 'Never mind'.
  const [first, , second] = host.callsOf('prompt') as ChannelArgument<'prompt'>[]
  const images = [{ data: 'data:image/png;base64,AA', mimeType: 'image/png' }]
  // The description of the element comes first and the person's words close the prompt. The s flag
  // lets the dot run across line breaks.
  assert.match(first!.text, /"selector": "#save".*User request:\nMake it green$/s)
  assert.deepEqual(
    [first!.display, first!.images],
    [{ text: 'Make it green', pickedElement: element }, images],
  )
  // A retry is a new request with an id of its own. Text, display and images are equal, although
  // the picked element was cleared from the UI store at the first send.
  assert.deepEqual(second, { ...first!, id: second?.id })
})

test('a refusal is told once, also to a page that was loaded while the request waited', async () => {
  const refusal = { code: 'NO_MODEL_PROVIDER', message: 'Connect a provider first.' }
  // Holds the answer to the prompt open, so that the event with the refusal can arrive before it.
  const answer = lateAnswer<Answer<undefined>>()
  freshPage({ answers: { prompt: answer.answer } })
  const sent = chat().send('Plants')
  await answered()
  const [request] = chat().messages
  const told = { kind: 'error', text: refusal.message, failedRequest: request!.id, refusal: refusal.code }
  const refused = { type: 'done', outcome: 'refused', refusal: { request: request!.id, ...refusal } } as const
  hear(refused)
  // The same refusal now comes as the answer. run finds a message whose failedRequest is this id
  // and adds no second error.
  answer.give({ failure: refusal })
  await sent
  assert.partialDeepStrictEqual(chat(), { messages: [{ text: 'Plants' }, told], running: false })
  // partialDeepStrictEqual accepts a longer array than the expected one, so a repeated error would
  // show only in this count.
  assert.equal(chat().messages.length, 2)

  // Stands for a page that joined in the middle of the run: it has the request but made no prompt
  // call of its own, so the event alone has to bring the error.
  chat().setConversation('joined', [request!], true)
  hear(refused)
  assert.partialDeepStrictEqual(chat(), { messages: [{ text: 'Plants' }, told], running: false })
})

test('stopping names what was still queued, and ends the run even when the host fails', async () => {
  const host = freshPage()
  // Passes the events of the host on to the store. stop itself ends a run without naming unsent
  // texts, so the 'Not sent' hint has to come this way.
  host.api.onAgentEvent(hear)
  void chat().send('One')
  await answered()
  await chat().send('Two')
  // Does nothing while a run is on, which the list of lines below confirms: 'One' stands there
  // once.
  await chat().retry(chat().messages[0]!.id)
  await chat().stop()
  assert.deepEqual(lines(), ['user: One', 'hint: Queued for later: Two', 'hint: Not sent: Two'])
  assert.deepEqual(
    [chat().messages[0]?.stopped, chat().running, host.calls.at(-1)?.method],
    [true, false, 'agentAbort'],
  )

  // With the abort failing, the person gets a toast, and the run must end in the page all the
  // same.
  host.answers.agentAbort = { failure: { code: 'UNEXPECTED', message: 'No answer' } }
  void chat().send('Three')
  await answered()
  await chat().stop()
  assert.deepEqual([chat().running, lastToast()?.title], [false, 'No answer'])
})

test('answers that come late neither send a stopped request nor end a newer run', async () => {
  const creation = lateAnswer<Answer<ConversationInfo>>()
  const refusal = lateAnswer<Answer<undefined>>()
  const host = freshPage({ answers: { conversationCreate: creation.answer, prompt: refusal.answer } })
  const stopped = chat().send('Never mind')
  await answered()
  // Stops while the conversation is still being created. When the creation is answered, run sees
  // that the chat is idle and returns before the prompt.
  await chat().stop()
  creation.give({ value: storedChat(null).info })
  await stopped
  assert.deepEqual(host.callsOf('prompt'), [])

  const old = chat().send('One')
  await answered()
  await chat().stop()
  // Keeps 'Two' running while the refusal of 'One' arrives. That refusal belongs to an older
  // request than the newest, so it must not end the run.
  host.answers.prompt = 'never'
  void chat().send('Two')
  await answered()
  refusal.give({ failure: { code: 'NO_MODEL_PROVIDER', message: 'No model' } })
  await old
  assert.equal(chat().running, true)

  const abort = lateAnswer<Answer<undefined>>()
  host.answers.agentAbort = abort.answer
  const stopping = chat().stop()
  await answered()
  // The event ends the run while stop still waits for its answer, and 'Three' starts in the gap.
  // stop remembered the id of 'Two', so its late return leaves 'Three' running.
  hear({ type: 'done', outcome: 'stopped' })
  void chat().send('Three')
  await answered()
  abort.give(succeeds)
  await stopping
  assert.equal(chat().running, true)
})

test('what the engines write when they fail reads as a sentence', () => {
  // Pairs the beginning of the shown sentence with raw texts that must lead to it. Several hold a
  // clue to another case: "open '401'" is still a full disk, 'disk quota exceeded' is no usage
  // limit, and '429' means the usage limit only when the text also speaks of a quota.
  const cases: [string, string[]][] = [
    [
      'The model is busy',
      [
        'We’re currently experiencing high demand, which may cause temporary errors.',
        'API Error: 500 Oops. This is a server-side issue, usually temporary',
        '503 after a timeout',
        'API Error: Server is temporarily limiting requests (not your usage limit) · Slow down',
        'Selected model is at capacity. Please try a different model.',
      ],
    ],
    [
      "You've reached your plan's usage limit — try again later or",
      [
        '429: rate limit and quota exceeded',
        'Your workspace is out of credits. Add credits to continue.',
        "You're out of usage credits",
      ],
    ],
    [
      "You've reached your plan's usage limit — try again after 1:18pm (UTC) or",
      ["You've hit your session limit · resets 1:18pm (UTC) · progress saved"],
    ],
    [
      "You've reached your plan's usage limit — try again after Jan 2, 2027, 4:08pm (UTC) or",
      ["You've hit your weekly limit · resets Jan 2, 2027, 4:08pm (UTC)"],
    ],
    [
      "You've reached your plan's usage limit — try again after Dec 31st, 2026 4:56 PM or",
      ['You’ve hit your usage limit. Send a request to your admin or try again at Dec 31st, 2026 4:56 PM.'],
    ],
    [
      'Rate limit',
      ['exceeded retry limit, last status: 429 Too Many Requests', 'Request rejected (429) · No'],
    ],
    ['This app needs an account', ['MISSING_AUTH: 401']],
    [
      "There's a problem",
      [
        'unexpected status 401 Unauthorized',
        'Failed to authenticate: OAuth token revoked. Please log in again or contact your administrator.',
        'Login expired · Please run /login',
        'Your access token could not be refreshed. Please log out and sign in again.',
        'To use Codex with your ChatGPT plan, upgrade to Plus: https://chatgpt.com/explore/plus.',
      ],
    ],
    ["Couldn't reach", ['Connection failed: error sending request', 'Connection refused (ECONNREFUSED)']],
    [
      'That request was too long',
      [
        'prompt is too long',
        "Codex ran out of room in the model's context window. Start a new thread or clear earlier history before retrying.",
      ],
    ],
    [
      'The disk is full',
      ['EDQUOT: disk quota exceeded, write', "ENOSPC: no space left on device, open '401'"],
    ],
    ['Secure storage', ['The operating-system keyring is unavailable']],
    ['Something went wrong', ['The engine exited']],
  ]
  // Each text is tried as a plain string and as an Error. Only the beginning is compared, so the
  // rest of a sentence may change freely.
  for (const [beginning, texts] of cases)
    for (const text of texts)
      for (const error of [text, new Error(text)]) assert.ok(chatErrorText(error).startsWith(beginning), text)
})
