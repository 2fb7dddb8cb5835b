/*
 * Feeds awkward values to the readers and compares each answer with the expected one. The readers
 * run while the table is being built, so one that throws fails the test before any comparison.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { boundedPlainText, finiteNumber, nonEmptyString, plainObject, safeInteger } from './loose-values.ts'

test('loose values are read or replaced, never thrown at', () => {
  const cases: [actual: unknown, expected: unknown][] = [
    [plainObject([1]), {}],
    [plainObject(null), {}],
    [nonEmptyString('', 'x'), 'x'],
    [finiteNumber(' 1.5 '), 1.5],
    [finiteNumber(' '), null],
    [finiteNumber('1x', 7), 7],
    [finiteNumber(true), null],
    [safeInteger('42'), 42],
    [safeInteger(1.5, 9), 9],
    [safeInteger(2 ** 53), null],
    [boundedPlainText(' abc ', 3), 'abc'],
    [boundedPlainText('abcd', 3), null],
    [boundedPlainText('a\tb', 9), null],
    [boundedPlainText(0, 9), null],
    [boundedPlainText(12, 9), '12'],
  ]
  // The strict comparison tells `null` from `undefined` and `'12'` from `12`.
  for (const [actual, expected] of cases) assert.deepEqual(actual, expected)
})
