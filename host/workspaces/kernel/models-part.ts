/*
 * Connects the application's shared model service with this app's own settings, and disposes of
 * that access when the assistant stops.
 */
import { HARNESS_CAPABILITIES } from '../../assistant/harness/agent-harness.ts'
import { ModelAccess } from '../../assistant/models/model-access.ts'
import type { WorkspaceConfigStore } from '../config-store.ts'
import type { KernelContext } from './kernel-context.ts'

export function buildModels(
  { modelService, sendEvent, stopIn }: KernelContext,
  { config }: { config: WorkspaceConfigStore },
): ModelAccess {
  // One object serves both as the live settings and as what gets saved, so a change has to be made
  // in it, not in a copy.
  const settings = config.getSettings()
  const models = new ModelAccess({
    modelService,
    settings,
    saveSettings: () => config.saveSettings(settings),
    sendEvent,
    capabilities: HARNESS_CAPABILITIES,
  })
  stopIn('stop-assistant', () => models.dispose())
  return models
}
