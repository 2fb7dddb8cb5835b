/*
 * Checks how the text of a path becomes an absolute guest path, and who may then read or write
 * there. The first test resolves only, so a path of the right shape under a grant root passes
 * without any grant. The second adds the grants and the write flag.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { authorizeGuestPath, resolveGuestPath } from './guest-paths.ts'

const GRANT = `/grants/${'a'.repeat(32)}`
const grant = (mode: 'read' | 'write') => ({ id: '', hostPath: '', guestPath: GRANT, mode })

test('a path leads to the source, the shared modules or a granted folder, or nowhere', () => {
  // A null means that the call has to throw. The "-2" cases show that a root matches only whole or
  // before a slash, and 4097 characters is one over the limit.
  const cases: [given: unknown, resolved: string | null][] = [
    ['@src/App.tsx', '/workspace/src/App.tsx'],
    ['./a/../b/', '/workspace/b'],
    ['/workspace', '/workspace'],
    ['/opt/quorlin/app-sync/store.mjs', '/opt/quorlin/app-sync/store.mjs'],
    [`${GRANT}/x`, `${GRANT}/x`],
    ['../etc/passwd', null],
    ['/workspace-2/x', null],
    ['/opt/quorlin/app-sync-2', null],
    [`${GRANT}b/x`, null],
    ['~/x', null],
    ['a\\b', null],
    ['a\0', null],
    ['@', null],
    ['x'.repeat(4097), null],
    [undefined, null],
  ]
  for (const [given, resolved] of cases) {
    if (resolved === null) assert.throws(() => resolveGuestPath(given), /access denied/, String(given))
    else assert.equal(resolveGuestPath(given), resolved)
  }
  assert.equal(resolveGuestPath('x', { cwd: '/workspace/src' }), '/workspace/src/x')
  // A working folder has to be in normal form already; the trailing slash is refused, not trimmed.
  assert.throws(() => resolveGuestPath('x', { cwd: '/workspace/' }))
})

test('who may write where', () => {
  const path = `${GRANT}/x`
  assert.equal(authorizeGuestPath(path, [grant('read')]).mode, 'read')
  assert.equal(authorizeGuestPath(path, [grant('write')], { write: true }).mode, 'write')
  assert.equal(authorizeGuestPath('x', [], { write: true }).workspace, true)
  assert.throws(() => authorizeGuestPath(path, []))
  assert.throws(() => authorizeGuestPath(path, [grant('read')], { write: true }))
  // The shared modules are readable without a grant, yet a write is refused.
  assert.throws(() => authorizeGuestPath('/opt/quorlin/app-sync/store.mjs', [], { write: true }))
})
