/*
 * Measures the chat under load: the time from Enter to the model's request, a long streamed
 * answer, many tool calls and the listing of stored chats. A scripted model answers in place of a
 * provider, so the figures are those of the app and the engine. Each measurement prepares a
 * ChatWindow, runs its step inside withBlocks and returns one line of text. Run as a program, it
 * first goes through the providers in windows of their own and then uses one window for the
 * remaining three.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { newConversation, newMessage } from '../../host/assistant/conversations/conversation.ts'
import { ConversationStore } from '../../host/assistant/conversations/conversation-store.ts'
import type { ProviderId } from '../../host/assistant/engines/engine.ts'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { EngineHarness } from '../../host/assistant/harness/engine-harness.ts'
import { createTestModelService } from '../../host/assistant/models/testing/test-model-service.ts'
import type { ConversationMessage } from '../../host/core/records/assistant-records.ts'
import { ChatWindow, SMALL_APP } from '../chat/chat-window.ts'
import type { ScriptedModel } from '../stand-ins/model/scripted-model.ts'
import { type ClosedWorld, enterClosedWorld } from '../support/closed-world.ts'
import { pinnedEngineVariables } from '../support/pinned-engines.ts'
import { BLOCK_PROBE, largest, longestBlockIn, reportBlocks } from './blocks.ts'
import { inOwnProcess } from './own-process.ts'
import { median, milliseconds } from './timing.ts'

/**
 * Measured after the first turn, which is reported separately because it can include starting the
 * engine.
 */
const LATER_TURNS = 9

export function chat(): string {
  return inOwnProcess(import.meta.filename)
}

const repeat = <T>(length: number, make: (index: number) => T) =>
  Array.from({ length }, (_, index) => make(index))
const ms = (value: number) => `${Math.round(value)} ms`

/** What `measure` says, followed by the longest blocks meanwhile. */
async function withBlocks({ quorlin }: ChatWindow, measure: () => Promise<string>): Promise<string> {
  let page = ''
  // The function is sent to the page as source text, so it can use nothing from this module. Its
  // lines come back as console messages.
  await quorlin.page.evaluate(`void (${reportBlocks})()`)
  quorlin.page.on('console', (message) => {
    page += `${message.text()}\n`
  })
  // Output from before this point, such as blocks during the start, is left out of the result.
  const from = quorlin.output.length
  const line = await measure()
  const main = quorlin.output.slice(from)
  return `${line}; longest block ${longestBlockIn(main)}, of the page ${largest('block', page)}`
}

/**
 * Waits for the whole turn but counts only up to the arrival of its request. The first entry of
 * the requests must therefore belong to this turn, and receivedAt must come from the same clock as
 * start.
 */
async function timeToRequest(model: ScriptedModel, turn: () => Promise<unknown>): Promise<number> {
  model.script({ text: 'Done.' })
  const start = performance.now()
  await turn()
  return model.requests[0]!.receivedAt - start
}

const firstAndLater = ([first, ...later]: number[]) => `${ms(first!)} at first, ${ms(median(later))} later`

/**
 * Runs the same engine against the same model without a window, as the baseline for the chat's own
 * share of the time. It has no tools, drops its events and keeps its state in a temporary folder.
 */
async function engineAlone(provider: ProviderId, model: ScriptedModel) {
  const root = mkdtempSync(join(tmpdir(), 'engine-'))
  const service = createTestModelService(root, { hostEnv: pinnedEngineVariables(), modelEndpoint: model.url })
  await service.setApiKey(provider, 'made-up-key')
  const harness = new EngineHarness(ENGINES[provider], {
    launch: await service.launch(provider, root),
    systemPrompt: 'Hi',
    tools: [],
    emit() {},
  })
  return {
    turn: () =>
      harness.prompt(
        { text: 'Hello', model: service.models()[0]!.id, thinkingLevel: 'high' },
        { signal: AbortSignal.timeout(60_000) },
      ),
    async [Symbol.asyncDispose]() {
      await Promise.all([harness.dispose(), service.dispose()])
    },
  }
}

async function enterToRequest(world: ClosedWorld, provider: ProviderId): Promise<string> {
  // Spreads the files over 50 folders of 100 each: index 123 becomes src/23/123.ts.
  const sources = Object.fromEntries(
    repeat(5000, (index) => [`src/${index % 50}/${index}.ts`, 'export {}\n']),
  )
  await using window = await ChatWindow.open(world, provider, {
    files: { ...SMALL_APP, ...sources },
    environment: BLOCK_PROBE,
  })
  // Declared after the window, so it is disposed first, while the model that it talks to is still
  // there.
  await using engine = await engineAlone(provider, window.model)
  // Resolves when the chat is done, so that the next round doesn't begin in the middle of an
  // answer.
  const enter = () => window.quorlin.page.keyboard.press('Enter').then(() => window.done())
  return await withBlocks(window, async () => {
    const alone: number[] = []
    const inChat: number[] = []
    // In turns, so that both meet the same load of the machine.
    while (inChat.length <= LATER_TURNS) {
      await window.composer.fill('Hello')
      await window.listen()
      alone.push(await timeToRequest(window.model, engine.turn))
      inChat.push(await timeToRequest(window.model, enter))
    }
    return `Enter to the request of ${ENGINES[provider].name}, 5,000 source files: ${firstAndLater(inChat)} (the engine alone: ${firstAndLater(alone)})`
  })
}

/**
 * Writes the chats into the installation's folder directly, without going through its window or an
 * engine.
 */
async function storeChats({ paths }: ChatWindow, chats: ConversationMessage[][]): Promise<void> {
  const store = new ConversationStore(join(paths.agentSessionsDir, 'conversations'), console.error)
  for (const messages of chats) await store.save({ ...newConversation(), messages })
}

/**
 * The chat is stored while the app is down, so that the next start finds it. The short turn at the
 * end brings up the engine beforehand; otherwise its start would count in the measurement that
 * follows.
 */
async function openChat(window: ChatWindow, messages: ConversationMessage[]): Promise<void> {
  await window.quorlin.quit()
  await storeChats(window, [messages])
  await window.start()
  await window.log.waitFor()
  window.model.script({ text: 'Ready.' })
  await window.ask('Start the engine')
}

/**
 * Alternates between the two roles, beginning with the user. Each message has 340 characters, 20
 * times a sentence of 17.
 */
const dialogue = (length: number) =>
  repeat(length, (index) =>
    newMessage(index % 2 ? 'assistant' : 'user', { text: 'About the ferns. '.repeat(20) }),
  )

async function longAnswer(window: ChatWindow): Promise<string> {
  await openChat(window, dialogue(2000))
  // Both pieces have 5 characters, which makes 100,000 in all. Every fiftieth ends a paragraph, so
  // the answer grows to 400 paragraphs of 250 characters.
  window.model.script({ text: repeat(20_000, (index) => (index % 50 === 49 ? 'ivy\n\n' : 'fern ')) })
  return withBlocks(window, async () => {
    const time = await milliseconds(() => window.ask('Tell me everything'))
    return `an answer of 100,000 characters in 20,000 pieces, into 2,000 messages: ${ms(time)}`
  })
}

/**
 * Five pictures of 1.5 MB become 2 MB each in base64, which gives the 10 MB. They are random, so
 * that they can't be compressed. The script holds 200 calls and then a text, which ends the turn.
 */
async function toolCalls(window: ChatWindow): Promise<string> {
  const picture = () => ({
    dataUrl: `data:image/png;base64,${randomBytes(1_500_000).toString('base64')}`,
    mimeType: 'image/png',
  })
  await openChat(window, [newMessage('user', { images: repeat(5, picture) })])
  window.model.script(...repeat(200, () => ({ tool: 'read', args: { path: 'server.js' } })), {
    text: 'Done.',
  })
  return withBlocks(
    window,
    async () =>
      `200 tool calls in a chat with 10 MB of pictures: ${ms(await milliseconds(() => window.ask('Read')))}`,
  )
}

async function listing(window: ChatWindow): Promise<string> {
  await storeChats(
    window,
    repeat(500, () => dialogue(100)),
  )
  // Makes a new call each time. The template below awaits the two in order, so the second shows
  // what a repeated listing costs.
  const list = () => milliseconds(() => window.quorlin.call('conversation-list'))
  return withBlocks(
    window,
    async () => `listing 500 chats of 100 messages: ${ms(await list())}, again ${ms(await list())}`,
  )
}

if (import.meta.main) {
  const world = await enterClosedWorld()
  for (const provider of PROVIDER_IDS) console.log(`chat: ${await enterToRequest(world, provider)}`)
  {
    await using window = await ChatWindow.open(world, 'openai', {
      files: SMALL_APP,
      environment: BLOCK_PROBE,
    })
    // The listing comes last, so that its 500 chats aren't yet in the folder when the app restarts
    // for the other two.
    for (const measure of [longAnswer, toolCalls, listing]) console.log(`chat: ${await measure(window)}`)
  }
  process.exit(0)
}
