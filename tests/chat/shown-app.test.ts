/*
 * Plays a chat in a real window against a scripted model and checks, after each change to an app,
 * that three views agree: the open pane, the pane of a reloaded window, and the assistant's own
 * preview. Both tests hand their turns to play(), which runs them in order in one chat, so each
 * turn builds on the files that earlier turns wrote. The tests differ in what could bring back an
 * old copy: a service worker with its own cache in the first, an HTTP lifetime of one hour in the
 * second.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ReplyPart } from '../stand-ins/model/model-protocol.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow } from './chat-window.ts'

const world = await enterClosedWorld()

const write = (path: string, content: string) => ({ tool: 'write', args: { path, content } })

/** Answers from its cache, and keeps whatever it fetches: so an app works without internet. */
const WORKER = `
oninstall = () => skipWaiting()
onactivate = (event) => event.waitUntil(clients.claim())
onfetch = (event) => event.respondWith(caches.match(event.request).then((kept) => kept ?? keep(event.request)))
async function keep(request) {
  const answer = await fetch(request)
  if (answer.ok && request.method === 'GET') (await caches.open('app')).put(request, answer.clone())
  return answer
}`

/**
 * `name` serves both as the person's message and as the label in failures, and `sees` must be
 * found in the pane as well as in the text of the preview's result.
 */
interface Turn {
  name: string
  does: ReplyPart[]
  sees: string
}

/** After each turn: the pane, the pane of a window that is loaded anew, and the assistant's next look. */
async function play(chat: ChatWindow, turns: Turn[]): Promise<void> {
  const { quorlin, model, composer } = chat
  const sees = async ({ name, sees }: Turn, when: string) => {
    // The text may stand in several places at once, and a locator that matches more than one
    // element refuses to wait, hence first().
    const text = quorlin.app.getByText(sees).first()
    await text.waitFor({ timeout: 30_000 }).catch(() => assert.fail(`${name}: "${sees}" isn’t seen ${when}`))
  }
  for (const turn of turns) {
    // The answers are queued before the question is asked: first the turn's tool calls, then a
    // text that ends the turn.
    model.script(...turn.does, { text: 'It is done.' })
    await chat.ask(turn.name)
    await sees(turn, 'after the turn')
    model.script({ tool: 'preview', args: {} }, { text: 'So it looks.' })
    await chat.ask('How does it look?')
    // The model gets the preview's result in its last request, just before it says how the app
    // looks. A missing result becomes an empty string, so the assertion below fails with the
    // turn's name instead of a type error.
    const look = model.requests.at(-1)?.results.at(-1)?.text ?? ''
    assert.ok(look.includes(turn.sees), `${turn.name}: the assistant sees ${look}`)
    // The mark lives on the page's global object, which a reload replaces. Once it is gone, the
    // document is a new one, so the old pane can't pass for the reloaded one.
    await quorlin.page.evaluate(() => Reflect.set(globalThis, 'isOld', true))
    await composer.press('Control+r')
    // Evaluating can fail while the page is being replaced; that counts as not yet new, and the
    // polling goes on.
    const isNew = () => quorlin.page.evaluate(() => !Reflect.has(globalThis, 'isOld')).catch(() => false)
    await quorlin.until('the window to load anew', isNew)
    await composer.waitFor()
    await sees(turn, 'in a new window')
  }
}

test('the person and the assistant see the app as it is now, whatever the browser could keep of it', async () => {
  await using chat = await ChatWindow.open(world, 'anthropic', {})
  // `end` lets a turn break the markup: page('Half a title', '</h2>') opens an h1 and closes an
  // h2, which doesn't compile, so the views are expected to name src/App.tsx instead.
  const page = (title: string, end = '</h1>') =>
    write(
      'src/App.tsx',
      `import { useEffect, useState } from 'react'
      navigator.serviceWorker.register('/worker.js')
      export function App() {
        const [tip, setTip] = useState('')
        useEffect(() => void fetch('/texts/tip.md').then((answer) => answer.text()).then(setTip), [])
        return <main><h1>${title}${end}<p>{tip}</p></main>
      }`,
    )
  // The order matters: the first turn installs the worker and has the tip fetched through it, so
  // by the third turn an outdated tip may lie in the worker's cache.
  await play(chat, [
    {
      name: 'Let me use it without internet',
      does: [
        write('public/worker.js', WORKER),
        write('public/texts/tip.md', 'Water ferns daily'),
        page('Ferns'),
      ],
      sees: 'Water ferns daily',
    },
    {
      name: 'Greet me',
      // For a changed entry of the app, Vite has the page load itself anew.
      does: [
        write(
          'src/main.tsx',
          `import { createRoot } from 'react-dom/client'
          import { App } from './App'
          createRoot(document.getElementById('root')!).render(<><p>Good morning</p><App /></>)`,
        ),
      ],
      sees: 'Good morning',
    },
    {
      name: 'Correct the tip',
      does: [write('public/texts/tip.md', 'Water ferns weekly')],
      sees: 'Water ferns weekly',
    },
    { name: 'Leave a mistake', does: [page('Half a title', '</h2>')], sees: 'src/App.tsx' },
    { name: 'Mend it', does: [page('All plants')], sees: 'All plants' },
  ])
})

test('so they do in an app with a server of its own, which lets the browser keep pages', async () => {
  // The page's script takes the name URL for itself and puts its text into a shadow root, so a
  // look at the page can rely neither on the global URL nor on the body's plain text.
  const page = (title: string) => `<my-app></my-app><script>
    const URL = '/tip'
    customElements.define('my-app', class extends HTMLElement {
      async connectedCallback() {
        this.attachShadow({ mode: 'open' }).innerHTML = '<h1>${title}</h1><p>' + await (await fetch(URL)).text()
      }
    })
  </script>`
  // The server reads its files at each request, so a write shows without a restart, but each
  // answer allows the browser to reuse it for 3600 seconds. A plain reload of the pane could
  // therefore still show the old page or tip.
  await using chat = await ChatWindow.open(world, 'anthropic', {
    files: {
      'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.js'] } }),
      'server.js': `const { readFileSync } = require('node:fs')
        const headers = { 'cache-control': 'max-age=3600', 'content-type': 'text/html' }
        require('node:http').createServer((request, response) =>
          response.writeHead(200, headers).end(readFileSync(request.url === '/tip' ? 'tip.txt' : 'index.html'))
        ).listen(process.env.PORT)`,
      'index.html': page('Ferns'),
      'tip.txt': 'Water them daily',
    },
  })
  await play(chat, [
    { name: 'Call them plants', does: [write('index.html', page('Plants'))], sees: 'Plants' },
    { name: 'Correct the tip', does: [write('tip.txt', 'Water them weekly')], sees: 'Water them weekly' },
  ])
})
