/*
 * Turns each entry of `checks` into a test of its own, which passes when the check returns no
 * findings and otherwise shows them, one per line, in the failure.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checks } from '../scripts/checks/checks.ts'

for (const [name, check] of Object.entries(checks)) {
  test(name, async () => assert.equal((await check()).join('\n'), ''))
}
