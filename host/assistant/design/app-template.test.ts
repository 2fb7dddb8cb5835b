/*
 * Runs a copy of the workspace template as a real server process and talks to it over HTTP,
 * WebSocket and a headless browser. `before` replaces the copy's routes, store and sync bridge
 * with small ones, starts the server and waits until it reports that it is ready. The tests share
 * this one process and run in order; the last one stops it, so a new test that needs the server
 * must stand above that one.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { Agent, createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { after, before, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { freePort } from '../../../platform/sandbox/testing/free-port.ts'
import { openHeadlessBrowser } from '../../../tests/support/headless-browser.ts'
import { loadAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'

const ROOT = join(import.meta.dirname, '../../..')
let folder: string
let url: string
let server: ChildProcess

before(async () => {
  // Below the checkout, whose packages the template's server needs.
  mkdirSync(join(ROOT, '.cache'), { recursive: true })
  folder = mkdtempSync(join(ROOT, '.cache/app-template-'))
  cpSync(join(ROOT, 'workspace-template'), folder, {
    recursive: true,
    // The filter is asked before a folder is entered, so installed packages are not copied.
    filter: (path) => !path.endsWith('node_modules'),
  })
  // Each route serves a test below. `/api/slow` ends its body only after SIGTERM, and
  // `/api/refresh` leaves a rejected promise that its handler doesn't catch.
  writeFileSync(
    join(folder, 'api.mjs'),
    `export const routes = {
      'GET /api/health': () => ({ status: 'ready' }),
      'PUT /api/notes/:id': async (request, { id }) => ({ id, ...(await request.json()) }),
      'GET /api/file': () => new Response('text', { headers: [['set-cookie', 'a=1'], ['set-cookie', 'b=2']] }),
      'GET /api/slow': () => new Response(ReadableStream.from((async function* () {
        yield 'begun, '
        yield new Promise((resolve) => process.once('SIGTERM', () => setImmediate(resolve, 'done')))
      })()).pipeThrough(new TextEncoderStream())),
      'GET /api/fetched': (request) => fetch(new URL(request.url).searchParams.get('from')),
      'POST /api/unread': () => 'done',
      'POST /api/begun': async (request) => { for await (const _ of request.body) return 'done' },
      'POST /api/refresh': () => { Promise.reject(new Error('The computer is offline')) },
      'GET /api/missing': () => { throw Object.assign(new Error('No such note'), { status: 404 }) },
    }`,
  )
  // The data store has its own tests; here it lets every request pass.
  writeFileSync(join(folder, 'store.mjs'), 'export const openSyncStore = () => ({})')
  // The module's own `createSyncBridge` takes precedence over one of the same name from `export
  // *`, so the other exports stay real while requests go straight to `next`.
  writeFileSync(
    join(folder, 'bridge.mjs'),
    `export * from ${JSON.stringify(join(import.meta.dirname, '../../../runtime/app-sync/bridge.mts'))}
    export const createSyncBridge = () => (request, response, next) => next()`,
  )
  const port = await freePort()
  url = `http://127.0.0.1:${port}`
  server = spawn(process.execPath, ['server.mjs'], {
    cwd: folder,
    env: {
      PATH: process.env.PATH,
      HOST: '127.0.0.1',
      PORT: String(port),
      QUORLIN_APP_SYNC_RUNTIME_ROOT: folder,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  // Its output is read to the end: a closed pipe would end the server at its next line.
  await new Promise<void>((resolve, reject) => {
    server.stdout?.on('data', (text) => String(text).includes('App ready') && resolve())
    server.once('exit', () => reject(new Error('The app did not start')))
  })
})

after(async () => {
  // The last test has usually stopped the server already; `kill` returns false if the process is
  // gone, so this doesn't wait for an exit that is past.
  if (server?.exitCode === null && server.kill()) await once(server, 'exit')
  rmSync(folder, { recursive: true, force: true })
})

test('its configuration is one that the host accepts', async () => {
  const { app, sync } = await loadAppRuntimeConfig(folder)
  assert.deepEqual(app.command, ['npm', 'run', 'dev'])
  assert.equal(sync?.protocol, 1)
})

test('a route answers with data, a response or its error', async () => {
  const call = async (path: string, init?: RequestInit) => {
    const response = await fetch(url + path, init)
    return [response.status, await response.text()]
  }
  assert.deepEqual(await call('/api/health'), [200, '{"status":"ready"}'])
  assert.deepEqual(await call('/api/notes/a%20b', { method: 'PUT', body: '{"text":"x"}' }), [
    200,
    '{"id":"a b","text":"x"}',
  ])
  assert.deepEqual(await call('/api/missing'), [404, '{"error":"No such note"}'])
  assert.deepEqual(await call('/api/none'), [404, '{"error":"api.mjs has no route for GET /api/none"}'])
  // Two cookies must stay two headers; joined into one they could not be told apart reliably.
  assert.deepEqual((await fetch(`${url}/api/file`)).headers.getSetCookie(), ['a=1', 'b=2'])
  // A path outside the API that asks for HTML gets the app's page, so an address inside the app
  // can be opened directly.
  const [status, page] = await call('/some/page', { headers: { accept: 'text/html' } })
  assert.equal(status, 200)
  assert.match(String(page), /<div id="root">/)
})

test('a route can hand on what it has fetched', async () => {
  // `fetch` unpacks a gzip body but keeps its `content-encoding` header. Handed on with the plain
  // text, that header would make the caller try to unpack it again, so this passes only if body
  // and header agree.
  const service = createServer((_, response) =>
    response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync('"sunny"')),
  )
  await using _ = service.listen(0, '127.0.0.1')
  await once(service, 'listening')
  const from = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  assert.equal(await (await fetch(`${url}/api/fetched?from=${from}`)).json(), 'sunny')
})

test('what a route leaves of a body holds up no later request', async () => {
  // One kept-alive socket puts the requests behind one another, so body bytes that a route left
  // unread would stand in the way of the next request. 'unread' ignores its megabyte and 'begun'
  // stops after the first chunk.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  for (const path of ['unread', 'begun', 'unread']) {
    const sent = request(`${url}/api/${path}`, { agent, method: 'POST' }).end(Buffer.alloc(1_000_000))
    const [response] = await once(sent, 'response')
    assert.equal(await text(response), '"done"')
  }
  agent.destroy()
})

test('other sites in the browser can neither read the app nor change it', async () => {
  const statusOf = async (headers: Record<string, string>, method = 'GET') => {
    const sent = request(`${url}/api/notes/1`, { method, headers }).end('{}')
    const [response] = await once(sent, 'response')
    response.resume()
    // Holds for accepted and refused requests alike: no answer here lets another origin read it.
    assert.equal(response.headers['access-control-allow-origin'], undefined)
    return response.statusCode
  }
  assert.equal(await statusOf({ 'sec-fetch-site': 'same-origin' }, 'PUT'), 200)
  assert.equal(await statusOf({ 'sec-fetch-site': 'same-site' }, 'PUT'), 403)
  // A name of theirs that leads to this machine.
  assert.equal(await statusOf({ host: 'other.example' }, 'PUT'), 403)
  // Addresses of this machine to which a browser doesn't say which site asks.
  assert.equal(await statusOf({ host: '0.0.0.0:3000' }, 'PUT'), 403)
  assert.equal(await statusOf({ origin: 'http://other.example' }, 'PUT'), 403)
  assert.equal(await statusOf({ origin: url }, 'PUT'), 200)
})

test('work that fails beside a request leaves the app running', async () => {
  // The second request shows that the process outlived the rejection, which ends a Node process by
  // default.
  for (const _ of [1, 2]) assert.equal((await fetch(`${url}/api/refresh`, { method: 'POST' })).status, 200)
})

test('live reload uses the port of the app', async () => {
  const client = await (await fetch(`${url}/@vite/client`)).text()
  // Vite puts a token into its client script and expects it on the socket's address; 'connected'
  // is the first message it sends.
  const token = /wsToken = "([^"]+)"/.exec(client)?.[1]
  const socket = new WebSocket(`${url.replace('http', 'ws')}/?token=${token}`, 'vite-hmr')
  const [message] = await once(socket, 'message')
  socket.close()
  assert.equal(JSON.parse(message.data).type, 'connected')
})

test('words keep apart in controls too, however tight a Theme sets its letters', async () => {
  await using opened = await openHeadlessBrowser()
  const page = await opened.browser.newPage()
  // A page without the app, whose development server may load it anew at any moment.
  await page.goto(`${url}/api/health`)
  await page.setContent(`<!doctype html><html style="--letter-spacing: -0.025em">
    <p></p><button></button><input><select></select><textarea></textarea>`)
  await page.addStyleTag({ url: `${url}/src/styles.css` })
  const spacings = await page.evaluate(
    '[...document.body.children].map((element) => getComputedStyle(element).wordSpacing)',
  )
  // One value for each of the five elements in the body, the paragraph being the one that is no
  // control.
  assert.deepEqual(spacings, Array(5).fill('1.2px'))
})

test('the answer in hand goes out before the app stops', async () => {
  // Resolves on the headers, while the body still waits for the signal.
  const answer = await fetch(`${url}/api/slow`)
  // Listens before the signal goes out, so a quick exit can't be missed.
  const ended = once(server, 'exit')
  server.kill('SIGTERM')
  assert.equal(await answer.text(), 'begun, done')
  // Code 0 and no signal: the server ended by itself instead of being killed.
  assert.deepEqual(await ended, [0, null])
})
