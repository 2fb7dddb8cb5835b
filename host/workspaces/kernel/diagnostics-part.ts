import type { DiagnosticRecord } from '../../core/shell-records.ts'
import { openSqliteDatabase } from '../../core/sqlite.ts'
import { createAudit } from '../audit.ts'
import { createDiagnosticJournal } from '../diagnostic-journal.ts'
import { createDiagnosticsRecorder } from '../diagnostics-recorder.ts'
import type { StopSteps, WorkspaceKernel } from './workspace-kernel.ts'

export function diagnosticsPart(kernel: WorkspaceKernel): StopSteps {
  const database = openSqliteDatabase(kernel.paths.diagnosticsDbPath)
  const journal = createDiagnosticJournal({ db: database })
  kernel.database = database
  kernel.journal = journal
  kernel.audit = createAudit(journal)
  kernel.diagnostics = createDiagnosticsRecorder({
    journal,
    onRecord: (record) => kernel.sendEvent('diag', record as DiagnosticRecord),
  })
  return {
    'flush-state': () => journal.compact({ truncate: true }),
    'close-journal': () => journal.dispose(),
    'close-database': () => database.close(),
  }
}
