import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applyTextEdits } from './text-edits.ts'

function edit(content: string, edits: Record<string, string>): string {
  return applyTextEdits(
    '/f',
    content,
    Object.entries(edits).map(([oldText, newText]) => ({ oldText, newText })),
  )
}

const EDITS: [what: string, content: string, edits: Record<string, string>, result: string][] = [
  ['each edit meets the original', 'a b', { b: 'a', a: 'b' }, 'b a'],
  ['new text is literal', 'a', { a: '$& $1' }, '$& $1'],
  ['CRLF and the mark stay', '\ufeffa\r\nb\r\nc', { 'a\nb': 'x\ny' }, '\ufeffx\r\ny\r\nc'],
  ['the first line ending decides', 'a\nb\r\nc', { c: 'd' }, 'a\nb\nd'],
  ['an exact match wins', "it's it’s", { "it's": 'x' }, 'x it’s'],
  [
    'look-alikes match, and stay elsewhere',
    '“k”  \nsay “a\u00a0–\u00a0b” ’',
    { 'say "a - b"': 'x' },
    '“k”  \nx ’',
  ],
  ['trailing whitespace does not count', 'k \t\none  \ntwo \nend', { 'one\ntwo  ': 'x' }, 'k \t\nx \nend'],
  ['a leading line break takes the whitespace before it', 'a  \nb \nc', { '\nb\nc': '\nx' }, 'a\nx'],
]
for (const [what, content, edits, result] of EDITS)
  test(what, () => assert.equal(edit(content, edits), result))

test('an edit that is not certain is refused', () => {
  const cases: [string, Record<string, string>, RegExp][] = [
    ['a', { '': 'x' }, /^oldText must not be empty in \/f\.$/],
    ['a', { b: 'x' }, /^Could not find the text in \/f\./],
    ['a\nb', { a: 'x', '  \n': 'y' }, /^Could not find edits\[1\]/],
    ['a a', { a: 'x' }, /^Found several occurrences of the text/],
    ['‘a’ ’a’', { "'a'": 'x' }, /^Found several occurrences/],
    ['abc', { bc: 'x', ab: 'y' }, /^edits\[1\] and edits\[0\] overlap/],
    ['a\r\n', { 'a\n': 'a\r\n' }, /^No changes made to \/f\./],
  ]
  for (const [content, edits, message] of cases)
    assert.throws(() => edit(content, edits), { code: 'INVALID_INPUT', message })
})
