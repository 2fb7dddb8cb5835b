import { randomUUID } from 'node:crypto'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { CodedError, errorMessage, userError } from '../../core/coded-error.ts'
import type {
  AgentEvent,
  ConversationInfo,
  ConversationMessage,
} from '../../core/records/assistant-records.ts'
import { redactText } from '../../core/redaction.ts'
import type { AgentHarness, HarnessEvent, TurnImage, TurnRequest } from '../harness/agent-harness.ts'
import {
  type Conversation,
  type ConversationRun,
  conversationInfo,
  newConversation,
  newMessage,
  now,
} from './conversation.ts'
import type { ConversationStore } from './conversation-store.ts'
import { TranscriptRecorder } from './transcript-recorder.ts'

export interface TurnPreparation {
  /** The state of the app's connections before the turn. */
  before: unknown
  /** The signature of the source before the turn; null when it could not be taken. */
  signature: string | null
}

export interface SessionHooks {
  /** The harness must hold nothing before its first prompt: a stop leaves a late one behind. */
  createHarness(conversation: Conversation, onEvent: (event: HarnessEvent) => void): Promise<AgentHarness>
  emit(event: AgentEvent): void
  changed(): void
  /** Never fails. */
  /** The name is for the checkpoint. */
  prepare(name: string): Promise<TurnPreparation>
  /** Never fails. */
  restartBackend(): Promise<void>
  cancelBackendRestart(): unknown
  settled(preparation: TurnPreparation): Promise<void>
  /** Takes the failure of an operation that nobody waits for. */
  warn(operation: string, error: unknown): void
}

export interface Activity {
  title: string
  text: string
  detail: string
  category: string
  /** A prompt to the agent follows at once. */
  startsTurn?: boolean
}

const runErrorText = (error: unknown) => redactText(errorMessage(error), { maxLength: 1000 })

const storedImage = ({ data, mimeType }: TurnImage) => ({
  dataUrl: data.startsWith('data:') ? data : `data:${mimeType};base64,${data}`,
  mimeType,
})

function promptMessage({ text, images = [], display }: TurnRequest): ConversationMessage {
  return newMessage('user', {
    text: display?.text ?? text,
    ...(display?.pickedElement && { pickedElement: display.pickedElement }),
    ...(images.length > 0 && { images: images.map(storedImage) }),
  })
}

/** The open conversation: its queue of prompts, the one loop that runs them, and its harness. */
export class ConversationSession {
  readonly store: ConversationStore
  readonly #hooks: SessionHooks
  readonly #recorder: TranscriptRecorder
  readonly #changes = new SerialQueue()
  #conversation: Conversation
  #queue: TurnRequest[] = []
  #loop: Promise<void> | null = null
  #harness: AgentHarness | null = null
  #harnessOutdated = false
  #switches = 0
  /** Aborted by `stop`; each loop has a new one. */
  #stop = new AbortController()
  #closed = false

  /** Opens the preferred conversation if there is one, else the one that was changed last, or a new one. */
  static async open(
    store: ConversationStore,
    hooks: SessionHooks,
    preferredId?: string,
  ): Promise<ConversationSession> {
    const listed = await store.list()
    const { id } = listed.find((info) => info.id === preferredId) ?? listed[0] ?? {}
    const conversation = id ? await store.recover(await store.read(id)) : await store.create()
    return new ConversationSession(store, hooks, conversation)
  }

  private constructor(store: ConversationStore, hooks: SessionHooks, conversation: Conversation) {
    this.store = store
    this.#hooks = hooks
    this.#conversation = conversation
    this.#recorder = new TranscriptRecorder({
      conversation: () => this.#conversation,
      save: () => this.#saveInBackground(),
      emit: (event) => hooks.emit(event),
    })
  }

  get conversation(): Readonly<Conversation> {
    return this.#conversation
  }

  get running(): boolean {
    return this.#loop !== null
  }

  get queued(): number {
    return this.#queue.length
  }

  /** Whether `select` and `prompt` would get past their first check. */
  get available(): boolean {
    return !this.#closed && this.#switches === 0
  }

  select(provider: NonNullable<Conversation['provider']>, model: string): void {
    this.#assertAvailable()
    if (this.running) throw new CodedError('RUN_ACTIVE', 'Cannot change models during a run')
    const conversation = this.#conversation
    if (conversation.provider && conversation.provider !== provider && conversation.runs.length > 0) {
      throw userError('PROVIDER_SWITCH_UNSUPPORTED', 'Start a new chat to use a different provider.')
    }
    conversation.provider = provider
    conversation.model = model
    this.#saveInBackground()
  }

  /** Resolves when the loop that it starts has ended, or at once when one runs. A failed run does not reject. */
  async prompt(request: TurnRequest): Promise<void> {
    this.#assertAvailable()
    if (!this.#conversation.provider || !this.#conversation.model) {
      throw new CodedError('NO_MODEL_PROVIDER', 'Select a provider and model first')
    }
    this.#queue.push(request)
    this.#emitQueue()
    if (this.#loop) return
    this.#stop = new AbortController()
    this.#loop = this.#runQueue()
    await this.#loop
  }

  clearQueue(): { followUp: string[] } {
    const followUp = this.#queue.map(({ text }) => text)
    this.#queue = []
    this.#emitQueue()
    return { followUp }
  }

  async stop(): Promise<void> {
    this.#stop.abort()
    this.clearQueue()
    const loop = this.#loop
    await this.#hooks.cancelBackendRestart()
    await loop
  }

  async waitForIdle(): Promise<void> {
    await this.#loop
  }

  /** The next run gets a new harness, and with it a new system prompt. A run under way keeps its own. */
  renewHarness(): void {
    this.#harnessOutdated = true
  }

  create(name?: string): Promise<ConversationInfo> {
    return this.#switch(async () => {
      this.#conversation = await this.store.create(name)
      this.#hooks.changed()
      return conversationInfo(this.#conversation)
    })
  }

  load(id: string): Promise<{ messages: ConversationMessage[] }> {
    return this.#switch(async () => {
      this.#conversation = await this.store.recover(await this.#find(id))
      return { messages: [...this.#conversation.messages] }
    })
  }

  remove(id: string): Promise<void> {
    return this.#switch(async () => {
      const open = this.#conversation
      // Let go of it first: an activity that is appended meanwhile would write its file again.
      if (open.id === id) this.#conversation = newConversation()
      try {
        await this.store.remove(id)
      } catch (error) {
        this.#conversation = open
        throw error
      }
      if (open.id === id) await this.store.save(this.#conversation)
      this.#hooks.changed()
    })
  }

  rename(id: string, name: string): Promise<ConversationInfo> {
    return this.#changes.run(async () => this.store.rename(await this.#find(id), name))
  }

  appendActivity({ title, text, detail, category, startsTurn = false }: Activity): ConversationMessage {
    // The page begins a new answer after an activity.
    this.#recorder.endAnswer()
    const message = newMessage('activity', { text, detail, activityTitle: title, activityCategory: category })
    this.#saveInBackground(this.store.append(this.#conversation, message))
    const { id, createdAt } = message
    this.#hooks.emit({ type: 'activity', id, title, text, detail, category, createdAt, startsTurn })
    return message
  }

  /** Ends the run and the harness, and waits for the last save. */
  quiesce(): Promise<void> {
    return this.#switch(async () => {})
  }

  dispose(): Promise<void> {
    this.#closed = true
    return this.quiesce()
  }

  get #stopping(): boolean {
    return this.#stop.signal.aborted
  }

  #assertAvailable(): void {
    if (this.#closed) throw new CodedError('SESSION_UNAVAILABLE', 'Assistant is closed')
    if (this.#switches > 0) throw new CodedError('CONVERSATION_SWITCHING', 'Conversation is switching')
  }

  /** The open conversation is never read again: a second copy would be overwritten by its next save. */
  async #find(id: string): Promise<Conversation> {
    return id === this.#conversation.id ? this.#conversation : this.store.read(id)
  }

  async #switch<T>(change: () => Promise<T>): Promise<T> {
    this.#switches++
    try {
      return await this.#changes.run(async () => {
        await this.stop()
        await this.#dropHarness()
        await this.store.settled()
        return change()
      })
    } finally {
      this.#switches--
    }
  }

  async #runQueue(): Promise<void> {
    let error: string | undefined
    do {
      const request = this.#queue.shift()
      if (!request) break
      this.#emitQueue()
      error = await this.#run(request).catch(runErrorText)
    } while (error === undefined && !this.#stopping)
    if (error !== undefined) this.clearQueue()
    this.#loop = null
    this.#hooks.emit({ type: 'done', ...(error !== undefined && { error }) })
  }

  /** Answers the error's text when the run has failed. Rejects when its end could not be saved. */
  async #run(request: TurnRequest): Promise<string | undefined> {
    const { runs, messages } = this.#conversation
    const prompt = request.activity ?? promptMessage(request)
    const run: ConversationRun = { id: randomUUID(), status: 'running', startedAt: prompt.createdAt }
    runs.push(run)
    if (!request.activity) messages.push(prompt)
    this.#saveInBackground()

    // The engine may get a long text that the person has never seen.
    const preparing = this.#hooks.prepare(prompt.activityTitle ?? prompt.text)
    let error: string | undefined
    try {
      await this.#takeTurn(request, preparing)
    } catch (failure) {
      if (!this.#stopping) error = runErrorText(failure)
      await this.#dropHarness()
    }
    this.#recorder.endRun()
    const preparation = await preparing

    if (error !== undefined) messages.push(newMessage('error', { text: error }))
    run.status = error !== undefined ? 'failed' : this.#stopping ? 'cancelled' : 'completed'
    run.endedAt = now()
    prompt.endedAt = run.endedAt
    if (run.status === 'cancelled') prompt.stopped = true
    if (run.status === 'completed') {
      this.#hooks.settled(preparation).catch((failure) => this.#hooks.warn('settle turn', failure))
    }
    await this.store.save(this.#conversation)
    this.#hooks.changed()
    return error
  }

  async #takeTurn(request: TurnRequest, preparing: Promise<unknown>): Promise<void> {
    if (this.#harnessOutdated) await this.#dropHarness()
    // A harness that is there already starts its engine while the checkpoint is taken.
    if (!this.#harness) await preparing
    if (this.#stopping) return
    const onEvent = (event: HarnessEvent) => this.#recorder.record(event)
    // Making one may wait for a locked keyring, or for an engine that does not tell its version.
    this.#harness ??= await untilAborted(
      this.#hooks.createHarness(this.#conversation, onEvent),
      this.#stop.signal,
    )
    if (this.#stopping) return
    await this.#harness.prompt(request, { ready: preparing, signal: this.#stop.signal })
    if (!this.#stopping) await this.#hooks.restartBackend()
  }

  async #dropHarness(): Promise<void> {
    const harness = this.#harness
    this.#harness = null
    this.#harnessOutdated = false
    await harness?.dispose().catch((error) => this.#hooks.warn('close engine', error))
  }

  #saveInBackground(saved = this.store.save(this.#conversation)): void {
    saved.catch((error) => this.#hooks.warn('save conversation', error))
  }

  #emitQueue(): void {
    this.#hooks.emit({ type: 'queue', followUp: this.#queue.map(({ text }) => text) })
  }
}
