/*
 * Checks that a failed import or private copy doesn't leave the workspace store switching. The
 * faked host answers begin a transition and then fail, after which each action must give null.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { freshPage } from '../testing/store-stage.ts'
import { recoveryActions } from './recovery-actions.ts'

test('an archive or a private copy that fails to open leaves the switcher usable', async () => {
  // The transition has to begin before the failure, or the check of switching would prove nothing.
  const failsWhileSwitching = () => {
    useWorkspaceStore.getState().transition()
    return { failure: { code: 'UNEXPECTED', message: 'No app could be opened.' } }
  }
  freshPage({
    answers: { recoveryImport: failsWhileSwitching, recoveryOpenPrivateCopy: failsWhileSwitching },
  })
  const actions = recoveryActions(createAsyncAction().getState())
  for (const open of [actions.import, actions.openPrivateCopy]) {
    assert.equal(await open('x'), null)
    assert.equal(useWorkspaceStore.getState().switching, false)
  }
})
