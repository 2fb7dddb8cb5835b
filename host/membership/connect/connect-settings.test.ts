/*
 * Resolves settings from made-up environments and a real file in a temporary folder, and checks
 * precedence, normalization and refusals.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { DEFAULT_CONNECT_SETTINGS, resolveConnectSettings } from './connect-settings.ts'

const folder = mkdtempSync(join(tmpdir(), 'connect-settings-'))
after(() => rmSync(folder, { recursive: true }))

/**
 * Overwrites the same file on each call, so a case sees just the settings it passes in.
 */
function resolve(env: NodeJS.ProcessEnv, file: unknown, overrides = true) {
  const configFile = join(folder, 'connect-settings.json')
  writeFileSync(configFile, JSON.stringify(file))
  return resolveConnectSettings({ env, configFile, overrides })
}

/**
 * The trailing slash, the capitals and the outer spaces must be gone from the resolved settings.
 */
const FILE = { baseUrl: 'https://file.example/', signingKeyFingerprint: ` ${'AB'.repeat(32)} ` }
const LOOPBACK = { QUORLIN_CONNECT_URL: 'http://127.0.0.1:4000' }

test('the environment comes before the file, and neither counts in the product’s own build', () => {
  assert.equal(resolve(LOOPBACK, FILE, false), DEFAULT_CONNECT_SETTINGS)
  assert.deepEqual(resolve({}, FILE), {
    enabled: true,
    baseUrl: 'https://file.example',
    signingKeyFingerprint: 'ab'.repeat(32),
  })
  assert.equal(resolve(LOOPBACK, FILE).baseUrl, 'http://127.0.0.1:4000')
  // A blank variable still comes before the file, so it switches Connect off although the file
  // names a service.
  assert.equal(resolve({ QUORLIN_CONNECT_URL: ' ' }, FILE).enabled, false)
  assert.equal(resolve({}, {}).enabled, false)
})

test('a setting that could send the token astray fails', () => {
  assert.throws(() => resolve({ QUORLIN_CONNECT_URL: 'http://connect.example' }, {}), /must use HTTPS/)
  // One digit short of a SHA-256 in hex.
  assert.throws(
    () => resolve({ QUORLIN_CONNECT_SIGNING_KEY_SHA256: 'a'.repeat(63) }, FILE),
    /SHA-256 hex fingerprint/,
  )
  // Valid JSON, but an array where an object is expected.
  assert.throws(() => resolve(LOOPBACK, []), /settings file is unreadable/)
})
