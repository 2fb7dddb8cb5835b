/*
 * Checks that a very deep chain of folders doesn't keep `lastSourceChange` from finding a newer
 * file beside it. All entries first get the same old time, so only the file touched afterwards can
 * give the answer.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempDisposableSync, readdirSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { lastSourceChange } from './source-signature.ts'

test('a folder that can’t be read hides no later change', () => {
  using source = mkdtempDisposableSync(join(tmpdir(), 'quorlin-last-change-'))
  writeTree(source.path, { 'src/page.js': '' })
  // Even root is refused what lies too deep.
  mkdirSync(join(source.path, ...Array<string>(18).fill('deep'.repeat(50))), { recursive: true })
  const paths = readdirSync(source.path, { recursive: true, encoding: 'utf8' })
  for (const path of ['', ...paths]) utimesSync(join(source.path, path), 1, 1)
  utimesSync(join(source.path, 'src/page.js'), 1, 2)
  // `utimesSync` takes seconds and the answer is in milliseconds, so 2 becomes 2000.
  assert.equal(lastSourceChange(source.path), 2000)
})
