/*
 * Checks the sandbox home, its short alias, the loading of the library and the running of helpers
 * against real folders, links and child processes. The tests share one temporary root and give
 * their homes different names below it. Aliases lie outside that root, so they need a removal of
 * their own. The library stays loaded for the rest of the process, which is why one test goes
 * through its whole life in a fixed order.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { writeSandboxPackages } from '../../../platform/sandbox/package.ts'
import { setWatchdogPauseHook } from '../../core/native-addon.ts'
import { runProgram } from '../../core/run-program.ts'
import { resolveMicrosandboxAssets } from './sandbox-assets.ts'
import { leaveEarlierHome, prepareMsbHome, shortSandboxAlias } from './sandbox-home.ts'
import { configureMicrosandbox, importMicrosandboxSdk, microsandboxProcessEnv } from './sandbox-library.ts'

/**
 * Resolved at once because the tested code returns real paths; a temporary folder reached through
 * a link would spoil the comparisons.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'sbx-')))
// The loaded library has a helper start ahead, which writes into its package until the library ends it at the exit.
after(() => process.once('exit', () => rmSync(root, { recursive: true, force: true })))

test('a long home gets a short private way to it', (t) => {
  // Pads the path to exactly 40 bytes, the longest that needs no alias: a root of 15 characters
  // and a slash leave 24 letters. `longHome` has one byte more. The root must be short enough to
  // leave at least one letter.
  const home = join(root, 'a'.repeat(40 - root.length - 1))
  const longHome = `${home}a`
  for (const folder of [home, longHome]) mkdirSync(folder)
  assert.equal(shortSandboxAlias(home, {}, 'linux'), null)
  assert.equal(shortSandboxAlias(longHome, {}, 'win32'), null)

  const config = join(longHome, 'config.json')
  writeFileSync(config, JSON.stringify({ kept: true, paths: { cache: '/elsewhere', sandboxes: '/old' } }))
  const environment: NodeJS.ProcessEnv = {}
  const alias = shortSandboxAlias(longHome, environment, 'linux')!
  t.after(() => rmSync(alias, { recursive: true, force: true }))
  assert.match(alias, /^\/tmp\/quorlin-sbx-[0-9a-f]{12}$/)
  assert.equal(statSync(alias).mode & 0o777, 0o700)
  assert.equal(readlinkSync(join(alias, 'home')), longHome)
  assert.equal(environment.MSB_CONFIG_PATH, config)
  const { kept, home: configured, paths } = JSON.parse(readFileSync(config, 'utf8'))
  assert.deepEqual([kept, configured], [true, join(alias, 'home')])
  // The chosen `cache` stays, the absent `logs` is filled in below the home, and `sandboxes` gives
  // way to the alias although it was set.
  assert.deepEqual([paths.cache, paths.logs, paths.sandboxes], ['/elsewhere', join(longHome, 'logs'), alias])

  // The alias and its link exist already and are accepted, so this call gets as far as the broken
  // configuration, which it must report and not overwrite.
  writeFileSync(config, '{')
  assert.throws(() => shortSandboxAlias(longHome, {}, 'linux'), { code: 'RUNTIME_CONFIG_UNREADABLE' })
  // Whoever made the folder first must not lead the sandboxes elsewhere.
  rmSync(join(alias, 'home'))
  // An existing link is tolerated by the creation step, so it is the comparison of its target with
  // the home that has to refuse this one.
  symlinkSync(home, join(alias, 'home'))
  assert.throws(() => shortSandboxAlias(longHome, {}, 'linux'), { code: 'ASSETS_UNTRUSTED' })
  rmSync(alias, { recursive: true })
  // Now the alias itself is a link to a real folder of this user. It is refused because the link
  // is examined and not the folder behind it.
  symlinkSync(home, alias)
  assert.throws(() => shortSandboxAlias(longHome, {}, 'linux'), { code: 'ASSETS_UNTRUSTED' })
})

test('a home that was moved is used where it is now, apart from folders that somebody chose', (t) => {
  // The name alone has 40 letters, so the path passes the limit whatever the root is called.
  const earlier = join(root, 'c'.repeat(40))
  mkdirSync(earlier)
  writeFileSync(join(earlier, 'config.json'), JSON.stringify({ paths: { cache: '/elsewhere' } }))
  const alias = shortSandboxAlias(earlier, {}, 'linux')!
  t.after(() => rmSync(alias, { recursive: true, force: true }))
  const configured = (home: string) => JSON.parse(readFileSync(join(home, 'config.json'), 'utf8'))
  const before = configured(earlier)
  leaveEarlierHome(earlier)
  assert.deepEqual(configured(earlier), before)
  const home = join(root, 'moved')
  renameSync(earlier, home)
  // The configuration came along and still names the earlier folder. Its `secrets` path tells
  // which folder that was, and the alias derived from it matches the `home` entry. So `home`,
  // `sandboxes` and the default folders are dropped, and the chosen cache remains.
  leaveEarlierHome(home)
  assert.deepEqual(configured(home), { paths: { cache: '/elsewhere' } })
})

test('the short way to a long home goes with its process', () => {
  // Runs in a child process, since the alias goes in an exit handler. With `-e`, the first
  // argument after the script is `process.argv[1]`.
  const script = `
    const { shortSandboxAlias } = await import(process.argv[1])
    process.stdout.write(shortSandboxAlias(process.argv[2], {}))`
  const home = join(root, 'b'.repeat(40))
  mkdirSync(home)
  const module = join(import.meta.dirname, 'sandbox-home.ts')
  // Returns after the child has exited, so its handler has run by then. The output stays a Buffer,
  // which `existsSync` takes as a path.
  const alias = execFileSync(process.execPath, ['--input-type=module', '-e', script, module, home])
  assert.equal(existsSync(alias), false)
  assert.ok(existsSync(join(home, 'config.json')), 'the home went with it')
})

test('a home stays below its root', () => {
  const controlled = join(root, 'controlled')
  assert.equal(prepareMsbHome(join(controlled, 'home'), controlled), join(controlled, 'home'))
  symlinkSync(root, join(controlled, 'out'))
  // The first name begins with the root's own name, which a plain comparison of prefixes would let
  // pass. The second lies inside by name but leads to the folder above.
  for (const outside of [join(root, 'controlled-not'), join(controlled, 'out')]) {
    assert.throws(() => prepareMsbHome(outside, controlled), { code: 'ASSETS_UNTRUSTED' })
  }
})

test('the library is loaded once, with one home', async () => {
  // Has to come before the configuration below, as it shows that an import without one is refused.
  await assert.rejects(importMicrosandboxSdk(), { code: 'ASSETS_UNAVAILABLE' })
  await writeSandboxPackages(join(root, 'sandbox'))
  const assets = resolveMicrosandboxAssets({ trustedRoots: [root] })
  const env = { TEMP: '/t', SECRET: 'x' }
  const controlledRoot = join(root, 'r')
  const msbHome = join(controlledRoot, 'h')
  configureMicrosandbox({ assets, msbHome, controlledRoot })
  let pauses = 0
  setWatchdogPauseHook((step) => {
    pauses++
    return step()
  })
  const library = await importMicrosandboxSdk()
  assert.equal(await importMicrosandboxSdk(), library)
  // The second import gave the same object without another pause of the watchdog, so the loading
  // itself happened once.
  assert.equal(pauses, 1)
  // Repeating the same home after the import is accepted; a different one has to throw.
  configureMicrosandbox({ assets, msbHome, controlledRoot })
  const other = { assets, msbHome: join(controlledRoot, 'o'), controlledRoot }
  assert.throws(() => configureMicrosandbox(other), {
    message: 'Microsandbox was already imported with a different MSB_HOME',
  })

  const helperEnv = microsandboxProcessEnv({ assets, msbHome, baseEnv: env })
  // An exact count, so that a variable added to or lost from the helper's environment fails here.
  // `SECRET` must not be handed on.
  assert.equal(Object.keys(helperEnv).length, 12)
  assert.deepEqual([helperEnv.TMPDIR, helperEnv.TMP, helperEnv.SECRET], ['/t', '', undefined])
})

test('a helper that hangs is ended, one that is missing is told apart', async ({ mock }) => {
  const begun = join(root, 'begun')
  // Opening the pipe for writing blocks the shell until the test reads from it. The read therefore
  // ends after `echo` has written, and the clock is moved only then.
  execFileSync('mkfifo', [begun])
  // Just `setTimeout` is mocked: the 300 ms pass at the `tick`, while the child runs in real time.
  mock.timers.enable({ apis: ['setTimeout'] })
  // `exec` puts `sleep` in the place of the shell, so the signal reaches the sleeper itself and no
  // grandchild keeps the output open.
  const running = runProgram('/bin/sh', ['-c', 'echo begun; : > "$0"; exec sleep 600', begun], {
    timeoutMs: 300,
  })
  await readFile(begun)
  mock.timers.tick(300)
  const hanging = await running
  assert.deepEqual([hanging.status, hanging.stdout], [null, 'begun\n'])
  assert.equal(hanging.error?.message, 'spawn /bin/sh ETIMEDOUT')
  const missing = await runProgram(join(root, 'none'), [], { timeoutMs: 1000 })
  assert.deepEqual([missing.status, Reflect.get(missing.error!, 'code')], [null, 'ENOENT'])
  // A program that ran to its end has a status and no `error`, even with exit code 3; the two
  // cases above have an `error` and a null status.
  const failing = await runProgram('/bin/sh', ['-c', 'echo no >&2; exit 3'], { timeoutMs: 1000 })
  assert.deepEqual([failing.status, failing.stderr, failing.error], [3, 'no\n', undefined])
})
