/*
 * Starts the application as a real child process on a virtual display and judges it from outside,
 * by its output, its exit code and the dialogs it tries to show. `before` starts the display and
 * writes a page and a fake `zenity` into a temporary folder; `run` then starts one child there.
 * The tests share that folder, its data root and the file `shown`, so a test must clear or create
 * what it relies on.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { onlyAsRoot } from '../../../tests/support/only-as-root.ts'
import { endOf } from '../../../tests/support/until.ts'

const folder = mkdtempSync(join(tmpdir(), 'launch-'))
let display: ChildProcess
let environment: NodeJS.ProcessEnv

// The page tells what it sees through a channel that the script below serves.
const PAGE = `<!doctype html><script>
  quorlin.models().then(() => 'answered', () => 'rejected').then((unserved) =>
    quorlin.prompt({ text: JSON.stringify({ methods: Object.keys(quorlin).length, unserved }) }))
</script>`

/**
 * The child gets this text through `--eval` and runs in another folder, so each import is written
 * as a full address. Services are scripted, and `prompt` is the one channel handled here: it
 * prints what the page sends. The page's call to `models` has no handler and is expected to be
 * rejected.
 */
const SCRIPT = `
  import { createDesktop } from ${JSON.stringify(import.meta.resolve('../../../platform/desktop/create-desktop.ts'))}
  import { launch } from ${JSON.stringify(import.meta.resolve('./launch.ts'))}
  import { locate } from ${JSON.stringify(import.meta.resolve('./locations.ts'))}
  import { start } from ${JSON.stringify(import.meta.resolve('./start.ts'))}
  import { scriptedServices } from ${JSON.stringify(import.meta.resolve('../testing/scripted-services.ts'))}

  const locations = locate(${JSON.stringify(join(folder, 'host', 'main.mjs'))})
  const desktop = createDesktop({ name: 'Quorlin', version: '1', packaged: true, resourcesDirectory: locations.resources })
  await launch(desktop, locations, async () => (options) => start(options, { buildServices: ({ appIpc }) => {
    appIpc.handle('prompt', (_event, { text }) => console.log(text))
    return scriptedServices()
  } }))`

/** `prefix` is a command that runs the one after it. */
function run(changes: NodeJS.ProcessEnv = {}, prefix: string[] = []): ChildProcess {
  // The first word of the prefix becomes the program; without a prefix it is Node itself.
  const [program, ...words] = [...prefix, process.execPath, '--input-type=module', '--eval', SCRIPT]
  // `root` is relative and the child runs in `folder`, so its data root is `folder/root`.
  // `changes` comes last and can replace it.
  return spawn(program!, words, {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...environment, QUORLIN_DATA_DIR: 'root', ...changes },
  })
}

before(async () => {
  // With `-displayfd 3` the server picks a free display number and writes it to descriptor 3, the
  // fourth entry of `stdio`. Waiting for that number also waits until the server is ready.
  display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(display.stdio[3]!, 'data')
  mkdirSync(join(folder, 'shell', 'dist'), { recursive: true })
  writeFileSync(join(folder, 'shell', 'dist', 'index.html'), PAGE)
  // Stands in for the person's dialogs: it notes what it was to show, and closes.
  mkdirSync(join(folder, 'bin'))
  // `PATH` below begins with this folder, so the script is found before an installed `zenity`. It
  // appends, so texts pile up until `shown` is deleted.
  writeFileSync(join(folder, 'bin', 'zenity'), `#!/bin/sh\necho "$@" >> '${folder}/shown'\nexit 1\n`, {
    mode: 0o755,
  })
  environment = {
    ...process.env,
    DISPLAY: `:${String(number).trim()}`,
    PATH: `${join(folder, 'bin')}${delimiter}${process.env.PATH}`,
  }
})

after(async () => {
  display.kill()
  // The server must be gone before its folder is deleted and the run ends.
  await once(display, 'exit')
  rmSync(folder, { recursive: true, force: true })
})

test('a real window opens once for each data root and ends with a signal', async (t) => {
  const first = run()
  // Ends the child even when an assertion below fails; otherwise it would outlive the test.
  t.after(() => first.kill('SIGKILL'))
  const [line] = await once(first.stdout!, 'data', { signal: endOf(first) })
  // The line has gone from the page through the channel to the child's output, so it proves that
  // the window works. 124 is the number of methods that the page sees on `quorlin`, and changes
  // when one is added or removed.
  assert.deepEqual(JSON.parse(line), { methods: 124, unserved: 'rejected' })
  assert.ok(existsSync(join(folder, 'root')))
  // A second start on the same root ends by itself with status 0, and the first must still be
  // running: its exit code is null.
  assert.deepEqual(await once(run(), 'exit'), [0, null])
  assert.equal(first.exitCode, null)
  first.kill('SIGTERM')
  // Status 0 with no signal means that the child handled SIGTERM and quit in order. Killed by it,
  // the pair would be null and SIGTERM.
  assert.deepEqual(await once(first, 'exit'), [0, null])
})

test('what is wrong before any window can open is said in a box', async () => {
  // 70000 is above 65535, the highest port there is.
  assert.deepEqual(await once(run({ QUORLIN_SHELL_DEV_PORT: '70000' }), 'exit'), [1, null])
  assert.match(readFileSync(join(folder, 'shown'), 'utf8'), /Quorlin could not start.*QUORLIN_SHELL_DEV_PORT/)
})

test('a data root that can’t be used is named, with what to do', onlyAsRoot, async () => {
  // The shell takes the first word after its script as `$0` and the rest as `$@`, so `exec` turns
  // it into the program that `run` adds. The mount lives in the child's own namespace, and the
  // folder stays writable for the test. If the set-up fails, `&&` keeps the program from starting.
  const inNamespace = (setUp: string) => ['unshare', '--mount', 'sh', '-c', `${setUp} && exec "$0" "$@"`]
  // Root may write in spite of file modes. Without this capability the mode 0o500 of `closed`
  // holds for the child too.
  const asOwnerOnly = ['setpriv', '--bounding-set=-dac_override']
  const readOnly = inNamespace('mount --bind root root && mount -o remount,bind,ro root')
  mkdirSync(join(folder, 'root'), { recursive: true })
  mkdirSync(join(folder, 'closed'), { mode: 0o500 })
  writeFileSync(join(folder, 'file'), '')
  // The place told is where the first write fails. `root` and `closed` exist, so creating them
  // succeeds and the failure comes at `desktop` inside; `root/new` and `file/data` can't be
  // created at all.
  const cases: [root: string, prefix: string[], told: string, place: string][] = [
    ['root', readOnly, 'The disk is read-only. Make it writable', 'root/desktop'],
    ['root/new', readOnly, 'The disk is read-only. Make it writable', 'root/new'],
    ['closed', asOwnerOnly, 'Quorlin has no permission to use a file or folder. Allow', 'closed/desktop'],
    ['file/data', [], 'A file is in the way of Quorlin’s folder. Move it', 'file/data'],
  ]
  for (const [root, prefix, told, place] of cases) {
    // Otherwise the text of an earlier case could satisfy this one.
    rmSync(join(folder, 'shown'), { force: true })
    assert.deepEqual(await once(run({ QUORLIN_DATA_DIR: root }, prefix), 'exit'), [1, null])
    const shown = readFileSync(join(folder, 'shown'), 'utf8')
    assert.ok(shown.includes(`${told} `) && shown.includes(`\n\n${join(folder, place)} `), shown)
  }
})
