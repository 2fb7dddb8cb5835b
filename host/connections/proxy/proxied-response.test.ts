/*
 * Checks that `buildProxiedResponse` removes a credential from headers and bodies in its various
 * spellings and codings, leaves the other bytes alone, and refuses what it can't search or what
 * grows too large.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { brotliCompressSync, deflateSync, gzipSync, zstdCompressSync } from 'node:zlib'
import { CONNECTION_BODY_LIMIT } from './proxied-request.ts'
import { buildProxiedResponse } from './proxied-response.ts'

/**
 * The é has different bytes in UTF-8 and Latin-1, and the punctuation would have a meaning in a
 * regular expression.
 */
const KEY = 'Kéy.(1)+'
/**
 * The outer bytes are not valid UTF-8, so a body that went through a text string would come back
 * changed.
 */
const binary = (middle: string) => Buffer.concat([Buffer.of(0xff, 0), Buffer.from(middle), Buffer.of(0xc3)])

function build(body: Buffer, encoding?: string) {
  const headers = { 'content-length': String(body.length), ...(encoding && { 'content-encoding': encoding }) }
  return buildProxiedResponse({ status: 200, headers, body }, [KEY, `Token ${KEY}`])
}

test('an echo is blotted out under every coding, and the bytes around it stay', async () => {
  // The first echo must vanish together with its `Token ` prefix, which proves that the longer
  // form is matched first.
  const echo = binary(`Token ${KEY} and ${KEY}`)
  const bodyBase64 = binary('[redacted-credential] and [redacted-credential]').toString('base64')
  for (const [encoding, body] of [
    [undefined, echo],
    ['X-Gzip', gzipSync(echo)],
    ['deflate', deflateSync(echo)],
    ['zstd', zstdCompressSync(echo)],
    ['gzip, br', brotliCompressSync(gzipSync(echo))],
  ] as const) {
    assert.deepEqual(await build(body, encoding), { status: 200, headers: {}, bodyBase64 })
  }
  // Three bytes without an echo: nothing is replaced, so the length stays true and is kept.
  assert.deepEqual((await build(binary(''))).headers, { 'content-length': '3' })
})

test('an echo is found however long it is, and also when the service has escaped it', async () => {
  const long = 'token'.repeat(13_000)
  // In order: as it stands, escaped for JSON, also with the slash escaped, percent-encoded, and in
  // base64.
  for (const [key, echo] of [
    [long, long],
    ['a/b"c+d=', 'a/b\\"c+d='],
    ['a/b"c+d=', 'a\\/b\\"c+d='],
    ['a/b"c+d=', 'a%2Fb%22c%2Bd%3D'],
    ['a/b"c+d=', 'YS9iImMrZD0='],
  ] as const) {
    const answer = { status: 200, headers: { location: `?${echo}` }, body: binary(echo) }
    assert.deepEqual(await buildProxiedResponse(answer, [key]), {
      status: 200,
      headers: { location: '?[redacted-credential]' },
      bodyBase64: binary('[redacted-credential]').toString('base64'),
    })
  }
})

test('a body that can’t be searched, or grows too large, is not delivered', async () => {
  for (const [encoding, body, code] of [
    ['compress', binary(KEY), 'INVALID_RESPONSE'],
    ['gzip, gzip, gzip', gzipSync(gzipSync(gzipSync(KEY))), 'INVALID_RESPONSE'],
    ['gzip', gzipSync(KEY).subarray(0, 15), 'INVALID_RESPONSE'],
    ['gzip', gzipSync(Buffer.alloc(CONNECTION_BODY_LIMIT + 1)), 'RESULT_TOO_LARGE'],
    ['zstd', zstdCompressSync(Buffer.alloc(CONNECTION_BODY_LIMIT + 1)), 'RESULT_TOO_LARGE'],
    [undefined, Buffer.from(KEY.padEnd(CONNECTION_BODY_LIMIT - 1)), 'RESULT_TOO_LARGE'],
  ] as const) {
    await assert.rejects(build(body, encoding), { code })
  }
})
