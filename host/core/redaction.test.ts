import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  collectSecretValues,
  firstLineRedacted,
  redactSecretValues,
  redactText,
  redactValue,
  registerSecretValue,
} from './redaction.ts'

const WEB_TOKEN = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.c2lnbmF0dXJlLXRleHQ'

test('what looks like a credential or a path of this computer is hidden', () => {
  const cases: [text: unknown, expected: string][] = [
    [null, ''],
    [undefined, ''],
    [42, '42'],
    [Object.create(null), '[object Object]'],
    ['a\n-----BEGIN RSA PRIVATE KEY-----\nMII\n-----END PRIVATE KEY-----\nb', 'a\n[redacted-private-key]\nb'],
    ['-----BEGIN PRIVATE KEY-----\nMII and all that follows', '[redacted-private-key]'],
    ['authorization:\tbearer   abc.def+/= x', 'authorization:\tbearer [redacted] x'],
    ['sent Basic dXNlcjpw, then failed', 'sent Basic [redacted], then failed'],
    ['sk-abcdefghijkl and skeleton-loader-file', '[redacted-token] and skeleton-loader-file'],
    [
      'ghp_0123456789ab xoxb-0123456789ab AIzaSy0123456789',
      '[redacted-token] [redacted-token] [redacted-token]',
    ],
    [`id ${WEB_TOKEN}.rest`, 'id [redacted-token].rest'],
    [`a.eyJshort.${WEB_TOKEN}--`, 'a.eyJshort.[redacted-token]--'],
    ['/cb?code=xyz&state=1#end', '/cb?code=[redacted]&state=1#end'],
    ['MY_API_KEY=one;two next', 'MY_API_KEY=[redacted-env] next'],
    ['a=b;MY_TOKEN=c', 'a=b;MY_TOKEN=[redacted-env]'],
    ['TOKEN=abc', 'TOKEN=[redacted]'],
    [`"client_secret": "two words \\" more", 'x'`, `"client_secret": [redacted], 'x'`],
    ['password=[redacted-value]; session=ab, c', 'password=[redacted-value]; session=[redacted], c'],
    ['run --api-key abc --verbose', 'run --api-key [redacted] --verbose'],
    ['https://bob:pw@host.example/path', 'https://[redacted]@host.example/path'],
    ['at (file:///srv/app.js:3)', 'at ([redacted-file])'],
    ['at file:///workspace/api.mjs:3', 'at file:///workspace/api.mjs:3'],
    ['a\u0000b\tc\u007f', 'ab\tc'],
    ['\u001b[38;5;249mx\u001b[0m \u001b[1;31mTOK\u001b[0mEN=abc', 'x TOKEN=[redacted]'],
    ['in /home/bob/app/x.ts, "/tmp/x y"', 'in [redacted-host-path] "[redacted-host-path] y"'],
    ['C:\\Users\\Bob\\app', '[redacted-host-path]'],
    ['x'.repeat(8001), `${'x'.repeat(7999)}…`],
  ]
  for (const [text, expected] of cases) assert.equal(redactText(text), expected)
  assert.equal(redactText('/home/bob/app', { redactHostPaths: false }), '/home/bob/app')
  assert.equal(firstLineRedacted('  token: abc \nsecond'), 'token: [redacted]')
})

test('no part of a registered value stays readable', () => {
  for (const value of ['abc', 'q'.repeat(16_385), 'wxyz', 'zABCD', 'CDwx', 'nono no', 'ababab']) {
    registerSecretValue(value)
  }
  const cases: [text: string, expected: string][] = [
    ['abc', 'abc'],
    ['wxyzwxyz!', '[redacted-value][redacted-value]!'],
    // The second and third begin inside the one before; replaced one by one, their ends would show.
    ['-wxyzABCDwxyz-', '-[redacted-value]-'],
    ['ababababa', '[redacted-value]a'],
    ['nono nono no', '[redacted-value]'],
  ]
  for (const [text, expected] of cases) assert.equal(redactSecretValues(text), expected)

  collectSecretValues({
    note: 'visible note',
    apiKey: ['listed key'],
    env: { HOME: 'home value', deep: { a: 'deep value' } },
  })
  assert.equal(
    redactText('visible note, listed key, home value, deep value'),
    'visible note, [redacted-value], [redacted-value], [redacted-value]',
  )
})

test('a structure is copied with its secrets hidden, and bounded', () => {
  const nested = { a: { a: { a: { a: { a: { a: 1 } } } } } }
  const cases: [value: unknown, expected: unknown][] = [
    [nested, { a: { a: { a: { a: { a: { a: '[truncated]' } } } } } }],
    [
      { apiKey: null, Env: { PATH: '/bin', B: 1 }, ok: true, at: new Date() },
      { apiKey: '[redacted]', Env: { PATH: '[redacted-env]', B: '[redacted-env]' }, ok: true, at: {} },
    ],
    [
      { 'token=abc': 1, gone: undefined },
      { 'token=[redacted]': '[redacted]', gone: undefined },
    ],
    [
      [10n, 'password: x'],
      ['10', 'password: [redacted]'],
    ],
  ]
  for (const [value, expected] of cases) {
    assert.deepEqual(redactValue(value), expected)
  }
  assert.equal((redactValue(Array(60).fill(0)) as unknown[]).length, 50)
  assert.equal(Object.keys(redactValue({ ...Array(150).fill(0) }) as object).length, 100)
  const hostile = redactValue(JSON.parse('{"__proto__": {"x": 1}}')) as object
  assert.deepEqual(Object.keys(hostile), ['__proto__'])
})

test('hostile text is redacted in linear time, also with a thousand registered values', () => {
  for (let count = 0; count < 1000; count += 1)
    registerSecretValue(`eyJhbGci-${count}-${'k'.repeat(count % 90)}!`)
  const units = [
    'a',
    '-',
    'eyJ',
    'eyJaaaaaaaa-',
    'eyJaaaaaaaa.',
    'eyJhbGci-1',
    'TOKEN',
    'TOKEN_',
    'token:"',
    'token:"\\',
    'token:[redacted',
    'token ',
    '--token ',
    'sk-',
    'https://',
    'a.',
    'file://',
    '/home/',
    'Bearer ',
    '-----BEGIN PRIVATE KEY-----',
    '\\',
    ' ',
    '\u001b[',
    '\u001b[1',
  ]
  const started = process.threadCpuUsage()
  for (const unit of units) redactText(unit.repeat((256 * 1024) / unit.length))
  // Each takes some 20 ms when nothing else runs; one pattern that reads ahead from every place takes longer than all of this.
  assert.ok(process.threadCpuUsage(started).user / 1000 < 20_000)
})
