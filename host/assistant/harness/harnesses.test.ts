/*
 * Runs the same tests against the engine of each provider, with a scripted model in place of the
 * real one. A test scripts the model's answers, sends prompts through an `EngineHarness`, and then
 * looks at both ends: the events the harness emitted and the requests the model received.
 * `openHarness` builds the harness and keeps the abort controller and promise of its latest turn,
 * which `stop` uses. Tests that resume a thread must pass on the `launch` of the first harness as
 * well as its `sessionId`, because otherwise `openHarness` makes a fresh folder.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, type TestContext, test } from 'node:test'
import { z } from 'zod'
import { friendlyModelError } from '../../../shell/chat/chat-errors.ts'
import { PIXEL } from '../../../tests/stand-ins/model/sample-picture.ts'
import { type Refusal, ScriptedModel } from '../../../tests/stand-ins/model/scripted-model.ts'
import { enterClosedWorld } from '../../../tests/support/closed-world.ts'
import { engineProcesses, runningEngine } from '../../../tests/support/engine-processes.ts'
import { pinnedEngineVariables } from '../../../tests/support/pinned-engines.ts'
import { until } from '../../../tests/support/until.ts'
import { ENGINES, PROVIDER_IDS } from '../engines/engine-catalog.ts'
import { createTestModelService } from '../models/testing/test-model-service.ts'
import { defineTool, errorToolResult, imageToolResult, plainTextResult } from '../tools/guest-tool.ts'
import type { HarnessEvent, TurnRequest } from './agent-harness.ts'
import { EngineHarness, type HarnessOptions } from './engine-harness.ts'

await enterClosedWorld({ installations: 0 })

const tools = [
  defineTool({
    name: 'look',
    description: 'Shows a picture.',
    schema: z.object({ at: z.string() }),
    // JSON may hold U+2028 unescaped inside a string, so a reader that takes it for a line break
    // would cut a message in two. The first test checks that it arrives intact.
    execute: async (_id, { at }) => imageToolResult(`A ${at}\u2028here`, PIXEL),
  }),
  defineTool({
    name: 'linger',
    description: 'Runs until it is stopped.',
    schema: z.object({}),
    // Has no other way to end than its signal, so a turn that waits for it can only finish if the
    // stop reaches the tool.
    execute: (_id, _args, signal) => once(signal, 'abort').then(() => plainTextResult('Stopped')),
  }),
]

for (const provider of PROVIDER_IDS) {
  describe(ENGINES[provider].name, async () => {
    const root = mkdtempSync(join(tmpdir(), 'harness-'))
    const model = await ScriptedModel.start()
    const service = createTestModelService(root, {
      hostEnv: pinnedEngineVariables(),
      modelEndpoint: model.url,
    })
    let modelId: string
    // The key has to be set first, as the model is picked from the list the service gives
    // afterwards.
    before(async () => {
      await service.setApiKey(provider, 'made-up-key')
      modelId = service.models()[0]?.id ?? assert.fail('The engine lists no model')
    })
    after(() => Promise.all([model.close(), service.dispose()]))

    // `options` is spread last, so a test can replace the prompt, the tools or the launch, and add
    // a `sessionId` or a shorter stop timeout.
    async function openHarness(t: TestContext, options: Partial<HarnessOptions> = {}) {
      const events: HarnessEvent[] = []
      const launch = options.launch ?? (await service.launch(provider, mkdtempSync(join(root, 'chat-'))))
      const emit = (event: HarnessEvent) => events.push(event)
      const harness = new EngineHarness(ENGINES[provider], {
        launch,
        systemPrompt: 'Tend plants.',
        tools,
        emit,
        ...options,
      })
      // Registered at once, so the engine is ended even if the test fails halfway. Some tests
      // dispose of the harness themselves before this, so `dispose` has to bear a second call.
      t.after(() => harness.dispose())
      let run = new AbortController()
      let turn = Promise.resolve()
      return {
        harness,
        launch,
        events,
        engines: () => engineProcesses(root),
        prompt(text: string, request?: Partial<TurnRequest>, ready?: Promise<void>) {
          // An aborted signal stays aborted, so each turn needs a controller of its own.
          run = new AbortController()
          const { signal } = run
          turn = harness.prompt(
            { text, model: modelId, thinkingLevel: 'high', ...request },
            { ready, signal },
          )
          return turn
        },
        // Returns the turn itself, so awaiting `stop()` also checks that an aborted turn resolves
        // and doesn't reject.
        stop() {
          run.abort()
          return turn
        },
        said: (type: 'text' | 'thinking') =>
          events.flatMap((event) => (event.type === type ? event.delta : [])),
      }
    }

    // Joins the prompts of the latest request with line breaks, which is why patterns that span
    // two prompts need the `s` flag. It is empty before the first request, so it can be polled.
    const heard = () =>
      model.requests
        .at(-1)
        ?.prompts.map(({ text }) => text)
        .join('\n') ?? ''

    test('thinking, text, a search and a tool are reported in order, and pictures go both ways', async (t) => {
      const { prompt, events, said } = await openHarness(t)
      model.script(
        [{ thinking: ['Let me ', 'see.'] }, { search: 'ferns' }, { tool: 'look', args: { at: 'fern' } }],
        { text: ['It is ', 'a fern.'] },
      )
      // Two edge cases in one: a turn with a picture and no text, and data that already has its
      // `data:` prefix. The model must receive plain `PIXEL`, without the prefix.
      await prompt('', { images: [{ ...PIXEL, data: `data:image/png;base64,${PIXEL.data}` }] })

      assert.deepEqual(said('thinking'), ['Let me ', 'see.'])
      assert.deepEqual(said('text'), ['It is ', 'a fern.'])
      // A start becomes its name and an end its success, so the expected list also shows that the
      // search ended before `look` began.
      assert.deepEqual(
        events.flatMap((event) =>
          event.type === 'tool-start' ? event.name : event.type === 'tool-end' ? !event.result.isError : [],
        ),
        ['web_search', true, 'look', true],
      )
      const { apiKey, system, prompts, results, body } = model.requests.at(-1) ?? assert.fail()
      assert.ok(!JSON.stringify(body).includes(root), 'the model learns no path of the person’s')
      assert.equal(apiKey, 'made-up-key')
      assert.match(system, /Tend plants\./)
      assert.deepEqual(
        prompts.flatMap(({ images }) => images),
        [PIXEL],
      )
      assert.match(results.at(-1)?.text ?? '', /A fern\u2028here/)
      assert.deepEqual(results.at(-1)?.images, [PIXEL])
    })

    test('a long result reaches the model whole, also that of a failed tool', async (t) => {
      // The numbers 0 to 7999 have 30,890 digits, and with 7,999 line breaks the text comes to
      // 38,889 characters. Numbered lines make a missing piece easy to spot.
      const output = Array.from({ length: 8000 }, (_, line) => line).join('\n')
      const build = defineTool({
        name: 'build',
        description: 'Prints much.',
        schema: z.object({ fails: z.boolean() }),
        execute: async (_id, { fails }) => (fails ? errorToolResult : plainTextResult)(output),
      })
      const { prompt } = await openHarness(t, { tools: [build] })
      model.script(
        [false, true].map((fails) => ({ tool: 'build', args: { fails } })),
        { text: 'Built.' },
      )
      await prompt('Build it')
      const { results } = model.requests.at(-1) ?? assert.fail()
      for (const { text } of results) assert.ok(text.includes(output), text.slice(4990, 5100))
      // The loop above would pass on an empty list, so the count proves that both the good and the
      // failed result arrived.
      assert.equal(results.length, 2)
    })

    test('a new harness resumes the thread, with its own system prompt and the same tools', async (t) => {
      const first = await openHarness(t)
      model.always({ text: 'Noted.' })
      await first.prompt('Remember the fern')
      await first.harness.dispose()
      // `dispose` must leave no process behind, and the second harness should find the thread with
      // nobody else on it.
      await until('the engine and its helpers to end', () => first.engines().length === 0)

      const { sessionId } = first.harness
      const second = await openHarness(t, { launch: first.launch, sessionId, systemPrompt: 'Tend trees.' })
      await second.prompt('And now?', { thinkingLevel: 'off' })
      assert.equal(second.harness.sessionId, sessionId)
      // Both prompts in the one request, in this order, show that the engine took up the old
      // thread and didn't merely keep its id.
      assert.match(heard(), /Remember the fern.*And now\?/s)
      const [before, after] = model.requests
      assert.match(after?.system ?? '', /Tend trees\./)
      assert.doesNotMatch(after?.system ?? '', /Tend plants\./)
      assert.deepEqual(after?.tools, before?.tools)
    })

    test('a thread from before an update has the tools of today', async (t) => {
      const first = await openHarness(t, { systemPrompt: 'Tend plants. '.repeat(50) })
      model.always({ text: 'Noted.' })
      await first.prompt('Remember the fern')
      await first.harness.dispose()

      const { launch } = first
      const { sessionId } = first.harness
      const measure = defineTool({
        name: 'measure',
        description: 'Tells how high a plant is, which no earlier tool did.',
        schema: z.object({ plant: z.string() }),
        execute: async (_id, { plant }) => plainTextResult(`${plant}: 30 cm`),
      })
      // The first round offers three tools and the second one, both in the same thread. So `look`
      // has to be there when `today.length` is 3 and gone when it is 1, although the thread has
      // known it before.
      for (const today of [[measure, ...tools], [measure]]) {
        const { harness, prompt } = await openHarness(t, { launch, sessionId, tools: today })
        model.script({ tool: 'measure', args: { plant: 'Fern' } }, { text: 'Noted.' })
        await prompt('How high is it?')
        const { results, tools: offered } = model.requests.at(-1) ?? assert.fail()
        assert.match(results.at(-1)?.text ?? '', /Fern: 30 cm/)
        assert.equal(offered.includes('look'), today.length > 1)
        assert.match(heard(), /Remember the fern/)
        // Ended within the loop, since the next round resumes this thread and its last process
        // must not be alive then.
        await harness.dispose()
      }
    })

    test('a thread that the engine does not know is replaced by a new one', async (t) => {
      const forgotten = randomUUID()
      const { prompt, events, said } = await openHarness(t, { sessionId: forgotten })
      model.script({ text: 'Hello.' })
      await prompt('Hello')
      assert.deepEqual(said('text'), ['Hello.'])
      // The session has to be the first event, with an id other than the forgotten one, so that
      // the new id can be stored in its place.
      assert.ok(events[0]?.type === 'session' && events[0].id !== forgotten)
    })

    test('a thread whose file a power cut has emptied is replaced by a new one', async (t) => {
      const first = await openHarness(t)
      model.always({ text: 'Noted.' })
      await first.prompt('Remember the fern')
      await first.harness.dispose()
      const sessionId = first.harness.sessionId ?? assert.fail('The thread has no id')
      // The folders differ between engines, so the file is looked for by its name, which ends with
      // the thread's id.
      const file = readdirSync(root, { recursive: true, encoding: 'utf8' }).find((path) =>
        path.endsWith(`${sessionId}.jsonl`),
      )
      // The file still exists but holds nothing, which is another case than the unknown id above:
      // looking for the file alone would find the thread.
      truncateSync(join(root, file ?? assert.fail('The thread has no file')))

      const second = await openHarness(t, { launch: first.launch, sessionId })
      await second.prompt('And now?')
      assert.deepEqual(second.said('text'), ['Noted.'])
    })

    test('a failure of the model fails the turn, and is no answer', async (t) => {
      const { prompt, said } = await openHarness(t)
      model.always({ status: 400, message: 'Too many ferns' })
      await assert.rejects(prompt('Hello'), { code: 'HARNESS_FAILED', message: /Too many ferns/ })
      // The error text must come only as a rejection; as a text event it would stand in the chat
      // like an answer of the model.
      assert.deepEqual(said('text'), [])
    })

    test('a used-up plan reads with the time of its reset, and an ended sign-in as itself', async (t) => {
      const launch = await service.launch(provider, mkdtempSync(join(root, 'chat-')))
      // Only an environment with `ANTHROPIC_API_KEY` is changed, by trading the key for a token.
      // The launch of another engine is used as it is.
      const { ANTHROPIC_API_KEY: key, ...env } = launch.env
      // Claude Code tells of a plan only when it runs on a subscription.
      const { prompt } = await openHarness(t, {
        launch: key ? { ...launch, env: { ...env, CLAUDE_CODE_OAUTH_TOKEN: 'made-up' } } : launch,
      })
      const sentenceFor = (refusal: Refusal) => {
        model.always(refusal)
        // Both handlers go into one `then`, so the failure raised when a turn goes well is not
        // itself turned into a friendly sentence.
        return prompt('Hello').then(() => assert.fail('The turn went well'), friendlyModelError)
      }
      // One hour ahead in whole seconds since the epoch. The headers carry it as text and the
      // error details as a number, so the same refusal serves either engine.
      const reset = String(Math.ceil(Date.now() / 1000) + 3600)
      const usedUp = {
        headers: {
          'anthropic-ratelimit-unified-status': 'rejected',
          'anthropic-ratelimit-unified-reset': reset,
          'anthropic-ratelimit-unified-representative-claim': 'five_hour',
        },
        details: { type: 'usage_limit_reached', resets_at: Number(reset) },
      }
      assert.match(
        await sentenceFor({ status: 429, message: 'No', ...usedUp }),
        /^You've reached your plan's usage limit — try again after .*\d+ ?[ap]m\b.* or check/i,
      )
      assert.match(
        await sentenceFor({ status: 403, message: 'OAuth token has been revoked.' }),
        /^There's a problem with your subscription/,
      )
    })

    test('a stop ends the turn at any moment, and the next turn goes on', async (t) => {
      const { prompt, stop, events, said } = await openHarness(t)
      // Each key is both the prompt and the label of the wait, and its words matter: `heard` looks
      // for "is silent", and the model's script below for "a tool runs".
      const moments = {
        'At once': () => true,
        'Once the thread is known': () => events.some(({ type }) => type === 'session'),
        'While the model is silent': () => heard().includes('is silent'),
        'While a tool runs': () => events.some(({ type }) => type === 'tool-start'),
      }
      // Lingers only as long as the request holds no tool result; any other request gets silence,
      // so a turn can't end by itself before the stop.
      model.always(({ prompts, results }) =>
        prompts.at(-1)?.text.includes('a tool runs') && results.length === 0
          ? { tool: 'linger', args: {} }
          : 'silence',
      )
      for (const [moment, reached] of Object.entries(moments)) {
        void prompt(moment)
        await until(moment, reached, { every: 1 })
        await stop()
      }
      // A stopped tool still has to report its end, or it would seem to run on.
      assert(events.some(({ type }) => type === 'tool-end'))
      model.always({ text: 'Back.' })
      await prompt('Go on')
      // The list covers all turns so far, so a single entry shows that the stopped ones left no
      // text.
      assert.deepEqual(said('text'), ['Back.'])
    })

    test('the engine starts before a turn is ready, and never hears one that is stopped until then', async (t) => {
      const { prompt, stop, engines } = await openHarness(t)
      model.always({ text: 'Noted.' })
      await prompt('Remember the fern')
      const ready = Promise.withResolvers<void>()
      void prompt('Never mind', {}, ready.promise)
      await until('the engine', () => engines().length > 0)
      // The stop has to come before `ready` resolves. The other way round, the request could
      // already be on its way to the engine.
      const stopped = stop()
      ready.resolve()
      await stopped

      await prompt('Go on')
      assert.match(heard(), /Remember the fern.*Go on/s)
      // The prompt must be missing from the thread as well, not just unanswered, and this later
      // request would show it.
      assert.doesNotMatch(heard(), /Never mind/)
    })

    test('an engine that has hung is ended by a stop, and the next turn goes on in its thread', async (t) => {
      const { prompt, stop, engines } = await openHarness(t, { stopTimeoutMs: 100 })
      model.script({ text: 'Noted.' }, 'silence')
      await prompt('Remember the fern')
      void prompt('Hang')
      // Index 1 is the second request, the one for "Hang", so the engine is frozen in the middle
      // of a turn.
      await until('the request', () => model.requests[1])
      const hung = runningEngine(root, process.pid)
      // A process can't catch `SIGSTOP`, and once frozen it can't react to an interrupt. The stop
      // therefore has to go through the timeout, set to 100 ms here in place of the usual 5000.
      process.kill(hung, 'SIGSTOP')
      await stop()

      model.always({ text: 'Back.' })
      await prompt('Go on')
      assert.match(heard(), /Remember the fern.*Go on/s)
      // The next turn must have run in another process, with the frozen one gone and not left
      // beside it.
      assert.ok(!engines().includes(hung))
    })
  })
}
