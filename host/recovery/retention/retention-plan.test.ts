/*
 * Checks which points retention deletes and which tier the survivors belong to. Most cases use
 * fixed dates around day, week and year boundaries, where a wrong period key would show.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { expiredPointIds, isoWeekKey, recoveryPointTier } from './retention-plan.ts'

const point = (createdAt: string, kind = 'automatic') => ({ id: createdAt.slice(0, 13), kind, createdAt })

/** What is left of one point a day at noon, newest first, with retention after each. */
function afterDays(firstDay: string, days: number) {
  let points: ReturnType<typeof point>[] = []
  for (let day = 0; day < days; day++) {
    // Adding at the front keeps the list newest first. Retention runs after every day, so the
    // result shows what repeated pruning leaves, not one plan over the full history.
    points.unshift(point(new Date(Date.parse(`${firstDay}T12:00Z`) + day * 86_400_000).toISOString()))
    const expired = expiredPointIds('automatic', points)
    points = points.filter(({ id }) => !expired.includes(id))
  }
  return points
}

test('beyond two weeks of days, each week keeps its newest point', () => {
  // The days kept are 21 to 8 December. 7 December is a Monday whose later days are all kept as
  // daily, so it stands for its week; the others are Sundays.
  const older = afterDays('2026-10-23', 60).slice(14)
  assert.deepEqual(
    older.map(({ id }) => id.slice(5, 10)),
    ['12-07', '12-06', '11-29', '11-22', '11-15', '11-08', '11-01', '10-25'],
  )
})

test('400 daily points leave 34', () => {
  const points = afterDays('2026-10-23', 400)
  const tiers = Object.groupBy(points, (one) => recoveryPointTier(one, points)!)
  assert.deepEqual(
    [points.length, tiers.daily?.length, tiers.weekly?.length, tiers.monthly?.length],
    [34, 14, 8, 12],
  )
})

test('the earlier point of a UTC day goes, and is no weekly point either', () => {
  // Half past midnight at +02:00 is 22:30 UTC on 1 March, so both points share a day.
  const points = [point('2026-03-02T00:30:00+02:00'), point('2026-03-01T08:00:00Z')]
  assert.deepEqual(expiredPointIds('automatic', points), ['2026-03-01T08'])
})

test('five safety points stay, and every manual one', () => {
  const week = (kind: string) => [7, 6, 5, 4, 3, 2, 1].map((day) => point(`2026-03-0${day}T08:00:00Z`, kind))
  const points = [...week('manual'), ...week('pre-destructive')]
  assert.deepEqual(expiredPointIds('pre-destructive', points), ['2026-03-02T08', '2026-03-01T08'])
  assert.deepEqual([expiredPointIds('manual', points), expiredPointIds('automatic', points)], [[], []])
})

test('a week belongs to the year of its Thursday', () => {
  // The Thursdays of these weeks are 31 December 2020, 2 January 2025 and 1 January 2026.
  const weeks = ['2021-01-03', '2024-12-30', '2026-01-01T23:59Z'].map((day) => isoWeekKey(Date.parse(day)))
  assert.deepEqual(weeks, ['2020-W53', '2025-W01', '2026-W01'])
})
