/*
 * Runs `toIpcFailure` over a table of thrown values and compares the whole answer, so code and
 * message are pinned together. Technical text gives way to the generic line, except under
 * `ASSISTANT_FAILED`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CodedError } from '../coded-error.ts'
import { toIpcFailure } from './ipc-result.ts'

const GENERIC = 'Something went wrong. Please try again.'

test('only a message meant for the person reaches the page', () => {
  // Codes are cut to 80 characters, and a blank first line leads to the generic message even when
  // a second line has text.
  const cases: [error: unknown, code: string, message: string][] = [
    [new Error('connect ECONNREFUSED /srv/x'), 'UNEXPECTED', GENERIC],
    [null, 'UNEXPECTED', GENERIC],
    [Object.assign(new Error('no such file'), { code: 'ENOENT' }), 'ENOENT', GENERIC],
    [{ code: 'ENOSPC' }, 'ENOSPC', 'The disk is full. Free up some space and try again.'],
    [new CodedError('A', 'technical', { userMessage: ' First line. \nSecond.' }), 'A', 'First line.'],
    [new CodedError('A', 'technical', { userMessage: '\nSecond.' }), 'A', GENERIC],
    [new CodedError('C'.repeat(100), 'technical'), 'C'.repeat(80), GENERIC],
    [{ code: 'B', userMessage: 'token: abc' }, 'B', 'token: [redacted]'],
    [new CodedError('ASSISTANT_FAILED', 'Engine said no\nat x'), 'ASSISTANT_FAILED', 'Engine said no'],
  ]
  for (const [error, code, message] of cases)
    assert.deepEqual(toIpcFailure(error), { ok: false, code, message })
})
