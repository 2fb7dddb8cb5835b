/*
 * Checks the receipts of single origins and the merging of a snapshot into them. The first test
 * feeds one receipt out of order, with repeats. The second shares one map across two merges, so
 * its order matters: the crowd comes last, onto the four origins that the first merge left.
 */
import assert from 'node:assert/strict'
import { hash } from 'node:crypto'
import { test } from 'node:test'
import { validateSnapshotReceipts } from '../snapshot-validator.mts'
import {
  frontierOf,
  mergeReceipts,
  missingRanges,
  type Receipts,
  receive,
  sparseOf,
  withinLimits,
} from './receipts.mts'

test('receipts count each sequence once and close their holes in any order', () => {
  const receipt = { applied: 0, sparse: [] }
  // 3 waits in `sparse`; 1 moves `applied` to 1, and 2 then absorbs 3. 4 takes in the waiting 5
  // likewise.
  const news = [3, 1, 5, 3, 2, 1, 4, 5].map((seq) => receive(receipt, seq))
  assert.deepEqual(news, [true, true, true, false, true, false, true, false])
  assert.deepEqual(receipt, { applied: 5, sparse: [] })
})

test('merged receipts stay within what peers accept, and forget rather than invent', () => {
  // Steps of two leave a hole after each sequence, so none of them is absorbed.
  const odd = (from: number) => Array.from({ length: 2_000 }, (_, index) => from + 2 * index)
  const a = 'a'.repeat(64)
  const b = 'b'.repeat(64)
  const c = 'c'.repeat(64)
  const d = 'd'.repeat(64)
  const receipts: Receipts = new Map([
    [a, { applied: 10, sparse: odd(100) }],
    [b, { applied: 7, sparse: [9] }],
  ])
  mergeReceipts(receipts, {
    frontier: { [a]: 4, [b]: 8, [c]: 2, 'no incarnation': 1 },
    sparseReceipts: { [a]: odd(5_000), [d]: [3] },
  })
  assert.ok(withinLimits(receipts))
  validateSnapshotReceipts(frontierOf(receipts), sparseOf(receipts))
  // `b` takes 8 from the snapshot, and its own 9 then follows on.
  assert.deepEqual(frontierOf(receipts), { [a]: 10, [b]: 9, [c]: 2, [d]: 0 })
  assert.deepEqual(missingRanges(receipts)[d], [{ from: 1, to: 2 }])
  assert.equal(receipts.get(a)?.sparse.at(-1), odd(5_000).at(-1))

  const crowd = Array.from({ length: 256 }, (_, index) => [hash('sha256', `${index}`), 1])
  mergeReceipts(receipts, { frontier: Object.fromEntries(crowd), sparseReceipts: {} })
  assert.ok(withinLimits(receipts))
})
