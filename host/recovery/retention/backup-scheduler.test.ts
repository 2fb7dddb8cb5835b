/*
 * Tests the scheduler on a clock and a timer held by the test, so that no real time passes and
 * delays can be compared exactly. `startSchedule` turns ages in hours into a list of backups, and
 * `next` moves the clock to the planned run and fires the stored callback by hand.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createStateBackupScheduler, type StateBackupSchedulerOptions } from './backup-scheduler.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const START = Date.UTC(2026, 6, 1)

/**
 * Ages count back from `START`, so a negative one lies in the future. The list stays the same even
 * after a backup succeeds.
 */
function startSchedule(hoursAgo: number[], options: Partial<StateBackupSchedulerOptions> = {}) {
  const points = hoursAgo.map((hours) => ({ createdAt: new Date(START - hours * HOUR).toISOString() }))
  let now = START
  let fire = () => {}
  const schedule = createStateBackupScheduler({
    backupService: { status: async () => ({ points }) },
    createAutomaticBackup: async () => ({ created: true }),
    nowMs: () => now,
    // The assignment both keeps the callback for `next` and returns it as the timer handle.
    setTimer: (run) => (fire = run),
    clearTimer: () => {},
    ...options,
  })
  schedule.start()
  return {
    schedule,
    /** Lets the time pass until the timer fires, and gives that check's result. */
    next() {
      now = schedule.status().nextRunAt!
      fire()
      assert.ok(schedule.status().running)
      // The callback has already begun a check, so `runNow` joins that one and gives its result.
      return schedule.runNow()
    },
  }
}

test('a backup is due a day after the newest one, whatever lies in the future', async () => {
  // The point 500 hours ahead is ignored. At the first check, a minute after the start, the other
  // is 23 hours and 1 minute old, which leaves 59 minutes. The last check finds nothing new in the
  // list, so its full day comes from the completed backup that the scheduler remembers.
  const { next, schedule } = startSchedule([-500, 23])
  assert.equal(schedule.status().nextRunAt, START + MINUTE)
  assert.deepEqual(await next(), { due: false, nextInMs: 59 * MINUTE })
  assert.partialDeepStrictEqual(await next(), { deferred: false, nextInMs: 24 * HOUR })
  assert.deepEqual(await schedule.runNow(), { due: false, nextInMs: 24 * HOUR })
})

test('on a computer that sleeps, when timers stand still, the day is over in time', async () => {
  const delays: number[] = []
  // With 23 hours to go, the timer is set for only 2, while `nextRunAt` still shows the whole
  // wait.
  const { schedule } = startSchedule([1], { setTimer: (_, delayMs) => delays.push(delayMs) })
  await schedule.runNow()
  assert.deepEqual(delays, [MINUTE, 2 * HOUR])
  assert.equal(schedule.status().nextRunAt, START + 23 * HOUR)
})

test('it waits for the app, the agent and the person; after three days no longer for idleness', async () => {
  const yes = () => true
  // An age of 25 hours is due but not overdue, and 72 is overdue. An idle time of 300 seconds just
  // meets the threshold and 299 misses it; a reader that throws counts as no idle time.
  const cases: [number, Partial<StateBackupSchedulerOptions>, string[] | undefined][] = [
    [25, { getIdleSeconds: async () => 300 }, undefined],
    [25, { getIdleSeconds: () => 299, isRuntimeBusy: yes }, ['runtime', 'host-active']],
    [25, { getIdleSeconds: () => assert.fail('no display') }, ['host-active']],
    [25, { hasActiveCommands: yes, isWindowInUse: yes }, ['workspace-commands', 'window-in-use']],
    [72, { getIdleSeconds: () => 0 }, undefined],
    [72, { getIdleSeconds: () => 0, isAssistantStreaming: yes }, ['assistant']],
  ]
  for (const [hoursAgo, options, reasons] of cases) {
    const expected = reasons ? { reasons, nextInMs: 5 * MINUTE } : { deferred: false }
    assert.partialDeepStrictEqual(await startSchedule([hoursAgo], options).next(), expected)
  }
})

test('failures and deferrals back off, and a success starts the delays anew', async () => {
  // The deferral takes a step of the back-off just as a failure does, hence 15, 30, 60 and 120
  // minutes, where the delay stays capped. Only the five failures reach `onError`.
  const outcomes = ['fails', 'deferred', 'fails', 'fails', 'fails', 'works', 'fails']
  const errors: unknown[] = []
  const { next } = startSchedule([], {
    async createAutomaticBackup() {
      const outcome = outcomes.shift()
      if (outcome === 'fails') throw new Error('full')
      return { deferred: outcome === 'deferred' }
    },
    onError: (error) => errors.push(error),
  })
  const minutes: number[] = []
  while (outcomes.length > 0) minutes.push((await next()).nextInMs / MINUTE)
  assert.deepEqual([minutes, errors.length], [[15, 30, 60, 120, 120, 24 * 60, 15], 5])
})

test('a check that ends after the stop arms nothing', async () => {
  const { next, schedule } = startSchedule([])
  // `next` returns while the check is still pending, so the stop falls in the middle of it.
  const checking = next()
  schedule.stop()
  await checking
  assert.partialDeepStrictEqual(schedule.status(), { stopped: true, nextRunAt: null })
})
