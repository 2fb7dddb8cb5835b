/*
 * Pins down which stored texts the ledger reader forgives and which it refuses, by writing each
 * one to the same temporary file and reading it back.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { readSystemPackageLedger } from './package-ledger.ts'

test('what is no ledger reads as an empty one, and a ledger of the wrong shape is refused', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-ledger-'))
  const path = join(folder.path, 'system-packages.json')
  // The file doesn't exist yet, so this is the ledger of an app that never had packages.
  const empty = readSystemPackageLedger(path)
  const read = (text: string) => {
    writeFileSync(path, text)
    return readSystemPackageLedger(path)
  }
  assert.deepEqual(empty.packages, [])
  // Broken JSON, no version and another version all read as empty; the last shows that `packages`
  // isn't even judged unless the version is 1.
  for (const text of ['{"version":', '{}', '{"version":2,"packages":7}']) assert.deepEqual(read(text), empty)
  const refused = {
    '[]': 'record is',
    '{"version":1,"approvals":[]}': 'record is',
    '{"version":1,"currentSnapshot":"here"}': 'record is',
    '{"version":1,"packages":{}}': 'packages are',
    '{"version":1,"packages":[{"name":"jq"}]}': 'text is',
  }
  for (const [text, what] of Object.entries(refused)) {
    assert.throws(() => read(text), { message: `System package ledger ${what} invalid` }, text)
  }
  // Every zero would be a fault of its own, so the size message proves that counting comes before
  // the schema.
  const overfull = JSON.stringify({ version: 1, packages: Array(2_000_000).fill(0) })
  assert.throws(() => read(overfull), { message: 'System package ledger is too large' })
})
