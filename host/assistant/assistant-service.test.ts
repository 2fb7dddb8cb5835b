/*
 * Drives the assistant service through its public calls while a scripted harness plays the engine.
 * `openAssistant` sets the service on a conversation store in a temporary folder and records
 * events, warnings, checkpoints and restarts. A test calls `prompt`, takes the turn with
 * `nextTurn`, emits what the engine would say and then resolves or rejects it. The outcome is read
 * from the events for the page and from the JSON file of the first chat. A prompt that starts a
 * run settles after its turn, so most tests hold its promise and await it last.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate, setTimeout as sleep } from 'node:timers/promises'
import { until } from '../../tests/support/until.ts'
import { CodedError } from '../core/coded-error.ts'
import type { ChannelArgument } from '../core/ipc/channels.ts'
import type { AgentEvent, ModelInfo } from '../core/records/assistant-records.ts'
import { AssistantService, type AssistantServiceOptions } from './assistant-service.ts'
import type { Conversation } from './conversations/conversation.ts'
import { ConversationStore } from './conversations/conversation-store.ts'
import { ScriptedHarness } from './conversations/testing/scripted-harness.ts'
import type { OpenConversation } from './models/model-access.ts'
import { createConnectionApprovals } from './tools/connection-approvals.ts'

const GPT: ModelInfo = {
  provider: 'openai',
  id: 'gpt',
  name: 'GPT',
  reasoning: true,
  thinkingLevels: ['high'],
}
/**
 * Differs from GPT in provider and id, so selecting it tests the rule about providers as well as
 * the one about models.
 */
const CLAUDE: ModelInfo = { ...GPT, provider: 'anthropic', id: 'claude' }

/** A checkpoint that the test takes when it wants to. */
function lateCheckpoint() {
  // `asked` resolves when the service calls `create`, and `create` stays pending until `take`, so
  // a test can act exactly in between.
  const asked = Promise.withResolvers<void>()
  const taken = Promise.withResolvers<never>()
  const create = () => {
    asked.resolve()
    return taken.promise
  }
  return { project: { create }, asked: asked.promise, take: taken.resolve as () => void }
}

/**
 * Overrides are spread last and replace a whole option: a test that passes its own `project` no
 * longer fills `app.checkpoints`, and one that passes `sendEvent` no longer fills `events`.
 */
async function openAssistant(t: TestContext, overrides: Partial<AssistantServiceOptions> = {}) {
  const agentSessionsDir = mkdtempSync(join(tmpdir(), 'quorlin-assistant-'))
  const folder = join(agentSessionsDir, 'conversations')
  const events: AgentEvent[] = []
  const harnesses: ScriptedHarness[] = []
  const warnings: unknown[] = []
  // `signature` plays the app's source: a test changes it to look like an edit. The other fields
  // record what the service asked of its surroundings.
  const app = { signature: 'blank', checkpoints: [] as string[], restarts: 0, shaped: false, shown: 0 }
  // Resolved by the service itself when it attaches its open chat to the models; the fixture waits
  // for that before it returns.
  const chat = Promise.withResolvers<OpenConversation>()
  const models = {
    current: GPT as ModelInfo | null,
    attach: chat.resolve,
    announce() {},
    // Reads `current` anew for each turn, so a test that sets it to null has later turns refused,
    // even those already waiting.
    async modelForTurn() {
      if (!this.current) throw new CodedError('NO_MODEL_PROVIDER', 'No model')
      return { model: this.current, thinkingLevel: 'high' as const }
    },
  }
  const assistant = new AssistantService({
    paths: { agentSessionsDir },
    models,
    // Each harness is kept with the thread id it was given, so tests can tell a resumed engine
    // from a reused one.
    async createHarness({ nativeSessionId }, emit) {
      const harness = new ScriptedHarness(nativeSessionId, emit)
      harnesses.push(harness)
      return harness
    },
    runtime: {
      async restartIfBackendChanged() {
        app.restarts++
        return null
      },
      cancelBackendRestart: async () => null,
    },
    project: { create: async (label) => app.checkpoints.push(label) as never },
    turnWatch: { async captureForegroundTurnState() {}, onForegroundTurnSettled() {} },
    approvals: { clear() {}, asked: () => [] },
    diagnostics: { record: ({ operation }) => void warnings.push(operation) as never },
    sendEvent: (name, event) => name === 'agent-event' && events.push(event as AgentEvent),
    appReleased: async () => {},
    // ' notes' counts as a change of the source but not of what the page shows: 'blank notes'
    // gives the source 'blank notes' and the shown part 'blank'.
    sourceSignature: async () => ({
      source: app.signature,
      shown: app.signature.replaceAll(' notes', ''),
    }),
    onSourceChanged: () => Object.assign(app, { shaped: true }),
    showChangedSource: () => app.shown++,
    ...overrides,
  })
  // The service is disposed before its folder goes, because closing still writes the end of an
  // open run. This also runs after tests that have called `dispose` themselves.
  t.after(async () => {
    await assistant.dispose()
    rmSync(agentSessionsDir, { recursive: true })
  })
  await assistant.initialize()
  // Fails right here if `initialize` has left no chat to work with.
  const [{ id } = assert.fail()] = await assistant.conversationList()
  let turnsTaken = 0

  // Hands out each turn once, counted across all harnesses: after two turns on the first, the next
  // call gets the first turn of the second. The index is taken before the wait, so turns are
  // neither skipped nor given twice.
  async function nextTurn() {
    const index = turnsTaken++
    return until('the next turn', () => harnesses.flatMap(({ turns }) => turns)[index], { every: 1 })
  }

  // The prompt isn't awaited until the turn is resolved; the other way round both would wait for
  // each other.
  async function completeTurn(text: string, more: Partial<ChannelArgument<'prompt'>> = {}) {
    const run = assistant.prompt({ text, ...more })
    ;(await nextTurn()).resolve()
    await run
  }

  return {
    ...{ assistant, models, chat: await chat.promise, app, id, folder, events, harnesses, warnings },
    nextTurn,
    completeTurn,
    // Reads the file anew at each call, so it shows what was saved and not what the service holds
    // in memory.
    stored: (): Conversation => JSON.parse(readFileSync(join(folder, `${id}.json`), 'utf8')),
    ofType: <T extends AgentEvent['type']>(type: T) =>
      events.filter((event): event is AgentEvent & { type: T } => event.type === type),
  }
}

test('a turn becomes messages and events, and is on disk when it is done', async (t) => {
  const { assistant, app, events, nextTurn, stored } = await openAssistant(t)
  const pickedElement = { label: 'Add', tagName: 'button' }
  // The page may bring its own id for a request; the stored message has to keep it.
  const id = crypto.randomUUID()
  const run = assistant.prompt({
    id,
    text: `<element/> ${'long '.repeat(20)}`,
    images: [{ data: 'AAAA', mimeType: 'image/png' }],
    display: { text: 'Make it green', pickedElement },
  })
  const { emit, resolve } = await nextTurn()
  // 2014 characters with a secret at the end: long enough to show the cut in the event, and placed
  // so that the cut alone wouldn't remove the secret.
  const failure = `${'x'.repeat(2000)} Bearer abc123`
  emit({ type: 'thinking', delta: 'Hm' })
  // These two pieces come without a pause and reach the page as one event, sent before that of the
  // tool.
  emit({ type: 'text', delta: 'I will ' })
  emit({ type: 'text', delta: 'look.' })
  emit({ type: 'tool-start', id: 'call', name: 'bash', args: { command: 'ls' } })
  emit({
    type: 'tool-end',
    id: 'call',
    result: { content: [{ type: 'text', text: failure }], isError: true },
  })
  emit({ type: 'text', delta: 'Green.' })
  resolve()
  await run

  // The secret grows from 6 to 10 characters, so the full text has 2018. The file keeps all of it,
  // while the event carries an ellipsis and the last 499.
  const redacted = failure.replace('abc123', '[redacted]')
  const { messages, runs } = stored()
  // Text after a tool starts a message of its own, so 'I will look.' and 'Green.' have different
  // ids.
  const [request, looks, tool, green] = messages.map(({ id }) => id)
  assert.deepEqual(events.slice(2), [
    { type: 'request', message: messages[0] },
    { type: 'thinking', id: looks, delta: 'Hm', reasoning: 'Hm' },
    { type: 'text', id: looks, delta: 'I will look.', text: 'I will look.' },
    { type: 'tool-start', id: tool, name: 'bash', summary: 'ls' },
    { type: 'tool-end', id: tool, ok: false, error: `…${redacted.slice(-499)}` },
    { type: 'text', id: green, delta: 'Green.', text: 'Green.' },
    { type: 'done', outcome: 'finished' },
  ])
  assert.equal(request, id)
  // The partial comparison below accepts extra messages, so the count is checked apart from it.
  assert.equal(messages.length, 4)
  // The chat keeps the words meant for display, not the longer text that went to the engine; the
  // checkpoint below is named after the same words.
  assert.partialDeepStrictEqual(messages, [
    {
      kind: 'user',
      text: 'Make it green',
      pickedElement,
      images: [{ dataUrl: 'data:image/png;base64,AAAA' }],
      endedAt: runs[0]?.endedAt,
    },
    { kind: 'assistant', text: 'I will look.', reasoning: 'Hm' },
    { kind: 'tool', toolName: 'bash', text: redacted, pending: false, ok: false },
    { kind: 'assistant', text: 'Green.' },
  ])
  assert.equal(runs[0]?.status, 'completed')
  assert.deepEqual(app.checkpoints, ['Make it green'])
  assert.equal(app.restarts, 1)
})

// The turn is never resolved here, so the text can't have come from the flush at its end. Each
// event carries the text so far: 'a', then 'aa'.
test('text reaches the page while the turn is still open', async (t) => {
  const { assistant, nextTurn, ofType } = await openAssistant(t)
  void assistant.prompt({ text: 'Go' })
  const { emit } = await nextTurn()
  for (const text of ['a', 'aa']) {
    emit({ type: 'text', delta: 'a' })
    await until('the text', () => ofType('text').at(-1)?.text === text)
  }
})

test('a failed run drops the queue, and the next prompt resumes the thread with a new harness', async (t) => {
  const { assistant, app, harnesses, nextTurn, completeTurn, stored, ofType } = await openAssistant(t)
  const run = assistant.prompt({ text: 'One' })
  const first = await nextTurn()
  // Returns while the first turn is still open: a prompt during a run is queued, and its promise
  // doesn't wait for its turn.
  await assistant.prompt({ id: 'two', text: 'Two' })
  assert.partialDeepStrictEqual(assistant.profileStatus(), { running: true, queued: 1 })
  // The engine names its thread; the service must remember it beyond the failure to resume it with
  // another harness.
  first.emit({ type: 'session', id: 'thread' })
  first.reject(new Error('Refused sk-0123456789abcdef'))
  await run

  // The failure is stored as a message, and the `done` event refers to it by the same id, so the
  // page can match the two.
  const [, error] = stored().messages
  assert.deepEqual(ofType('done'), [
    {
      type: 'done',
      outcome: 'failed',
      error: 'Refused [redacted-token]',
      id: error?.id,
      notSent: [{ id: 'two', text: 'Two' }],
    },
  ])
  assert.deepEqual(ofType('queue').at(-1)?.followUp, [])
  assert.equal(app.restarts, 1)
  await completeTurn('Three')
  // The dropped request leaves a line in the chat, before the next request, so the person can see
  // that it was never sent.
  assert.deepEqual(
    stored().messages.map(({ text }) => text),
    ['One', 'Refused [redacted-token]', 'Not sent: Two', 'Three'],
  )
  assert.deepEqual(
    stored().runs.map(({ status }) => status),
    ['failed', 'completed'],
  )
  // The harness that failed isn't used again, but its successor is given the thread id from the
  // first.
  assert.partialDeepStrictEqual(harnesses, [{ disposed: true }, { disposed: false, sessionId: 'thread' }])
})

test('a stop ends the run without an error, and a prompt that crosses it gets a run of its own', async (t) => {
  const { assistant, app, nextTurn, stored, ofType } = await openAssistant(t)
  void assistant.prompt({ text: 'One' })
  const first = await nextTurn()
  await assistant.prompt({ text: 'Dropped' })
  // The rejection and the stop come in the same tick, so the stop is known before the failure is
  // handled. It therefore counts as stopped and not as failed.
  first.reject(new Error('Interrupted'))
  await Promise.all([assistant.abort(), assistant.prompt({ text: 'Late' })])

  assert.partialDeepStrictEqual(ofType('done'), [{ outcome: 'stopped', notSent: [{ text: 'Dropped' }] }])
  // Counted separately, since the partial comparison would let a second end pass.
  assert.equal(ofType('done').length, 1)
  assert.partialDeepStrictEqual(stored(), { runs: [{ status: 'cancelled' }], messages: [{ stopped: true }] })
  assert.equal(app.restarts, 0)
  // 'Late' came after the stop was asked for, so it isn't dropped with the queue as 'Dropped' was.
  assert.equal((await nextTurn()).request.text, 'Late')
})

test('what still waits when the app is closed stands in the chat afterwards', async (t) => {
  const { assistant, nextTurn, stored } = await openAssistant(t)
  void assistant.prompt({ text: 'One' })
  const turn = await nextTurn()
  await assistant.prompt({ id: 'two', text: 'Two' })
  // Closing begins while the turn is open and is awaited only after the engine has given up, as an
  // interrupted one does.
  const closed = assistant.dispose()
  turn.reject(new Error('Interrupted'))
  await closed
  const [request, hint] = stored().messages
  // The hint takes over the id of the request that waited, so it can be traced back to it.
  assert.partialDeepStrictEqual(
    [request, hint],
    [{ cutOffBy: 'closed-app' }, { id: 'two', text: 'Not sent: Two' }],
  )
})

test('also a request that a refusal leaves behind, or a stop while the last turn is saved, stands in the chat', async (t) => {
  // Stops the run from within the last event about it. The callback uses `stopped`, so this event
  // must not come before `openAssistant` has returned.
  const stopped = await openAssistant(t, {
    // The last word on a turn that is on the disk.
    sendEvent: (name) => name === 'conversations-changed' && void stopped.assistant.abort(),
  })
  const run = stopped.assistant.prompt({ text: 'One' })
  const turn = await stopped.nextTurn()
  await stopped.assistant.prompt({ text: 'Two' })
  turn.resolve()
  await run
  assert.partialDeepStrictEqual(stopped.stored().messages, [{ text: 'One' }, { text: 'Not sent: Two' }])

  const refused = await openAssistant(t)
  refused.models.current = null
  // Not awaited yet, because the second prompt has to arrive while the first is still on its way
  // to being refused.
  const refusal = assert.rejects(refused.assistant.prompt({ text: 'One' }), { code: 'NO_MODEL_PROVIDER' })
  await refused.assistant.prompt({ text: 'Two' })
  await refusal
  await until('the end', () => refused.ofType('done')[0])
  // The refused request itself is not stored, only the one that was waiting behind it.
  assert.partialDeepStrictEqual(refused.stored().messages, [{ text: 'Not sent: Two' }])
})

test('however a turn ends, the page shows the source that it has changed, and only a stop restarts no server', async (t) => {
  const { assistant, app, nextTurn } = await openAssistant(t)
  // Of the five ends three change the page, one changes notes alone and one changes nothing. The
  // signature keeps growing, so each turn is judged against the state before it and not against
  // 'blank'.
  const ends: [end: string, changed: string][] = [
    ['finished', ''],
    ['finished', ' notes'],
    ['finished', ' page'],
    ['failed', ' page'],
    ['stopped', ' page'],
  ]
  let shown = 0
  for (const [end, changed] of ends) {
    const run = assistant.prompt({ text: end })
    const { resolve, reject } = await nextTurn()
    app.signature += changed
    if (end === 'finished') resolve()
    else reject(new Error('Interrupted'))
    // The stop follows the rejection without a pause, so the run ends as stopped and not as
    // failed.
    if (end === 'stopped') await assistant.abort()
    await run
    if (changed === ' page') shown++
    await until(`the page after a turn that has ${end}`, () => app.shown === shown, { every: 1 })
  }
  // Three finished turns and a failed one restart the server; the stopped one doesn't.
  assert.equal(app.restarts, 4)
})

test('a stop during the checkpoint starts no engine', async (t) => {
  const { take, asked, project } = lateCheckpoint()
  const { assistant, harnesses, stored } = await openAssistant(t, { project })
  void assistant.prompt({ text: 'One' })
  await asked
  // The stop is asked for while the checkpoint is pending and can finish only after `take`. The
  // service must look again after the checkpoint, or it would start an engine for a run that is
  // over.
  const stopped = assistant.abort()
  take()
  await stopped
  assert.equal(harnesses.length, 0)
  assert.equal(stored().runs[0]?.status, 'cancelled')
})

test('a later turn reaches its harness during the checkpoint, and is ready only after it', async (t) => {
  const { take, project } = lateCheckpoint()
  // The first turn gets its checkpoint at once, so a harness exists before the second one has to
  // wait.
  const { assistant, app, nextTurn, completeTurn } = await openAssistant(t, {
    project: { create: async (label) => (label === 'One' ? (null as never) : project.create()) },
  })
  await completeTurn('One')
  // Without a change of the source the second turn would take no checkpoint and there would be
  // nothing to wait for.
  app.signature = 'changed'
  void assistant.prompt({ text: 'Two' })
  const { ready } = await nextTurn()
  // `setImmediate` yields its value after one pass of the event loop, so 'waiting' wins only as
  // long as `ready` is still pending.
  assert.equal(await Promise.race([ready, setImmediate('waiting')]), 'waiting')
  take()
  await ready
})

test('a stop does not wait for an engine that never gets ready', async (t) => {
  const asked = Promise.withResolvers<void>()
  const { assistant, stored } = await openAssistant(t, {
    // The promise never settles, so the stop would hang here if it waited for the engine. `asked`
    // tells that the service has got this far.
    createHarness: () => new Promise(() => asked.resolve()),
  })
  void assistant.prompt({ text: 'One' })
  await asked.promise
  await assistant.abort()
  assert.equal(stored().runs[0]?.status, 'cancelled')
})

test('a prompt waits for the models and the app, and only the person, or another chat, ends its waiting', async (t) => {
  const released = Promise.withResolvers<void>()
  let free = true
  const { assistant, id, harnesses, nextTurn, stored } = await openAssistant(t, {
    // The first call ends the run for a recovery while the prompt waits, and then lets it go on;
    // later calls stay pending until `released` resolves.
    async appReleased() {
      if (!free) return released.promise
      free = false
      await assistant.endRun('recovery-point')
    },
  })
  // Each round lets a prompt wait, shows that a recovery doesn't end the waiting, and then ends
  // it: first by a stop, then by opening another chat.
  for (const end of [() => assistant.abort('closed-app'), () => assistant.conversationCreate()]) {
    const waiting = assistant.prompt({ text: 'One' })
    // Gives the prompt one pass of the event loop to get to its waiting.
    await setImmediate()
    await assistant.endRun('recovery-point')
    const { messages, running } = await assistant.conversationLoad(id)
    assert.deepEqual([messages.at(-1)?.text, running], ['One', true], 'a page that joins shows it')
    await end()
    await waiting
  }
  assert.deepEqual(harnesses, [])
  // Both requests stay in the chat with the reason why they ended, but neither counts as a run,
  // since no engine was reached.
  assert.partialDeepStrictEqual(stored(), {
    runs: [],
    messages: [{ cutOffBy: 'closed-app' }, { stopped: true }],
  })
  void assistant.prompt({ text: 'Two' })
  released.resolve()
  await nextTurn()
})

test('an instruction about a source that was replaced while it waited has no turn, and drops no message', async (t) => {
  const { assistant, nextTurn, harnesses } = await openAssistant(t)
  const run = assistant.prompt({ text: 'One' })
  const { resolve } = await nextTurn()
  let isCurrent = true
  // `isCurrent` is a function because the answer can change while the instruction waits; here it
  // turns false before the first turn is over.
  const instruction = assistant.promptHostAction({ text: 'Migrate', isCurrent: () => isCurrent })
  void assistant.prompt({ text: 'Two' })
  isCurrent = false
  resolve()
  assert.equal(await instruction, 'stopped')
  ;(await nextTurn()).resolve()
  await run
  // 'Migrate' never reached an engine, and 'Two', which stood behind it, still had its turn.
  assert.deepEqual(
    harnesses.flatMap(({ turns }) => turns.map(({ request }) => request.text)),
    ['One', 'Two'],
  )
})

test('a prompt that is refused is stored nowhere, but a page that is loaded again shows it', async (t) => {
  const { assistant, id, models, stored, ofType } = await openAssistant(t)
  models.current = null
  await assert.rejects(assistant.prompt({ id: 'one', text: 'One' }), { code: 'NO_MODEL_PROVIDER' })
  assert.partialDeepStrictEqual(stored(), { messages: [], runs: [] })
  // The request and its refusal live in memory alone: loading the chat shows both, although the
  // file has neither.
  assert.partialDeepStrictEqual((await assistant.conversationLoad(id)).messages, [
    { kind: 'user', text: 'One' },
    { kind: 'error', refusal: 'NO_MODEL_PROVIDER' },
  ])
  // Switching to another chat and back discards them, so the refusal doesn't return with the chat.
  await assistant.conversationCreate()
  assert.deepEqual((await assistant.conversationLoad(id)).messages, [])
  assert.partialDeepStrictEqual(ofType('done'), [
    { outcome: 'refused', refusal: { request: 'one', code: 'NO_MODEL_PROVIDER' } },
  ])
  assert.equal(assistant.profileStatus().running, false)
})

test('a request that is refused after it has waited is shown, with the reason', async (t) => {
  const { assistant, id, models, nextTurn, ofType } = await openAssistant(t)
  const run = assistant.prompt({ text: 'One' })
  const { resolve } = await nextTurn()
  await assistant.prompt({ id: 'two', text: 'Two' })
  // The model goes away while 'Two' waits, so the refusal comes when its turn is due. `run` still
  // resolves, and the `done` event tells of the refusal.
  models.current = null
  resolve()
  await run
  models.current = GPT
  void assistant.prompt({ text: 'Three' })
  await nextTurn()
  // 'Four' arrives while the stop is under way and without a model: it belongs to no open run and
  // is refused in its own right.
  const stopped = assistant.abort()
  models.current = null
  await assistant.prompt({ id: 'four', text: 'Four' })
  await stopped
  await until('the last end', () => !assistant.profileStatus().running)

  // A refusal is listed by the id of its request and other ends by their outcome, which shows in
  // one list which end belongs to what.
  const refusals = ofType('done').map((end) =>
    end.outcome === 'refused' ? end.refusal?.request : end.outcome,
  )
  assert.deepEqual(refusals, ['two', 'stopped', 'four'])
  assert.deepEqual(
    ofType('request').map(({ message }) => message.text),
    ['One', 'Two', 'Three', 'Four'],
  )
  const { messages } = await assistant.conversationLoad(id)
  // Sorted, so this checks that each request and both reasons are shown but not in which order.
  assert.deepEqual(messages.map(({ text, refusal }) => refusal ?? text).toSorted(), [
    'Four',
    'NO_MODEL_PROVIDER',
    'NO_MODEL_PROVIDER',
    'One',
    'Three',
    'Two',
  ])
})

test('a page that is loaded again joins the run, and only its own chat’s end ends it', async (t) => {
  const { assistant, id, nextTurn, stored, ofType } = await openAssistant(t)
  // Creating a chat also opens it, so the first one has to be loaded again before the prompt.
  const other = await assistant.conversationCreate()
  await assistant.conversationLoad(id)
  void assistant.prompt({ text: 'One' })
  const { emit } = await nextTurn()
  emit({ type: 'text', delta: 'Half an answer' })
  emit({ type: 'tool-start', id: 'call', name: 'bash', args: { command: 'ls' } })

  await assistant.prompt({ text: 'Two' })
  await assistant.conversationRename(other.id, 'Newest')
  const open = (await assistant.conversationList()).filter(({ running }) => running)
  assert.deepEqual(
    open.map((info) => info.id),
    [id],
  )
  // Loading the chat that is already open must not count as a switch, which would end the run. The
  // page gets the answer so far, the pending tool and the queue.
  const joined = await assistant.conversationLoad(id)
  assert.deepEqual([joined.running, joined.queued], [true, ['Two']])
  assert.partialDeepStrictEqual(joined.messages, [{ text: 'One' }, { kind: 'assistant' }, { pending: true }])
  // Deleting a chat that isn't open must send no end, or the page would take the run on its screen
  // for finished.
  await assistant.conversationDelete(other.id)
  assert.deepEqual([ofType('done'), assistant.profileStatus().running], [[], true])

  // A run that the host ends is 'cut-off' with its reason, unlike a stop by the person, and its
  // half answer stays.
  await assistant.endRun('recovery-point')
  assert.partialDeepStrictEqual(stored(), {
    runs: [{ status: 'cancelled' }],
    messages: [{ cutOffBy: 'recovery-point' }, {}, {}],
  })
  assert.partialDeepStrictEqual(ofType('done'), [{ outcome: 'cut-off', by: 'recovery-point' }])
})

test('after a crash the chat opens whose run it has cut off, and only that one tells of it', async (t) => {
  const { assistant, id, folder, nextTurn, stored } = await openAssistant(t)
  const other = await assistant.conversationCreate()
  await assistant.conversationLoad(id)
  void assistant.prompt({ text: 'One' })
  await nextTurn()
  // Touches the other chat last, so the chat of the open run can't come first merely for being the
  // latest.
  await assistant.conversationRename(other.id, 'Newest')
  // The copy below is taken from the disk and would lack the run if it were made earlier.
  await until('the run to be stored', () => stored().runs.length === 1)
  const left = mkdtempSync(join(tmpdir(), 'quorlin-assistant-'))
  // Copying the files during the run leaves what a crash would: a run without an end. A second
  // service then starts on the copy.
  cpSync(folder, join(left, 'conversations'), { recursive: true })

  const next = await openAssistant(t, { paths: { agentSessionsDir: left } })
  t.after(() => rmSync(left, { recursive: true }))
  assert.equal(next.id, id, 'the page opens the first of the list')
  const { messages, running } = await next.assistant.conversationLoad(id)
  // The open run is closed at the next start: its request is marked, a hint follows, and nothing
  // counts as running.
  assert.deepEqual([messages[0]?.cutOffBy, messages[1]?.kind, running], ['crash', 'hint', false])
  assert.deepEqual((await next.assistant.conversationLoad(other.id)).messages, [])
  assert.ok((await next.assistant.conversationList()).every(({ running }) => !running))
})

test('what the person has allowed stays where it was asked when the page is loaded again', async (t) => {
  const approvals = createConnectionApprovals(() => {})
  const { assistant, id, completeTurn, nextTurn } = await openAssistant(t, { approvals })
  const run = assistant.prompt({ text: 'One' })
  const { resolve } = await nextTurn()
  const about = { conversationId: id, slot: 'shop', digest: 'first', service: 'Shop', origins: [] }
  // The test asks as a tool would during the turn; the promise resolves once the question is
  // answered.
  const asked = approvals.request(about)
  approvals.respond(approvals.asked()[0]!.approval.id, true)
  await asked
  resolve()
  await run
  // Puts some milliseconds between the answer and the next request, so their order can't depend on
  // equal times.
  await sleep(2)
  await completeTurn('Two')
  assert.partialDeepStrictEqual((await assistant.conversationLoad(id)).messages, [
    { text: 'One' },
    { kind: 'approval', approval: { state: 'allowed' } },
    { text: 'Two' },
  ])
})

test('a checkpoint is taken for the first turn, after a change, and again after it has failed', async (t) => {
  const labels: string[] = []
  const { assistant, app, warnings, nextTurn, completeTurn } = await openAssistant(t, {
    project: {
      async create(label) {
        labels.push(label)
        // The failure becomes a warning and the turn goes on without its checkpoint.
        if (label === 'Disk full') throw new Error('No space')
        return null as never
      },
    },
  })
  await completeTurn('First')
  assert.equal(app.shaped, false)
  const run = assistant.prompt({ text: 'Unchanged' })
  const changing = await nextTurn()
  // The source changes during the turn, so the checkpoint falls due at the next one, before
  // anything is built upon the change.
  app.signature = 'changed'
  changing.resolve()
  await run
  await until('the source to count as shaped', () => app.shaped)
  await completeTurn('Disk full')
  await completeTurn('Again')
  await assistant.reloadAfterRecovery()
  await completeTurn('Unchanged')
  // 'Unchanged' is missing both times, as the source was the same as at the last checkpoint.
  // 'Again' is there because the attempt before it failed and left the change uncovered.
  assert.deepEqual(labels, ['First', 'Disk full', 'Again'])
  assert.deepEqual(warnings, ['create pre-turn checkpoint'])
})

test('a checkpoint has a name, also when the prompt has no words', async (t) => {
  const { app, completeTurn } = await openAssistant(t)
  const images = [{ data: 'AAAA', mimeType: 'image/png' }]
  await completeTurn('', { images })
  // Without a change the second prompt would take no checkpoint and so need no name.
  app.signature = 'changed'
  const pickedElement = { label: 'button “Save”', tagName: 'BUTTON' }
  await completeTurn('<element/>', { images, display: { text: '', pickedElement } })
  // The label of the picked element goes before the general name, and the markup sent to the
  // engine is used for neither.
  assert.deepEqual(app.checkpoints, ['A picture', 'button “Save”'])
})

test('the provider may change only before the first run, the model only between runs', async (t) => {
  const { assistant, chat, nextTurn } = await openAssistant(t)
  assert.deepEqual(chat.bound(), { provider: 'openai', id: 'gpt' })
  chat.select(CLAUDE)
  void assistant.prompt({ text: 'One' })
  await nextTurn()
  // Refused although this model is already selected: during a run no selection is taken at all.
  assert.throws(() => chat.select(CLAUDE), { code: 'RUN_ACTIVE' })
  await assistant.abort()
  // The first run has tied the chat to anthropic, so going back to the provider it began with is
  // refused too.
  assert.throws(() => chat.select(GPT), { userMessage: 'Start a new chat to use a different provider.' })
  chat.select({ ...CLAUDE, id: 'other' })
  assert.deepEqual(chat.bound(), { provider: 'anthropic', id: 'other' })
})

test('a switch ends the run and its engine first, and takes no prompt meanwhile', async (t) => {
  const { assistant, harnesses, id, nextTurn, stored } = await openAssistant(t)
  void assistant.prompt({ text: 'One' })
  ;(await nextTurn()).emit({ type: 'text', delta: 'Half an answer' })
  // Left pending on purpose: the next prompt has to arrive in the middle of the switch, where it
  // is refused and not queued for either chat.
  const created = assistant.conversationCreate()
  await assert.rejects(assistant.prompt({ text: 'Two' }), { code: 'CONVERSATION_SWITCHING' })
  const other = await created

  // When the switch is done the old engine is gone and its half answer is on disk, so nothing can
  // write to the old chat afterwards.
  assert.equal(harnesses[0]?.disposed, true)
  assert.equal(stored().messages.at(-1)?.text, 'Half an answer')
  // A chat that doesn't exist fails the load, but the service stays usable, as the next load
  // shows.
  await assert.rejects(assistant.conversationLoad(crypto.randomUUID()), { code: 'ENOENT' })
  assert.deepEqual(await assistant.conversationLoad(id), {
    messages: stored().messages,
    running: false,
    queued: [],
  })
  assert.deepEqual(await assistant.conversationDelete(other.id), { id: other.id, activeId: id })
  // Deleting the last chat opens a fresh one, so the list never becomes empty here.
  const { activeId } = await assistant.conversationDelete(id)
  assert.deepEqual(
    (await assistant.conversationList()).map(({ id }) => id),
    [activeId],
  )
})

test('a name given during a run outlasts the run', async (t) => {
  const { assistant, id, nextTurn, stored } = await openAssistant(t)
  const run = assistant.prompt({ text: 'One' })
  const turn = await nextTurn()
  // The run holds the chat while it is renamed and saves it again at its end; that save must not
  // bring back the old name.
  await assistant.conversationRename(id, 'Plants')
  turn.resolve()
  await run
  assert.partialDeepStrictEqual(stored(), { name: 'Plants', runs: [{ status: 'completed' }] })
})

test('new credentials and new instructions each give the next turn a new harness', async (t) => {
  const { assistant, chat, harnesses, completeTurn } = await openAssistant(t)
  await completeTurn('One')
  await completeTurn('Two')
  // Ends the current harness as a change of credentials does; `reset` below does the same for
  // instructions.
  await chat.quiesce()
  await completeTurn('Three')
  assistant.reset()
  await completeTurn('Four')
  // The first harness served two turns, which shows that turns share one as long as nothing has
  // changed.
  assert.deepEqual(
    harnesses.map(({ turns, disposed }) => [turns.length, disposed]),
    [
      [2, true],
      [1, true],
      [1, false],
    ],
  )
})

test('a run whose end cannot be saved says so, and is saved with the next', async (t) => {
  const { folder, completeTurn, stored, ofType } = await openAssistant(t)
  renameSync(folder, `${folder}.away`)
  // A plain file now stands where the folder should be, so saving fails, whatever rights the test
  // runs with.
  writeFileSync(folder, '')
  await completeTurn('One')
  // The turn itself went well, yet its end is reported as failed, because the page must not take
  // it for saved.
  assert.match(JSON.stringify(ofType('done')), /"failed".*EEXIST/)
  rmSync(folder)
  // The new folder is empty, so both messages in the file must come from the second save: the
  // service has kept the first in memory.
  mkdirSync(folder)
  await completeTurn('Two')
  assert.equal(stored().messages.length, 2)
})

test('a full disk keeps no app without a chat from opening, and its first turn is saved once there is room', async (t) => {
  const { assistant, id, folder, completeTurn } = await openAssistant(t)
  await assistant.detachForRecovery()
  // With its only chat gone, reloading has to make a new one, and saving that is what fails.
  rmSync(join(folder, `${id}.json`))
  const full = t.mock.method(ConversationStore.prototype, 'save', () => Promise.reject(new Error('ENOSPC')))
  await assistant.reloadAfterRecovery()
  // There is room again from here on, and the first turn writes the chat that so far existed in
  // memory alone.
  full.mock.restore()
  await completeTurn('One')
  assert.deepEqual(
    (await assistant.conversationList()).map(({ messageCount }) => messageCount),
    [1],
  )
})

test('an instruction of the host announces a turn only when one follows', async (t) => {
  const { assistant, models, nextTurn, ofType, stored } = await openAssistant(t)
  // A blank instruction is refused before anything is announced.
  await assert.rejects(assistant.promptHostAction({ text: ' ' }), { code: 'INVALID_INPUT' })
  const action = assistant.promptHostAction({ text: 'Migrate', title: 'Design' })
  assert.equal((await nextTurn()).request.text, 'Migrate')
  await assistant.abort()
  assert.equal(await action, 'stopped')
  // Reduced to two fields, so the exact comparison shows that there is a single message and that
  // none is of the kind 'user'.
  const messages = stored().messages.map(({ kind, stopped }) => ({ kind, stopped }))
  assert.deepEqual(messages, [{ kind: 'activity', stopped: true }], 'the person has said nothing')
  models.current = null
  await assert.rejects(assistant.promptHostAction({ text: 'Adapt' }), { code: 'NO_MODEL_PROVIDER' })
  // The refused instruction is announced too, with `startsTurn` false and the reason, so the page
  // doesn't wait for an answer. Without a title of its own it gets the general one.
  assert.partialDeepStrictEqual(ofType('activity'), [
    { title: 'Design', detail: 'Migrate', startsTurn: true },
    {
      title: 'Quorlin activity',
      text: 'No model is connected, so the agent wasn’t asked.',
      detail: 'Adapt',
      category: 'quorlin',
      startsTurn: false,
    },
  ])
})

test('an instruction of the host that joins a run is awaited to the end of that run', async (t) => {
  const { assistant, nextTurn, ofType } = await openAssistant(t)
  void assistant.prompt({ text: 'One' })
  await nextTurn()
  // Unlike a queued prompt, which returns at once, this promise stays open until the run has
  // ended.
  const action = assistant.promptHostAction({ text: 'Migrate' })
  assert.equal(assistant.profileStatus().queued, 1)
  await assistant.abort()
  assert.equal(await action, 'stopped')
  assert.deepEqual(ofType('activity'), [], 'it never had its turn')
})

test('detached for a restore it is idle and unavailable; afterwards a new chat tells of the restore', async (t) => {
  const { assistant, nextTurn, stored } = await openAssistant(t)
  void assistant.prompt({ text: 'One' })
  await nextTurn()
  await assistant.detachForRecovery()
  assert.equal(stored().runs[0]?.status, 'cancelled')
  // With nothing running a stop has nothing to do, and it must not fail even though no chat is
  // attached.
  await assistant.abort()
  await assert.rejects(assistant.prompt({ text: 'Two' }), { code: 'SESSION_UNAVAILABLE' })
  // Not awaited here: the list is held back until the chats are loaded again, so waiting now would
  // never end.
  const chats = assistant.conversationList()

  await assistant.reloadAfterRecovery()
  assert.equal((await chats).length, 1, 'a window that opens meanwhile gets them')
  const { id, name } = await assistant.beginPostRestoreConversation({ createdAt: '2026-03-15T12:00:00Z' })
  // Checks the beginning and the year alone, since the wording of the date depends on the language
  // of the machine.
  assert.match(name ?? '', /^Restored .*2026/)
  const { messages } = await assistant.conversationLoad(id)
  assert.partialDeepStrictEqual(messages, [{ activityTitle: 'App restored', activityCategory: 'recovery' }])
  assert.equal((await assistant.conversationList()).length, 2)
})

test('a window that waits for its chats hears that the restored ones can’t be opened', async (t) => {
  const { assistant } = await openAssistant(t)
  await assistant.detachForRecovery()
  // The expectation is attached before the loading fails, so the rejection is already handled when
  // it comes.
  const chats = assert.rejects(assistant.conversationList(), { code: 'SESSION_UNAVAILABLE' })
  t.mock.method(ConversationStore.prototype, 'list', () => Promise.reject(new Error('EIO')))
  // The caller gets the error of the store itself, while the waiting window gets the code that the
  // page knows.
  await assert.rejects(assistant.reloadAfterRecovery(), { message: 'EIO' })
  await chats
})

test('after a restore that was taken back, the chat that was shown goes on', async (t) => {
  const { assistant, id, completeTurn, stored } = await openAssistant(t)
  await completeTurn('One')
  await assistant.conversationCreate()
  // The chat shown is now the older of the two, so the second turn lands in it only if reloading
  // keeps the selection instead of opening the newest.
  await assistant.conversationLoad(id)
  await assistant.reloadAfterRecovery()
  await completeTurn('Two')
  assert.equal(stored().runs.length, 2)
})
