/*
 * Tests how `AccountTokens` behaves when the account changes during a refresh, and which failures
 * mark it for a new sign-in. `dueAccount` stores a token that is already due, so the first request
 * for it starts a renewal that stays pending. A test takes that renewal, changes the account or
 * the keyring, and then settles it, which fixes the order of events without timers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import type { BundleInput } from '../accounts/credential-bundle.ts'
import { openTestDevice, type TestDevice } from '../testing/test-device.ts'
import { AccountTokens } from './account-tokens.ts'

const identity = { provider: 'custom-oauth', providerAccountId: 'ada', audience: 'oauth:1' }
/**
 * Carries `oauthCode`, the member by which a refused grant is told from other failures.
 */
const INVALID_GRANT = Object.assign(new Error('The grant has ended'), { oauthCode: 'invalid_grant' })

/**
 * With the default hour the token is fresh. With 60 seconds it is due at once, because the refresh
 * margin is 60,000 ms and its limit is inclusive.
 */
function bundle(accessToken: string, secondsLeft = 3600): BundleInput {
  const expiresAt = Date.now() + secondsLeft * 1000
  return { ...identity, accessToken, refreshToken: 'to-refresh', tokenType: 'Bearer', scopes: [], expiresAt }
}

/** An account whose token is due, at a provider that answers when the test says so. */
async function dueAccount({ service: { repository, vault } }: TestDevice) {
  // Uses the same identity each time, so a second call stands for the person signing in again to
  // the same account.
  const signIn = async (token: BundleInput) =>
    repository.upsert({ ...identity, encryptedBundle: await vault.seal(token) }).connectionId
  const id = await signIn(bundle('old-token', 60))
  const renewals: PromiseWithResolvers<BundleInput>[] = []
  function renew() {
    const renewal = Promise.withResolvers<BundleInput>()
    renewals.push(renewal)
    return renewal.promise
  }
  const tokens = new AccountTokens({ repository, vault, renew })
  return {
    id,
    tokens,
    signIn,
    renewals,
    // Waits until the refresh has really asked the provider. Only then has it read the old bundle,
    // and a change made afterwards counts as made meanwhile.
    renewal: () => until('a renewal', () => renewals.shift()),
    token: async () => (await tokens.accessToken(id)).accessToken,
    status: () => repository.get(id)?.status,
  }
}

for (const outcome of ['succeeds', 'is refused']) {
  test(`a sign-in outranks a refresh that ${outcome} after it`, async () => {
    using device = openTestDevice()
    const account = await dueAccount(device)
    const waiting = account.token()
    const renewal = await account.renewal()
    await account.signIn(bundle('signed-in-token'))
    if (outcome === 'succeeds') renewal.resolve(bundle('refreshed-token'))
    else renewal.reject(INVALID_GRANT)
    // The first value comes from the refresh that was overtaken, the second from a new request.
    // That one finds an hour left and starts no renewal.
    assert.deepEqual([await waiting, await account.token()], ['signed-in-token', 'signed-in-token'])
  })
}

test('a refresh brings no disconnected account back', async () => {
  using device = openTestDevice()
  const account = await dueAccount(device)
  const waiting = account.token()
  const renewal = await account.renewal()
  await device.service.disconnect(account.id)
  renewal.resolve(bundle('refreshed-token'))
  // The refresh finds its account gone, stores nothing, and fails when it looks the account up
  // again.
  await assert.rejects(waiting, /Connection is unavailable/)
  assert.deepEqual(device.service.listAccounts(), [])
})

test('only a lost credential marks the account: an outage or a locked keyring does not', async () => {
  using device = openTestDevice()
  const account = await dueAccount(device)
  const waiting = account.token()
  ;(await account.renewal()).reject(new Error('No network'))
  await assert.rejects(waiting, /No network/)
  device.keyring.locked = true
  // The vault fails to open before any renewal is asked for, so no pending renewal is left to
  // settle here.
  await assert.rejects(account.token(), { code: 'KEYRING_UNAVAILABLE' })
  assert.equal(account.status(), 'connected')
  device.keyring.locked = false
  // Unlike a lock, a lost key makes the stored bundle unreadable for good, so the status has to
  // change.
  device.keyring.loseKey()
  await assert.rejects(account.token(), { code: 'REAUTH_REQUIRED' })
  assert.equal(account.status(), 'needs_reauth')
})
