/*
 * Drives one offscreen window against a page from a local server and checks size, input, request
 * tracking, guards and failure. The tests share `window` and the list `told`, in which the
 * listeners set up in `before` collect refused navigations, refused windows, cancelled downloads,
 * load failures and the end of the renderer. Their order matters: the last test kills the browser,
 * so nothing that needs a live window can follow it.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { after, before, describe, test } from 'node:test'
import { signalIfAlive } from '../../../tests/support/installation/processes.ts'
import { until } from '../../../tests/support/until.ts'
import type { OffscreenWindow } from '../desktop.ts'
import { TestSurroundings } from '../testing/test-surroundings.ts'

/**
 * The button covers x 100 to 180 and y 50 to 70, so the pointer test hits its centre at 140, 60.
 * The script stores a value in two ways for the last test to look for on the disk; `max-age` makes
 * the cookie more than a session cookie.
 */
const PAGE = `<!doctype html><title>app</title><body style="margin:0">
  <button style="position:absolute;left:100px;top:50px;width:80px;height:20px" onclick="clicked = event.isTrusted">b</button>
  <textarea autofocus></textarea>
  <script>localStorage.kept = 'yes'; document.cookie = 'kept=yes; max-age=9999'</script>`

describe('the offscreen window', () => {
  const around = new TestSurroundings()
  const told: unknown[] = []
  let window: OffscreenWindow
  let url: string

  before(async () => {
    const server = await around.serve((request, response) => {
      // Leaves the response open, so a request for this address stays pending for as long as its
      // page lives.
      if (request.url === '/never-answered') return
      response.setHeader('content-type', 'text/html').end(PAGE)
    })
    url = server.url
    const desktop = around.desktop()
    window = await desktop.createOffscreenWindow({
      width: 1024,
      height: 768,
      backgroundColor: '#ffffff',
      muted: true,
    })
    window.session.setRequestGuard((asked) => asked.startsWith(url))
    window.setNavigationGuard((navigation) => {
      const mayGo = navigation.url.startsWith(url)
      if (!mayGo) told.push(navigation)
      return mayGo
    })
    window.session.onDownloadCancelled((cancelled) => told.push(cancelled))
    window.onNewWindowRefused((request) => told.push(request))
    window.onLoadFailed(({ code }) => told.push(code))
    window.onRendererGone(({ reason }) => told.push(reason))
    await window.loadUrl(url)
  })

  after(async () => {
    // The window is undefined if `before` failed early. After the last test it is already
    // destroyed, and this returns at once.
    await window?.destroy()
    await around.close()
  })

  test('shows a page in its size, and runs scripts in it', async () => {
    assert.equal(window.url, url)
    assert.deepEqual(await window.runScript('Promise.resolve([innerWidth, innerHeight])'), [1024, 768])
    assert.equal(await window.runScript('void 0'), undefined)
    await assert.rejects(window.runScript('Promise.reject(new Error("no"))'), /no/)
    const png = await window.capturePng()
    // Bytes 1 to 3 of a PNG spell its name; width and height stand as big-endian numbers at
    // offsets 16 and 20.
    assert.deepEqual(
      [png.toString('latin1', 1, 4), png.readUInt32BE(16), png.readUInt32BE(20)],
      ['PNG', 1024, 768],
    )
  })

  test('takes pointer, keys and text as from a person', async () => {
    const at = { x: 140, y: 60 }
    for (const type of ['move', 'down', 'up'] as const) await window.sendMouse({ type, ...at })
    // The handler stores `event.isTrusted`, so a click made by a script would give false here.
    assert.equal(await window.runScript('clicked'), true)
    const text = () => window.runScript('document.querySelector("textarea").value')
    const press = async (key: string) => {
      await window.sendKey({ type: 'down', key })
      await window.sendKey({ type: 'up', key })
    }
    await window.runScript('document.querySelector("textarea").focus()')
    await window.insertText('grüße')
    // Enter adds the line break, Backspace takes the x away again, and then come + and A. The lone
    // + must count as a key although it also joins names, as in Shift+A.
    for (const key of ['Enter', 'x', 'Backspace', '+', 'Shift+A']) await press(key)
    await window.sendKey({ type: 'char', key: 'é' })
    assert.equal(await text(), 'grüße\n+Aé')
    await press('Control+a')
    await press('Delete')
    assert.equal(await text(), '')
    await assert.rejects(window.sendKey({ type: 'down', key: 'Nonsense' }), /no key/)
  })

  test('waits only for answers that the shown page can get', async () => {
    const idle = () => until('nothing is awaited', () => !window.fetching)
    await idle()
    // As Vite's client does while its server restarts.
    await window.runScript(`new Promise((resolve) => {
      const script = URL.createObjectURL(new Blob(['onconnect = ({ ports: [port] }) => port.postMessage(1)']))
      new SharedWorker(script).port.onmessage = resolve
    }).then(() => true)`)
    await idle()
    // `void` matters: `runScript` waits for a promise it is given, and this one would never
    // settle.
    await window.runScript('void fetch("/never-answered")')
    await until('the answer is awaited', () => window.fetching)
    // Loading anew replaces the document that was waiting, which must end the wait although no
    // answer ever came.
    await window.loadUrl(url)
    await idle()
  })

  test('stays where it was put', async () => {
    // The waits below compare exact lengths, so entries of earlier tests must go.
    told.length = 0
    await window.runScript('void open("https://example.com/new")')
    await until('the window is told', () => told.length === 1)
    await window.runScript('void (location.href = "https://example.com/away")')
    await until('the navigation is told', () => told.length === 2)
    await window.runScript(
      'Object.assign(document.createElement("a"), { href: "/x", download: "x" }).click()',
    )
    await until('all are told', () => told.length === 3)
    assert.deepEqual(told, [
      { url: 'https://example.com/new', opener: { url, isMainFrame: true } },
      { url: 'https://example.com/away', isMainFrame: true },
      `${url}x`,
    ])
    assert.equal(window.url, url)
  })

  test('tells of a load that fails and of a page that dies, and leaves nothing of a page behind', async () => {
    // Up to four characters may stand between key and value, whatever the storage format. `grep`
    // exits with 1 when it finds nothing, on which `execFileSync` would throw; `spawnSync` does
    // not.
    const search = spawnSync('grep', ['-rlE', 'kept.{0,4}yes', around.path('data')])
    assert.equal(search.stdout.toString(), '')
    told.length = 0
    await assert.rejects(window.loadUrl('http://127.0.0.1:9/'), { code: 'LOAD_FAILED' })
    assert.equal(told.length, 1)
    const processes = execFileSync('pgrep', ['-f', `user-data-dir=${around.path('data')}`]).toString()
    // A process may already have ended along with an earlier one when its turn comes.
    for (const pid of processes.trim().split('\n')) signalIfAlive(Number(pid), 'SIGKILL')
    await until('the end is told', () => told.length === 2)
    assert.deepEqual([told[1], window.destroyed], ['killed', true])
    await assert.rejects(window.runScript('1'), { code: 'WINDOW_CLOSED' })
    // Proves that the search above had files to look through, so its empty result means something.
    assert.ok(readdirSync(around.path('data')).length > 0)
  })
})
