/*
 * Keeps the models, the current choice and the thinking level that the host reports, and sends new
 * choices to it. Whatever arrives passes through `normalizeModelsPayload` in `setModels`, which
 * also marks the store as loaded. A choice goes to the host first, and the state changes only with
 * its answer.
 */
import { create } from 'zustand'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import type { ModelInfo, ModelsPayload, ThinkingLevel } from '../../host/core/records/assistant-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { toastFailure, unwrapResult } from '../bridge/call-results.ts'
import { THINKING_LEVEL_LABELS } from './texts.ts'

interface Models {
  /** False while the host still looks for models: an empty list says nothing until then. */
  loaded: boolean
  models: ModelInfo[]
  current: ModelInfo | null
  capabilities: ModelsPayload['capabilities'] | null
  thinkingLevel: ThinkingLevel
  thinkingLevels: ThinkingLevel[]

  load(): Promise<void>
  setModels(payload: Partial<ModelsPayload>): void
  setModel(provider: string, id: string): Promise<void>
  setThinkingLevel(level: ThinkingLevel): Promise<void>
}

const isKnownLevel = (level: string) => Object.hasOwn(THINKING_LEVEL_LABELS, level)

/**
 * An unknown level becomes `off`, and unknown entries leave the list. Without a list of its own
 * the payload takes that of the current model, or else an empty one.
 */
function normalizeModelsPayload(payload: Partial<ModelsPayload>) {
  const { models = [], current = null, capabilities = null, thinkingLevel = 'off' } = payload
  return {
    models,
    current,
    capabilities,
    thinkingLevel: isKnownLevel(thinkingLevel) ? thinkingLevel : 'off',
    thinkingLevels: (payload.thinkingLevels ?? current?.thinkingLevels ?? []).filter(isKnownLevel),
  }
}

export const useModelStore = create<Models>()((set, get) => {
  async function choose(call: Promise<IpcResult<ModelsPayload>>): Promise<void> {
    try {
      const payload: Partial<ModelsPayload> = unwrapResult(await call)
      const { models, current, setModels } = get()
      // The models and the current one are kept if the answer leaves them out, as
      // `normalizeModelsPayload` would empty them. Other fields that are left out do fall back to
      // their defaults.
      setModels({ models, current, ...payload })
    } catch (failure) {
      toastFailure(failure)
    }
  }

  return {
    loaded: false,
    ...normalizeModelsPayload({}),

    // Unlike a choice, a failed load isn't caught here: it rejects for the caller.
    load: async () => get().setModels(unwrapResult(await shellApi().models())),
    setModels: (payload) => set({ ...normalizeModelsPayload(payload), loaded: true }),
    setModel: (provider, id) => choose(shellApi().setModel({ provider, id })),
    setThinkingLevel: (level) => choose(shellApi().setThinkingLevel({ level })),
  }
})
