/*
 * Checks the coordinator's turn-taking, its sharing of a running pass and its timer, with 70
 * workspaces and a mocked clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { RemovalCoordinator } from './removal-coordinator.ts'

const workspaces = Array.from({ length: 70 }, (_, index) => ({ workspaceId: String(index).padStart(2, '0') }))

test('passes of 32 go round all workspaces, and a failure stops none', async () => {
  const visited: number[] = []
  const coordinator = new RemovalCoordinator({
    // Handed over in reverse, so the expected order holds just when the coordinator sorts the
    // records itself.
    records: () => workspaces.toReversed(),
    async processRecord({ workspaceId }) {
      visited.push(Number(workspaceId))
      // The code doesn't have the form of a Connect code, so the result must carry the fallback
      // code instead.
      if (workspaceId === '03') throw Object.assign(new Error(), { code: 'not a code' })
    },
  })
  const [first, shared] = await Promise.all([coordinator.run(), coordinator.run()])
  assert.equal(first, shared)
  assert.deepEqual(first, {
    processed: 31,
    failed: 1,
    failures: [{ workspaceId: '03', code: 'REMOVAL_CONTROL_RETRY_REQUIRED' }],
  })
  await coordinator.run()
  await coordinator.run()
  // Three passes of 32 make 96 visits: 0 to 31, 32 to 63, then 64 to 69 followed by 0 to 25.
  assert.deepEqual(
    visited,
    Array.from({ length: 96 }, (_, index) => index % 70),
  )
})

test('it runs by itself until it is disposed, and an unreadable registry is only a result', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] })
  const records = t.mock.fn((): typeof workspaces => assert.fail('unreadable'))
  const coordinator = new RemovalCoordinator({ records, processRecord: async () => {} })
  coordinator.start()
  t.mock.timers.tick(30_000)
  assert.equal(records.mock.callCount(), 1)
  // Joins the pass that the timer began, which is still running, so the call count stays at 1 to
  // the end.
  assert.deepEqual((await coordinator.run()).failures, [{ code: 'REMOVAL_SCAN_UNAVAILABLE' }])
  await coordinator.dispose()
  t.mock.timers.tick(30_000)
  await coordinator.run()
  assert.equal(records.mock.callCount(), 1)
})
