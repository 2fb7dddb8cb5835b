/*
 * Stores each reported observation and then hands it to an optional listener. With a journal,
 * storing, reading and clearing go through it; without one, a bounded list in memory does the same
 * work until the process ends. The caller gets the entry back either way, and a listener that
 * throws doesn't disturb the reporting.
 */
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { redactText, redactValue } from '../../core/redaction.ts'
import { type DiagnosticJournal, toSeverity } from './diagnostic-journal.ts'

const RING_SIZE = 50
const MAX_LISTED = 100_000

export interface Observation {
  kind?: string
  level?: string
  message?: string
  detail?: unknown
  operation?: string
  correlationId?: string | null
  outcome?: string | null
}

/** What the recorder keeps when no journal can take the observation. */
export interface PlainEntry {
  seq: number
  ts: string
  kind: string
  level: string
  message: string
  detail: unknown
}

export interface DiagnosticsRecorderOptions {
  journal?: DiagnosticJournal | null
  onRecord?: (event: DiagnosticRecord | PlainEntry) => void
  max?: number
}

export function createDiagnosticsRecorder({
  journal = null,
  onRecord,
  max = RING_SIZE,
}: DiagnosticsRecorderOptions) {
  const ring: PlainEntry[] = []
  let seq = 0

  // The number comes from a counter that `clear` doesn't reset, so entries stay in order across a
  // clearing. Texts are redacted and limited in length here, before anything is kept or passed on.
  function plainEntry({
    kind,
    level,
    message,
    detail,
  }: Required<Pick<Observation, 'kind' | 'level' | 'message'>> & Observation) {
    return {
      seq: ++seq,
      ts: new Date().toISOString(),
      kind: redactText(kind, { maxLength: 80 }),
      level: redactText(level, { maxLength: 40 }),
      message: redactText(message, { maxLength: 4000 }),
      detail: detail === undefined || detail === null ? null : redactValue(detail),
    }
  }

  return {
    record({
      kind = 'runtime',
      level = 'error',
      message = '',
      detail = null,
      operation = 'diagnostic',
      correlationId = null,
      outcome = null,
    }: Observation): DiagnosticRecord | PlainEntry {
      const severity = toSeverity(level)
      // An error without an outcome is stored as 'failed'; other severities keep null.
      const stored = journal?.record({
        subsystem: kind,
        operation,
        severity,
        phase: 'observation',
        outcome: outcome ?? (severity === 'error' ? 'failed' : null),
        correlationId,
        message,
        detail,
      })
      // A plain entry is made without a journal, and also when the journal returns null or
      // undefined.
      const entry = stored ?? plainEntry({ kind, level, message, detail })
      if (!journal) {
        ring.push(entry as PlainEntry)
        // One entry goes in and at most one comes out: with `max` 2, the third push drops the
        // first.
        if (ring.length > max) ring.shift()
      }
      try {
        onRecord?.(entry)
      } catch {
        // Whoever listens must not break the one who reports.
      }
      return entry
    },

    /** The newest warnings and errors, oldest first. */
    recent(count = 20): (DiagnosticRecord | PlainEntry)[] {
      // 0 and NaN become 20, -5 becomes 1, 2.9 becomes 2 and 500 becomes 200.
      const wanted = Math.min(200, Math.max(1, Math.trunc(count) || 20))
      if (!journal) return ring.slice(-wanted)
      // Filtering comes before the cut, so entries of other severities don't take the places of
      // warnings and errors.
      return journal
        .recent(1000)
        .filter(({ severity }) => severity === 'warn' || severity === 'error')
        .slice(-wanted)
    },

    all: (): (DiagnosticRecord | PlainEntry)[] => (journal ? journal.recent(MAX_LISTED) : [...ring]),

    // `splice(0)` empties the ring in place and returns what it removed, which gives the count.
    clear: () => journal?.clear() ?? { deleted: ring.splice(0).length },
  }
}

export type DiagnosticsRecorder = ReturnType<typeof createDiagnosticsRecorder>
