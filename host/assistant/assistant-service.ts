import { join } from 'node:path'
import { untilAborted } from '../core/async/until-aborted.ts'
import { CodedError, errorMessage } from '../core/coded-error.ts'
import type { SendShellEvent } from '../core/ipc/channels.ts'
import type { ConversationInfo, ConversationMessage, ModelInfo } from '../core/records/assistant-records.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import type { ConversationRun } from './conversations/conversation.ts'
import { ConversationSession, type SessionHooks } from './conversations/conversation-session.ts'
import { ConversationStore } from './conversations/conversation-store.ts'
import { createTurnHooks, type TurnSurroundings } from './conversations/turn-hooks.ts'
import { parseProviderId } from './engines/engine-catalog.ts'
import type { TurnRequest } from './harness/agent-harness.ts'
import type { ModelAccess } from './models/model-access.ts'
import { TOOL_SURFACE } from './tools/approved-tools.ts'
import type { ToolServices } from './tools/tool-services.ts'

export interface AssistantServiceOptions extends TurnSurroundings {
  paths: Pick<WorkspacePaths, 'agentSessionsDir'>
  models: Pick<ModelAccess, 'attach' | 'current' | 'modelForTurn' | 'announce'>
  createHarness: SessionHooks['createHarness']
  runtime: Pick<ToolServices['runtime'], 'restartIfBackendChanged' | 'cancelBackendRestart'>
  diagnostics: Pick<DiagnosticsRecorder, 'record'>
  sendEvent: SendShellEvent
  onConversationSwitch(): void
}

export type Prompt = Pick<TurnRequest, 'text' | 'images' | 'display'>

export interface HostAction {
  /** The instruction for the agent. */
  text: string
  title?: string
  summary?: string
  category?: string
}

/** The chat of one open app: its conversations, and the turns that the person or the host asks for. */
export class AssistantService {
  readonly #options: AssistantServiceOptions
  readonly #hooks: SessionHooks
  /** Null before `initialize`, while Recovery has detached it, and after `dispose`. */
  #session: ConversationSession | null = null
  /** Opened again after Recovery: the page goes on showing it. */
  #detachedId: string | undefined
  #closing: Promise<void> | null = null
  #disposed = false
  /** Ends the prompts that wait for the first discovery of models, and so have not reached the session. */
  #waiting = new AbortController()

  constructor(options: AssistantServiceOptions) {
    const { models, runtime, createHarness, diagnostics, sendEvent } = options
    const warn = (operation: string, error: unknown) => {
      const message = errorMessage(error)
      diagnostics.record({ kind: 'assistant', operation, level: 'warning', outcome: 'failed', message })
    }
    this.#options = options
    this.#hooks = {
      ...createTurnHooks(options, runtime, warn),
      createHarness,
      emit: (event) => sendEvent('agent-event', event),
      changed: () => sendEvent('conversations-changed', {}),
      warn,
    }
    models.attach({
      bound: () => {
        const { provider, model } = this.#session?.conversation ?? {}
        return provider && model ? { provider, id: model } : null
      },
      select: (model) => this.#select(model),
      running: () => this.profileStatus().running,
      quiesce: async () => this.#session?.quiesce(),
    })
  }

  async initialize(): Promise<void> {
    const { paths, models } = this.#options
    const store = new ConversationStore(join(paths.agentSessionsDir, 'conversations'), (id, error) =>
      this.#hooks.warn(
        'read conversation',
        `Conversation ${id} is left out of the list: ${errorMessage(error)}`,
      ),
    )
    const session = await ConversationSession.open(store, this.#hooks, this.#detachedId)
    if (this.#disposed) return
    this.#session = session
    if (models.current && !session.conversation.provider) this.#select(models.current)
  }

  /** Resolves when the run has ended, or at once when the prompt has joined the queue of one. */
  async prompt({ text, images, display }: Prompt): Promise<void> {
    const request = await this.#turnRequest({ text, images, display })
    if (request) await this.#open.prompt(request)
  }

  /** Shows an instruction of the host in the chat and prompts with it. Answers how the last run ended. */
  async promptHostAction({
    text,
    title = 'Quorlin activity',
    summary = 'Quorlin prepared an instruction for the agent.',
    category = 'quorlin',
  }: HostAction): Promise<ConversationRun['status'] | undefined> {
    if (text.trim() === '') throw new CodedError('INVALID_INPUT', 'Host instruction is required')
    const activity = { title, text: summary, detail: text, category }
    const request = await this.#turnRequest({ text }).catch((error) => {
      this.#open.appendActivity(activity)
      throw error
    })
    if (!request) return 'cancelled'
    const session = this.#open
    const { runs } = session.conversation
    // The page shows "working" from this event until `done`, which only a run sends.
    const message = session.appendActivity({ ...activity, startsTurn: session.available })
    await session.prompt({ ...request, activity: message })
    // During a run the instruction has only joined the queue.
    await session.waitForIdle()
    return runs.at(-1)?.status
  }

  async abort(): Promise<void> {
    this.#dropWaiting()
    await this.#session?.stop()
  }

  clearQueue(): { followUp: string[] } {
    return this.#open.clearQueue()
  }

  async waitForIdle(): Promise<void> {
    await this.#session?.waitForIdle()
  }

  /** After the source was replaced. The system prompt quotes its design and APP.md, so the next turn gets a new one. */
  reset(): Promise<void> {
    this.#session?.renewHarness()
    return this.abort()
  }

  profileStatus() {
    const { running = false, queued = 0 } = this.#session ?? {}
    return { running, queued, toolSurface: TOOL_SURFACE }
  }

  async conversationList(): Promise<ConversationInfo[]> {
    return this.#open.store.list()
  }

  async conversationCreate({ name }: { name?: string } = {}): Promise<ConversationInfo> {
    const info = await this.#beginSwitch().create(name)
    this.#options.models.announce()
    return info
  }

  async conversationLoad(id: string): Promise<{ messages: ConversationMessage[] }> {
    const loaded = await this.#beginSwitch().load(id)
    this.#options.models.announce()
    return loaded
  }

  async conversationRename(id: string, name: string): Promise<ConversationInfo> {
    return this.#open.rename(id, name)
  }

  async conversationDelete(id: string): Promise<{ id: string; activeId: string }> {
    const session = this.#beginSwitch()
    await session.remove(id)
    this.#options.models.announce()
    return { id, activeId: session.conversation.id }
  }

  async beginPostRestoreConversation({ createdAt }: { createdAt?: string }): Promise<ConversationInfo> {
    const name = `Restored ${new Date(createdAt ?? Date.now()).toLocaleString()}`
    const info = await this.conversationCreate({ name })
    this.#open.appendActivity({
      title: 'App restored',
      text: 'App source and data were restored. Earlier conversations are preserved.',
      detail: 'Inspect the restored app before continuing; later changes no longer exist.',
      category: 'recovery',
    })
    return info
  }

  /** Resolves when the run has ended, the engine has exited and the conversation is on disk. */
  async detachForRecovery(): Promise<void> {
    this.#dropWaiting()
    if (this.#session) {
      this.#detachedId = this.#session.conversation.id
      this.#closing = this.#session.dispose()
    }
    this.#session = null
    await this.#closing
  }

  async reloadAfterRecovery(): Promise<void> {
    await this.detachForRecovery()
    if (!this.#disposed) await this.initialize()
  }

  dispose(): Promise<void> {
    this.#disposed = true
    return this.detachForRecovery()
  }

  get #open(): ConversationSession {
    if (!this.#session) throw new CodedError('SESSION_UNAVAILABLE', 'Assistant is unavailable')
    return this.#session
  }

  #beginSwitch(): ConversationSession {
    this.#dropWaiting()
    this.#options.onConversationSwitch()
    return this.#open
  }

  #dropWaiting(): void {
    this.#waiting.abort()
    this.#waiting = new AbortController()
  }

  #select({ provider, id }: ModelInfo): void {
    this.#open.select(parseProviderId(provider), id)
  }

  /** Null when it was stopped before the models were known. */
  async #turnRequest(prompt: Prompt): Promise<TurnRequest | null> {
    const { signal } = this.#waiting
    const choice = await untilAborted(this.#options.models.modelForTurn(), signal).catch((error) => {
      if (signal.aborted) return null
      throw error
    })
    if (!choice) return null
    const { model, thinkingLevel } = choice
    if (!this.#open.conversation.provider) this.#select(model)
    return { ...prompt, model: model.id, thinkingLevel }
  }
}
