import type { ModelsPayload } from '../../host/core/records/assistant-records.ts'
import { failureMessage } from '../bridge/call-results.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { useSettingsStore } from '../settings/settings-store.ts'
import { useModelStore } from './model-store.ts'
import { modelsAvailableHint } from './texts.ts'

/** Both answers wait for the engines, which may take long, so the page's start-up goes on without them. */
export function loadModelsInBackground(): void {
  useModelStore
    .getState()
    .load()
    .catch((failure) => useChatStore.getState().pushError(failureMessage(failure)))
  void useSettingsStore.getState().loadModelProviders()
}

/** Models that the first discovery finds were there before: only those that come later are news. */
export function receiveModels(payload: ModelsPayload): void {
  const { loaded, models, setModels } = useModelStore.getState()
  setModels(payload)
  if (loaded && models.length === 0 && payload.models.length > 0) {
    useChatStore.getState().pushHint(modelsAvailableHint)
  }
}
