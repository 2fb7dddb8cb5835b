/*
 * Keeps a single JSON record in the recovery folder, so that a later process can tell how far a
 * restore came. A write replaces the whole record, and a read accepts it only for the workspace
 * that asks.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { hasErrorCode } from '../../core/coded-error.ts'
import { writeJsonAtomic } from '../../core/files/json-file.ts'
import { ensure } from '../stored-values.ts'

/**
 * Without dots and slashes, an id from the disk cannot lead out of its folder when it becomes part
 * of a path.
 */
const pointId = z.string().regex(/^[a-zA-Z0-9_-]+$/)

const recordSchema = z.object({
  version: z.literal(1),
  workspaceId: z.string(),
  targetId: pointId,
  rollbackId: pointId,
  phase: z.enum(['pending', 'complete']),
})

/** A restore under way. While it is `pending`, the next opening of the app goes back to the safety point. */
export type LocalRestoreRecord = z.output<typeof recordSchema>

export function localRestoreRecordPath(recoveryDir: string): string {
  return join(recoveryDir, '.local-restore.json')
}

export function writeLocalRestoreRecord(recoveryDir: string, record: LocalRestoreRecord): void {
  writeJsonAtomic(localRestoreRecordPath(recoveryDir), record)
}

export function readLocalRestoreRecord(recoveryDir: string, workspaceId: string): LocalRestoreRecord | null {
  let text: string
  try {
    text = readFileSync(localRestoreRecordPath(recoveryDir), 'utf8')
  } catch (error) {
    // No file means no restore under way; another read error must not pass for that.
    if (hasErrorCode(error, 'ENOENT')) return null
    throw error
  }
  // A record that doesn't fit the schema leaves `record` undefined, so the comparison below
  // refuses it too.
  const { data: record } = recordSchema.safeParse(JSON.parse(text))
  ensure(
    record?.workspaceId === workspaceId,
    'Interrupted Recovery record is invalid; the app has not been started',
  )
  return record
}
