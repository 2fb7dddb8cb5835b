/*
 * Feeds hand-made process lists and environments to the two functions that need no Windows, so the
 * choice of victims and the path checks can be tested on any platform.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { trustedSystemToolPath, windowsDescendants } from './windows-processes.ts'

const listed = (ProcessId: number, ParentProcessId: number, Started?: number) => ({
  ProcessId,
  ParentProcessId,
  Started,
})

test('only what the main process really started is ended, the deepest first', () => {
  const inventory = [
    listed(10, 1, 100),
    listed(11, 10, 110),
    listed(12, 10, 120),
    listed(13, 11, 130),
    listed(14, 13, 140),
    // Older than its parent: the number belonged to another process before.
    listed(20, 10, 50),
    listed(21, 20, 200),
    listed(22, 10),
    listed(99, 10, 150),
    listed(10, 14, 160),
    null,
    listed(0, 10, 170),
  ]
  // Process 14 is at depth 3, 13 at depth 2, and 12 and 11 share depth 1, where the higher number
  // goes first. 21 is missing because its parent 20 was skipped, 22 has no start time, and 99 is
  // passed as the own process.
  assert.deepEqual(windowsDescendants(10, inventory, 99), [14, 13, 12, 11])
  // A root without a start time gives nothing to compare ages with, so even 23 is left out.
  assert.deepEqual(windowsDescendants(22, [listed(22, 1), listed(23, 22, 5)], 99), [])
})

test('a system tool is taken from the system folder or not at all', () => {
  assert.equal(
    trustedSystemToolPath('taskkill.exe', { SystemRoot: 'C:\\Windows' }),
    'C:\\Windows\\System32\\taskkill.exe',
  )
  for (const [tool, root] of [
    ['taskkill.exe', ''],
    ['taskkill.exe', 'Windows'],
    ['..\\x.exe', 'C:\\Windows'],
  ]) {
    assert.throws(() => trustedSystemToolPath(tool!, { WINDIR: root }), { code: 'PLATFORM_UNSUPPORTED' })
  }
})
