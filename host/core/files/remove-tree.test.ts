import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeTree, removeTreeInPieces } from './remove-tree.ts'

// A shell gives up where the path gets too long.
const NEST = "import os\nfor _ in range(1000): os.mkdir('folder'); os.chdir('folder')"

test('folders nested deeper than a path can be long are removed', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-deep-'))
  for (const remove of [removeTree, removeTreeInPieces]) {
    const nested = join(folder.path, 'nested')
    mkdirSync(nested)
    execFileSync('python3', ['-c', NEST], { cwd: nested })
    await remove(nested)
    assert.equal(existsSync(nested), false, remove.name)
  }
})
