/*
 * Runs the workspace template as a real app in a child process and uses its data from browser
 * windows, over plain HTTP and through the client modules that the app serves. `before` builds the
 * folder, starts the server and opens the browser; the tests share all three, and stored records
 * stay from one test to the next. The server's output gathers in `printed`, which tells when the
 * app is ready and what it logged. Stopping and starting are separate functions, so a test can
 * kill the server and bring it back on the same port and data.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { cp, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer as createHttpServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { freePort } from '../../platform/sandbox/testing/free-port.ts'
import { type HeadlessBrowser, openHeadlessBrowser } from '../support/headless-browser.ts'
import { endOf, PATIENCE_MS, until } from '../support/until.ts'

const token = 'a-token-of-this-test-only'
const root = join(import.meta.dirname, '../..')
let folder: string
let opened: HeadlessBrowser
let server: ChildProcess
let port: number
/**
 * Holds the output of the current server only, as each start empties it.
 */
let printed: string

/** The template as an app, with a page that uses all that it offers for data. */
async function makeApp(): Promise<void> {
  // Below the checkout, so that the app finds the packages there.
  await mkdir(join(root, '.cache'), { recursive: true })
  folder = await mkdtemp(join(root, '.cache/app-data-'))
  await cp(join(root, 'workspace-template'), folder, {
    recursive: true,
    filter: (path) => !path.endsWith('node_modules'),
  })
  await writeFile(join(folder, 'src/main.tsx'), await readFile(join(import.meta.dirname, 'page.jsx')))
  const readme = await readFile(join(root, 'workspace-template/quorlin/README.md'), 'utf8')
  // Takes the `tsx` block of the README that exports `Settings`, so the documented example is what
  // the test runs. The lookahead keeps a match within one block: without it, the match could begin
  // at an earlier block and swallow the prose between them.
  const settings = /```tsx\n((?:(?!```).)*export function Settings.*?)```/s.exec(readme)?.[1]
  await writeFile(join(folder, 'src/settings.tsx'), settings ?? assert.fail('The README shows no settings'))
  // Routes that the tests call. `intruders` creates a record, so that a request which got through
  // would leave a trace, and `bookings` throws an error with a status, which has to come out as a
  // refusal.
  await writeFile(
    join(folder, 'api.mjs'),
    `import { syncStore } from './quorlin/sync/server.mjs'
    export const routes = {
      'GET /api/health': () => ({ status: 'ready' }),
      'GET /api/sum': () => syncStore.list('tasks').length,
      'POST /api/intruders': () => syncStore.create('intruders', {}),
      'POST /api/bookings': () => { throw Object.assign(new Error('No seat is left'), { status: 409 }) },
    }`,
  )
  await mkdir(join(folder, 'runtime'))
  // Each module only passes on a source of the checkout, so the app runs that source as it stands.
  // `JSON.stringify` makes the absolute path a valid string literal, even with backslashes or
  // quotes in it.
  for (const name of ['store', 'bridge']) {
    const source = JSON.stringify(join(root, `runtime/app-sync/${name}.mts`))
    await writeFile(join(folder, `runtime/${name}.mjs`), `export * from ${source}`)
  }
}

async function startServer(): Promise<void> {
  // Written out in full, so that nothing but PATH comes from the environment of the test run. Port
  // and data folder are the same at each start, which lets a new server find the old records and
  // lets open windows find the server.
  const environment = {
    PATH: process.env.PATH,
    HOST: '127.0.0.1',
    PORT: String(port),
    APP_DATA_DIR: join(folder, 'state'),
    QUORLIN_APP_SYNC_RUNTIME_ROOT: join(folder, 'runtime'),
    QUORLIN_SYNC_BRIDGE_TOKEN: token,
  }
  server = spawn(process.execPath, ['server.mjs'], {
    cwd: folder,
    env: environment,
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // Has to be emptied at a restart, or the `App ready` of the server before would end the wait
  // below at once.
  printed = ''
  // Its output is read to the end: a closed pipe would end the server at its next line.
  server.stdout!.on('data', (text) => (printed += text))
  await until('the app', () => printed.includes('App ready'), { signal: endOf(server) })
}

async function stopServer(signal: NodeJS.Signals): Promise<void> {
  // Both fields are null while the process runs. One that has ended emits no further `exit`, and
  // waiting for it would never finish.
  if (server.exitCode !== null || server.signalCode !== null) return
  const ended = once(server, 'exit')
  server.kill(signal)
  await ended
}

before(async () => {
  // The port and the folder come first, as the server is started with both.
  port = await freePort()
  await makeApp()
  await startServer()
  opened = await openHeadlessBrowser()
})

after(async () => {
  // Browser and server may be unset if `before` broke off halfway. The server is stopped ahead of
  // the removal because it works inside that folder.
  await opened?.[Symbol.asyncDispose]()
  if (server) await stopServer('SIGTERM')
  await rm(folder, { recursive: true, force: true })
})

async function openWindow(url = `http://127.0.0.1:${port}/`): Promise<Page> {
  const page = await opened.browser.newPage()
  page.setDefaultTimeout(PATIENCE_MS)
  await page.goto(url)
  return page
}

const facts = async (page: Page) => JSON.parse(await page.locator('output').innerText())

/**
 * Waits for the exact JSON text, so the order of the keys in `expected` counts. When the wait runs
 * out, the parsed facts are compared instead: equal content in another order still passes, and
 * anything else fails with a readable difference.
 */
async function shows(page: Page, expected: object): Promise<void> {
  const text = JSON.stringify(expected)
  await page
    .locator('output')
    .getByText(text, { exact: true })
    .waitFor()
    .catch(async () => {
      assert.deepEqual(await facts(page), expected)
    })
}

test('what changes in one window changes in another, and outlives the server', async () => {
  const [here, there] = [await openWindow(), await openWindow()]
  await here.getByRole('button', { name: 'Add' }).click()
  const title = 'Typed faster than any server answers, and no letter is lost'
  await here.getByLabel('Title').focus()
  // Everything after the first six characters is typed first; `Typed ` then goes in front of it,
  // letter by letter.
  await here.keyboard.type(title.slice(6))
  // A field that jumps to its end at every change would put these letters into a wrong order.
  await here.keyboard.press('Home')
  await here.keyboard.type(title.slice(0, 6))
  assert.equal(await here.getByLabel('Title').inputValue(), title)
  await shows(there, { open: [title], first: title, sum: 1 })

  await here.locator('input[type=file]').setInputFiles({
    name: 'dot.svg',
    mimeType: 'image/svg+xml',
    buffer: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"/>'),
  })
  const picture = there.getByRole('img', { name: 'dot.svg' })
  await picture.waitFor()
  // An image element exists before its bytes have arrived. The width of 20 is known only when the
  // picture itself was loaded in the other window.
  await there.waitForFunction("document.querySelector('img')?.naturalWidth === 20")

  // Vite's page loads anew when its server is back.
  const loaded = [here, there].map((page) => page.waitForEvent('load'))
  // SIGKILL leaves the server no chance to save on its way out, so the changes must already be on
  // disk. The waits for the page loads are set up before it, so that a quick reload is not missed.
  await stopServer('SIGKILL')
  await startServer()
  await Promise.all(loaded)
  await there.getByRole('checkbox').check()
  await shows(here, { open: [], first: title, sum: 1 })
  await there.getByRole('button', { name: 'Delete' }).click()
  await shows(here, { open: [], sum: 0 })
})

test('settings are made once, and keep every key', async () => {
  const [here, there] = [await openWindow(), await openWindow()]
  await here.getByLabel('Budget').focus()
  // With 80 ms between the keys, a saved value can come back in the middle of the typing. If it
  // replaced the text in the field, digits would be lost.
  await here.keyboard.type('3000', { delay: 80 })
  await there.waitForFunction("document.querySelector('[aria-label=Budget]').value === '3000'")
  assert.equal(await here.getByLabel('Budget').inputValue(), '3000')
})

test('an upload goes on where its connection broke', async () => {
  const page = await openWindow()
  let pieces = 0
  await page.route('**/uploads/*', async (route) => {
    const isPiece = route.request().method() === 'PUT'
    if (isPiece) pieces += 1
    // Cuts off the second PUT alone and lets the later ones through, so the client itself has to
    // notice the break and carry on.
    return isPiece && pieces === 2 ? route.abort() : route.continue()
  })
  // Every byte is 7, so the expected hash can be computed here from the length alone. The file's
  // type carries a charset, which the reference must not keep.
  const upload = (bytes: number) =>
    page.evaluate(`import('/quorlin/files/client.js').then(({ uploadFile }) =>
      uploadFile(new File([new Uint8Array(${bytes}).fill(7)], 'sevens', { type: 'text/plain;charset=utf-8' })))`)
  // The empty file takes the same path and must give a full reference too, with the hash of no
  // bytes.
  for (const bytes of [9_000_000, 0]) {
    assert.deepEqual(await upload(bytes), {
      kind: 'quorlin:file',
      hash: createHash('sha256').update(Buffer.alloc(bytes, 7)).digest('hex'),
      bytes,
      name: 'sevens',
      mediaType: 'text/plain',
    })
  }
  // Counts the PUTs of both uploads, the broken one included. Sending a piece again that had
  // already arrived would raise the number.
  assert.equal(pieces, 5)
})

test('a file that is still on another device shows by itself when it arrives', async () => {
  const page = await openWindow()
  const picture = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="30" height="30"/>')
  const hash = createHash('sha256').update(picture).digest('hex')
  // A reference to bytes that the app has not received: the record is stored first, and the page
  // has to say that the picture is missing.
  const photo = {
    kind: 'quorlin:file',
    hash,
    bytes: picture.length,
    name: 'far.svg',
    mediaType: 'image/svg+xml',
  }
  const url = `http://127.0.0.1:${port}`
  await fetch(`${url}/api/quorlin/records/tasks`, {
    method: 'POST',
    body: JSON.stringify({ title: 'Far', done: false, photo }),
  })
  await page.getByText('far.svg is still on another device').waitFor()

  // Plays the other device, with the token that the server was started with.
  const arrive = (step: string, headers: object, body?: Buffer) =>
    fetch(`${url}/.well-known/quorlin-sync/v1/files`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token}`,
        'x-quorlin-files': step,
        'x-quorlin-files-hash': hash,
        ...headers,
      },
      body,
    })
  // Writes the bytes and then publishes them with their full length. The page is not reloaded in
  // between, so it has to learn of the arrival by itself.
  await arrive('write', { 'x-quorlin-files-offset': '0' }, picture)
  await arrive('publish', { 'x-quorlin-files-bytes': String(picture.length) })
  await page.getByRole('img', { name: 'far.svg' }).waitFor()
})

test('a refusal by a route is an answer, and one line of the output', async () => {
  const answer = await fetch(`http://127.0.0.1:${port}/api/bookings`, { method: 'POST' })
  assert.deepEqual([answer.status, await answer.json()], [409, { error: 'No seat is left' }])
  // With a line break on both sides, `endsWith` asks for one complete line at the very end. A
  // stack trace printed after it would keep the wait from succeeding.
  await until('its line', () => printed.endsWith('\nPOST /api/bookings answered 409: No seat is left\n'))
})

test('a listener that fails keeps no change from the others', async () => {
  const page = await openWindow()
  // `tell(null)` makes the first listener throw, since null has no `some`. The second must still
  // hear the null, and the error must not reach the caller of `tell`, or the whole evaluation
  // would fail.
  const heard = await page.evaluate(`import('/quorlin/sync/changes.js').then(({ subscribe, tell }) => {
    const heard = []
    subscribe((changes) => changes.some(({ collection }) => collection === 'tasks'))
    subscribe((changes) => heard.push(changes))
    tell(null)
    return heard
  })`)
  assert.deepEqual(heard, [null])
})

test('what would not do what it looks like fails in the page too, and says what to write', async () => {
  const page = await openWindow()
  // The call is put into the page as source text, so a Set, a File or `undefined` is made there
  // and does not have to be carried over from the test. `catch(String)` turns a rejection into its
  // text, while a success keeps its value.
  const outcome = (call: string) =>
    page.evaluate(
      `import('/quorlin/sync/client.js').then(({ syncStore }) => syncStore.${call}).catch(String)`,
    )
  // The one record that the refused calls below must leave unchanged.
  await outcome(`create('pets', { id: 'momo', age: 2, toy: 'ball' })`)
  for (const [call, sentence] of [
    [`patch('pets', 'momo', { age: undefined })`, /write null/],
    [`patch('pets', 'momo', { tags: new Set(['a']) })`, /a Set: write/],
    [`create('pets', { toys: [new Map()] })`, /a Map: write/],
    [`create('pets', { photo: Promise.resolve() })`, /await it first/],
    [`create('pets', { photo: new File([], 'a.png') })`, /uploadFile/],
    [`create('pets', { photo: '/api/quorlin/files/${'a'.repeat(64)}/a.png' })`, /Store its reference/],
    [`delete('pets', { id: 'momo' })`, /pass record\.id/],
    [`query('pets', { where: { age: { $gt: 1 } } })`, /filter the list/],
    [`query('pets', { where: (pet) => pet.age > 5 })`, /filter the list/],
    [`query('pets', { age: 5 })`, /has no "age"/],
    ['transaction(() => {})', /route in api\.mjs/],
  ] as const) {
    assert.match(String(await outcome(call)), sentence, call)
  }
  // A refusal must come before anything is written: no second record, and the first with its old
  // values.
  assert.deepEqual(await outcome(`list('pets')`), [{ id: 'momo', age: 2, toy: 'ball' }])
  await outcome(`delete('pets', 'momo')`)
  // The new record is made without `toy` and gets null for it, so the collection still knows the
  // field after its only record was deleted.
  assert.deepEqual(await outcome(`create('pets', { id: 'momo', age: 0 })`), { id: 'momo', age: 0, toy: null })
})

test('the page of another site changes nothing, under whatever address it finds the app', async () => {
  // To the browser, another port of this machine is another site that may reach local addresses.
  await using site = createHttpServer((_, response) => response.end('Another site')).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const page = await openWindow(`http://localhost:${(site.address() as AddressInfo).port}/`)
  // Different spellings by which a browser may reach the server on this machine; the last is the
  // IPv4 loopback address written as IPv6.
  for (const host of ['127.0.0.1', '0.0.0.0', '[::ffff:127.0.0.1]']) {
    for (const path of ['api/quorlin/records/intruders', 'api/intruders']) {
      const url = `http://${host}:${port}/${path}`
      // With `no-cors` the browser sends the POST without asking the server beforehand. Success
      // and failure both become text, because the stored records alone decide the test.
      await page.evaluate(
        `fetch('${url}', { method: 'POST', mode: 'no-cors', body: '{}' }).then(String, String)`,
      )
    }
  }
  await page.close()
  // Read from outside the browser: neither the records address nor the app's own route may have
  // created anything.
  assert.deepEqual(await (await fetch(`http://127.0.0.1:${port}/api/quorlin/records/intruders`)).json(), [])
})
