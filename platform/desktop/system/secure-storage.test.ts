/*
 * Exercises the sealing against a real gnome-keyring-daemon on a message bus of the test's own. A
 * new storage object on the same folder plays a restarted application: it has no key in memory and
 * must get it through the folder's key name and the keyring. The last test has no keyring at all
 * and checks that asking for one leaves no trace.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readdirSync, rmSync } from 'node:fs'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { surroundings, type TestSurroundings } from '../testing/test-surroundings.ts'
import { ExternalTools } from './external-tools.ts'
import { KeyringStorage } from './secure-storage.ts'

const LOGIN = '/org/freedesktop/secrets/collection/login'

function lockKeyring(around: TestSurroundings): void {
  const service = ['--dest=org.freedesktop.secrets', '--object-path=/org/freedesktop/secrets']
  const method = ['--method', 'org.freedesktop.Secret.Service.Lock', `['${LOGIN}']`]
  execFileSync('gdbus', ['call', '--session', ...service, ...method], { env: around.environment })
}

/** Gives the storage of a data folder, as each start of the application makes it. */
async function openKeyring(around: TestSurroundings): Promise<(folder: string) => KeyringStorage> {
  // The bus comes first, because the daemon is started with the environment as it is then and
  // needs the bus address in it.
  await around.openBus()
  around.start('gnome-keyring-daemon', ['--unlock', '--components=secrets', '--foreground'], 'a password')
  const tools = new ExternalTools(around.environment)
  const open = (folder: string) => new KeyringStorage(tools, () => around.path(folder))
  const storage = open('data')
  await until('the keyring is open', () => storage.isAvailable())
  return open
}

test('text is sealed with a key that only the keyring holds', async (t) => {
  const around = surroundings(t)
  const open = await openKeyring(around)
  const storage = open('data')
  // Both calls start before any key exists, so they have to share one fetch. The same text still
  // seals differently, since each call draws its own IV.
  const [sealed, again] = await Promise.all([
    storage.encryptString('token ü'),
    storage.encryptString('token ü'),
  ])
  assert.ok(!sealed.includes('token') && !sealed.equals(again))

  const restarted = open('data')
  assert.equal(await restarted.decryptString(sealed), 'token ü')
  assert.equal(await restarted.decryptString(again), 'token ü')
  // Empty text seals to 31 bytes, 3 for the mark, 12 for the IV and 16 for the tag, which is the
  // shortest input that gets as far as decryption.
  assert.equal(await restarted.decryptString(await restarted.encryptString('')), '')
  const changed = Buffer.from(sealed)
  // The last byte belongs to the encrypted text, so the mark and the length still pass and the
  // authentication tag has to catch the flipped bit.
  changed[changed.length - 1]! ^= 1
  for (const wrong of [changed, Buffer.from('v10token'), Buffer.alloc(0)]) {
    await assert.rejects(restarted.decryptString(wrong), { code: 'SEALED_DATA' })
  }
  // Another folder gets a key name of its own, and so another key.
  await assert.rejects(open('other').decryptString(sealed), { code: 'SEALED_DATA' })

  lockKeyring(around)
  assert.equal(await open('data').isAvailable(), false)
  await assert.rejects(open('data').encryptString('x'), { code: 'NO_KEYRING' })
  // This storage fetched its key before the keyring was locked and goes on using it from memory.
  assert.equal(await storage.decryptString(sealed), 'token ü')
})

test('a key that the keyring does not give is not replaced', async (t) => {
  const around = surroundings(t)
  const open = await openKeyring(around)
  const sealed = await open('data').encryptString('token')
  const secretTool = new ExternalTools(around.environment).find('secret-tool')
  // Only the look-up fails; other commands go to the real program, whose path was found before
  // this script hid it. The search through gdbus still sees the item, so no new key is stored over
  // it.
  around.tool('secret-tool', `test "$1" = lookup && exit 1; exec ${secretTool} "$@"`)
  await assert.rejects(open('data').encryptString('x'), { code: 'NO_KEYRING' })
  rmSync(around.path('tools', 'secret-tool'))
  assert.equal(await open('data').decryptString(sealed), 'token')
})

test('without a keyring nothing is sealed, started or written', async (t) => {
  const around = surroundings(t)
  const storage = new KeyringStorage(new ExternalTools(around.environment), () => around.path('data'))
  const refuses = async () => {
    assert.equal(await storage.isAvailable(), false)
    await assert.rejects(storage.encryptString('x'), { code: 'NO_KEYRING' })
  }
  await refuses()
  // A bus that could start a keyring when asked for one.
  await around.openBus()
  // isAvailable may repeat its recent no without looking, but encryptString asks the bus every
  // time.
  await refuses()
  const names = [
    '--dest=org.freedesktop.DBus',
    '--object-path=/',
    '--method',
    'org.freedesktop.DBus.ListNames',
  ]
  const running = execFileSync('gdbus', ['call', '--session', ...names], {
    env: around.environment,
  }).toString()
  assert.ok(!running.includes('org.freedesktop.secrets'), running)
  // With the scripts' folder gone, anything left would have been written along the way, such as a
  // data folder with a key name.
  rmSync(around.path('tools'), { recursive: true })
  assert.deepEqual(readdirSync(around.folder), [])
})
