/*
 * Works out which Recovery points a retention run deletes, without touching any storage. Automatic
 * points are thinned by day, then week, then month, each tier choosing from what the finer ones
 * left; other kinds are limited by a plain count. Periods are reckoned in UTC, so the result
 * doesn't depend on the computer's time zone.
 */
import type { RecoveryTier } from '../../core/records/recovery-records.ts'
import { ensure, isTime } from '../stored-values.ts'

export type TierCounts = Record<RecoveryTier, number>

export const RECOVERY_TIER_COUNTS: TierCounts = Object.freeze({ daily: 14, weekly: 8, monthly: 12 })
export const PRE_DESTRUCTIVE_KEEP = 5

const MAX_TIER_COUNT = 10_000
const DAY_MS = 86_400_000

interface DatedPoint {
  id: string
  kind: string
  createdAt: string
}

interface TimedPoint {
  id: string
  time: number
}

type PeriodKey = (time: number) => string

export const utcDayKey: PeriodKey = (time) => new Date(time).toISOString().slice(0, 10)
export const utcMonthKey: PeriodKey = (time) => new Date(time).toISOString().slice(0, 7)

/** A week belongs to the year of its Thursday. */
export const isoWeekKey: PeriodKey = (time) => {
  // Sunday is 0 in `getUTCDay`, so the shift gives Monday 0 and Sunday 6.
  const daysSinceMonday = (new Date(time).getUTCDay() + 6) % 7
  const thursday = new Date(time + (3 - daysSinceMonday) * DAY_MS)
  const year = thursday.getUTCFullYear()
  // For Monday 30 December 2024 the Thursday is 2 January 2025, one day into the year, which gives
  // week 1. For Sunday 3 January 2021 it is 31 December 2020, 365 days in, which gives 52 + 1 =
  // 53.
  const week = Math.floor((thursday.getTime() - Date.UTC(year, 0, 1)) / (7 * DAY_MS)) + 1
  return `${year}-W${String(week).padStart(2, '0')}`
}

/**
 * The order is finest first, and `planRecoveryRetention` relies on it.
 */
const TIERS: readonly [RecoveryTier, PeriodKey][] = [
  ['daily', utcDayKey],
  ['weekly', isoWeekKey],
  ['monthly', utcMonthKey],
]

function recoveryPointTime({ createdAt }: DatedPoint): number {
  ensure(isTime(createdAt), 'Recovery point timestamp is invalid')
  return Date.parse(createdAt)
}

function automaticNewestFirst(points: readonly DatedPoint[]): TimedPoint[] {
  return points
    .filter(({ kind }) => kind === 'automatic')
    .map((point) => ({ id: point.id, time: recoveryPointTime(point) }))
    .sort((a, b) => b.time - a.time)
}

/** The first point of each of the first `count` periods, by period. */
function newestPerPeriod(points: readonly TimedPoint[], keyOf: PeriodKey, count: number) {
  const taken = new Map<string, string>()
  for (const { id, time } of points) {
    // Tested before adding, so a count of 0 keeps nothing.
    if (taken.size === count) break
    if (!taken.has(keyOf(time))) taken.set(keyOf(time), id)
  }
  return taken
}

/** Which automatic points stay. Each tier chooses among the points whose periods no finer tier has kept. */
export function planRecoveryRetention(points: readonly DatedPoint[], tiers = RECOVERY_TIER_COUNTS) {
  for (const [tier] of TIERS) {
    const count = tiers[tier]
    ensure(
      Number.isInteger(count) && count >= 0 && count <= MAX_TIER_COUNT,
      `Recovery ${tier} retention is invalid`,
    )
  }
  const automatic = automaticNewestFirst(points)
  const keepIds = new Set<string>()
  let candidates = automatic
  for (const [tier, keyOf] of TIERS) {
    const kept = newestPerPeriod(candidates, keyOf, tiers[tier])
    for (const id of kept.values()) keepIds.add(id)
    // The whole period is dropped, not just the point kept for it. Otherwise the earlier of two
    // points from one day could stay on as that week's point.
    candidates = candidates.filter(({ time }) => !kept.has(keyOf(time)))
  }
  return { keepIds, deleteIds: new Set(automatic.map(({ id }) => id)).difference(keepIds), tiers }
}

/**
 * Suits a list that retention has already thinned: an automatic point that is neither daily nor
 * weekly is called monthly without a further check.
 */
export function recoveryPointTier(
  point: DatedPoint,
  points: readonly DatedPoint[],
): RecoveryTier | undefined {
  if (point.kind !== 'automatic') return undefined
  const automatic = automaticNewestFirst(points)
  const daily = new Set(newestPerPeriod(automatic, utcDayKey, RECOVERY_TIER_COUNTS.daily).values())
  if (daily.has(point.id)) return 'daily'
  const older = automatic.filter(({ id }) => !daily.has(id))
  const weekly = new Set(newestPerPeriod(older, isoWeekKey, RECOVERY_TIER_COUNTS.weekly).values())
  return weekly.has(point.id) ? 'weekly' : 'monthly'
}

/** The points that a new point of this kind pushes out. `points` are newest first. */
export function expiredPointIds(
  kind: string,
  points: readonly DatedPoint[],
  keptCounts: Readonly<Record<string, number>> = {},
): string[] {
  // Automatic points follow the tiers and ignore `keptCounts`.
  if (kind === 'automatic') return [...planRecoveryRetention(points).deleteIds]
  // A given count wins over the defaults. Without one, slicing from infinity yields an empty list,
  // so no manual point expires, while other kinds keep their first five.
  const count = keptCounts[kind] ?? (kind === 'manual' ? Number.POSITIVE_INFINITY : PRE_DESTRUCTIVE_KEEP)
  return points
    .filter((point) => point.kind === kind)
    .slice(count)
    .map(({ id }) => id)
}
