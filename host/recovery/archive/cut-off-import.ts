import { rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { z } from 'zod'
import { readJsonFile, writeJsonAtomic } from '../../core/files/json-file.ts'
import type { SwitchNotice } from '../../core/records/app-records.ts'

const noteSchema = z.object({ version: z.literal(1), archive: z.string() })

const notePath = (recoveryDir: string) => join(recoveryDir, '.cut-off-import.json')

/** Closing the app has ended an import, and nobody is left to be told but the next opening. */
export function noteCutOffImport(recoveryDir: string, archivePath: string): void {
  writeJsonAtomic(notePath(recoveryDir), { version: 1, archive: basename(archivePath) })
}

export function takeCutOffImport(recoveryDir: string): SwitchNotice | null {
  const path = notePath(recoveryDir)
  try {
    const note = readJsonFile(path, noteSchema)
    if (!note) return null
    const message = `“${note.archive}” wasn’t imported, because the app was closed meanwhile. Import it again.`
    return { tone: 'error', message }
  } catch {
    // A damaged note must keep no app from opening.
    return null
  } finally {
    rmSync(path, { force: true })
  }
}
