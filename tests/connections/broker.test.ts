import assert from 'node:assert/strict'
import { generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdtempDisposableSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { OAuthBrokerClient } from '../../host/connections/broker/broker-client.ts'
import { resolveOAuthBrokerSettings } from '../../host/connections/broker/broker-settings.ts'
import { BrokerInstallationIdentity } from '../../host/connections/broker/installation-identity.ts'
import { TestKeyring } from '../../host/connections/testing/test-keyring.ts'
import { OAUTH_BROKER_ORIGIN } from '../../host/core/maker-addresses.ts'
import { OAuthBroker } from '../stand-ins/broker/oauth-broker.ts'
import { GoogleTokens } from '../stand-ins/google-drive/google-tokens.ts'
import { enterClosedWorld } from '../support/closed-world.ts'

const world = await enterClosedWorld()

const DAY = 86_400_000

/** A client and a broker on one clock, which moves only when the client sleeps or the test says so. */
function meet(t: TestContext) {
  // Whatever is added to this stack is released after the test, in reverse order, even when the
  // test fails.
  const owned = new DisposableStack()
  t.after(() => owned.dispose())
  const clock = { time: Date.parse('2030-01-01'), sleeps: [] as number[] }
  const now = () => clock.time
  const google = new GoogleTokens()
  // The broker gets the same clock as the client; with two clocks, the limits on certificates and
  // results would not meet where the tests expect them.
  const broker = Object.assign(owned.use(new OAuthBroker(world, google)), { now })
  const secretPath = join(owned.use(mkdtempDisposableSync(join(tmpdir(), 'broker-'))).path, 'identity.json')
  const keyring = new TestKeyring()
  const identity = new BrokerInstallationIdentity({ secretPath, keyring, now })
  const person = { visit: (address: string) => broker.decide(address, 'ada') }
  const client = new OAuthBrokerClient({
    baseUrl: OAUTH_BROKER_ORIGIN,
    identity,
    now,
    // `visit` is looked up at the moment of the call, so a test can replace person.visit after the
    // client has been made.
    openExternal: async (address) => person.visit(address),
    // Sleeping only moves the clock and notes the pause, so a wait of five minutes ends at once.
    async sleep(ms) {
      clock.sleeps.push(ms)
      clock.time += ms
    },
  })
  // This refresh token is issued directly, so refresh() can be tested without a sign-in before it.
  const { refreshToken = '' } = google.issue({ user: 'bea', scopes: ['a', 'b'] })
  const refresh = () => client.refresh('google-drive', refreshToken)
  return {
    clock,
    broker,
    keyring,
    identity,
    person,
    client,
    refresh,
    // Reading empties the list, so each call returns just the requests since the previous one.
    requests: () => broker.requests.splice(0),
  }
}

test('a first sign-in enrols, and the certificate is renewed in its last week and after it', async (t) => {
  const { client, clock, identity, refresh, requests } = meet(t)
  assert.match(String((await client.connect('google')).accessToken), /^ya29\./)
  assert.deepEqual(requests(), ['installations', 'sessions', 'wait', 'ack'])
  // Only the file's owner may read or write it.
  assert.equal(statSync(identity.secretPath).mode & 0o777, 0o600)
  // The days add up: on day 22 the certificate still serves, on day 23 it is in its last week and
  // is renewed first, and 31 days after that renewal the new one has run out.
  for (const [days, expected] of [
    [22, ['refresh']],
    [1, ['installations', 'refresh']],
    [31, ['installations', 'refresh']],
  ] as const) {
    clock.time += days * DAY
    await refresh()
    assert.deepEqual(requests(), expected)
  }
})

test('a refused certificate is replaced once, and never by one from another key', async (t) => {
  const { broker, client, refresh, requests } = meet(t)
  await client.enroll()
  // Drops the enrolment's own request, so the count below holds only the two refreshes.
  requests()
  // One refusal costs a new certificate and a second try, which succeeds. With two refusals the
  // second try fails as well, and the error reaches the caller instead of a third try. Both cases
  // make the same three requests.
  broker.certificatesToRefuse = 1
  await refresh()
  broker.certificatesToRefuse = 2
  await assert.rejects(refresh(), { code: 'CERTIFICATE_INVALID' })
  assert.deepEqual(requests(), Array(2).fill(['refresh', 'installations', 'refresh']).flat())
  broker.signingKey = generateKeyPairSync('ed25519')
  // Both passes make the same call. Losing the old certificate must not make the client accept the
  // new key, so the second pass has to fail like the first.
  for (const _ of ['with the old certificate', 'without one']) {
    await assert.rejects(refresh(), /Broker signing key changed unexpectedly/)
  }
})

test('a certificate that its own key has not signed is not stored', async (t) => {
  const { broker, client, identity } = meet(t)
  // Only the private half is exchanged, so the signature no longer fits the public key that the
  // broker still has.
  broker.signingKey.privateKey = generateKeyPairSync('ed25519').privateKey
  await assert.rejects(client.enroll(), /certificate signature is invalid/)
  assert.equal(await identity.certificate(), null)
})

test('a result that answers another request, installation or time is refused', async (t) => {
  const { broker, client, clock, refresh } = meet(t)
  // The envelope counts in seconds, the clock in milliseconds. A result issued 121 seconds ahead
  // is refused, and so is one that expires at this very moment. Scopes must also keep their order:
  // the token was issued for a, b, so b, a is refused.
  const seconds = clock.time / 1000
  for (const envelope of [
    { aud: 'another' },
    { installationId: 'another' },
    { requestId: 'another' },
    { provider: 'another' },
    { scopes: ['b', 'a'] },
    { iat: seconds + 121 },
    { exp: seconds },
  ]) {
    broker.forgery = { envelope }
    await assert.rejects(refresh(), /envelope binding is invalid/, JSON.stringify(envelope))
  }
  // A session belongs to a sign-in, so this member is tried with connect() rather than refresh().
  broker.forgery = { envelope: { sessionId: 'another' } }
  await assert.rejects(client.connect('google'), /envelope binding is invalid/)
  broker.forgery = { header: { enc: 'A128GCM' } }
  await assert.rejects(refresh(), /envelope algorithms are invalid/)
})

test('a sign-in ends at a refusal, an abort, or after five minutes of unhurried asking', async (t) => {
  const { broker, client, clock, person } = meet(t)
  person.visit = (address) => broker.decide(address, null)
  await assert.rejects(client.connect('google'), { code: 'ACCESS_DENIED', userMessage: /did not complete/ })
  const cancel = new AbortController()
  // From here on the visit decides nothing. The first connect() ends by its signal; the next has
  // no signal, so nobody answers it and it runs into the time limit.
  person.visit = () => cancel.abort()
  await assert.rejects(client.connect('google', { signal: cancel.signal }), { code: 'OAUTH_CANCELLED' })
  const start = clock.time
  await assert.rejects(client.connect('google'), { code: 'OAUTH_TIMEOUT', userMessage: /took too long/ })
  assert.equal(clock.time - start, 300_000)
  // The last pause is left out because it may be cut short, so that the wait ends at exactly
  // 300,000 ms.
  assert.ok(clock.sleeps.slice(0, -1).every((ms) => ms >= 1500 && ms < 2250))
})

test('the identity is made once, never without a keyring, and never replaced', async (t) => {
  const { identity, keyring } = meet(t)
  keyring.locked = true
  await assert.rejects(identity.publicJwk(), { code: 'KEYRING_UNAVAILABLE' })
  assert.equal(existsSync(identity.secretPath), false)
  keyring.locked = false
  // Two calls at once must not each create an identity, for then the ids would differ.
  const [first, second] = await Promise.all([identity.installationId(), identity.installationId()])
  assert.equal(first, second)
  // With the key lost, the stored identity can't be read. Signing has to fail rather than make a
  // new identity in its place.
  keyring.loseKey()
  await assert.rejects(identity.sign('text'), {
    code: 'KEYRING_UNAVAILABLE',
    message: /could not be decrypted/,
  })
  // A damaged file is reported and left as it is; the last assertion finds the same single
  // character in it.
  writeFileSync(identity.secretPath, '{')
  await assert.rejects(identity.publicJwk(), /identity file is unreadable/)
  assert.equal(readFileSync(identity.secretPath, 'utf8'), '{')
})

test('the environment names another broker only in a build that allows it', () => {
  // The spaces around the address are there to be trimmed, as the second assertion shows.
  const env = { QUORLIN_OAUTH_BROKER_URL: ' http://127.0.0.1:1 ' }
  assert.equal(resolveOAuthBrokerSettings({ env, overrides: false }).brokerBaseUrl, OAUTH_BROKER_ORIGIN)
  assert.equal(resolveOAuthBrokerSettings({ env, overrides: true }).brokerBaseUrl, 'http://127.0.0.1:1')
})
