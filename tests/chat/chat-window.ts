import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Conversation } from '../../host/assistant/conversations/conversation.ts'
import type { ProviderId } from '../../host/assistant/engines/engine.ts'
import { ENGINES } from '../../host/assistant/engines/engine-catalog.ts'
import { agentPaths } from '../../host/assistant/models/agent-paths.ts'
import { hasErrorCode } from '../../host/core/coded-error.ts'
import type { AgentEvent } from '../../host/core/records/assistant-records.ts'
import type { WorkspacePaths } from '../../host/workspaces/paths.ts'
import { PIXEL } from '../stand-ins/model/sample-picture.ts'
import { ScriptedModel } from '../stand-ins/model/scripted-model.ts'
import type { ClosedWorld, Installation } from '../support/closed-world.ts'
import { engineProcesses, runningEngine } from '../support/engine-processes.ts'
import type { AppOptions } from '../support/installation/installation.ts'
import { pinnedEngine } from '../support/pinned-engines.ts'
import { until } from '../support/until.ts'

/** An app without packages, which is live within a second or two. */
export const SMALL_APP = {
  'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
  'server.js': `require('node:http').createServer((_, answer) => answer.end('Hello')).listen(process.env.PORT)`,
}

interface ChatOptions extends AppOptions {
  /** Apps beside the open one. */
  others?: AppOptions[]
  environment?: NodeJS.ProcessEnv
}

type Done = Extract<AgentEvent, { type: 'done' }>

/** An installation whose open app is live, with one real engine that is connected to a scripted model. */
export class ChatWindow implements AsyncDisposable {
  readonly quorlin: Installation
  readonly model: ScriptedModel
  readonly paths: WorkspacePaths

  static async open(
    world: ClosedWorld,
    provider: ProviderId,
    { others = [], environment, ...app }: ChatOptions,
  ): Promise<ChatWindow> {
    const model = await ScriptedModel.start()
    const quorlin = await world.install({
      environment: {
        [ENGINES[provider].pathVariable]: pinnedEngine(provider).executable,
        QUORLIN_MODEL_URL: model.url,
        ...environment,
      },
    })
    // The newest app is the one that opens.
    for (const other of others) await quorlin.addApp(other)
    const chat = new ChatWindow(quorlin, model, await quorlin.addApp(app))
    try {
      await chat.start()
      await quorlin.until('the keyring to take the key', () => chat.#storeKey(provider), {
        every: 500,
      })
      return chat
    } catch (error) {
      await chat[Symbol.asyncDispose]()
      throw error
    }
  }

  constructor(quorlin: Installation, model: ScriptedModel, paths: WorkspacePaths) {
    this.quorlin = quorlin
    this.model = model
    this.paths = paths
  }

  get log() {
    return this.quorlin.page.getByRole('log')
  }

  get composer() {
    return this.quorlin.page.getByRole('textbox', { name: 'Message' })
  }

  button(name: string | RegExp) {
    return this.quorlin.page.getByRole('button', { name, exact: true })
  }

  async start(): Promise<void> {
    await this.quorlin.start()
    await this.quorlin.appIsLive()
  }

  /** Forgets the agent's events so far, and keeps those that reach the page from now on. */
  async listen(): Promise<void> {
    await this.quorlin.page.evaluate(() => {
      if (!Reflect.has(globalThis, 'agentEvents')) {
        Reflect.get(globalThis, 'quorlin').onAgentEvent((event: { type: string }) => {
          // Each of these holds the whole answer so far.
          if (event.type !== 'text') Reflect.get(globalThis, 'agentEvents').push(event)
        })
      }
      Reflect.set(globalThis, 'agentEvents', [])
    })
  }

  /** The events since `listen`, without the answer's text. */
  events(): Promise<AgentEvent[]> {
    return this.quorlin.page.evaluate(() => Reflect.get(globalThis, 'agentEvents'))
  }

  attachPictures(count: number): Promise<void> {
    const files = Array.from({ length: count }, (_, index) => [
      `${index}.png`,
      Buffer.from(PIXEL.data, 'base64'),
    ])
    return this.attachFiles(Object.fromEntries(files))
  }

  /** The browser is given paths: Playwright would copy the bytes through the page, which takes minutes for photos. */
  async attachFiles(contents: Record<string, Uint8Array>): Promise<void> {
    const { page, surroundings } = this.quorlin
    for (const [name, bytes] of Object.entries(contents)) writeFileSync(surroundings.path(name), bytes)
    const files = Object.keys(contents).map((name) => surroundings.path(name))
    const session = await page.context().newCDPSession(page)
    const expression = "document.querySelector('input[type=file]')"
    const { result } = await session.send('Runtime.evaluate', { expression })
    await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files })
    await session.detach()
    await this.button('Remove attachment')
      .nth(files.length - 1)
      .waitFor()
  }

  async send(text: string): Promise<void> {
    await this.composer.fill(text)
    await this.listen()
    await this.button('Send').click()
  }

  /** Waits for the end of the run, which must be told exactly once. */
  async done(): Promise<Done> {
    const look = async () => (await this.events()).find((event) => event.type === 'done')
    const done = await this.quorlin.until('the run to end', look, { every: 50 })
    await this.button('Send').waitFor()
    assert.equal((await this.events()).filter(({ type }) => type === 'done').length, 1)
    return done
  }

  /** Sends a prompt from the composer, and expects its run to end well. */
  async ask(text: string): Promise<void> {
    await this.send(text)
    assert.deepEqual(await this.done(), { type: 'done', outcome: 'finished' })
  }

  /** Waits for a run to fail, and answers the error's text. */
  async failure(): Promise<string> {
    const done = await this.done()
    return done.outcome === 'failed' ? done.error : assert.fail(`The run has ${done.outcome}`)
  }

  async newChat(): Promise<void> {
    await this.button('New chat').click()
    await this.log.waitFor({ state: 'detached' })
  }

  async requestArrived(count = 1): Promise<void> {
    await this.quorlin.until('a request to the model', () => this.model.requests.length >= count)
  }

  /** All that the person has said in the thread of the model's last request. */
  heard(): string {
    return (this.model.requests.at(-1)?.prompts ?? []).map(({ text }) => text).join('\n')
  }

  /** The file of the conversation that was changed last. */
  async stored(): Promise<Conversation> {
    const [newest] = await this.quorlin.call('conversation-list')
    const file = join(this.paths.agentSessionsDir, 'conversations', `${newest?.id}.json`)
    return JSON.parse(readFileSync(file, 'utf8'))
  }

  runningEngine(): number {
    return runningEngine(agentPaths(this.quorlin.paths.globalRoot).engineDir, this.quorlin.pid)
  }

  /** Waits for the engines' helpers too, which end a moment after their engine. */
  async enginesEnded(): Promise<void> {
    const { engineDir } = agentPaths(this.quorlin.paths.globalRoot)
    await until('the engines to end', () => engineProcesses(engineDir).length === 0)
  }

  /** False while the keyring is not open yet: on an overloaded machine that outlasts the ten seconds that Quorlin waits. */
  async #storeKey(provider: ProviderId): Promise<boolean> {
    try {
      await this.quorlin.call('auth-set-key', { provider, key: 'made-up-key' })
      return true
    } catch (error) {
      if (hasErrorCode(error, 'KEYRING_UNAVAILABLE')) return false
      throw error
    }
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.quorlin.dispose()
    await this.model.close()
  }
}
