/*
 * Pins down which operations validation accepts, which code and message each refusal carries, and
 * how an operation id is built. A base operation that holds every rule is altered case by case,
 * and the result is judged against one fixed expectation. Small builders make nested values, wide
 * patches and texts of an exact byte size, so that limits are tried on both sides of their edge.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { canonicalOperationId, type SyncOperation, validateSyncOperation } from './protocol.mts'

const expected = { workspaceId: 'workspace', dataGeneration: 2, authenticatedOrigin: 'phone' }
const clock = { lamport: 7, deviceId: 'phone' }

/**
 * Each change replaces a whole member and is not merged into it: passing `clocks` drops both
 * default clocks, so a case must name again all that it wants to keep.
 */
function operation(changes: object = {}): SyncOperation {
  return {
    version: 4,
    workspaceId: 'workspace',
    dataGeneration: 2,
    deviceId: 'phone',
    replicaIncarnationId: 'replica',
    seq: 3,
    id: '2:replica:3',
    lamport: 7,
    collection: 'tasks',
    recordId: 'task-1',
    patch: { title: 'Milk' },
    clocks: { title: clock, $exists: clock },
    exists: true,
    createdAt: '2026-01-02T03:04:05.678Z',
    ...changes,
  }
}

/**
 * Counts lists only: `nested(2)` is `[[1]]`. The operation and its patch take two of the 102
 * levels, so a field may hold `nested(100)`, while the innermost list of `nested(101)` finds no
 * level left.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : [nested(levels - 1)])
const patchOf = (size: number) => Object.fromEntries(Array.from({ length: size }, (_, i) => [`f${i}`, i]))
const clocksOf = (patch: object) => Object.fromEntries(Object.keys(patch).map((name) => [name, clock]))
/**
 * Gives every field its clock and unsets `exists`, since a boolean there would demand a `$exists`
 * clock as well.
 */
const patched = (patch: object) => ({ patch, clocks: clocksOf(patch), exists: undefined })

/** An operation whose JSON text has exactly this many bytes, two for each character of its note. */
function operationOfBytes(bytes: number): SyncOperation {
  // Measured with an empty note, the rest of the text has a fixed size, and the note fills what
  // remains: a room of 5 becomes two `é` of two UTF-8 bytes and one `x`. A limit that counted
  // characters instead of bytes would let the case one byte above it pass.
  const empty = Buffer.byteLength(JSON.stringify(operation(patched({ note: '' }))))
  const room = bytes - empty
  return operation(patched({ note: 'é'.repeat(Math.floor(room / 2)) + 'x'.repeat(room % 2) }))
}

test('an operation that holds every rule comes back as the same object', () => {
  // An empty or null incarnation leaves the device as origin, hence `2:phone:3`. `JSON.parse`
  // makes `__proto__` an own member, where an object literal would set the prototype.
  for (const changes of [
    {},
    { replicaIncarnationId: '', id: '2:phone:3' },
    { replicaIncarnationId: null, id: '2:phone:3' },
    { exists: false, tombstone: true, patch: {}, clocks: { $exists: clock } },
    { createdAt: null, future: { member: true } },
    patched({ deep: nested(100) }),
    patched(patchOf(128)),
    patched(JSON.parse('{"__proto__":1,"constructor":2}')),
  ]) {
    const value = operation(changes)
    assert.equal(validateSyncOperation(value, expected), value)
  }
  const largest = operationOfBytes(1_048_576)
  assert.equal(validateSyncOperation(largest, expected), largest)
})

test('every refusal has its code and text, and the first broken rule decides', () => {
  // Several cases break more than one rule, so that a changed order of checks fails here: with
  // workspace, generation and device all wrong, the workspace decides.
  const cases: [object, string, string][] = [
    [patched({ deep: nested(101) }), 'INVALID_OPERATION', 'value is nested too deeply'],
    [patched({ big: 1n }), 'INVALID_OPERATION', 'object is invalid'],
    [operationOfBytes(1_048_577), 'OVERSIZED_OPERATION', 'is oversized'],
    [{ version: 3, workspaceId: 'other' }, 'INCOMPATIBLE_SYNC_PROTOCOL', 'protocol is incompatible'],
    [
      { workspaceId: 'other', dataGeneration: 1, deviceId: 'laptop' },
      'INVALID_OPERATION_SCOPE',
      'workspace is invalid',
    ],
    [
      { dataGeneration: 1, deviceId: 'laptop' },
      'STALE_DATA_GENERATION',
      'belongs to a stale data generation',
    ],
    [{ deviceId: 'd'.repeat(257) }, 'INVALID_OPERATION', 'device is invalid'],
    [{ deviceId: 'a:b' }, 'INVALID_OPERATION_IDENTITY', 'device is invalid'],
    [{ deviceId: 'laptop', seq: 0 }, 'SPOOFED_OPERATION_ORIGIN', 'origin is spoofed'],
    [{ replicaIncarnationId: 'tab\t' }, 'INVALID_OPERATION', 'replica incarnation is invalid'],
    [{ replicaIncarnationId: 'a:b' }, 'INVALID_OPERATION_IDENTITY', 'replica incarnation is invalid'],
    [{ seq: 0, id: '2:replica:0' }, 'INVALID_OPERATION_IDENTITY', 'ID is not canonical'],
    [{ replicaIncarnationId: '' }, 'INVALID_OPERATION_IDENTITY', 'ID is not canonical'],
    [{ lamport: 0 }, 'INVALID_OPERATION_CLOCK', 'Lamport clock is invalid'],
    [{ collection: 'c'.repeat(129) }, 'INVALID_OPERATION', 'collection is invalid'],
    [{ recordId: '' }, 'INVALID_OPERATION', 'record ID is invalid'],
    [{ patch: [] }, 'INVALID_OPERATION', 'object is invalid'],
    [{ clocks: null }, 'INVALID_OPERATION', 'object is invalid'],
    [patched(patchOf(129)), 'OVERSIZED_OPERATION', 'patch has too many fields'],
    [patched({ $exists: true }), 'INVALID_OPERATION', 'field is invalid'],
    [{ clocks: { $exists: clock } }, 'INVALID_OPERATION_CLOCK', 'field clock is missing'],
    [
      { patch: { toString: 1 }, clocks: { $exists: clock } },
      'INVALID_OPERATION_CLOCK',
      'field clock is missing',
    ],
    [{ clocks: { title: 7, $exists: clock } }, 'INVALID_OPERATION', 'object is invalid'],
    [{ clocks: { title: { ...clock, lamport: 6 } } }, 'INVALID_OPERATION_CLOCK', 'clock is not canonical'],
    [{ clocks: { title: { ...clock, x: 1 } } }, 'INVALID_OPERATION_CLOCK', 'clock is not canonical'],
    [{ exists: undefined }, 'INVALID_OPERATION_CLOCK', 'Unexpected existence clock'],
    [{ exists: 'true' }, 'INVALID_OPERATION_CLOCK', 'Unexpected existence clock'],
    [{ patch: {} }, 'INVALID_OPERATION_CLOCK', 'Unexpected operation field clock'],
    [{ clocks: { title: clock } }, 'INVALID_OPERATION_CLOCK', 'existence clock is missing'],
    [{ tombstone: true }, 'INVALID_OPERATION', 'tombstone is inconsistent'],
    [{ createdAt: 'yesterday' }, 'INVALID_OPERATION', 'timestamp is invalid'],
  ]
  for (const [changes, code, text] of cases) {
    // Two messages start with `Unexpected` and lack the common prefix.
    const message = text.startsWith('Unexpected') ? text : `Sync operation ${text}`
    assert.throws(() => validateSyncOperation(operation(changes), expected), { code, message })
  }
  for (const value of [null, [], 'text', new Map()]) {
    assert.throws(() => validateSyncOperation(value, expected), { code: 'INVALID_OPERATION' })
  }
})

test('an operation id needs a generation, an origin and a sequence that split back', () => {
  assert.equal(canonicalOperationId(1, 'replica', 42), '1:replica:42')
  // A colon inside the origin would give `1:a:b:1`, four parts instead of three.
  for (const [generation, origin, seq] of [
    [0, 'replica', 1],
    [1, 'a:b', 1],
    [1, '', 1],
    [1, 'replica', 1.5],
  ] as const) {
    assert.throws(() => canonicalOperationId(generation, origin, seq), {
      code: 'INVALID_OPERATION_IDENTITY',
      message: 'Sync operation identity is invalid',
    })
  }
})
