/*
 * Checks the file-reference and file-transfer rules at their edges, mostly by pairing the last
 * accepted value with the first refused one. The fixtures `reference` and `request` are valid as
 * they stand, and the refusal cases spread them and alter one thing, so a failure points at a
 * single rule. Times are offsets in milliseconds from the fixed instant `created`, which keeps the
 * results independent of the real clock. Expected messages are compared word for word, so
 * rewording an error in the code breaks these tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  collectFileReferences,
  type FileReference,
  isFileName,
  isMediaType,
  validateFileReference,
} from './file-reference.mts'
import {
  decodeFrame,
  encodeFrame,
  type FileRequest,
  fileRequestCurrent,
  frameLength,
  validateFileStreamHeader,
  validateSignedFileRequest,
} from './file-transfer.mts'

const reference = (hashDigit: string, name = 'cat.jpg'): FileReference => ({
  kind: 'quorlin:file',
  hash: hashDigit.repeat(64),
  bytes: 12,
  name,
  mediaType: 'image/jpeg',
})

test('a file reference has exactly its five members', () => {
  assert.deepEqual(validateFileReference(reference('a')), reference('a'))
  const { mediaType: _, ...incomplete } = reference('a')
  // In turn: a member missing, a sixth member, one byte over the size limit, and a hash in
  // capitals.
  for (const value of [
    incomplete,
    { ...reference('a'), collection: 'photos' },
    { ...reference('a'), bytes: 104_857_601 },
    { ...reference('A') },
  ]) {
    assert.throws(() => validateFileReference(value), {
      code: 'INVALID_FILE_REFERENCE',
      message: 'File reference is invalid: expected { kind: "quorlin:file", hash, bytes, name, mediaType }',
    })
  }
  const names = ['...', 'a b', 'x'.repeat(255)]
  // Three dots pass while one or two are refused, and 255 characters pass while 256 are refused.
  const badNames = ['', '.', '..', 'a/b', 'a\\b', 'a\tb', 'a\u007f', 'x'.repeat(256)]
  assert.deepEqual([names.every(isFileName), badNames.some(isFileName)], [true, false])
  const types = ['text/plain', 'Text/Plain', 'application/vnd.api+json']
  assert.deepEqual(
    [types.every(isMediaType), ['text/plain; charset=utf-8', 'text'].some(isMediaType)],
    [true, false],
  )
})

test('references are found wherever they stand in a value, the later of two with one hash', () => {
  const value = { photo: reference('a'), more: [{ deep: reference('b') }, reference('a', 'later.jpg'), null] }
  // Setting a key that a Map already holds keeps its first position, so the later 'a' reference
  // still comes out ahead of 'b'.
  assert.deepEqual([...collectFileReferences(value).values()], [reference('a', 'later.jpg'), reference('b')])
})

const created = Date.parse('2026-01-02T03:04:05.678Z')
const at = (ms: number) => new Date(created + ms).toISOString()
const request: FileRequest = {
  protocol: 1,
  workspaceId: 'workspace',
  dataGeneration: 1,
  keyEpoch: 1,
  requesterDeviceId: 'phone',
  requesterEndpointId: 'unknown',
  hash: 'a'.repeat(64),
  bytes: 12,
  offset: 12,
  transferId: 'transfer',
  createdAt: at(0),
  expiresAt: at(300_000),
}

test('a file request is refused for its form, its members or its time', () => {
  const signed = { request, signature: 'signature' }
  // A stray member beside `request` is dropped without complaint, whereas one inside it is refused
  // below.
  assert.deepEqual(validateSignedFileRequest({ ...signed, extra: 1 }), signed)
  const window = 'File request validity window is invalid'
  // Offset 12 of 12 bytes is allowed, 13 is not. Month 13 fits the timestamp pattern, so only the
  // window check stops it. A window of 300,001 ms is too long and one of 0 ms is empty.
  const cases: [unknown, string][] = [
    [{ request }, 'File request is malformed'],
    [{ ...signed, request: { ...request, offset: 13 } }, 'File request fields are invalid'],
    [{ ...signed, request: { ...request, extra: 1 } }, 'File request fields are invalid'],
    [{ ...signed, request: { ...request, createdAt: '2026-13-02T03:04:05Z' } }, window],
    [{ ...signed, request: { ...request, expiresAt: at(300_001) } }, window],
    [{ ...signed, request: { ...request, expiresAt: at(0) } }, window],
  ]
  for (const [value, message] of cases) {
    assert.throws(() => validateSignedFileRequest(value), { code: 'INVALID_FILE_REQUEST', message })
  }
  // Five minutes of clock skew are allowed before creation, and the instant of expiry itself is
  // already too late.
  const current = [-300_001, -240_000, 299_999, 300_000].map((ms) =>
    fileRequestCurrent(request, created + ms),
  )
  assert.deepEqual(current, [false, true, true, false])
})

test('a stream header and its frame stay within their bounds', () => {
  assert.deepEqual(validateFileStreamHeader({ ok: true, bytes: 0, extra: 1 }), { ok: true, bytes: 0 })
  assert.deepEqual(validateFileStreamHeader({ ok: false, code: 'BUSY', message: 7 }), {
    ok: false,
    code: 'BUSY',
  })
  const long = validateFileStreamHeader({ ok: false, code: 'BUSY', message: 'x'.repeat(201) })
  assert.equal('message' in long && long.message?.length, 200)
  for (const [value, message] of [
    [null, 'File stream header is malformed'],
    [{ ok: true }, 'File stream header size is invalid'],
    [{ ok: false, code: 'LATER' }, 'File stream header is invalid'],
    [{ code: 'BUSY' }, 'File stream header is invalid'],
  ] as const) {
    assert.throws(() => validateFileStreamHeader(value), { message })
  }

  // The accented letter takes two bytes in UTF-8, which shows that the prefix counts bytes and not
  // characters.
  const frame = encodeFrame({ name: 'é' })
  assert.equal(frameLength(frame.subarray(0, 4)), frame.length - 4)
  assert.deepEqual(decodeFrame(frame.subarray(4)), { name: 'é' })
  // JSON adds two quotation marks: 16,382 letters make exactly 16,384 bytes, and one more letter
  // exceeds the limit.
  assert.equal(frameLength(encodeFrame('x'.repeat(16_382)).subarray(0, 4)), 16_384)
  assert.throws(() => encodeFrame('x'.repeat(16_383)), { message: 'File frame is oversized' })
  // These bytes read as 64 * 256 + 1 = 16,385, one above the limit.
  assert.throws(() => frameLength(Buffer.from([0, 0, 64, 1])), { message: 'File frame length is invalid' })
  assert.throws(() => frameLength(Buffer.alloc(4)), { message: 'File frame length is invalid' })
  assert.throws(() => frameLength(Buffer.alloc(3)), { message: 'File frame prefix is invalid' })
  assert.throws(() => decodeFrame(Buffer.from('{')), { message: 'File frame is not JSON' })
})
