/*
 * Checks the rules for single values at their limits: text, ids, numbers, times, database columns,
 * invitation codes and canonical JSON. The functions are called directly on literal values, and
 * the tests share no state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { stableJsonValue, stableStringify } from './canonical.mts'
import { nullableRowInteger, nullableRowText, rowInteger } from './database-values.mts'
import { displayInviteCode, INVITE_CODE, normalizeInviteCode } from './invite-code.mts'
import {
  errorMessage,
  fields,
  IDENTIFIER,
  isBoundedText,
  isPlainObject,
  isProtocolTimestamp,
  isSafeInteger,
  isScopedText,
  SHA256,
} from './values.mts'

test('the value rules hold at their edges', () => {
  // U+007F passes because the control characters end at U+001F. An emoji takes two UTF-16 units,
  // so 128 of them fill a limit of 256 and exceed one of 128.
  const accepted = [
    isBoundedText('\u007f', 1),
    isBoundedText('😀'.repeat(128), 256),
    IDENTIFIER.test('a:b'),
    isSafeInteger(0, 0),
    isPlainObject(Object.create(null)),
    isProtocolTimestamp('2026-01-02T03:04:05Z'),
    isProtocolTimestamp('2026-01-02T03:04:05.678+02:00'),
  ]
  // `isSafeInteger` needs the arrow function: handed to `map` directly, it would take the index as
  // its minimum. Month 13 fits the date pattern and fails only in `Date.parse`.
  const refused = [
    isBoundedText('', 9),
    isBoundedText('x'.repeat(10), 9),
    isBoundedText('a\tb', 9),
    isBoundedText('😀'.repeat(128), 128),
    isScopedText('a:b'),
    ...['a b', 'a/b', 'é', 'a\n'].map((text) => IDENTIFIER.test(text)),
    ...['A'.repeat(64), 'a'.repeat(63), 'a'.repeat(65)].map((text) => SHA256.test(text)),
    ...[2 ** 53, 1.5, '1', Number.NaN].map((value) => isSafeInteger(value)),
    isSafeInteger(0, 1),
    ...[[], null, new Date(), Buffer.alloc(1), new Map()].map(isPlainObject),
    ...['May 5', '2026-01-02T03:04:05', '2026-13-02T03:04:05Z', 5, null].map(isProtocolTimestamp),
  ]
  // The message lists the results in order, so the position of the odd one names the failing call.
  assert.ok(accepted.every(Boolean), String(accepted))
  assert.ok(!refused.some(Boolean), String(refused))
  assert.deepEqual([fields([1]), fields(null), fields('text')], [{}, {}, {}])
})

test('every thrown value has a message', () => {
  // The last object has no `toString`, so `String` itself throws and the fallback text is used.
  const thrown = [new Error('a'), 'b', { message: 'c' }, 4, null, Object.create(null)]
  assert.deepEqual(thrown.map(errorMessage), ['a', 'b', 'c', '4', 'null', 'Unknown error'])
})

test('a column that is missing or of another type is a damaged row', () => {
  // A null column is allowed where a missing one is an error, and the text '4' is not converted.
  const row = { count: 1.5, text: '4', empty: null }
  assert.deepEqual([nullableRowText(row, 'empty'), nullableRowInteger(row, 'empty')], [null, null])
  assert.throws(() => nullableRowText(row, 'gone'), { message: 'Persistence column gone must be text' })
  assert.throws(() => rowInteger(row, 'count'), { message: 'Persistence column count must be an integer' })
  assert.throws(() => rowInteger(row, 'text'), { message: 'Persistence column text must be an integer' })
})

test('a mistyped invitation code reads as the code that was meant', () => {
  // Case, spaces, tabs and hyphens don't count; o is read as 0, and i and l as 1.
  assert.equal(normalizeInviteCode(' o1il2-\tabcde'), '01112ABCDE')
  assert.ok(INVITE_CODE.test('01112ABCDE'))
  assert.ok(!INVITE_CODE.test(normalizeInviteCode('UUUUUUUUUU')))
  // The hyphen follows the fifth character, or the end of a shorter text, and nothing is cut off.
  assert.deepEqual(['01112abcde', 'abc', '0123456789AB'].map(displayInviteCode), [
    '01112-ABCDE',
    'ABC-',
    '01234-56789AB',
  ])
})

test('a value that is in order already has the same canonical text as one that is copied', () => {
  const values = [
    { 10: 1, 9: 2, a: 3, B: 4 },
    { a: undefined, b: [undefined, () => 1, Number.NaN], c: new Date(0) },
    {
      a: { toJSON: () => 'lost' },
      b: Buffer.from('x'),
      c: new (class {
        /**
         * Declared out of order, so the members of a class instance have to be sorted too.
         */
        z = 1
        a = 2
      })(),
    },
    JSON.parse('{"__proto__":{"b":1,"a":2},"z":"\\ud800"}'),
    [-0, 1e21, null, 'é'],
    undefined,
  ]
  for (const value of values) {
    // `JSON.stringify` gives no text for undefined, where the canonical text is null.
    assert.equal(stableStringify(value), JSON.stringify(stableJsonValue(value)) ?? 'null')
  }
  // Integer-like keys come first by number, 9 before 10, as engines enumerate them; then B before
  // a, by code unit.
  assert.equal(stableStringify(values[0]), '{"9":2,"10":1,"B":4,"a":3}')
  assert.equal(stableStringify(values[1]), '{"b":[null,null,null],"c":"1970-01-01T00:00:00.000Z"}')
})
