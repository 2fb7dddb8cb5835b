import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, test } from 'node:test'
import { countMissingFiles } from './file-check.mts'
import { initializePrivateCopy } from './private-copy.mts'
import { validateSnapshotRecord } from './snapshot-validator.mts'
import { recordTexts } from './store/snapshot-exports.mts'
import { removeUnusedFiles } from './store/unused-files.mts'
import { insideOf, openSyncStore, type RecordQuery, type SyncStore } from './store.mts'

let folder: string
let store: SyncStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorlin-store-'))
  process.env.QUORLIN_APP_DATA_DIR = folder
  store = openSyncStore({ environment: {} })
})

afterEach(() => {
  store.close()
  delete process.env.QUORLIN_APP_DATA_DIR
  rmSync(folder, { recursive: true, force: true })
})

function snapshotBytes(): number[] {
  const { database, memory } = insideOf(store).replica
  return [...recordTexts(database, memory.devices)].map((record) => {
    validateSnapshotRecord(JSON.parse(record))
    return Buffer.byteLength(record)
  })
}

test('records are created, changed, deleted and brought back, and outlive the server', () => {
  const due = new Date('2026-01-02T03:04:05Z')
  const task = store.create('tasks', { title: 'Milk', due, note: undefined, __proto__: null })
  assert.deepEqual(task, { id: task.id, title: 'Milk', due: '2026-01-02T03:04:05.000Z' })
  store.patch('tasks', task.id, { title: 'Oat milk', done: true })
  assert.equal(store.delete('tasks', task.id), true)
  assert.equal(store.delete('tasks', task.id), false)
  assert.deepEqual([store.get('tasks', task.id), store.list('tasks')], [null, []])
  store.close()
  store = openSyncStore({ environment: {} })
  const back = store.undelete('tasks', task.id)
  assert.deepEqual(back, { ...task, title: 'Oat milk', done: true })
})

test('what can’t be done says why', () => {
  store.create('tasks', { id: 'one' })
  store.create('tasks', { id: 'gone' })
  store.delete('tasks', 'gone')
  const circle: Record<string, unknown> = {}
  circle.self = circle
  for (const [attempt, code] of [
    [() => store.create('tasks', { id: 'one' }), 'RECORD_EXISTS'],
    [() => store.create('tasks', { id: 'gone' }), 'RECORD_DELETED'],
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
  assert.deepEqual(store.list('tasks'), [{ id: 'one' }])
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
    assert.throws(() => store.patch('tasks', 'kept', { size: 2, text: 'x'.repeat(262_144) }))
    store.transaction(() => store.create('tasks', { id: 'inner' }))
  })
  assert.deepEqual(store.list('tasks'), [{ id: 'inner' }, { id: 'kept', size: 1 }])
  assert.equal(insideOf(store).replica.operationTexts(1).length, 2)
  await new Promise(setImmediate)
  assert.deepEqual(heard, [
    { collection: 'tasks', id: 'kept' },
    { collection: 'tasks', id: 'inner' },
  ])
})

test('a record may fill the limit to the last byte', () => {
  store.create('texts', { id: 'full', text: '' })
  const room = 262_144 - (snapshotBytes()[0] as number)
  store.patch('texts', 'full', { text: 'ü'.repeat(Math.floor(room / 2)) + 'x'.repeat(room % 2) })
  assert.deepEqual(snapshotBytes(), [262_144])
  const refusal = {
    code: 'OVERSIZED_RECORD',
    status: 413,
    message:
      'Sync record is oversized: a record, including its field clocks, must stay under 256 KiB, so keep file contents and other large data out of records',
  }
  assert.throws(() => store.patch('texts', 'full', { text: 'x'.repeat(room + 1) }), refusal)
  assert.throws(() => store.create('texts', { id: 'fuller', text: 'x'.repeat(room) }), refusal)
  store.delete('texts', 'full')
  store.undelete('texts', 'full')
  snapshotBytes()
  const many = Object.fromEntries(Array.from({ length: 1_024 }, (_, index) => [`field ${index}`, index]))
  assert.equal(Object.keys(store.create('wide', many)).length, 1_025)
  assert.throws(() => store.create('wide', { ...many, more: 1 }), {
    message: 'Sync record has too many fields',
  })
})

test('queries select, sort and cut', () => {
  for (const [name, age, home] of [
    ['Émile', 9, { town: 'Lyon' }],
    ['Zoe', 10, null],
    ['file 10', undefined, { town: 'Lyon' }],
    ['file 9', 2, { town: 'Bonn' }],
  ] as const) {
    store.create('people', { name, age, home })
  }
  const names = (query: RecordQuery) => store.query('people', query).map(({ name }) => name)
  assert.deepEqual(names({ orderBy: 'name' }), ['Émile', 'file 9', 'file 10', 'Zoe'])
  assert.deepEqual(names({ orderBy: '-age' }), ['Zoe', 'Émile', 'file 9', 'file 10'])
  assert.deepEqual(names({ where: { home: { town: 'Lyon' } }, limit: 1 }), ['Émile'])
  assert.deepEqual(names({ where: { age: null } }), ['file 10'])
  assert.deepEqual(names({ where: ({ age }) => Number(age) > 5 }), ['Émile', 'Zoe'])
})

test('an imported file is kept once, and counted as missing when its bytes are', async () => {
  const path = join(folder, 'letter.txt')
  writeFileSync(path, 'Dear reader')
  const letter = await store.files.importPath(path)
  assert.deepEqual([letter.name, letter.bytes, letter.mediaType], ['letter.txt', 11, 'text/plain'])
  assert.equal(await text(store.files.read(letter)), 'Dear reader')
  await assert.rejects(store.files.importPath(folder), { code: 'INVALID_FILE' })
  const missing = { ...letter, hash: '0'.repeat(64) }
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
  const look = (day: number) => removeUnusedFiles(store.files.content, replica, Date.now() + day * 86_400_000)
  const photo = await store.files.save(Buffer.from('photo'), { name: 'a.png' })
  const { id } = store.create('photos', { photo })
  await look(40)
  store.delete('photos', id)
  await look(41)
  await look(70)
  assert.ok(store.files.has(photo))
  store.undelete('photos', id)
  await look(80)
  store.delete('photos', id)
  await look(81)
  await look(110)
  assert.ok(store.files.has(photo))
  await look(112)
  assert.ok(!store.files.has(photo))
})

test('a script that writes beside the server is heard', async () => {
  const heard = Promise.withResolvers<unknown>()
  store.create('tasks', { id: 'server' })
  await new Promise(setImmediate)
  store.subscribe(heard.resolve)
  const script = openSyncStore({ environment: {} })
  script.create('tasks', { id: 'script' })
  script.close()
  assert.deepEqual(await heard.promise, [{ collection: 'tasks', id: 'script' }])
  store.create('tasks', { id: 'later' })
  assert.deepEqual(insideOf(store).replica.memory.history.seq, 3)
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
  assert.deepEqual(replica.frontier(), { [identity.replicaIncarnationId]: 0 })
  assert.equal(replica.memory.author.workspaceId, 'copy')
  store.close()
  process.env.QUORLIN_APP_DATA_DIR = join(folder, 'without a store')
  mkdirSync(process.env.QUORLIN_APP_DATA_DIR)
  initializePrivateCopy(identity)
})
