/*
 * Runs the native dialogs against a scripted desktop that supplies the person's answers and
 * records the choosers it was asked to show. The tests cover what counts as consent, the refusal
 * of unwritable folders and the file names offered.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createNativeDialogs } from './native-dialogs.ts'
import { ScriptedDesktop } from './testing/scripted-desktop.ts'

test('a cancelled dialog changes nothing, and only the first button means yes', async () => {
  const scripted = new ScriptedDesktop()
  const dialogs = createNativeDialogs(scripted.desktop)
  assert.equal(await dialogs.chooseFolder('write'), null)
  assert.equal(await dialogs.chooseRecoveryImport(), null)
  assert.equal(await dialogs.confirmRecoveryRestore({ shared: true }), false)
  assert.equal(await dialogs.confirmRecoveryPrivateCopy(), false)
  // A path answers the folder chooser; each 0 is the index of the first button.
  scripted.answers = ['/home/bob/notes', 0, 0]
  assert.deepEqual(await dialogs.chooseFolder('read'), { path: '/home/bob/notes', bookmark: null })
  assert.equal(await dialogs.confirmRecoveryRestore({ shared: false }), true)
  assert.equal(await dialogs.confirmRecoveryPrivateCopy(), true)
})

test('a place where nothing can be saved is refused with that reason, whatever is to be saved there', async () => {
  const scripted = new ScriptedDesktop()
  const dialogs = createNativeDialogs(scripted.desktop)
  const { chooseRecoveryExport, chooseFileCopy, chooseDiagnosticsExport, chooseSupportFile } = dialogs
  // The functions are called detached from their object, which works because none of them uses
  // this.
  for (const choose of [chooseRecoveryExport, chooseFileCopy, chooseDiagnosticsExport, chooseSupportFile]) {
    // The parent of the first path doesn't exist, so the write check fails. The second lies in
    // this test's own folder, which must be writable for the test to pass.
    scripted.answers = ['/gone/file', import.meta.filename]
    await assert.rejects(choose('name'), { userMessage: /can’t be saved in that folder/ })
    assert.equal(await choose('name'), import.meta.filename)
  }
})

test('a file is offered under a name that says what it is', async () => {
  const scripted = new ScriptedDesktop()
  const dialogs = createNativeDialogs(scripted.desktop)
  await dialogs.chooseRecoveryExport('0123456789')
  // An id shorter than eight characters is used whole.
  await dialogs.chooseRecoveryExport('short')
  await dialogs.chooseFileCopy('plan.pdf')
  // Without an extension the filter list is empty, hence the undefined filter name below.
  await dialogs.chooseFileCopy('README')
  await dialogs.chooseDiagnosticsExport()
  const offered = scripted.choosers.map(({ defaultPath, filters }) => [defaultPath, filters?.[0]?.name])
  // The fifth name holds the current time, so it is matched by pattern instead.
  assert.deepEqual(offered.slice(0, 4), [
    ['quorlin-recovery-01234567.quorlin-recovery', 'Quorlin Recovery'],
    ['quorlin-recovery-short.quorlin-recovery', 'Quorlin Recovery'],
    ['/home/bob/Downloads/plan.pdf', 'PDF file'],
    ['/home/bob/Downloads/README', undefined],
  ])
  assert.match(String(offered[4]?.[0]), /^quorlin-diagnostics-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.json$/)
})
