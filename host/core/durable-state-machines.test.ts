/*
 * Runs both functions against the real tables: a repeated or listed step must return the state to
 * store, and a refused one must throw exactly the message given. Membership is checked apart, with
 * a state that belongs to another machine and with values that are not strings.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { advanceDurableState, isDurableState } from './durable-state-machines.ts'

test('a job may repeat its step or take the next, and nothing else', () => {
  assert.equal(advanceDurableState('bootstrap', 'completed', 'completed'), 'completed')
  assert.equal(advanceDurableState('generationTransition', 'baseline-pinned', 'rolled-back'), 'rolled-back')
  // The last two rows use names that plain objects inherit, so a lookup that also searched the
  // prototype would take them for known.
  const refused = [
    ['bootstrap', 'completed', 'failed', 'Invalid bootstrap transition: completed -> failed'],
    [
      'approvalTransfer',
      'shape-queued',
      'completed',
      'Invalid approvalTransfer transition: shape-queued -> completed',
    ],
    [
      'generationTransition',
      'published',
      'rolled-back',
      'Invalid generationTransition transition: published -> rolled-back',
    ],
    ['bootstrap', 'constructor', 'failed', 'Unknown bootstrap state: constructor'],
    ['toString', 'name', 'name', 'Unknown durable state machine: toString'],
  ] as const
  for (const [machine, from, to, message] of refused) {
    assert.throws(() => advanceDurableState(machine as 'bootstrap', from, to as 'failed'), { message })
  }
})

test('a stored state counts only in its own machine', () => {
  assert(isDurableState('membershipEpoch', 'awaiting-acks'))
  for (const state of ['shape-queued', 1, undefined]) assert(!isDurableState('bootstrap', state))
})
