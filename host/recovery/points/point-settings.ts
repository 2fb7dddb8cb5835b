/*
 * Carries an app's preferences and its ledger of system packages into a point and back.
 * Preferences are filtered by `RECOVERY_PREFERENCE_KEYS` in both directions, so other settings
 * neither enter a point nor change when one is applied. Saving returns the digests that the
 * manifest records, and `findMismatch` compares them later.
 */
import { readFile } from 'node:fs/promises'
import { z } from 'zod'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { jsonFileText, readJsonFile, validateFileValue, writeJsonAtomic } from '../../core/files/json-file.ts'
import { RECOVERY_PREFERENCE_KEYS } from '../../core/recovery-preference-keys.ts'
import type { WorkspacePaths } from '../../workspaces/paths.ts'
import { sha256 } from '../stored-values.ts'
import { pointEntries } from './point-folder.ts'
import type { RecoveryPointManifest } from './point-manifest.ts'

type Settings = Record<string, unknown>
type SettingsPaths = Pick<WorkspacePaths, 'configPath' | 'systemPackagesPath'>

/**
 * Loose, so that keys unknown here survive the parse. `importRecoveryPreferences` writes the whole
 * config back and would otherwise lose them.
 */
const configSchema = z.looseObject({ settings: z.looseObject({}).optional() })
const preferencesSchema = z.object({
  version: z.literal(1, 'Recovery preferences are unsupported'),
  settings: z.looseObject({}),
})

export type RecoveryPreferences = z.output<typeof preferencesSchema>

const isPreference = ([key]: [string, unknown]) =>
  (RECOVERY_PREFERENCE_KEYS as readonly string[]).includes(key)

/**
 * If there is no config or it has no `settings`, the result is an empty set of preferences and not
 * an error.
 */
export function exportRecoveryPreferences(configPath: string): RecoveryPreferences {
  const settings = readJsonFile(configPath, configSchema)?.settings ?? {}
  return { version: 1, settings: Object.fromEntries(Object.entries(settings).filter(isPreference)) }
}

/** Replaces the preferences in `config.json`, also by their absence, and leaves all else in it as it is. */
export function importRecoveryPreferences(configPath: string, preferences: unknown): Settings {
  // Validated first, so unusable preferences leave `config.json` untouched.
  const restored = validateFileValue(preferences, preferencesSchema, 'Recovery preferences').settings
  const config = readJsonFile(configPath, configSchema) ?? {}
  // Say `a` is a preference and `x` isn't. With `{a: 1, x: 2}` in the config, a point holding `{a:
  // 5}` gives `{x: 2, a: 5}`, and an empty one gives `{x: 2}`.
  const settings = Object.fromEntries([
    ...Object.entries(config.settings ?? {}).filter((entry) => !isPreference(entry)),
    ...Object.entries(restored).filter(isPreference),
  ])
  writeJsonAtomic(configPath, { ...config, settings })
  return settings
}

/** A damaged ledger counts as none: from what the source declares, the packages can be installed again. */
function readLedger(systemPackagesPath: string): unknown {
  try {
    return readJsonFile(systemPackagesPath, z.unknown()) ?? {}
  } catch {
    return {}
  }
}

/** Writes the app's preferences and its ledger of system packages into a point, and returns their digests. */
export async function savePointSettings(
  paths: SettingsPaths,
  directory: string,
): Promise<Pick<RecoveryPointManifest, 'preferences' | 'systemPackages'>> {
  const entries = pointEntries(directory)
  const save = async (path: string, value: unknown) => {
    // One text serves for both the file and the digest, so they can't differ in formatting.
    const text = jsonFileText(value)
    await writeFileAtomic(path, text)
    return { sha256: sha256(text) }
  }
  return {
    preferences: await save(entries.preferences, exportRecoveryPreferences(paths.configPath)),
    systemPackages: await save(entries.systemPackages, readLedger(paths.systemPackagesPath)),
  }
}

/**
 * Each file is replaced atomically, but not the two together. A kill between them leaves the
 * point's ledger beside the old preferences; during a restore the pending record covers this, as
 * the safety point's settings are then applied over both.
 */
export async function applyPointSettings(directory: string, paths: SettingsPaths): Promise<void> {
  const entries = pointEntries(directory)
  await writeFileAtomic(paths.systemPackagesPath, await readFile(entries.systemPackages))
  importRecoveryPreferences(paths.configPath, JSON.parse(await readFile(entries.preferences, 'utf8')))
}
