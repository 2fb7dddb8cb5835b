/*
 * Feeds `sanitizeRendererDiagnostic` one report per case and compares the whole record, so a
 * member that should have been dropped fails the test as well.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sanitizeRendererDiagnostic } from './renderer-diagnostic.ts'

/**
 * The port counts: a source on 4001 is another origin and is left out of the record.
 */
const APP = 'http://127.0.0.1:4000/'
/**
 * What remains when every optional member is dropped; an unknown level such as `fatal` also ends
 * up as `error`.
 */
const base = { kind: 'runtime', level: 'error', message: 'x' }

test('a report of the previewed app keeps only what is safe and its own', () => {
  const cases: [report: Record<string, unknown>, expected: Record<string, unknown> | null, url?: string][] = [
    [{ message: '\u0000\u0001' }, null],
    [{ message: 'x', level: 'fatal' }, base],
    [
      { message: 'x', level: 'warn', stack: 7 },
      { ...base, level: 'warn', stack: '7' },
    ],
    [
      { message: 'at file:///a/b.js) in /home/bob/x and C:\\x\\y', stack: 's'.repeat(7000) },
      {
        ...base,
        message: 'at [redacted-file]) in [redacted-path] and [redacted-path]',
        stack: 's'.repeat(6000),
      },
    ],
    [
      { message: 'x', source: 'http://127.0.0.1:4000/src/a.js?v=1#h' },
      { ...base, source: '/src/a.js?v=1' },
    ],
    [{ message: 'x', source: 'ws://LOCALHOST/live' }, { ...base, source: '/live' }, 'http://localhost:80'],
    [{ message: 'x', source: 'http://127.0.0.1:4001/a.js' }, base],
    [{ message: 'x', source: 'https://app.example/a.js' }, base, 'https://app.example'],
    [{ message: 'x', source: 'http://127.0.0.1:4000/a.js' }, base, ''],
    [
      { message: 'x', line: 3, column: 10_000_000 },
      { ...base, line: 3 },
    ],
    [{ message: 'x', line: 0, column: 1.5 }, base],
  ]
  // Cases without a third member are checked against `APP`.
  for (const [report, expected, url = APP] of cases) {
    assert.deepEqual(sanitizeRendererDiagnostic(report, url), expected)
  }
  // An array is no record, even when it holds a valid report.
  assert.equal(sanitizeRendererDiagnostic([base], APP), null)
})
