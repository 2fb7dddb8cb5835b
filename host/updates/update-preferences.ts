/*
 * Keeps the choice about automatic downloads in a small JSON file.
 */
import { readFileSync } from 'node:fs'
import { writeFileAtomicSync } from '../core/files/atomic-file.ts'

export interface UpdatePreferences {
  automaticDownload: boolean
}

export function readUpdatePreferences(path: string): UpdatePreferences {
  try {
    // Only a literal `false` turns it off: `{}`, `null` and `"false"` all read as true.
    return { automaticDownload: JSON.parse(readFileSync(path, 'utf8'))?.automaticDownload !== false }
  } catch {
    // Only the person's explicit choice turns downloads off.
    return { automaticDownload: true }
  }
}

/**
 * Picks out the one field, so extra properties of the argument aren't stored.
 */
export function writeUpdatePreferences(path: string, { automaticDownload }: UpdatePreferences): void {
  writeFileAtomicSync(path, JSON.stringify({ automaticDownload }))
}
