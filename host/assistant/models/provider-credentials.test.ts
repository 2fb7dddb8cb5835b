import assert from 'node:assert/strict'
import { existsSync, mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { CodedError } from '../../core/coded-error.ts'
import { redactText } from '../../core/redaction.ts'
import { createProviderCredentialStore } from './provider-credentials.ts'
import { testKeyring } from './testing/test-model-service.ts'

function setUp(t: TestContext, keyring = testKeyring) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-keys-'))
  t.after(() => folder.remove())
  const path = join(folder.path, 'api-keys.json')
  const setAside: string[] = []
  const store = createProviderCredentialStore(path, {
    keyring,
    onCorruptFile: (file) => setAside.push(file.backupPath),
  })
  return { path, store, setAside }
}

test('keys are sealed, also one that was put into the file by hand, and hidden in every text', async (t) => {
  const { path, store } = setUp(t)
  writeFileSync(path, JSON.stringify({ openai: { type: 'api_key', key: 'by-hand' } }))
  assert.equal((await store.read('openai'))?.key, 'by-hand')
  void store.setApiKey('anthropic', 'typed-in')
  await store.flush()
  assert.doesNotMatch(readFileSync(path, 'utf8'), /by-hand|typed-in/)
  assert.equal(redactText('by-hand typed-in'), '[redacted-value] [redacted-value]')

  assert.equal((await store.read('anthropic'))?.key, 'typed-in')
  await store.remove('anthropic')
  assert.deepEqual([(await store.read('openai'))?.key, await store.read('anthropic')], ['by-hand', null])
})

test('nothing is written without a keyring, for a subscription token or for a key that isn’t there', async (t) => {
  const locked = () => Promise.reject(new CodedError('KEYRING_UNAVAILABLE', 'Locked'))
  const { path, store } = setUp(t, { encryptString: locked, decryptString: locked })
  await assert.rejects(store.setApiKey('openai', 'sk-ant-oat01-a'), { code: 'KEYRING_UNAVAILABLE' })
  await assert.rejects(store.setApiKey('anthropic', 'Bearer SK-ANT-OAT01-a'), { code: 'API_KEY_REQUIRED' })
  await store.remove('openai')
  assert.equal(existsSync(path), false)
})

test('a damaged file is set aside once, and a damaged entry fails only its own provider', async (t) => {
  const { path, store, setAside } = setUp(t)
  writeFileSync(path, '{"openai":')
  assert.equal(await store.read('openai'), null)
  await store.setApiKey('openai', 'fresh')
  assert.deepEqual(
    setAside.map((file) => readFileSync(file, 'utf8')),
    ['{"openai":'],
  )

  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, 'utf8')), anthropic: 7 }))
  await assert.rejects(store.read('anthropic'), { code: 'INVALID_FILE' })
  assert.equal((await store.read('openai'))?.key, 'fresh')
})
