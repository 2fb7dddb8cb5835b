/*
 * Fills one buffer beyond its number of records and another beyond its bytes, and checks what
 * text, numbering and size remain.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ExecutionLogBuffer } from './execution-log-buffer.ts'

test('the newest output is kept, up to a number of records and of bytes', () => {
  const many = new ExecutionLogBuffer()
  for (let line = 1; line <= 3000; line++) many.append('stdout', `${line}\n`)
  assert.equal(many.records.length, 2000)
  assert.equal(many.list({ limit: 1 })[0]?.text, '3000\n')
  assert.deepEqual(many.list({ after: 3000 }), [])
  assert.equal(many.list({ after: 2500, limit: 0 }).length, 500)
  many.clear()
  assert.equal(many.append('stderr', 'x')?.sequence, 3001)

  const small = new ExecutionLogBuffer({ maxBytes: 10 })
  // An 'ä' takes two bytes, so five fit into ten. 'abc' then leaves room for seven, which hold
  // three whole ones.
  small.append('stdout', 'ääääääää')
  assert.equal(small.text(), 'äääää')
  small.append('stderr', 'abc')
  assert.equal(small.text(), 'äääabc')
  assert.equal(small.byteLength, 9)
})
