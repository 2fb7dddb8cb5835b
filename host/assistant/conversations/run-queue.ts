import { randomUUID } from 'node:crypto'
import { untilAborted } from '../../core/async/until-aborted.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { toIpcFailure } from '../../core/ipc/ipc-result.ts'
import type {
  AgentEvent,
  ConversationMessage,
  Interruption,
  NotSent,
  RunEnd,
} from '../../core/records/assistant-records.ts'
import { redactText } from '../../core/redaction.ts'
import type { ProjectLifecycle } from '../../runtime/source/project-lifecycle.ts'
import type { TurnSignature } from '../../runtime/source/source-signature.ts'
import type { AgentHarness, HarnessEvent, TurnRequest } from '../harness/agent-harness.ts'
import type { ModelAccess } from '../models/model-access.ts'
import type { ToolServices } from '../tools/tool-services.ts'
import { type Conversation, type Ending, now, type TurnEnd, titleOf } from './conversation.ts'
import type { ConversationSession } from './conversation-session.ts'

const CHECKPOINT_LABEL_LENGTH = 60

/** What a run needs of the app, of the models and of the page. */
export interface RunSurroundings {
  models: Pick<ModelAccess, 'modelForTurn'>
  /** The harness must hold nothing before its first prompt: a stop leaves a late one behind. */
  createHarness(conversation: Conversation, onEvent: (event: HarnessEvent) => void): Promise<AgentHarness>
  /** Resolves when nobody needs the app without the assistant. Fails with what to tell the person. */
  appReleased(): Promise<void>
  /** Changes whenever a file of the app's source does; its `shown` only if the app's page can show that file. */
  sourceSignature(): Promise<TurnSignature>
  onSourceChanged(): unknown
  /** The app's page may have missed what a turn has changed, however the turn has ended. */
  showChangedSource(turnBeganAt: number): unknown
  project: Pick<ProjectLifecycle, 'create'>
  runtime: Pick<ToolServices['runtime'], 'restartIfBackendChanged' | 'cancelBackendRestart'>
  turnWatch: {
    captureForegroundTurnState(): Promise<unknown>
    /** Gets what the capture before the turn gave, or null. */
    onForegroundTurnSettled(before: unknown): unknown
  }
  emit(event: AgentEvent): void
  /** Takes the failure of an operation that can't fail the turn. */
  warn(operation: string, error: unknown): void
}

export interface Prompt {
  /** Opens the turn in the chat: what the person wrote, or what the host tells them. */
  opener: ConversationMessage
  /** What the engine gets. */
  text: string
  images?: TurnRequest['images']
  /** Asked when the turn could begin. A prompt that no longer fits the source has none. */
  isCurrent?(): boolean
}

interface QueuedPrompt extends Prompt {
  ended: PromiseWithResolvers<RunEnd>
}

type TurnModel = Awaited<ReturnType<ModelAccess['modelForTurn']>>

interface TurnPreparation {
  /** The state of the app's connections. */
  before: unknown
  /** The signature of the source; null when it could not be taken. */
  signature: TurnSignature | null
  beganAt: number
}

interface Run {
  /** Stays open as long as the run lasts. */
  chat: ConversationSession
  /** Aborted once, by whoever ends the run. */
  stop: AbortController
  endedBy: Ending | null
  /** Those that had their turn or were dropped. */
  prompts: QueuedPrompt[]
  /** The person's requests that were dropped because of its end. */
  notSent: NotSent[]
  /** The opener of a turn that can't begin yet. It isn't in the chat. */
  waiting: ConversationMessage | null
  /** Somebody has asked for the app during the wait. */
  overtaken: boolean
  done: Promise<void> | null
}

const failed = (error: unknown): TurnEnd => ({
  outcome: 'failed',
  error: redactText(errorMessage(error), { maxLength: 1000 }),
  id: randomUUID(),
})

function refused({ opener }: Prompt, error: unknown): RunEnd {
  const { code, message } = toIpcFailure(error)
  return { outcome: 'refused', refusal: { request: opener.id, code, message } }
}

/** A failure while the turn is being ended is no news. */
function endOf({ endedBy }: Run, failure?: unknown): TurnEnd {
  if (endedBy === 'stop') return { outcome: 'stopped' }
  if (endedBy) return { outcome: 'cut-off', by: endedBy }
  return failure === undefined ? { outcome: 'finished' } : failed(failure)
}

/**
 * The prompts that wait, and the one run that works them off: for each it waits for the model and the app, takes a
 * checkpoint, has the engine answer and restarts the app. A run ends with one `done`.
 *
 * An end of the run aborts its turn and drops the other prompts. It is over when the tools have settled and the chat
 * is on disk. The engine outlives both turns and runs; only a failure, other credentials or another chat end it.
 */
export class RunQueue {
  readonly #app: RunSurroundings
  readonly #chat: () => ConversationSession
  readonly #prompts: QueuedPrompt[] = []
  #run: Run | null = null
  #engine: AgentHarness | null = null
  #engineOutdated = false
  /** The signature of the source at the last checkpoint. */
  #checkpointed: string | null = null

  constructor(app: RunSurroundings, chat: () => ConversationSession) {
    this.#app = app
    this.#chat = chat
  }

  get running(): boolean {
    return this.#run !== null
  }

  get queued(): number {
    return this.#prompts.length
  }

  /** The requests of the person's that wait, in their own words. */
  get queuedRequests(): string[] {
    return this.#prompts.flatMap(({ opener }) => (opener.kind === 'user' ? opener.text : []))
  }

  get waiting(): ConversationMessage | null {
    return this.#run?.waiting ?? null
  }

  /**
   * Resolves when the run that has taken or dropped the prompt has ended. Rejects when the prompt is refused, for
   * instance without a model; then nothing of it is stored.
   */
  prompt(prompt: Prompt): Promise<RunEnd> {
    const ended = Promise.withResolvers<RunEnd>()
    this.#prompts.push({ ...prompt, ended })
    this.#tellQueue()
    this.#run ??= this.#start()
    return ended.promise
  }

  /** Drops the prompts that wait. The end of the run tells which of the person's requests were not sent. */
  clear(): { followUp: string[] } {
    return { followUp: this.#run ? this.#drop(this.#run) : [] }
  }

  async end(by: Ending): Promise<void> {
    const run = this.#run
    if (!run) return
    run.endedBy ??= by
    run.stop.abort()
    this.#drop(run)
    await run.done
  }

  /**
   * For whoever needs the app to stand still. A prompt of the person's that can't begin yet just goes on waiting. An
   * instruction by Quorlin is about the source as it was, and ends.
   */
  async interrupt(by: Interruption): Promise<void> {
    if (this.#run?.waiting?.kind === 'user') this.#run.overtaken = true
    else await this.end(by)
  }

  /** Also ends the engine, so that the next run starts it with what is true then. */
  async quiesce(by: Ending): Promise<void> {
    await this.end(by)
    await this.#dropEngine()
  }

  /** The next run gets a new engine, and with it a new system prompt. A run under way keeps its own. */
  renewEngine(): void {
    this.#engineOutdated = true
  }

  #start(): Run {
    const chat = this.#chat()
    const run: Run = {
      chat,
      stop: new AbortController(),
      endedBy: null,
      prompts: [],
      notSent: [],
      waiting: null,
      overtaken: false,
      done: null,
    }
    run.done = this.#workOff(run)
    return run
  }

  async #workOff(run: Run): Promise<void> {
    let end: RunEnd = { outcome: 'finished' }
    while (end.outcome === 'finished' && this.#prompts.length > 0 && !run.stop.signal.aborted) {
      const prompt = this.#prompts.shift()!
      run.prompts.push(prompt)
      if (run.prompts.length > 1) prompt.opener.createdAt = now()
      this.#tellQueue()
      try {
        const choice = await this.#admit(prompt, run)
        if (choice && prompt.isCurrent?.() === false) prompt.ended.resolve({ outcome: 'stopped' })
        else end = await this.#takeTurn(prompt, choice, run)
      } catch (refusal) {
        prompt.ended.reject(refusal)
        // Of one that was sent during a run, the page has only a note that it waits.
        if (prompt.opener.kind === 'user') this.#app.emit({ type: 'request', message: prompt.opener })
        end = refused(prompt, refusal)
      }
    }
    if (end.outcome === 'failed' || end.outcome === 'refused') this.#drop(run)
    const { notSent } = run
    if (notSent.length > 0) await this.#attempt('save conversation', () => run.chat.noteNotSent(notSent))
    this.#app.emit({ type: 'done', ...end, ...(notSent.length > 0 && { notSent }) })
    // A prompt that has come since a stop was not stopped.
    this.#run = this.#prompts.length > 0 ? this.#start() : null
    for (const { ended } of run.prompts) ended.resolve(end)
  }

  /** Waits until the turn can begin. Null when the run is ended before that; rejects when the prompt is refused. */
  async #admit({ opener }: Prompt, run: Run): Promise<TurnModel | null> {
    const { signal } = run.stop
    run.waiting = opener
    try {
      const choice = await untilAborted(
        this.#app.models.modelForTurn({ follows: run.prompts.length > 1 }),
        signal,
      )
      do {
        run.overtaken = false
        await untilAborted(this.#app.appReleased(), signal)
        // The next may have taken the app in the very moment of its release.
      } while (run.overtaken)
      return choice
    } catch (error) {
      if (signal.aborted) return null
      throw error
    } finally {
      run.waiting = null
    }
  }

  async #takeTurn({ opener, text, images }: Prompt, choice: TurnModel | null, run: Run): Promise<TurnEnd> {
    const { chat, stop } = run
    const { signal } = stop
    chat.beginTurn(opener, choice?.model)
    if (!choice) return this.#endTurn(opener, endOf(run), run)

    const preparing = this.#prepare(titleOf(opener))
    let failure: unknown
    try {
      const request = { text, images, model: choice.model.id, thinkingLevel: choice.thinkingLevel }
      await this.#converse(request, preparing, run)
    } catch (error) {
      failure = error
      await this.#dropEngine()
    }
    if (!signal.aborted) await this.#restartApp(signal)
    const preparation = await preparing
    const end = endOf(run, failure)
    void this.#attempt('settle turn', () => this.#settle(preparation, end))
    return this.#endTurn(opener, end, run)
  }

  /** A chat that can't be saved is a failure of the turn. */
  #endTurn(opener: ConversationMessage, end: TurnEnd, { chat }: Run): Promise<TurnEnd> {
    return chat.endTurn(opener, end).then(() => end, failed)
  }

  /** The source as it is before the turn becomes a checkpoint, unless the last one has it. */
  async #prepare(title: string): Promise<TurnPreparation> {
    const { turnWatch, sourceSignature, project } = this.#app
    const beganAt = Date.now()
    const before = await this.#attempt('capture foreground state', () =>
      turnWatch.captureForegroundTurnState(),
    )
    const signature = await this.#attempt('create pre-turn checkpoint', sourceSignature)
    if (signature !== null && signature.source !== this.#checkpointed) {
      await this.#attempt('create pre-turn checkpoint', async () => {
        await project.create(title.slice(0, CHECKPOINT_LABEL_LENGTH), true)
        this.#checkpointed = signature.source
      })
    }
    return { before, signature, beganAt }
  }

  async #converse(request: TurnRequest, preparing: Promise<unknown>, { chat, stop }: Run): Promise<void> {
    const { signal } = stop
    if (this.#engineOutdated) await this.#dropEngine()
    // An engine that is there already starts while the checkpoint is taken.
    if (!this.#engine) await preparing
    if (signal.aborted) return
    // Making one may wait for a locked keyring, or for an engine that does not tell its version.
    this.#engine ??= await untilAborted(
      this.#app.createHarness(chat.conversation, (event) => chat.recorder.record(event)),
      signal,
    )
    await this.#engine.prompt(request, { ready: preparing, signal })
  }

  /** Only if its server's code has changed: what a failed turn leaves must run too. */
  async #restartApp(signal: AbortSignal): Promise<void> {
    const { runtime } = this.#app
    const restart = this.#attempt('restart app backend', () => runtime.restartIfBackendChanged())
    await untilAborted(restart, signal).catch(() =>
      this.#attempt('cancel backend restart', () => runtime.cancelBackendRestart()),
    )
  }

  async #settle({ before, signature, beganAt }: TurnPreparation, { outcome }: TurnEnd): Promise<void> {
    const { sourceSignature, showChangedSource, onSourceChanged, turnWatch } = this.#app
    const after = signature && (await sourceSignature())
    const hasChanged = after?.source !== signature?.source
    if (after?.shown !== signature?.shown) await showChangedSource(beganAt)
    if (outcome !== 'finished') return
    if (hasChanged) onSourceChanged()
    await turnWatch.onForegroundTurnSettled(before)
  }

  async #dropEngine(): Promise<void> {
    const engine = this.#engine
    this.#engine = null
    this.#engineOutdated = false
    await this.#attempt('close engine', () => engine?.dispose())
  }

  /** Null when the step has failed, which must not fail the turn. */
  async #attempt<T>(operation: string, step: () => T): Promise<Awaited<T> | null> {
    try {
      return await step()
    } catch (error) {
      this.#app.warn(operation, error)
      return null
    }
  }

  #drop({ prompts, notSent }: Run): string[] {
    const dropped = this.#prompts.splice(0)
    prompts.push(...dropped)
    for (const { opener } of dropped) {
      if (opener.kind === 'user') notSent.push({ id: opener.id, text: opener.text })
    }
    this.#tellQueue()
    return dropped.map(({ text }) => text)
  }

  #tellQueue(): void {
    this.#app.emit({ type: 'queue', followUp: this.#prompts.map(({ text }) => text) })
  }
}
