/*
 * Joins the chunks again and checks that they equal the text of `JSON.stringify`, with a chunk
 * length of 3 so that even short strings are cut.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { jsonChunks } from './json-chunks.ts'

function joined(value: unknown, indent: string): string {
  const chunks = jsonChunks(value, 3, indent)
  let text = ''
  for (let next = chunks.next(); ; next = chunks.next()) {
    text += next.value
    if (next.done) return text
    assert(next.value.length >= 3)
  }
}

test('chunks make the same text as JSON.stringify', () => {
  const values = [
    null,
    'é',
    [],
    { id: 1, value: undefined },
    [undefined, { 'a "b"': undefined, c: [{}, []] }],
    { at: { day: new Date(0) }, bytes: Buffer.from('x'), gone: undefined },
    { text: 'a long text with "quotes"\nand lines', list: ['another long text', 1] },
  ]
  for (const indent of ['', '  ']) {
    for (const value of values) assert.equal(joined(value, indent), JSON.stringify(value, null, indent))
  }
  // The first slice of three ends inside the emoji, which leaves two escapes in the text, so only
  // the parsed values can be compared.
  assert.deepEqual(JSON.parse(joined(['xx😀yyy'], '')), ['xx😀yyy'])
})
