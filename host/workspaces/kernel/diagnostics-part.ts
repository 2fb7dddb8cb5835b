/*
 * Opens the journal's database, wraps it in a recorder and an audit function, and registers what
 * has to happen to it at shutdown. A damaged database doesn't stop the app from opening: it is
 * replaced, and the fresh journal gets the damage as a record. Recorder and audit write to the
 * same journal.
 */
import { basename } from 'node:path'
import { errorMessage } from '../../core/coded-error.ts'
import { openOrReplaceDatabase } from '../../core/files/sqlite.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { createAudit } from '../diagnostics/audit.ts'
import { createDiagnosticJournal } from '../diagnostics/diagnostic-journal.ts'
import { createDiagnosticsRecorder } from '../diagnostics/diagnostics-recorder.ts'
import type { KernelContext } from './kernel-context.ts'

export function buildDiagnostics({ paths, sendEvent, stopIn }: KernelContext) {
  const path = paths.diagnosticsDbPath
  const {
    db,
    prepared: journal,
    damage,
  } = openOrReplaceDatabase(path, (db) => createDiagnosticJournal({ db }))
  // Compacting and disposing belong to a journal that lives in this database, so each of the three
  // has a shutdown phase of its own.
  stopIn('close-database', () => db.close())
  stopIn('flush-state', () => journal.compact({ truncate: true }))
  stopIn('close-journal', () => journal.dispose())
  const diagnostics = createDiagnosticsRecorder({
    journal,
    onRecord: (record) => sendEvent('diag', record as DiagnosticRecord),
  })
  // This waits until the recorder exists, so that the damage is both kept in the new journal and
  // told to the window.
  if (damage) {
    const { backupPath, error } = damage
    diagnostics.record({
      kind: 'diagnostics',
      operation: 'load',
      message: `The diagnostics journal was damaged and set aside as ${basename(backupPath)}.`,
      detail: { path, backupPath, error: errorMessage(error) },
    })
  }
  return { journal, diagnostics, audit: createAudit(journal) }
}
