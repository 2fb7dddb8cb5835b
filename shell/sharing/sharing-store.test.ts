/*
 * Checks the sharing store, the polling for join requests and the wording without a browser. The
 * tests put answers on a fake host, run a refresh or let the polling advance, and then compare the
 * store's state, the toasts and the recorded calls. Toasts are counted as a difference from an
 * earlier number, so those of previous tests do not matter.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { toast } from 'sonner'
import type { SharingStatus } from '../../host/core/records/sharing-records.ts'
import { freshPage, lastToast, lateAnswer } from '../testing/store-stage.ts'
import { followJoinRequests } from './join-polling.ts'
import { useSharingStore } from './sharing-store.ts'
import { fileSyncProgressText, filesWithoutRoomText, sharingStatusSubtitle } from './sharing-wording.ts'
import { sampleSharing, sampleSync } from './testing/sample-sharing.ts'

/**
 * Called anew for each look, because the store replaces its state object on a change and a kept
 * one would be out of date.
 */
const store = useSharingStore.getState
const toasts = () => toast.getHistory().length
/**
 * The message equals the code, so the tables below can compare `statusError` with the code itself.
 */
const failure = (code: string) => ({ failure: { code, message: code } })
const requests = (...ids: string[]) => ids.map((requestId) => ({ requestId, createdAt: '' }))

test('a late status does not replace a newer one', async () => {
  const late = lateAnswer<{ value: SharingStatus }>()
  const host = freshPage({ answers: { sharingStatus: late.answer } })
  const first = store().refreshStatus()
  // The first refresh has already called the host and holds the late answer, so this one serves
  // only the second refresh.
  host.answers.sharingStatus = { value: sampleSharing({ state: 'newer' }) }
  await store().refreshStatus()
  // Given after the newer status has been applied. The first refresh no longer holds the newest
  // ticket, so its value must be dropped.
  late.give({ value: sampleSharing({ state: 'older' }) })
  await first
  assert.equal(store().status?.state, 'newer')
})

test('a run of failures keeps the status and toasts once; a missing Connect or app never toasts', async () => {
  const host = freshPage()
  const good = { value: sampleSharing() }
  // The rows run in order against one store, so each depends on those before it. The good answer
  // in the middle ends the first run of failures, which is why the second BROKEN toasts again.
  // NO_WORKSPACE_OPEN does not touch the error text, so BROKEN is still there after it.
  for (const [answer, newToasts, statusError] of [
    [good, 0, null],
    [failure('BROKEN'), 1, 'BROKEN'],
    [failure('STILL_BROKEN'), 0, 'STILL_BROKEN'],
    [good, 0, null],
    [failure('BROKEN'), 1, 'BROKEN'],
    [failure('NO_WORKSPACE_OPEN'), 0, 'BROKEN'],
    [failure('CONNECT_NOT_CONFIGURED'), 0, 'CONNECT_NOT_CONFIGURED'],
  ] as const) {
    const before = toasts()
    host.answers.sharingStatus = answer
    await store().refreshStatus()
    // The last good status is expected in the failing rows too, since a failure never clears it.
    assert.deepEqual(
      [toasts() - before, store().statusError, store().status],
      [newToasts, statusError, good.value],
    )
  }
})

test('the subtitle and the line about files', () => {
  const offline = sampleSharing({ state: 'offline—saved locally' })
  // The state of the sync record wins over the outer one: `offline` still has a sync record that
  // is up to date, so it gets no subtitle until that record is null. In the last row the failure
  // is ignored, because a status with a role is at hand.
  for (const [status, failed, expected] of [
    [null, false, 'Loading…'],
    [null, true, 'Sharing status unavailable'],
    [offline, false, null],
    [{ ...offline, sync: null }, false, 'Offline—saved locally'],
    [{ ...offline, sync: sampleSync({ state: 'compatibility unknown' }) }, true, 'Compatibility unknown'],
  ] as const) {
    assert.equal(sharingStatusSubtitle(status, failed), expected)
  }
  // Waiting files are part of the pending ones: 3 pending with 1 waiting leaves 2 downloading. The
  // size, 2048 bytes or 2.0 KB, is named only when no file waits.
  for (const [pending, waiting, expected] of [
    [1, 0, '1 file still downloading (2.0 KB)'],
    [3, 1, '2 files still downloading, 1 waiting for a device that has it'],
    [2, 2, '2 files waiting for a device that has them'],
  ] as const) {
    assert.equal(fileSyncProgressText({ pending, waiting, pendingBytes: 2048 }), expected)
  }
  assert.equal(filesWithoutRoomText(1), 'This app has no room for 1 file on this device')
})

test('a waiting joiner gets one toast however many polls fail, and joins once the package is ready', async (t) => {
  // Only the interval is faked. `setImmediate` stays real, so awaiting it still lets pending
  // promises settle.
  t.mock.timers.enable({ apis: ['setInterval'] })
  const host = freshPage({ answers: { sharingJoinStatus: failure('CONNECT_UNAVAILABLE') } })
  const joined = t.mock.fn()
  // The first wait lets the previous answer settle, the tick starts the next poll, and the second
  // wait lets that poll's answer arrive.
  const nextPass = async () => {
    await setImmediate()
    t.mock.timers.tick(10_000)
    await setImmediate()
  }
  const before = toasts()
  // Polling starts here, and the stop function that it returns becomes the cleanup, so it ends
  // even if an assertion fails.
  t.after(followJoinRequests(joined))
  useSharingStore.setState({ joinRequests: requests('first') })
  await nextPass()
  await nextPass()
  // Three calls are one for the new request and one for each pass. All three failed, yet there is
  // a single toast.
  assert.deepEqual([host.callsOf('sharingJoinStatus').length, toasts() - before], [3, 1])

  // Approval alone is not enough: while completing still answers `pending`, nothing is joined, and
  // the next pass tries again.
  host.answers.sharingJoinStatus = { value: { status: 'approved' } }
  host.answers.sharingJoinComplete = { value: { pending: true } }
  await nextPass()
  assert.equal(joined.mock.callCount(), 0)
  host.answers.sharingJoinComplete = { value: { joined: true, switched: false, workspace: {} as never } }
  await nextPass()
  assert.deepEqual(
    [joined.mock.callCount(), lastToast()?.title],
    [1, 'Joined. Getting the app and its data…'],
  )
})

test('a declined request leaves the list, and an answer after the dialog has closed does nothing', async () => {
  const late = lateAnswer<{ value: { status: string } }>()
  const host = freshPage({ answers: { sharingJoinStatus: { value: { status: 'rejected' } } } })
  const stop = followJoinRequests(() => assert.fail('joined'))
  useSharingStore.setState({ joinRequests: requests('declined') })
  await setImmediate()
  assert.deepEqual([store().joinRequests, lastToast()?.title], [[], 'The owner declined this request.'])

  // The polling is stopped before the answer is given, so an approval that arrives afterwards must
  // not lead to a complete call.
  host.answers.sharingJoinStatus = late.answer
  useSharingStore.setState({ joinRequests: requests('late') })
  stop()
  late.give({ value: { status: 'approved' } })
  await setImmediate()
  assert.deepEqual(host.callsOf('sharingJoinComplete'), [])
})
