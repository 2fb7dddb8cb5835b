import { join } from 'node:path'
import { CodedError, errorMessage, hasErrorCode } from '../core/coded-error.ts'
import type { ChannelArgument, ChannelResults, SendShellEvent } from '../core/ipc/channels.ts'
import { toIpcFailure } from '../core/ipc/ipc-result.ts'
import type {
  AgentEvent,
  ConversationInfo,
  Interruption,
  RunEnd,
  ShownMessage,
} from '../core/records/assistant-records.ts'
import type { DiagnosticsRecorder } from '../workspaces/diagnostics/diagnostics-recorder.ts'
import type { WorkspacePaths } from '../workspaces/paths.ts'
import {
  activityMessage,
  type Ending,
  newMessage,
  promptMessage,
  withUnstored,
} from './conversations/conversation.ts'
import { ConversationSession } from './conversations/conversation-session.ts'
import { ConversationStore } from './conversations/conversation-store.ts'
import { RunQueue, type RunSurroundings } from './conversations/run-queue.ts'
import type { ModelAccess } from './models/model-access.ts'
import { TOOL_SURFACE } from './tools/approved-tools.ts'
import type { ConnectionApprovals } from './tools/connection-approvals.ts'

export interface AssistantServiceOptions extends Omit<RunSurroundings, 'emit' | 'warn'> {
  paths: Pick<WorkspacePaths, 'agentSessionsDir'>
  models: Pick<ModelAccess, 'attach' | 'current' | 'modelForTurn' | 'announce'>
  approvals: Pick<ConnectionApprovals, 'clear' | 'asked'>
  diagnostics: Pick<DiagnosticsRecorder, 'record'>
  sendEvent: SendShellEvent
}

export interface HostAction {
  /** The instruction for the agent. */
  text: string
  title?: string
  summary?: string
  category?: string
  /** Whether the source is still the one that the instruction is about. */
  isCurrent?(): boolean
}

/** The chat of one open app: its conversations, and the runs that the person or the host asks for. */
export class AssistantService {
  readonly #options: AssistantServiceOptions
  readonly #runs: RunQueue
  /** Null before `initialize`, while Recovery has detached it, and after `dispose`. */
  #session: ConversationSession | null = null
  /** Requests that were refused in the open conversation, each with its error: only a run is stored. */
  #refused: ShownMessage[] = []
  /**
   * Pending while Recovery replaces the conversations. The window may open in the middle of that, as after a kill, and asks
   * for its chats at once.
   */
  #reopening: PromiseWithResolvers<void> | null = null
  /** Opened again after Recovery: the page goes on showing it. */
  #detachedId: string | undefined
  #closing: Promise<void> | null = null
  #disposed = false
  readonly #emit = (event: AgentEvent) => this.#options.sendEvent('agent-event', event)
  readonly #warn = (operation: string, error: unknown) => {
    const message = errorMessage(error)
    this.#options.diagnostics.record({
      kind: 'assistant',
      operation,
      level: 'warning',
      outcome: 'failed',
      message,
    })
  }

  constructor(options: AssistantServiceOptions) {
    this.#options = options
    const surroundings = { ...options, emit: this.#emit, warn: this.#warn }
    this.#runs = new RunQueue(surroundings, () => this.#open)
    options.models.attach({
      bound: () => {
        const { provider, model } = this.#session?.conversation ?? {}
        return provider && model ? { provider, id: model } : null
      },
      select: (model) => this.#open.select(model),
      running: () => this.#runs.running,
      quiesce: async () => this.#session?.quiesce('model-providers'),
    })
  }

  async initialize(): Promise<void> {
    const { paths, models, sendEvent } = this.#options
    const store = new ConversationStore(join(paths.agentSessionsDir, 'conversations'), (id, error) =>
      this.#warn('read conversation', `Conversation ${id} is left out of the list: ${errorMessage(error)}`),
    )
    const options = {
      emit: this.#emit,
      warn: this.#warn,
      changed: () => sendEvent('conversations-changed', {}),
      running: () => this.#runs.running,
      leave: (by: Ending) => this.#runs.quiesce(by),
    }
    const session = await ConversationSession.open(store, options, this.#detachedId)
    if (this.#disposed) return
    this.#session = session
    if (models.current && !session.conversation.provider) session.select(models.current)
  }

  /** Resolves when the run has ended, or at once when the prompt has joined one. */
  async prompt(prompt: ChannelArgument<'prompt'>): Promise<void> {
    this.#open.assertAvailable()
    const joins = this.#runs.running
    const { text, images } = prompt
    const opener = promptMessage(prompt)
    const ended = this.#runs.prompt({ opener, text, images }).catch((error) => {
      const { code, message } = toIpcFailure(error)
      this.#refused.push(opener, { ...newMessage('error', { text: message }), refusal: code })
      throw error
    })
    if (joins) ended.catch(() => {})
    else await ended
  }

  /** Shows an instruction of the host in the chat and prompts with it. Answers how its run has ended. */
  async promptHostAction({
    text,
    title = 'Quorlin activity',
    summary = 'Quorlin prepared an instruction for the agent.',
    category = 'quorlin',
    isCurrent,
  }: HostAction): Promise<RunEnd['outcome']> {
    if (text.trim() === '') throw new CodedError('INVALID_INPUT', 'Host instruction is required')
    const activity = { title, text: summary, detail: text, category }
    try {
      this.#open.assertAvailable()
      const { outcome } = await this.#runs.prompt({ opener: activityMessage(activity), text, isCurrent })
      return outcome
    } catch (error) {
      // The summary may say that the agent was asked.
      const text = hasErrorCode(error, 'NO_MODEL_PROVIDER')
        ? 'No model is connected, so the agent wasn’t asked.'
        : 'The agent couldn’t be asked.'
      this.#open.appendActivity({ ...activity, text })
      throw error
    }
  }

  /** Ends all that is asked of the assistant, also what still waits for the app. */
  abort(by: Ending = 'stop'): Promise<void> {
    return this.#runs.end(by)
  }

  /** For whoever takes the app: a prompt that waits for the app goes on waiting. */
  endRun(by: Interruption): Promise<void> {
    return this.#runs.interrupt(by)
  }

  clearQueue(): { followUp: string[] } {
    return this.#runs.clear()
  }

  /** After the source was replaced. The system prompt quotes its design and APP.md, so the next turn gets a new one. */
  reset(): void {
    this.#runs.renewEngine()
  }

  profileStatus() {
    const { running, queued } = this.#runs
    return { running, queued, toolSurface: TOOL_SURFACE }
  }

  async conversationList(): Promise<ConversationInfo[]> {
    if (this.#reopening) await this.#reopening.promise
    const { store, conversation } = this.#open
    const working = this.#runs.running ? conversation.id : null
    // A run that waits isn't in its file yet, and the end of one may have failed to get there.
    return (await store.list()).map(({ running: _, ...info }) =>
      info.id === working ? { ...info, running: true } : info,
    )
  }

  conversationCreate({ name }: { name?: string } = {}): Promise<ConversationInfo> {
    return this.#change((session) => session.create(name))
  }

  async conversationLoad(id: string): Promise<ChannelResults['conversation-load']> {
    await this.#change((session) => session.load(id))
    const { running, waiting, queuedRequests: queued } = this.#runs
    const { messages } = this.#open.conversation
    const questions = this.#options.approvals.asked().map(({ approval, askedAt }) => ({
      ...newMessage('approval', { id: approval.id, createdAt: askedAt }),
      approval,
    }))
    const shown = waiting ? [...messages, waiting] : messages
    return { messages: withUnstored(shown, [...this.#refused, ...questions]), running, queued }
  }

  async conversationRename(id: string, name: string): Promise<ConversationInfo> {
    return this.#open.rename(id, name)
  }

  async conversationDelete(id: string): Promise<{ id: string; activeId: string }> {
    await this.#change((session) => session.remove(id))
    return { id, activeId: this.#open.conversation.id }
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
  detachForRecovery(): Promise<void> {
    this.#reopening ??= Promise.withResolvers()
    return this.#detach('recovery-restore')
  }

  async reloadAfterRecovery(): Promise<void> {
    await this.detachForRecovery()
    try {
      if (!this.#disposed) await this.initialize()
    } finally {
      this.#endReopening()
    }
  }

  dispose(): Promise<void> {
    this.#disposed = true
    this.#endReopening()
    return this.#detach('closed-app')
  }

  #endReopening(): void {
    this.#reopening?.resolve()
    this.#reopening = null
  }

  async #detach(by: Interruption): Promise<void> {
    if (this.#session) {
      this.#detachedId = this.#session.conversation.id
      this.#closing = this.#session.dispose(by)
    }
    this.#session = null
    await this.#closing
  }

  async #change<T>(change: (session: ConversationSession) => Promise<T>): Promise<T> {
    if (this.#reopening) await this.#reopening.promise
    const session = this.#open
    const { id } = session.conversation
    const result = await change(session)
    if (session.conversation.id !== id) {
      // What the person has allowed holds for one conversation.
      this.#options.approvals.clear()
      this.#refused = []
    }
    this.#options.models.announce()
    return result
  }

  get #open(): ConversationSession {
    if (!this.#session) throw new CodedError('SESSION_UNAVAILABLE', 'Assistant is unavailable')
    return this.#session
  }
}
