/*
 * Turns one call of a service into one journal event. The outcome is taken out of the detail to
 * set the phase and severity, and an id found in the detail links related events.
 */
import { isRecord, plainObject } from '../../core/loose-values.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import type { DiagnosticJournal } from './diagnostic-journal.ts'

export type Audit = (
  subsystem: string,
  operation: string,
  message: string,
  detail?: unknown,
) => DiagnosticRecord | null

/**
 * The order is the priority: a detail with both backupId and id is correlated by its backupId.
 */
const CORRELATION_NAMES = ['correlationId', 'backupId', 'proposalId', 'grantId', 'id']

/** The one way in which an app's services write their trail. It never fails its caller. */
export function createAudit(journal: DiagnosticJournal): Audit {
  return (subsystem, operation, message, detail = null) => {
    try {
      const { outcome, ...rest } = plainObject(detail)
      const correlationId = CORRELATION_NAMES.map((name) => rest[name]).find(Boolean) ?? null
      // Without an outcome the event stands alone: no phase, and counted as succeeded. 'started'
      // opens a phase, any other outcome finishes one.
      return journal.record({
        subsystem,
        operation,
        message,
        detail: isRecord(detail) ? rest : detail,
        correlationId,
        phase: outcome === undefined ? null : outcome === 'started' ? 'start' : 'finish',
        severity: outcome === 'failed' ? 'error' : 'info',
        outcome: outcome ?? 'succeeded',
      })
    } catch {
      return null
    }
  }
}
