/*
 * Runs the form's store against a scripted host and checks when it locks, what survives a failed
 * save and what discarding does. Each test opens a prepared form first, since the other steps do
 * nothing without a report.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Answers } from '../testing/scripted-bridge.ts'
import { freshPage } from '../testing/store-stage.ts'
import { reportState } from '../testing/support-scenes.ts'
import { canSend, createReportForm, isLocked, offersManualWays } from './report-form.ts'
import { reportTexts } from './texts.ts'

async function openForm(answers: Answers) {
  // The test's own answers are spread last, so they can replace the default one for preparing.
  const host = freshPage({ answers: { bugReportPrepare: { value: reportState() }, ...answers } })
  const form = createReportForm('An issue').getState
  await form().prepare()
  return { host, form }
}

test('a send locks the form exactly when the report may have gone out', async () => {
  // A clear error without pending leaves the form open for correction. A rejected call locks it,
  // because the report may have arrived. A receipt locks it too, but then there is no need to copy
  // or export.
  const cases: [Answers['bugReportSubmit'], locked: boolean, manualWays: boolean][] = [
    [{ value: { error: 'Mistyped', pending: false, storageWarning: '' } }, false, true],
    [{ value: { error: 'Unconfirmed', pending: true, storageWarning: '' } }, true, true],
    ['rejects', true, true],
    [{ value: { received: true, reference: 'r', storageWarning: '' } }, true, false],
  ]
  for (const [bugReportSubmit, locked, manualWays] of cases) {
    const { host, form } = await openForm({ bugReportSubmit })
    await form().send()
    assert.deepEqual([isLocked(form()), offersManualWays(form())], [locked, manualWays])
    await form().edit({ description: 'More' })
    // A locked form returns from edit before it reaches the host, so no save is counted.
    assert.equal(host.callsOf('bugReportSave').length, locked ? 0 : 1)
  }
})

test('a failed save keeps the text, and a blank one can’t be sent', async () => {
  const { form } = await openForm({ bugReportSave: 'rejects' })
  await form().edit({ description: '  ' })
  assert.deepEqual(
    [form().report?.draft.description, form().alert, canSend(form())],
    ['  ', reportTexts.unsaved, false],
  )
})

test('discarding prepares again with the opener’s issue, and a failed one changes nothing', async () => {
  const { host, form } = await openForm({ bugReportSubmit: 'rejects', bugReportClear: 'rejects' })
  await form().send()
  await form().startAnew()
  // The failed clear must leave the retry of the earlier send in place.
  assert.equal(form().pendingRetry, true)
  host.answers.bugReportClear = { value: undefined }
  await form().startAnew()
  // Two calls, one from opening and one after the clear that worked: the failed clear never got as
  // far as preparing.
  assert.deepEqual([form().pendingRetry, host.callsOf('bugReportPrepare')], [false, ['An issue', 'An issue']])
})
