/*
 * Sample models and providers, with a payload builder that derives the thinking settings from the
 * chosen model.
 */
import type { ModelInfo, ModelsPayload, ProviderStatus } from '../../host/core/records/assistant-records.ts'

function model(
  provider: string,
  id: string,
  name: string,
  thinkingLevels: ModelInfo['thinkingLevels'],
): ModelInfo {
  // An empty list of levels makes a model without reasoning, as with Haiku.
  return { provider, id, name, reasoning: thinkingLevels.length > 0, thinkingLevels }
}

export const sampleModels = [
  model('openai', 'gpt-large', 'GPT Large', ['low', 'medium', 'high', 'xhigh']),
  model('openai', 'gpt-fast', 'gpt-fast', ['low']),
  model('anthropic', 'sonnet', 'Sonnet', ['low', 'medium', 'high', 'max']),
  model('anthropic', 'haiku', 'Haiku', []),
]

/**
 * The current model defaults to the first of the given list, or null for an empty one. The level
 * is `high` where offered, else the first: GPT Large gets `high`, gpt-fast gets `low`, and Haiku
 * or no model gets `off`.
 */
export function modelsPayload(models = sampleModels, current = models[0] ?? null): ModelsPayload {
  const thinkingLevels = current?.thinkingLevels ?? []
  const thinkingLevel = thinkingLevels.includes('high') ? 'high' : (thinkingLevels[0] ?? 'off')
  const capabilities = { modelSwitch: true, structuredQuestions: false, conversationRollback: false }
  return { models, current, thinkingLevel, thinkingLevels, capabilities }
}

/** A provider that is signed in, unless told otherwise. */
export function sampleProvider(id: ProviderStatus['id'], more: Partial<ProviderStatus> = {}): ProviderStatus {
  // `more` is spread last, so it wins over each default.
  return {
    id,
    name: id,
    auth: [
      { type: 'oauth', name: 'Subscription' },
      { type: 'api_key', name: 'API key' },
    ],
    installed: true,
    version: '1.2.3',
    configured: true,
    effectiveAuthType: 'oauth',
    signedIn: true,
    stored: null,
    source: 'official-cli',
    ...more,
  }
}
