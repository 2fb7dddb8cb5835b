import type { ModelInfo, ThinkingLevel } from '../../core/records/assistant-records.ts'

export type ModelReference = Pick<ModelInfo, 'provider' | 'id'>

/** What an app's settings remember of the person's choices. */
export interface AssistantSettings {
  lastModel?: ModelReference
  thinkingLevel?: ThinkingLevel
  thinkingLevelByModel?: Record<string, ThinkingLevel>
}

export const modelKey = ({ provider, id }: ModelReference) => `${provider}/${id}`

export function findModel(models: ModelInfo[], wanted: ModelReference): ModelInfo | null {
  return models.find(({ provider, id }) => provider === wanted.provider && id === wanted.id) ?? null
}

/** A wanted model that is no longer listed gives none: another one is never chosen behind the person's back. */
export function chooseModel(models: ModelInfo[], bound: ModelReference | null, settings: AssistantSettings) {
  const wanted = bound ?? settings.lastModel
  return wanted ? findModel(models, wanted) : (models[0] ?? null)
}

export function chooseThinkingLevel(model: ModelInfo | null, settings: AssistantSettings): ThinkingLevel {
  if (!model) return 'off'
  const wanted = settings.thinkingLevelByModel?.[modelKey(model)] ?? settings.thinkingLevel ?? 'high'
  return model.thinkingLevels.includes(wanted) ? wanted : (model.thinkingLevels[0] ?? 'off')
}
