/*
 * Tests the forms for onboarding, new apps and renaming without rendering them, by calling their
 * stores against a simulated host. The checks look at the calls that reached the host and at the
 * state that is left, above all after refused and repeated submissions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { appRecord, hostState } from '../testing/small-host.ts'
import { freshPage, lastToast } from '../testing/store-stage.ts'
import { createNewAppForm, createOnboardingForm, createRenameForm } from './app-forms.ts'
import { useWorkspaceStore } from './workspace-store.ts'

/**
 * An app record without a completion time is one whose onboarding is still open. Both stores are
 * loaded before the form is made, since it works with the app's identity and checks a design
 * against the known packs.
 */
async function onboarding() {
  const host = freshPage({ state: hostState([appRecord('Untitled app', { onboardingCompletedAt: null })]) })
  await useWorkspaceStore.getState().load()
  await useDesignPackStore.getState().load()
  return { host, form: createOnboardingForm() }
}

test('skipping after designs were tried puts back what was there before the first of them', async () => {
  const { host, form } = await onboarding()
  // Kept so that the last submission can succeed after two that are refused.
  const complete = host.answers.workspaceCompleteOnboarding
  host.answers.workspaceCompleteOnboarding = { failure: { code: 'BUSY', message: 'Not now.' } }
  // Numbers the checkpoints: the first design gets checkpoint-1, the second checkpoint-2.
  let taken = 0
  host.answers.designPackInitialize = ({ id }) => ({
    value: { active: { id }, recoveryCheckpointId: `checkpoint-${++taken}` },
  })
  // Each of these applies its design, and only then is the completion refused. The onboarding thus
  // stays open with a design already in place.
  await form.getState().submit('theme.mono')
  await form.getState().submit('theme.soft-pop')
  assert.deepEqual([form.getState().error, form.getState().busy], ['Not now.', false])

  host.answers.workspaceCompleteOnboarding = complete
  // The spaces around the name must be gone by the time it is stored.
  form.getState().setName('  Garden  ')
  await form.getState().submit(null)
  // Only checkpoint-1 goes back to before any design; checkpoint-2 was taken when the first was
  // already applied.
  assert.deepEqual(host.callsOf('designPackRollback'), [{ checkpointId: 'checkpoint-1' }])
  assert.equal(useWorkspaceStore.getState().identity?.name, 'Garden')
  assert.equal(useWorkspaceStore.getState().identity?.onboardingComplete, true)
})

test('only one submission runs, and only with a name and a known design', async () => {
  const { host, form } = await onboarding()
  // Refused for its design, and the next one for a name of nothing but spaces; neither may reach
  // the host.
  await form.getState().submit('theme.unknown')
  form.getState().setName(' ')
  await form.getState().submit(null)
  assert.equal(host.callsOf('workspaceCompleteOnboarding').length, 0)
  form.getState().setName('Garden')
  // Both begin before either has ended, so the second has to be turned away by the running one.
  await Promise.all([form.getState().submit(null), form.getState().submit(null)])
  assert.deepEqual(host.callsOf('workspaceCompleteOnboarding'), [{ name: 'Garden' }])
})

test('a new app that could not be created leaves its dialog open', async () => {
  const host = freshPage({
    answers: { workspaceCreate: { failure: { code: 'FULL', message: 'No space.' } } },
  })
  let closed = 0
  // Counts the closings; it must still be 0 after the refusal.
  const form = createNewAppForm(() => closed++)
  await form.getState().submit(null)
  assert.deepEqual([closed, lastToast()?.title], [0, 'No space.'])
  // No name was set, so this also fixes the suggested one, and that skipping sends null as the
  // design.
  assert.deepEqual(host.callsOf('workspaceCreate'), [
    { name: 'Untitled app', designPackId: null, pendingOnboarding: false },
  ])
})

test('renaming sends a new name only, and tells why it was refused', async () => {
  const host = freshPage({
    answers: { workspaceRename: { failure: { code: 'NOT_OWNER', message: 'Not yours.' } } },
  })
  // Fails the test as soon as the form tries to close.
  const form = createRenameForm('app', 'Garden', () => assert.fail('It must stay open'))
  // Without its spaces this is the current name, so saving makes no call.
  form.getState().setName(' Garden ')
  await form.getState().save()
  assert.equal(host.callsOf('workspaceRename').length, 0)
  form.getState().setName('Orchard')
  await form.getState().save()
  // A refusal must also end the saving state, or the dialog would stay locked.
  assert.deepEqual([form.getState().error, form.getState().saving], ['Not yours.', false])
})
