/*
 * Checks that aborting a fetch whose dial never settles gives a failed result at once, not after
 * the connect timeout.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SignedFileRequest } from '../../../runtime/app-sync/protocol/file-transfer.mts'
import { fetchFile } from './iroh-files.ts'

test('an aborted fetch doesn’t wait for a holder that is gone', async () => {
  const abort = new AbortController()
  const request = { request: { bytes: 1, offset: 0 }, signature: '' } as SignedFileRequest
  const options = { onChunk: () => {}, signal: abort.signal }
  const fetching = fetchFile(() => new Promise(() => {}), request, options)
  abort.abort()
  // The fetch has to settle before the next `setImmediate` turn, or the string wins the race.
  const result = await Promise.race([fetching, nextTurn('still dialling')])
  assert.deepEqual(result, { outcome: 'failed', error: 'aborted' })
})
