/*
 * Pins the wire limits and checks how `withDeadline` ends a task: by its result, its failure, the
 * deadline or an invalid limit. The tests use real timers, of 5 ms where the deadline has to pass.
 */
import assert from 'node:assert/strict'
import { getEventListeners } from 'node:events'
import { test } from 'node:test'
import { SYNC_WIRE_LIMITS, withDeadline } from './wire.mts'

test('no limit of what travels has changed: older devices refuse whatever exceeds theirs', () => {
  assert.deepEqual(SYNC_WIRE_LIMITS, {
    logicalPayloadBytes: 1_048_576,
    batchOperations: 500,
    encryptedEnvelopeBytes: 2_097_152,
    httpRequestBytes: 3_145_728,
    mailboxItemBytes: 2_097_152,
    mailboxPageBytes: 3_145_728,
    httpResponseBytes: 5_242_880,
    mailboxPageItems: 500,
  })
})

test('a task ends with its own result or failure, and leaves nothing behind', async () => {
  const outer = new AbortController()
  assert.equal(await withDeadline(() => 'done', 5_000, 'Read', outer.signal), 'done')
  // Thrown synchronously, it must still arrive as a rejection, and as the same error.
  const failure = new Error('broken')
  const task = () => {
    throw failure
  }
  await assert.rejects(withDeadline(task, 5_000, 'Read', outer.signal), failure)
  assert.equal(getEventListeners(outer.signal, 'abort').length, 0)
  // This counts the timers of the whole process. One left over would keep it alive for up to five
  // seconds.
  assert.deepEqual(
    process.getActiveResourcesInfo().filter((resource) => resource === 'Timeout'),
    [],
  )
})

test('a task that answers its abort late or never still fails with the deadline', async () => {
  // Rejects at the very moment of the abort, so it competes with the deadline's own error and must
  // lose.
  const late = (signal: AbortSignal) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('mine'))))
  for (const answer of [late, () => new Promise(() => {})]) {
    let inner: AbortSignal | undefined
    const expired = { code: 'SYNC_DEADLINE', message: 'File stream open timed out after 5ms' }
    const call = withDeadline(
      (signal) => {
        inner = signal
        return answer(signal)
      },
      5,
      'File stream open',
    )
    await assert.rejects(call, expired)
    // The task's signal carries the deadline error as its reason, so the task can tell why it was
    // stopped.
    assert.equal(inner?.reason.code, expired.code)
  }
})

test('the outer signal reaches the task, and only the task ends the call', async () => {
  const reason = new Error('closed')
  // The signal is aborted before the call. The task runs all the same, and what it returns is the
  // result.
  const given = await withDeadline((signal) => signal.reason, 5_000, 'Read', AbortSignal.abort(reason))
  assert.equal(given, reason)
})

test('a limit that is none fails before the task runs', async () => {
  for (const limit of [0, -1, 1.5]) {
    await assert.rejects(
      withDeadline(() => assert.fail('the task ran'), limit, 'Read'),
      {
        message: 'Deadline is invalid',
      },
    )
  }
})
