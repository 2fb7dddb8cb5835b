import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withDeadline } from './deadline.ts'

test('the first of result, failure and deadline counts', async () => {
  assert.equal(await withDeadline(Promise.resolve(1), 1000, 'Boot'), 1)
  await assert.rejects(withDeadline(Promise.reject(new Error('no')), 1000, 'Boot'), /^Error: no$/)
  // The deadline alone must not keep the process running, so something else has to here.
  const alive = setInterval(() => {}, 1000)
  await assert.rejects(withDeadline(new Promise(() => {}), 5, 'Boot', 'BOOT_TIMEOUT'), {
    code: 'BOOT_TIMEOUT',
    message: 'Boot timed out after 5ms',
  })
  clearInterval(alive)
})
