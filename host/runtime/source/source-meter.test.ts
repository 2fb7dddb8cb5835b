import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { SourceMeter } from './source-meter.ts'

const meterOf = (sizes: number[], tookMs = 0) => {
  const counted: number[] = []
  const run = async () => {
    counted.push(sizes[Math.min(counted.length, sizes.length - 1)]!)
    return { bytes: counted.at(-1)!, tookMs }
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
  stop()
  // At 99, what was written until the writers had ended.
  assert.deepEqual(ended, [95])
  await assert.rejects(meter.requireRoomFor(2, 1), /quota exceeded \(99 of 50 bytes\)/)
  await meter.requireRoomFor(1, 1)
})

test('a source that takes long to count is counted rarely', async () => {
  const { meter, counted } = meterOf([10], 60_000)
  for (const bytes of [1, 2, 3]) await meter.requireRoomFor(bytes, 0)
  await meter.recent()
  assert.equal(counted.length, 1)
})
