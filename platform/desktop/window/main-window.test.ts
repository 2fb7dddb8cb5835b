/*
 * Drives a real main window on a display of its own and checks what the page, the host and the
 * person at the keyboard each get to see. The page evaluates code that arrives as a `run` event
 * and answers through the `say` call, so most checks are a round trip through the bridge. The
 * tests share one window, one page and the arrays of what was pressed and refused, so they depend
 * on their order: a title set in one is expected in later ones, and the window is killed near the
 * end.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, describe, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { signalIfAlive } from '../../../tests/support/installation/processes.ts'
import { until } from '../../../tests/support/until.ts'
import type { BridgeCallEvent, Desktop, MainWindow } from '../desktop.ts'
import { TestSurroundings } from '../testing/test-surroundings.ts'

/**
 * The page says `ready` only after it has subscribed with `onRun`, so whoever waits for that can
 * send code at once. The indirect `eval` runs in the global scope, which lets one piece of code
 * leave variables such as `heard` or `keys` for the next.
 */
const PAGE = `<!doctype html><title>the page's title</title><body style="background:#1d2021">
  <textarea autofocus></textarea>
  <script>
    const say = (name, value) => quorlin.say({ name, value })
    quorlin.onRun(async ({ id, code }) => {
      // The page runs what the test sends, and answers over the same bridge.
      const answer = await Promise.resolve().then(() => (0, eval)(code)).then((value) => ({ value }), (error) => ({ error: error.message }))
      quorlin.say({ id, ...answer })
    })
    quorlin.say({ id: 'ready' })
  </script>`

describe('the main window', () => {
  const around = new TestSurroundings()
  const pressed: string[] = []
  const refused: unknown[] = []
  // Filled by the `say` handler. Numbers are the ids of `inPage`; `start` and `ready` are what the
  // pages say on their own.
  const answers = new Map<unknown, { value?: unknown; error?: string }>()
  let desktop: Desktop
  let window: MainWindow
  let lastEvent: BridgeCallEvent
  let lastId = 0

  /** Runs code in the page as the page itself would. */
  async function inPage(code: string): Promise<unknown> {
    const id = ++lastId
    window.sendEvent('run', { id, code })
    // The whole answer is waited for and not its value, so an answer of `false` or `undefined`
    // ends the wait as well.
    const { value, error } = await until(`the page answers ${code}`, () => {
      assert.ok(!window.destroyed, 'the window has closed')
      return answers.get(id)
    })
    if (error) throw new Error(error)
    return value
  }

  // Sends input through the X server, as a person's keyboard and mouse would, and not through the
  // browser's protocol.
  const xdotool = (...parameters: string[]) =>
    execFileSync('xdotool', parameters, { env: around.environment })

  before(async () => {
    await around.openDisplay()
    desktop = around.desktop()
    await desktop.application.whenReady()
    // The menu has to be set before the window is created: the window reads the menu's keys once,
    // in its constructor.
    desktop.menu.set([
      { role: 'editMenu' },
      { id: 'help', label: 'Help', items: [{ id: 'bug', label: 'Report', run: () => pressed.push('bug') }] },
    ])
    // Keeps the latest event too, since its `frame` and `pageGone` tell which page has called.
    desktop.calls.handle('say', (event, argument) => {
      lastEvent = event
      const said = argument as { id: unknown; value?: unknown }
      answers.set(said.id, said)
    })
    desktop.calls.handle('echo', (_event, argument) => argument)
    desktop.calls.handle('fail', () => {
      throw new Error('the host knows why')
    })
    // The bridge also names `nobody`, for which no handler is registered, to see how such a call
    // ends.
    window = await desktop.createMainWindow({
      width: 1320,
      height: 860,
      title: 'My app',
      backgroundColor: '#1d2021',
      keys: [{ code: 'Backquote', control: true, pressed: ({ repeat }) => pressed.push(`zen ${repeat}`) }],
      bridge: {
        name: 'quorlin',
        calls: { say: 'say', echo: 'echo', fail: 'fail', nobody: 'nobody' },
        events: { onRun: 'run', onPing: 'ping' },
      },
    })
    window.onNewWindowRefused((request) => refused.push(request))
    // Refuses whatever it is asked about. The loads that the host itself starts below must succeed
    // all the same.
    window.setNavigationGuard(({ url, isMainFrame }) => {
      refused.push({ url, isMainFrame })
      return false
    })
    const startPage = 'data:text/html,<title>start</title><script>quorlin.say({ id: "start" })</script>'
    await window.loadUrl(startPage)
    await until('the first page speaks', () => answers.has('start'))
    // `loadUrl` puts a `data:` page through the page host, yet the event has to name the address
    // that was asked for.
    assert.deepEqual(lastEvent.frame, { url: startPage, isMainFrame: true })
    await window.loadFile(around.write('page/index.html', PAGE))
    await until('the page speaks', () => answers.has('ready'))
  })

  after(async () => {
    // The window is missing when `before` failed early, and already destroyed when the crash test
    // has run.
    if (window && !window.destroyed) await window.close()
    await around.close()
  })

  test('is an application of its own, in its size and under its title', async () => {
    const file = pathToFileURL(around.path('page', 'index.html')).href
    assert.equal(window.url, file)
    assert.deepEqual(lastEvent.frame, { url: file, isMainFrame: true })
    // The title is the one from the options, although the page's own `title` element says
    // something else.
    assert.deepEqual(await inPage('[innerWidth, innerHeight, document.title]'), [1320, 860, 'My app'])
    await inPage('document.title = "something else"')
    assert.equal(await inPage('document.title'), 'My app')
    // A document's title collapses runs of white space, so the two blanks are read back as one.
    window.setTitle('Renamed  twice')
    await until('the new title', async () => (await inPage('document.title')) === 'Renamed twice')
    assert.match(desktop.application.frameworkVersion, /^\w+\/\d+/)
    assert.match(desktop.application.engineVersion, /^\d+\.\d+/)
  })

  test('loads a page under the later of two titles that were set at once', async () => {
    // The entry of the page before would otherwise end the wait below at once.
    answers.delete('ready')
    for (const title of ['Shared app', 'Renamed']) window.setTitle(title)
    await window.loadFile(around.path('page', 'index.html'))
    await until('the page speaks', () => answers.has('ready'))
    assert.equal(await inPage('document.title'), 'Renamed')
  })

  test('has one bridge, whose calls carry one argument and keep absent what is absent', async (t) => {
    const complaints = t.mock.method(console, 'error', () => {})
    // Pairs of code for the page and the value it must give. The large ones carry 300,000
    // characters of two bytes each in UTF-8, and 50,000 objects. A handler that throws must not
    // pass its message to the page, and neither assignment nor `delete` may take the bridge away.
    const cases: [string, unknown][] = [
      ['Object.keys(quorlin)', ['say', 'echo', 'fail', 'nobody', 'onRun', 'onPing']],
      [
        'Object.getOwnPropertyNames(window).filter((name) => /quorlin|deliver|notice/i.test(name))',
        ['quorlin'],
      ],
      ['quorlin.echo({ a: 1, gone: undefined }, 2)', { a: 1 }],
      ['quorlin.echo().then((value) => value === undefined)', true],
      ['quorlin.echo(null)', null],
      ['quorlin.echo("é".repeat(3e5)).then((text) => text.length)', 3e5],
      [
        'quorlin.echo(Array(5e4).fill({ a: ["é"] })).then((list) => [list.length, list.at(-1)])',
        [5e4, { a: ['é'] }],
      ],
      ['quorlin.fail().catch((error) => error.message.includes("knows why"))', false],
      ['quorlin.nobody(1).catch(() => "rejected")', 'rejected'],
      ['quorlin.echo(() => {}).catch(() => "rejected")', 'rejected'],
      ['try { quorlin = 1 } catch {}; delete globalThis.quorlin; typeof quorlin.echo', 'function'],
    ]
    for (const [code, expected] of cases) assert.deepEqual(await inPage(code), expected, code)
    // In all the cases together the host logs one error, no more.
    assert.equal(complaints.mock.callCount(), 1)
  })

  test('sends events to each subscriber until it leaves', async () => {
    // The `void` keeps the unsubscribe function from being the result, since a function cannot
    // cross the bridge.
    await inPage(
      'heard = []; off = quorlin.onPing((p) => heard.push(["a", p])); void quorlin.onPing((p) => heard.push(["b", p]))',
    )
    window.sendEvent('ping', { x: 1 })
    // Leaving twice must not remove the other subscriber. The code itself travels as an event, so
    // the test relies on events arriving in the order in which they were sent.
    await inPage('off(); off()')
    window.sendEvent('ping')
    assert.deepEqual(await inPage('heard.map(([who, p]) => who + (p === undefined ? "-" : p.x))'), [
      'a1',
      'b1',
      'b-',
    ])
  })

  test('opens no other window and leaves its page for none', async () => {
    const opener = { url: window.url, isMainFrame: true }
    // Emptied in place, because the listeners set up in `before` hold this very array.
    refused.length = 0
    await inPage('window.open("https://example.com/a") === null')
    await inPage(
      'Object.assign(document.createElement("a"), { href: "https://example.com/b", target: "_blank" }).click()',
    )
    await until('both windows are refused', () => refused.length === 2)
    await inPage('void (location.href = "https://example.com/c")')
    await until('the last is refused', () => refused.length === 3)
    // The first two come from the new-window listener and name their opener; the third comes from
    // the navigation guard.
    assert.deepEqual(refused, [
      { url: 'https://example.com/a', opener },
      { url: 'https://example.com/b', opener },
      { url: 'https://example.com/c', isMainFrame: true },
    ])
    assert.equal(await inPage('document.title'), 'Renamed')
  })

  test('takes its keys before the page, and edits by menu', async () => {
    await inPage('keys = []; addEventListener("keydown", (event) => keys.push(event.key), true)')
    // The click puts the focus into the page. After that the page may see Control go down and the
    // `x`, but not the backquote, which belongs to the window.
    xdotool('mousemove', '60', '40', 'click', '1', 'key', 'ctrl+grave', 'x')
    await until('the page has the other key', async () => (await inPage('keys.join()')) === 'Control,x')
    assert.deepEqual(pressed, ['zen false'])
    xdotool('key', 'F10')
    await until('the menu is open', () => inPage('document.querySelector("[popover]") !== null'))
    xdotool('key', 'End', 'Return')
    await until('the menu ran its last item', () => pressed.includes('bug'))
    // Rejects, and so fails the test, if the page lacks the permission to write that each load
    // grants. The host then replaces the text, so the paste shows whose was the last.
    await inPage('navigator.clipboard.writeText("by the page")')
    await desktop.clipboard.writeText('copied ü')
    // Selecting first makes the paste replace whatever the typed key has left in the field.
    desktop.menu.run('selectAll')
    desktop.menu.run('paste')
    await until(
      'the text is there',
      async () => (await inPage('document.querySelector("textarea").value')) === 'copied ü',
    )
  })

  test('shows the page’s questions to the person and hands back the answer', async () => {
    for (const [status, answer] of [
      [0, true],
      [1, false],
    ] as const) {
      // Puts a script in the place of `zenity` that notes its arguments and ends with the given
      // status: 0 stands for OK, 1 for Cancel. The page is blocked until it ends, so the file is
      // complete once the answer is there.
      around.tool('zenity', `echo "$*" > ${around.path('asked')}; exit ${status}`)
      assert.equal(await inPage('confirm("Delete it?")'), answer)
    }
    assert.match(execFileSync('cat', [around.path('asked')]).toString(), /--question .*--text=Delete it\?/)
  })

  test('forgets what an origin has stored, but no cookie, which may be another port’s', async () => {
    const found = 'caches.keys().then((names) => [localStorage.length, names.length, document.cookie])'
    // The chained assignment stores the same text in `localStorage` and as a cookie. Cookies are
    // shared between the ports of a host, storage is not.
    await inPage('localStorage.kept = document.cookie = "kept=yes"; caches.open("kept").then(() => {})')
    assert.deepEqual(await inPage(found), [1, 1, 'kept=yes'])
    await window.session.deleteStorage(String(await inPage('origin')))
    assert.deepEqual(await inPage(found), [0, 0, 'kept=yes'])
  })

  test('knows whether people see it', async () => {
    assert.deepEqual([window.focused, window.visible, window.minimised], [true, true, false])
    await window.hide()
    assert.deepEqual([window.focused, window.visible], [false, false])
    await window.show()
    assert.equal(window.visible, true)
  })

  function killProcesses(pattern: string): void {
    // `pgrep` fails when nothing matches, and `execFileSync` then throws, so a kill that hits no
    // process fails the test. The patterns contain the test's own data directory, which spares
    // other browsers.
    const found = execFileSync('pgrep', ['-f', pattern]).toString().trim().split('\n')
    for (const pid of found) signalIfAlive(Number(pid), 'SIGKILL')
  }
  const killPage = () => killProcesses(`type=renderer.*${around.path('data')}`)

  /** Has another page take the place of this one, whose calls must end before the first call of that. */
  async function replacePage(replace: () => unknown): Promise<void> {
    // Any call will do: it makes `lastEvent` belong to the page that is about to go.
    await inPage('0')
    const { pageGone } = lastEvent
    assert.equal(pageGone.aborted, false)
    answers.delete('ready')
    let goneInTime = false
    pageGone.addEventListener('abort', () => {
      // True only if the signal comes before the next page has spoken.
      goneInTime = !answers.has('ready')
    })
    await replace()
    await until('the next page', () => answers.has('ready'))
    await inPage('0')
    assert.deepEqual([goneInTime, lastEvent.pageGone.aborted], [true, false])
  }

  test('tells whoever answers a call when its page is gone', () => replacePage(() => window.reload()))

  test('comes back after its page has crashed, and says when it is gone', async () => {
    // Nothing here reloads the page; the window has to do so on its own.
    await replacePage(killPage)
    assert.equal(await inPage('document.title'), 'Renamed')

    const closed: unknown[] = []
    window.onClosed((end) => closed.push(end))
    // Left unawaited, so that the browser ends in the middle of the load, which must reject and
    // not hang.
    const unanswered = window.reload()
    killProcesses(`user-data-dir=${around.path('data')}`)
    await assert.rejects(unanswered, { code: 'WINDOW_CLOSED' })
    assert.deepEqual([closed, window.destroyed, window.focused], [[{ crashed: true }], true, false])
    // Sending to a destroyed window must be a quiet no-op and not throw.
    window.sendEvent('ping')
  })

  test('has crashed when its page does so again at once', async () => {
    const bridge = { name: 'quorlin', calls: {}, events: {} }
    const options = { width: 800, height: 600, title: 'Again', backgroundColor: '#1d2021', bridge }
    const next = await desktop.createMainWindow(options)
    const closed: unknown[] = []
    next.onClosed((end) => closed.push(end))
    await next.loadUrl('data:text/html,<title>loaded</title>')
    let loads = 0
    // Added after the first load, so a count of 1 means that the page has come back from its
    // crash.
    next.onFinishedLoading(() => loads++)
    killPage()
    await until('the page is back', () => loads === 1)
    // The second crash follows well within the window's pause of ten seconds, so the window gives
    // up. It closes itself then, and still has to report a crash.
    killPage()
    await until('the end', () => closed.length > 0)
    assert.deepEqual(closed, [{ crashed: true }])
  })
})
