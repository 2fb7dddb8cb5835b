import type { ModelInfo } from '../../host/core/records/assistant-records.ts'
import { providerDisplayName } from './provider-wording.ts'

export interface ModelFilter {
  search: string
  /** Empty for all providers. */
  provider: string
}

export const NO_FILTER: ModelFilter = { search: '', provider: '' }

/** The models that fit the filter, by provider; groups and models are sorted by id. */
export function groupModels(
  models: ModelInfo[],
  filter: ModelFilter,
): [provider: string, models: ModelInfo[]][] {
  const search = filter.search.trim().toLocaleLowerCase()
  const fitting = models
    .filter(({ provider }) => filter.provider === '' || provider === filter.provider)
    .filter(({ provider, id, name }) =>
      `${providerDisplayName(provider)} ${provider} ${id} ${name}`.toLocaleLowerCase().includes(search),
    )
    .sort((a, b) => a.provider.localeCompare(b.provider) || a.id.localeCompare(b.id))
  return [...Map.groupBy(fitting, ({ provider }) => provider)]
}
