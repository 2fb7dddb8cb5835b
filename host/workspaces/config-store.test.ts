/*
 * Exercises the config store against real files in a temporary folder for each case. The cases
 * check the content of the file as well as what the store returns, since both must agree after a
 * change, after a failed write and after a restore that went past the store.
 */
import assert from 'node:assert/strict'
import {
  existsSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createConfigStore } from './config-store.ts'

/**
 * Has the 36 lower-case hex characters and hyphens that bindConnection asks for.
 */
const CONNECTION = '0f9f7f3c-1111-4111-8111-111111111111'

/**
 * Without content no file is made, which is the state of an app that has never saved anything. The
 * result can be passed to createConfigStore as its options, and `using` removes the folder at the
 * end of the test.
 */
function configFile(content?: unknown) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-config-'))
  const configPath = join(folder.path, 'config.json')
  if (content !== undefined) writeFileSync(configPath, JSON.stringify(content))
  return {
    configPath,
    folder: folder.path,
    read: () => JSON.parse(readFileSync(configPath, 'utf8')),
    [Symbol.dispose]: () => folder.remove(),
  }
}

test('nothing is written before the first change, and unknown members survive it', () => {
  using empty = configFile()
  createConfigStore(empty)
  assert.equal(existsSync(empty.configPath), false)
  using file = configFile({ later: 1, settings: { zen: true } })
  const store = createConfigStore(file)
  store.saveSettings({ ...store.getSettings(), theme: 'x' })
  assert.deepEqual(file.read(), {
    later: 1,
    settings: { zen: true, theme: 'x' },
    hostFolders: { grants: {} },
    connections: { bindings: {} },
  })
})

test('a damaged file is set aside and told', () => {
  using file = configFile(['not', 'settings'])
  const notices: unknown[] = []
  const store = createConfigStore({ ...file, onCorruptFile: (notice) => notices.push(notice) })
  assert.deepEqual(store.getSettings(), {})
  assert.equal(notices.length, 1)
  // The pattern is anchored at both ends, so it also proves that the backup is the only entry
  // left: the damaged file was moved, not copied.
  assert.match(readdirSync(file.folder).join(), /^config\.json\.corrupt-\d+$/)
})

test('preferences restored behind the store are not undone by its next write', () => {
  using file = configFile({ settings: { zen: true, lastModel: { provider: 'a', id: 'b' }, other: 1 } })
  const store = createConfigStore(file)
  const shared = store.getSettings()
  // Stands for a restore: lastModel is gone, zen has changed, thinkingLevel is new, and `other` is
  // missing although it is no recovery preference, so the store has to keep it.
  writeFileSync(file.configPath, JSON.stringify({ settings: { zen: false, thinkingLevel: 'low' } }))
  store.reloadPreferences()
  store.upsertHostFolder({ id: 'g', hostPath: '/x' })
  // Identity matters here, because holders of the settings object must see the reloaded values
  // without asking again.
  assert.equal(store.getSettings(), shared)
  assert.deepEqual(file.read().settings, { zen: false, other: 1, thinkingLevel: 'low' })
})

test('bindings keep their first time, sorted operations and their limits', () => {
  using file = configFile()
  const store = createConfigStore(file)
  const bind = (operations: string[], reviewDigest?: string) =>
    store.bindConnection({ slot: 'drive', connectionId: CONNECTION, provider: 'p', operations, reviewDigest })
  const first = bind(['b', 'a', 'a'])
  assert.deepEqual(first.operations, ['a', 'b'])
  // An empty list of operations passes because a digest comes with it; the loop below shows that
  // it fails without one.
  assert.equal(bind([], 'digest').createdAt, first.createdAt)
  // One more than the limit of 32, and all different, so that removing duplicates does not bring
  // it under.
  const many = Array.from({ length: 33 }, (_, index) => `o${index}`)
  for (const operations of [[], many]) {
    assert.throws(() => bind(operations), { message: 'Connection grant operations are invalid' })
  }
  assert.deepEqual(store.revokeConnection('drive'), { slot: 'drive', revoked: true })
  assert.equal(store.connectionBinding('drive')?.status, 'revoked')
  assert.deepEqual(store.revokeConnection('none'), { slot: 'none', revoked: false })
  assert.deepEqual(store.removeConnectionBinding('none'), { slot: 'none', removed: false })
})

test('a change that cannot be written is none', () => {
  using file = configFile()
  const store = createConfigStore(file)
  store.upsertHostFolder({ id: 'g', hostPath: '/x' })
  store.bindConnection({ slot: 'drive', connectionId: CONNECTION, provider: 'google', operations: ['read'] })
  const before = [store.listHostFolders(), store.getConnectionBindings()]
  rmSync(file.configPath)
  // A folder with something in it now stands at the path of the file, so each write fails.
  mkdirSync(join(file.configPath, 'in the way'), { recursive: true })
  const settings = store.getSettings()
  // This edits the store's own object, so it is in force before any save. The first failed change
  // below already takes it out again.
  settings.zen = true
  for (const change of [
    () => store.revokeHostFolder('g'),
    () => store.revokeConnection('drive'),
    () => store.removeConnectionBinding('drive'),
    () => store.saveSettings(settings),
  ])
    assert.throws(change)
  assert.deepEqual([store.listHostFolders(), store.getConnectionBindings()], before)
  assert.deepEqual(store.getSettings(), {})
})

test('folders are listed by label, revoked ones only when asked for', () => {
  using file = configFile()
  const store = createConfigStore(file)
  for (const label of ['Beta', 'alpha', 'gone']) store.upsertHostFolder({ id: label, label, hostPath: '/x' })
  store.revokeHostFolder('gone')
  const labels = (options?: { grantedOnly: boolean }) =>
    store.listHostFolders(options).map(({ label }) => label)
  // A comparison by character code would put 'Beta' before 'alpha'; the store sorts by locale.
  assert.deepEqual(labels({ grantedOnly: true }), ['alpha', 'Beta'])
  assert.deepEqual(labels(), ['alpha', 'Beta', 'gone'])
})
