/*
 * Runs a listening proxy over loopback connections and checks what reaches the guard, the app's
 * server and the client. Each test starts a small server as the app, points a new proxy at it, and
 * sets a guard first, because a proxy without one refuses whatever it would pass on. Requests
 * carry the proxy's own credentials as a Basic header. Servers and proxies are closed through the
 * test's hooks, so a failed assertion leaves no proxy listening.
 */
import assert from 'node:assert/strict'
import http from 'node:http'
import net from 'node:net'
import { test } from 'node:test'
import { surroundings } from '../testing/test-surroundings.ts'
import { FilteringProxy } from './filtering-proxy.ts'
import { PageHost } from './page-host.ts'

/**
 * Only the first byte decides: 0x16 makes the proxy judge a tunnel as https, anything else as ws.
 */
const CLIENT_HELLO = Buffer.from([0x16, 3, 1, 0, 0])

test('a request goes out only with the password, after the guard has agreed, and without the password', async (t) => {
  const around = surroundings(t)
  const seen: string[] = []
  const { url } = await around.serve((request, response) => {
    seen.push(`${request.method} ${request.url} ${request.headers['proxy-authorization']}`)
    response.end('from the app')
  })
  const proxy = new FilteringProxy(new PageHost())
  t.after(() => proxy.close())
  const address = new URL(await proxy.listen())
  // Joining the values relies on username being declared before password in the credentials.
  const password = `Basic ${Buffer.from(Object.values(proxy.credentials).join(':')).toString('base64')}`
  const judged: string[] = []
  proxy.setGuard((asked) => {
    judged.push(asked)
    return asked.startsWith(url)
  })
  // The whole URL goes in as the path, which is how a client asks a proxy for something.
  const get = (target: string, headers: Record<string, string>) => {
    const { promise, resolve, reject } = Promise.withResolvers<[number, string]>()
    http
      .get({ host: address.hostname, port: address.port, path: target, headers }, async (response) => {
        resolve([response.statusCode!, (await response.toArray()).join('')])
      })
      .on('error', reject)
    return promise
  }

  assert.deepEqual(await get(`${url}a`, {}), [403, ''])
  // One character too many must fail on length alone, since timingSafeEqual throws when its
  // buffers differ in length.
  assert.deepEqual(await get(`${url}a`, { 'proxy-authorization': `${password}x` }), [403, ''])
  assert.equal((await get(`${url}a`, { 'sec-fetch-dest': 'iframe' }))[0], 407)
  // None of the three requests without the right password got as far as the guard.
  assert.deepEqual(judged, [])
  assert.deepEqual(await get(`${url}a?b`, { 'proxy-authorization': password }), [200, 'from the app'])
  // A 403 shows that the guard refused; a failed connection would have destroyed the response and
  // rejected the promise.
  assert.deepEqual(await get('http://127.0.0.1:1/', { 'proxy-authorization': password }), [403, ''])
  assert.deepEqual(judged, [`${url}a?b`, 'http://127.0.0.1:1/'])
  // The app got a path instead of a whole URL, and "undefined" where the password would have been.
  assert.deepEqual(seen, ['GET /a?b undefined'])

  const tunnel = async (target: string, first: Buffer) => {
    const socket = net.connect(Number(address.port), address.hostname)
    socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: x\r\nProxy-Authorization: ${password}\r\n\r\n`)
    // The first bytes wait for the proxy's 200, so they arrive as a separate chunk and not as the
    // head of the CONNECT request.
    await new Promise((resolve) => socket.once('data', resolve))
    socket.write(first)
    await new Promise((resolve) => socket.on('error', resolve).on('close', resolve).resume())
  }
  // Emptied in place, because the guard keeps pushing to this same array.
  judged.length = 0
  await tunnel('example.com:443', CLIENT_HELLO)
  await tunnel('127.0.0.1:8080', Buffer.from('GET /socket HTTP/1.1\r\n\r\n'))
  await tunnel('[::1]:443', Buffer.from('GET'))
  // Port 443 is the default of https and vanishes from the URL, but ws defaults to 80, so there it
  // stays.
  assert.deepEqual(judged, ['https://example.com/', 'ws://127.0.0.1:8080/', 'ws://[::1]:443/'])
})

test('the connection goes to an address that was judged, whatever the name says a moment later', async (t) => {
  const around = surroundings(t)
  const reached: string[] = []
  const { url } = await around.serve((request, response) => {
    reached.push(request.headers.host!)
    response.end()
  })
  const { port } = new URL(url)
  // Each lookup takes the next answer, so a second one during the request would yield 127.0.0.2.
  const answers = [['127.0.0.1'], ['127.0.0.2']]
  const proxy = new FilteringProxy(new PageHost(), async () => answers.shift() ?? ['127.0.0.3'])
  t.after(() => proxy.close())
  const address = new URL(await proxy.listen())
  const judged: string[][] = []
  proxy.setGuard(async () => {
    // The spelling with a final dot must share the held entry of the one without.
    judged.push(await proxy.resolveHost('rebound.example'), await proxy.resolveHost('rebound.example.'))
    return true
  })
  // Without its own host entry, the request would name the proxy's address, and the app would see
  // that.
  const headers = {
    'proxy-authorization': `Basic ${Buffer.from(Object.values(proxy.credentials).join(':')).toString('base64')}`,
    host: 'rebound.example',
  }
  const options = {
    host: address.hostname,
    port: address.port,
    path: `http://rebound.example:${port}/`,
    headers,
  }
  const status = await new Promise((resolve) => http.get(options, (response) => resolve(response.statusCode)))
  assert.equal(status, 200)
  assert.deepEqual(judged, [['127.0.0.1'], ['127.0.0.1']])
  assert.deepEqual(reached, ['rebound.example'])
})

// Node throws when asked to write the first two answers. The third would throw too if its Trailer
// header were kept, as its body is not chunked.
test('an answer that cannot be passed on ends its own request and nothing else', async (t) => {
  const answers = [
    'HTTP/1.1 099 Strange\r\n\r\n',
    'HTTP/1.1 200 \x01\r\n\r\n',
    'HTTP/1.1 200 OK\r\nTrailer: Expires\r\nContent-Length: 2\r\n\r\nhi',
  ]
  // A plain socket server can send malformed answers, one for each connection the proxy opens.
  const app = net.createServer((socket) => socket.once('data', () => socket.end(answers.shift()!)))
  await new Promise<void>((resolve) => app.listen(0, '127.0.0.1', resolve))
  t.after(() => app.close())
  const proxy = new FilteringProxy(new PageHost())
  t.after(() => proxy.close())
  proxy.setGuard(() => true)
  const { hostname: host, port } = new URL(await proxy.listen())
  const path = `http://127.0.0.1:${(app.address() as net.AddressInfo).port}/`
  const password = Buffer.from(Object.values(proxy.credentials).join(':')).toString('base64')
  const headers = { 'proxy-authorization': `Basic ${password}` }
  const get = () =>
    new Promise((resolve) => {
      const request = http.get({ host, port, path, headers }, (response) => resolve(response.statusCode))
      request.on('error', () => resolve('no answer'))
    })
  // The calls run one after another, so the final 200 also shows that the proxy outlived both
  // failures.
  assert.deepEqual([await get(), await get(), await get()], ['no answer', 'no answer', 200])
})

test('the browser asks an app’s server before it shows a file again, unless that never changes', async (t) => {
  const around = surroundings(t)
  // Cutting to whole seconds loses up to 999 ms, which leaves at least a second of the proxy's
  // 2000 ms window for a file to count as just changed.
  const now = new Date().toUTCString()
  // An etag tells two quick changes apart, so the third case stays at no-cache where the fourth,
  // with only a fresh time, becomes no-store.
  const cases: [sent: Record<string, string>, cacheControl: string][] = [
    [{}, 'no-cache'],
    [
      {
        'cache-control': 'public, max-age=3600',
        expires: now,
        'last-modified': 'Thu, 01 Jan 2026 00:00:00 GMT',
      },
      'no-cache',
    ],
    [{ 'cache-control': 'max-age=3600', 'last-modified': now, etag: '"1"' }, 'no-cache'],
    [{ 'last-modified': now }, 'no-store'],
    [{ 'cache-control': 'max-age=31536000, immutable' }, 'max-age=31536000, immutable'],
    [{ 'cache-control': 'private, no-store' }, 'private, no-store'],
  ]
  // The path picks the case: /3 is answered with the headers of cases[3].
  const { url } = await around.serve(({ url }, response) => {
    response.writeHead(200, cases[Number(url!.slice(1))]![0]).end()
  })
  const proxy = new FilteringProxy(new PageHost())
  t.after(() => proxy.close())
  proxy.setGuard(() => true)
  const { hostname: host, port } = new URL(await proxy.listen())
  const password = Buffer.from(Object.values(proxy.credentials).join(':')).toString('base64')
  for (const [index, [sent, cacheControl]] of cases.entries()) {
    const { promise, resolve } = Promise.withResolvers<http.IncomingMessage>()
    const headers = { 'proxy-authorization': `Basic ${password}` }
    http.get({ host, port, path: `${url}${index}`, headers }, resolve)
    const { headers: answered } = (await promise).resume()
    // Expires must be missing each time: the second case sends it and the proxy drops it.
    assert.deepEqual(
      [answered['cache-control'], answered.expires],
      [cacheControl, undefined],
      JSON.stringify(sent),
    )
  }
})
