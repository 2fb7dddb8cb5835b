import { CodedError } from '../../core/coded-error.ts'
import type { ModelsPayload, ThinkingLevel } from '../../core/records/assistant-records.ts'
import type { ToolEvent } from '../tools/tool-boundary.ts'

export interface TurnImage {
  /** Base64, with or without the prefix of a `data:` URL. */
  data: string
  mimeType: string
}

export interface TurnRequest {
  text: string
  images?: TurnImage[]
  model: string
  thinkingLevel: ThinkingLevel
}

/**
 * `text-kept`: the text so far is part of the thread. `text-lost`: what came since is not, because the connection broke
 * in the middle of it, and the model is asked again.
 */
export type HarnessEvent =
  | { type: 'session'; id: string }
  | { type: 'text' | 'thinking'; delta: string }
  | { type: 'text-kept' | 'text-lost' }
  | ToolEvent

export type HarnessCapabilities = ModelsPayload['capabilities']

export const HARNESS_CAPABILITIES: HarnessCapabilities = Object.freeze({
  modelSwitch: true,
  structuredQuestions: false,
  conversationRollback: false,
})

export interface TurnControl {
  /** The engine may start at once, but gets the request only when this has resolved. */
  ready?: Promise<unknown>
  /** Ends the turn, and after five seconds the engine's process if the engine has not obeyed. */
  signal: AbortSignal
}

/** One engine, bound to one conversation. */
export interface AgentHarness {
  readonly capabilities: HarnessCapabilities
  /** The engine's own thread or session, once it is known. */
  readonly sessionId: string | undefined
  /**
   * Resolves when the turn has ended and its tools have settled, also after an abort.
   * A harness whose turn has failed is not used again.
   */
  prompt(request: TurnRequest, control: TurnControl): Promise<void>
  /** Ends a turn that is under way, and the engine's process. */
  dispose(): Promise<void>
}

export const harnessBusy = () => new CodedError('RUN_ACTIVE', 'Agent is unavailable or already running')

export const base64Of = ({ data }: TurnImage) =>
  data.startsWith('data:') ? data.slice(data.indexOf(',') + 1) : data
