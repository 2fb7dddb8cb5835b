/*
 * Checks the recovery texts and the limit parsing through tables of inputs and expected wording.
 * Sample builders supply whole records, and each case overrides just the fields it is about. The
 * clock is passed in where a text depends on the day, so the results do not change with the date
 * of the run.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type {
  RecoveryPointView,
  RecoveryStatus,
  RecoveryStorage,
} from '../../host/core/records/recovery-records.ts'
import { samplePoint, sampleRecovery } from '../testing/sample-recovery.ts'
import {
  missingFilesQuestion,
  progressText,
  protectionTone,
  recoveryPointDetails,
  recoveryPointTitle,
  recoveryProtectionText,
} from './recovery-wording.ts'
import { limitGigabytes, parseLimitBytes } from './storage-limit.ts'

test('the status line says whether the app is protected, and what to do if not', () => {
  // Months count from zero, so this is 1 March 2026, half past midnight. An hour and a half
  // earlier is already yesterday, which catches a count by 24 hours. Days 0 and -1 roll back to 28
  // and 27 February.
  const now = new Date(2026, 2, 1, 0, 30)
  const lastAt = (day: number, hour: number) =>
    sampleRecovery({ points: [samplePoint({ createdAt: new Date(2026, 2, day, hour).toISOString() })] })
  const paused = (storage: Partial<RecoveryStorage>) => {
    const status = lastAt(1, 0)
    status.protection.state = 'paused'
    return { ...status, storage: { ...status.storage, ...storage } }
  }
  // The first error ends in a stop and a space to show that both are cut before the sentence adds
  // its own stop. The first paused case fails both storage checks, so it pins which advice wins.
  const cases: [RecoveryStatus, string, RegExp][] = [
    [{ available: false, error: 'It broke. ' }, 'err', /^Recovery is unavailable — It broke\. Reopen/],
    [{ available: false }, 'err', /status could not be loaded/],
    [paused({ hostFreeSpaceSafe: false, withinLimit: false }), 'warn', /free up device space/],
    [paused({ withinLimit: false }), 'warn', /increase the storage limit/],
    [paused({}), 'warn', /storage must become available/],
    [sampleRecovery(), 'warn', /^No recovery points yet/],
    [lastAt(1, 0), 'ok', /^Last recovery point today at /],
    [lastAt(0, 23), 'ok', /^Last recovery point yesterday at /],
    [lastAt(-1, 23), 'ok', /^Last recovery point .*2026/],
  ]
  for (const [status, tone, text] of cases) {
    assert.equal(protectionTone(status), tone)
    assert.match(recoveryProtectionText(status, now), text)
  }
})

test('a point is named by what it is', () => {
  // A null title means the point gets no name here. The last case keeps its ordinary title despite
  // the damaged text, because newer is set.
  const cases: [Partial<RecoveryPointView>, string | null, string[]][] = [
    [{}, 'Recovery point', ['Manual']],
    [{ reason: 'imported-archive' }, 'Imported recovery point', ['Imported']],
    [{ kind: 'automatic', reason: 'daily', tier: 'weekly' }, null, ['Automatic', 'Weekly']],
    [{ kind: 'pre-destructive', reason: 'before-restore:a' }, 'Before a major change', ['Automatic']],
    [{ kind: 'unknown', damaged: 'Damaged' }, 'Damaged recovery point', []],
    [{ reason: 'imported-archive', damaged: 'Newer', newer: true }, 'Imported recovery point', ['Imported']],
  ]
  for (const [fields, title, labels] of cases) {
    // The first detail is a date in the machine's own locale and time zone, so slice(1) leaves it
    // out of the comparison.
    const point = samplePoint(fields)
    assert.deepEqual(
      [recoveryPointTitle(point), recoveryPointDetails(point).split(' · ').slice(1)],
      [title, labels],
    )
  }
})

test('an export asks first unless every attached file is known to be there', () => {
  // Called without a number, this leaves missingFiles undefined, which means unchecked and must
  // not pass for 0.
  const ask = (missingFiles?: number) => missingFilesQuestion(samplePoint({ missingFiles }))
  assert.equal(ask(0), null)
  assert.match(ask()!, /^We couldn't check/)
  assert.match(ask(1)!, /^1 attached file was missing .* won't include it\. Export anyway\?$/)
  assert.match(ask(2)!, /^2 attached files were missing .* won't include them\./)
})

test('progress names the total only when there is one', () => {
  // 1023 is the last count still shown in plain bytes, and 2^31 / 2^30 gives 2.0 GB.
  const exporting = progressText({
    operation: 'export',
    phase: 'exporting',
    completedBytes: 1023,
    totalBytes: 2 ** 31,
  })
  const importing = progressText({
    operation: 'import',
    phase: 'importing',
    completedBytes: 1536,
    totalBytes: null,
  })
  assert.deepEqual(
    [exporting, importing],
    ['Exporting Recovery archive · 1023 B of 2.0 GB…', 'Importing Recovery archive · 1.5 KB…'],
  )
})

test('a typed limit lies between 1 GB and 1 PB', () => {
  // An empty field turns into 0 and falls below the minimum, while 'much' becomes NaN and fails
  // both comparisons. The upper bound is allowed: 2^20 GB × 2^30 = 2^50 bytes.
  const typed = ['', '0.99', '2.5', '1048576', '1048577', 'much']
  assert.deepEqual(typed.map(parseLimitBytes), [null, null, 2.5 * 2 ** 30, 2 ** 50, null, null])
  assert.equal(limitGigabytes(parseLimitBytes('1.3')!), 1.3)
})
