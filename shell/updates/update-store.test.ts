/*
 * Checks the update store against a staged host, and the functions that derive lines and buttons
 * from a status. The first test holds back the answer to the opening status call, sends events
 * ahead of it and looks at what the store kept. The second is a table of statuses with the text
 * and the enabled buttons that each must give.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as answered } from 'node:timers/promises'
import { toast } from 'sonner'
import type { UpdateStatus } from '../../host/core/records/support-records.ts'
import { freshPage, lateAnswer } from '../testing/store-stage.ts'
import { updateStatus } from '../testing/support-scenes.ts'
import { subscribeUpdateEvents, useUpdateStore } from './update-store.ts'
import { statusLines, updateButtons } from './update-view.ts'

const offered = { availableVersion: '1.1.0' }

test('the first answer never replaces a newer event, and each version is announced once', async ({
  mock,
}) => {
  // Stays pending until `give`, so the events below overtake it.
  const first = lateAnswer<{ value: UpdateStatus }>()
  const host = freshPage({ answers: { appUpdateStatus: first.answer } })
  const toasts = mock.method(toast, 'message').mock
  subscribeUpdateEvents()
  // Three events but two toasts: the second 1.1.0 must stay silent.
  for (const availableVersion of ['1.1.0', '1.1.0', '1.2.0'])
    host.send('onAppUpdateStatus', updateStatus('ready', { availableVersion }))
  first.give({ value: updateStatus('idle') })
  // Gives the store a turn to handle the late `idle`, which could not have replaced anything
  // before that.
  await answered()
  assert.deepEqual([useUpdateStore.getState().status?.state, toasts.callCount()], ['ready', 2])
})

test('each state has its lines and the buttons that can be pressed', () => {
  const available = 'Version 1.1.0 is available.'
  const cases: [UpdateStatus, lines: string[], buttons: string[]][] = [
    [updateStatus('idle'), [], ['Check for updates']],
    [updateStatus('downloading', offered), [available, 'Downloading update… 0%'], ['Cancel download']],
    [updateStatus('ready', offered), ['Version 1.1.0 is ready to install.'], ['Restart to update']],
    [updateStatus('error', offered), [available], ['Retry check', 'Download update']],
    [
      updateStatus('error', { ...offered, restartRequired: true }),
      [available],
      ['Restart to update', 'Restart Quorlin'],
    ],
  ]
  for (const [status, lines, buttons] of cases) {
    // Disabled buttons are dropped, so the table does not list the check button for `ready`,
    // though it is built.
    const enabled = updateButtons(status).flatMap(({ label, disabled }) => (disabled ? [] : label))
    assert.deepEqual([statusLines(status), enabled], [lines, buttons])
  }
})
