/*
 * Runs the host's bridge against real loopback servers. Some tests put the workspace template's
 * own modules at the app's end, so both halves of the protocol are exercised together; others use
 * a hand-written server that misbehaves in one chosen way. The helpers tie server and bridge to
 * the test's context, which stops them when it ends. Since the bridge works in the background,
 * tests wait for an observed effect and then assert.
 */
import assert from 'node:assert/strict'
import type { RequestListener } from 'node:http'
import { Readable } from 'node:stream'
import { json } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { until } from '../../../tests/support/until.ts'
import {
  createConnectionBridge,
  createConnections,
} from '../../../workspace-template/quorlin/connections/index.mjs'
import { createBridgeToken } from '../../core/bridge-token.ts'
import { parseEventFrame } from '../../core/net/event-frame.ts'
import { connectionError } from '../connection-error.ts'
import { parseProxiedRequest } from '../proxy/proxied-request.ts'
import { ConnectionBridgeKeeper } from './bridge-keeper.ts'
import { eventFrames } from './event-frames.ts'
import { type BridgeFacade, ConnectionsRuntimeBridge } from './runtime-bridge.ts'

/**
 * Both ends share this token: the app's bridge is created with it, and the host sends it as a
 * bearer.
 */
const token = createBridgeToken()

async function listen(t: TestContext, listener: RequestListener): Promise<string> {
  const server = await serveOnLoopback(listener)
  t.after(() => server.stop())
  return server.url
}

/**
 * The facade needs only the methods that a test expects to be called; a call for another fails
 * inside the bridge and is posted back as an ordinary failure.
 */
function startBridge(t: TestContext, baseUrl: string, facade: Partial<BridgeFacade> = {}) {
  const errors: Error[] = []
  const onError = (error: Error) => void errors.push(error)
  const bridge = new ConnectionsRuntimeBridge({ baseUrl, token, facade: facade as BridgeFacade, onError })
  t.after(() => bridge.stop())
  bridge.start()
  return { bridge, errors }
}

/** The template's own modules at one end, the host's bridge at the other. */
async function bridgedApp(t: TestContext, facade: Partial<BridgeFacade>) {
  const appBridge = createConnectionBridge(token)
  const url = await listen(t, (request, response) =>
    appBridge.handle(request, response, () => response.end()),
  )
  return { url, connections: createConnections(appBridge), ...startBridge(t, url, facade) }
}

test('the app’s fetch takes what fetch takes, and gives a standard Response', async (t) => {
  const { connections, url } = await bridgedApp(t, {
    async request(_slot, request) {
      const { method, url, headers, bodyBase64 = '' } = parseProxiedRequest(request)
      // An empty body goes with 204 because a standard Response may not carry a body with that
      // status.
      return { status: bodyBase64 ? 200 : 204, headers: { ...headers, seen: `${method} ${url}` }, bodyBase64 }
    },
  })
  const form = new FormData()
  form.set('name', 'Fern')
  const posted = await connections.fetch('plants', '/a', { method: 'post', body: form })
  assert.deepEqual([posted.headers.get('seen'), (await posted.formData()).get('name')], ['POST /a', 'Fern'])
  // The byte 0xfe never occurs in UTF-8, so a body that passed through text would come back
  // changed. As base64 the 4,194,304 bytes become 5,592,408 characters, still below the frame
  // limit of 8,388,608 bytes.
  const body = Buffer.alloc(4 * 1024 * 1024, 0xfe)
  const put = await connections.fetch('plants', new Request('https://api.example/b', { method: 'PUT', body }))
  assert.equal(put.headers.get('seen'), 'PUT https://api.example/b')
  assert.ok(body.equals(await put.bytes()))
  assert.equal((await connections.fetch('plants', '/')).status, 204)
  // Nine million characters are more than the 8,388,608 bytes that a frame may have.
  await assert.rejects(connections.invoke('drive', 'x', { content: 'x'.repeat(9e6) }), /too large/)

  // One case without a bearer, and one with a well-formed token that belongs to no bridge here.
  for (const authorization of ['', `Bearer ${createBridgeToken()}`]) {
    const stream = await fetch(`${url}/.well-known/quorlin-connections/v1/requests`, {
      headers: { authorization },
    })
    assert.equal(stream.status, 401)
  }
})

test('a failure reaches the app redacted, with its code, what to do and the app’s own lines', async (t) => {
  // The message contains a token on purpose, to show that it is replaced before the app sees it.
  const failure = connectionError('RATE_LIMITED', `Slow down, ${token}`, { retryAfter: '7' })
  const { connections } = await bridgedApp(t, { invoke: () => Promise.reject(failure) })
  // Named, and awaiting inside, so that its name can appear in the stack that is checked below.
  const showFiles = async () => void (await connections.invoke('drive', 'files.list'))
  await assert.rejects(showFiles(), {
    name: 'ConnectionError',
    code: 'RATE_LIMITED',
    message: 'Slow down, [redacted-value]. Try again later.',
    retryAfter: '7',
    stack: /^ConnectionError: Slow down.*showFiles/s,
  })
})

test('a seventeenth call is refused until one has ended', async (t) => {
  // Holds the finish function of each running call, so the test decides when a place becomes free.
  const running: ((result: string) => void)[] = []
  const { connections } = await bridgedApp(t, {
    invoke: () => new Promise((finish) => running.push(finish)),
    status: async () => [],
  })
  const calls = Array.from({ length: 16 }, () => connections.invoke('drive', 'files.list'))
  // The facade's `status` would answer at once, so BUSY can only come from the sixteen calls in
  // hand.
  await assert.rejects(connections.status(), { code: 'BUSY' })
  running[0]!('first')
  assert.equal(await calls[0], 'first')
  // Works without a pause because the bridge frees the place once the result is sent, before the
  // app's reply to that post arrives.
  assert.deepEqual(await connections.status(), [])
  for (const finish of running.slice(1)) finish('rest')
  await Promise.all(calls)
})

test('stopping the bridge aborts its running calls', async (t) => {
  const signals: (AbortSignal | undefined)[] = []
  const { connections, bridge } = await bridgedApp(t, {
    request: (_slot, _request, call) => new Promise(() => signals.push(call?.signal)),
  })
  const waiting = new AbortController()
  const call = connections.fetch('plants', '/', { signal: waiting.signal })
  const signal = await until('the call', () => signals[0])
  // The facade's promise never settles and a stopped bridge posts nothing, so the app's call has
  // to be ended by its own signal.
  bridge.stop()
  waiting.abort()
  await assert.rejects(call, { name: 'AbortError' })
  assert.equal(signal.aborted, true)
})

test('frames are found wherever the stream is cut, up to a limit', async () => {
  // The first frame is only a comment and must come out empty. The é takes two bytes, so some cuts
  // split it, which works only if a frame is decoded once it is whole.
  const bytes = Buffer.from(': hello\n\nevent: request\ndata: {"é":\ndata:1}\n\n')
  const read = (chunks: Buffer[], limit = 100) =>
    Array.fromAsync(eventFrames(Readable.from(chunks), limit), (frame) => parseEventFrame(frame.toString()))
  // A cut at 0 makes the first chunk empty, which must not end or disturb a frame.
  const pairs = Array.from(bytes, (_, cut) => [bytes.subarray(0, cut), bytes.subarray(cut)])
  // No chunk holds both line feeds of a blank line here, so the end is found only by looking at
  // the last byte of the frame so far.
  const byteByByte = Array.from(bytes, (byte) => Buffer.of(byte))
  for (const chunks of [...pairs, byteByByte]) {
    assert.deepEqual(await read(chunks), [
      { event: '', data: '' },
      { event: 'request', data: '{"é":1}' },
    ])
  }
  // The first frame has 9 bytes and passes; the second would have 37 and breaks the limit of 20.
  await assert.rejects(read([bytes], 20), /frame is oversized/)
})

test('a malformed message is answered if it has an id, and ends nothing', async (t) => {
  const id = crypto.randomUUID()
  // The first is not JSON and is reported as dropped. The second has an id that can't be answered
  // and is passed over in silence. The third has a valid id but an unknown member, so it alone
  // gets a reply.
  const messages = [
    '{',
    JSON.stringify({ id: 'none', kind: 'status' }),
    JSON.stringify({ id, kind: 'status', more: 1 }),
  ]
  const results: unknown[] = []
  const url = await listen(t, async (request, response) => {
    // The stream is left open; ending it would make the bridge reconnect and read the same
    // messages again.
    if (request.method === 'GET')
      response.write(messages.map((data) => `event: request\ndata: ${data}\n\n`).join(''))
    else results.push(await json(request).finally(() => response.end()))
  })
  const { errors } = startBridge(t, url)
  await until('a result', () => results.length > 0)
  const error = { code: 'INVALID_REQUEST', message: 'Connection request is malformed' }
  assert.deepEqual(results, [{ id, ok: false, error }])
  assert.match(String(errors), /^CodedError: Connections request frame was dropped/)
})

test('neither frames nor replies with a million members hold the main loop', async (t) => {
  const id = crypto.randomUUID()
  // About 7.6 million characters, so each message stays below the frame limit and is judged
  // instead of being dropped as oversized.
  const members = Array.from({ length: 700_000 }, (_, index) => `"${index}":0`).join()
  // The strict schema would refuse the first anyway. The second hides its members in `input`,
  // which may be anything, so only the count of values refuses it.
  const hostile = [
    `{"id":"${id}","kind":"status",${members}}`,
    `{"id":"${id}","kind":"invoke","slot":"drive","operation":"x","input":{${members}}}`,
  ]
  const results: unknown[] = []
  const url = await listen(t, async (request, response) => {
    if (request.method === 'GET')
      response.write(hostile.map((data) => `event: request\ndata: ${data}\n\n`).join(''))
    else results.push(await json(request).finally(() => response.end(hostile[0])))
  })
  // Covers this thread only: the worker has a `JSON` of its own, so texts parsed there are not
  // recorded.
  const parsed = t.mock.method(JSON, 'parse')
  startBridge(t, url)
  await until('both results', () => results.length === 2)
  const error = { code: 'INVALID_REQUEST', message: 'Connection request is malformed' }
  assert.deepEqual(results, [
    { id, ok: false, error },
    { id, ok: false, error },
  ])
  // The bridge hands anything above 65,536 bytes to the worker, so a longer text recorded here
  // would mean that this was skipped.
  const longest = Math.max(...parsed.mock.calls.map(({ arguments: [text] }) => text.length))
  assert.ok(longest < 100_000, 'the main loop parses small texts only')
})

test('refusals are delivered one by one, so an app can’t pile them up in the host', async (t) => {
  // An id without a kind is malformed but can be answered, so each of the ten copies causes one
  // refusal.
  const frame = `event: request\ndata: {"id":"${crypto.randomUUID()}"}\n\n`
  let [open, most, refused] = [0, 0, 0]
  const url = await listen(t, async (request, response) => {
    if (request.method === 'GET') return response.write(frame.repeat(10))
    most = Math.max(most, ++open)
    await json(request)
    // Keeps each post open for a while, so that posts sent side by side would overlap and raise
    // `most` above 1.
    await setTimeout(20)
    open--
    refused++
    response.end()
  })
  startBridge(t, url)
  await until('every refusal', () => refused === 10)
  assert.equal(most, 1)
})

test('an app that answers with its page, or a redirect, is asked again only after a pause', async (t) => {
  const asked: { at: number; path?: string }[] = []
  const url = await listen(t, (request, response) => {
    asked.push({ at: performance.now(), path: request.url })
    response.writeHead(asked.length === 1 ? 307 : 200, { location: '/elsewhere' }).end('<html>')
  })
  startBridge(t, url)
  await until('three tries', () => asked.length >= 3)
  // The second answer is a page that ends normally, so this gap shows the pause after a clean end.
  // The pause is 150 ms; the 10 ms less allow for timer inaccuracy.
  assert.ok(asked[2]!.at - asked[1]!.at >= 140)
  // A followed redirect would have shown up as a request for `/elsewhere`.
  assert.ok(asked.every(({ path }) => path?.endsWith('/requests')))
})

test('the bridge runs only while the app does, with the token of its last start', async (t) => {
  // The authorization headers of the streams that are open at this moment.
  const streams = new Set<string | undefined>()
  const url = await listen(t, ({ headers: { authorization } }, response) => {
    streams.add(authorization)
    response.on('close', () => streams.delete(authorization)).flushHeaders()
  })
  const keeper = new ConnectionBridgeKeeper({
    facade: {} as BridgeFacade,
    // One declared slot is enough; with none, `restart` would return without starting a bridge.
    loadDeclaration: async () => ({
      connections: { drive: { provider: '', operations: [], reason: '', custom: null } },
    }),
    appUrl: () => url,
    onError: (error) => assert.ifError(error),
  })
  t.after(() => keeper.dispose())
  for (let start = 0; start < 2; start++) {
    // The token has to be made before `restart`, which gives the bridge whichever token is
    // current.
    const started = keeper.newToken()
    await keeper.restart()
    await until('the stream', () => streams.has(`Bearer ${started}`))
    keeper.stop()
    // Waiting for the old stream to close ensures that the next round sees only the stream with
    // its own token.
    await until('the stream to end', () => streams.size === 0)
  }
})

test('the bridge asks again after an answer in another protocol', async (t) => {
  let requests = 0
  const url = await listen(t, ({ socket }) => {
    requests++
    // Written to the raw socket, as a switch of protocol. Node then emits no `response` for the
    // bridge's request, so only its `close` handler can end the wait and let the loop try again.
    socket.end('HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n')
  })
  startBridge(t, url)
  await until('a second request', () => requests > 1)
})
