/*
 * Keeps the storage limit for Recovery points in a small versioned JSON file. Saving and loading
 * apply the same range check, so a limit edited by hand is held to the same bounds as one set
 * through the app. Loading returns a usable limit even if the file can't be read or written.
 */
import { mkdirSync, renameSync } from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import { z } from 'zod'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import { ensure, readInteger } from '../stored-values.ts'

export const MIN_RECOVERY_LIMIT_BYTES = 2 ** 30
export const DEFAULT_RECOVERY_LIMIT_BYTES = 2 * 2 ** 30
const MAX_RECOVERY_LIMIT_BYTES = 2 ** 50

/**
 * The limit stays `unknown` here because `load` checks its range afterwards; a failure of either
 * check leads to the same catch.
 */
const settingsSchema = z.object({ version: z.literal(2), limitBytes: z.unknown() })

export function assertRecoveryStorageLimit(value: unknown): number {
  const message = 'Recovery storage limit must be between 1 GiB and 1 PiB'
  return readInteger(value, message, MIN_RECOVERY_LIMIT_BYTES, MAX_RECOVERY_LIMIT_BYTES)
}

export function createRecoverySettingsStore({
  file,
  defaultLimitBytes = DEFAULT_RECOVERY_LIMIT_BYTES,
}: {
  file: string
  defaultLimitBytes?: number
}) {
  ensure(isAbsolute(file), 'Recovery settings require a trusted absolute file')
  // A bad default fails at creation, so `load` can later return it without checking.
  assertRecoveryStorageLimit(defaultLimitBytes)
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })

  function saveLimit(value: unknown): { limitBytes: number } {
    const limitBytes = assertRecoveryStorageLimit(value)
    writeJsonAtomic(file, { version: 2, limitBytes })
    return { limitBytes }
  }

  function setAside(): void {
    try {
      renameSync(file, `${file}.invalid-${Date.now()}`)
    } catch {
      // The default is written over it instead.
    }
  }

  /** Neither a damaged file, which is set aside, nor a full disk keeps an app from opening: the default applies. */
  function load(): { limitBytes: number } {
    try {
      const stored = readJsonFile(file, settingsSchema)
      // When nothing is stored, no file is set aside and the default is saved below.
      if (stored) return { limitBytes: assertRecoveryStorageLimit(stored.limitBytes) }
    } catch {
      setAside()
    }
    try {
      return saveLimit(defaultLimitBytes)
    } catch {
      return { limitBytes: defaultLimitBytes }
    }
  }

  return Object.freeze({ file, load, saveLimit })
}

export type RecoverySettingsStore = ReturnType<typeof createRecoverySettingsStore>
