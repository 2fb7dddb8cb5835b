/*
 * Sends requests from an app on a test device through its connection and checks both ends: what
 * the service received, and what came back to the app. `connectedApp` declares one slot, `plants`,
 * and saves a key for it; the paths of `api` then provoke particular answers. Each test has its
 * own device, but `api` and `other` serve the whole file. Tests therefore look at the newest
 * entries in `seen`, empty it first, or compare connection counts with an earlier value.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { pinnedFetch } from '../../host/connections/proxy/pinned-fetch.ts'
import { filesHolding } from '../../host/connections/testing/files-holding.ts'
import { keySlot, openTestDevice, type TestDevice } from '../../host/connections/testing/test-device.ts'
import { serveEcho } from '../stand-ins/echo/echo-service.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { until } from '../support/until.ts'
import { PUBLIC_ADDRESS } from '../support/world/places.ts'

const world = await enterClosedWorld()

/**
 * The characters / + = ~ change when the key goes into a query, as in Zq9%2Fwild%2Bkey%3D%7E77.
 * The part "wild" stays the same, so a search for it finds the plain and the encoded key.
 */
const KEY = 'Zq9/wild+key=~77'
/**
 * The same 4 MiB bounds a request body and an answer; the tests try the limit itself and sizes
 * just above it.
 */
const LIMIT = 4 * 1024 * 1024
const api = serveEcho(world, 'api.example', {
  '/echo': ({ url, headers }, response) => {
    // With the key in the query neither header is there, so the echo is the whole path, key
    // included.
    const credential = String(headers.authorization ?? headers['x-key'] ?? url)
    response.writeHead(200, { 'content-encoding': 'gzip', 'x-echo': credential, 'set-cookie': 'session=1' })
    // Compressed although the request asks for `identity`, so the key can be found only after
    // unpacking. The plain key is added because Basic credentials carry it in base64 alone.
    response.end(gzipSync(`${credential} ${KEY}`))
  },
  '/named': ({ headers }, response) => response.setHeader(`x-${headers['x-key']}`, 'yes').end(),
  '/moved': (_request, response) => response.writeHead(302, { location: 'https://api.example/there' }).end(),
  '/refused': (_request, response) => response.writeHead(401).end(),
  '/bytes': ({ url = '' }, response) => response.end(Buffer.alloc(Number(url.split('?')[1]))),
  '/cut': (_request, response) => response.write('half', () => response.destroy()),
  '/upgrade': (_request, response) => response.writeHead(101, { connection: 'upgrade', upgrade: 'x' }).end(),
  '/silent': () => {},
})
const other = serveEcho(world, 'other.example')
after(() => [api, other].map((service) => service.close()))

/**
 * An empty placement sends the key as a bearer token. The name "ada" matters only to Basic, where
 * it stands before the colon.
 */
async function connectedApp(device: TestDevice, placement = {}, key = KEY) {
  const app = device.openApp({ plants: keySlot([api.url], placement) })
  await app.connectKey('plants', key, 'ada')
  return app
}

const basic = `Basic ${btoa(`ada:${KEY}`)}`

// The app tries to set the credentials itself, and the expected values show which attempts
// survive. With the key in a parameter, `key=mine` is replaced by the encoded key. With the key in
// X-Key, the app's Authorization is dropped and its X-KEY gives way to the real one. An empty
// `key` means that the app sends no X-KEY and that none may arrive.
for (const [name, placement, expected] of [
  ['a bearer token', {}, { url: '/echo?key=mine', authorization: `Bearer ${KEY}`, key: 'mine' }],
  [
    'a header',
    { header: 'X-Key', prefix: '' },
    { url: '/echo?key=mine', authorization: undefined, key: KEY },
  ],
  [
    'a parameter',
    { query: 'key' },
    { url: '/echo?key=Zq9%2Fwild%2Bkey%3D%7E77', authorization: undefined, key: '' },
  ],
  [
    'basic',
    { basic: { usernameLabel: 'Name' } },
    { url: '/echo?key=mine', authorization: basic, key: 'mine' },
  ],
] as const) {
  test(`a key sent as ${name} reaches the service, and comes back in no answer, event or file`, async () => {
    using device = openTestDevice()
    const app = await connectedApp(device, placement)
    const headers = {
      Authorization: 'mine',
      Cookie: 'a=1',
      Host: 'other.example',
      ...(expected.key && { 'X-KEY': 'mine' }),
    }
    const answer = await app.request('plants', { url: '/echo?key=mine#part', headers })
    // The service must see neither the fragment `#part` nor an Authorization of "mine".
    const { url, headers: sent } = api.seen.at(-1)!
    assert.deepEqual({ url, authorization: sent.authorization, key: sent['x-key'] ?? '' }, expected)
    // The app's Host and Cookie are dropped too: the host comes from the approved address.
    assert.deepEqual(
      [sent.host, sent.cookie, sent['accept-encoding']],
      ['api.example', undefined, 'identity'],
    )

    // For a bearer token or Basic the scheme word goes as well, so "Bearer " and the key become
    // one mark. In the query only the value is replaced, which leaves `/echo?key=` in front.
    const echo = `${'query' in placement ? '/echo?key=' : ''}[redacted-credential]`
    assert.equal(atob(answer.bodyBase64), `${echo} [redacted-credential]`)
    // The comparison is exact, so `set-cookie` and `content-encoding` must not reach the app.
    assert.deepEqual(answer.headers, { 'x-echo': echo, date: answer.headers.date })
    assert.doesNotMatch(JSON.stringify(device.events), /wild/)
    assert.deepEqual(filesHolding(device.folder, 'wild'), [])
  })
}

test('a request says what sends it, unless the app does', async () => {
  using device = openTestDevice()
  const app = await connectedApp(device)
  await app.request('plants', {})
  await app.request('plants', { headers: { 'User-Agent': 'Ferns/1' } })
  const [own = '', given] = api.seen.slice(-2).map(({ headers }) => headers['user-agent'])
  assert.match(own, /^Quorlin\/\d/)
  assert.equal(given, 'Ferns/1')
})

test('a header that is named after the key is left out', async () => {
  using device = openTestDevice()
  // This key is made of characters that a header name may hold, unlike `KEY` with its slash and
  // equals signs. The service answers with a header called x-plain-key, and the search ignores
  // case because Node lowers header names.
  const app = await connectedApp(device, { header: 'X-Key', prefix: '' }, 'Plain-Key')
  assert.doesNotMatch(JSON.stringify(await app.request('plants', { url: '/named' })), /plain-key/i)
})

test('a request outside the declaration is refused before anything connects', async () => {
  using device = openTestDevice()
  const app = await connectedApp(device)
  const before = api.connections
  // Some entries look harmless. URL parsing reads the backslash in `/\other.example` as a slash,
  // which makes it another host. The letter é takes two bytes, so LIMIT / 2 + 1 of them are
  // 4,194,306 bytes, two over the limit, though the string is only half as long. An empty body
  // still counts as a body for GET.
  for (const [request, code, message] of [
    [
      { url: other.url },
      'ORIGIN_NOT_ALLOWED',
      'https://other.example is not one of the addresses approved for Plantbook',
    ],
    [{ url: '/\\other.example' }, 'ORIGIN_NOT_ALLOWED', /other.example/],
    [{ url: 'http://api.example' }, 'ORIGIN_NOT_ALLOWED', /^http:/],
    [{ url: 'https://api.example:8443' }, 'ORIGIN_NOT_ALLOWED', /8443/],
    [{ url: 'https://me@api.example' }, 'ORIGIN_NOT_ALLOWED', /api.example/],
    [{ body: '' }, 'INVALID_REQUEST', 'GET requests cannot have a body'],
    [{ method: 'put', body: 'é'.repeat(LIMIT / 2 + 1) }, 'INVALID_REQUEST', /exceeds 4 MiB/],
    [{ headers: { 'a b': '' } }, 'INVALID_REQUEST', /is not a valid header name/],
    [
      { headers: Object.fromEntries(Array(51).fill('').entries()) },
      'INVALID_REQUEST',
      /has too many headers/,
    ],
    [{ method: 'TRACE' }, 'INVALID_REQUEST', /is not a supported method/],
    [{ headers: { a: 'b\r\nhost: other.example' } }, 'INVALID_REQUEST', /has an invalid value/],
  ] as const) {
    await assert.rejects(app.request('plants', request), { code, message })
  }
  await assert.rejects(app.request('plants', {}, { expectedDigest: 'earlier' }), { code: 'REVIEW_REQUIRED' })
  // No refusal above may have opened a connection, not even to the approved service.
  assert.deepEqual([api.connections, other.connections], [before, 0])
})

test('a name is looked up once, and one private address among its addresses refuses it', async () => {
  const answers: string[][] = []
  // Each lookup uses up one prepared answer. A second lookup for the same request would find none
  // and throw, which is how the test notices it.
  const resolveHostname = async () =>
    answers.shift()!.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))
  using device = openTestDevice({ resolveHostname })
  const app = await connectedApp(device)
  const before = api.connections
  // An empty answer is refused like a private one. A public address does not rescue a private one,
  // whichever comes first, and the last entry is IPv4 loopback written as IPv6.
  for (const addresses of [[], [PUBLIC_ADDRESS, '10.0.0.5'], ['::1', PUBLIC_ADDRESS], ['::ffff:127.0.0.1']]) {
    answers.push(addresses)
    await assert.rejects(app.request('plants', {}), /resolved to a private or restricted address/)
  }
  assert.equal(api.connections, before)
  // One answer for each of the two requests below: the first leads to the service, the second to
  // an address reserved for documentation.
  answers.push([PUBLIC_ADDRESS], ['203.0.113.99'])
  assert.equal((await app.request('plants', {})).status, 200)
  // The system would resolve the name to the service, and the last connection led there too.
  await assert.rejects(app.request('plants', {}), /203\.0\.113\.99/)
})

test('redirects and refusals come back as they are, and every body is sent with its length', async () => {
  using device = openTestDevice()
  const app = await connectedApp(device)
  api.seen.length = 0
  const moved = await app.request('plants', { url: '/moved' })
  assert.deepEqual([moved.status, moved.headers.location], [302, 'https://api.example/there'])
  assert.equal((await app.request('plants', { url: '/refused' })).status, 401)
  // When both are given, `bodyBase64` wins over `body`. The length matters here because a receiver
  // takes a request with neither a length nor chunks to have no body.
  await app.request('plants', { method: 'DELETE', body: 'unused', bodyBase64: btoa('fern') })
  // The redirect was not followed, or `/there` would be in this list.
  assert.deepEqual(
    api.seen.map(({ url, body }) => url + body),
    ['/moved', '/refused', '/fern'],
  )
})

test('an answer that is too large, cut off, no HTTP or never comes is a failure', async () => {
  using device = openTestDevice()
  const app = await connectedApp(device)
  // An answer of exactly 4 MiB passes; one byte more fails.
  assert.equal(atob((await app.request('plants', { url: `/bytes?${LIMIT}` })).bodyBase64).length, LIMIT)
  await assert.rejects(
    app.request('plants', { url: `/bytes?${LIMIT + 1}` }),
    /Connection response is oversized/,
  )
  await assert.rejects(app.request('plants', { url: '/cut' }), { code: 'ECONNRESET' })
  await assert.rejects(app.request('plants', { url: '/upgrade' }), /unsupported HTTP status 101/)

  const cancel = new AbortController()
  const silent = app.request('plants', { url: '/silent' }, { signal: cancel.signal })
  // Aborting before the request has arrived would test a request that was never sent.
  await until('the request', () => api.seen.at(-1)?.url === '/silent')
  cancel.abort()
  await assert.rejects(silent, { name: 'AbortError', message: 'Connection request cancelled' })
  // Calls `pinnedFetch` directly, so that the time limit can be 50 ms.
  const impatient = pinnedFetch(
    new URL('/silent', api.url),
    { method: 'GET', headers: {} },
    { maxBytes: 1, timeoutMs: 50 },
  )
  await assert.rejects(impatient, /Connection request timed out/)
})
