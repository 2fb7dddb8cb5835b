/*
 * Runs the folder access check against real child processes: `/bin/ls` for folders that can or
 * can't be read, and `sleep` for a read that hangs until it is cancelled.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { createFolderAccessCheck } from './folder-access-check.ts'

const homeDir = '/Users/ada'

test('a folder that can’t be read names the setting that allows it', async () => {
  const check = createFolderAccessCheck({ homeDir, onWaiting: () => {} })
  await check.confirm(import.meta.dirname)
  // A path that `ls` can't list makes it exit with a code other than 0, which the check reports as
  // a denial. The lower-case path shows that case is ignored, and `Documents-2` that a shared
  // beginning is not enough.
  const remedies = {
    '/users/ada/documents/tax': /, turn on Documents Folder for Quorlin, then add/,
    '/Volumes/Stick': /turn on Removable Volumes or Network Volumes for Quorlin/,
    '/Users/ada/Documents-2': /, allow Quorlin there, then add/,
  }
  for (const [path, userMessage] of Object.entries(remedies)) {
    await assert.rejects(check.confirm(path), { code: 'FOLDER_ACCESS_DENIED', userMessage })
  }
  // A program that can't start says nothing about the folder, so it has its own code.
  const broken = createFolderAccessCheck({ onWaiting: () => {}, listProgram: '/no/such/program' })
  await assert.rejects(broken.confirm('/'), { code: 'FOLDER_ACCESS_CHECK_FAILED' })
})

test('a read that waits for the person is announced, and can be cancelled', async () => {
  const notices: boolean[] = []
  // `sleep 600` stands for a read that the system holds up.
  const check = createFolderAccessCheck({
    onWaiting: (waiting) => notices.push(waiting),
    listProgram: 'sleep',
    noticeDelayMs: 1,
  })
  const confirming = check.confirm('600')
  await until('the notice', () => notices.length > 0)
  check.cancel()
  await assert.rejects(confirming, { code: 'CANCELLED' })
  assert.deepEqual(notices, [true, false])
  // An aborted signal stays aborted, so this passes only because `cancel` left a new one behind.
  await check.confirm('0')
})
