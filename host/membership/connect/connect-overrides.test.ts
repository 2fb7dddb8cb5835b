/*
 * Checks, with identity files written to a temporary folder, which builds may be pointed at other
 * services.
 */
import assert from 'node:assert/strict'
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { connectOverridesAllowed } from './connect-overrides.ts'

test('an installed build may be pointed at other services only when it names another application', () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-identity-'))
  const allowed = (packaged = true) => connectOverridesAllowed({ packaged, resourcesPath: folder.path })
  // No identity file exists yet: a packaged build is refused, an unpackaged one is allowed.
  assert.deepEqual([allowed(), allowed(false)], [false, true])
  // The trailing space in the third case breaks the id pattern, so it doesn't pass as another
  // application.
  for (const [identity, expected] of [
    ['{"appId":"org.example.fork"}', true],
    ['{"appId":"tech.vesk.quorlin"}', false],
    ['{"appId":"tech.vesk.quorlin "}', false],
    ['{"appId":', false],
  ] as const) {
    writeFileSync(join(folder.path, 'quorlin-identity.json'), identity)
    assert.equal(allowed(), expected, identity)
  }
})
