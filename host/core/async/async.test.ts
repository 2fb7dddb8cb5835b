/*
 * Checks what the async helpers promise when something fails: order, sharing, deadlines and
 * clean-up. Most promises are settled by hand, so little depends on timing.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { runCleanUps } from './clean-up.ts'
import { runWithDeadline } from './deadline.ts'
import { SerialQueue } from './serial-queue.ts'
import { SingleFlight } from './single-flight.ts'

test('a queue keeps its order through a failure', async () => {
  const queue = new SerialQueue()
  const first = Promise.withResolvers<void>()
  const failed = queue.run(() => first.promise)
  const second = queue.run(() => queue.pending)
  // Both count at once, though neither operation has started.
  assert.equal(queue.pending, 2)
  first.reject(new Error('first'))
  await assert.rejects(failed, /first/)
  // The second operation saw only itself, so the failed one had left the count before it began.
  assert.equal(await second, 1)
  assert.equal(queue.pending, 0)
})

test('simultaneous callers share one run, and a later caller gets a new one, also after a failure', async () => {
  const flight = new SingleFlight<number>()
  let runs = 0
  // A second run would have given 2 to one caller.
  assert.deepEqual(await Promise.all([flight.run(() => ++runs), flight.run(() => ++runs)]), [1, 1])
  // This task throws synchronously, which must still become a rejection and free the flight.
  await assert.rejects(flight.run(() => assert.fail('at once')))
  assert.equal(await flight.run(() => ++runs), 2)
})

test('a missed deadline aborts its task and fails with its own error', async () => {
  // The deadline's timer doesn't keep the process alive, so this one does until the test ends.
  using _alive = setInterval(() => {}, 1000)
  const late = new Error('late')
  let reason: unknown
  const task = (signal: AbortSignal) =>
    new Promise((_, reject) => {
      signal.onabort = () => {
        reason = signal.reason
        reject(new Error('aborted'))
      }
    })
  // The task also rejects when aborted, but the deadline's error has to win.
  await assert.rejects(runWithDeadline(task, { ms: 1, error: () => late }), late)
  assert.equal(reason, late)
})

test('every clean-up runs, and no failure is lost', async () => {
  const fails = (message: string) => () => Promise.reject(new Error(message))
  let ran = false
  await assert.rejects(runCleanUps([fails('one'), () => (ran = true)], 'several'), /one/)
  assert.ok(ran)
  await assert.rejects(runCleanUps([fails('one'), fails('two')], 'several'), {
    message: 'several',
    errors: [new Error('one'), new Error('two')],
  })
})
