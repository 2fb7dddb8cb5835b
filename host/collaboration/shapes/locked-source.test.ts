/*
 * Checks that a source can be listed and copied after its app has taken all permissions from its
 * files and folders. The tree is locked before each call, and the copy must have the same
 * inventory.
 */
import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { testAsOrdinaryUser } from '../../../platform/sandbox/testing/test-as-ordinary-user.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import { copyShapeSource, shapeSourceInventory } from './shape-files.ts'

// Root may read everything.
testAsOrdinaryUser(import.meta.filename)

test('an app that locks its files keeps nobody from sharing it', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-locked-'))
  t.after(() => removeTree(folder))
  const source = writeTree(join(folder, 'source'), { 'a.ts': 'one', 'inner/b.ts': 'two' })
  const lock = () => {
    // Contents come before their folder, and the source itself last: below a folder of mode 0
    // nothing can be reached.
    for (const name of ['a.ts', 'inner/b.ts', 'inner', '']) chmodSync(join(source, name), 0)
  }
  lock()
  const files = shapeSourceInventory(source)
  // Reaches `inner/b.ts` only because the inventory has opened the folders again.
  lock()
  copyShapeSource(source, join(folder, 'copy'))
  assert.equal(readFileSync(join(folder, 'copy/inner/b.ts'), 'utf8'), 'two')
  assert.deepEqual(shapeSourceInventory(join(folder, 'copy')), files)
})
