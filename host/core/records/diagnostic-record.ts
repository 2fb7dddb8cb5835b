/**
 * Shape of one diagnostic event, in which context that doesn't apply is null and not left out.
 */
export interface DiagnosticRecord {
  id: number
  version: 1
  eventId: string
  occurredAt: string
  severity: 'debug' | 'info' | 'warn' | 'error'
  subsystem: string
  operation: string
  phase: string | null
  outcome: string | null
  correlationId: string | null
  durationMs: number | null
  message: string
  detail: unknown
}
