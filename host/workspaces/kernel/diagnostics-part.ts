import type { DiagnosticRecord } from '../../core/shell-records.ts'
import { openSqliteDatabase } from '../../core/sqlite.ts'
import { createAudit } from '../audit.ts'
import { createDiagnosticJournal } from '../diagnostic-journal.ts'
import { createDiagnosticsRecorder } from '../diagnostics-recorder.ts'
import type { WorkspaceKernel } from './workspace-kernel.ts'

export function diagnosticsPart(kernel: WorkspaceKernel): void {
  const database = openSqliteDatabase(kernel.paths.diagnosticsDbPath)
  kernel.stopIn('close-database', () => database.close())
  const journal = createDiagnosticJournal({ db: database })
  kernel.stopIn('flush-state', () => journal.compact({ truncate: true }))
  kernel.stopIn('close-journal', () => journal.dispose())
  kernel.database = database
  kernel.journal = journal
  kernel.audit = createAudit(journal)
  kernel.diagnostics = createDiagnosticsRecorder({
    journal,
    onRecord: (record) => kernel.sendEvent('diag', record as DiagnosticRecord),
  })
}
