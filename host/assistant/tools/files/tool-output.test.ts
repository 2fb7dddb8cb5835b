import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pagedTextRead, tailTruncate } from './tool-output.ts'

const numbered = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => from + at).join('\n')
const wide = (count: number) => Array(count).fill('x'.repeat(1023)).join('\n')

test('a read shows what fits, and how to go on', () => {
  const cases: [text: string, offset: number | undefined, limit: number | undefined, shown: string][] = [
    ['', 1, undefined, '(empty file)'],
    ['\ufeffa\r\n\nb\n', undefined, undefined, '\ufeffa\r\n\nb\n'],
    ['a\nb\n', 2.9, undefined, 'b\n'],
    ['a\nb', -4, 0, 'a\n\n[1 more line in file. Use offset=2 to continue.]'],
    [numbered(1, 5), 2, 2, '2\n3\n\n[2 more lines in file. Use offset=4 to continue.]'],
    [
      numbered(1, 3000),
      1,
      undefined,
      `${numbered(1, 2000)}\n\n[Showing lines 1-2000 of 3000. Use offset=2001 to continue.]`,
    ],
    [
      wide(60),
      1,
      undefined,
      `${wide(50)}\n\n[Showing lines 1-50 of 60 (50.0KB limit). Use offset=51 to continue.]`,
    ],
    ['x'.repeat(51_200), 1, undefined, 'x'.repeat(51_200)],
    [
      'é'.repeat(30_000),
      1,
      undefined,
      "[Line 1 is 58.6KB, over the 50.0KB limit. Use bash: sed -n '1p' /f | head -c 51200]",
    ],
  ]
  for (const [text, offset, limit, shown] of cases)
    assert.equal(pagedTextRead('/f', text, offset, limit), shown)
  assert.throws(() => pagedTextRead('/f', 'a\nb\nc\n', 4), {
    message: 'Offset 4 is beyond end of file (3 lines total)',
  })
})

test('long output keeps its end, from a whole character on', () => {
  const note = (lines: number) =>
    `\n\n[Output truncated: showing the final ${lines} lines within the 50.0KB limit]`
  assert.equal(tailTruncate(''), '')
  assert.equal(tailTruncate(`${numbered(1, 2000)}\n`), `${numbered(1, 2000)}\n`)
  assert.equal(tailTruncate(numbered(1, 2001)), numbered(2, 2001) + note(2000))
  assert.equal(tailTruncate(wide(60)), wide(50) + note(50))
  assert.equal(tailTruncate('€'.repeat(30_000)), '€'.repeat(17_066) + note(1))
})
