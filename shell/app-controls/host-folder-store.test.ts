/*
 * Tests the folder store against a simulated host whose answers each test sets. They cover the
 * course of one add, with its lock and its listener, and what remains of the list when calls fail.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { folderGrant } from '../testing/small-host.ts'
import { freshPage, lastToast, lateAnswer } from '../testing/store-stage.ts'
import { isListed, useHostFolderStore } from './host-folder-store.ts'

/**
 * Called anew for each reading, since a state taken earlier wouldn't show later changes.
 */
const store = useHostFolderStore.getState
// The store lives as long as the module, so each test has to begin from the initial state; true
// replaces the state instead of merging into it.
beforeEach(() => useHostFolderStore.setState(useHostFolderStore.getInitialState(), true))

test('one add runs at a time, follows the system’s question, and ends quietly when that is cancelled', async () => {
  const late = lateAnswer<{ value: { cancelled: true } }>()
  const host = freshPage({ answers: { hostFolderAddReadWrite: late.answer } })
  const toastBefore = lastToast()
  // Left unawaited and unanswered, so that the second add meets a busy store and returns without a
  // call.
  const adding = store().add('write')
  await store().add('write')
  assert.equal(host.callsOf('hostFolderAddReadWrite').length, 1)
  host.send('onHostFolderAccess', { waiting: true })
  assert.equal(store().asking, true)
  late.give({ value: { cancelled: true } })
  await adding
  const { busy, asking, failure } = store()
  // No listener may be left, or a later question would be heard twice.
  assert.deepEqual([busy, asking, failure, host.listenerCount()], [false, false, '', 0])
  assert.equal(lastToast(), toastBefore)
})

test('the list stays when a call fails, and shows only what is still granted', async () => {
  // 'Old' drops out by its status and 'Gone' by granted being false, which leaves 'Photos' alone.
  const folders = [
    folderGrant('Photos'),
    folderGrant('Old', { status: 'revoked' }),
    folderGrant('Gone', { status: 'unavailable', granted: false }),
  ]
  const failure = { code: 'UNKNOWN_FOLDER_GRANT', message: 'Unknown folder grant' }
  const host = freshPage({ answers: { hostFoldersList: { value: folders }, hostFolderRevoke: { failure } } })
  await store().refresh()
  await store().revoke('Photos')
  assert.equal(lastToast()?.title, failure.message)
  host.answers.hostFoldersList = 'rejects'
  await store().refresh()
  assert.deepEqual(store().folders.filter(isListed), [folders[0]])
})
