/*
 * Packs the template's packages with a chosen npm first on the path, and checks that native parts
 * are either in the archive or reported as left out. Each test has a cache of its own, so no
 * earlier archive can answer for the npm under test.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { test } from 'node:test'
import { root } from './project-files.ts'
import { placeStarterPackages } from './starter-packages.ts'

/** Packs the packages of a new app with the programs in `programs` first, and without what was packed before. */
async function packWith(folder: string, programs: string): Promise<string> {
  // The change outlasts the test, but a later call puts its own folder in front.
  process.env.PATH = `${join(folder, programs)}${delimiter}${process.env.PATH}`
  process.env.XDG_CACHE_HOME = join(folder, 'cache')
  const archive = join(folder, 'packages.tar.zst')
  await placeStarterPackages(join(root, 'workspace-template'), archive)
  return archive
}

test('a new app gets all of its packages where npm is as old as Debian’s, and set to production', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starter-'))
  const old = [`node-linux-${process.arch}@18.20.4`, 'npm@9.2.0']
  execFileSync('npm', ['install', '--ignore-scripts', '--prefer-offline', ...old], { cwd: folder.path })
  // Under this setting npm leaves out development packages unless it is told to include them.
  process.env.NODE_ENV = 'production'
  const archive = await packWith(folder.path, 'node_modules/.bin')
  const packed = execFileSync('tar', ['--list', `--file=${archive}`], {
    encoding: 'utf8',
    maxBuffer: 2 ** 26,
  })
  const natives = ['@rolldown/binding', '@tailwindcss/oxide'].map(
    (name) => `${name}-linux-${process.arch}-gnu`,
  )
  // The line breaks on both sides make the whole entry match, not a copy nested in another
  // package.
  for (const name of ['vite', ...natives]) assert.ok(packed.includes(`\n./${name}/package.json\n`), name)
})

test('packages whose native parts npm has left out are not packed', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-starter-'))
  // Reports success with an empty folder, so the exit status alone wouldn't reveal the loss.
  writeFileSync(join(folder.path, 'npm'), '#!/bin/sh\nmkdir node_modules\n', { mode: 0o755 })
  await assert.rejects(packWith(folder.path, '.'), /left out .*@rolldown\/binding-linux-/)
  // No archive may stay in the cache, where a later run could take it for a good one.
  assert.deepEqual(readdirSync(join(folder.path, 'cache/quorlin/starter-packages')), ['lock'])
})
