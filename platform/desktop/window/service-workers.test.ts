/*
 * Checks what retiring an origin's service workers does to an app in a frame, and what it leaves
 * alone. The test sends code over the bridge to the page, which posts it into the frame; the app
 * evaluates it and posts the result to its server, where it lands in `said`. The server writes the
 * current `version` into each page, so hearing 'old' after the change means that the page came
 * from the worker's cache.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { surroundings } from '../testing/test-surroundings.ts'

/** Answers from its cache, as an app does that is to work without internet, and plays a part of the server. */
const WORKER = `
  oninstall = (event) => event.waitUntil(caches.open('app').then((cache) => cache.addAll(['/'])).then(() => skipWaiting()))
  onactivate = (event) => event.waitUntil(clients.claim())
  onfetch = (event) => event.respondWith(event.request.url.endsWith('/played')
    ? new Response('played')
    : caches.match(event.request).then((kept) => kept ?? fetch(event.request)))`

test('after its workers are retired, the next page comes from the server, and the open one keeps its own', async (t) => {
  const around = surroundings(t)
  await around.openDisplay()
  let version = 'old'
  const said: string[] = []
  const app = await around.serve(async (request, response) => {
    if (request.method === 'POST') said.push((await request.toArray()).join(''))
    if (request.url === '/worker.js') response.setHeader('content-type', 'text/javascript').end(WORKER)
    else
      response.setHeader('content-type', 'text/html').end(`<script>
        const say = (text) => fetch('/say', { method: 'POST', body: text })
        onmessage = async ({ data }) => say(String(await eval(data)))
        say('${version}')
      </script>`)
  })
  const desktop = around.desktop()
  const window = await desktop.createMainWindow({
    ...{ width: 800, height: 600, title: 'window', backgroundColor: '#1d2021' },
    bridge: { name: 'quorlin', calls: {}, events: { onRun: 'run', onRestart: 'restart' } },
  })
  t.after(() => window.close())
  window.session.setRequestGuard((url) => url.startsWith(app.url))
  window.setNavigationGuard(({ url }) => url.startsWith(app.url))
  // A restart puts in a new frame, so the app is loaded afresh while the page around it stays.
  const page = `<!doctype html><body><script>
    const frame = () => document.body.replaceChildren(Object.assign(document.createElement('iframe'), { src: '${app.url}' }))
    quorlin.onRun((code) => frames[0].postMessage(code, '*'))
    quorlin.onRestart(frame)
    frame()
  </script>`
  // Each look empties the list, so an answer counts once: the second 'played' has to be said anew.
  // Anything said before the expected text is dropped with it.
  const hears = (text: string) => until(`the app says "${text}"`, () => said.splice(0).includes(text))
  const run = async (code: string, answer: string) => {
    window.sendEvent('run', code)
    await hears(answer)
  }
  await window.loadFile(around.write('page/index.html', page))
  await hears('old')
  const { origin } = new URL(app.url)

  await run(`caches.open('things').then((cache) => cache.put('/thing', new Response('kept')))`, 'undefined')
  // Without a registered worker this does nothing, so the cache that the app made by itself is
  // still there afterwards.
  await window.session.workers.retire(origin)
  await run(`caches.keys()`, 'things')
  assert.equal(window.session.workers.oldestOf(origin), null)

  await run(
    `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 'ready')`,
    'ready',
  )
  const registeredAt = window.session.workers.oldestOf(origin)
  // Catches a mix-up of units: seconds taken for milliseconds would give a time in January 1970.
  assert.ok(registeredAt && Math.abs(registeredAt - Date.now()) < 60_000, String(registeredAt))
  version = 'new'
  window.sendEvent('restart')
  await hears('old')
  // Only the worker answers '/played' with this word; the server would send its HTML. Hearing it
  // again after the retirement shows that the open page still has its worker.
  await run(`fetch('/played').then((answer) => answer.text())`, 'played')
  await window.session.workers.retire(origin)
  await run(`fetch('/played').then((answer) => answer.text())`, 'played')
  window.sendEvent('restart')
  await hears('new')
  // The app's own 'things' are gone as well, since all caches of the origin are cleared. The
  // prefix makes the empty list recognisable as an answer.
  await run(`caches.keys().then((names) => 'caches: ' + names)`, 'caches: ')
})
