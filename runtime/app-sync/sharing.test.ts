/*
 * Runs whole stores against each other over HTTP and checks that sharing loses, repeats or leaks
 * no write in the cases tested here. Each test starts its own stores and plays the host: it
 * exports operations, applies them elsewhere, and pins, sends and imports snapshots. A store's
 * writes are numbered, and a frontier says up to which number each store's writes are known; many
 * expectations are such numbers. Some tests mock the date or the database's `frozen` to reach an
 * exact moment, which works because the stores run in this process.
 */
import assert from 'node:assert/strict'
import { hash, randomUUID } from 'node:crypto'
import { subscribe, unsubscribe } from 'node:diagnostics_channel'
import { once } from 'node:events'
import { cpSync, readdirSync, rmSync } from 'node:fs'
import { get, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { after, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { until } from '../../tests/support/until.ts'
import { stableStringify } from './protocol/canonical.mts'
import { snapshotChunkText } from './snapshot-validator.mts'
import { insideOf } from './store.mts'
import { MAX_RECORD_BYTES } from './store-limits.mts'
import {
  allRecords,
  apply,
  applySnapshot,
  ask,
  catchUp,
  chunkOf,
  compact,
  exported,
  importStep,
  pin,
  release,
  sendSnapshot,
  status,
  wholeSnapshot,
} from './testing/host-requests.ts'
import { JOINING, type ServedStore, type ServeOptions, serveStore, TOKEN } from './testing/served-store.ts'

const DAY_MS = 86_400_000

/**
 * Started stores are collected here and disposed after the tests, the last one first, even when a
 * test fails midway.
 */
const apps = new AsyncDisposableStack()
after(() => apps.disposeAsync())

const start = async (name: string, options?: ServeOptions) => apps.use(await serveStore(name, options))

/** Without the variables that the first start had, unless they are given again. */
async function restart(app: ServedStore, environment = {}): Promise<ServedStore> {
  // The directory is opened again by the next start, so the first store has to let go of it
  // before.
  await app.stop()
  return start('', {
    directory: app.directory,
    environment: { QUORLIN_DEVICE_ID: app.device, ...environment },
  })
}

const ids = ({ store }: ServedStore) => store.list('notes').map(({ id }) => id)

/**
 * Each name is a write of its own with its own sequence number; tests that compare frontiers count
 * on this.
 */
function write({ store }: ServedStore, ...names: string[]): void {
  for (const id of names) store.create('notes', { id })
}

for (const kind of ['a joining device', 'a member in a new generation']) {
  test(`${kind} waits for the snapshot, and nothing that it writes meanwhile stays`, async () => {
    const joins = kind === 'a joining device'
    // The owner starts in the generation that the waiting store will be in, so that its snapshot
    // fits there.
    const generation = joins ? 1 : 2
    const owner = await start('owner', { environment: { QUORLIN_DATA_GENERATION: `${generation}` } })
    // One settings record and 3,000 tasks make the 3,001 writes expected in the frontier below. So
    // many records also give the import several steps to be watched between.
    owner.store.transaction(() => {
      owner.store.create('settings', { id: 'main', currency: 'EUR' })
      for (let count = 0; count < 3_000; count++) owner.store.create('tasks', { count })
    })
    let app = await start('waiting', { environment: joins ? JOINING : {} })
    // A member doesn't start out waiting; activating generation 2 without keeping its records
    // makes it wait.
    if (!joins) {
      const next = { dataGeneration: 2, replicaIncarnationId: app.device, preserveRecords: false }
      await ask(app, 'apply', { 'x-quorlin-sync-generation': 'activate' }, next)
    }
    const photo = await app.store.files.save(Buffer.from('photo'), { name: 'a.png' })
    app.store.create('settings', { id: 'main', currency: 'USD', photo })
    app.store.patch('settings', 'main', { currency: 'CHF' })
    // Restarted without the joining variables: that the store waits must be known from its
    // directory.
    app = await restart(app)
    assert.ok(app.store.isWaiting())
    // The app's own code can go on reading and writing while it waits, but the next two checks
    // show that neither writes nor files are offered to others.
    assert.equal(app.store.patch('settings', 'main', { currency: 'GBP' }).currency, 'GBP')
    assert.deepEqual((await exported(app, {})).body.operations, [])
    assert.deepEqual((await ask(app, 'files', { 'x-quorlin-files': 'inventory' })).body.files, [])

    const batch = (await exported(owner, {})).body.operations
    // The function reads `app` at each call, so it reaches the new address after the later restart
    // too.
    const page = (method: string, body?: string) =>
      fetch(`${app.url}/api/quorlin/records/settings/main`, { method, body })
    // Whatever would write through the page's address, take in operations or hand out a snapshot
    // is put off with 503 while the store waits. Reading stays possible.
    const refused = [
      await page('PATCH', '{"currency":"JPY"}'),
      await page('DELETE'),
      await apply(app, owner.device, batch, generation),
      await pin(app),
      await wholeSnapshot(app),
    ]
    assert.deepEqual(
      refused.map((answer) => answer.status),
      [503, 503, 503, 503, 503],
    )
    assert.equal((await page('GET')).status, 200)

    const { id: snapshotId } = await sendSnapshot(owner, app)
    const heard = new Set<string>()
    app.store.subscribe((changes) => {
      // Changes made while waiting are left out, so the set shows what subscribers hear once the
      // snapshot is in.
      if (!app.store.isWaiting()) for (const { collection } of changes) heard.add(collection)
    })
    let answered = false
    // The flag is set on failure as well. Otherwise a failed import would leave the store waiting
    // and the loop below without an end.
    const finalized = importStep(app, 'finalize', { snapshotId }).finally(() => {
      answered = true
    })
    // Also between the steps of the import, when a part of the snapshot is in.
    for (let count = 0; app.store.isWaiting() && !answered; await nextTurn()) {
      assert.deepEqual(app.store.list('tasks'), [])
      // Keeps writing during the import; none of these values may survive. The turn given after
      // each round is what lets the import go on.
      app.store.patch('settings', 'main', { currency: `${count++}` })
    }
    // The store's own number is 0: what it wrote while waiting was never counted.
    assert.deepEqual((await finalized).body.frontier, { [app.device]: 0, [owner.device]: 3_001 })
    await nextTurn()
    assert.deepEqual(heard, new Set(['settings', 'tasks']))
    // The host may not have noted yet that the snapshot is in.
    app = await restart(app, JOINING)
    assert.deepEqual(app.store.list('settings'), [{ id: 'main', currency: 'EUR' }])
    assert.equal((await page('PATCH', '{"currency":"JPY"}')).status, 200)
    // The one operation is the patch to JPY, made after the import. Any of the earlier writes
    // would raise the count.
    assert.deepEqual((await exported(app, {})).body.operations.length, 1)
    await catchUp(app, owner)
    assert.deepEqual(owner.store.list('settings'), [{ id: 'main', currency: 'JPY' }])
  })
}

test('a store from before there was waiting opens with its records', async () => {
  const app = await start('old')
  write(app, 'kept')
  await app.stop()
  using database = new DatabaseSync(join(app.directory, 'store.sqlite'))
  // Takes the file back to schema version 1, without the table and the two columns that waiting
  // needs. Opening it has to add them, keep the record and not take the store for a waiting one.
  database.exec(
    `DROP TABLE provisional_records; ALTER TABLE replica DROP COLUMN waiting; ALTER TABLE replica DROP COLUMN moved;
      PRAGMA user_version = 1`,
  )
  const again = await restart(app)
  write(again, 'new')
  assert.deepEqual([ids(again), again.store.isWaiting()], [['kept', 'new'], false])
})

test('a clock is taken up to the present time by every store, and a higher one when its time has come', async (context) => {
  const [source, owner] = [await start('source'), await start('owner')]
  const joiner = await start('joiner', { environment: JOINING })
  write(source, 'leap')
  const [operation] = (await exported(source, {})).body.operations
  const now = Date.now()
  const lamport = now * 1_000
  // The clock stands in two places, on the operation and on the record's existence, and both are
  // set. Its value is the present in milliseconds times 1,000, the highest that a store accepts at
  // that moment.
  const batch = [{ ...operation, lamport, clocks: { $exists: { lamport, deviceId: source.device } } }]
  // Just the date is mocked, so requests and timers go on. It starts one millisecond early, when
  // the clock still lies in the future.
  context.mock.timers.enable({ apis: ['Date'], now: now - 1 })
  assert.equal((await apply(owner, source.device, batch)).status, 503)
  context.mock.timers.setTime(now)
  assert.deepEqual((await apply(owner, source.device, batch)).body.applied, [true])
  // This write needs a clock above the one just taken, and so above the present. The joiner
  // therefore refuses the snapshot at `now` and takes it a millisecond later.
  write(owner, 'after')
  const { body: snapshot } = await wholeSnapshot(owner)
  assert.equal((await applySnapshot(joiner, snapshot)).status, 503)
  context.mock.timers.setTime(now + 1)
  assert.equal((await applySnapshot(joiner, snapshot)).status, 200)
  assert.deepEqual(ids(joiner), ['after', 'leap'])
})

test('no sequence number leaves a store unable to open or to write', async () => {
  const peer = await start('peer')
  const next = hash('sha256', 'next incarnation')
  // The two numbers are the largest safe integer, after which no exact number follows, and one
  // derived from the present time.
  for (const seq of [Number.MAX_SAFE_INTEGER, Date.now() * 1_000]) {
    let app = await start('target')
    // Claims that the store, and the incarnation it will have after its restart, have already
    // written up to `seq`.
    const frontier = { [app.device]: seq, [next]: seq }
    await applySnapshot(app, { ...(await wholeSnapshot(peer)).body, frontier })
    write(app, 'a')
    await exported(app, frontier)
    // The number in the cursor is larger than the largest safe integer, so it can't be taken over
    // as it is.
    await exported(app, {}, { 'x-quorlin-sync-replay-cursor': `1.${app.device}.9999999999999999` })
    write(app, 'b')
    app = await restart(app, { QUORLIN_REPLICA_INCARNATION_ID: next })
    write(app, 'c')
    // A reader that starts from nothing shows whether the three writes can still be sent, not just
    // stored.
    const reader = await start('reader')
    await catchUp(app, reader)
    assert.deepEqual(ids(reader), ['a', 'b', 'c'])
  }
})

test('a pin stays until it is released; only one that is forgotten gives way to a 65th', async (context) => {
  const app = await start('pins')
  context.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  const { body: oldest } = await pin(app)
  context.mock.timers.tick(DAY_MS)
  // One pin is held already, so of 65 more, asked for at once, 63 fit under the limit of 64 and
  // two are refused.
  const others = await Promise.all(Array.from({ length: 65 }, () => pin(app)))
  const kept = others.filter((answer) => answer.status === 200).map(({ body }) => body.id)
  assert.equal(new Set(kept).size, 63)
  assert.equal(readdirSync(join(app.directory, 'snapshots')).length, 64)
  // The oldest pin is now exactly 31 days old, which is not yet enough to give way.
  context.mock.timers.tick(30 * DAY_MS)
  const refused = await pin(app)
  assert.deepEqual([refused.status, refused.body.code], [503, 'SNAPSHOT_PINS_FULL'])
  assert.partialDeepStrictEqual(await chunkOf(app, oldest, 0), { snapshotId: oldest.id })
  await release(app, kept[0])
  assert.equal((await pin(app)).status, 200)
  // One millisecond more and the oldest gives way to the first new pin. The second is refused,
  // since the others are a day younger. Reading a chunk of the oldest before didn't prolong it.
  context.mock.timers.tick(1)
  assert.deepEqual([(await pin(app)).status, (await pin(app)).status], [200, 503])
  assert.partialDeepStrictEqual(await chunkOf(app, oldest, 0), { code: 'SNAPSHOT_NOT_FOUND' })
})

test('compaction keeps what follows an open pin, for 31 days', async (context) => {
  const app = await start('history')
  context.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  // Asks for compaction up to 3 and returns how far it really went. Each call removes history, so
  // the order of the checks below matters.
  const floor = async () => (await compact(app, { [app.device]: 3 })).body.retainedFloor[app.device]
  write(app, 'a')
  const { body: first } = await pin(app)
  write(app, 'b')
  await pin(app)
  write(app, 'c')
  // The first pin was taken after write 1, so writes 2 and 3 must stay for whoever continues from
  // it. Once it is released, the second pin holds the floor at 2.
  assert.equal(await floor(), 1)
  assert.equal((await exported(app, first.frontier)).body.operations.length, 2)
  await release(app, first.id)
  assert.equal(await floor(), 2)
  // The second pin is never released; its age alone ends its hold.
  context.mock.timers.tick(31 * DAY_MS + 1)
  assert.equal(await floor(), 3)
})

test('compaction keeps what follows a snapshot that is still being written', async (context) => {
  const app = await start('slow pin')
  const { database } = insideOf(app.store).replica
  // Bound before the mock is set, which would otherwise call itself.
  const frozen = database.frozen.bind(database)
  // Writes and compacts after the snapshot's content is read but before the pin is answered. The
  // new write has number 1, and compaction up to 1 would remove it if an unfinished snapshot
  // didn't count as a pin.
  context.mock.method(database, 'frozen', async (read: Parameters<typeof frozen>[0]) => {
    const written = await frozen(read)
    write(app, 'meanwhile')
    await compact(app, { [app.device]: 1 })
    return written
  })
  const { body: manifest } = await pin(app)
  assert.equal((await exported(app, manifest.frontier)).body.operations[0]?.recordId, 'meanwhile')
})

test('a snapshot whose answer nobody waited for is not kept', async (context) => {
  const app = await start('impatient')
  write(app, 'a')
  const { database } = insideOf(app.store).replica
  const frozen = database.frozen.bind(database)
  const impatient = new AbortController()
  const asked = Promise.withResolvers<ServerResponse>()
  const hear = (message: unknown) => asked.resolve((message as { response: ServerResponse }).response)
  // The channel reports each request that a server of this process receives, with its response
  // object. The test needs that object to see the server's side of the connection close.
  subscribe('http.server.request.start', hear)
  // Holds the snapshot back until the client has gone and the server has noticed. The snapshot is
  // thus certain to be made for nobody.
  context.mock.method(database, 'frozen', async (read: Parameters<typeof frozen>[0]) => {
    const response = await asked.promise
    impatient.abort()
    await once(response, 'close')
    return frozen(read)
  })
  const headers = { authorization: `Bearer ${TOKEN}`, 'x-quorlin-sync-snapshot': 'manifest' }
  const url = `${app.url}/.well-known/quorlin-sync/v1/apply`
  await assert.rejects(fetch(url, { headers, signal: impatient.signal }))
  unsubscribe('http.server.request.start', hear)
  context.mock.restoreAll()
  await pin(app)
  // Polled, because the abandoned snapshot may be removed after the second pin has been answered.
  await until('only the second is left', () => readdirSync(join(app.directory, 'snapshots')).length === 1)
})

test('a store that is closed while its host is slow tells it nothing more', async () => {
  const app = await start('slow host')
  const answers: ServerResponse[] = []
  const hear = (message: unknown) => answers.push((message as { response: ServerResponse }).response)
  subscribe('http.server.request.start', hear)
  const headers = { authorization: `Bearer ${TOKEN}` }
  // The response is not read yet, so what the store announces piles up on the server's side.
  const [events] = await once(get(`${app.url}/.well-known/quorlin-sync/v1/events`, { headers }), 'response')
  unsubscribe('http.server.request.start', hear)
  const answer = answers[0] as ServerResponse
  const text = 'x'.repeat(250_000)
  // Writes until the response's buffer is full. The turn between two writes lets the store send
  // what it has.
  for (let count = 0; !answer.writableNeedDrain; count++) {
    app.store.create('notes', { count, text })
    await new Promise(setImmediate)
  }
  app.store.create('notes', { id: 'last' })
  app.store.close()
  // The listener is in place before reading starts, or the event could be missed. The drain comes
  // after the store was closed, and whatever then tried to read from it would fail the test.
  const drained = once(answer, 'drain')
  events.resume()
  await drained
})

/** A store whose disk went back to its first write, after each peer had got so many of the lost ones. */
async function setBack(...lostSeen: number[]): Promise<[ServedStore, ...ServedStore[]]> {
  let app = await start('set back')
  const backup = await start('backup')
  write(app, 'before')
  // Both are stopped before the copy, so that no file changes during it; the backup was started
  // just to get a directory of its own.
  await Promise.all([app.stop(), backup.stop()])
  rmSync(backup.directory, { recursive: true })
  cpSync(app.directory, backup.directory, { recursive: true })
  app = await restart(app)
  const peers: ServedStore[] = []
  // With `setBack(4)` the store writes `before` and four lost records, and one peer gets all five.
  // The store returned first knows just the first of them. The peers follow in the order of what
  // they had seen.
  for (let lost = 1; lost <= Math.max(...lostSeen); lost++) {
    write(app, `lost ${lost}`)
    if (!lostSeen.includes(lost)) continue
    peers.push(await start(`peer ${lost}`))
    await catchUp(app, peers.at(-1) as ServedStore)
  }
  return [await start('set back', { directory: backup.directory }), ...peers]
}

for (const noticedBy of ['an export request', 'a snapshot']) {
  for (const compacted of [false, true]) {
    test(`a set-back disk is noticed by ${noticedBy}${compacted ? ', after compaction' : ''}`, async () => {
      let [app, peer] = (await setBack(4)) as [ServedStore, ServedStore]
      write(app, 'since')
      // Compacts up to the peer's frontier, which counts writes that the set-back store no longer
      // knows.
      if (compacted) await compact(app, (await status(peer)).frontier)
      if (noticedBy === 'a snapshot') {
        await importStep(app, 'confirm', { snapshotId: (await sendSnapshot(peer, app, 'merge')).id })
      }
      // The peer counts more of this store's numbers as received than the store remembers. Sent as
      // operations, `since` could pass for one that the peer has, so a snapshot is needed.
      assert.equal(await catchUp(app, peer), 'snapshot')
      app = await restart(app)
      write(app, 'then')
      // After one snapshot, plain operations must do again, and a restart may not undo that.
      assert.equal(await catchUp(app, peer), 'operations')
      assert.deepEqual(ids(peer).slice(-2), ['since', 'then'])
      // A merged snapshot brings the lost records back from the peer. An export request tells the
      // store just the peer's numbers, so there the lost records stay away.
      if (noticedBy === 'a snapshot') assert.deepEqual(await allRecords(app), await allRecords(peer))
      else assert.deepEqual(ids(app), ['before', 'since', 'then'])
    })
  }
}

test('a set-back disk is noticed also for a second peer, which got further than the first and comes later', async () => {
  let [app, first, second] = (await setBack(4, 300)) as [ServedStore, ServedStore, ServedStore]
  assert.equal(await catchUp(app, first), 'snapshot')
  app = await restart(app)
  // The 600 writes are more than one batch of 500, and more than the 300 lost ones. Counting from
  // 1,000 gives each name four digits, so that sorting by text keeps their order.
  const since = Array.from({ length: 600 }, (_, index) => `since ${1_000 + index}`)
  write(app, ...since)
  // The second peer had seen 301 writes, the first five. Having made up for the first must not
  // make the store believe that it is in step with the second.
  assert.equal(await catchUp(app, second), 'snapshot')
  assert.equal(await catchUp(app, first), 'operations')
  for (const peer of [first, second]) {
    assert.deepEqual(
      ids(peer).filter((id) => id.startsWith('since')),
      since,
    )
  }
})

test('after the same backup has come back a second time, no write gets the number of one from in between', async () => {
  const numbers: number[] = []
  for (const time of ['first', 'second']) {
    const [app] = await setBack(4)
    // Five is `before` and the four lost writes; a peer that asks with this number lets the store
    // notice the set-back.
    await exported(app, { [app.device]: 5 })
    write(app, time)
    numbers.push((await status(app)).frontier[app.device])
  }
  // Going on at a fixed distance from the peer's number, say at 6, would give both rounds the same
  // one, and two different writes would share it.
  assert.notEqual(numbers[0], numbers[1])
})

test('what has moved after a set-back is not announced as new', async () => {
  const [app, peer] = (await setBack(4)) as [ServedStore, ServedStore]
  const headers = { authorization: `Bearer ${TOKEN}` }
  const [events] = await once(get(`${app.url}/.well-known/quorlin-sync/v1/events`, { headers }), 'response')
  let heard = ''
  events.on('data', (bytes: Buffer) => {
    heard += bytes
  })
  await catchUp(app, peer)
  write(app, 'since')
  await until('the new write', () => heard.includes('since'))
  // Checked after the new write was heard: by then an announcement of `before` would have come
  // through the same stream.
  assert(!heard.includes('before'))
  events.destroy()
})

test('a store that is too large to share says by how much', async () => {
  const app = await start('large')
  const text = 'x'.repeat(250_000)
  app.store.transaction(() => {
    // 280 records of 250,000 characters make 70,000,000 bytes of text, besides ids and clocks.
    // They are written in one transaction.
    for (let count = 0; count < 280; count++) app.store.create('notes', { text })
  })
  const { status, body } = await pin(app)
  assert.equal(status, 413)
  assert.match(body.error, /too large to share, by 2\.9 MB/)
})

/** Hands over a snapshot that no store has made. */
async function sendForged(to: ServedStore, records: object[]): Promise<number> {
  const id = randomUUID()
  const text = snapshotChunkText(id, 0, records.map(stableStringify))
  // The receiver's own manifest serves as the template, so workspace and generation fit, and the
  // hash and size of the chunk are right. A refusal can then concern just the records.
  const { body: template } = await pin(to)
  const chunks = [{ index: 0, sha256: hash('sha256', text), bytes: Buffer.byteLength(text) }]
  const manifest = { ...template, id, recordCount: records.length, chunks }
  await importStep(to, 'begin', { manifest, mode: 'merge' })
  const { status } = await importStep(to, 'chunk', { chunk: JSON.parse(text) })
  // Confirmed only if the chunk was taken. The status returned is the chunk's.
  if (status === 200) await importStep(to, 'confirm', { snapshotId: id })
  return status
}

test('no member’s snapshot keeps a store from sending its own writes, or all of its records', async () => {
  const [app, peer] = [await start('deceived'), await start('peer')]
  // The clock names the receiving store itself as the writer, though it never wrote these records.
  const clock = { lamport: 9, deviceId: app.device }
  // A thousand fields, each with its own clock, make one record that needs many clocks to be sent.
  const document = Object.fromEntries(Array.from({ length: 1_000 }, (_, index) => [`field ${index}`, index]))
  const clocks = Object.fromEntries([...Object.keys(document), '$exists'].map((name) => [name, clock]))
  const many = { collection: 'notes', id: 'many', document, clocks, tombstone: false }
  assert.equal(await sendForged(app, [many]), 200)
  write(app, 'since')
  await catchUp(app, peer)
  assert.deepEqual(await allRecords(peer), await allRecords(app))

  const large = (length: number) => ({
    ...{ collection: 'a', id: 'b', clocks: { text: clock }, tombstone: false },
    document: { text: 'x'.repeat(length) },
  })
  // The size of the record without its text is taken off, and each x is one byte, so the whole
  // record comes to exactly `MAX_RECORD_BYTES`. Even that must be refused.
  const most = MAX_RECORD_BYTES - Buffer.byteLength(stableStringify(large(0)))
  assert.notEqual(await sendForged(app, [large(most)]), 200)
  // The same record id as the refused one, with another field. Had the large one been taken, the
  // two would merge into a record above the limit, which could no longer be passed on.
  peer.store.create('a', { id: 'b', more: 'x'.repeat(1_000) })
  await catchUp(peer, app)
  await sendSnapshot(app, await start('joiner', { environment: JOINING }))
})
