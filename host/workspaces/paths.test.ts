/*
 * Checks the path functions against a real temporary folder, which the tests share and which is
 * removed after them. The one test first compares computed paths and refusals, then makes the
 * folders and looks at what is on disk.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import {
  assertUuid,
  ensureGlobalDirectories,
  ensureWorkspaceDirectories,
  globalPaths,
  workspacePaths,
} from './paths.ts'

const folder = mkdtempSync(join(tmpdir(), 'paths-'))
after(() => rmSync(folder, { recursive: true, force: true }))

const ID = '0a1b2c3d-0000-4000-8000-00000000000a'

test('an app lies in one folder, named by its id, which moves whole to the trash', () => {
  const paths = globalPaths(folder)
  assert.deepEqual(globalPaths(`${folder}/`), paths)
  assert.throws(() => globalPaths('data'), {
    code: 'INVALID_ARGUMENT',
    message: 'globalRoot must be absolute',
  })

  const active = workspacePaths(paths, ID.toUpperCase())
  const trashed = workspacePaths(paths, ID, { lifecycle: 'trash' })
  assert.equal(active.sourceDir, join(folder, 'workspaces', ID, 'source'))
  assert.equal(trashed.diagnosticsDbPath, join(folder, 'trash', ID, 'runtime-cache', 'diagnostics.sqlite'))
  // Every object inherits `constructor`, so a plain lookup would find a value for it. Only a check
  // of own keys refuses it.
  assert.throws(() => workspacePaths(paths, ID, { lifecycle: 'constructor' as 'trash' }), {
    code: 'INVALID_ARGUMENT',
  })
  // A way out of the folder, a trailing newline, version digits 0 and 9 just outside 1 to 8, a
  // variant digit of 7, and no text at all.
  for (const id of [
    '../x',
    `${ID}\n`,
    ID.replace('-4', '-0'),
    ID.replace('-4', '-9'),
    ID.replace('-8', '-7'),
    null,
  ]) {
    const refused = { code: 'INVALID_INPUT', message: 'local workspace ID must be an opaque UUID' }
    assert.throws(() => workspacePaths(paths, id as string), refused)
  }
  assert.throws(() => assertUuid(''), { message: 'workspace ID must be an opaque UUID' })

  ensureWorkspaceDirectories(workspacePaths(ensureGlobalDirectories(paths), ID))
  // The recursive listing also holds parents made on the way, such as `shapes`, so their mode is
  // checked too.
  const made = readdirSync(folder, { recursive: true }) as string[]
  for (const name of made) assert.equal(statSync(join(folder, name)).mode & 0o777, 0o700, name)
  assert.deepEqual(readdirSync(active.workspaceRoot).sort(), [
    'agent-sessions',
    'backups',
    'checkpoints',
    'mesh-state',
    'recovery',
    'runtime-cache',
    'shapes',
    'source',
  ])
})
