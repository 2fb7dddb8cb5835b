import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { writeTree } from '../tests/support/write-tree.ts'
import { placeStarterPackages } from './starter-packages.ts'

test('the packages that a new app is built with are packed also where npm is set to production', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starter-'))
  const devDependencies = { builder: 'file:builder' }
  const packages = {
    '': { devDependencies },
    builder: { version: '1.0.0', dev: true },
    'node_modules/builder': { resolved: 'builder', link: true },
  }
  writeTree(folder.path, {
    'template/package.json': JSON.stringify({ devDependencies }),
    'template/package-lock.json': JSON.stringify({ lockfileVersion: 3, packages }),
  })
  Object.assign(process.env, { NODE_ENV: 'production', XDG_CACHE_HOME: join(folder.path, 'cache') })
  const archive = join(folder.path, 'packages.tar.zst')
  await placeStarterPackages(join(folder.path, 'template'), archive)
  assert.match(execFileSync('tar', ['--list', `--file=${archive}`], { encoding: 'utf8' }), /^\.\/builder$/m)
})
