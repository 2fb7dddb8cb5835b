/*
 * Checks on real temporary folders that the settings store keeps a valid limit, refuses one too
 * large and recovers from damaged files.
 */
import assert from 'node:assert/strict'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../testing/recoverable-app.ts'
import { createRecoverySettingsStore } from './recovery-settings.ts'

test('a saved limit is loaded again, and a damaged file is set aside for the default', (t) => {
  // The three cases are broken JSON, a version other than 2, and a limit of 5 bytes, far below the
  // minimum.
  for (const damage of ['{', '{"version":1,"limitBytes":4294967296}', '{"version":2,"limitBytes":5}']) {
    const folder = temporaryFolder(t)
    const store = createRecoverySettingsStore({ file: join(folder, 'settings.json') })
    store.saveLimit(2 ** 50)
    assert.throws(() => store.saveLimit(2 ** 50 + 1), /between 1 GiB and 1 PiB/)
    assert.deepEqual(store.load(), { limitBytes: 2 ** 50 })
    writeFileSync(store.file, damage)
    assert.deepEqual(store.load(), { limitBytes: 2 ** 31 })
    assert.match(readdirSync(folder).join(), /^settings\.json,settings\.json\.invalid-\d+$/)
  }
})
