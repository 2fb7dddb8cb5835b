/*
 * Drives the real client, first between two served stores and then against listeners and fetch
 * functions that misbehave on purpose. The first test walks through a complete exchange, including
 * a change of port while the event stream runs. The others pin down how failures surface: as a
 * rejected call, as a `retryable` outcome of `apply`, or as a `status` event followed by a new
 * attempt.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import type { RequestListener, ServerResponse } from 'node:http'
import { type TestContext, test } from 'node:test'
import { JOINING, serveStore, TOKEN } from '../../../runtime/app-sync/testing/served-store.ts'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { until } from '../../../tests/support/until.ts'
import { SYNC_DECLARATION as declaration } from '../testing/app-files.ts'
import { SyncBridgeClient, type SyncBridgeClientOptions } from './sync-bridge-client.ts'

/**
 * The client is stopped even when the test fails, since its event stream would otherwise keep
 * reconnecting.
 */
function connect(t: TestContext, baseUrl: string, options: Partial<SyncBridgeClientOptions> = {}) {
  const client = new SyncBridgeClient({ baseUrl, declaration, token: TOKEN, ...options })
  t.after(() => client.stop())
  return client
}

async function serve(t: TestContext, listener: RequestListener): Promise<string> {
  const server = await serveOnLoopback(listener)
  t.after(() => server.stop())
  return server.url
}

/**
 * Each write starts when the one before is done, so data does not pile up in memory. An error,
 * such as a closed connection, ends the chain.
 */
function writeForEver(response: ServerResponse): void {
  const write = () => response.write(Buffer.alloc(65_536, 'x'), (error) => error || write())
  write()
}

test('edits and snapshots move between two apps, also after one has moved to another port', async (t) => {
  await using phone = await serveStore('phone')
  await using laptop = await serveStore('laptop', { environment: JOINING })
  const [from, to] = [connect(t, phone.url), connect(t, laptop.url)]
  phone.store.create('tasks', { id: 'milk' })
  const manifest = await from.snapshotManifest()
  await to.beginSnapshotImport(manifest)
  for (const { index } of manifest.chunks)
    await to.importSnapshotChunk(await from.snapshotChunk(manifest.id, index))
  assert.equal((await to.finalizeSnapshotImport(manifest.id)).outcome, 'committed')
  assert.deepEqual(await from.ensureSnapshotExport(manifest), manifest)
  await from.releaseSnapshot(manifest.id)
  // The laptop has data by now, so a whole snapshot is refused.
  await assert.rejects(to.applySnapshot(await from.snapshot()), { code: 'SNAPSHOT_STORE_NOT_EMPTY' })

  // Started before the phone goes away, because `reconfigure` reopens the stream only of a client
  // that was running.
  from.start()
  await phone.stop()
  // With a generation given, `apply` asks for no status first. The refused connection comes back
  // as an outcome that names the port.
  const refused = await from.apply([], 1, laptop.device)
  assert.match('error' in refused ? refused.error : '', /port \d+\)$/)
  await using moved = await serveStore('phone', { directory: phone.directory })
  // The system may hand out the same port again, so the expected answer depends on the two
  // addresses.
  assert.equal(from.targets(moved.url, declaration), moved.url === phone.url)
  from.reconfigure({ baseUrl: moved.url, declaration })
  let announced = false
  from.on('operations', () => (announced = true))
  // Edits made before the stream is open are not announced, so each attempt creates another
  // record.
  await until('an edit is announced', () => moved.store.create('tasks', {}) && announced)

  const { operations } = await from.operations(await to.frontier())
  // Without a generation the client first asks the laptop for its own.
  assert.equal((await to.apply(operations, null, phone.device)).outcome, 'committed')
  assert.deepEqual(laptop.store.list('tasks'), moved.store.list('tasks'))
})

/**
 * What the app does, how it does it, and the error that `syncStatus` must reject with.
 */
const misbehaviours: [string, RequestListener, object][] = [
  ['endless data', (_request, response) => writeForEver(response), { message: 'Sync frontier is oversized' }],
  ['an endless refusal', (_request, response) => writeForEver(response.writeHead(500)), { code: 'HTTP_500' }],
  [
    'its own page',
    (_request, response) => response.end('<html>'),
    { message: 'App sync response is malformed' },
  ],
  [
    'a redirect',
    (_request, response) => response.writeHead(302, { location: '/' }).end(),
    { code: 'HTTP_302' },
  ],
  ['silence', () => {}, { code: 'SYNC_DEADLINE' }],
  ['half an answer', (_request, response) => response.write('{'), { code: 'SYNC_DEADLINE' }],
]
for (const [name, listener, expected] of misbehaviours) {
  test(`an app that answers with ${name} fails that call and loses its connection`, async (t) => {
    let open = 0
    const url = await serve(t, (request, response) => {
      open++
      response.on('close', () => open--)
      listener(request, response)
    })
    const waitsForDeadline = 'code' in expected && expected.code === 'SYNC_DEADLINE'
    // Only the cases that wait for the deadline get a short one. With 60 seconds, the others
    // cannot pass by running into it.
    const client = connect(t, url, { requestTimeoutMs: waitsForDeadline ? 200 : 60_000 })
    await assert.rejects(client.syncStatus(), expected)
    assert.equal((await client.apply([], 1, 'peer')).outcome, 'retryable')
    await until('the connections are closed', () => open === 0)
  })
}

/**
 * The optional number is the stream timeout. Where it is absent, `undefined` makes the client use
 * its default.
 */
const brokenStreams: [string, RequestListener, number?][] = [
  ['Sync event stream failed (500)', (_request, response) => response.writeHead(500).end()],
  ['Sync event is oversized', (_request, response) => writeForEver(response)],
  ['Sync event stream heartbeat timed out', () => {}, 20],
]
for (const [error, listener, streamTimeoutMs] of brokenStreams) {
  test(`the stream is opened again after: ${error}`, async (t) => {
    const client = connect(t, await serve(t, listener), { streamTimeoutMs })
    client.start()
    // The second event proves that the client tried again after the first failure.
    for (const _attempt of [1, 2]) {
      assert.deepEqual(await once(client, 'status'), [{ state: 'reconnecting', error }])
    }
  })
}

test('an event may be cut anywhere, and streams without events are not reopened in a tight loop', async (t) => {
  const event = Buffer.from('event: operations\ndata: "é"\n\n')
  // One byte per piece splits both the two-byte "é" and the blank line that ends the event.
  const bodies = [ReadableStream.from([...event].map((byte) => Uint8Array.of(byte)))]
  let opened = 0
  const fetchImpl = async () => new Response(bodies[opened++] ?? '<html>')
  const client = connect(t, 'http://127.0.0.1', { fetchImpl, reconnectMs: 600_000 })
  client.start()
  assert.deepEqual(await once(client, 'operations'), ['é'])
  // The first stream delivers an event. The second is empty and is followed at once by a third.
  // That one is the second empty stream in a row, so the client pauses for 600 seconds and never
  // opens a fourth here.
  await until('two streams have ended without an event', () => opened >= 3)
  assert.equal(opened, 3)
})

test('a bad argument or address changes and sends nothing', async (t) => {
  const client = connect(t, 'http://127.0.0.1:9', { fetchImpl: () => assert.fail('sent') })
  // The end is inclusive, so this range is 1,048,577 bytes long.
  await assert.rejects(client.readFile('a'.repeat(64), 0, 1_048_576), /File range is oversized/)
  await assert.rejects(client.fileStatus('../secret'), /File hash is invalid/)
  await assert.rejects(client.operations({}, { cursor: '' }), { code: 'SYNC_CURSOR_INVALID' })
  assert.throws(() => client.reconfigure({ baseUrl: 'http://localhost', declaration }), /loopback/)
  // The refused `reconfigure` has left the old address in place.
  assert.ok(client.targets('http://127.0.0.1:9', declaration))
})
