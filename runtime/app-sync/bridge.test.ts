/*
 * Runs stores behind real HTTP servers, talks to them as the host and as the app's page do, and
 * compares the answers with what the stores then hold. Apps come from `startApp`, which puts them
 * on one shared stack that is disposed after the last test. Where two stores meet, operations
 * exported from one are applied to the other, or a snapshot travels in chunks, and records and
 * frontiers are compared at the end. Sequence numbers in the checks count the local writes before
 * them, so one more write in a test shifts the numbers after it.
 */
import assert from 'node:assert/strict'
import { hash, randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { stableStringify } from './protocol/canonical.mts'
import { validateSyncOperation } from './protocol.mts'
import { snapshotManifestDigest } from './snapshot-validator.mts'
import {
  allRecords,
  apply,
  ask,
  chunkOf,
  exported,
  importStep,
  type Json,
  sendSnapshot,
  status,
} from './testing/host-requests.ts'
import { type ServedStore, type ServeOptions, serveStore, TOKEN, WORKSPACE } from './testing/served-store.ts'

/**
 * Disposes in reverse order of starting, also after a failed test, so that no server keeps the
 * process alive.
 */
const apps = new AsyncDisposableStack()
after(() => apps.disposeAsync())

/**
 * The body is typed as `Json`, so that the checks can read its fields without a cast.
 */
type App = ServedStore & {
  page: (path: string, init?: RequestInit) => Promise<Omit<Response, 'json'> & { json: () => Promise<Json> }>
}

/**
 * `page` sends no token, unlike the `ask` and `apply` helpers that speak for the host. A test that
 * wants to reopen a store passes the `directory` of the earlier app.
 */
async function startApp(name: string, options?: ServeOptions): Promise<App> {
  const app = apps.use(await serveStore(name, options))
  return { ...app, page: (path, init) => fetch(`${app.url}/api/quorlin/${path}`, init) }
}

test('only the host’s token opens the host’s endpoints, and an app without one runs on', async () => {
  const app = await startApp('tokens')
  const orphan = await startApp('orphan', { token: '' })
  for (const path of ['events', 'apply', 'files']) {
    // Two of these are near misses: the token with one character too many, and the token without
    // its scheme.
    for (const authorization of ['', 'Bearer wrong', `Bearer ${TOKEN}x`, TOKEN]) {
      assert.equal((await ask(app, path, { authorization })).status, 401, `${path} with "${authorization}"`)
    }
    // `Bearer undefined` is what a missing token would turn into inside a template string. The
    // token that opens the other app must fail here as well.
    for (const authorization of ['', 'Bearer ', 'Bearer undefined', `Bearer ${TOKEN}`]) {
      assert.equal((await ask(orphan, path, { authorization })).status, 401)
    }
  }
  // Without a token only the host is shut out. Local writes and the page's reads go on.
  orphan.store.create('notes', { text: 'still here' })
  assert.equal((await (await orphan.page('records/notes')).json()).length, 1)
})

test('export pages carry the store’s own operations in order, until they are compacted', async () => {
  const app = await startApp('pages')
  const other = await startApp('pages-other')
  // This operation ends up in `app` too, but under another origin, so none of the export pages
  // below may carry it.
  other.store.create('notes', { text: 'from elsewhere' })
  const foreign = (await exported(other, {})).body.operations
  assert.equal((await apply(app, other.device, foreign)).body.outcome, 'committed')
  // One transaction, yet each record gets an operation of its own, with the sequences 1 to 1,100.
  app.store.transaction(() => {
    for (let count = 0; count < 1_100; count++) app.store.create('notes', { count })
  })

  const seen: number[] = []
  // The frontier says what the asker has already. With 50 known, the first page starts at 51.
  let page = (await exported(app, { [app.device]: 50 })).body
  for (;;) {
    // A page has two limits, 500 operations and 1 MiB, and whichever is reached first ends it.
    assert.ok(page.operations.length <= 500)
    assert.ok(Buffer.byteLength(JSON.stringify(page)) < 1_048_576)
    assert.equal(page.origin, app.device)
    assert.deepEqual([page.from, page.to], [page.operations[0].seq, page.operations.at(-1).seq])
    for (const operation of page.operations) {
      validateSyncOperation(operation, {
        workspaceId: WORKSPACE,
        dataGeneration: 1,
        authenticatedOrigin: app.device,
      })
      seen.push(operation.seq)
    }
    // The host keeps the cursor of the last page too.
    assert.equal(typeof page.nextCursor, 'string')
    if (!page.hasMore) break
    // The frontier stays at 50 in each request. It is the cursor that moves the pages on.
    page = (await exported(app, { [app.device]: 50 }, { 'x-quorlin-sync-replay-cursor': page.nextCursor }))
      .body
  }
  // 51 to 1,100 makes 1,050 numbers, with no gap and no repetition where pages meet.
  assert.deepEqual(
    seen,
    Array.from({ length: 1_050 }, (_, index) => index + 51),
  )

  // Eight records of 200,000 characters come to about 1.6 MB. Here the size ends the page, long
  // before the count could.
  const large = 'x'.repeat(200_000)
  for (let count = 0; count < 8; count++) app.store.create('large', { large })
  const largePage = (await exported(app, { [app.device]: 1_100 })).body
  assert.ok(largePage.hasMore && Buffer.byteLength(JSON.stringify(largePage)) < 1_048_576)

  // Asks for a closed range of one origin: 7 to 9 gives three operations.
  const range = (from: number, to: number, origin = app.device) =>
    ask(app, 'apply', {
      'x-quorlin-sync-range': 'export',
      'x-quorlin-sync-origin': origin,
      'x-quorlin-sync-from': String(from),
      'x-quorlin-sync-to': String(to),
    })
  assert.deepEqual(
    (await range(7, 9)).body.operations.map(({ seq }: { seq: number }) => seq),
    [7, 8, 9],
  )
  // The same eight large records don't fit into one answer. `to` then tells where it really ended,
  // and the number of operations must agree with it: ending at 1,105 would mean five.
  const shortened = (await range(1_101, 1_108)).body
  assert.ok(shortened.to < 1_108 && shortened.operations.length === shortened.to - 1_100)
  // The store holds this operation, since it was applied above, but it hands out ranges of its own
  // origin only.
  assert.equal((await range(1, 1, other.device)).body.outcome, 'reset-required')

  const compact = { 'x-quorlin-sync-compact': 'apply' }
  // The store's own 1,108 operations go, which are 1,100 small and eight large ones. The foreign
  // one isn't counted.
  const compacted = (await ask(app, 'apply', compact, { frontier: { [app.device]: 1_108 } })).body
  assert.deepEqual(compacted, { deleted: 1_108, retainedFloor: { [app.device]: 1_108 } })
  // Who knows 1,107 would need 1,108, which is gone, so operations can't help any more.
  const reset = (await exported(app, { [app.device]: 1_107 })).body
  assert.deepEqual(
    [reset.outcome, reset.operations, reset.hasMore, reset.nextCursor, reset.retainedFloor],
    ['reset-required', [], false, null, 1_108],
  )
  // Who stands exactly at the floor misses nothing and gets an ordinary empty page.
  assert.deepEqual((await exported(app, { [app.device]: 1_108 })).body.operations, [])
  app.store.create('notes', { after: 'compaction' })
  // The numbering goes on after compaction. Starting again at 1 would clash with sequences that
  // others have received.
  assert.equal((await exported(app, { [app.device]: 1_108 })).body.operations[0].seq, 1_109)

  // The cursor names another device than the one whose operations are exported.
  const foreignCursor = { 'x-quorlin-sync-replay-cursor': `1.${other.device}.3` }
  assert.equal((await exported(app, {}, foreignCursor)).body.code, 'SYNC_CURSOR_INVALID')
})

test('batches are refused for good, put off, or taken once', async () => {
  const source = await startApp('batch-source')
  for (let count = 0; count < 3; count++) source.store.create('notes', { count })
  const operations = (await exported(source, {})).body.operations
  const app = await startApp('batch-target')
  const [first, second, third] = operations
  // The id repeats device and sequence, so it has to change along with `seq`. The record stays
  // that of `first`.
  const distant = (seq: number) => ({ ...first, seq, id: `1:${source.device}:${seq}` })
  const spoofed = {
    ...first,
    deviceId: app.device,
    replicaIncarnationId: app.device,
    id: `1:${app.device}:1`,
  }
  // The largest integer that a number holds exactly. A store that took over this clock couldn't
  // count past it for its own next write.
  const lamport = Number.MAX_SAFE_INTEGER
  const clock = { lamport, deviceId: source.device }
  const leaping = { ...first, lamport, clocks: { count: clock, $exists: clock } }
  const oversized = { ...first, patch: { count: 'x'.repeat(262_144) } }

  // Each row has a name, the batch, the sender, the data generation, and the expected status and
  // code. 409 and 422 refuse for good, while 503 puts off a batch that may be sent again later.
  for (const [name, batch, from, generation, expected] of [
    ['another generation', [first], source.device, 2, [409, 'STALE_DATA_GENERATION']],
    [
      'another workspace',
      [{ ...first, workspaceId: 'x' }],
      source.device,
      1,
      [422, 'INVALID_OPERATION_SCOPE'],
    ],
    [
      'the store’s own collection',
      [{ ...first, collection: '$' }],
      source.device,
      1,
      [422, 'INVALID_OPERATION'],
    ],
    ['another sender', [first], app.device, 1, [422, 'SPOOFED_OPERATION_ORIGIN']],
    [
      'this store’s own origin',
      [{ ...spoofed, clocks: {}, patch: {}, exists: undefined }],
      app.device,
      1,
      [422, 'SPOOFED_OPERATION_ORIGIN'],
    ],
    ['a clock that leaves none to write with', [leaping], source.device, 1, [503, 'SYNC_COUNTER_AHEAD']],
    ['a field that no snapshot can carry', [oversized], source.device, 1, [422, 'OVERSIZED_RECORD']],
    [
      'one bad operation among good ones',
      [first, { ...second, version: 3 }],
      source.device,
      1,
      [422, 'INCOMPATIBLE_SYNC_PROTOCOL'],
    ],
    ['a sequence beyond the receipts', [distant(100_001)], source.device, 1, [503, 'SYNC_RECEIPTS_FULL']],
  ] as const) {
    const { status: code, body } = await apply(app, from, [...batch], generation)
    assert.deepEqual([code, body.code], expected, name)
  }
  // Nothing stuck, not even `first` from the batch whose second operation was bad: a batch is
  // taken whole or not at all.
  assert.deepEqual(app.store.list('notes'), [])

  // The third operation comes alone and twice in one batch. The first copy counts and the second
  // doesn't. The frontier stays at 0 because 1 and 2 are missing, so 3 is noted as sparse.
  const sparse = (await apply(app, source.device, [third, third])).body
  assert.deepEqual(sparse.applied, [true, false])
  assert.deepEqual(sparse.receiptState, {
    frontier: { [app.device]: 0, [source.device]: 0 },
    sparse: { [source.device]: [3] },
    missingRanges: { [source.device]: [{ from: 1, to: 2 }] },
  })
  // With 3 and 1,204 received, 4 to 1,203 are missing. Gaps are reported in ranges of at most 500,
  // so these 1,200 numbers become 500, 500 and 200.
  const far = (await apply(app, source.device, [distant(1_204)])).body
  assert.deepEqual(far.receiptState.missingRanges[source.device], [
    { from: 1, to: 2 },
    { from: 4, to: 503 },
    { from: 504, to: 1_003 },
    { from: 1_004, to: 1_203 },
  ])
  // The batch counts as committed although the store had its third operation before, because the
  // other two are new.
  assert.equal((await apply(app, source.device, operations)).body.outcome, 'committed')
  // The frontier is 3, the end of the unbroken run. 1,204 is beyond it, behind a gap.
  const repeated = (await apply(app, source.device, operations)).body
  assert.deepEqual([repeated.outcome, repeated.frontier[source.device]], ['idempotent', 3])
  // Still three records, since the distant operation was a copy of `first` and wrote to the same
  // one.
  assert.equal(app.store.list('notes').length, 3)
})

test('a pinned snapshot makes an empty store equal to its source, also after an interruption', async () => {
  const source = await startApp('snapshot-source')
  // 900 texts of 900 characters are over 800,000 bytes, enough for more than one chunk and too
  // much for a single answer.
  source.store.transaction(() => {
    for (let count = 0; count < 900; count++) source.store.create('notes', { count, text: 'y'.repeat(900) })
  })
  // The deletion is an operation as well, which makes the frontier 901.
  source.store.delete('notes', source.store.list('notes')[0]?.id as string)
  // Asking for the manifest pins the state. The chunks read later must show this moment, whatever
  // is written after it.
  const { body: manifest } = await ask(source, 'apply', { 'x-quorlin-sync-snapshot': 'manifest' })
  // Only the moment counts in which it was pinned.
  const expected = { records: source.store.list('notes'), frontier: { [source.device]: 901 } }
  source.store.create('notes', { count: 'later' })
  assert.ok(manifest.chunks.length > 1)
  const whole = await ask(source, 'apply', { 'x-quorlin-sync-snapshot': 'export' })
  assert.deepEqual([whole.status, whole.body.code], [413, 'SYNC_WIRE_LIMIT'])

  let target = await startApp('snapshot-target')
  assert.equal((await status(target)).bootstrapInitialized, false)
  await importStep(target, 'begin', { manifest, mode: 'initial' })
  // A real chunk with one document changed. It must be refused and must not count as received,
  // which the 1 in the next answers confirms.
  const wrong = (await chunkOf(source, manifest, 0)) as { records: { document: object }[] }
  ;(wrong.records[0] as { document: object }).document = { count: -1 }
  assert.equal((await importStep(target, 'chunk', { chunk: wrong })).body.code, 'INVALID_SNAPSHOT')
  // Chunks may come in any order, so the second goes first.
  await importStep(target, 'chunk', { chunk: await chunkOf(source, manifest, 1) })
  // Finishing too early isn't an error that ends the import. The answer tells how many chunks have
  // arrived and how many there are.
  const early = (await importStep(target, 'finalize', { snapshotId: manifest.id })).body
  assert.deepEqual([early.outcome, early.received, early.total], ['retryable', 1, manifest.chunks.length])

  // The same directory is opened again. The chunk received before the stop must still count when
  // the import begins anew.
  await target.stop()
  target = await startApp('snapshot-target', { directory: target.directory })
  assert.equal((await importStep(target, 'begin', { manifest, mode: 'initial' })).body.received, 1)
  // This sends the chunk that is already there once more, which must do no harm. Having all chunks
  // doesn't complete the import, as only `finalize` does that.
  for (const { index } of manifest.chunks) {
    const { body } = await importStep(target, 'chunk', { chunk: await chunkOf(source, manifest, index) })
    assert.equal(body.completed, false)
  }
  const done = await importStep(target, 'finalize', { snapshotId: manifest.id })
  assert.deepEqual(done.body.frontier, { [target.device]: 0, ...expected.frontier })
  assert.deepEqual(target.store.list('notes'), expected.records)
  // A host that missed the answer may ask again, through `finalize` or `begin`, and gets the same
  // result without a second import.
  assert.deepEqual((await importStep(target, 'finalize', { snapshotId: manifest.id })).body, done.body)
  const again = (await importStep(target, 'begin', { manifest, mode: 'initial' })).body
  assert.deepEqual([again.completed, again.result], [true, done.body])
  assert.equal((await status(target)).bootstrapInitialized, true)

  const release = { 'x-quorlin-sync-snapshot-export': 'release' }
  const released = await ask(source, 'apply', release, { snapshotId: manifest.id })
  assert.deepEqual(released.body, { snapshotId: manifest.id, releasedChunks: manifest.chunks.length })
  // The source's folder is empty because of the release. The target has cleared its received
  // chunks by itself.
  for (const { directory } of [source, target])
    assert.deepEqual(readdirSync(join(directory, 'snapshots')), [])
})

test('a released or lost snapshot can be kept again while the records are the same', async () => {
  const app = await startApp('retain')
  app.store.create('notes', { text: 'same' })
  const { body: manifest } = await ask(app, 'apply', { 'x-quorlin-sync-snapshot': 'manifest' })
  // The host sends back the whole manifest, from which the store can tell whether it would still
  // produce the same snapshot.
  const retain = () => ask(app, 'apply', { 'x-quorlin-sync-snapshot-export': 'retain' }, { manifest })
  const release = { 'x-quorlin-sync-snapshot-export': 'release' }
  assert.deepEqual((await retain()).body, manifest)
  // Takes the kept file away behind the store's back. Reading a chunk then fails, and `retain` has
  // to build the snapshot again from the records.
  rmSync(join(app.directory, 'snapshots', `${manifest.id}.export`))
  assert.partialDeepStrictEqual(await chunkOf(app, manifest, 0), { code: 'SNAPSHOT_NOT_FOUND' })
  assert.equal(stableStringify((await retain()).body), stableStringify(manifest))
  await ask(app, 'apply', release, { snapshotId: manifest.id })
  assert.equal(stableStringify((await retain()).body), stableStringify(manifest))
  // Released first, so that nothing kept could answer the last request. With another record in the
  // store the old manifest can't be met any more, hence 409.
  await ask(app, 'apply', release, { snapshotId: manifest.id })
  app.store.create('notes', { text: 'other' })
  assert.equal((await retain()).status, 409)
})

test('a snapshot merges into a filled store and takes nothing from it', async () => {
  const [left, right] = [await startApp('merge-left'), await startApp('merge-right')]
  // Both stores write the same record. Fields merge one by one: `left` and `right` stand on one
  // side each and survive, and `text` goes to the right store, whose second write has the later
  // clock.
  left.store.create('notes', { id: 'both', text: 'left', left: 1 })
  right.store.create('notes', { id: 'both', text: 'right', right: 1 })
  right.store.patch('notes', 'both', { text: 'right, later' })
  right.store.create('notes', { id: 'only-right' })
  // Kept for comparison: the merge must neither drop operations that still have to go out nor add
  // new ones for what it brought in.
  const unsent = (await exported(right, {})).body.operations.length
  const manifest = await sendSnapshot(left, right, 'merge')
  assert.equal((await importStep(right, 'finalize', { snapshotId: manifest.id })).body.outcome, 'committed')
  assert.deepEqual(right.store.get('notes', 'both'), { id: 'both', text: 'right, later', left: 1, right: 1 })
  assert.ok(right.store.get('notes', 'only-right'))
  assert.equal((await exported(right, {})).body.operations.length, unsent)
  // After the way back, both stores must agree on all records, including the one that only the
  // right store had.
  await apply(left, right.device, (await exported(right, {})).body.operations)
  assert.deepEqual(await allRecords(left), await allRecords(right))

  const { body: snapshot } = await ask(left, 'apply', { 'x-quorlin-sync-snapshot': 'export' })
  // Applying a snapshot in one piece replaces and doesn't merge, so a store with records refuses
  // it.
  const whole = { 'x-quorlin-sync-snapshot': 'apply' }
  assert.equal((await ask(right, 'apply', whole, { snapshot })).body.code, 'SNAPSHOT_STORE_NOT_EMPTY')
  // What an app writes at its first start doesn't count while its shared data is on the way.
  const joining = await startApp('merge-joining', {
    environment: { QUORLIN_SYNC_BOOTSTRAP: 'initial-snapshot' },
  })
  // This early write is dropped: the snapshot below is accepted in spite of it, and the setting is
  // gone afterwards.
  joining.store.create('settings', { id: 'theme', dark: true })
  // A record in the store's own collection spoils the snapshot. The refusal must leave the store
  // fit to take the right one next.
  const stray = { ...snapshot, records: [{ ...snapshot.records[0], collection: '$' }] }
  assert.equal((await ask(joining, 'apply', whole, { snapshot: stray })).body.code, 'INVALID_SNAPSHOT')
  assert.equal((await ask(joining, 'apply', whole, { snapshot })).body.initialized, true)
  assert.equal(joining.store.list('notes').length, 2)
  assert.equal(joining.store.get('settings', 'theme'), null)
  // The exception for early writes ends with the first snapshot. From then on the store counts as
  // filled.
  assert.equal((await ask(joining, 'apply', whole, { snapshot })).body.code, 'SNAPSHOT_STORE_NOT_EMPTY')
})

test('a store that lost its latest writes asks before it takes up its old sequence', async () => {
  const [app, peer] = [await startApp('rolled-back'), await startApp('rolled-back-peer')]
  app.store.create('notes', { id: 'one' })
  app.store.create('notes', { id: 'lost' })
  // The peer now knows the sequences 1 and 2 of this device.
  await apply(peer, app.device, (await exported(app, {})).body.operations)
  // An older backup came back, and the app wrote on with a sequence that the peer knows already.
  const restored = await startApp('rolled-back')
  // It gets the sequence 1, which the peer knows as the creation of `one`.
  restored.store.create('notes', { id: 'new' })
  const manifest = await sendSnapshot(peer, restored, 'merge')
  // The peer's snapshot has seen more of this device than the device itself has. The store
  // therefore changes nothing yet and hands back the manifest to be confirmed.
  const asked = (await importStep(restored, 'finalize', { snapshotId: manifest.id })).body
  assert.deepEqual([asked.outcome, asked.manifest], ['confirmation-required', manifest])
  assert.equal(restored.store.get('notes', 'lost'), null)
  // Only `confirm` imports. The frontier less 3 then asks for exactly the last three operations,
  // which carry sequences that the peer hasn't seen.
  const done = (await importStep(restored, 'confirm', { snapshotId: manifest.id })).body
  // What came back goes out again behind it, for those who lack it too.
  const { operations } = (await exported(restored, { [app.device]: done.frontier[app.device] - 3 })).body
  assert.deepEqual(
    [done.outcome, ...operations.map((operation: { recordId: string }) => operation.recordId)],
    ['committed', 'new', 'lost', 'one'],
  )
  await apply(peer, app.device, operations)
  assert.deepEqual(await allRecords(peer), await allRecords(restored))
})

test('a new data generation cuts off the old one, once', async () => {
  const [owner, member] = [await startApp('owner'), await startApp('member')]
  owner.store.create('notes', { id: 'kept' })
  member.store.create('notes', { id: 'dropped' })
  // Taken while the member is still in generation 1, to be sent after the owner has left it.
  const old = (await exported(member, {})).body.operations
  // `preserveRecords` decides whether the records move into the new generation or the store starts
  // it empty.
  const activate = (app: App, incarnation: string, preserveRecords: boolean) =>
    ask(
      app,
      'apply',
      { 'x-quorlin-sync-generation': 'activate' },
      { dataGeneration: 2, replicaIncarnationId: incarnation, preserveRecords },
    )
  // Until a generation is activated, a store's incarnation is its device id. These three are the
  // later ones: the owner's, the member's, and the member's after its import.
  const [ownerId, memberId, importedId] = ['o', 'm', 'i'].map((name) => hash('sha256', name)) as [
    string,
    string,
    string,
  ]
  const first = (await activate(owner, ownerId, true)).body
  assert.deepEqual(first, {
    outcome: 'committed',
    generation: 2,
    replicaIncarnationId: ownerId,
    preservedRecords: true,
  })
  // Written between two equal activations. The second must return the first answer and leave this
  // record alone.
  owner.store.create('notes', { id: 'since' })
  assert.deepEqual((await activate(owner, ownerId, true)).body, first)
  // Sequences start again under the new incarnation: `since` is number 1, and `kept` has none
  // there.
  assert.deepEqual((await status(owner)).frontier, { [ownerId]: 1 })
  assert.equal(owner.store.list('notes').length, 2)
  assert.equal((await apply(owner, member.device, old)).body.code, 'STALE_DATA_GENERATION')

  await activate(member, memberId, false)
  assert.deepEqual(member.store.list('notes'), [])
  // Belongs to the incarnation that the import below replaces, so it must neither be sent nor
  // remain.
  member.store.create('notes', { id: 'meanwhile' })
  const manifest = await sendSnapshot(owner, member)
  // Ties the import to one snapshot, by id and digest, and to the step from one incarnation to the
  // next. All of it has to fit the store's present state.
  const replicaActivation = {
    version: 1,
    workspaceId: WORKSPACE,
    deviceId: member.device,
    dataGeneration: 2,
    membershipKeyEpoch: 1,
    transitionId: randomUUID(),
    snapshotId: manifest.id,
    manifestDigest: snapshotManifestDigest(manifest),
    previousReplicaIncarnationId: memberId,
    replicaIncarnationId: importedId,
  }
  const finalize = (activation: object) =>
    importStep(member, 'finalize', { snapshotId: manifest.id, replicaActivation: activation })
  // The owner's incarnation isn't the one that the member has now. The refusal leaves the import
  // open, so the right activation still works after it.
  const foreign = await finalize({ ...replicaActivation, previousReplicaIncarnationId: ownerId })
  assert.deepEqual([foreign.status, foreign.body.code], [409, 'INVALID_REPLICA_ACTIVATION'])
  const done = (await finalize(replicaActivation)).body
  assert.deepEqual(done.replicaActivation, replicaActivation)
  // By now the store has the new incarnation, so the activation's previous one no longer matches.
  // The repeated request must return the stored answer all the same.
  assert.deepEqual((await finalize(replicaActivation)).body, done)
  assert.equal((await status(member)).replicaIncarnationId, importedId)
  member.store.create('notes', { id: 'afterwards' })
  const { operations } = (await exported(member, {})).body
  // An empty frontier asks for everything, and only the write after the import comes. `meanwhile`
  // went with its incarnation.
  assert.deepEqual(
    [operations.length, operations[0].recordId, operations[0].replicaIncarnationId],
    [1, 'afterwards', importedId],
  )
  await apply(owner, member.device, operations, 2)
  assert.deepEqual(await allRecords(owner), await allRecords(member))
})

test('restored data keeps its captured identity until the host activates the next', async () => {
  const before = await startApp('restored')
  before.store.create('notes', { id: 'old' })
  // Stopped before its directory is opened by a second app, which plays the restored copy.
  await before.stop()
  const identity = (dataGeneration: number, replicaIncarnationId: string) => ({
    version: 1,
    workspaceId: WORKSPACE,
    deviceId: before.device,
    dataGeneration,
    replicaIncarnationId,
  })
  // Three identities: the one that the data was captured under (generation 1), the one it is
  // restored from (2) and the one it shall get (3).
  const bootstrap = {
    version: 1,
    transitionId: randomUUID(),
    membershipKeyEpoch: 1,
    parent: identity(2, hash('sha256', 'parent')),
    captured: identity(1, before.device),
    next: identity(3, hash('sha256', 'next')),
  }
  const { replicaIncarnationId, dataGeneration } = bootstrap.next
  const app = await startApp('restored', {
    directory: before.directory,
    environment: {
      QUORLIN_DATA_GENERATION: '3',
      QUORLIN_REPLICA_INCARNATION_ID: replicaIncarnationId,
      QUORLIN_RECOVERY_BOOTSTRAP: JSON.stringify(bootstrap),
    },
  })
  // The environment already names generation 3, but the data still answers with what it was
  // captured under. Starting alone changes nothing.
  const { body } = await ask(app, 'apply')
  assert.deepEqual([body.dataGeneration, body.replicaIncarnationId], [1, before.device])
  const activate = (restoredFrom: object) =>
    ask(
      app,
      'apply',
      { 'x-quorlin-sync-generation': 'activate' },
      { dataGeneration, replicaIncarnationId, preserveRecords: true, restoredFrom },
    )
  // Claims that the data was captured in generation 2, which contradicts the store.
  const other = { ...bootstrap, captured: identity(2, before.device) }
  assert.equal((await activate(other)).body.code, 'INVALID_RECOVERY_BOOTSTRAP')
  assert.equal((await activate(bootstrap)).body.generation, 3)
  assert.deepEqual(app.store.list('notes'), [{ id: 'old' }])
  // The records stay, while the new incarnation hasn't written anything yet.
  assert.deepEqual((await status(app)).frontier, { [replicaIncarnationId]: 0 })
})

test('files of other devices arrive in pieces and appear only when they are right', async () => {
  const app = await startApp('files')
  // Takes three pieces: two of 1,048,576 bytes and a last one of 402,848.
  const bytes = randomBytes(2_500_000)
  const reference = {
    kind: 'quorlin:file',
    hash: hash('sha256', bytes),
    bytes: bytes.length,
    name: 'a.png',
    mediaType: 'image/png',
  }
  // The record may come before its file. From here on the inventory lists the file as missing,
  // which tells the host what to fetch.
  const { id } = app.store.create('pictures', { picture: reference })
  // The main header names the work, and each entry becomes a header of its own, so `offset` is
  // sent as `x-quorlin-files-offset`.
  const files = (work: string, headers: Record<string, string | number> = {}, body?: Uint8Array) => {
    const entries = Object.entries(headers).map(([name, value]) => [`x-quorlin-files-${name}`, String(value)])
    return ask(app, 'files', { 'x-quorlin-files': work, ...Object.fromEntries(entries) }, body)
  }
  const { hash: fileHash } = reference
  const inventory = async () => (await files('inventory')).body
  assert.deepEqual(await inventory(), {
    files: [{ ...reference, collection: 'pictures', id, state: 'missing' }],
    nextCursor: null,
  })
  // `subarray` stops at the end of the data, so the last piece is simply shorter.
  const piece = (start: number, end = start + 1_048_576) => bytes.subarray(start, end)
  await files('write', { hash: fileHash, offset: 0 }, piece(0))
  assert.deepEqual((await files('status', { hash: fileHash })).body, {
    state: 'partial',
    bytes: 1_048_576,
    referenced: true,
  })
  // Only the first piece has arrived, so this offset would leave a hole. Pieces have to follow one
  // another.
  assert.equal((await files('write', { hash: fileHash, offset: 2_097_152 }, piece(2_097_152))).status, 409)
  await files('write', { hash: fileHash, offset: 1_048_576 }, piece(1_048_576))
  const last = await files('write', { hash: fileHash, offset: 2_097_152 }, piece(2_097_152))
  assert.deepEqual(last.body, { received: bytes.length })
  const ready = { state: 'ready', bytes: bytes.length, referenced: true }
  // Having all bytes isn't enough. The file becomes ready when it is published with its hash and
  // length.
  assert.deepEqual(
    (await files('publish', { hash: fileHash, bytes: bytes.length }, new Uint8Array())).body,
    ready,
  )
  assert.equal((await inventory()).files[0].state, 'ready')
  // `end` is inclusive here and exclusive in `subarray`, hence 1,048,580 against 1,048,581. Both
  // give 1,048,576 bytes.
  assert.deepEqual(
    (await files('read', { hash: fileHash, start: 5, end: 1_048_580 })).body,
    bytes.subarray(5, 1_048_581),
  )
  // The last byte has the number `bytes.length - 1`, so this range reaches past the end.
  assert.equal((await files('read', { hash: fileHash, start: 0, end: bytes.length })).status, 416)

  // The bytes don't have the hash they were sent under. Publishing fails and throws them away, so
  // that the next attempt starts at 0.
  const other = hash('sha256', 'other')
  await files('write', { hash: other, offset: 0 }, Buffer.from('wrong'))
  assert.equal((await files('publish', { hash: other, bytes: 5 }, new Uint8Array())).status, 422)
  assert.deepEqual((await files('status', { hash: other })).body, {
    state: 'missing',
    bytes: 0,
    referenced: false,
  })
  const empty = hash('sha256', '')
  // A file of 0 bytes can be published without any write before it.
  assert.equal((await files('publish', { hash: empty, bytes: 0 }, new Uint8Array())).body.state, 'ready')
  // The inventory follows the records: without one that refers to it, the file is no longer
  // listed.
  app.store.delete('pictures', id)
  assert.deepEqual((await inventory()).files, [])
})

/** Reads server-sent events until one passes the test. */
async function eventOf(response: Pick<Response, 'body'>, wanted: (data: Json) => boolean): Promise<Json> {
  // An event can be split over several pieces, so the text is collected and only events closed by
  // a blank line are parsed. Earlier ones are read again with each piece, which is harmless
  // because they failed the test before. Returning ends the iteration and cancels the stream, so a
  // response serves one call.
  let text = ''
  for await (const piece of response.body as AsyncIterable<Uint8Array>) {
    text += Buffer.from(piece).toString()
    for (const [, data] of text.matchAll(/data: (.*)\n\n/g)) {
      const value = JSON.parse(data as string)
      if (wanted(value)) return value
    }
  }
  throw new Error('The stream ended')
}

test('the host hears of each local write, and of no other', async () => {
  const [app, peer] = [await startApp('feed'), await startApp('feed-peer')]
  // Written before the stream opens, so it takes the sequence 1 and must not be reported.
  app.store.create('notes', { id: 'before' })
  peer.store.create('notes', { id: 'remote' })
  const stream = await fetch(`${app.url}/.well-known/quorlin-sync/v1/events`, {
    headers: { authorization: `Bearer ${TOKEN}` },
  })
  // Operations that the host brought itself must not come back to it as news.
  await apply(app, peer.device, (await exported(peer, {})).body.operations)
  app.store.transaction(() => {
    for (let count = 0; count < 600; count++) app.store.create('notes', { count })
  })
  // Takes the very first event, so a report of either write above would fail the checks. The 600
  // records have the sequences 2 to 601: the event carries the first 500, while its frontier
  // already shows 601.
  const event = await eventOf(stream, () => true)
  assert.deepEqual([event.operations.length, event.operations[0].seq, event.dataGeneration], [500, 2, 1])
  assert.equal(event.frontier[app.device], 601)
})

test('only a page at the app’s own address gets in', async () => {
  const app = await startApp('addresses')
  // Each row has the `Host` header, the origin and the expected status. The host must be a local
  // address, and an origin, where one is sent, must match it down to the port. The text `null` is
  // what browsers send for a page without a usable origin.
  for (const [host, origin, expected] of [
    ['127.0.0.1:4000', 'http://127.0.0.1:4000', 201],
    ['localhost:5173', undefined, 201],
    ['[::1]:4000', 'http://[::1]:4000', 201],
    ['0.0.0.0:4000', undefined, 403],
    ['[::ffff:7f00:1]:4000', 'http://[::ffff:7f00:1]:4000', 403],
    ['localhost.other.example:4000', 'http://localhost.other.example:4000', 403],
    ['127.0.0.1:4000', 'http://other.example', 403],
    ['127.0.0.1:4000', 'http://127.0.0.1:4001', 403],
    ['127.0.0.1:4000', 'null', 403],
  ] as const) {
    const headers = { host, ...(origin && { origin }) }
    // `node:http` lets the test choose the `Host` header, though the connection goes to the app's
    // real address each time.
    const sent = request(`${app.url}/api/quorlin/records/notes`, { method: 'POST', headers }).end('{}')
    const [response] = await once(sent, 'response')
    assert.equal(response.resume().statusCode, expected, `${host} from ${origin}`)
  }
  // One record for each of the three rows with 201. The refused requests wrote nothing.
  assert.equal(app.store.list('notes').length, 3)
})

test('the page reads, changes and follows records and files without the token', async () => {
  const app = await startApp('page')
  const json = (method: string, body: object) => ({ method, body: JSON.stringify(body) })
  // Opened before the first write, so that the change can't be missed.
  const stream = await app.page('changes')
  const created = await app.page('records/tasks', json('POST', { id: 'a/b c', title: 'Milk', done: false }))
  assert.equal(created.status, 201)
  assert.deepEqual(await eventOf(stream, () => true), [{ collection: 'tasks', id: 'a/b c' }])
  // The id has a slash and a space. Encoded, it stays one segment of the path.
  const path = 'records/tasks/a%2Fb%20c'
  assert.equal((await (await app.page(path, json('PATCH', { done: true }))).json()).done, true)
  assert.deepEqual(await (await app.page(path, { method: 'DELETE' })).json(), { deleted: true })
  assert.equal((await app.page(path)).status, 404)
  // The record comes back with its fields, including the change to `done`, as the query below
  // finds it by that.
  assert.equal((await app.page(`${path}/undelete`, { method: 'POST' })).status, 200)
  const query = new URLSearchParams({ where: '{"done":true}', orderBy: '-title', limit: '1' })
  assert.equal((await (await app.page(`records/tasks?${query}`)).json())[0].title, 'Milk')
  // No origin is sent here. The browser's own mark for a request from another site is enough for a
  // refusal.
  const foreign = await app.page(path, { method: 'DELETE', headers: { 'sec-fetch-site': 'cross-site' } })
  assert.equal(foreign.status, 403)

  // The page picks the id of the upload itself, and can ask under it how much has arrived before
  // it goes on.
  const upload = `uploads/${randomUUID()}`
  await app.page(`${upload}?offset=0`, { method: 'PUT', body: 'Hello, ' })
  assert.deepEqual(await (await app.page(upload)).json(), { received: 7 })
  // Starts at 7, the length of `Hello, `.
  await app.page(`${upload}?offset=7`, { method: 'PUT', body: 'world' })
  // 12 is the length of both pieces together. The media type loses its parameter on the way into
  // the reference.
  const finish = json('POST', { name: 'hello.txt', mediaType: 'text/plain;charset=utf-8', bytes: 12 })
  const reference = await (await app.page(upload, finish)).json()
  assert.deepEqual(reference, {
    kind: 'quorlin:file',
    hash: hash('sha256', 'Hello, world'),
    bytes: 12,
    name: 'hello.txt',
    mediaType: 'text/plain',
  })
  const file = `files/${reference.hash}/hello.txt?type=text/plain`
  assert.equal(await (await app.page(file)).text(), 'Hello, world')
  // From byte 7 to the end, which is 11 in a file of 12 bytes.
  const part = await app.page(file, { headers: { range: 'bytes=7-' } })
  assert.deepEqual(
    [part.status, part.headers.get('content-range'), await part.text()],
    [206, 'bytes 7-11/12', 'world'],
  )
  assert.equal((await app.page(`files/${'0'.repeat(64)}/x`, { method: 'HEAD' })).status, 404)
  // A file lies under its hash, in a folder named after the first two characters.
  assert.equal(
    readFileSync(join(app.directory, 'files', reference.hash.slice(0, 2), reference.hash), 'utf8'),
    'Hello, world',
  )
})
