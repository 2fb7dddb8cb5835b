/*
 * Checks that the chunks of nested values, undefined members and toJSON objects join up to what
 * JSON.stringify gives.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { jsonChunks } from './json-chunks.ts'

test('chunks make the same text as JSON.stringify', () => {
  const values = [
    null,
    'é',
    [],
    { id: 1, value: undefined },
    [undefined, { 'a "b"': undefined, c: [{}, []] }],
    { at: { day: new Date(0) }, bytes: Buffer.from('x'), gone: undefined },
  ]
  for (const value of values) {
    const chunks = jsonChunks(value, 3)
    let text = ''
    // A for-of loop would lose the last chunk, which the generator returns instead of yielding.
    for (let next = chunks.next(); ; next = chunks.next()) {
      text += next.value
      if (next.done) break
      assert(next.value.length >= 3)
    }
    assert.equal(text, JSON.stringify(value))
  }
})
