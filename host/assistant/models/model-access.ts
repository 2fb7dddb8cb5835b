import { CodedError, userError } from '../../core/coded-error.ts'
import type { ChannelArgument, SendShellEvent } from '../../core/ipc/channels.ts'
import type {
  AuthStatus,
  ModelInfo,
  ModelsPayload,
  ThinkingLevel,
} from '../../core/records/assistant-records.ts'
import type { ProviderId } from '../engines/engine.ts'
import { ENGINES, parseProviderId } from '../engines/engine-catalog.ts'
import { apiKeyRequired } from './engine-accounts.ts'
import {
  type AssistantSettings,
  chooseModel,
  chooseThinkingLevel,
  findModel,
  type ModelReference,
  modelKey,
} from './model-choice.ts'
import type { ModelService } from './model-service.ts'
import { createSignInFlow, type SignInFlow } from './sign-in-flow.ts'

/** What choosing a model and signing in must know of the open conversation. */
export interface OpenConversation {
  /** The model that the conversation has been given, if any. */
  bound(): ModelReference | null
  /** Fails when the conversation can't change to this model now. */
  select(model: ModelInfo): unknown
  running(): boolean
  /** Stops the run and ends the engine, so that the next run starts with the new credentials. */
  quiesce(): Promise<void>
}

const NO_CONVERSATION: OpenConversation = {
  bound: () => null,
  select() {},
  running: () => false,
  async quiesce() {},
}

export interface ModelAccessOptions {
  modelService: ModelService
  /** Shared with the app's other services, and changed in place. */
  settings: AssistantSettings
  saveSettings(): unknown
  sendEvent: SendShellEvent
  capabilities: ModelsPayload['capabilities']
}

/** The open app's way to the models: which one it uses, how hard that thinks, and the providers' set-up. */
export class ModelAccess {
  readonly #options: ModelAccessOptions
  readonly #service: ModelService
  readonly #stopFollowing: () => void
  #conversation = NO_CONVERSATION
  #flow: SignInFlow | null = null

  constructor(options: ModelAccessOptions) {
    this.#options = options
    this.#service = options.modelService
    this.#stopFollowing = this.#service.onChanged(() => {
      options.sendEvent('auth-changed', { status: this.authStatus() })
      this.announce()
    })
  }

  attach(conversation: OpenConversation): void {
    this.#conversation = conversation
  }

  /** Until this resolves, no model and no provider is listed. */
  get discovered(): Promise<void> {
    return this.#service.discovered
  }

  get current(): ModelInfo | null {
    return chooseModel(this.#service.models(), this.#conversation.bound(), this.#options.settings)
  }

  get thinkingLevel(): ThinkingLevel {
    return chooseThinkingLevel(this.current, this.#options.settings)
  }

  thinkingLevels(): ThinkingLevel[] {
    return this.current?.thinkingLevels ?? []
  }

  modelsPayload(): ModelsPayload {
    return {
      models: this.#service.models(),
      current: this.current,
      thinkingLevel: this.thinkingLevel,
      thinkingLevels: this.thinkingLevels(),
      capabilities: this.#options.capabilities,
    }
  }

  /** Tells the page the models and the choice. An empty list before the first discovery would be untrue. */
  announce(): void {
    if (this.authStatus().providers.length > 0)
      this.#options.sendEvent('models-changed', this.modelsPayload())
  }

  /** A turn that follows another in its run begins also while the person signs in with the other maker. */
  async modelForTurn({ follows = false } = {}): Promise<{ model: ModelInfo; thinkingLevel: ThinkingLevel }> {
    await this.discovered
    if (!follows) await this.#cancelledFlowEnded()
    if (!follows && this.#flow)
      throw new CodedError('OPERATION_IN_PROGRESS', 'Finish or cancel provider login before sending')
    const model = this.current
    if (!model) throw userError('NO_MODEL_PROVIDER', 'Connect a provider and select a model before sending.')
    return { model, thinkingLevel: this.thinkingLevel }
  }

  async setModel(wanted: ModelReference): Promise<ModelsPayload> {
    await this.discovered
    const model = findModel(this.#service.models(), wanted)
    if (!model) throw new CodedError('MODEL_UNAVAILABLE', 'Select an available model')
    await this.#conversation.select(model)
    this.#store({ lastModel: { provider: model.provider, id: model.id } })
    this.announce()
    return this.modelsPayload()
  }

  async setThinkingLevel(wanted: string): Promise<ModelsPayload> {
    await this.discovered
    if (this.#conversation.running())
      throw new CodedError('RUN_ACTIVE', 'Cannot change reasoning during a run')
    const model = this.current
    const level = model?.thinkingLevels.find((offered) => offered === wanted)
    if (!model || !level) throw new CodedError('INVALID_INPUT', 'Unsupported reasoning level')
    const thinkingLevelByModel = { ...this.#options.settings.thinkingLevelByModel, [modelKey(model)]: level }
    this.#store({ thinkingLevel: level, thinkingLevelByModel })
    return this.modelsPayload()
  }

  authStatus(): AuthStatus {
    return this.#service.status()
  }

  async setAuthKey(request: ChannelArgument<'auth-set-key'>): Promise<{ status: AuthStatus }> {
    const provider = parseProviderId(request.provider)
    const key = request.key.trim()
    if (key === '') throw apiKeyRequired()
    ENGINES[provider].signIn.checkApiKey?.(key)
    await this.#quiesce(provider)
    await this.#service.setApiKey(provider, key)
    return { status: this.authStatus() }
  }

  async clearAuth(request: ChannelArgument<'auth-clear'>): Promise<{ status: AuthStatus }> {
    const provider = parseProviderId(request.provider)
    await this.#quiesce(provider)
    await this.#service.disconnect(provider)
    return { status: this.authStatus() }
  }

  async login(
    request: ChannelArgument<'auth-login'>,
    pageGone: AbortSignal,
  ): Promise<{ cancelled: boolean }> {
    const provider = parseProviderId(request.provider)
    const { step = 'connect' } = request
    await this.#cancelledFlowEnded()
    if (this.#flow) throw new CodedError('OPERATION_IN_PROGRESS', 'A login is already in progress')
    const flow = createSignInFlow(provider, pageGone, (event) =>
      this.#options.sendEvent('auth-login-event', event),
    )
    this.#flow = flow
    const { task } = flow
    try {
      task.onProgress(step === 'install' ? 'Preparing the official engine…' : 'Checking your account…')
      if (step === 'install') task.onProgress('This downloads about 150 MB, which can take several minutes.')
      await this.#quiesce(provider)
      await this.#service[step](provider, task)
      return { cancelled: false }
    } catch (error) {
      if (task.signal.aborted) return { cancelled: true }
      throw error
    } finally {
      this.#flow = null
      flow.ended.resolve()
    }
  }

  respondToLogin({ flowId, promptId, value }: ChannelArgument<'auth-login-respond'>): void {
    const respond = this.#flow?.flowId === flowId ? this.#flow.prompts.get(promptId) : undefined
    if (!respond) throw userError('INVALID_INPUT', 'This sign-in step has already finished')
    respond(value)
  }

  cancelLogin({ flowId }: ChannelArgument<'auth-login-cancel'>): void {
    if (this.#flow?.flowId === flowId) this.#flow.cancel()
  }

  dispose(): void {
    this.#stopFollowing()
    this.#flow?.cancel()
  }

  /** Its engine takes a moment to exit, in which a new page, or a person who is quick, may ask for the next thing. */
  async #cancelledFlowEnded(): Promise<void> {
    while (this.#flow?.task.signal.aborted) await this.#flow.ended.promise
  }

  /** A run with the other maker's engine goes on, since nothing changes for it. */
  async #quiesce(provider: ProviderId): Promise<void> {
    const bound = this.#conversation.bound()
    if (!bound || bound.provider === provider) await this.#conversation.quiesce()
  }

  #store(changes: AssistantSettings): void {
    Object.assign(this.#options.settings, changes)
    this.#options.saveSettings()
  }
}
