/*
 * Puts the synchronous removal and the one in pieces through the same trees, each built anew on
 * the real disk. Awaiting the synchronous one does no harm, so one loop serves both, and
 * `remove.name` in the assertions tells which of them failed.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempDisposableSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { readTree } from '../../../tests/support/read-tree.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { removeTree, removeTreeInPieces } from './remove-tree.ts'

// A shell gives up where the path gets too long.
const NEST = "import os\nfor _ in range(1000): os.mkdir('folder'); os.chdir('folder')"

test('locked folders and odd names are removed, and nothing that a link leads to', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-odd-'))
  const outside = join(folder.path, 'outside')
  writeTree(outside, { kept: '' })
  for (const remove of [removeTree, removeTreeInPieces]) {
    const tree = join(folder.path, 'tree')
    // With the odd name and the link below, the tree directly holds 202 entries that aren't
    // folders: three full batches of 64 and a last one of 10.
    writeTree(tree, {
      'locked/inner/file': '',
      ...Object.fromEntries(Array.from({ length: 200 }, (_, n) => [n, ''])),
    })
    // The byte 0xe9 alone is not valid UTF-8, so `decodeName` turns it into U+DCE9, and
    // `encodePath` must restore it for the removal.
    writeFileSync(Buffer.concat([Buffer.from(`${tree}/caf`), Buffer.of(0xe9)]), '')
    symlinkSync(outside, join(tree, 'link'))
    // Mode 0 keeps the inner folder from being listed, and 0500 keeps the outer one from losing
    // entries.
    chmodSync(join(tree, 'locked/inner'), 0)
    chmodSync(join(tree, 'locked'), 0o500)
    const link = join(folder.path, 'link')
    symlinkSync(outside, link)
    // A link given as the path itself goes without its target, and a missing path is no error.
    for (const path of [tree, link, join(folder.path, 'missing')]) await remove(path)
    assert.deepEqual(readTree(folder.path), { 'outside/kept': '' }, remove.name)
  }
})

test('folders nested deeper than a path can be long are removed', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-deep-'))
  for (const remove of [removeTree, removeTreeInPieces]) {
    const nested = join(folder.path, 'nested')
    mkdirSync(nested)
    // 1,000 levels of `folder/` make about 7,000 bytes, beyond the 4,095 that Linux takes in one
    // path.
    execFileSync('python3', ['-c', NEST], { cwd: nested })
    await remove(nested)
    assert.equal(existsSync(nested), false, remove.name)
  }
})
