export type ThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh' | 'max'

export interface ModelInfo {
  provider: string
  id: string
  name: string
  reasoning: boolean
  thinkingLevels: ThinkingLevel[]
}

export interface ModelsPayload {
  models: ModelInfo[]
  current: ModelInfo | null
  thinkingLevel: ThinkingLevel
  thinkingLevels: ThinkingLevel[]
  capabilities: { modelSwitch: boolean; structuredQuestions: boolean; conversationRollback: boolean }
}

export interface ProviderStatus {
  id: 'openai' | 'anthropic'
  name: string
  auth: { type: 'oauth' | 'api_key'; name: string }[]
  installed: boolean
  version?: string
  configured: boolean
  effectiveAuthType: 'oauth' | 'api_key' | null
  signedIn: boolean
  stored: 'api_key' | null
  source: 'official-cli' | 'quorlin'
  sourceLabel?: string
  blockedReason?: string
  updating?: string
}

export interface AuthStatus {
  providers: ProviderStatus[]
}

export type AuthLoginEvent = { flowId: string; provider: string } & (
  | { type: 'progress'; message: string }
  | { type: 'auth'; url: string }
  | { type: 'manual-input'; promptId: string; message: string; placeholder: string }
)

export interface PickedElementLabel {
  label: string
  tagName: string
}

/** What can end a run before it is done, other than the person's Stop. */
export type Interruption =
  | 'recovery-point'
  | 'recovery-restore'
  | 'checkpoint-restore'
  | 'design-change'
  | 'shared-version'
  | 'removed-access'
  | 'model-providers'
  | 'closed-app'
  | 'crash'

export interface ConversationMessage {
  id: string
  kind: 'user' | 'assistant' | 'tool' | 'error' | 'hint' | 'activity' | 'approval'
  text: string
  createdAt: string
  reasoning?: string
  detail?: string
  activityTitle?: string
  activityCategory?: string
  images?: { dataUrl: string; mimeType: string; name?: string }[]
  toolName?: string
  toolSummary?: string
  pending?: boolean
  ok?: boolean | null
  pickedElement?: PickedElementLabel
  endedAt?: string
  stopped?: boolean
  cutOffBy?: Interruption
}

export interface ConversationInfo {
  id: string
  name: string | null
  createdAt: string
  updatedAt: string
  messageCount: number
  lastMessagePreview: string
  /** The assistant is at work in it. */
  running?: true
}

export interface ConnectionApproval {
  id: string
  slot: string
  service: string
  origins: string[]
  /** `unanswered`: the run was ended first. */
  state: 'pending' | 'allowed' | 'denied' | 'revoked' | 'unanswered'
}

/** A message with what no file holds, but a page that is loaded again must show. */
export interface ShownMessage extends ConversationMessage {
  approval?: ConnectionApproval
  /** In an error: the code with which a request was refused. It never became a run. */
  refusal?: string
}

/** Why a request couldn't be taken. */
export interface Refusal {
  /** The id of its message. */
  request: string
  code: string
  message: string
}

/** `refused`: the request's call fails, too, but a page that was loaded again since no longer hears that. */
export type RunEnd =
  | { outcome: 'finished' | 'stopped' }
  | { outcome: 'refused'; refusal?: Refusal }
  | { outcome: 'cut-off'; by: Interruption }
  | { outcome: 'failed'; error: string; id: string }

export type NotSent = Pick<ConversationMessage, 'id' | 'text'>

/**
 * What happens in the open chat. Each `id` is that of the stored message, so an event changes nothing when the page has
 * loaded its message since.
 */
export type AgentEvent =
  | { type: 'queue'; followUp: string[] }
  | { type: 'request'; message: ConversationMessage }
  | { type: 'text'; id: string; delta: string; text: string }
  | { type: 'thinking'; id: string; delta: string; reasoning: string }
  | { type: 'tool-start'; id: string; name: string; summary: string }
  | { type: 'tool-update'; id: string; name: string }
  | { type: 'tool-end'; id: string; ok: boolean; error?: string }
  | {
      type: 'activity'
      id: string
      title: string
      text: string
      detail: string
      category: string
      createdAt: string
      startsTurn: boolean
    }
  | { type: 'approval'; approval: ConnectionApproval }
  /** `notSent`: what the person wrote during a run that ended before its turn. */
  | ({ type: 'done'; notSent?: NotSent[] } & RunEnd)
