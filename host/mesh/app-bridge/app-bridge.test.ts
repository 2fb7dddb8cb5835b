/*
 * Runs real app bridges on loopback servers, sends them plain HTTP requests and passes the answers
 * through the host's parsers. The phone and the laptop are started once and shared, so the tests
 * build on each other: records made by one are moved, listed or counted by those after it. The
 * last test must stay last, since it compacts the phone's history and gives it a new generation.
 * Helpers made by `startApp` send the requests, while the store beside them shows what an app
 * really holds.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { createSyncBridge, serverOptions } from '../../../runtime/app-sync/bridge.mts'
import { openSyncStore, type SyncStore } from '../../../runtime/app-sync/store.mts'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import {
  parseApplyOutcome,
  parseCompactionResult,
  parseFileInventory,
  parseFileStatus,
  parseGenerationActivation,
  parseOperationPage,
  parseRangeExport,
  parseSnapshot,
  parseSnapshotApplyResult,
  parseSnapshotChunk,
  parseSnapshotFinalize,
  parseSnapshotImportProgress,
  parseSnapshotManifest,
  parseSnapshotRelease,
  parseSyncStatus,
  syncBridgeUrl,
  takeSyncEvents,
} from './sync-bridge-protocol.ts'

// Both halves of the protocol face each other here: the app's endpoints, and what the host accepts from them.

const token = 'a-token-of-these-tests-only'
/**
 * Each app keeps its store in a subdirectory named after it, so removing this one folder at the
 * end clears them all.
 */
const folder = mkdtempSync(join(tmpdir(), 'app-bridge-'))
/**
 * A 64-digit hex id that depends on the name alone, so a test can work out the phone's id without
 * asking the phone.
 */
const deviceId = (name: string) => hash('sha256', name)
/**
 * Filled by `startApp`, also for an app that is started inside a test, and run once after all
 * tests.
 */
const stops: (() => void)[] = []

type App = Awaited<ReturnType<typeof startApp>>
let phone: App
let laptop: App

/**
 * Opens a store, serves it on a loopback port and returns the store with three ways to ask: `ask`
 * gives the raw response, `text` insists on status 200, and `json` parses what `text` returns.
 */
async function startApp(name: string) {
  const environment = { QUORLIN_WORKSPACE_ID: 'workspace', QUORLIN_DEVICE_ID: deviceId(name) }
  const store: SyncStore = openSyncStore({ directory: join(folder, name), environment })
  const server = await serveOnLoopback(createSyncBridge(store, { token }), serverOptions)
  stops.push(() => {
    void server.stop()
    store.close()
  })
  const base = server.url

  // A body makes the request a POST. Bytes are sent as they are and any other object as JSON. An
  // empty Buffer is still an object, so it too makes a POST, which the publish request below
  // relies on.
  const ask = (endpoint: string, headers: object = {}, body?: object) =>
    fetch(syncBridgeUrl(base, `/.well-known/quorlin-sync/v1/${endpoint}`), {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, ...headers },
      body: body instanceof Uint8Array ? body : body && JSON.stringify(body),
    })
  const text = async (...request: Parameters<typeof ask>) => {
    const response = await ask(...request)
    const answer = await response.text()
    // The answer serves as the assertion message, so an unexpected refusal shows what the app
    // said.
    assert.equal(response.status, 200, answer)
    return answer
  }
  const json = async (...request: Parameters<typeof ask>) => JSON.parse(await text(...request))
  return { store, ask, text, json }
}

before(async () => {
  phone = await startApp('phone')
  laptop = await startApp('laptop')
})

after(() => {
  for (const stop of stops) stop()
  rmSync(folder, { recursive: true, force: true })
})

test('operations reach the host by event and by page, and another app applies them once', async () => {
  // Opened before the record is created, so that the edit happens while the stream is being
  // listened to.
  const stream = (await phone.ask('events')).body?.pipeThrough(new TextDecoderStream()).getReader()
  phone.store.create('tasks', { id: 'milk', title: 'Milk' })
  let received = ''
  // An event may arrive in several pieces, so the text is gathered and parsed again until it holds
  // a whole event.
  while (takeSyncEvents(received).events.length === 0) received += (await stream?.read())?.value
  assert.equal(takeSyncEvents(received).events[0]?.name, 'operations')
  await stream?.cancel()

  const page = parseOperationPage(await phone.text('apply', { 'x-quorlin-sync-operations': 'export' }))
  const { origin, operations } = page
  assert.equal(operations.length, 1)
  const range = { 'x-quorlin-sync-range': 'export', 'x-quorlin-sync-origin': origin }
  // Both bounds are inclusive: from 1 to 1 asks for exactly the one operation that the page above
  // contained.
  const bounds = { 'x-quorlin-sync-from': '1', 'x-quorlin-sync-to': '1' }
  const exported = parseRangeExport(await phone.json('apply', { ...range, ...bounds }))
  assert.deepEqual('operations' in exported && exported.operations, operations)

  const batch = { dataGeneration: 1, authenticatedOrigin: deviceId('phone'), operations }
  // The same batch is sent twice. The first time it is committed, the second time it is recognized
  // and changes nothing.
  for (const outcome of ['committed', 'idempotent']) {
    assert.equal(parseApplyOutcome(200, await laptop.text('apply', {}, batch)).outcome, outcome)
  }
  assert.deepEqual(laptop.store.get('tasks', 'milk'), { id: 'milk', title: 'Milk' })
  assert.equal(parseSyncStatus(await laptop.json('apply')).frontier[origin], 1)

  // Only the claimed sender differs from the accepted batch, so the refusal must come from
  // comparing it with the origin of the operations.
  const refused = await laptop.ask('apply', {}, { ...batch, authenticatedOrigin: 'other' })
  assert.deepEqual(parseApplyOutcome(refused.status, await refused.text()), {
    outcome: 'rejected',
    code: 'SPOOFED_OPERATION_ORIGIN',
    error: 'Sync operation origin is spoofed',
  })
})

test('a snapshot moves whole or in pieces', async () => {
  phone.store.create('tasks', { id: 'bread', title: 'Bread' })
  const snapshotHeader = 'x-quorlin-sync-snapshot'
  const whole = parseSnapshot(await phone.json('apply', { [snapshotHeader]: 'export' }))
  // A new app, because a whole snapshot is taken only by an empty store. The second attempt below
  // is refused as the first has filled it.
  const tablet = await startApp('tablet')
  const applied = await tablet.json('apply', { [snapshotHeader]: 'apply' }, { snapshot: whole })
  assert.equal(parseSnapshotApplyResult(applied).imported, whole.records.length)
  assert.deepEqual(tablet.store.list('tasks'), phone.store.list('tasks'))
  // `ask` is used here because `text` and `json` fail the test on any status but 200.
  const again = await tablet.ask('apply', { [snapshotHeader]: 'apply' }, { snapshot: whole })
  assert.equal(((await again.json()) as { code: string }).code, 'SNAPSHOT_STORE_NOT_EMPTY')

  const manifest = parseSnapshotManifest(await phone.json('apply', { [snapshotHeader]: 'manifest' }))
  const importHeader = 'x-quorlin-sync-snapshot-import'
  // The laptop already holds the milk record from the test before, so the import merges instead of
  // starting from nothing.
  const begin = { manifest, mode: 'merge' }
  parseSnapshotImportProgress(await laptop.json('apply', { [importHeader]: 'begin' }, begin))
  for (const { index } of manifest.chunks) {
    const piece = { 'x-quorlin-sync-snapshot-id': manifest.id, 'x-quorlin-sync-chunk-index': String(index) }
    const chunk = parseSnapshotChunk(await phone.json('apply', { [snapshotHeader]: 'chunk', ...piece }))
    parseSnapshotImportProgress(await laptop.json('apply', { [importHeader]: 'chunk' }, { chunk }))
  }
  const snapshotId = manifest.id
  let end = parseSnapshotFinalize(await laptop.json('apply', { [importHeader]: 'finalize' }, { snapshotId }))
  // Finalizing may commit at once or ask for a confirmation first. Either way the import has to
  // end as committed.
  if (end.outcome === 'confirmation-required') {
    end = parseSnapshotFinalize(await laptop.json('apply', { [importHeader]: 'confirm' }, { snapshotId }))
  }
  assert.equal(end.outcome, 'committed')
  assert.deepEqual(laptop.store.list('tasks'), phone.store.list('tasks'))

  const exportHeader = 'x-quorlin-sync-snapshot-export'
  // Retaining a snapshot that the phone still has returns the same manifest. It is released only
  // afterwards.
  const retained = await phone.json('apply', { [exportHeader]: 'retain' }, { manifest })
  assert.deepEqual(parseSnapshotManifest(retained), manifest)
  const released = await phone.json('apply', { [exportHeader]: 'release' }, { snapshotId })
  assert.equal(parseSnapshotRelease(released).snapshotId, snapshotId)
})

test('a file arrives in pieces and is read back', async () => {
  const bytes = Buffer.from('some bytes')
  const file = { 'x-quorlin-files-hash': hash('sha256', bytes) }
  // The text has 10 bytes, and `bytes` has to agree with it. The hash ties this record to the
  // uploaded content.
  const photo = { kind: 'quorlin:file', hash: hash('sha256', bytes), bytes: 10, name: 'a', mediaType: 'a/b' }
  // The record comes before the content, which is why the inventory lists the file as missing.
  phone.store.create('photos', { id: 'photo', photo })
  const listed = parseFileInventory(await phone.json('files', { 'x-quorlin-files': 'inventory' }))
  assert.deepEqual(listed.files, [{ ...photo, collection: 'photos', id: 'photo', state: 'missing' }])

  const write = { 'x-quorlin-files': 'write', 'x-quorlin-files-offset': '0', ...file }
  assert.deepEqual(await phone.json('files', write, bytes), { received: 10 })
  // All 10 bytes have been received, yet the file stays partial until it is published.
  const partial = parseFileStatus(await phone.json('files', { 'x-quorlin-files': 'status', ...file }))
  assert.deepEqual(partial, { state: 'partial', bytes: 10, referenced: true })
  const publish = { 'x-quorlin-files': 'publish', 'x-quorlin-files-bytes': '10', ...file }
  assert.equal(parseFileStatus(await phone.json('files', publish, Buffer.alloc(0))).state, 'ready')
  // Inclusive positions again: 5 to 9 are the last five of the ten bytes, which spell "bytes".
  const read = { 'x-quorlin-files': 'read', 'x-quorlin-files-start': '5', 'x-quorlin-files-end': '9' }
  assert.equal(await phone.text('files', { ...read, ...file }), 'bytes')
})

test('history can be compacted, and a new generation begun', async () => {
  const { frontier, replicaIncarnationId } = parseSyncStatus(await phone.json('apply'))
  const compacted = await phone.json('apply', { 'x-quorlin-sync-compact': 'apply' }, { frontier })
  assert.equal(
    parseCompactionResult(compacted).retainedFloor[String(replicaIncarnationId)],
    phone.store.list('tasks').length + 1,
  )
  // No frontier is sent, so the phone is asked for its history from the beginning. That part has
  // been compacted away, and the host has to reset instead.
  const reset = parseOperationPage(await phone.text('apply', { 'x-quorlin-sync-operations': 'export' }))
  assert.equal(reset.outcome, 'reset-required')

  // The phone was in generation 1 until now, as the batch of the first test shows.
  const next = { dataGeneration: 2, replicaIncarnationId: deviceId('next'), preserveRecords: true }
  const activated = await phone.json('apply', { 'x-quorlin-sync-generation': 'activate' }, next)
  assert.equal(parseGenerationActivation(activated).generation, 2)
  assert.equal(parseSyncStatus(await phone.json('apply')).replicaIncarnationId, next.replicaIncarnationId)
})
