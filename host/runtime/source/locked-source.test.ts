/*
 * Takes all permissions from an app's files and folders, as an ordinary user, before a Recovery
 * copy and again before a checkpoint restore. Both must reach the contents all the same.
 */
import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { testAsOrdinaryUser } from '../../../platform/sandbox/testing/test-as-ordinary-user.ts'
import { writeTree } from '../../../tests/support/write-tree.ts'
import { removeTree } from '../../core/files/remove-tree.ts'
import { createCheckpoint, restoreCheckpoint } from './checkpoints.ts'
import { copyRecoverySource } from './recovery-source.ts'

// Root may read everything.
testAsOrdinaryUser(import.meta.filename)

test('an app that locks its files keeps nobody from saving it, or from going back', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quorlin-locked-'))
  t.after(() => removeTree(folder))
  const [source, checkpoints] = [join(folder, 'source'), join(folder, 'checkpoints')]
  writeTree(source, { 'a.ts': 'one', 'inner/b.ts': 'one' })
  createCheckpoint(source, checkpoints)
  writeTree(source, { 'a.ts': 'two', 'inner/b.ts': 'two', 'dist/c.js': 'two' })
  // `inner/b.ts` comes before `inner`, because nobody but root reaches a file through a folder of
  // mode 0. The second call works only if the copy has left `inner` passable.
  const lock = () => {
    for (const name of ['a.ts', 'inner/b.ts', 'inner', 'dist']) chmodSync(join(source, name), 0)
  }
  lock()
  copyRecoverySource(source, join(folder, 'point'))
  assert.equal(readFileSync(join(folder, 'point/inner/b.ts'), 'utf8'), 'two')
  lock()
  restoreCheckpoint(source, checkpoints, 'checkpoint-000001')
  assert.equal(readFileSync(join(source, 'inner/b.ts'), 'utf8'), 'one')
  // The restore first saves the source it replaces as a checkpoint of its own, locked files
  // included.
  assert.equal(readFileSync(join(checkpoints, 'checkpoint-000002/project/inner/b.ts'), 'utf8'), 'two')
})
