/*
 * Runs the real workspace store against a scripted host and checks its promises about loading,
 * late answers and the `switching` flag, plus the rules for app names. The tests that need a host
 * set one up with `freshPage`, and some change its answers between two calls.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Answer } from '../testing/scripted-bridge.ts'
import { appRecord, hostState } from '../testing/small-host.ts'
import { freshPage, lateAnswer } from '../testing/store-stage.ts'
import { isValidAppName } from './app-name.ts'
import { useWorkspaceStore } from './workspace-store.ts'

const apps = () => useWorkspaceStore.getState()
const failure = (code: string) => ({ failure: { code, message: 'It did not work.' } })

test('the list is loaded whole or not at all, and the page stops waiting either way', async () => {
  const host = freshPage({
    state: hostState([appRecord('Garden'), appRecord('Old', { lifecycle: 'trash' })]),
  })
  await apps().load()
  assert.deepEqual(
    [apps().workspaces[0]?.name, apps().trash[0]?.name, apps().identity?.name, apps().loading],
    ['Garden', 'Old', 'Garden', false],
  )
  // Only the identity fails while the list succeeds with no apps. The one app from before must
  // survive, which shows that half an answer is not stored.
  host.answers.workspaceIdentity = failure('UNEXPECTED')
  host.answers.workspaceList = { value: [] }
  await apps().load()
  assert.deepEqual([apps().workspaces.length, apps().error], [1, 'It did not work.'])
})

test('an older answer never replaces a newer one', async () => {
  const first = lateAnswer<Answer<never[]>>()
  const host = freshPage({ answers: { workspaceList: first.answer } })
  const slow = apps().load()
  host.answers.workspaceList = { value: [appRecord('Newest')] }
  await apps().load()
  // The older call is answered last and with an empty list; were it accepted, there would be no
  // first app to find.
  first.give({ value: [] })
  await slow
  assert.equal(apps().workspaces[0]?.name, 'Newest')
})

test('opening the open app does nothing; opening another one waits for the new page', async () => {
  const host = freshPage()
  await apps().load()
  await apps().open(apps().activeId!)
  assert.deepEqual([host.callsOf('workspaceOpen'), apps().switching], [[], false])
  await apps().open(apps().workspaces[1]!.localWorkspaceId)
  // The call has succeeded and the flag is still up, as only a failure lowers it.
  assert.equal(apps().switching, true)
})

test('a failed call that can switch gives the switcher back, unless another switch is under way', async () => {
  // The keys are bridge methods, so each failure is planted in the very call that its function
  // makes.
  const calls = {
    workspaceOpen: () => apps().open('another'),
    workspaceCreate: () =>
      apps()
        .create('New')
        .catch(() => {}),
    workspaceTrash: () => apps().trashWorkspace('another'),
  }
  for (const [method, call] of Object.entries(calls))
    for (const [code, stillSwitching] of [
      ['UNEXPECTED', false],
      ['WORKSPACE_SWITCHING', true],
    ] as const) {
      freshPage({ answers: { [method]: failure(code) } })
      // Raises `switching` beforehand, because `trashWorkspace` does not do so itself and a false
      // would otherwise prove nothing.
      apps().transition()
      await call()
      assert.equal(apps().switching, stillSwitching, `${method} ${code}`)
      assert.ok(apps().error)
    }
})

test('an app name has 1 to 120 visible characters and no control character', () => {
  // The padded name is 122 characters long but 120 once trimmed, so it passes. The tab fails
  // although trimming would remove it.
  const cases: [name: string, valid: boolean][] = [
    ['Garden', true],
    ['   ', false],
    [` ${'x'.repeat(120)} `, true],
    ['x'.repeat(121), false],
    ['Garden\t', false],
  ]
  for (const [name, valid] of cases) assert.equal(isValidAppName(name), valid, JSON.stringify(name))
})
