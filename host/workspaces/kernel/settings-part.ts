import { basename } from 'node:path'
import { z } from 'zod'
import { CodedError, errorMessage } from '../../core/coded-error.ts'
import { THINKING_LEVELS } from '../../core/ipc/channels.ts'
import { collectSecretValues } from '../../core/redaction.ts'
import { formatSchemaError } from '../../core/schema-checks.ts'
import { createConfigStore } from '../config-store.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

const thinkingLevel = z.enum(THINKING_LEVELS)

const assistantSettingsSchema = z.looseObject({
  lastModel: z.object({ provider: z.string(), id: z.string() }).optional(),
  thinkingLevel: thinkingLevel.optional(),
  thinkingLevelByModel: z.record(z.string(), thinkingLevel).optional(),
})

export function settingsPart(kernel: WorkspaceKernel): void {
  kernel.config = createConfigStore({
    configPath: kernel.paths.configPath,
    onCorruptFile: ({ path, backupPath, error }) => {
      kernel.diagnostics.record({
        kind: 'config',
        operation: 'load',
        level: 'error',
        message: `Workspace config was damaged and set aside as ${basename(backupPath)}; settings start fresh.`,
        detail: { path, backupPath, error: errorMessage(error) },
      })
    },
  })
  const settings = kernel.config.getSettings()
  const checked = assistantSettingsSchema.safeParse(settings)
  if (!checked.success) {
    const reason = formatSchemaError(checked.error)
    throw new CodedError('INVALID_FILE', `Stored assistant settings are invalid: ${reason}`)
  }
  collectSecretValues(settings)
}
