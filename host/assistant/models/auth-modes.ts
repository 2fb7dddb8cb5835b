import { z } from 'zod'
import { hasErrorCode } from '../../core/coded-error.ts'
import { readJsonFile, setAsideCorruptFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import type { CorruptFileNotice } from '../../workspaces/config-store.ts'
import type { AuthMode, ProviderId } from '../engines/engine.ts'

const modesSchema = z.record(z.string(), z.string())

/** Whether each provider is reached by subscription, as it is at first, or by API key. */
export function openAuthModes(path: string, onCorruptFile: (notice: CorruptFileNotice) => void) {
  let modes: z.output<typeof modesSchema> = {}
  try {
    modes = readJsonFile(path, modesSchema) ?? {}
  } catch (error) {
    if (!hasErrorCode(error, 'INVALID_FILE')) throw error
    onCorruptFile({ path, backupPath: setAsideCorruptFile(path), error })
  }
  return {
    get: (provider: ProviderId): AuthMode => (modes[provider] === 'api_key' ? 'api_key' : 'oauth'),
    set(provider: ProviderId, mode: AuthMode): void {
      const changed = { ...modes, [provider]: mode }
      writeJsonAtomic(path, changed)
      modes = changed
    },
  }
}

export type AuthModes = ReturnType<typeof openAuthModes>
