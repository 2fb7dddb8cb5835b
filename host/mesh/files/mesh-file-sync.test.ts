/*
 * Tests file sync between devices that each have their own app store, identity and database. Most
 * tests use `setUp`, which joins three devices by an in-memory transport: a request goes straight
 * to the holder's handler, and each piece passes through a hook that can spoil it or break the
 * connection. Time stands still unless a test moves it, so retries come due only when intended.
 * The last test runs a whole mesh group instead, to set clocks apart.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { SignedFileRequest } from '../../../runtime/app-sync/protocol/file-transfer.mts'
import { serveStore, TOKEN, WORKSPACE } from '../../../runtime/app-sync/testing/served-store.ts'
import { onlyAsRoot } from '../../../tests/support/only-as-root.ts'
import { until } from '../../../tests/support/until.ts'
import { loadDeviceIdentity } from '../../membership/device-identity.ts'
import { SyncBridgeClient } from '../app-bridge/sync-bridge-client.ts'
import { openMeshDatabase } from '../database/mesh-store.ts'
import { referenceTo, SYNC_DECLARATION, storeFile } from '../testing/app-files.ts'
import { MeshGroup } from '../testing/mesh-group.ts'
import type { FileRequestHandler, FileTransport } from '../transport/sync-transport.ts'
import { MeshFileSync } from './mesh-file-sync.ts'

const MIB = 1_048_576
/**
 * At 2.5 MiB it travels in three pieces, at 0, 1 MiB and 2 MiB, the last of them half as long. The
 * piece counts and offsets below rest on this.
 */
const picture = randomBytes(2.5 * MIB)
const file = referenceTo(picture)

/** Two holders of the picture and a reader whose record refers to it. Endpoint ids are device ids. */
async function setUp(t: TestContext, readerFolder?: string) {
  // All devices share this map, so deleting an entry ends that device's membership in the eyes of
  // every other one.
  const members = new Map<string, string>()
  const handlers = new Map<string, FileRequestHandler>()
  // The fields are read at each use, so a test can change the clock, the holders or the hook even
  // amid a download.
  const network = {
    now: Date.now(),
    online: [] as { deviceId: string }[],
    requests: [] as SignedFileRequest[],
    inTransit: (_holder: string, _offset: number, bytes: Buffer) => bytes,
  }

  // An error thrown by the hook or by `onChunk` rejects the fetch, rather than giving a `failed`
  // outcome. Each piece is awaited before the next is read, so the writes stay in order.
  const fetch: FileTransport['fetch'] = async ({ deviceId = '' }, signedRequest, { onChunk }) => {
    network.requests.push(signedRequest)
    const remoteEndpointId = signedRequest.request.requesterEndpointId
    const answer = await handlers.get(deviceId)?.({ signedRequest, remoteEndpointId })
    if (!answer?.ok) return { outcome: 'refused', code: answer?.code ?? 'BUSY' }
    const { start, bytes, read } = answer.source
    // The end of a read is inclusive. Resumed at 1 MiB, the picture is read as 1048576 to 2097151
    // and then 2097152 to 2621439. A start at or beyond the end sends nothing and still completes.
    for (let offset = start; offset < bytes; offset += MIB) {
      const piece = Buffer.from(await read(offset, Math.min(bytes, offset + MIB) - 1))
      await onChunk(offset, network.inTransit(deviceId, offset, piece))
    }
    return { outcome: 'complete' }
  }

  async function addDevice(name: string, holds: boolean, directory?: string) {
    const app = await serveStore(name, { directory })
    const hostFolder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-file-sync-'))
    const identity = loadDeviceIdentity({ secretPath: join(hostFolder.path, 'identity.json') })
    const { deviceId } = identity
    const db = openMeshDatabase(join(hostFolder.path, 'mesh.sqlite'))
    // Each device has its own scope, so one can move to another epoch or generation while the
    // others stay behind.
    const scope = { keyEpoch: 1, generation: 1, appRuns: true }
    const bridge = new SyncBridgeClient({
      baseUrl: app.url,
      declaration: SYNC_DECLARATION,
      token: TOKEN,
      // While the app is stopped, every bridge call fails here, before it reaches the server that
      // in fact still runs.
      fetchImpl: async (...request) =>
        scope.appRuns ? globalThis.fetch(...request) : assert.fail('The app is not running'),
    })
    const sync = new MeshFileSync({
      db,
      identity,
      bridge,
      appReady: () => scope.appRuns,
      now: () => network.now,
      transport: { serve: (handler) => handlers.set(deviceId, handler), fetch },
      authority: {
        workspaceId: WORKSPACE,
        keyEpoch: () => scope.keyEpoch,
        generation: () => scope.generation,
        // This never objects, so in these tests a removed member is noticed only by its missing
        // public key.
        assertRemote: () => {},
        memberPublicKeyPem: (id) => members.get(id) ?? assert.fail('not a member'),
        localEndpointId: () => deviceId,
        holders: () => network.online,
      },
    })
    // Sync stops first, because it still uses the database and the bridge that are closed after
    // it.
    t.after(async () => {
      await sync.stop()
      db.close()
      hostFolder.remove()
      await app[Symbol.asyncDispose]()
    })
    members.set(deviceId, identity.publicKeyPem)
    if (holds) await storeFile(bridge, picture)
    // Every device gets the record directly, as no records are synced here. A holder needs it too:
    // it refuses a file that none of its records refers to.
    app.store.create('photos', { id: 'photo', file })
    const lastError = () => db.prepare('SELECT last_error FROM mesh_file_jobs').get()?.last_error
    return { deviceId, app, bridge, sync, scope, lastError }
  }

  const [first, second] = [await addDevice('first', true), await addDevice('second', true)]
  const reader = await addDevice('reader', false, readerFolder)
  // One pass doesn't move the clock. Its last step asks the reader's app, so it can't be used
  // where the app ends up stopped.
  async function pass() {
    await reader.sync.reconcile()
    await reader.sync.settled()
    return (await reader.bridge.fileStatus(file.hash)).state
  }
  const offsets = () => network.requests.map(({ request }) => request.offset)
  return { network, members, handlers, first, second, reader, pass, offsets }
}

test('the app’s files are listed once for a burst of edits', async (t) => {
  const { reader } = await setUp(t)
  const list = t.mock.method(reader.bridge, 'fileInventory')
  for (let edits = 0; edits < 10; edits++) reader.sync.reconcileAfterBurst(() => assert.fail())
  // The calls above return before the list is made, so the test has to wait for the first one
  // before it can settle and count.
  await until('the list', () => list.mock.callCount() > 0)
  await reader.sync.settled()
  assert.equal(list.mock.callCount(), 1)
})

test('a file waits for a holder, and goes on where it was cut off', async (t) => {
  const { network, first, reader, pass, offsets } = await setUp(t)
  // The empty file needs no holder, since its content is known from its hash. It is therefore done
  // in the first pass, and only the picture stays pending.
  reader.app.store.create('photos', { file: referenceTo(Buffer.alloc(0)) })
  assert.equal(await pass(), 'missing')
  assert.deepEqual(reader.sync.status(), { pending: 1, pendingBytes: file.bytes, waiting: 1, downloading: 0 })

  network.online = [first]
  let meanwhile: unknown
  // The first piece is stored and the second breaks the connection, which leaves 1 MiB to resume
  // from. The status is taken here because the job counts as downloading only during the transfer.
  network.inTransit = (_holder, offset, bytes) => {
    meanwhile = reader.sync.status()
    return offset < MIB ? bytes : assert.fail('connection lost')
  }
  assert.equal(await pass(), 'partial')
  assert.deepEqual(meanwhile, { pending: 1, pendingBytes: file.bytes, waiting: 0, downloading: 1 })
  network.inTransit = (_holder, _offset, bytes) => bytes
  assert.equal(await pass(), 'partial', 'the retry is not due yet')
  network.now += 10_000
  assert.equal(await pass(), 'ready')
  // Just two requests: the pass before the retry was due sent none, and the later one began after
  // the stored 1 MiB.
  assert.deepEqual(offsets(), [0, MIB])
  assert.equal(reader.sync.status().pending, 0)
})

test('a file comes as soon as it can after the app was stopped, before or amid its download', async (t) => {
  const { network, first, reader, pass } = await setUp(t)
  assert.equal(await pass(), 'missing')
  reader.scope.appRuns = false
  // Fifty minutes of retries pass with the app stopped. Were they counted as failures with growing
  // delays, the job would not be due when the app returns.
  for (let retries = 0; retries < 10; retries++) {
    network.now += 300_000
    reader.sync.kick()
    await reader.sync.settled()
  }
  reader.scope.appRuns = true
  network.online = [first]
  // The app stops as the second piece arrives, so writing that piece fails on the reader's own
  // side.
  network.inTransit = (_holder, offset, bytes) => {
    reader.scope.appRuns = offset < MIB
    return bytes
  }
  // `pass` would fail here, as it asks the stopped app for the file's status.
  await reader.sync.reconcile()
  await reader.sync.settled()
  assert.equal(reader.scope.appRuns, false, 'the download has begun')
  reader.scope.appRuns = true
  network.inTransit = (_holder, _offset, bytes) => bytes
  // The clock has not moved since the interruption, so the job must be due again at once.
  assert.equal(await pass(), 'ready')
})

test('wrong bytes are discarded and fetched from the start, from the next holder', async (t) => {
  const { network, first, second, pass, offsets } = await setUp(t)
  network.online = [first, second]
  network.inTransit = (holder, _offset, bytes) => (holder === first.deviceId ? bytes.fill(0) : bytes)
  assert.equal(await pass(), 'ready')
  // The zeros are found out only when the whole file is published. Nothing had been stored before
  // the first holder was asked, so it isn't asked again, and the second starts at 0.
  assert.deepEqual(offsets(), [0, 0])
})

test('a holder that breaks off after wrong bytes keeps the file from nobody', async (t) => {
  const { network, first, second, pass, offsets } = await setUp(t)
  network.online = [first, second]
  network.inTransit = (holder, offset, bytes) => {
    if (holder === second.deviceId) return bytes
    return offset < MIB ? bytes.fill(0) : assert.fail('connection lost')
  }
  assert.equal(await pass(), 'partial')
  network.now += 10_000
  assert.equal(await pass(), 'ready')
  // The first holder leaves 1 MiB of zeros. The second attempt begins with the other holder, which
  // continues at 1 MiB; the whole then mismatches and is discarded. Since that holder had only
  // added to older bytes, it is asked once more, from 0.
  assert.deepEqual(offsets(), [0, MIB, 0])
})

// `named` is the size in the reader's record, `held` what it has stored already, and `missing` the
// pieces still to be sent. In the last case 4 MiB are held, more than the file has: nothing
// follows them, publishing fails, and all three pieces come anew.
for (const { named, held, missing } of [
  { named: 0, held: 0, missing: 3 },
  { named: 1, held: MIB, missing: 2 },
  { named: 100 * MIB, held: MIB, missing: 2 },
  { named: 100 * MIB, held: 4 * MIB, missing: 3 },
]) {
  const sizes = `which is said to have ${named} bytes, and of which ${held / MIB} MB are here`
  test(`a file of 2.5 MB, ${sizes}, arrives at once`, async (t) => {
    const { network, first, reader, pass } = await setUp(t)
    network.online = [first]
    const pieces = t.mock.fn(network.inTransit)
    network.inTransit = pieces
    reader.app.store.patch('photos', 'photo', { file: { ...file, bytes: named } })
    // An empty file with a wrong size of 5 must be published with 0 bytes, whatever the record
    // says.
    reader.app.store.create('photos', { file: { ...referenceTo(Buffer.alloc(0)), bytes: 5 } })
    // Zeros follow the picture, so that more can be held than the file has: of 4 MiB, the first
    // 2.5 are right.
    const copy = Buffer.concat([picture, Buffer.alloc(2 * MIB)])
    for (let offset = 0; offset < held; offset += MIB)
      await reader.bridge.writeFile(file.hash, offset, copy.subarray(offset, offset + MIB))
    assert.equal(await pass(), 'ready')
    assert.equal(pieces.mock.callCount(), missing)
    assert.equal(reader.sync.status().pending, 0)
  })
}

test('a holder of an earlier version, which sends a file only for its right size, does so in the end', async (t) => {
  const { network, handlers, first, reader, pass } = await setUp(t)
  network.online = [first]
  const serve = handlers.get(first.deviceId)!
  // `fetch` notes a request before it calls the handler, so the last one noted is the one being
  // answered.
  handlers.set(first.deviceId, (asked) =>
    network.requests.at(-1)?.request.bytes === file.bytes
      ? serve(asked)
      : { ok: false, code: 'FILE_MISSING' },
  )
  // Two records now name different sizes for one hash, and this holder accepts only the true one.
  reader.app.store.create('a', { file: { ...file, bytes: 1 } })
  const states = new Set<string>()
  // `add` returns the set, which is truthy, so only `ready` ends the loop. Ten minutes pass after
  // each try to make the next one due.
  while (!states.has('ready') && states.add(await pass())) network.now += 10 * 60_000
})

test('files leave room for records on a small disk, and come once it has more', onlyAsRoot, async (t) => {
  const disk = mkdtempDisposableSync(join(tmpdir(), 'quorlin-small-disk-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=8m', 'tmpfs', disk.path])
  t.after(() => {
    // A lazy unmount detaches the disk even while the store still has files open on it.
    execFileSync('umount', ['--lazy', disk.path])
    disk.remove()
  })
  const { network, first, reader, pass } = await setUp(t, disk.path)
  network.online = [first]
  const photos = [file]
  for (let count = 0; count < 3; count++) {
    const content = randomBytes(2.5 * MIB)
    const photo = await storeFile(first.bridge, content)
    // The reader starts with 1 MiB of each of three files, so 3 of the 8 MiB are taken by
    // unfinished downloads. The four files together need 10 MiB and can't all fit.
    await reader.bridge.writeFile(photo.hash, 0, content.subarray(0, MIB))
    for (const { store } of [first.app, reader.app]) store.create('photos', { file: photo })
    photos.push(photo)
  }
  async function retry() {
    for (let passes = 0; passes < 5; passes++) {
      network.now += 300_000
      await pass()
    }
  }
  await retry()
  // This record must still find room after the downloads have taken what they could.
  reader.app.store.create('notes', { text: 'x'.repeat(200_000) })
  const none = { pending: 0, pendingBytes: 0, waiting: 0, downloading: 0 }
  assert.deepEqual(reader.sync.status(), { ...none, withoutRoom: 2 })
  const states = await Promise.all(
    photos.map(async ({ hash }) => (await reader.bridge.fileStatus(hash)).state),
  )
  // The two that didn't fit are `missing`, not `partial`: their pieces were discarded to free the
  // space.
  assert.deepEqual(states.sort(), ['missing', 'missing', 'ready', 'ready'])
  const asked = network.requests.length
  await retry()
  // The lack of room shows when the reader asks its own store for the status, before any holder is
  // asked.
  assert.equal(network.requests.length, asked, 'no device sends what has no room')

  execFileSync('mount', ['-o', 'remount,size=32m', disk.path])
  await retry()
  assert.deepEqual(reader.sync.status(), none)
})

test('a file that no record refers to any more is given up', async (t) => {
  const { reader, pass } = await setUp(t)
  // With no holder online the job is left waiting, so the next pass has something to give up.
  await pass()
  reader.app.store.delete('photos', 'photo')
  await pass()
  assert.equal(reader.sync.status().pending, 0)
})

test('a device that is removed during a download gets no more of it', async (t) => {
  const { network, members, first, reader, pass } = await setUp(t)
  network.online = [first]
  // `delete` returns true only the first time. The first piece passes and ends the membership on
  // the way; a second piece would fail with `sent`, which the error checked below rules out.
  network.inTransit = (_holder, _offset, bytes) =>
    members.delete(reader.deviceId) ? bytes : assert.fail('sent')
  assert.equal(await pass(), 'partial')
  assert.equal(reader.lastError(), 'File stream authority ended')
  network.now += 5_000
  await pass()
  // The first attempt was cut off amid the stream, while this one is refused before any bytes are
  // sent.
  assert.equal(reader.lastError(), 'Refused: UNAUTHORIZED')
})

test('a request is good only as signed, from its endpoint, in its scope and in its time', async (t) => {
  const { network, handlers, first, reader, pass } = await setUp(t)
  network.online = [first]
  await pass()
  const [signed] = network.requests
  // Gives true for an accepted request and the refusal code otherwise. By default it repeats the
  // reader's real request, so each check below changes one thing.
  async function ask(signedRequest: unknown = signed, remoteEndpointId = reader.deviceId) {
    const answer = await handlers.get(first.deviceId)?.({ signedRequest, remoteEndpointId })
    return answer?.ok || answer?.code
  }
  assert.equal(await ask(), true)
  assert.equal(await ask({}), 'INVALID_REQUEST')
  assert.equal(await ask(signed, 'a stranger'), 'UNAUTHORIZED')
  // The signature covers the offset, so changing it leaves a signature that no longer fits.
  assert.equal(await ask({ ...signed, request: { ...signed?.request, offset: 1 } }), 'UNAUTHORIZED')
  for (const changed of ['keyEpoch', 'generation'] as const) {
    first.scope[changed] = 2
    assert.equal(await ask(), 'UNAUTHORIZED')
    // The scope is put back so that the next refusal has a cause of its own.
    first.scope[changed] = 1
  }
  first.app.store.delete('photos', 'photo')
  // The holder still stores the bytes, but without a record that refers to them it doesn't offer
  // them.
  assert.equal(await ask(), 'FILE_MISSING')
  network.now += 60_000
  assert.equal(await ask(), 'UNAUTHORIZED')
  first.sync.pause()
  // By now the request is also too old and its record is gone, so `BUSY` shows that a pause is
  // checked before either.
  assert.equal(await ask(), 'BUSY')
})

test('files arrive though clocks differ by minutes, and no less with a device that knows only its own', async (t) => {
  await using group = await MeshGroup.start(2)
  const [holder, reader] = group.abc
  // Seconds by which each device's clock is ahead of Connect's. The clocks look them up at every
  // call, so a case can change them without a restart.
  const seconds = new Map<string, number>()
  for (const device of [holder, reader]) {
    const now = () => group.connect.now() + (seconds.get(device.id) ?? 0) * 1000
    await device.stop()
    await device.membership.restart({ now })
    device.options = { now: () => new Date(now()) }
    await device.start()
  }
  // Seventy seconds is more than the minute a request may be old. In the first case the reader's
  // own clock would make its request 70 seconds old on arrival, but it stamps the later Connect
  // time. In the fourth the holder knows only its clock, 70 ahead, and the reader's equally fast
  // clock gives a stamp that is fresh to it.
  const cases = [
    { holderAhead: 0, readerAhead: -70 },
    { holderAhead: 70, readerAhead: 0 },
    { holderAhead: 140, readerAhead: -140 },
    { holderAhead: 70, readerAhead: 70, knowsOnlyItsOwn: holder },
    { holderAhead: -70, readerAhead: -70, knowsOnlyItsOwn: reader },
  ]
  for (const { holderAhead, readerAhead, knowsOnlyItsOwn } of cases) {
    seconds.set(holder.id, holderAhead).set(reader.id, readerAhead)
    // Undoes the previous case's mock, so that both devices know Connect's time again unless this
    // case says otherwise.
    t.mock.restoreAll()
    if (knowsOnlyItsOwn) t.mock.method(knowsOnlyItsOwn.mesh.connect!, 'time', knowsOnlyItsOwn.mesh.now)
    await group.refresh()
    const photo = await storeFile(holder.bridge, randomBytes(1000))
    holder.store.create('photos', { file: photo })
    await group.until('the record', () => reader.records('photos').length === holder.records('photos').length)
    await group.refresh(31_000)
    await reader.mesh.files?.settled()
    const { state } = await reader.bridge.fileStatus(photo.hash)
    assert.equal(state, 'ready', `${holderAhead}, ${readerAhead}`)
  }
})
