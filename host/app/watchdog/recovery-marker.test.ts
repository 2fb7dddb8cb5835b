/*
 * Writes one marker after another to the same path in a temporary folder, consumes it and compares
 * the answer, then checks that the file is gone before the next round.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { consumeMainRecoveryMarker } from './recovery-marker.ts'

const folder = mkdtempSync(join(tmpdir(), 'marker-'))
after(() => rmSync(folder, { recursive: true, force: true }))

test('a marker is read once and then gone, valid or not', () => {
  const path = join(folder, 'marker.json')
  const marker = {
    version: 1,
    recoveredAt: '2026-01-02T03:04:05.000Z',
    reason: 'parent-exited',
    heartbeatTimeoutMs: 20_000,
    relaunchAttempt: 1,
  }
  // The clamped case has attempt 7 cut to 2, while 'x' is no number and falls back to 20000, which
  // the marker already holds. A wrong reason, time or version refuses the whole marker.
  const cases: [content: unknown, expected: unknown][] = [
    [marker, marker],
    [
      { ...marker, relaunchAttempt: 7, heartbeatTimeoutMs: 'x' },
      { ...marker, relaunchAttempt: 2 },
    ],
    [{ ...marker, reason: 'crash' }, null],
    [{ ...marker, recoveredAt: 'soon' }, null],
    [{ ...marker, version: 2 }, null],
    ['{', null],
  ]
  for (const [content, expected] of cases) {
    writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
    assert.deepEqual(consumeMainRecoveryMarker(path), expected)
    assert.equal(existsSync(path), false)
  }
  // The last round removed the file, so a missing one must answer null too.
  assert.equal(consumeMainRecoveryMarker(path), null)
})
