/*
 * Feeds literal answers of an app to the sync bridge parsers and compares either the whole result
 * or the exact error message. The functions under test take plain values or text, so no request is
 * made and no store is needed. Where a rule is tested by its breach, the case is usually a valid
 * fixture with one member replaced by spreading, which ties the failure to that member. Because
 * the messages are compared word for word, rewording an error in the parsers means changing it
 * here too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  normalizeSyncDeclaration,
  parseApplyOutcome,
  parseFileInventory,
  parseFileStatus,
  parseOperationPage,
  parseReceiptState,
  parseSnapshotFinalize,
  parseSyncStatus,
  syncBridgeHttpError,
  syncBridgeUrl,
  takeSyncEvents,
} from './sync-bridge-protocol.ts'

const prefix = '/.well-known/quorlin-sync/v1'
const declaration = { protocol: 1, eventsPath: `${prefix}/events`, applyPath: `${prefix}/apply` }

test('the endpoints follow from the declaration, on loopback addresses only', () => {
  assert.deepEqual(normalizeSyncDeclaration(declaration), { ...declaration, filesPath: `${prefix}/files` })
  assert.equal(normalizeSyncDeclaration(null), null)
  assert.throws(() => normalizeSyncDeclaration([]), { message: 'App sync response is malformed' })
  assert.throws(() => normalizeSyncDeclaration({ ...declaration, protocol: 2 }), {
    message: 'Unsupported sync protocol',
  })
  // Pads the path to exactly 200 characters, the longest that passes; the loop below adds one more
  // `x` and expects a refusal.
  const longest = `${prefix}/`.padEnd(200, 'x')
  normalizeSyncDeclaration({ ...declaration, applyPath: longest })
  // These fail for different reasons: no prefix, a `..` behind a correct prefix, 201 characters,
  // and no string at all.
  for (const applyPath of ['/apply', `${prefix}/../x`, `${longest}x`, undefined]) {
    assert.throws(() => normalizeSyncDeclaration({ ...declaration, applyPath }), {
      message: 'Sync integration path is invalid',
    })
  }

  // The expected value is built from the origin because a base path such as `/app/` is dropped,
  // and because `URL` leaves out port 80 for http.
  for (const base of ['http://127.0.0.1:80', 'http://127.9.9.9:4100/app/', 'http://[::1]:4100']) {
    assert.equal(syncBridgeUrl(base, '/x').href, `${new URL(base).origin}/x`)
  }
  // `localhost` is refused for being a name, even though it commonly resolves to loopback.
  // `nothing` doesn't parse as a URL and must end in the same message.
  for (const base of ['http://localhost:80', 'https://127.0.0.1', 'http://10.0.0.1', 'nothing']) {
    assert.throws(() => syncBridgeUrl(base, '/x'), { message: 'Sync bridge must use loopback HTTP' })
  }
  // The last two begin with a slash and contain no `..`, so only the comparison of origins stops
  // them: for http the URL parser reads a backslash as a slash.
  for (const path of ['x', '/a/../b', '//example.org/x', '/\\example.org/x']) {
    assert.throws(() => syncBridgeUrl('http://127.0.0.1', path), { message: 'Sync bridge path is invalid' })
  }
})

test('a status that says little reads as a store without history', () => {
  assert.deepEqual(parseSyncStatus({ extra: 1 }), {
    dataGeneration: 1,
    replicaIncarnationId: null,
    frontier: {},
    receiptState: { frontier: {}, sparse: {}, missingRanges: {} },
    retainedFloor: {},
    bootstrapInitialized: false,
    waiting: false,
    lost: null,
  })
  // A numeric string is converted and zero falls back to 1, but -1 is truthy, so it reaches the
  // count check and throws.
  assert.equal(parseSyncStatus({ dataGeneration: '3' }).dataGeneration, 3)
  assert.equal(parseSyncStatus({ dataGeneration: 0 }).dataGeneration, 1)
  assert.throws(() => parseSyncStatus({ dataGeneration: -1 }), {
    message: 'App sync response count is invalid',
  })
})

test('missing ranges run forwards from one', () => {
  // Numbers 1 to 4 have arrived without a gap and 7 on its own, which leaves 5 to 6 missing.
  const state = {
    frontier: { phone: 4 },
    sparse: { phone: [7] },
    missingRanges: { phone: [{ from: 5, to: 6 }] },
  }
  assert.deepEqual(parseReceiptState(state), state)
  for (const [missingRanges, message] of [
    [{ phone: {} }, 'App sync missing ranges are invalid'],
    [{ phone: [{ from: 0, to: 6 }] }, 'App sync missing range is invalid'],
    [{ phone: [{ from: 6, to: 5 }] }, 'App sync missing range is invalid'],
  ] as const) {
    assert.throws(() => parseReceiptState({ ...state, missingRanges }), { message })
  }
})

const operation = (seq: number) => ({
  version: 4,
  workspaceId: 'workspace',
  dataGeneration: 1,
  deviceId: 'phone',
  seq,
  id: `1:phone:${seq}`,
  lamport: 1,
  collection: 'tasks',
  recordId: 'task',
  patch: {},
  clocks: {},
})

test('a page of operations is one unbroken run of its origin', () => {
  const operations = [operation(5), operation(6), operation(7)]
  // Three operations fill 5 to 7 exactly. The empty cursor is accepted and comes back unchanged.
  const page = {
    outcome: 'committed',
    operations,
    nextCursor: '',
    hasMore: false,
    retainedFloor: 0,
    localFrontier: 7,
    dataGeneration: 1,
    origin: 'phone',
    lost: { after: 1, upTo: 3 },
    from: 5,
    to: 7,
  }
  assert.deepEqual(parseOperationPage(JSON.stringify(page)), page)
  // An empty page may leave out its boundaries and cursor. The result then has no `from` or `to`
  // keys at all, while the cursor becomes null; strict deep equality would notice a key set to
  // undefined.
  const { from: _, to: __, nextCursor: ___, ...empty } = { ...page, operations: [] }
  assert.deepEqual(parseOperationPage(JSON.stringify(empty)), { ...empty, nextCursor: null })

  const reset = { ...empty, outcome: 'reset-required' }
  // The 501 equal operations fail by their number, before their order is looked at, and the cursor
  // is one character over 1536. With `to: 8` four operations would be needed instead of three; in
  // the last case the count is right, but 7 stands where 6 is due.
  const cases: [object, string][] = [
    [{ ...page, operations: Array(501).fill(operation(1)) }, 'Sync operation export is invalid'],
    [{ ...page, dataGeneration: 0 }, 'Sync operation export is invalid'],
    [{ ...page, nextCursor: 'x'.repeat(1537) }, 'Sync operation export is invalid'],
    [{ ...reset, operations }, 'Sync reset-required replay page is invalid'],
    [{ ...reset, hasMore: true }, 'Sync reset-required replay page is invalid'],
    [{ ...reset, nextCursor: 'more' }, 'Sync reset-required replay page is invalid'],
    [{ ...page, to: 8 }, 'Sync operation page boundary is invalid'],
    [{ ...page, origin: 'laptop' }, 'Sync operation page boundary is invalid'],
    [
      { ...page, operations: [operation(5), operation(7), operation(6)] },
      'Sync operation page boundary is invalid',
    ],
  ]
  for (const [value, message] of cases) {
    assert.throws(() => parseOperationPage(JSON.stringify(value)), { message })
  }
  assert.throws(() => parseOperationPage('<html>'), { message: 'Sync operation export is malformed' })
})

test('the status of a batch decides whether it is sent again', () => {
  const committed = {
    outcome: 'committed',
    applied: [true],
    dataGeneration: 1,
    frontier: { phone: 1 },
    receiptState: { frontier: { phone: 1 }, sparse: {}, missingRanges: {} },
  }
  assert.deepEqual(parseApplyOutcome(200, JSON.stringify(committed)), committed)
  // 5xx answers stay retryable whatever the body holds, and 409 and 422 are final. An empty body
  // or a JSON list supplies no code or error, so the defaults step in.
  for (const [status, body, outcome] of [
    [503, '', { outcome: 'retryable', error: 'App sync store is unavailable' }],
    [500, '{"error":"full"}', { outcome: 'retryable', error: 'full' }],
    [503, '{"code":"FULL","error":"full"}', { outcome: 'retryable', code: 'FULL', error: 'full' }],
    [500, '[]', { outcome: 'retryable', error: 'Sync apply failed (500)' }],
    [422, '', { outcome: 'rejected', code: 'SYNC_REJECTED', error: 'Sync batch was rejected' }],
    [409, '{"code":"STALE","error":"old"}', { outcome: 'rejected', code: 'STALE', error: 'old' }],
  ] as const) {
    assert.deepEqual(parseApplyOutcome(status, body), outcome)
  }
  // An unknown outcome under status 200 must throw, since neither a retry nor a rejection could be
  // concluded from it.
  assert.throws(() => parseApplyOutcome(200, '{"outcome":"queued"}'), {
    message: 'Sync apply response has no durable outcome',
  })
  assert.throws(() => parseSnapshotFinalize({ outcome: 'later' }), {
    message: 'App sync snapshot finalization is invalid',
  })
})

test('files are listed by exact references', () => {
  const reference = {
    kind: 'quorlin:file',
    hash: 'a'.repeat(64),
    bytes: 1,
    name: 'cat.jpg',
    mediaType: 'image/jpeg',
  }
  const entry = { ...reference, collection: 'photos', id: 'photo', state: 'missing' }
  assert.deepEqual(parseFileInventory({ files: [entry] }), { files: [entry], nextCursor: null })
  // The extra member ends up among those of the file reference, whose validator refuses what it
  // doesn't know.
  assert.throws(() => parseFileInventory({ files: [{ ...entry, extra: 1 }] }), {
    code: 'INVALID_FILE_REFERENCE',
  })
  // `partial` is valid for the status of a single file, as below, but not in the inventory.
  assert.throws(() => parseFileInventory({ files: [{ ...entry, state: 'partial' }] }), {
    message: 'File inventory state is invalid',
  })
  assert.throws(() => parseFileInventory({ files: [], nextCursor: '' }), {
    message: 'File inventory cursor is invalid',
  })
  assert.deepEqual(parseFileStatus({ state: 'partial', bytes: 3, referenced: false, extra: 1 }), {
    state: 'partial',
    bytes: 3,
    referenced: false,
  })
})

test('a refused request becomes a retryable failure with what the app says, shortened', () => {
  // Both texts are longer than their limits, so the expected 80 and 500 characters show where each
  // is cut.
  const body = JSON.stringify({ code: 'C'.repeat(100), error: 'e'.repeat(600) })
  const told = syncBridgeHttpError('File read', 507, body)
  assert.deepEqual(
    { code: told.code, message: told.message, status: told.status, disposition: told.disposition },
    {
      code: 'C'.repeat(80),
      message: `File read failed (507): ${'e'.repeat(500)}`,
      status: 507,
      disposition: 'retryable',
    },
  )
  const silent = syncBridgeHttpError('File read', 500, '<html>')
  assert.deepEqual([silent.code, silent.message], ['HTTP_500', 'File read failed (500)'])
})

test('the event stream is cut at empty lines, and comments only keep it alive', () => {
  const operations = { name: 'operations', data: { operations: [] } }
  // The first block is an event, the second only a comment that yields nothing, and the third has
  // no empty line after it yet, so it is handed back as `rest`.
  assert.deepEqual(takeSyncEvents('event: operations\ndata: {"operations":[]}\n\n: alive\n\ndata: {"a'), {
    events: [operations],
    rest: 'data: {"a',
  })
  // The space after the colon is optional, and two data lines are joined before the JSON is
  // parsed.
  assert.deepEqual(takeSyncEvents('event:operations\ndata: {"operations":\ndata: []}\n\n').events, [
    operations,
  ])
  assert.deepEqual(takeSyncEvents('id: 1\ndata: 7\n\n').events, [{ name: 'status', data: 7 }])
  // Blocks are divided by two bare line feeds; with CRLF a carriage return stands between them, so
  // no block counts as finished.
  assert.deepEqual(takeSyncEvents('data: 7\r\n\r\n').events, [])
  assert.throws(() => takeSyncEvents('data: half\n\n'), SyntaxError)
})
