/*
 * Checks how failures become words and how calls report them. The cases run from a plain failure
 * object, through an action that holds busy and pending while it works, to a background call that
 * nobody awaits. Tests that look at a toast start with freshPage and read it back with lastToast.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CodedError } from '../../host/core/coded-error.ts'
import { toIpcFailure } from '../../host/core/ipc/ipc-result.ts'
import { freshPage, lastToast } from '../testing/store-stage.ts'
import { createAsyncAction } from './async-action.ts'
import { CallFailure, failureMessage, runInBackground } from './call-results.ts'
import { errorMessagesByCode, generalFailure } from './failure-texts.ts'

test('a failure reads as the page puts its code, else as the host wrote it', () => {
  // The rows take different ways through failureMessage. A listed code beats the message, an
  // unlisted one leaves the message standing, and toString, which plain objects inherit, doesn't
  // count as listed. An empty message falls through to generalFailure.
  const cases: [failure: unknown, text: string][] = [
    [{ ok: false, code: 'PAUSED', message: 'anything' }, 'Quorlin is restarting. Try again in a moment.'],
    [new CallFailure('NOT_OWNER', 'Only the owner can.'), 'Only the owner can.'],
    [
      toIpcFailure(new CodedError('TIMEOUT', 'x', { cause: { code: 'ENOSPC' } })),
      'The disk is full. That took too long. Please try again.',
    ],
    [toIpcFailure(new CodedError('KEYRING_UNAVAILABLE', 'x')), errorMessagesByCode.KEYRING_UNAVAILABLE!],
    [new Error('Lost'), 'Lost'],
    [{ code: 'toString', message: 'Odd' }, 'Odd'],
    [undefined, generalFailure],
    [{ ok: false, code: 'X', message: '' }, generalFailure],
  ]
  for (const [failure, text] of cases) assert.equal(failureMessage(failure), text)
})

test('an action gives the value of its answer, or a toast and null', async () => {
  freshPage()
  const { getState } = createAsyncAction()
  assert.equal(await getState().run(async () => ({ ok: true, value: 5 }), 'count'), 5)
  assert.equal(await getState().run(async () => 'plain'), 'plain')

  // The promise is kept and not awaited yet, so that busy and pending can be read while the call
  // is still running.
  const running = getState().run(async () => ({ ok: false, code: 'PAUSED', message: '' }), 'pause')
  assert.deepEqual([getState().busy, getState().pending], [true, 'pause'])
  assert.equal(await running, null)
  assert.deepEqual([getState().busy, getState().pending], [false, null])
  assert.equal(lastToast()?.title, 'Quorlin is restarting. Try again in a moment.')
})

test('an action that overtakes another is the one that is shown, until its own end', async () => {
  const { getState } = createAsyncAction()
  // Resolvers held outside the calls let the test settle them in a chosen order: the overtaken one
  // ends first and must not clear what the later one shows.
  const starting = Promise.withResolvers<string>()
  const stopping = Promise.withResolvers<string>()
  const start = getState().run(() => starting.promise, 'start')
  const stop = getState().run(() => stopping.promise, 'stop')
  starting.resolve('overtaken')
  await start
  assert.deepEqual([getState().busy, getState().pending], [true, 'stop'])
  stopping.resolve('stopped')
  await stop
  assert.deepEqual([getState().busy, getState().pending], [false, null])
})

test('a call in the background speaks up only when it fails', async () => {
  freshPage()
  const failing = Promise.reject(new Error('Not delivered'))
  runInBackground(failing)
  // runInBackground attached its handler to this promise first, so its toast is up before this
  // line lets the test go on.
  await failing.catch(() => {})
  assert.equal(lastToast()?.title, 'Not delivered')
})
