/*
 * Drives `CheckSchedule` on mocked timers through its first check, growing retry pauses, recovery
 * and stop.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CheckSchedule } from './check-schedule.ts'

test('checks come after 30 seconds, then every six hours, and sooner while they fail', ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  let checks = 0
  const schedule = new CheckSchedule(() => checks++)
  function expectCheckAfter(minutes: number): void {
    const before = checks
    // Pauses vary from 0.9 to 1.1 of their nominal length, so nothing may run by 0.89 and one
    // check must have run by 1.11.
    mock.timers.tick(minutes * 60_000 * 0.89)
    assert.equal(checks, before)
    mock.timers.tick(minutes * 60_000 * 0.22)
    assert.equal(checks, before + 1)
  }
  schedule.start()
  expectCheckAfter(0.5)
  for (const minutes of [2, 4, 8, 16, 32, 64, 128, 256, 256]) {
    schedule.failed()
    expectCheckAfter(minutes)
  }
  schedule.succeeded()
  expectCheckAfter(360)
  schedule.failed()
  expectCheckAfter(2)

  // A failure reported after `stop` must not set a new timer.
  const before = checks
  schedule.stop()
  schedule.failed()
  mock.timers.runAll()
  assert.equal(checks, before)
})
