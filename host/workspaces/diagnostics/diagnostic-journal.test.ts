/*
 * Exercises the journal, the audit function and the recorder on real SQLite databases. Most cases
 * run in memory; the one on size uses a file, because it measures how space returns to the disk.
 * Where time matters, the clock is a variable that the test moves forward by hand.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { registerSecretValue } from '../../core/redaction.ts'
import { createAudit } from './audit.ts'
import { createDiagnosticJournal, type DiagnosticJournalOptions } from './diagnostic-journal.ts'
import { createDiagnosticsRecorder } from './diagnostics-recorder.ts'

const DAY = 86_400_000

/**
 * Each call gets its own empty database unless the options bring one.
 */
function openJournal(options: Partial<DiagnosticJournalOptions> = {}) {
  return createDiagnosticJournal({ db: new DatabaseSync(':memory:'), ...options })
}

test('levels of any vocabulary become four severities', () => {
  const journal = openJournal()
  const cases = { fatal: 'error', 'console.error': 'error', warning: 'warn', notice: 'info', debug: 'debug' }
  for (const [level, severity] of Object.entries(cases)) {
    assert.equal(journal.record({ level })?.severity, severity, level)
  }
  // No level is given here: the mere presence of an `error` member decides.
  assert.equal(journal.record({ error: new Error('x') })?.severity, 'error')
})

test('the journal bounds itself by age, by event and by size, and its file shrinks', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-journal-'))
  const path = join(folder.path, 'journal.sqlite')
  const db = new DatabaseSync(path)
  // Changes now go to a separate log first, so the size of the main file is only read after a
  // truncating compaction.
  db.exec('PRAGMA journal_mode = WAL')
  let now = Date.now()
  const journal = createDiagnosticJournal({ db, now: () => now })
  // About 22,800 bytes, below the 32 KiB allowed for one event. 600 of them come to more than 13
  // million bytes, so the limit of 10 MiB must push out the oldest.
  const detail = Array.from({ length: 12 }, () => 'x'.repeat(1900))
  for (let index = 0; index < 600; index++) journal.record({ message: `event ${index}`, detail })
  const { bytes, count } = journal.stats()
  // The lower bound shows that pruning stops as soon as the total fits and does not clear more
  // than it has to.
  assert.ok(bytes <= 10 * 1024 * 1024 && bytes > 9 * 1024 * 1024, `${bytes}`)
  assert.equal(journal.recent(1)[0]?.message, 'event 599')
  assert.ok(count < 600)

  // About 57,000 bytes, above the limit for one event: the detail is replaced, but the event
  // itself is kept.
  const large = journal.record({ detail: Array.from({ length: 30 }, () => 'y'.repeat(1900)) })
  assert.deepEqual(large?.detail, { truncated: true, reason: 'event-size-limit' })

  journal.compact({ truncate: true })
  const full = statSync(path).size
  // One day past the default retention of 14 days, so the next record removes all that came before
  // it.
  now += 15 * DAY
  journal.record({ message: 'later' })
  assert.equal(journal.stats().count, 1)
  journal.compact({ truncate: true })
  assert.ok(statSync(path).size < full / 4, 'freed pages leave the file')
  db.close()
})

test('an operation is one start and one finish', () => {
  let now = 1000
  const journal = openJournal({ now: () => now })
  const operation = journal.startOperation({
    subsystem: 'runtime',
    operation: 'start',
    message: 'Runtime start',
  })
  now += 250
  operation.fail({ detail: { code: 'X' } })
  // The operation has already failed, and the first ending counts.
  assert.equal(operation.succeed(), null)
  // recent() returns the older event first, so the start comes before the finish.
  const [start, finish] = journal.recent()
  assert.equal(start?.correlationId, finish?.correlationId)
  assert.deepEqual([finish?.outcome, finish?.severity, finish?.durationMs], ['failed', 'error', 250])
})

test('an audit detail gives phase, outcome and correlation', () => {
  const journal = openJournal()
  const audit = createAudit(journal)
  const started = audit('state-backups', 'capture', 'm', { outcome: 'started', backupId: 'b1' })
  assert.deepEqual(
    [started?.phase, started?.outcome, started?.correlationId, started?.detail],
    ['start', 'started', 'b1', { backupId: 'b1' }],
  )
  assert.equal(audit('a', 'b', 'm', { outcome: 'failed' })?.severity, 'error')
  assert.deepEqual([audit('a', 'b', 'm')?.phase, audit('a', 'b', 'm')?.outcome], [null, 'succeeded'])
})

test('an export holds no secret, and a closed journal takes nothing more', async () => {
  registerSecretValue('hunter2-hunter2')
  const journal = openJournal()
  journal.record({ message: 'the key is hunter2-hunter2', detail: { env: { A: 'b' }, apiKey: 'k' } })
  const text = JSON.stringify(await journal.exportData({ token: 'zzz' }))
  assert.match(text, /quorlin-diagnostics/)
  // The quotes confine k and b to whole strings, since the bare letters occur in other words of
  // the export.
  assert.doesNotMatch(text, /hunter2|zzz|"k"|"b"/)
  journal.dispose()
  assert.equal(journal.record({ message: 'late' }), null)
  assert.deepEqual(journal.clear(), { deleted: 0 })
})

test('an export gives others their turn, and ends when its app is closed', async () => {
  const db = new DatabaseSync(':memory:')
  const journal = openJournal({ db })
  for (let index = 0; index < 50; index++) journal.record({ message: `event ${index}` })
  const exporting = journal.exportData()
  // The export queued its first pause before this one, so it has read its first ten events when
  // the test goes on, and is waiting in its second pause.
  await new Promise(setImmediate)
  journal.dispose()
  // With the database closed, a further read would throw. The export must notice the disposal
  // before it touches the next row.
  db.close()
  const { events } = await exporting
  assert.ok(events.length > 0 && events.length < 50, `${events.length}`)
})

test('the recorder shows the newest warnings and errors, with and without a journal', () => {
  // Both rounds expect the same results, so the recorder must keep events itself when it has no
  // journal.
  for (const journal of [openJournal(), null]) {
    const heard: unknown[] = []
    const recorder = createDiagnosticsRecorder({ journal, onRecord: (event) => heard.push(event) })
    for (let index = 0; index < 8; index++) recorder.record({ message: `m${index}`, level: 'warn' })
    assert.deepEqual(
      recorder.recent(3).map(({ message }) => message),
      ['m5', 'm6', 'm7'],
    )
    assert.equal(heard.length, 8)
    assert.deepEqual(recorder.clear(), { deleted: 8 })
  }
})
