/*
 * Stores diagnostic events in a SQLite table that keeps itself within an age and a size limit. An
 * event is normalised, redacted and cut to size, inserted as JSON beside a few columns for
 * filtering, and followed by a pruning; space is given back only now and then. A running byte
 * total, shared by insertion, pruning and clearing, spares a sum over the table for each event.
 * Recording returns null instead of throwing, and after dispose() nothing more is recorded. The
 * database handle belongs to the caller, who closes it after dispose().
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { z } from 'zod'
import { CodedError } from '../../core/coded-error.ts'
import type { DiagnosticRecord } from '../../core/records/diagnostic-record.ts'
import { redactText, redactValue } from '../../core/redaction.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/**
 * 336 hours are 14 days.
 */
const DEFAULT_RETENTION_MS = 336 * HOUR
const DEFAULT_MAX_BYTES = 10 * 1024 * 1024
const DEFAULT_MAX_EVENT_BYTES = 32 * 1024
const MIN_EVENT_BYTES = 512
const COMPACT_EVERY = 100
/**
 * How many of the oldest rows one round of pruning by size looks at.
 */
const PRUNE_BATCH = 500
const MAX_LISTED = 100_000
/**
 * An export reads this many events before it lets other work run.
 */
const EXPORTED_PER_TURN = 10

export type Severity = DiagnosticRecord['severity']
export type DiagnosticEvent = Omit<DiagnosticRecord, 'id'>
export type LooseEvent = Record<string, unknown>

const short = (limit: number) => z.string().max(limit)
/**
 * Checks rows as they are read back. Its lengths match those that normalise cuts to: raising one
 * only there would make longer events fail here and vanish from lists and exports.
 */
const eventSchema = z.object({
  version: z.literal(1),
  eventId: short(120),
  occurredAt: z.string(),
  severity: z.enum(['debug', 'info', 'warn', 'error']),
  subsystem: short(80),
  operation: short(120),
  phase: short(40).nullable(),
  outcome: short(40).nullable(),
  correlationId: short(120).nullable(),
  durationMs: z.int().min(0).nullable(),
  message: short(4000),
  detail: z.unknown(),
})

export interface DiagnosticJournalOptions {
  db: DatabaseSync
  now?: () => number
  createId?: () => string
  retentionMs?: number
  /**
   * Counts the JSON of the events in bytes. Indexes and free pages come on top, so the file can be
   * larger.
   */
  maxBytes?: number
  maxEventBytes?: number
  compactEvery?: number
  onRecord?: (event: DiagnosticRecord) => void
}

/**
 * Members are compared for equality and must all match; one left out does not filter.
 */
export interface EventFilter {
  severity?: string
  subsystem?: string
  operation?: string
}

/**
 * What is left out is filled in at the finish: the message from the start, the severity from the
 * outcome.
 */
export interface OperationOutcome {
  severity?: Severity
  message?: string
  detail?: unknown
}

/**
 * Matches parts of words, so 'console.error' is an error and 'warning' a warn. The fallback only
 * replaces a missing level; an unknown word such as 'notice' becomes 'info'.
 */
export function toSeverity(level: unknown, fallback: Severity = 'info'): Severity {
  const text = String(level ?? fallback).toLowerCase()
  if (text.includes('error') || text === 'fatal') return 'error'
  if (text.includes('warn')) return 'warn'
  return text === 'debug' ? 'debug' : 'info'
}

/**
 * Times are stored as UTC text of one format, so comparing the text in SQL compares the times. An
 * invalid date becomes the start of 1970 instead of throwing.
 */
function isoTime(value: unknown): string {
  const date = new Date(value as string | number | Date)
  return Number.isNaN(date.getTime()) ? new Date(0).toISOString() : date.toISOString()
}

function bounded(value: unknown, maxLength: number): string {
  return redactText(value, { maxLength })
}

function boundedOrNull(value: unknown, maxLength: number): string | null {
  return value === undefined || value === null ? null : bounded(value, maxLength)
}

/**
 * Counts UTF-8 bytes, not characters: 'é' takes two.
 */
function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value))
}

/** The event of a row; nothing for a damaged one, which must not hide the others. */
function readRow({ id, json }: { id: number; json: string }): DiagnosticRecord[] {
  try {
    // The schema knows no id and drops unknown members, so an id inside the JSON cannot replace
    // that of the row.
    return [{ id, ...eventSchema.parse(JSON.parse(json)) }]
  } catch {
    return []
  }
}

/** The file keeps freed pages only when this mode stood before its first page was written. */
function enableIncrementalVacuum(db: DatabaseSync): void {
  const mode = db.prepare('PRAGMA auto_vacuum').get() as { auto_vacuum: number }
  // 2 is SQLite's number for the incremental mode. Returning here spares a full VACUUM at each
  // later start.
  if (mode.auto_vacuum === 2) return
  // A database that already has tables takes up the new mode only with the VACUUM that follows.
  db.exec('PRAGMA auto_vacuum = INCREMENTAL')
  db.exec('VACUUM')
}

/**
 * The columns beside event_json repeat some of its members so that SQL can filter and sort without
 * parsing. The indexes end with id, which gives events of the same time a fixed order.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS _quorlin_diagnostic_journal (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    occurred_at TEXT NOT NULL,
    severity TEXT NOT NULL,
    subsystem TEXT NOT NULL,
    operation TEXT NOT NULL,
    correlation_id TEXT,
    event_json TEXT NOT NULL,
    payload_bytes INTEGER NOT NULL CHECK(payload_bytes >= 0)
  );
  CREATE INDEX IF NOT EXISTS _quorlin_diagnostic_time_idx
    ON _quorlin_diagnostic_journal (occurred_at DESC, id DESC);
  CREATE INDEX IF NOT EXISTS _quorlin_diagnostic_severity_idx
    ON _quorlin_diagnostic_journal (severity, occurred_at DESC, id DESC);
  CREATE INDEX IF NOT EXISTS _quorlin_diagnostic_operation_idx
    ON _quorlin_diagnostic_journal (subsystem, operation, occurred_at DESC, id DESC);
`

export function createDiagnosticJournal(options: DiagnosticJournalOptions) {
  const { db, now = Date.now, createId = randomUUID, onRecord } = options
  const {
    retentionMs = DEFAULT_RETENTION_MS,
    maxBytes = DEFAULT_MAX_BYTES,
    maxEventBytes = DEFAULT_MAX_EVENT_BYTES,
    compactEvery = COMPACT_EVERY,
  } = options
  if (!db) throw new CodedError('INVALID_ARGUMENT', 'createDiagnosticJournal requires db')
  if (!Number.isFinite(retentionMs) || retentionMs < 1) {
    throw new CodedError('INVALID_ARGUMENT', 'Diagnostic retention must be positive')
  }
  if (!Number.isFinite(maxBytes) || maxBytes < 1) {
    throw new CodedError('INVALID_ARGUMENT', 'Diagnostic byte limit must be positive')
  }
  // An event must fit into the whole journal. A maxBytes below 32,768 therefore needs its own
  // maxEventBytes, as the default would be refused.
  if (!Number.isFinite(maxEventBytes) || maxEventBytes < MIN_EVENT_BYTES || maxEventBytes > maxBytes) {
    throw new CodedError('INVALID_ARGUMENT', 'Diagnostic event byte limit is invalid')
  }

  // Comes before the schema, so that a new database is still empty when its mode is set. The
  // statements below can only be prepared once the table exists.
  enableIncrementalVacuum(db)
  db.exec(SCHEMA)
  // By default the main loop waits for the disk at each event. So only a power cut can cost the last ones.
  db.exec('PRAGMA synchronous = NORMAL')

  const insert = db.prepare(`
    INSERT INTO _quorlin_diagnostic_journal
      (occurred_at, severity, subsystem, operation, correlation_id, event_json, payload_bytes)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  const oldest = db.prepare(`
    SELECT id, payload_bytes AS bytes FROM _quorlin_diagnostic_journal
    ORDER BY occurred_at, id LIMIT ${PRUNE_BATCH}`)
  // Count and size are asked for before the deletion, because the running total has to shrink by
  // the same bytes.
  const expired = db.prepare(`
    SELECT COUNT(*) AS count, COALESCE(SUM(payload_bytes), 0) AS bytes
    FROM _quorlin_diagnostic_journal WHERE occurred_at < ?`)
  const deleteExpired = db.prepare('DELETE FROM _quorlin_diagnostic_journal WHERE occurred_at < ?')
  const deleteRow = db.prepare('DELETE FROM _quorlin_diagnostic_journal WHERE id = ?')
  // Ids only: an export fetches the content row by row and need not hold the whole journal at
  // once.
  const idsInOrder = db.prepare('SELECT id FROM _quorlin_diagnostic_journal ORDER BY occurred_at, id')
  const rowById = db.prepare('SELECT id, event_json AS json FROM _quorlin_diagnostic_journal WHERE id = ?')
  const totals = db.prepare(`
    SELECT COUNT(*) AS count, COALESCE(SUM(payload_bytes), 0) AS bytes,
      MIN(occurred_at) AS oldest, MAX(occurred_at) AS newest
    FROM _quorlin_diagnostic_journal`)
  type Totals = { count: number; bytes: number; oldest: string | null; newest: string | null }

  let disposed = false
  let inserts = 0
  // Read once from the table, then kept up to date in memory. Code that adds or removes rows must
  // adjust it, or pruning by size works with a wrong total.
  let storedBytes = (totals.get() as unknown as Totals).bytes

  // Accepts several names for the same thing, such as ts, level, kind and action, and fills in
  // what is missing. A duration of 12.6 becomes 13; a negative or non-numeric one becomes null.
  function normalise(event: LooseEvent): DiagnosticEvent {
    const duration = event.durationMs
    const firstText = [event.message, event.summary, event.operation, event.action].find(Boolean)
    const normal: DiagnosticEvent = {
      version: 1,
      eventId: bounded(event.eventId ?? createId(), 120),
      occurredAt: isoTime(event.occurredAt ?? event.ts ?? now()),
      severity: toSeverity(event.severity ?? event.level, 'error' in event ? 'error' : 'info'),
      subsystem: bounded(event.subsystem ?? event.kind ?? 'kernel', 80),
      operation: bounded(event.operation ?? event.action ?? 'event', 120),
      phase: boundedOrNull(event.phase, 40),
      outcome: boundedOrNull(event.outcome, 40),
      correlationId: boundedOrNull(event.correlationId, 120),
      durationMs:
        typeof duration === 'number' && Number.isFinite(duration) && duration >= 0
          ? Math.round(duration)
          : null,
      message: bounded(firstText ?? 'Diagnostic event', 4000),
      detail: event.detail === undefined || event.detail === null ? null : redactValue(event.detail),
    }
    // Shrinks in steps and measures again after each: first the detail goes, then the message is
    // cut to 512 characters. If that is still too much, the error makes record() drop the event.
    if (jsonBytes(normal) > maxEventBytes) {
      normal.detail = { truncated: true, reason: 'event-size-limit' }
      if (jsonBytes(normal) > maxEventBytes) normal.message = normal.message.slice(0, 512)
      if (jsonBytes(normal) > maxEventBytes) {
        throw new CodedError('RESULT_TOO_LARGE', 'Diagnostic event exceeds its configured byte limit')
      }
    }
    return normal
  }

  // Age comes first, since what it removes may already bring the total under the size limit. An
  // event exactly at the age limit stays.
  function prune(): { deleted: number; bytes: number } {
    if (disposed) return { deleted: 0, bytes: 0 }
    const limit = new Date(now() - retentionMs).toISOString()
    const outdated = expired.get(limit) as { count: number; bytes: number }
    let deleted = outdated.count
    if (outdated.count > 0) {
      deleteExpired.run(limit)
      storedBytes -= outdated.bytes
    }
    while (storedBytes > maxBytes) {
      const rows = oldest.all() as { id: number; bytes: number }[]
      // An empty table with a total still above the limit would otherwise loop forever.
      if (rows.length === 0) break
      for (const row of rows) {
        // Checked before each row, so no more goes than needed. With a limit of 100, a total of
        // 130 and oldest rows of 20 bytes each, two are removed and 90 remain.
        if (storedBytes <= maxBytes) break
        deleteRow.run(row.id)
        storedBytes -= row.bytes
        deleted++
      }
    }
    storedBytes = Math.max(0, storedBytes)
    return { deleted, bytes: storedBytes }
  }

  function compact({ truncate = false } = {}): void {
    if (disposed) return
    // PASSIVE copies what it can from the log without waiting for readers, while TRUNCATE also
    // empties the log file. Each statement has its own try, so a failed checkpoint does not skip
    // the release of free pages.
    for (const statement of [
      `PRAGMA wal_checkpoint(${truncate ? 'TRUNCATE' : 'PASSIVE'})`,
      'PRAGMA incremental_vacuum',
    ]) {
      try {
        db.exec(statement)
      } catch {
        // A reader may hold the log just now; the next compaction frees the same pages.
      }
    }
  }

  // Null means that the event was not accepted: the journal is disposed, the event is too large,
  // or the database failed.
  function record(event: LooseEvent): DiagnosticRecord | null {
    if (disposed) return null
    let stored: DiagnosticRecord
    try {
      const normal = normalise(event)
      const json = JSON.stringify(normal)
      const bytes = Buffer.byteLength(json)
      const { lastInsertRowid } = insert.run(
        normal.occurredAt,
        normal.severity,
        normal.subsystem,
        normal.operation,
        normal.correlationId,
        json,
        bytes,
      )
      // Counted only after the insert succeeded, and before prune(), which decides by this total.
      storedBytes += bytes
      stored = { id: Number(lastInsertRowid), ...normal }
      // Runs for each event, so the limits hold again at once. An event that arrives with a time
      // older than the retention is removed here, but still returned to the caller.
      prune()
      // Not after each removal: a full journal removes an event for every new one, and a compaction waits for the disk.
      if (++inserts % compactEvery === 0) compact()
    } catch {
      // A journal that cannot be written must never stop the work that it describes.
      return null
    }
    try {
      onRecord?.(stored)
    } catch {
      // The event is stored; a failing listener is not the caller's concern.
    }
    return stored
  }

  function list(query: EventFilter & { limit?: number; offset?: number } = {}): DiagnosticRecord[] {
    // A missing, non-numeric or zero limit gives 200, a negative one gives no rows, and 250,000 is
    // lowered to 100,000.
    const limit = Math.min(MAX_LISTED, Math.max(0, Math.trunc(Number(query.limit)) || 200))
    const offset = Math.max(0, Math.trunc(Number(query.offset)) || 0)
    const filters = (['severity', 'subsystem', 'operation'] as const).filter(
      (name) => query[name] !== undefined,
    )
    // The column names come from the fixed list above; the values are bound as parameters in the
    // same order.
    const where = filters.length === 0 ? '' : `WHERE ${filters.map((name) => `${name} = ?`).join(' AND ')}`
    const values: SQLInputValue[] = filters.map((name) => query[name] as string)
    const rows = db
      .prepare(
        `SELECT id, event_json AS json FROM _quorlin_diagnostic_journal ${where}
         ORDER BY occurred_at DESC, id DESC LIMIT ? OFFSET ?`,
      )
      .all(...values, limit, offset) as { id: number; json: string }[]
    return rows.flatMap(readRow)
  }

  // A journal that was not open for weeks drops its expired events now and not only at the next
  // record.
  prune()
  compact()

  return {
    record,
    list,
    prune,
    compact,

    // Takes the newest events but returns them oldest first: with m0 to m7 stored, a count of 3
    // gives m5, m6, m7.
    recent: (count = 20, filter: EventFilter = {}): DiagnosticRecord[] =>
      list({ ...filter, limit: count }).reverse(),

    stats() {
      // Summed from the table itself, not from the running total.
      const total = totals.get() as unknown as Totals
      return { ...total, retentionDays: retentionMs / DAY, maxBytes, maxEventBytes }
    },

    clear(): { deleted: number } {
      // The owner may have closed the database by now, so it is not touched after disposal.
      if (disposed) return { deleted: 0 }
      const { changes } = db.prepare('DELETE FROM _quorlin_diagnostic_journal').run()
      storedBytes = 0
      compact({ truncate: true })
      try {
        db.exec('VACUUM')
      } catch {
        // The rows are gone; only their space comes back later.
      }
      return { deleted: Number(changes) }
    },

    /** Reads a full journal for seconds, so it leaves the main loop free in between. */
    async exportData(metadata: unknown = {}) {
      // Expired events must not appear in the export.
      prune()
      const events: unknown[] = []
      // The ids are fixed at this point, so events recorded during the export are not part of it.
      for (const [index, { id }] of idsInOrder.all().entries()) {
        // Also pauses before the first event. Each pause gives dispose() a chance to run, which is
        // why the flag is checked again right after it.
        if (index % EXPORTED_PER_TURN === 0) await nextTurn()
        // The app was closed meanwhile.
        if (disposed) break
        const row = rowById.get(id as number) as { id: number; json: string } | undefined
        // A row may have been pruned since its id was listed, and is then skipped. The event was
        // redacted when stored and passes through redaction again on its way out.
        if (row) events.push(...readRow(row).map((event) => redactValue(event, { maxDepth: 6 })))
      }
      return {
        format: 'quorlin-diagnostics' as const,
        version: 1 as const,
        generatedAt: new Date(now()).toISOString(),
        retention: { maxAgeDays: retentionMs / DAY, maxBytes, maxEventBytes },
        metadata: redactValue(metadata),
        events,
      }
    },

    /** Records the start of a long operation and, once, how it ended. */
    startOperation(operation: {
      subsystem: string
      operation: string
      message?: string
      detail?: unknown
      severity?: Severity
      correlationId?: string
    }) {
      const { correlationId = createId(), severity = 'info' } = operation
      const startedAt = now()
      // The fixed members follow the spread, so the caller's object cannot change phase or
      // outcome.
      record({
        ...operation,
        severity,
        correlationId,
        phase: 'start',
        outcome: 'started',
        occurredAt: startedAt,
      })
      // Shared by succeed and fail: whichever is called first is recorded, and later calls of
      // either return null.
      let finished = false
      const finish =
        (outcome: 'succeeded' | 'failed') =>
        (result: OperationOutcome = {}) => {
          if (finished) return null
          finished = true
          // Repeats the correlation id of the start, which is what ties the two events together.
          // If the clock was set back meanwhile, the duration is 0 and not negative.
          return record({
            subsystem: operation.subsystem,
            operation: operation.operation,
            correlationId,
            phase: 'finish',
            outcome,
            severity: result.severity ?? (outcome === 'failed' ? 'error' : 'info'),
            message: result.message ?? operation.message,
            detail: result.detail ?? null,
            durationMs: Math.max(0, now() - startedAt),
          })
        }
      return { correlationId, succeed: finish('succeeded'), fail: finish('failed') }
    },

    dispose(): void {
      if (disposed) return
      // Has to come before the flag is set, because compact() does nothing on a disposed journal.
      compact({ truncate: true })
      disposed = true
    },
  }
}

export type DiagnosticJournal = ReturnType<typeof createDiagnosticJournal>
