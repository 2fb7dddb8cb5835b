import { rmSync } from 'node:fs'
import { basename } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
import { setAsideCorruptFile } from '../../core/files/json-file.ts'
import { openSqliteDatabase } from '../../core/files/sqlite.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { createAudit } from '../diagnostics/audit.ts'
import { createDiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import { createDiagnosticsRecorder, type Observation } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

const SQLITE_CORRUPT = 11
const SQLITE_NOT_A_DATABASE = 26

function openJournal(path: string) {
  const database = openSqliteDatabase(path)
  try {
    return { database, journal: createDiagnosticJournal({ db: database }) }
  } catch (error) {
    database.close()
    throw error
  }
}

function isDamage(error: unknown): boolean {
  const code = (error as { errcode?: number }).errcode
  return code === SQLITE_CORRUPT || code === SQLITE_NOT_A_DATABASE
}

/** A damaged journal is set aside: it must not keep the app from opening. */
function openSoundJournal(path: string) {
  try {
    return { ...openJournal(path), damage: null }
  } catch (error) {
    if (!isDamage(error)) throw error
    const backupPath = setAsideCorruptFile(path)
    for (const companion of ['-wal', '-shm']) rmSync(path + companion, { force: true })
    const damage: Observation = {
      kind: 'diagnostics',
      operation: 'load',
      message: `The diagnostics journal was damaged and set aside as ${basename(backupPath)}.`,
      detail: { path, backupPath, error: errorMessage(error) },
    }
    return { ...openJournal(path), damage }
  }
}

export function buildDiagnostics({ paths, sendEvent, stopIn }: KernelContext) {
  const { database, journal, damage } = openSoundJournal(paths.diagnosticsDbPath)
  stopIn('close-database', () => database.close())
  stopIn('flush-state', () => journal.compact({ truncate: true }))
  stopIn('close-journal', () => journal.dispose())
  const diagnostics = createDiagnosticsRecorder({
    journal,
    onRecord: (record) => sendEvent('diag', record as DiagnosticRecord),
  })
  if (damage) diagnostics.record(damage)
  return { journal, diagnostics, audit: createAudit(journal) }
}
