/*
 * Checks starting, quitting, crashing and relaunching against real processes. `run` starts a
 * separate program where the application itself has to end, and the test follows its output and
 * exit status. The tests of a failing, hanging or closed browser create the desktop in their own
 * process instead, some with a shell script in place of `chromium`. Browser processes are
 * recognised by the data directory on their command line, which keeps those of other surroundings
 * out of the count.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { test } from 'node:test'
import { endOf, until } from '../../tests/support/until.ts'
import type { MainWindow } from './desktop.ts'
import { surroundings, type TestSurroundings } from './testing/test-surroundings.ts'

/** Runs a program that has a desktop, and collects what it says. */
function run(around: TestSurroundings, body: string): { child: ChildProcess; said: () => string[] } {
  // `body` is pasted in as source, so it can use `desktop`, `application`, `open` and top-level
  // `await`.
  const program = around.write(
    'program.mts',
    `import { createDesktop } from ${JSON.stringify(import.meta.resolve('./create-desktop.ts'))}
     const desktop = createDesktop({ name: 'quorlin', version: '1', packaged: true, resourcesDirectory: '/' })
     const { application } = desktop
     application.paths.data = ${JSON.stringify(around.path('data'))}
     const open = () => desktop.createMainWindow({
       width: 800, height: 600, title: 'T', backgroundColor: '#1d2021', bridge: { name: 'quorlin', calls: {}, events: {} },
     })
     ${body}`,
  )
  const child = spawn(process.execPath, [program], {
    env: around.environment,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  around.own(child)
  let text = ''
  child.stdout.on('data', (chunk) => {
    text += chunk
  })
  return { child, said: () => text.split('\n').filter(Boolean) }
}

/**
 * The exit code becomes text because `until` waits for a truthy value, which a plain 0 is not. A
 * child killed by a signal yields 'null'.
 */
const ended = (child: ChildProcess) =>
  until('the program ends', () => (child.exitCode ?? child.signalCode) !== null && String(child.exitCode))

function browsers(around: TestSurroundings): number {
  try {
    return execFileSync('pgrep', ['-f', `user-data-dir=${around.path('data')}`])
      .toString()
      .trim()
      .split('\n').length
  } catch {
    // `pgrep` exits with 1 when nothing matches, which makes `execFileSync` throw.
    return 0
  }
}

test('quitting asks first, closes the window, waits for the last work and ends with 0', async (t) => {
  const around = surroundings(t)
  await around.openDisplay()
  const { child, said } = run(
    around,
    `await application.whenReady()
     const window = await open()
     window.onClosed(({ crashed }) => { console.log(crashed ? 'crashed' : 'closed'); application.quit() })
     let asked = 0
     application.onBeforeQuit((event) => {
       console.log('before')
       if (asked++ > 0) return
       event.preventDefault()
       setTimeout(() => application.quit(), 10)
     })
     application.onWillQuit(async () => { await new Promise((done) => setTimeout(done, 10)); console.log('will') })
     application.quit()`,
  )
  assert.equal(await ended(child), '0')
  // The first `quit` is prevented and repeated after 10 ms, hence `before` twice. The `quit`
  // inside `onClosed` adds no third, since quitting has already begun, and `will` appears because
  // its 10 ms are well within the listeners' limit of 2 s.
  assert.deepEqual(said(), ['before', 'before', 'closed', 'will'])
})

test('the browser never outlives the application, however early or late that is killed', async (t) => {
  const around = surroundings(t)
  await around.openDisplay()
  // Each start follows at once on a death, with a browser of the one before that may still be ending.
  for (const moment of ['started', 'open', 'open']) {
    const { child, said } = run(
      around,
      `desktop.createOffscreenWindow({ width: 8, height: 8, backgroundColor: '#ffffff', muted: true }).catch(() => {})
       const opening = open()
       setTimeout(() => console.log('started'), 300)
       await opening
       console.log('open')`,
    )
    await until(moment, () => said().includes(moment), { signal: endOf(child) })
    await until('a browser', () => browsers(around) > 0, { signal: endOf(child) })
    // No handler of the application runs on SIGKILL, so the browser has to end without being told
    // to by it.
    child.kill('SIGKILL')
  }
  await until('no browser is left', () => browsers(around) === 0)
})

const WINDOW = {
  ...{ width: 800, height: 600, title: 'T', backgroundColor: '#1d2021' },
  bridge: { name: 'quorlin', calls: {}, events: {} },
}

test('a browser that ends at once fails the start, and one that never answers is ended after 30 s', async (t) => {
  const around = surroundings(t)
  around.tool('chromium', 'exit 127')
  await assert.rejects(around.desktop().createMainWindow(WINDOW), { code: 'BROWSER_FAILED' })

  const started = around.path('started')
  // Reading a FIFO waits for a writer, so `readFile` below returns only once the fake browser
  // runs. The launch sets its time limit in the same tick as the spawn, so the mocked timer exists
  // by then.
  execFileSync('mkfifo', [started])
  // The inner shell gets the browser's arguments, so `browsers` can find it; the closing `:` keeps
  // it from becoming `sleep` and losing them.
  around.tool('chromium', `sh -c 'echo > ${started}; sleep 600; :' child "$@"`)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const opening = around.desktop().createMainWindow(WINDOW)
  await readFile(started)
  t.mock.timers.tick(30_000)
  t.mock.timers.reset()
  await assert.rejects(opening, { code: 'BROWSER_FAILED', message: /did not answer/ })
  await until('nothing of it is left', () => browsers(around) === 0)
})

test('a browser that hangs while it opens its window is ended after a minute', async (t) => {
  const around = surroundings(t)
  const asked = around.path('asked')
  execFileSync('mkfifo', [asked])
  // Calls are numbered from 1, so this answers the connection's first one, `Browser.getVersion`.
  const version = JSON.stringify({ id: 1, result: { product: 'Chromium' } })
  // It tells its version, and takes one more question.
  around.tool('chromium', `printf '${version}\\0' >&4; head -zn 2 <&3 >${asked}; sleep 600; :`)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const opening = around.desktop().createOffscreenWindow({ ...WINDOW, muted: true })
  // Returns when `head` has copied two messages, each ended by NUL, so a question after the first
  // has been sent and stays unanswered.
  await readFile(asked)
  t.mock.timers.tick(60_000)
  t.mock.timers.reset()
  await assert.rejects(opening, { code: 'BROWSER_FAILED', message: /ended while it opened/ })
  await until('nothing of it is left', () => browsers(around) === 0)
})

test('a window that the person closes has not crashed, nor one whose hanging browser we kill', async (t) => {
  const around = surroundings(t)
  await around.openDisplay()
  const browserPid = () =>
    Number(execFileSync('pgrep', ['-of', `user-data-dir=${around.path('data')}`], { encoding: 'utf8' }))
  // `process.kill` returns true, so the second way goes on to `close` while the browser is stopped
  // and cannot act on it.
  const ways: ((window: MainWindow) => unknown)[] = [
    // As at the end of a session: the browser closes its windows and exits by itself.
    () => process.kill(browserPid(), 'SIGTERM'),
    (window) => process.kill(browserPid(), 'SIGSTOP') && window.close(),
  ]
  for (const end of ways) {
    const window = await around.desktop().createMainWindow(WINDOW)
    const closed = new Promise((resolve) => window.onClosed(resolve))
    await end(window)
    assert.deepEqual(await closed, { crashed: false })
    await until('no browser is left', () => browsers(around) === 0)
  }
})

test('a relaunch starts the application again once it has ended', async (t) => {
  const around = surroundings(t)
  // The second run inherits the first one's output pipe, so `said` hears both, although `child` is
  // only the first. `AGAIN` keeps the second from relaunching in turn.
  const { said } = run(
    around,
    `console.log(await application.requestSingleInstanceLock(null), process.env.AGAIN)
     if (!process.env.AGAIN) {
       process.env.AGAIN = 'again'
       application.relaunch()
       setTimeout(() => application.exit(3), 200)
     }`,
  )
  await until('the second run has the lock', () => said().length === 2)
  assert.deepEqual(said(), ['true undefined', 'true again'])
})

test('without a display or a browser it says so, and an error still reaches the console', async (t) => {
  const around = surroundings(t)
  // No display is opened, so `whenReady` fails before it looks for a browser. `console.error` is
  // redirected because `said` collects only standard output.
  const { child, said } = run(
    around,
    `await application.whenReady().catch((error) => console.log(error.code))
     console.error = (text) => console.log(text)
     await desktop.dialogs.errorBox('Title', 'message')`,
  )
  assert.equal(await ended(child), '0')
  assert.deepEqual(said(), ['NO_DISPLAY', 'Title: message'])
})
