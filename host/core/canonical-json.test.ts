/*
 * Compares the digest with a fixed value, so that a change of member order or text encoding shows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalSha256 } from './canonical-json.ts'

test('a digest covers the value, not the order of its members', () => {
  // SHA-256 of {"9":1,"10":2,"a":"ü"} in UTF-8
  const digest = 'd25e96fd0553df7baadf5e00cf59bf7d4d4ffdcc2265cf101152b75ebb79a33f'
  assert.equal(canonicalSha256({ a: 'ü', 10: 2, 9: 1 }), digest)
})
