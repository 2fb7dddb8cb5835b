/*
 * Checks how packages are found missing, installed and checked again, with shell scripts in place
 * of the program and of apt. Their shared `version` file is what an install changes, so the second
 * look sees its result.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { installSystemPackages } from './system-packages.mjs'

const wanted = [{ name: 'bubblewrap', programs: ['bwrap'], oldest: [0, 8] }]

/** A search path with a `bwrap` of one version, and an `apt-get` whose install brings another. */
function machine(installed, offered) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-setup-'))
  const script = (name, text) =>
    writeFileSync(join(folder.path, name), `#!/bin/sh\ncd ${folder.path}\n${text}\n`, { mode: 0o755 })
  writeFileSync(join(folder.path, 'version'), `${installed}\n`)
  script('bwrap', 'read version <version; echo "bubblewrap $version"')
  // Any call but `update` counts as the install and puts the offered version in place.
  script('apt-get', `echo $1 >>calls; [ $1 = update ] || echo ${offered} >version`)
  // Replaces the whole path, so the machine's own bwrap can't be found; the scripts manage with
  // the shell's built-ins.
  process.env.PATH = folder.path
  return { ...folder, calls: () => readFileSync(join(folder.path, 'calls'), 'utf8') }
}

test('a program that is new enough is left alone', () => {
  // Compared as numbers, 12 is above 8; as text it would come first.
  using _ = machine('0.12.0')
  assert.equal(installSystemPackages(wanted, true), false)
})

test('one that is too old is installed from refreshed lists', () => {
  using old = machine('0.4.1', '0.8.0')
  assert.equal(installSystemPackages(wanted, true), true)
  assert.equal(old.calls(), 'update\ninstall\n')
})

test('an ordinary user gets the line to run, and a system with nothing newer is named', () => {
  // The install succeeds but leaves 0.4.1, so only the second look can fail.
  using _ = machine('0.4.1', '0.4.1')
  assert.throws(() => installSystemPackages(wanted, false), /sudo apt-get update && .* bubblewrap$/)
  assert.throws(() => installSystemPackages(wanted, true), /bubblewrap \(0\.8 or later\)/)
})
