/*
 * Runs the set-up as a child process in a temporary folder that holds just the sources it starts
 * from, and judges it by what it prints and leaves behind. One helper runs commands as an ordinary
 * user without a network, which needs root to arrange; the other runs the set-up as the current
 * user with a shell script in npm's place. Both hand out disposable objects, so `using` removes
 * the folder even when an assertion fails.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { makeOrdinaryUser } from '../../platform/sandbox/testing/ordinary-user.ts'
import { onlyAsRoot } from '../../tests/support/only-as-root.ts'
import { root } from '../project-files.ts'

const SOURCES = ['scripts', 'package.json', 'package-lock.json', '.npmrc']

/** A new clone, as far as its packages, and the person that it is for. */
function newClone() {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'first-start-'))
  const person = makeOrdinaryUser(folder.path)
  const clone = join(person.home, 'my quorlin')
  mkdirSync(clone)
  // Root makes these copies, so they aren't the person's until a test hands them over with chown.
  for (const name of SOURCES) cpSync(join(root, name), join(clone, name), { recursive: true })
  function run(...command: string[]): string {
    const { status, stderr } = spawnSync('unshare', ['--net', ...person.prefix, ...command], {
      cwd: clone,
      env: { PATH: process.env.PATH, HOME: person.home },
      encoding: 'utf8',
    })
    // Every command run here is expected to fail, and a set-up that succeeds fails the test.
    assert.equal(status, 1)
    return stderr
  }
  const setUp = (...nodeOptions: string[]) =>
    run(process.execPath, ...nodeOptions, 'scripts/setup.mjs', 'tools')
  return { clone, person, run, setUp, [Symbol.dispose]: () => folder.remove() }
}

test('a first start that can’t succeed says what helps, and nothing else', onlyAsRoot, () => {
  using computer = newClone()
  const { clone, person, run, setUp } = computer
  // Imported before the set-up, this makes its check read 16, which is below 18.
  const asNode16 = `data:text/javascript,Object.defineProperty(process,'versions',{value:{node:'16.20.2'}})`
  assert.match(setUp(`--import=${asNode16}`), /^Quorlin needs Node 18 or later .* Node 16\.20\.2\. .*\n$/)

  const advice = /^Some of Quorlin's files belong to another account.*\n {2}(sudo chown .*)\n$/
  const command = advice.exec(setUp())?.[1]
  // The folder's name has a blank, so the command works only with the quotes.
  assert.equal(command, `sudo chown -R $(id -u) '${clone}'`)
  // Without libatomic1 our Node fails so, and npm's scripts find it before the machine's.
  const programs = join(clone, 'node_modules', '.bin')
  mkdirSync(programs, { recursive: true })
  writeFileSync(join(programs, 'node'), '#!/bin/sh\nexit 127\n', { mode: 0o755 })
  // Comes after `node_modules` is made: a folder of root's in there would bring the chown advice
  // again instead of the network's failure.
  execFileSync('chown', ['-R', String(person.id), clone])
  assert.match(run('npm', 'run', 'connect'), /^There is no network, .* start again\.\n$/)
})

test('on a read-only disk the set-up blames no account', onlyAsRoot, () => {
  using computer = newClone()
  const { clone } = computer
  // The second `cd` enters the new mount, since the shell's working folder still lies on the
  // writable one beneath. `$0` and `$@` are the Node command that follows.
  const readOnly = 'mount --bind . . && mount -o remount,bind,ro "$PWD" && cd "$PWD" && exec "$0" "$@"'
  const words = ['--mount', 'sh', '-c', readOnly, process.execPath, 'scripts/setup.mjs', 'tools']
  const { stderr } = spawnSync('unshare', words, { cwd: clone, encoding: 'utf8' })
  assert.equal(stderr, `The disk is read-only. Make it writable, then start again:\n  ${clone}\n`)
})

/** Starts the set-up of a new clone, whose npm is a shell script. */
function setUpWith(npm: string) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'first-start-'))
  writeFileSync(join(folder.path, 'npm'), `#!/bin/sh\n${npm}\n`, { mode: 0o755 })
  for (const name of SOURCES) cpSync(join(root, name), join(folder.path, name), { recursive: true })
  const setUp = spawn(process.execPath, ['scripts/setup.mjs', 'tools'], {
    cwd: folder.path,
    env: { ...process.env, PATH: `${folder.path}:${process.env.PATH}` },
  })
  return { ...folder, setUp, [Symbol.dispose]: () => folder.remove() }
}

test('an interrupted set-up leaves no npm behind, which would undo the next one', {
  timeout: 30_000,
}, async () => {
  // With `exec` the sleep takes the shell's place, and so the kill signal meant for npm. A
  // surviving sleep would hold the output open for 60 seconds, past the limit of 30.
  using clone = setUpWith('echo waiting; exec sleep 60')
  let printed = ''
  for await (const words of clone.setUp.stdout.setEncoding('utf8')) {
    printed += words
    if (printed.includes('waiting')) clone.setUp.kill('SIGINT')
  }
  // The output has ended, and with it everyone who could write there.
  assert.match(printed, /waiting/)
})

test('an install that lacks our Node does not count as finished', async () => {
  // This npm succeeds at both the ping and the install, so the stamp is written before the missing
  // Node is noticed.
  using clone = setUpWith('mkdir -p node_modules')
  assert.match(
    await text(clone.setUp.stderr),
    /^Quorlin’s own Node could not be fetched\..* start again\.\n$/,
  )
  // Empty means that the stamp is gone again, so the next start installs anew.
  assert.deepEqual(readdirSync(join(clone.path, 'node_modules')), [])
})
