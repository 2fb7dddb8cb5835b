/*
 * Exercises the account repository and the credential vault on disposable test devices and
 * folders. The repository tests cover identity, recovery from a damaged database and the erasure
 * of sealed bytes; the vault tests cover normalising, redaction, size limits and the two ways in
 * which opening can fail.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { mkdtempDisposableSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { redactText } from '../../core/redaction.ts'
import { filesHolding } from '../testing/files-holding.ts'
import { openTestDevice } from '../testing/test-device.ts'
import { ConnectionRepository } from './connection-repository.ts'

const identity = { provider: 'custom-oauth', providerAccountId: 'ada', audience: 'oauth:1' }
/**
 * The empty token type and the repeated, unsorted scopes are there to be normalised, to `Bearer`
 * and `['a', 'b']`.
 */
const bundle = { ...identity, accessToken: 'an-access-value', tokenType: '', scopes: ['b', 'a', 'b'] }

test('a second sign-in keeps the account’s id, and another audience is another account', () => {
  using device = openTestDevice()
  const { repository } = device.service
  const first = repository.upsert({ ...identity, label: 'Ada', encryptedBundle: randomBytes(9) })
  // Moves the status away from its default, so the comparison below also proves that a new sign-in
  // sets it back to `connected`.
  repository.setStatus(first.connectionId, 'needs_reauth')
  const encryptedBundle = randomBytes(9)
  const second = repository.upsert({
    ...identity,
    email: ' a\nb ',
    scopes: [' b', 'a', 'b', ''],
    encryptedBundle,
  })
  const { updatedAt } = second
  // The label is null because the second input has none: an upsert replaces the optional fields,
  // it does not merge them.
  assert.deepEqual(second, { ...first, label: null, email: 'a b', scopes: ['a', 'b'], updatedAt })
  assert.deepEqual(repository.getInternal(first.connectionId)?.encryptedBundle, encryptedBundle)
  repository.upsert({ ...identity, audience: 'oauth:2', encryptedBundle })
  assert.equal(repository.list({ provider: 'custom-oauth' }).length, 2)
  assert.deepEqual(repository.list({ provider: 'api-key' }), [])
})

test('damaged accounts are set aside, and keep nothing from starting', (t) => {
  // Keeps the expected message out of the test output and records it for the last assertion.
  const told = t.mock.method(console, 'error', () => {})
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-accounts-'))
  const dbPath = join(folder.path, 'connections.sqlite')
  // Two pages' worth of text without a SQLite header, so the file cannot be opened as a database.
  writeFileSync(dbPath, 'x'.repeat(8192))
  const repository = new ConnectionRepository({ dbPath })
  assert.deepEqual(repository.list(), [])
  repository.close()
  // The repository is closed by now. SQLite's side files would otherwise be listed here and could
  // be taken for the set-aside file.
  const [aside] = readdirSync(folder.path).filter((name) => name !== 'connections.sqlite')
  assert.ok(String(told.mock.calls[0]?.arguments).includes(aside!))
})

test('disconnecting wipes every version of the sealed bytes from the files', () => {
  using device = openTestDevice()
  const { repository } = device.service
  // The first is large enough to lie in overflow pages.
  const versions = [randomBytes(20_000), randomBytes(200)] as const
  const { connectionId } = repository.upsert({ ...identity, encryptedBundle: versions[0] })
  repository.rotateBundle(connectionId, { encryptedBundle: versions[1] })
  // Counts the files that hold the last 64 bytes of each version. The bytes are random, so a match
  // can only come from that bundle.
  const traces = () => versions.map((bytes) => filesHolding(device.folder, bytes.subarray(-64)).length)
  // The rotated-out version can still be found although no row refers to it, which shows that the
  // wipe has something to do.
  assert.deepEqual(traces(), [1, 1])
  repository.disconnect(connectionId)
  assert.deepEqual(traces(), [0, 0])
})

test('a sealed bundle opens normalised, and its tokens are secrets from then on', async () => {
  using device = openTestDevice()
  const { vault } = device.service
  assert.deepEqual(
    await vault.open(await vault.seal({ ...bundle, refreshToken: 'a-refresh-value', idToken: '' })),
    {
      version: 1,
      provider: 'custom-oauth',
      audience: 'oauth:1',
      accessToken: 'an-access-value',
      refreshToken: 'a-refresh-value',
      tokenType: 'Bearer',
      scopes: ['a', 'b'],
    },
  )
  // Nothing here hands the tokens to the redaction; sealing and opening registered them.
  assert.equal(redactText('an-access-value, a-refresh-value'), '[redacted-value], [redacted-value]')
})

test('the vault tells a locked keyring from a lost key, and refuses what is too large', async () => {
  using device = openTestDevice()
  const { vault } = device.service
  const sealed = await vault.seal(bundle)
  await assert.rejects(vault.seal({ ...bundle, accessToken: 'x'.repeat(65_537) }), /bounded access token/)
  // An ID token has no limit of its own. Its 262,144 characters fill the limit for the whole
  // bundle, and the JSON around them exceeds it.
  await assert.rejects(vault.seal({ ...bundle, idToken: 'x'.repeat(262_144) }), /is oversized/)
  device.keyring.locked = true
  await assert.rejects(vault.open(sealed), { code: 'KEYRING_UNAVAILABLE' })
  device.keyring.locked = false
  // The keyring is unlocked again, so `open` gets as far as decrypting, and it is that failure
  // which becomes `VAULT_UNREADABLE`.
  device.keyring.loseKey()
  await assert.rejects(vault.open(sealed), { code: 'VAULT_UNREADABLE' })
})
