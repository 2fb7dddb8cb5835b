/*
 * Opens the stored settings of a workspace, refuses those of an invalid shape, and keeps the zen
 * state in memory beside the file. The same check guards the opening and the reload after a
 * restore. A corrupt file is reported to diagnostics, whereas a readable one with wrong values
 * makes the build throw.
 */
import { basename } from 'node:path'
import { z } from 'zod'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { THINKING_LEVELS } from '../../core/ipc/channels.ts'
import { collectSecretValues } from '../../core/redaction.ts'
import { formatSchemaError } from '../../core/schema-checks.ts'
import { createConfigStore } from '../config-store.ts'
import type { DiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

const thinkingLevel = z.enum(THINKING_LEVELS)

/**
 * Loose, so keys that aren't named here, such as zen, pass. The named ones may be absent: an empty
 * object is valid, but a lastModel without an id is not.
 */
const assistantSettingsSchema = z.looseObject({
  lastModel: z.object({ provider: z.string(), id: z.string() }).optional(),
  thinkingLevel: thinkingLevel.optional(),
  thinkingLevelByModel: z.record(z.string(), thinkingLevel).optional(),
})

function assertUsableSettings(settings: unknown): void {
  const checked = assistantSettingsSchema.safeParse(settings)
  if (checked.success) return
  const reason = formatSchemaError(checked.error)
  throw new CodedError('INVALID_FILE', `Stored assistant settings are invalid: ${reason}`)
}

export function buildSettings(
  { paths, sendEvent, stopIn }: KernelContext,
  { diagnostics }: { diagnostics: DiagnosticsRecorder },
) {
  const config = createConfigStore({
    configPath: paths.configPath,
    onCorruptFile: ({ path, backupPath, error }) => {
      diagnostics.record({
        kind: 'config',
        operation: 'load',
        level: 'error',
        message: `Workspace config was damaged and set aside as ${basename(backupPath)}; settings start fresh.`,
        detail: { path, backupPath, error: errorMessage(error) },
      })
    },
  })
  // Comes before the check, so the store is closed even when its settings are refused.
  stopIn('close-database', config.close)
  const settings = config.getSettings()
  assertUsableSettings(settings)
  collectSecretValues(settings)

  let isZen = Boolean(settings.zen)
  const showZen = (value: boolean) => {
    isZen = value
    sendEvent('zen-changed', { zen: value })
  }
  const zen = {
    get: () => isZen,
    /** Shown first: on a full disk, the person must get at the controls that make room. */
    set(value: boolean): boolean {
      showZen(value)
      // If this throws, zen stays changed in memory and in the window but not in the file, and the
      // caller gets the error.
      config.saveSettings(Object.assign(config.getSettings(), { zen: value }))
      return value
    },
  }
  /** After a Recovery restore has written into the file. Fails on what would keep the app from opening again. */
  function reloadPreferences(): void {
    // Checked before zen is shown: on a refusal no event is sent and isZen keeps its old value.
    assertUsableSettings(config.reloadPreferences())
    showZen(Boolean(config.getSettings().zen))
  }
  return { config, zen, reloadPreferences }
}
