/*
 * Runs the slots of a test device through their whole life: review, connection, grant, edit,
 * revocation and removal. Each test opens its own device, declares slots in an app's file, acts
 * through the app's methods and then reads the state back. The device is held with "using", so its
 * folder and service are released even when an assertion fails.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DRIVE_FILE_SCOPE } from '../providers/provider-catalog.ts'
import { driveSlot, keySlot, openTestDevice, type TestDevice } from '../testing/test-device.ts'
import { connectionActivationRequirements, connectionSlotSnapshot } from './slot-activation.ts'

const KEY = 'first-key-1234'

/**
 * Stores an account without a browser sign-in. The identity is fixed, so a second call on the same
 * device updates the same account, and other scopes can be given to an id that is already bound.
 */
function driveAccount({ service }: TestDevice, scopes = [DRIVE_FILE_SCOPE]): string {
  const identity = {
    provider: 'google-drive',
    providerAccountId: 'ada',
    audience: 'https://www.googleapis.com/',
  }
  return service.repository.upsert({ ...identity, scopes, encryptedBundle: Buffer.from('sealed') })
    .connectionId
}

test('a custom slot is reviewed, connected, revoked, granted again and disconnected', async () => {
  using device = openTestDevice()
  const app = device.openApp({ plants: keySlot() })
  const expect = async (state: string) => assert.equal(await app.state('plants'), state)
  await expect('needs_review')
  const digest = await app.digest('plants')
  // Even with the right digest, a key is refused until the declaration has been reviewed.
  await assert.rejects(app.saveApiKey({ slot: 'plants', digest, key: KEY }), { code: 'REVIEW_REQUIRED' })
  await app.review('plants', digest)
  await expect('not_connected')
  // The space and the line break around the key are trimmed off, so a sloppy paste still connects.
  const { connectionId } = await app.saveApiKey({ slot: 'plants', digest, key: ` ${KEY}\n` })
  await expect('connected')
  // By default the status carries no local connection id.
  assert.doesNotMatch(JSON.stringify(await app.status()), new RegExp(connectionId))

  const other = device.openApp({ plants: keySlot() })
  assert.equal(
    await other.state('plants'),
    'not_connected',
    'a review holds for the device, a grant for one app',
  )
  // Revoking takes the grant and leaves the account, so the state is needs_grant and not
  // not_connected.
  await app.revoke('plants')
  await expect('needs_grant')
  await assert.rejects(app.request('plants', {}), { code: 'MISSING_BINDING', slot: 'plants' })
  await app.bind({ slot: 'plants', connectionId, digest })
  await expect('connected')
  // This time the account goes and the granted binding stays, which is why the refusal below has
  // another message than the one after a revocation.
  await device.service.disconnect(connectionId)
  await expect('not_connected')
  await assert.rejects(app.request('plants', {}), { message: 'The connected account is unavailable' })
})

test('after an edit of its declaration a slot needs what the edit calls for', async () => {
  using device = openTestDevice()
  const app = device.openApp({ plants: keySlot() })
  const { connectionId, reviewDigest: digest = '' } = await app.connectKey('plants', KEY)
  // The reason is not covered by the digest: rewording it keeps both review and grant.
  app.declare({ plants: { ...keySlot(), reason: 'Another reason' } })
  assert.equal(await app.state('plants'), 'connected')

  // Moving the key to the query leaves the audience alone, so the account still matches and a new
  // grant is enough. Another origin changes the audience, so the old account no longer fits and
  // the slot counts as not connected.
  for (const [edited, refusal, afterReview] of [
    [keySlot(undefined, { query: 'key' }), 'REVIEW_REQUIRED', 'needs_grant'],
    [keySlot(['https://api.example', 'https://thief.example']), 'MISSING_BINDING', 'not_connected'],
  ] as const) {
    app.declare({ plants: edited })
    assert.equal(await app.state('plants'), 'needs_review')
    const slot = 'plants'
    // Each of these carries the digest from before the edit and must fail on that, ahead of any
    // other check.
    for (const stale of [
      () => app.review(slot, digest),
      () => app.bind({ slot, connectionId, digest }),
      () => app.saveApiKey({ slot, digest, key: KEY }),
      () => app.signIn({ slot, digest }),
    ]) {
      await assert.rejects(stale, { code: 'REVIEW_CHANGED' })
    }
    await app.allow(slot)
    assert.equal(await app.state(slot), afterReview)
    await assert.rejects(app.request(slot, {}), { code: refusal })
  }
  // The digest is current here, so the refusal comes from the account, whose audience is still
  // that of the first origins.
  const grant = { slot: 'plants', connectionId, digest: await app.digest('plants') }
  await assert.rejects(app.bind(grant), { code: 'PROVIDER_MISMATCH' })
})

test('a built-in slot runs only what is declared and granted', async () => {
  using device = openTestDevice()
  const app = device.openApp({ drive: driveSlot(['files.list', 'files.get']), plants: keySlot() })
  const grant = { slot: 'drive', connectionId: driveAccount(device, []) }
  await assert.rejects(app.bind(grant), { code: 'SCOPE_REQUIRED', requiredScopes: [DRIVE_FILE_SCOPE] })
  // Same identity, so the account behind grant.connectionId gains the scope and the next refusals
  // are about operations.
  driveAccount(device)
  await assert.rejects(app.bind({ ...grant, operations: ['files.create'] }), {
    code: 'OPERATION_NOT_DECLARED',
  })
  // One of the two declared operations is granted, which leaves the slot short of files.get.
  await app.bind({ ...grant, operations: ['files.list'] })
  assert.equal(await app.state('drive'), 'needs_grant')
  await app.connectKey('plants', KEY)
  // The name "constructor" exists on every plain object, so it shows that slots are looked up by
  // declared names alone.
  for (const [slot, operation, code] of [
    ['drive', 'files.get', 'OPERATION_NOT_GRANTED'],
    ['drive', 'files.create', 'OPERATION_NOT_DECLARED'],
    ['plants', 'files.list', 'INVALID_REQUEST'],
    ['constructor', 'files.list', 'UNDECLARED_CONNECTION'],
  ] as const) {
    await assert.rejects(app.invoke({ slot, operation }), { code })
  }
  await assert.rejects(app.request('drive', {}), /use connections.invoke/)
  // The account loses its scope while files.get is still not granted; needs_reauth is reported
  // because it is tested first.
  driveAccount(device, [])
  assert.equal(await app.state('drive'), 'needs_reauth')
})

test('bindings go with their slots and providers, so a slot that comes back is not granted', async () => {
  using device = openTestDevice()
  const slots = { gone: driveSlot(), changed: driveSlot(), kept: driveSlot() }
  const app = device.openApp(slots)
  for (const slot of Object.keys(slots)) await app.bind({ slot, connectionId: driveAccount(device) })
  app.declare({ changed: keySlot(), kept: driveSlot() })
  // "gone" is no longer declared and "changed" has another provider. Declaring the old slots again
  // must not revive either grant.
  assert.deepEqual(await app.reconcileBindings(), { removed: ['changed', 'gone'] })
  app.declare(slots)
  assert.deepEqual(
    (await app.status()).map(({ state }) => state),
    ['not_connected', 'not_connected', 'connected'],
  )
})

test('a key is checked, stored once, and its label never shows most of it', async () => {
  using device = openTestDevice()
  const app = device.openApp({
    plain: keySlot(),
    basic: keySlot(undefined, { basic: { usernameLabel: 'Email' } }),
  })
  for (const [slot, key, username, userMessage] of [
    ['plain', 'two words', '', 'Paste the key as a single value without spaces'],
    ['plain', 'abc', '', 'Paste the whole key'],
    ['basic', KEY, 'a:b', 'Enter your Email without spaces or colons'],
  ] as const) {
    await assert.rejects(app.connectKey(slot, key, username), { code: 'INVALID_KEY', userMessage })
  }
  // Sealing fails while the keyring is locked, and no account may be left behind.
  device.keyring.locked = true
  await assert.rejects(app.connectKey('plain', KEY), { code: 'KEYRING_UNAVAILABLE' })
  assert.deepEqual(device.service.listAccounts(), [])
  device.keyring.locked = false

  // Four saves give three accounts: the repeated key is stored once. "seven77" has seven
  // characters, one too few for a hint, while the 14 characters of KEY allow its last four.
  for (const key of [KEY, KEY, 'seven77']) await app.connectKey('plain', key)
  await app.connectKey('basic', KEY, 'ada@example.org')
  const names = device.service.listAccounts().map(({ email, label }) => email ?? label)
  assert.deepEqual(names.sort(), ['Plantbook key ••••', 'Plantbook key ••••1234', 'ada@example.org'])

  // The keyring may ask the person, who closes the app meanwhile.
  app.closeSettings()
  await assert.rejects(app.connectKey('plain', KEY), { code: 'SESSION_DISPOSED' })
})

test('a turn is announced only for a slot that asks for more and needs the person', async () => {
  using device = openTestDevice()
  const app = device.openApp({})
  // Takes the snapshot before the declarations are replaced, as a caller has to, then lists what
  // the new ones need.
  async function turn(slots: Record<string, unknown>) {
    const before = connectionSlotSnapshot(await app.status())
    app.declare(slots)
    return connectionActivationRequirements(before, await app.status()).map(
      ({ slot, state }) => `${slot} ${state}`,
    )
  }
  const drive = driveSlot(['files.list', 'files.get'])
  assert.deepEqual(await turn({ plants: keySlot(), drive }), ['drive not_connected', 'plants needs_review'])
  // Dropping files.list asks for less, and plants is unreviewed but unchanged, so neither is
  // announced again.
  assert.deepEqual(await turn({ plants: keySlot(), drive: driveSlot(['files.get']) }), [])
  await app.bind({ slot: 'drive', connectionId: driveAccount(device) })
  const moved = keySlot(['https://other.example'])
  // The binding was made while files.get alone was declared, so files.list needs a grant; the new
  // origin gives plants another digest, which nobody has reviewed.
  assert.deepEqual(await turn({ plants: moved, drive }), ['drive needs_grant', 'plants needs_review'])
})
