/*
 * Turns recovery records into the words and the tone that the window shows. The functions only
 * read their arguments, the clock and the locale, and take their sentences from the text tables.
 * Status, points and progress each have their own functions, which share the helpers for sizes and
 * times.
 */
import type {
  RecoveryPointView,
  RecoveryProgress,
  RecoveryStatus,
} from '../../host/core/records/recovery-records.ts'
import { pointTexts, protectionTexts, recoveryTexts } from './texts.ts'

const IMPORTED = 'imported-archive'

/**
 * Steps are 1024 and GB is the largest unit, so 1536 gives '1.5 KB' and 2^50 gives '1048576.0 GB'.
 */
export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes)) return 'unknown'
  if (bytes < 1024) return `${bytes} B`
  const power = bytes < 1024 ** 2 ? 1 : bytes < 1024 ** 3 ? 2 : 3
  return `${(bytes / 1024 ** power).toFixed(1)} ${['KB', 'MB', 'GB'][power - 1]}`
}

export const localDateTime = (time: string) => new Date(time).toLocaleString()

export function relativeDayTime(time: string, now = new Date()): string {
  const date = new Date(time)
  // Compares calendar days, not elapsed hours: at 00:30, a time of 23:00 counts as yesterday. The
  // Date constructor rolls day 0 back into the month before.
  const isDaysAgo = (days: number) =>
    date.toDateString() === new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).toDateString()
  const clock = () => date.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
  if (isDaysAgo(0)) return protectionTexts.today(clock())
  return isDaysAgo(1) ? protectionTexts.yesterday(clock()) : localDateTime(time)
}

/**
 * Only active protection with a past success and no recorded failure is 'ok'; a new setup without
 * points is still 'warn'.
 */
export function protectionTone(status: RecoveryStatus): 'ok' | 'warn' | 'err' {
  if (!status.available) return 'err'
  const { state, lastSuccessfulAt, lastFailure } = status.protection
  return state === 'active' && lastSuccessfulAt && !lastFailure ? 'ok' : 'warn'
}

export function recoveryProtectionText(status: RecoveryStatus, now?: Date): string {
  if (!status.available) {
    // The sentence adds its own stop, so 'It broke. ' is cut to 'It broke'. An empty error also
    // falls back to the standard reason.
    return protectionTexts.unavailable((status.error || protectionTexts.noReason).replace(/[.\s]+$/, ''))
  }
  const { protection, storage } = status
  if (protection.state === 'paused') {
    // Disk space is tested before the limit, since a higher limit would not free any space on a
    // full device.
    if (!storage.hostFreeSpaceSafe) return protectionTexts.diskFull
    return storage.withinLimit ? protectionTexts.paused : protectionTexts.overLimit
  }
  const last = protection.lastSuccessfulAt
  return last ? protectionTexts.last(relativeDayTime(last, now)) : protectionTexts.none
}

export function recoveryFailureText(status: RecoveryStatus, now?: Date): string | null {
  const failure = status.available ? status.protection.lastFailure : null
  return failure && protectionTexts.failed(relativeDayTime(failure.at, now), failure.reason)
}

/**
 * Order decides: damage hides the other names unless the point is merely newer, and automatic
 * points return null. An unlisted reason is itself shown as the title.
 */
export function recoveryPointTitle({ damaged, newer, kind, reason }: RecoveryPointView): string | null {
  const { titles } = pointTexts
  if (damaged && !newer) return titles.damaged
  if (kind === 'automatic') return null
  if (kind === 'pre-destructive') return titles.safety
  if (reason === IMPORTED) return titles.imported
  return reason && reason !== 'user-requested' ? reason : titles.plain
}

/**
 * An import is labelled so whatever its kind, and 'pre-destructive' counts as automatic.
 */
function kindLabel({ kind, reason }: RecoveryPointView): string | null {
  const { kinds } = pointTexts
  if (reason === IMPORTED) return kinds.imported
  if (kind === 'unknown') return null
  return kind === 'manual' ? kinds.manual : kinds.automatic
}

export function recoveryPointDetails(point: RecoveryPointView): string {
  const tier = point.tier && pointTexts.tiers[point.tier]
  return [localDateTime(point.createdAt), kindLabel(point), tier].filter(Boolean).join(' · ')
}

/** What to ask before exporting a point that may lack attached files; null when it has them all. */
export function missingFilesQuestion({ missingFiles }: RecoveryPointView): string | null {
  if (missingFiles === undefined) return pointTexts.exportUnchecked
  return missingFiles === 0
    ? null
    : pointTexts.exportWithout(pointTexts.missingFiles(missingFiles), missingFiles)
}

export function progressText({ operation, completedBytes, totalBytes }: RecoveryProgress): string {
  // A total of null or 0 is left out, and just the completed amount is shown.
  const total = totalBytes ? ` of ${formatBytes(totalBytes)}` : ''
  return `${recoveryTexts.progress[operation]} · ${formatBytes(completedBytes)}${total}…`
}
