import { randomUUID } from 'node:crypto'
import { SerialQueue } from '../../core/async/serial-queue.ts'
import { CodedError, userError } from '../../core/coded-error.ts'
import type {
  AgentEvent,
  ConversationInfo,
  ConversationMessage,
  ModelInfo,
  NotSent,
} from '../../core/records/assistant-records.ts'
import { parseProviderId } from '../engines/engine-catalog.ts'
import {
  type Activity,
  activityEvent,
  activityMessage,
  type Conversation,
  type ConversationRun,
  closeInterruptedRuns,
  conversationInfo,
  type Ending,
  newConversation,
  newMessage,
  now,
  type TurnEnd,
} from './conversation.ts'
import type { ConversationStore } from './conversation-store.ts'
import { TranscriptRecorder } from './transcript-recorder.ts'

export interface SessionOptions {
  emit(event: AgentEvent): void
  changed(): void
  running(): boolean
  /** Ends the run and the engine. */
  leave(by: Ending): Promise<void>
  /** Takes the failure of an operation that nobody waits for. */
  warn(operation: string, error: unknown): void
}

const STATUS: Record<TurnEnd['outcome'], ConversationRun['status']> = {
  finished: 'completed',
  stopped: 'cancelled',
  'cut-off': 'cancelled',
  failed: 'failed',
}

/** The open conversation, which tells what the runs do, and the changes to another one, which come one by one. */
export class ConversationSession {
  readonly store: ConversationStore
  readonly recorder: TranscriptRecorder
  readonly #options: SessionOptions
  readonly #changes = new SerialQueue()
  #conversation: Conversation
  #switches = 0
  #closed = false

  /**
   * Opens the preferred conversation if there is one, else the one whose run a crash has cut off, the one that was
   * changed last, or a new one.
   */
  static async open(
    store: ConversationStore,
    options: SessionOptions,
    preferredId?: string,
  ): Promise<ConversationSession> {
    const listed = await store.list()
    const interrupted = listed.filter(({ running }) => running)
    const { id } = listed.find((info) => info.id === preferredId) ?? interrupted[0] ?? listed[0] ?? {}
    // Saved before the one that opens, which a page finds as the newest.
    for (const other of interrupted) if (other.id !== id) await closeRunsOf(other.id, store, options)
    const session = new ConversationSession(store, options, id ? await store.read(id) : newConversation())
    // On a full disk the app opens all the same, and a later save writes the new conversation.
    if (!id) session.#saveInBackground()
    session.#closeInterruptedRuns()
    return session
  }

  private constructor(store: ConversationStore, options: SessionOptions, conversation: Conversation) {
    this.store = store
    this.#options = options
    this.#conversation = conversation
    this.recorder = new TranscriptRecorder({
      conversation: () => this.#conversation,
      save: () => this.#saveInBackground(),
      emit: options.emit,
    })
  }

  get conversation(): Readonly<Conversation> {
    return this.#conversation
  }

  /** While another conversation is being opened, there is none that could take a prompt or a model. */
  assertAvailable(): void {
    if (this.#closed) throw new CodedError('SESSION_UNAVAILABLE', 'Assistant is closed')
    if (this.#switches > 0) throw new CodedError('CONVERSATION_SWITCHING', 'Conversation is switching')
  }

  select(model: ModelInfo): void {
    this.assertAvailable()
    if (this.#options.running()) throw new CodedError('RUN_ACTIVE', 'Cannot change models during a run')
    const { provider, runs } = this.#conversation
    if (provider && provider !== model.provider && runs.length > 0) {
      throw userError('PROVIDER_SWITCH_UNSUPPORTED', 'Start a new chat to use a different provider.')
    }
    this.#bind(model)
    this.#saveInBackground()
  }

  /** Without a model the turn was ended before it could begin, and counts as no run. */
  beginTurn(opener: ConversationMessage, model: ModelInfo | undefined): void {
    const { provider, runs } = this.#conversation
    if (model && !provider) this.#bind(model)
    if (model) runs.push({ id: randomUUID(), status: 'running', startedAt: opener.createdAt })
    this.#show(opener, true)
  }

  /** Resolves when the conversation is on disk. */
  async endTurn(opener: ConversationMessage, end: TurnEnd): Promise<void> {
    this.recorder.endRun()
    const { runs, messages } = this.#conversation
    opener.endedAt = now()
    if (end.outcome === 'stopped') opener.stopped = true
    else if (end.outcome === 'cut-off') opener.cutOffBy = end.by
    else if (end.outcome === 'failed') messages.push(newMessage('error', { id: end.id, text: end.error }))
    const run = runs.findLast(({ status }) => status === 'running')
    if (run) Object.assign(run, { status: STATUS[end.outcome], endedAt: opener.endedAt })
    await this.store.save(this.#conversation)
    this.#options.changed()
  }

  /** The page shows the same, but after a quit only the chat can tell it. */
  async noteNotSent(requests: readonly NotSent[]): Promise<void> {
    const hints = requests.map(({ id, text }) => newMessage('hint', { id, text: `Not sent: ${text}` }))
    this.#conversation.messages.push(...hints)
    await this.store.save(this.#conversation)
  }

  appendActivity(activity: Activity): void {
    this.#show(activityMessage(activity), false)
  }

  create(name?: string): Promise<ConversationInfo> {
    return this.#switch(async () => {
      this.#conversation = await this.store.create(name)
      this.#options.changed()
      return conversationInfo(this.#conversation)
    })
  }

  /** The open conversation, and a run in it, just goes on. */
  async load(id: string): Promise<void> {
    if (this.#switches === 0 && id === this.#conversation.id) return
    await this.#switch(async () => {
      this.#conversation = await this.#find(id)
      this.#closeInterruptedRuns()
    })
  }

  /** Ends the run only when it is in this conversation. */
  async remove(id: string): Promise<void> {
    if (this.#switches === 0 && id !== this.#conversation.id) {
      await this.#changes.run(() => this.store.remove(id))
      return this.#options.changed()
    }
    await this.#switch(async () => {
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
      this.#options.changed()
    })
  }

  rename(id: string, name: string): Promise<ConversationInfo> {
    return this.#changes.run(async () => this.store.rename(await this.#find(id), name))
  }

  /** Ends the run and the engine, and waits for the last save. Meanwhile no prompt is taken. */
  quiesce(by: Ending): Promise<void> {
    return this.#switch(async () => {}, by)
  }

  dispose(by: Ending): Promise<void> {
    this.#closed = true
    return this.quiesce(by)
  }

  /** The open conversation is never read again: a second copy would be overwritten by its next save. */
  async #find(id: string): Promise<Conversation> {
    return id === this.#conversation.id ? this.#conversation : this.store.read(id)
  }

  /** Those of a process that was killed. */
  #closeInterruptedRuns(): void {
    if (closeInterruptedRuns(this.#conversation)) this.#saveInBackground()
  }

  async #switch<T>(change: () => Promise<T>, by: Ending = 'stop'): Promise<T> {
    this.#switches++
    try {
      return await this.#changes.run(async () => {
        await this.#options.leave(by)
        await this.store.settled()
        return change()
      })
    } finally {
      this.#switches--
    }
  }

  #bind({ provider, id }: ModelInfo): void {
    this.#conversation.provider = parseProviderId(provider)
    this.#conversation.model = id
  }

  #show(message: ConversationMessage, startsTurn: boolean): void {
    // The page begins a new answer after it.
    this.recorder.endAnswer()
    this.#saveInBackground(this.store.append(this.#conversation, message))
    this.#options.emit(
      message.kind === 'activity' ? activityEvent(message, startsTurn) : { type: 'request', message },
    )
  }

  #saveInBackground(saved = this.store.save(this.#conversation)): void {
    saved.catch((error) => this.#options.warn('save conversation', error))
  }
}

/** The next start tries again what a full disk has prevented. */
async function closeRunsOf(id: string, store: ConversationStore, { warn }: SessionOptions): Promise<void> {
  const conversation = await store.read(id)
  if (closeInterruptedRuns(conversation))
    await store.save(conversation).catch((error) => warn('save conversation', error))
}
