/*
 * Exercises the snapshot validators by taking a valid record, chunk or manifest, changing one
 * thing and expecting one exact message. The helpers build these valid bases, and the manifest
 * takes its size and hash from the canonical text of the shared chunk, so the two agree unless a
 * case changes one of them. Where a limit is tested, a value exactly on it is often paired with
 * one just beyond. Because the validators stop at the first breach, each refused case must be
 * sound in everything judged before the rule it targets.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { stableStringify } from './protocol/canonical.mts'
import {
  type SnapshotManifest,
  type SnapshotRecord,
  snapshotManifestDigest,
  validateLoadedSnapshot,
  validateSnapshotChunk,
  validateSnapshotManifest,
  validateSnapshotPayload,
  validateSnapshotReceipts,
  validateSnapshotRecord,
} from './snapshot-validator.mts'

const scope = { workspaceId: 'workspace', dataGeneration: 1 }
const clock = { lamport: 1, deviceId: 'phone' }
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')
const message = (text: string) => ({ message: text })

/**
 * Changes replace whole members and are not merged, so a case that passes `document` drops the
 * `title` field while its clock stays.
 */
function record(changes: object = {}): SnapshotRecord {
  return {
    collection: 'tasks',
    id: 'task-1',
    document: { title: 'Milk' },
    clocks: { title: clock, $exists: clock },
    tombstone: false,
    ...changes,
  }
}

/**
 * Pads the title until the canonical text has exactly the wanted size. Each `é` takes two bytes
 * and an `x` fills an odd remainder: room for 7 gives three `é` and one `x`. A validator that
 * counted characters would see only about half the size and let the oversized record pass.
 */
function recordOfBytes(bytes: number): SnapshotRecord {
  const room = bytes - Buffer.byteLength(stableStringify(record({ document: { title: '' } })))
  return record({ document: { title: 'é'.repeat(Math.floor(room / 2)) + 'x'.repeat(room % 2) } })
}

/**
 * Names the fields `f0`, `f1` and so on, each with a clock; `clocks` adds more on top, such as an
 * existence clock.
 */
function recordOfFields(count: number, clocks: object = {}): SnapshotRecord {
  const names = Array.from({ length: count }, (_, index) => `f${index}`)
  return record({
    document: Object.fromEntries(names.map((name) => [name, 1])),
    clocks: { ...Object.fromEntries(names.map((name) => [name, clock])), ...clocks },
  })
}

/**
 * The members are deliberately usable in any order, since only the canonical text below is hashed.
 */
const chunk = {
  version: 1,
  snapshotId: '0e6a7ca3-5d0c-4b52-9b1c-2f8a1f0c9d11',
  index: 0,
  records: [record()],
}
const chunkText = stableStringify(chunk)

/**
 * Leaves out the optional members, so the base also covers a manifest without sparse receipts or
 * incarnation.
 */
function manifest(changes: object = {}): SnapshotManifest {
  return {
    version: 1,
    snapshotVersion: 2,
    id: chunk.snapshotId,
    ...scope,
    frontier: { phone: 4 },
    recordCount: 1,
    chunks: [{ index: 0, sha256: sha256(chunkText), bytes: Buffer.byteLength(chunkText) }],
    createdAt: '2026-01-02T03:04:05.678Z',
    ...changes,
  }
}

test('receipts rise above the frontier of their origin', () => {
  // Both origins reach the largest permitted gap of 100,000: `phone` from frontier 4 up to
  // 100,004, and `laptop`, which has no frontier entry, from 0 up to 100,000.
  const receipts = { frontier: { phone: 4 }, sparseReceipts: { phone: [6, 100_004], laptop: [2, 100_000] } }
  assert.deepEqual(validateSnapshotReceipts(receipts.frontier, receipts.sparseReceipts), receipts)
  const wrongOrder = 'Sync snapshot sparse receipts are unsorted, duplicated, or too far ahead'
  const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`o${i}`, 0]))
  // `many(256)` passes by itself, and `phone` makes the 257th origin. The `constructor` case
  // guards the own-member lookup: its frontier must count as 0, so that receipt 0 breaks the order
  // rule. Reading the inherited function instead would give the frontier message.
  const cases: [unknown, unknown, string][] = [
    [[], {}, 'Sync snapshot frontier must be a plain object'],
    [{}, null, 'Sync snapshot sparse receipts must be a plain object'],
    [many(256), { phone: [1] }, 'Sync snapshot has too many operation origins'],
    [{ 'a:b': 1 }, {}, 'Sync snapshot origin is invalid'],
    [{ phone: -1 }, {}, 'Sync snapshot frontier is invalid'],
    [
      {},
      { phone: Array.from({ length: 2049 }, (_, i) => i + 1) },
      'Sync snapshot sparse receipts are invalid',
    ],
    [{ phone: 4 }, { phone: [5, 5] }, wrongOrder],
    [{ phone: 4 }, { phone: [7, 5] }, wrongOrder],
    [{ phone: 4 }, { phone: [4] }, wrongOrder],
    [{ phone: 4 }, { phone: [100_005] }, wrongOrder],
    [{}, { phone: [100_001] }, wrongOrder],
    [{}, { constructor: [0] }, wrongOrder],
  ]
  for (const [frontier, sparse, text] of cases) {
    assert.throws(() => validateSnapshotReceipts(frontier, sparse), message(text))
  }
  // Eight origins with 2,048 receipts each make exactly 16,384, the shared limit, so the single
  // receipt of a ninth origin is one too many.
  const full = Array.from({ length: 2048 }, (_, i) => i + 1)
  const origins = (count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, i) => [`o${i}`, full]))
  validateSnapshotReceipts({}, origins(8))
  assert.throws(
    () => validateSnapshotReceipts({}, { ...origins(8), last: [1] }),
    message('Sync snapshot has too many sparse receipts'),
  )
})

test('a record passes up to its limits and is refused by name beyond them', () => {
  // These sit on the edge of what is allowed: a deleted record with no fields, a text of exactly
  // 262,144 bytes, and 1,024 fields whose clocks plus `$exists` make 1,025.
  for (const value of [
    record({ updatedAt: null }),
    record({ tombstone: true, document: {}, clocks: { $tombstone: clock } }),
    recordOfBytes(262_144),
    recordOfFields(1024, { $exists: clock }),
  ]) {
    // Strict equality on objects shows that the validator returns its argument itself and not a
    // copy.
    assert.equal(validateSnapshotRecord(value), value)
  }
  let deep: unknown = 1
  // Wraps the number in 101 objects, which is deeper than a document value may go.
  for (let level = 0; level < 101; level += 1) deep = { deep }
  const oversized =
    'Sync record is oversized: a record, including its field clocks, must stay under 256 KiB, so keep file contents and other large data out of records'
  // The third entry is the expected error code; where it is missing, the error must carry none.
  // `recordOfFields(1025)` has no existence clock, so its 1,025 clocks are within their limit and
  // only the field count is exceeded. The `valueOf` case fails only if inherited members are not
  // taken for clocks.
  const cases: [unknown, string, string?][] = [
    [null, 'Sync snapshot record must be a plain object'],
    [record({ extra: 1 }), 'Sync snapshot record has unknown fields'],
    [record({ collection: '' }), 'Sync snapshot collection is invalid'],
    [record({ id: 7 }), 'Sync snapshot record ID is invalid'],
    [record({ document: [] }), 'Sync snapshot document must be a plain object'],
    [record({ clocks: null }), 'Sync snapshot clocks must be a plain object'],
    [record({ tombstone: 0 }), 'Sync snapshot tombstone is invalid'],
    [record({ updatedAt: 'now' }), 'Sync snapshot update time is invalid'],
    [recordOfFields(1025), 'Sync record has too many fields', 'OVERSIZED_RECORD'],
    [record({ document: { $title: 1 } }), 'Sync snapshot document field is invalid'],
    [record({ document: { title: deep } }), 'Sync snapshot document value is nested too deeply'],
    [record({ clocks: {} }), 'Sync snapshot document clock is missing'],
    [record({ document: { valueOf: 1 } }), 'Sync snapshot document clock is missing'],
    [record({ clocks: { title: 1 } }), 'Sync snapshot clock must be a plain object'],
    [
      record({ clocks: { title: { lamport: 0, deviceId: 'phone' } } }),
      'Sync snapshot Lamport clock is invalid',
    ],
    [record({ clocks: { title: { lamport: 1, deviceId: 'a:b' } } }), 'Sync snapshot clock device is invalid'],
    [record({ clocks: { title: { ...clock, x: 1 } } }), 'Sync snapshot clock has unknown fields'],
    [record({ clocks: { title: clock, done: clock } }), 'Sync snapshot clock has no document field'],
    [
      record({ clocks: { title: clock, $exists: clock, $tombstone: clock } }),
      'Sync snapshot has conflicting existence clocks',
    ],
    [record({ document: { title: 1n } }), 'Sync snapshot record is not canonical JSON'],
    [recordOfBytes(262_145), oversized, 'OVERSIZED_RECORD'],
  ]
  for (const [value, text, code] of cases) {
    // Compares message and code together, and the last argument names the case if it fails.
    assert.throws(
      () => validateSnapshotRecord(value),
      (error: Error & { code?: string }) => error.message === text && error.code === code,
      text,
    )
  }
})

test('a manifest is judged in its scope', () => {
  // Adds the optional members that the base leaves out, so that they are covered by a passing case
  // too.
  const valid = manifest({ replicaIncarnationId: 'replica', sparseReceipts: { laptop: [2] } })
  assert.equal(validateSnapshotManifest(valid, scope), valid)
  const descriptor = valid.chunks[0]
  const scopeFailure = 'Sync snapshot manifest scope is invalid'
  // Replacing `-4` by `-6` alters the version digit of the ID, which may only be 1 to 5. In the
  // total size case each of the 129 descriptors is valid and the count is below 256, but 129 times
  // 524,288 is 67,633,152, above the limit of 67,108,864.
  const cases: [object, string][] = [
    [{ extra: 1 }, 'Sync snapshot manifest has unknown fields'],
    [{ replicaIncarnationId: 'a:b' }, 'Sync snapshot replica incarnation is invalid'],
    [{ id: chunk.snapshotId.toUpperCase() }, scopeFailure],
    [{ id: chunk.snapshotId.replace('-4', '-6') }, scopeFailure],
    [{ dataGeneration: 2 }, scopeFailure],
    [{ frontier: { phone: -1 } }, 'Sync snapshot frontier is invalid'],
    [{ recordCount: 100_001 }, 'Sync snapshot manifest record count is invalid'],
    [{ chunks: [] }, 'Sync snapshot manifest chunks are invalid'],
    [{ chunks: [null] }, 'Sync snapshot chunk descriptor must be a plain object'],
    [{ chunks: [{ ...descriptor, index: 1 }] }, 'Sync snapshot chunk descriptor is invalid'],
    [{ chunks: [{ ...descriptor, bytes: 524_289 }] }, 'Sync snapshot chunk descriptor is invalid'],
    [
      { chunks: Array.from({ length: 129 }, (_, index) => ({ ...descriptor, index, bytes: 524_288 })) },
      'Sync snapshot manifest exceeds the total byte limit',
    ],
    [{ createdAt: null }, 'Sync snapshot manifest time is invalid'],
  ]
  for (const [changes, text] of cases) {
    assert.throws(() => validateSnapshotManifest(manifest(changes), scope), message(text))
  }
})

test('a chunk is the text that its manifest fixed, whatever the order of its members', () => {
  // Holds the same values as `chunk` in another member order, and must still give the same text
  // and hash.
  const reordered = { records: [record()], index: 0, snapshotId: chunk.snapshotId, version: 1 }
  assert.deepEqual(validateSnapshotChunk(reordered, { manifest: manifest(), ...scope }), {
    chunk,
    text: chunkText,
    sha256: sha256(chunkText),
  })
  // Index 1 fails because the manifest lists a single chunk. `Silk` has as many bytes as `Milk`,
  // so the length comparison passes and only the hash can reveal the change.
  const cases: [object, string][] = [
    [{ ...chunk, index: 1 }, 'Sync snapshot chunk scope is invalid'],
    [{ ...chunk, extra: 1 }, 'Sync snapshot chunk scope is invalid'],
    [{ ...chunk, records: {} }, 'Sync snapshot record count is invalid'],
    [{ ...chunk, records: [record(), record()] }, 'Sync snapshot contains duplicate records'],
    [
      { ...chunk, records: [record({ document: { title: 'Silk' } })] },
      'Sync snapshot chunk content hash is invalid',
    ],
  ]
  for (const [value, text] of cases) {
    assert.throws(() => validateSnapshotChunk(value, { manifest: manifest(), ...scope }), message(text))
  }
})

test('a whole snapshot holds to its record limit, and a loaded one to the count of its manifest', () => {
  // The two records differ in their ID alone, which is enough for them not to be duplicates.
  const records = [record(), record({ id: 'task-2' })]
  const snapshot = { version: 2, ...scope, frontier: { phone: 4 }, records }
  assert.equal(validateSnapshotPayload(snapshot, { ...scope, recordLimit: 2 }), snapshot)
  assert.throws(
    () => validateSnapshotPayload(snapshot, { ...scope, recordLimit: 1 }),
    message('Sync snapshot exceeds its record limit'),
  )
  // One value on either side of the permitted range from 1 to 100,000; both are refused as a bad
  // scope, before the records are looked at.
  for (const recordLimit of [0, 100_001]) {
    assert.throws(
      () => validateSnapshotPayload(snapshot, { ...scope, recordLimit }),
      message('Sync snapshot scope is invalid'),
    )
  }
  // The records and their count are right here, so the refusal can come only from the manifest,
  // which is judged before the list.
  const source = manifest({ recordCount: 2, replicaIncarnationId: '' })
  assert.throws(
    () => validateLoadedSnapshot({ manifest: source, records, ...scope }),
    message('Sync snapshot replica incarnation is invalid'),
  )
  const loaded = manifest({ recordCount: 2, replicaIncarnationId: null })
  // The strict comparison also proves that the null incarnation leaves no member behind, and that
  // sparse receipts appear as an empty object though the manifest has none.
  assert.deepEqual(validateLoadedSnapshot({ manifest: loaded, records, ...scope }), {
    ...snapshot,
    sparseReceipts: {},
  })
  // One valid record against a manifest count of 2: a list that is sound in itself is still
  // refused when incomplete.
  assert.throws(
    () => validateLoadedSnapshot({ manifest: loaded, records: [record()], ...scope }),
    message('Sync snapshot record count is invalid'),
  )
  // Recomputes the digest through the test's own hash helper, which fixes both the canonical text
  // and the hex form.
  assert.equal(snapshotManifestDigest(loaded), sha256(stableStringify(loaded)))
})
