/*
 * Checks the timetable of the forms, and that the stored brand mark equals the outline traced
 * anew.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { traceBrandMark } from '../testing/trace-brand-mark.ts'
import { brandMark } from './brand-mark.ts'
import { morphStage } from './shapes.ts'

test('the solid holds each form and moves on to the next', () => {
  // A blob rests for 2 s and changes for 1.4 s, the others rest for 6 s, so a round lasts 32.4 s.
  // The last case lies in the second round: 20.9 s is 6.7 s into the sphere, half-way through its
  // change.
  const cases: [seconds: number, from: string, to: string, progress: number][] = [
    [1, 'blob', 'cube', 0],
    [2.7, 'blob', 'cube', 0.5],
    [3.4, 'cube', 'blob', 0],
    [31.7, 'pyramid', 'blob', 0.5],
    [32.4 + 20.9, 'sphere', 'blob', 0.5],
  ]
  for (const [seconds, from, to, progress] of cases) {
    const stage = morphStage(seconds)
    assert.deepEqual(
      [stage.from, stage.to, stage.progress.toFixed(3)],
      [from, to, progress.toFixed(3)],
      `${seconds} s`,
    )
  }
})

test('the mark is the solid’s own outline', () => {
  assert.equal(traceBrandMark(brandMark), brandMark.path)
})
