/*
 * Exercises the store through its public calls on a real database and real files in a temporary
 * folder, a new one for each test. Tests that care about what lies beneath go through insideOf to
 * the replica, and read its operations, frontier, clocks or snapshot texts there. Restarts are
 * played by closing the store and opening it again on the same folder, which is found through an
 * environment variable. Listeners are told later than the write, so tests that count what was
 * heard first let the event loop turn once with setImmediate.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, test } from 'node:test'
import { countMissingFiles } from './file-check.mts'
import { initializePrivateCopy } from './private-copy.mts'
import { validateFileReference } from './protocol/file-reference.mts'
import { validateSnapshotRecord } from './snapshot-validator.mts'
import { removeUnusedFiles } from './store/files/unused-files.mts'
import { writtenAt } from './store/record-state.mts'
import { recordTexts } from './store/snapshot-exports.mts'
import { insideOf, openSyncStore, type RecordQuery, type SyncStore } from './store.mts'

let folder: string
/**
 * A test that reopens the store must assign it here, since afterEach closes whatever this holds.
 * Some tests end with it closed already, so close has to bear a second call.
 */
let store: SyncStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorlin-store-'))
  // Set before the store is opened: openSyncStore works out its default directory at the call, and
  // the tests that reopen pass no directory either.
  process.env.QUORLIN_APP_DATA_DIR = folder
  // The empty environment keeps the identity independent of the variables of the machine that runs
  // the tests.
  store = openSyncStore({ environment: {} })
})

afterEach(() => {
  store.close()
  delete process.env.QUORLIN_APP_DATA_DIR
  // Goes by the folder variable and not by the environment, which some tests point elsewhere.
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Gives the size in UTF-8 bytes of each record's snapshot text. Each text is also put through the
 * snapshot validator, so a record that could be stored but not handed on fails the test here.
 */
function snapshotBytes(): number[] {
  const { database, memory } = insideOf(store).replica
  return [...recordTexts(database, memory.devices)].map((record) => {
    validateSnapshotRecord(JSON.parse(record))
    return Buffer.byteLength(record)
  })
}

test('records are created, changed, deleted and brought back, and outlive the server', () => {
  const due = new Date('2026-01-02T03:04:05Z')
  // In a literal, __proto__: null sets the prototype and makes no field, so this also tries an
  // object without a prototype. The undefined note is dropped and the date becomes its ISO text,
  // because create answers with what it parsed back from the JSON.
  const task = store.create('tasks', { title: 'Milk', due, note: undefined, __proto__: null })
  assert.deepEqual(task, { id: task.id, title: 'Milk', due: '2026-01-02T03:04:05.000Z' })
  store.patch('tasks', task.id, { title: 'Oat milk', done: true })
  assert.equal(store.delete('tasks', task.id), true)
  // The second delete finds the record's presence already false, so it returns before it writes an
  // operation.
  assert.equal(store.delete('tasks', task.id), false)
  assert.deepEqual([store.get('tasks', task.id), store.list('tasks')], [null, []])
  store.close()
  store = openSyncStore({ environment: {} })
  const [gone] = store.listDeleted('tasks')
  assert.deepEqual(gone, { ...task, title: 'Oat milk', done: true })
  assert.deepEqual(store.undelete('tasks', task.id), gone)
  assert.deepEqual(store.listDeleted('tasks'), [])
})

test('what can’t be done says why', () => {
  store.create('tasks', { id: 'one' })
  store.create('tasks', { id: 'gone' })
  store.delete('tasks', 'gone')
  // An object that contains itself has no JSON text, and must be refused with the store's own
  // error code instead of a bare TypeError.
  const circle: Record<string, unknown> = {}
  circle.self = circle
  for (const [attempt, code] of [
    [() => store.create('tasks', { id: 'one' }), 'RECORD_EXISTS'],
    [() => store.patch('tasks', 'gone', { a: 1 }), 'RECORD_DELETED'],
    [() => store.patch('tasks', 'none', { a: 1 }), 'RECORD_NOT_FOUND'],
    [() => store.undelete('tasks', 'none'), 'RECORD_NOT_FOUND'],
    [() => store.patch('tasks', 'one', { id: 'two' }), 'INVALID_RECORD'],
    [() => store.create('tasks', { $a: 1 }), 'INVALID_RECORD'],
    [() => store.create('tasks', { a: 1n }), 'INVALID_RECORD'],
    [() => store.create('tasks', { circle }), 'INVALID_RECORD'],
    [() => store.create('$', {}), 'INVALID_RECORD'],
    [() => store.transaction(async () => store.create('tasks', {})), 'ASYNC_TRANSACTION'],
  ] as const) {
    assert.throws(attempt, { name: 'SyncStoreError', code })
  }
  // The refused attempts left nothing behind, not even the create inside the async function, which
  // is refused before it runs.
  assert.deepEqual(store.list('tasks'), [{ id: 'one' }])
})

test('what would not do what it looks like says what to write', () => {
  store.create('tasks', { id: 'one', n: 2 })
  // Returns a function, so that the query runs inside assert.throws and not while the table is
  // being built. The cast lets through values that the types forbid.
  const query = (value: unknown) => () => store.query('tasks', value as never)
  for (const [attempt, message] of [
    [() => store.patch('tasks', 'one', { n: undefined }), /"n" is undefined: write null/],
    [() => store.patch('tasks', 'one', { tags: new Set(['a']) }), /"tags" holds a Set: write \[\.\.\.set\]/],
    [() => store.create('tasks', { deep: [{ map: new Map() }] }), /Object\.fromEntries/],
    [() => store.create('tasks', { photo: Promise.resolve() }), /await it first/],
    [() => store.create('tasks', { photo: Buffer.from('a') }), /files\.save/],
    [() => store.create('tasks', { n: Number('x') }), /finite number/],
    [() => store.create('tasks', [{ n: 1 }]), /plain object/],
    [() => store.delete('tasks', { id: 'one' } as never), /pass record\.id/],
    [() => store.list('tasks', { where: { n: 1 } } as never), /write query/],
    [query({ where: { n: { $gt: 1 } } }), /record\.n > 1/],
    [query({ where: { n: { gte: 1, lt: 3 } } }), /only finds equal/],
    [query({ where: { $or: [{ n: 2 }] } }), /only finds equal/],
    [query({ where: { n: [1, 2] } }), /only finds equal/],
    [query({ where: async () => false }), /must not be async/],
    [query({ n: 1 }), /has no "n": write \{ where/],
    [query({ orderBy: 'n desc' }), /"-due"/],
  ] as const) {
    assert.throws(attempt, { name: 'SyncStoreError', message })
  }
  assert.deepEqual(store.list('tasks'), [{ id: 'one', n: 2 }])
})

test('a deleted record is created anew, without its old values', () => {
  store.create('settings', { id: 'main', theme: 'dark', size: 2 })
  store.delete('settings', 'main')
  // get gives null for a deleted record, so create runs and finds the old row. It lays the new
  // fields over the old names set to null: { theme: null, size: null } with { size: 1 } gives
  // theme null and size 1.
  const settings = store.get('settings', 'main') ?? store.create('settings', { id: 'main', size: 1 })
  assert.deepEqual(settings, { id: 'main', theme: null, size: 1 })
})

test('an async transaction saves nothing, neither before nor after its await', async () => {
  let rest: Promise<unknown> = Promise.resolve()
  // Passed directly, this is recognised as an async function and not called at all. Wrapped in
  // returnsPromise it does run up to its await, so "before" is written and then undone when the
  // transaction sees the promise.
  const steps = async () => {
    store.create('tasks', { id: 'before' })
    await null
    store.create('tasks', { id: 'after' })
  }
  const returnsPromise = () => {
    rest = steps()
    return rest
  }
  for (const work of [steps, returnsPromise]) {
    assert.throws(() => store.transaction(work), { code: 'ASYNC_TRANSACTION' })
    // Writes again right after the failure, to show that the failed transaction doesn't block the
    // writes outside of it.
    store.create('notes', {})
  }
  // The part after the await still runs in the context of the failed transaction, so its create
  // throws and rejects this promise. The transaction has put its own catch on it, which is why the
  // rejection doesn't count as unhandled in the meantime.
  await assert.rejects(rest, { code: 'ASYNC_TRANSACTION' })
  assert.deepEqual([store.list('tasks'), store.list('notes').length], [[], 2])
})

test('a transaction that throws inside of another is undone, and the other goes on', () => {
  store.transaction(() => {
    store.create('tasks', { id: 'first', n: 1 })
    const inner = () => {
      store.patch('tasks', 'first', { n: 2 })
      // This transaction succeeds, yet it is part of the one around it and must go when that one
      // throws.
      store.transaction(() => store.create('tasks', { id: 'innermost' }))
      throw new Error('changed my mind')
    }
    assert.throws(() => store.transaction(inner), { message: 'changed my mind' })
    store.create('tasks', { id: 'last' })
  })
  assert.deepEqual(store.list('tasks'), [{ id: 'first', n: 1 }, { id: 'last' }])
  const operations = insideOf(store)
    .replica.operationTexts(1)
    .map((text) => JSON.parse(text))
  // The undone patch and create leave no gap: "last" gets number 2, directly after "first".
  assert.deepEqual(
    operations.map(({ seq, recordId }) => `${seq} ${recordId}`),
    ['1 first', '2 last'],
  )
})

test('a transaction saves all or nothing, and survives a refusal that its function catches', async () => {
  const heard: unknown[] = []
  store.subscribe((changes) => heard.push(...changes))
  assert.throws(() =>
    store.transaction(() => {
      store.create('tasks', { id: 'lost' })
      throw new Error('changed my mind')
    }),
  )
  store.transaction(() => {
    store.create('tasks', { id: 'kept', size: 1 })
    // The text alone has as many bytes as a whole record may have, so the patch is refused. Its
    // size: 2 must not stay behind either, though the function catches the error and the
    // transaction goes on.
    assert.throws(() => store.patch('tasks', 'kept', { size: 2, text: 'x'.repeat(262_144) }))
    store.transaction(() => store.create('tasks', { id: 'inner' }))
  })
  assert.deepEqual(store.list('tasks'), [{ id: 'inner' }, { id: 'kept', size: 1 }])
  assert.equal(insideOf(store).replica.operationTexts(1).length, 2)
  await new Promise(setImmediate)
  // The rolled back "lost" and the refused patch are not reported. The two changes come in the
  // order of their writing, unlike the list above.
  assert.deepEqual(heard, [
    { collection: 'tasks', id: 'kept' },
    { collection: 'tasks', id: 'inner' },
  ])
})

test('a record may fill the limit to the last byte', () => {
  store.create('texts', { id: 'full', text: '' })
  // What the record takes with an empty text, its field clocks included, is measured first; the
  // rest is room for the text.
  const room = 262_144 - (snapshotBytes()[0] as number)
  // An "ü" takes two bytes in UTF-8, so this fails if characters are counted instead of bytes. The
  // "x" fills an odd rest: a room of 7 gives three "ü" and one "x".
  store.patch('texts', 'full', { text: 'ü'.repeat(Math.floor(room / 2)) + 'x'.repeat(room % 2) })
  assert.deepEqual(snapshotBytes(), [262_144])
  const refusal = {
    code: 'OVERSIZED_RECORD',
    status: 413,
    message:
      'Sync record is oversized: a record, including its field clocks, must stay under 256 KiB, so keep file contents and other large data out of records',
  }
  assert.throws(() => store.patch('texts', 'full', { text: 'x'.repeat(room + 1) }), refusal)
  // The id "fuller" is two bytes longer than "full", so a text that would just fit there is too
  // much here.
  assert.throws(() => store.create('texts', { id: 'fuller', text: 'x'.repeat(room) }), refusal)
  // Deleting and bringing back must work on a record without a byte to spare. The call after it is
  // there for its validation, and its numbers are not used.
  store.delete('texts', 'full')
  store.undelete('texts', 'full')
  snapshotBytes()
  const many = Object.fromEntries(Array.from({ length: 1_024 }, (_, index) => [`field ${index}`, index]))
  // The id is no field of the document: 1,024 fields are accepted and come back as 1,025 keys, and
  // one field more is refused.
  assert.equal(Object.keys(store.create('wide', many)).length, 1_025)
  assert.throws(() => store.create('wide', { ...many, more: 1 }), {
    message: 'Sync record has too many fields',
  })
})

test('queries select, sort and cut', (context) => {
  for (const [name, age, home] of [
    ['Émile', 9, { town: 'Lyon' }],
    ['Zoe', 10, null],
    ['file 10', undefined, { town: 'Lyon' }],
    ['file 9', 2, { town: 'Bonn' }],
  ] as const) {
    store.create('people', { name, age, home })
  }
  const names = (query: RecordQuery) => store.query('people', query).map(({ name }) => name)
  // Sorting goes by language and not by character codes, which would put "Zoe" first and "Émile"
  // last. Numbers inside a name count as numbers, so 9 comes before 10.
  assert.deepEqual(names({ orderBy: 'name' }), ['Émile', 'file 9', 'file 10', 'Zoe'])
  // The record without an age comes last, also when the order is descending.
  assert.deepEqual(names({ orderBy: '-age' }), ['Zoe', 'Émile', 'file 9', 'file 10'])
  // Two records match, and the limit cuts after the selection. A limit applied while reading rows
  // could lose matches that stand further back.
  assert.deepEqual(names({ where: { home: { town: 'Lyon' } }, limit: 1 }), ['Émile'])
  // A missing field counts as null: "file 10" was given an undefined age, which is not stored.
  assert.deepEqual(names({ where: { age: null } }), ['file 10'])
  assert.deepEqual(names({ where: ({ age }) => Number(age) > 5 }), ['Émile', 'Zoe'])
  const born = new Date('2001-02-03')
  store.create('people', { name: 'Ada', born, pets: ['cat'] })
  assert.deepEqual(names({ where: { born, pets: ['cat'] } }), ['Ada'])
  const parse = context.mock.method(JSON, 'parse')
  // Five records exist and two are parsed, because a query without where and orderBy hands its
  // limit to the database. The names are taken before the calls are counted, as an array is
  // evaluated from left to right.
  assert.deepEqual([names({ limit: 2 }), parse.mock.callCount()], [['Émile', 'Zoe'], 2])
  parse.mock.resetCalls()
  const { id } = store.create('people', { name: 'Bo "B"\n', 'a "b"': { d: 1, c: 'ü' } })
  // The quotes and the line break are escaped in the stored text, and the keys stand in another
  // order here. The preselection by text must still find the record.
  assert.deepEqual(names({ where: { id, name: 'Bo "B"\n', 'a "b"': { c: 'ü', d: 1 } } }), ['Bo "B"\n'])
  assert(
    parse.mock.calls.every(({ arguments: [text] }) => !text.includes('Zoe')),
    'only what may match is parsed',
  )
})

test('an imported file is kept once, and counted as missing when its bytes are', async () => {
  const path = join(folder, 'letter.txt')
  writeFileSync(path, 'Dear reader')
  const letter = await store.files.importPath(path)
  assert.deepEqual([letter.name, letter.bytes, letter.mediaType], ['letter.txt', 11, 'text/plain'])
  assert.equal(await text(store.files.read(letter)), 'Dear reader')
  await assert.rejects(store.files.importPath(folder), { code: 'INVALID_FILE' })
  const missing = { ...letter, hash: '0'.repeat(64) }
  // A whole reference may be stored although its bytes are not here. Reading it is what fails.
  store.create('letters', { letter, missing })
  assert.throws(() => store.files.read(missing), { code: 'FILE_NOT_HERE' })
  // Once while the app's log stands beside the store, once at rest.
  assert.equal(countMissingFiles(), 1)
  store.close()
  assert.equal(countMissingFiles(), 1)
  process.env.QUORLIN_APP_DATA_DIR = join(folder, 'nowhere')
  assert.equal(countMissingFiles(), 0)
})

test('files go a month after their last record, and come back with it before', async () => {
  const { replica } = insideOf(store)
  // Runs the clean-up as if that many days had passed. The deletions themselves happen at the real
  // time, so the month has to count from the first clean-up that finds a file unused.
  const look = (day: number) => removeUnusedFiles(store.files.content, replica, Date.now() + day * 86_400_000)
  const photo = await store.files.save(Buffer.from('photo'), { name: 'a.png' })
  const { id } = store.create('photos', { photo })
  await look(40)
  store.delete('photos', id)
  await look(41)
  // Found unused on day 41, the file has waited 29 days here and stays.
  await look(70)
  assert.ok(store.files.has(photo))
  store.undelete('photos', id)
  // This pass sees the file in use again, which ends the first wait. Counted on from day 41, the
  // file would be gone on day 110; from day 81 it is 29 days then, and 31 on day 112.
  await look(80)
  store.delete('photos', id)
  await look(81)
  await look(110)
  assert.ok(store.files.has(photo))
  await look(112)
  assert.ok(!store.files.has(photo))
})

test('a file whose record comes back while another file is being removed stays', async (context) => {
  const { content } = store.files
  const save = (text: string) => store.files.save(Buffer.from(text), { name: 'a.png' })
  const photos = [await save('one'), await save('two')]
  // Both files get noted as unused now, so that the pass 31 days later finds them due.
  await removeUnusedFiles(content, insideOf(store).replica)
  const remove = content.remove.bind(content)
  // The record comes back in the middle of the clean-up, just before the first file goes. The
  // second must be looked at again before its turn, so exactly one is left.
  context.mock.method(content, 'remove', (hash: string) => {
    store.create('photos', { photos })
    return remove(hash)
  })
  await removeUnusedFiles(content, insideOf(store).replica, Date.now() + 31 * 86_400_000)
  assert.equal(photos.filter((photo) => store.files.has(photo)).length, 1)
})

test('a file that a record mentions is kept and listed for other devices, or the write is refused', async () => {
  const { replica } = insideOf(store)
  const save = (name: string) => store.files.save(Buffer.from(name), { name })
  const [spread, nested, linked] = [await save('a.png'), await save('b.png'), await save('c.png')]
  const record = store.create('photos', { ...spread, caption: 'Cat' })
  store.create('albums', { photos: [{ ...nested, name: '24/12' }] })
  assert.equal(await text(store.files.read(record)), 'a.png')

  // A link in a text is no reference. This store has the file, so the note is refused until it
  // also holds the reference, as it does further down in files.
  const body = `![c](/api/quorlin/files/${linked.hash}/c.png?type=image%2Fpng)`
  const refusal = { code: 'FILE_NOT_KEPT', message: /Store .* reference/ }
  assert.throws(() => store.create('notes', { body }), refusal)
  assert.throws(() => store.create('notes', { ...linked, kind: 'cover' }), refusal)
  // This looks like a file but has a hash that the store doesn't know, so it passes as plain data.
  store.create('scans', { hash: '0'.repeat(64), mediaType: 'image/png', path: '/grants/not-imported.png' })
  store.create('notes', { id: 'note', body, files: [linked] })
  // The body keeps its link when other fields are patched, so the reference next to it can't be
  // dropped alone.
  assert.throws(() => store.patch('notes', 'note', { files: [] }), refusal)
  const listed = () =>
    store.files
      .inventory(null)
      .files.map(({ collection, id, state, ...file }) => validateFileReference(file).hash)
  // Sorted because the inventory comes in the order of the hashes.
  const all = [spread, nested, linked].map(({ hash }) => hash).sort()
  assert.deepEqual(listed(), all)

  // A store from before such references counted.
  replica.change(() =>
    replica.database.exec(
      'DELETE FROM file_references; ALTER TABLE replica DROP COLUMN moved; PRAGMA user_version = 2',
    ),
  )
  store.close()
  store = openSyncStore({ environment: {} })
  // Opening has filled the emptied table again from the texts of the records.
  assert.deepEqual(listed(), all)

  // Another device takes the reference away, and this device's text stays.
  const opened = insideOf(store).replica
  // Clock 99 is above those of the few local writes, so the empty list wins over the note's files.
  // The merge goes past the check of local writes, which would refuse this.
  const removal = writtenAt({ lamport: 99, deviceId: 'other' }, { files: [] }, null)
  opened.change((memory) => {
    opened.seeClock(memory, 99)
    opened.records.merge('notes', 'note', removal, memory.devices)
  })
  // The link without a reference was there before this patch, so it must not block a change to
  // another field.
  store.patch('notes', 'note', { title: 'It can still be changed' })
  for (const day of [0, 40])
    await removeUnusedFiles(store.files.content, opened, Date.now() + day * 86_400_000)
  // Two passes 40 days apart would remove an unused file. The linked one stays because the body
  // still mentions it.
  assert.deepEqual((await store.files.content.list()).sort(), all)
})

test('a script that writes beside the server is heard', async () => {
  const heard = Promise.withResolvers<unknown>()
  store.create('tasks', { id: 'server' })
  // Lets the report of "server" go out before anyone listens, as the promise takes just the first
  // call.
  await new Promise(setImmediate)
  store.subscribe(heard.resolve)
  const script = openSyncStore({ environment: {} })
  script.create('tasks', { id: 'script' })
  script.close()
  // Also when a read has noticed the other program first.
  assert.equal(store.list('tasks').length, 2)
  assert.deepEqual(await heard.promise, [{ collection: 'tasks', id: 'script' }])
  store.create('tasks', { id: 'later' })
  // The script's record took number 2, and the server's store has to count on from there.
  assert.deepEqual(insideOf(store).replica.memory.history.seq, 3)
})

test('a closed store tells nobody of its last change', async () => {
  const heard: unknown[] = []
  store.subscribe((changes) => {
    heard.push(changes)
    store.close()
  })
  // The first listener closes the store while the change is being reported, so this one must not
  // be called any more.
  store.subscribe((changes) => heard.push(changes))
  store.create('tasks', { id: 'one' })
  await new Promise(setImmediate)
  assert.equal(heard.length, 1)
  store = openSyncStore({ environment: {} })
  store.subscribe((changes) => heard.push(changes))
  store.create('tasks', { id: 'two' })
  // Closes between the write and its report, which is then dropped. The record itself was durable
  // when create returned.
  store.close()
  await new Promise(setImmediate)
  assert.equal(heard.length, 1)
})

test('a private copy keeps all records as a new app’s own', () => {
  const kept = store.create('notes', { text: 'mine' })
  store.close()
  const identity = {
    workspaceId: 'copy',
    sourceWorkspaceId: 'original',
    deviceId: 'd'.repeat(64),
    replicaIncarnationId: 'e'.repeat(64),
    expectedDataGeneration: 1,
  }
  initializePrivateCopy(identity)
  store = openSyncStore({ environment: {} })
  const { replica } = insideOf(store)
  assert.deepEqual(store.list('notes'), [kept])
  // The copied records are a starting state and not operations: the new incarnation begins at 0
  // and the old one is not in the frontier.
  assert.deepEqual(replica.frontier(), { [identity.replicaIncarnationId]: 0 })
  assert.equal(replica.memory.author.workspaceId, 'copy')
  store.close()
  process.env.QUORLIN_APP_DATA_DIR = join(folder, 'without a store')
  mkdirSync(process.env.QUORLIN_APP_DATA_DIR)
  // A folder without a store must not make the copy fail.
  initializePrivateCopy(identity)
})
