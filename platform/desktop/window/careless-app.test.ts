/*
 * Runs a misbehaving app in a frame of a real window and checks that the person and the page
 * around it stay in control. Code goes by the "run" event to the page, which posts it to the
 * frame, where it is evaluated; the app answers by requests to the test's server, the page through
 * the bridge, and both land in `said`. The tests share one window and run in order, so a test that
 * hangs or ends the app has to hear a new one load before the next begins.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { connectToBrowser, openDebuggingPort } from '../../../tests/support/installation/window-connection.ts'
import { until } from '../../../tests/support/until.ts'
import type { MainWindow } from '../desktop.ts'
import { TestSurroundings } from '../testing/test-surroundings.ts'

/** Frames the app, passes code on to it, and makes a new frame when told to, as the real page does at a restart. */
const page = (appUrl: string) => `<!doctype html><body><script>
  const frame = () => {
    const element = Object.assign(document.createElement('iframe'), { src: '${appUrl}' })
    element.sandbox = 'allow-scripts allow-same-origin allow-forms'
    element.onerror = frame
    element.onabort = () => quorlin.say('ended')
    document.body.replaceChildren(element)
  }
  quorlin.onRun((code) => frames[0].postMessage(code, '*'))
  quorlin.onRestart(frame)
  onfocus = () => quorlin.say('focus')
  onkeydown = ({ key }) => quorlin.say('page: ' + key)
  const stall = (milliseconds) => { for (const end = performance.now() + milliseconds; performance.now() < end; ); }
  onmessage = () => stall(0.1)
  quorlin.onStall((milliseconds) => { stall(milliseconds); quorlin.say('the page is back') })
  quorlin.onAsk(() => { confirm('Sure?'); quorlin.say('the page is back') })
  frame()
</script>`

/**
 * `say` uses a synchronous request, so the text is delivered even if the very next statement never
 * returns, and the app stands still for as long as the server holds back its answer.
 */
const APP = `<!doctype html><body><script>
  const say = (text) => {
    const request = new XMLHttpRequest()
    request.open('POST', '/say', false)
    request.send(text)
  }
  onmessage = ({ data }) => eval(data)
  onload = () => say('loaded')
</script>`

const around = new TestSurroundings()
const said: string[] = []
const refused: string[] = []
const busy = Promise.withResolvers<void>()
let window: MainWindow

/**
 * Each look empties `said`, including texts other than the one awaited. Two texts that may arrive
 * together can't be awaited one after the other.
 */
const hear = (text: string) => until(`the app says "${text}"`, () => said.splice(0).includes(text))

before(async () => {
  await around.openDisplay()
  const app = await around.serve(async (request, response) => {
    if (request.url === '/say') said.push((await request.toArray()).join(''))
    // Leaves the app blocked inside `say('wait')` until `busy` is resolved. The look at the last
    // entry follows the push without an `await` between, so no other request can slip in.
    if (request.url === '/say' && said.at(-1) === 'wait') await busy.promise
    if (request.url === '/worker.js') response.setHeader('content-type', 'text/javascript').end('')
    else response.setHeader('content-type', 'text/html').end(APP)
  })
  openDebuggingPort(around)
  const desktop = around.desktop()
  // Brings Control+R, which the tests below press to reload.
  desktop.menu.set([{ role: 'viewMenu' }])
  desktop.calls.handle('say', (_event, text) => said.push(text as string))
  window = await desktop.createMainWindow({
    ...{ width: 800, height: 600, title: 'window', backgroundColor: '#1d2021' },
    bridge: {
      name: 'quorlin',
      calls: { say: 'say' },
      events: { onRun: 'run', onRestart: 'restart', onStall: 'stall', onAsk: 'ask' },
    },
  })
  window.session.setRequestGuard((url) => url.startsWith(app.url))
  // `push` returns the new length, which is at least 1, so the comparison is false: the address is
  // noted and the navigation refused.
  window.setNavigationGuard(({ url }) => url.startsWith(app.url) || refused.push(url) < 0)
  await window.loadFile(around.write('page/index.html', page(app.url)))
  await hear('loaded')
})

after(async () => {
  await window?.close()
  await around.close()
})

test('a navigation to a scheme that the frame cannot show is reported, and the app stays', async () => {
  // Each key is the exact address that the guard should be told, and each value the code that
  // makes the app go there.
  const ways = {
    'mailto:a@example.com': (url: string) =>
      `document.body.appendChild(Object.assign(document.createElement('a'), { href: '${url}' })).click()`,
    'tel:123': (url: string) => `location = '${url}'`,
    'data:text/html,away': (url: string) => `location.replace('${url}')`,
    'mailto:form@example.com?': (url: string) =>
      `document.body.appendChild(Object.assign(document.createElement('form'), { action: '${url}', method: 'get' })).submit()`,
  }
  for (const [url, go] of Object.entries(ways)) {
    // The delayed text shows that the app's scripts still run 200 ms after the attempt, so its
    // document was not replaced.
    window.sendEvent('run', `${go(url)}; setTimeout(say, 200, 'still here')`)
    await until(`${url} is reported`, () => refused.length > 0)
    await hear('still here')
    assert.deepEqual(refused.splice(0), [url])
  }
})

const xdotool = (...parameters: string[]) => execFileSync('xdotool', parameters, { env: around.environment })

test('an app can’t take the keys that the person types into the page', async () => {
  // A frame without a size is 300 by 150 pixels, so this click lands on the page beside it, while
  // 100, 100 in later tests lands in the app.
  xdotool('mousemove', '700', '500', 'click', '1')
  window.sendEvent('run', `const taking = setInterval(focus, 10); setTimeout(() => say('tried'), 300)`)
  await hear('tried')
  xdotool('key', 'k')
  await hear('page: k')
  window.sendEvent('run', 'clearInterval(taking)')
})

/** With the keyboard focus in the app, as after a click on a button whose handler never returns. */
async function hangWithFocus(code: string): Promise<void> {
  // 'clicked' is said before `code` runs, because nothing can be heard from the app once it hangs.
  window.sendEvent('run', `onclick = () => { say('clicked'); ${code} }; say('ready')`)
  await hear('ready')
  await until('the click arrives', () => {
    xdotool('mousemove', '100', '100', 'click', '1')
    // Looks without emptying, unlike `hear`, since the order of 'clicked' and 'focus' is compared
    // next.
    return said.includes('clicked')
  })
  await until('the page takes the focus', () => said.lastIndexOf('focus') > said.indexOf('clicked'))
  // Drops what was said so far, so that a later `hear` can only be met by something new.
  said.length = 0
}

// The listeners make Chromium wait for the frame, and the service worker keeps its process alive.
const ENDLESS_LOOP = `
  onbeforeunload = onpagehide = () => {}
  navigator.serviceWorker.register('/worker.js').then(() => setInterval(() => { for (;;); }))`

test('the reload key works while the app is in an endless loop', async () => {
  await hangWithFocus(ENDLESS_LOOP)
  xdotool('key', 'ctrl+r')
  await hear('loaded')
})

test('a new frame at the same address gets out of an endless loop', async () => {
  await hangWithFocus(ENDLESS_LOOP)
  window.sendEvent('restart')
  await hear('loaded')
})

test('an app that was only busy goes on, and gets the focus back', async () => {
  // Removing `onclick` keeps repeated clicks that queue up meanwhile from starting the wait again.
  await hangWithFocus(`onclick = null; onkeydown = ({ key }) => say(key); say('wait')`)
  busy.resolve()
  await until('a key reaches the app', () => {
    xdotool('key', 'k')
    // Only the app says a bare 'k'. A key that still went to the page would be heard as 'page: k',
    // so the press is repeated until the focus is back.
    return said.includes('k')
  })
})

test('the window’s keys work also in an app that has written its page anew', async () => {
  // `document.open()` removes the listeners on the document and its window, which the reload key
  // has to survive.
  window.sendEvent(
    'run',
    `document.open(); document.write('<h1>Anew</h1>'); document.close(); say('written')`,
  )
  await hear('written')
  xdotool('mousemove', '100', '100', 'click', '1', 'key', 'ctrl+r')
  await hear('loaded')
})

test('an app that floods the window is ended, and can be opened again', async () => {
  // The page spends 0.1 ms on each message, so one round of 2000 costs it about 200 ms and it
  // falls ever further behind.
  window.sendEvent('run', `setInterval(() => { for (let i = 0; i < 2000; i++) parent.postMessage(i, '*') })`)
  await hear('ended')
  window.sendEvent('restart')
  await hear('loaded')
})

test('an app stays while the page is slow by itself, or waits for the person', async () => {
  // Longer than the 2000 ms of silence that FloodGuard allows, but the browser's own process has
  // little to do meanwhile, so the app must not be blamed.
  window.sendEvent('stall', 4000)
  await hear('the page is back')
  around.tool('zenity', 'sleep 4')
  // Keeps the browser busy while the page waits in `confirm`, so that only the open question tells
  // this apart from a flood.
  window.sendEvent('run', `setInterval(() => fetch('/'), 5)`)
  window.sendEvent('ask')
  await hear('the page is back')
  window.sendEvent('run', `say('still here')`)
  await hear('still here')
})

test('the page hears that its app has crashed, and can open it again', async () => {
  const browser = await connectToBrowser(around.path('data', 'browser'))
  const [page] = browser!.contexts()[0]!.pages()
  // The first frame is the page itself, the second the app.
  const app = await until('the app', () => page!.frames()[1])
  const protocol = await page!.context().newCDPSession(app)
  // Its answer never comes.
  protocol.send('Page.crash').catch(() => {})
  // No 'restart' is sent here: the page's `onerror` handler makes the new frame by itself.
  await hear('loaded')
  await browser!.close()
})
