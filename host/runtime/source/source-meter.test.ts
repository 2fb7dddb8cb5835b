/*
 * Feeds the meter a scripted row of sizes instead of a real folder, with a limit of 50 bytes and
 * counts about a millisecond apart. The tests follow how each count becomes the baseline for the
 * next, when growth ends the writers, and how long the meter pauses.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { pauseAfter, SourceMeter } from './source-meter.ts'

const meterOf = (sizes: number[], tookMs = 0) => {
  const counted: number[] = []
  const run = async (_operation: string, _folder: string, enough = Number.POSITIVE_INFINITY) => {
    const size = sizes[Math.min(counted.length, sizes.length - 1)]!
    // Like a count that breaks off once it is past `enough`: a size of 95 with `enough` 90 gives
    // 91, and isn't whole. The last size repeats without end.
    counted.push(Math.min(size, enough + 1))
    return { bytes: counted.at(-1)!, isWhole: size <= enough, tookMs }
  }
  const meter = new SourceMeter({ sourceWork: { run } as never, quotaBytes: 50, intervalMs: 1 })
  meter.follow('/source')
  return { meter, counted }
}

test('beyond its limit a source may stay and shrink, and only its growth ends who writes', async () => {
  const { meter, counted } = meterOf([100, 90, 95, 99, 98])
  const ended: number[] = []
  const stop = meter.watch(() => ended.push(counted.at(-1)!))
  await until('all to be counted', () => counted.length > 5)
  // 100 is only a baseline and 90 is smaller, so the third count stops at 91 and ends the writers.
  // The next has no baseline, so 99 ends nobody.
  stop()
  // At 99, what was written until the writers had ended.
  assert.deepEqual(ended, [91])
  // The source now takes 98, and 98 - 1 + 2 = 99. A file no larger than the one it replaces passes
  // without a count.
  await assert.rejects(meter.requireRoomFor(2, 1), /quota exceeded \(99 of 50 bytes\)/)
  await meter.requireRoomFor(1, 1)
})

test('growth beyond the limit is not counted to its end, and ends only those who write then', async () => {
  const { meter, counted } = meterOf([10, 900])
  const ended: number[] = []
  const stop = meter.watch(() => ended.push(counted.at(-1)!))
  await until('more counts', () => counted.length > 6)
  stop()
  // The first 900 is counted whole because the cut-off 51 is no baseline; the second equals it, so
  // nothing has grown.
  assert.deepEqual([counted.slice(0, 4), ended], [[10, 51, 900, 900], [51]])
})

test('a source that takes long to count is counted rarely', async () => {
  const { meter, counted } = meterOf([10], 60_000)
  for (const bytes of [1, 2, 3]) await meter.requireRoomFor(bytes, 0)
  await meter.recent()
  assert.equal(counted.length, 1)
})

test('the next count takes one percent of a core, or comes soon for a source near its limit', () => {
  const limits = { quotaBytes: 1000, intervalMs: 2000 }
  // With 0.01 bytes per ms, a pause of 2000 / 0.01 = 200,000 ms could add 2000 bytes, beyond 90
  // percent of the limit, so 30,000 applies. At 9000 bytes without growth, a tenth of a core gives
  // 20,000 / 0.1 = 200,000.
  const cases: [bytes: number, grownPerMs: number, tookMs: number, pause: number][] = [
    [100, 0, 1, 2000],
    [100, 0, 2000, 200_000],
    [100, 0.001, 2000, 200_000],
    [100, 0.01, 2000, 30_000],
    [100, Number.POSITIVE_INFINITY, 2000, 30_000],
    [600, 0, 2000, 200_000],
    [950, 0, 2000, 30_000],
    [950, 0, 100, 10_000],
    [9000, 0, 20_000, 200_000],
    [9000, 1, 20_000, 30_000],
  ]
  for (const [bytes, grownPerMs, tookMs, pause] of cases) {
    assert.equal(pauseAfter({ bytes, grownPerMs, tookMs }, limits), pause)
  }
})
