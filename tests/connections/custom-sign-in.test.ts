/*
 * Tests signing in to a service that an app declares itself, from the address opened in the
 * browser, through the local callback, to calls made with the token. clubApp() opens an app whose
 * slot is already allowed; its beginSignIn() stops once the address is known, so a test can
 * interfere, and signInAs() goes through to the end. The sign-in server is shared by the tests and
 * reset before each, while each test opens its own device.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { startOAuthCallbackServer } from '../../host/connections/oauth/callback-server.ts'
import type { SlotSignIn } from '../../host/connections/slots/sign-in-slot.ts'
import { filesHolding } from '../../host/connections/testing/files-holding.ts'
import { openTestDevice, type TestDevice } from '../../host/connections/testing/test-device.ts'
import { SignInServer } from '../stand-ins/sign-in-server/sign-in-server.ts'
import { enterClosedWorld } from '../support/closed-world.ts'

const world = await enterClosedWorld()

const server = new SignInServer(world, 'club.example')
after(() => server[Symbol.dispose]())
// Tests change the lifetime, count grants and override answers, so all three are put back. The
// array is emptied in place because the server keeps using the same one.
beforeEach(() => {
  server.accessTokenSeconds = 3600
  server.grants.length = 0
  server.overrides.clear()
})

async function clubApp(device: TestDevice) {
  const app = device.openApp({ club: server.declaration })
  const digest = await app.allow('club')
  async function beginSignIn(signals: Pick<SlotSignIn, 'signal' | 'pageGone'> = {}) {
    const ended = app.signIn({ slot: 'club', digest, ...signals })
    // A sign-in may fail before the test awaits it, and Node would treat that as an unhandled
    // rejection. The empty handler prevents this, while `ended` itself still rejects for the test.
    ended.catch(() => {})
    // The sign-in can't be awaited here, since it ends only after the person's visit. The opened
    // address is the sign that it is under way.
    const address = await device.nextOpenedAddress()
    return { ended, address, redirectUri: new URL(address).searchParams.get('redirect_uri')! }
  }
  return {
    ...app,
    beginSignIn,
    async signInAs(login: string) {
      const { ended, address } = await beginSignIn()
      // The visit yields the address to which the browser is sent back, and fetching it delivers
      // the answer to the waiting callback.
      await fetch(await server.visit(address, { login }))
      return ended
    },
    whoami: async () => JSON.parse(atob((await app.request('club', { url: '/api/whoami' })).bodyBase64)),
  }
}

const assertClosed = (url: string) => assert.rejects(fetch(url), /fetch failed/)
/**
 * Where the service's answer holds the credential, the app must find only this placeholder, so an
 * echo can't give it the token.
 */
const ADA = { account: 'ada', authorization: '[redacted-credential]' }

test('a sign-in connects the slot, and no token lies in a file or an event', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  const account = await app.signInAs('ada')
  assert.deepEqual([account.email, account.scopes], ['ada@example.org', ['email', 'openid']])
  assert.equal(await app.state('club'), 'connected')
  assert.deepEqual(await app.whoami(), ADA)
  // Looks for each token the server knows of, both in the device's folder and in its events.
  for (const token of server.tokens) {
    assert.deepEqual(filesHolding(device.folder, token), [])
    assert.ok(!JSON.stringify(device.events).includes(token))
  }
})

test('many calls share one refresh, before the token expires and after a 401, until the grant ends', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  // A token with 59 seconds left is already too near its end to be used, so the first calls must
  // refresh it. The refreshed one gets an hour, otherwise each later call would refresh again.
  server.accessTokenSeconds = 59
  const { connectionId } = await app.signInAs('ada')
  server.accessTokenSeconds = 3600
  const manyCalls = async () =>
    assert.deepEqual(await Promise.all(Array.from({ length: 12 }, app.whoami)), Array(12).fill(ADA))
  await manyCalls()
  assert.deepEqual(server.grants, ['authorization_code', 'refresh_token'])
  // The token is revoked long before it expires, so the calls learn of it only by a 401. All
  // twelve must still share a single refresh, the third grant.
  await server.revokeTokens('AccessToken')
  await manyCalls()
  assert.equal(server.grants.length, 3)

  // A service that keeps answering 401 costs one more refresh, and then the app gets the 401
  // itself instead of an endless round.
  server.overrides.set('/api/whoami', (_request, response) => response.writeHead(401).end())
  assert.equal((await app.request('club', { url: '/api/whoami' })).status, 401)
  assert.equal(server.grants.length, 4)
  await server.revokeTokens('RefreshToken')
  await assert.rejects(app.whoami(), { code: 'REAUTH_REQUIRED' })
  assert.equal(await app.state('club'), 'needs_reauth')
  // Signing in again mends the same connection, so whatever refers to its id stays valid.
  assert.equal((await app.signInAs('ada')).connectionId, connectionId)
  assert.equal(await app.state('club'), 'connected')
})

test('a sign-in that goes wrong binds nothing, and closes its port', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  const closing = new AbortController()
  const finish = async (address: string) => fetch(await server.visit(address, { login: 'ada' }))
  // Each entry pairs the expected failure with the act that brings it about. The abort has to come
  // last: all rounds share one signal, which stays aborted.
  const endings: [RegExp, (address: string) => unknown][] = [
    [/state mismatch/, (address) => finish(address.replace('state=', 'state=x'))],
    [/authorization failed: access_denied/, async (address) => fetch(await server.visit(address, 'refuses'))],
    [/flow cancelled/, () => device.service.cancelOAuth()],
    [
      /OAuth token exchange failed \(307\)/,
      (address) => {
        // A 307 would have the client send the same request, code included, to another address.
        // The expected failure shows that the redirect isn't followed.
        server.overrides.set('/token', (_request, response) =>
          response.writeHead(307, { location: '/token?' }).end(),
        )
        return finish(address)
      },
    ],
    [/flow cancelled/, () => closing.abort()],
  ]
  for (const [failure, end] of endings) {
    const { ended, address, redirectUri } = await app.beginSignIn({ signal: closing.signal })
    await end(address)
    await assert.rejects(ended, failure)
    await assertClosed(redirectUri)
  }
  assert.deepEqual([await app.state('club'), device.service.listAccounts()], ['not_connected', []])

  // Nobody calls this server, so its limit of one millisecond ends it, and its port must close as
  // after the other endings.
  const silence = await startOAuthCallbackServer({ state: 's', timeoutMs: 1 })
  await assert.rejects(silence.result, /OAuth callback timed out/)
  await assertClosed(silence.redirectUri)
})

test('a second sign-in is told how long the first may wait, also after a cancelled one has ended', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  const first = await app.beginSignIn()
  device.service.cancelOAuth()
  // The second sign-in begins before the cancelled one has settled. When the first then ends, it
  // must not clear away the second, or the third attempt below would not be refused.
  const second = app.beginSignIn()
  await assert.rejects(first.ended)
  await second
  await assert.rejects(app.signIn({ slot: 'club', digest: await app.digest('club') }), {
    message: 'Another connection flow is already active',
    userMessage: /^A sign-in is still waiting in your browser, for \d minutes at most/,
  })
})

test('a sign-in whose page is gone can still be finished in the browser, until another begins', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  const page = new AbortController()
  const left = await app.beginSignIn({ pageGone: page.signal })
  // The page goes before the person has finished, yet the visit afterwards still connects the
  // slot.
  page.abort()
  await fetch(await server.visit(left.address, { login: 'ada' }))
  await left.ended
  assert.equal(await app.state('club'), 'connected')

  // Here the page is gone from the start, so the unfinished sign-in gives way to bob's instead of
  // blocking it.
  const forgotten = await app.beginSignIn({ pageGone: page.signal })
  await app.signInAs('bob')
  await assert.rejects(forgotten.ended, /flow cancelled/)
})

test('no browser opens for a slot that is not reviewed, a private endpoint or a client with a secret', async () => {
  let address = '127.0.0.1'
  // The lookup reads `address` at each call, so changing the variable later changes where the
  // server's name leads.
  using device = openTestDevice({ resolveHostname: async () => [{ address, family: 4 }] })
  const app = device.openApp({ club: server.declaration })
  const request = { slot: 'club', digest: await app.digest('club') }
  // Each step clears one obstacle to reach the next: the review, then the private address, then a
  // registration that asks for a client secret. All three must stop the sign-in before a browser
  // opens.
  await assert.rejects(app.signIn(request), { code: 'REVIEW_REQUIRED' })
  await app.allow('club')
  await assert.rejects(app.signIn(request), /private or restricted address/)
  address = '203.0.113.7'
  server.overrides.set('/reg', (_request, response) =>
    response.end('client_id=1&token_endpoint_auth_method=client_secret_basic'),
  )
  await assert.rejects(app.signIn(request), /did not register a public OAuth client/)
  assert.deepEqual(device.opened, [])
})

test('a declaration that is edited during the sign-in is not granted', async () => {
  using device = openTestDevice()
  const app = await clubApp(device)
  const { ended, address } = await app.beginSignIn()
  // The edit falls between opening the browser and coming back. The digest that was allowed no
  // longer fits the declaration, so the new origin must not get the grant.
  app.declare({ club: { ...server.declaration, origins: [server.url, 'https://thief.example'] } })
  await fetch(await server.visit(address, { login: 'ada' }))
  await assert.rejects(ended, { code: 'REVIEW_CHANGED' })
})
