/*
 * Drives the settings store against a scripted host and checks the state it leaves behind: how an
 * installation or sign-in ends, how a running one survives a reload of the provider cards, and
 * what becomes of a typed key. Each test sets the stage with freshPage before it touches the
 * store. State is read through the getter each time, since a snapshot taken earlier wouldn't show
 * later changes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as answered } from 'node:timers/promises'
import type { AuthStatus } from '../../host/core/records/assistant-records.ts'
import type { Answer } from '../testing/scripted-bridge.ts'
import { freshPage, lastToast, lateAnswer } from '../testing/store-stage.ts'
import { useSettingsStore } from './settings-store.ts'

const store = useSettingsStore.getState

for (const [outcome, answer, line, closesAfter] of [
  ['success', { value: { cancelled: false } }, 'Installed.', 700],
  ['cancellation', { value: { cancelled: true } }, 'Cancelled.', 1600],
  ['failure', { failure: { code: 'CLI_INTEGRITY', message: 'Damaged.' } }, 'Damaged.', null],
] as const) {
  test(`a flow’s ${outcome} ends with its line, which ${closesAfter ? 'goes by itself' : 'stays'}`, async (t) => {
    // Only setTimeout is mocked, so the real setImmediate behind `answered` still fires and lets
    // the promises of the reload settle.
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const shownAfter = async (ms: number) => {
      t.mock.timers.tick(ms)
      await answered()
      return store().authFlowMode
    }
    freshPage({ answers: { authLogin: answer } })
    await store().startLogin('openai', 'install')
    assert.deepEqual([store().flowLines.at(-1)?.text, store().authFlowPending], [line, false])
    // Checks both sides of the limit: after a success the flow is still shown at 699 ms and gone
    // at 700. A failure starts no timer, so it has to outlast a whole 60 000 ms.
    assert.equal(await shownAfter((closesAfter ?? 60_000) - 1), true)
    assert.equal(await shownAfter(1), closesAfter === null)
  })
}

test('a running flow outlasts a reload of the cards, and is cancelled by the id of its events', async () => {
  const host = freshPage({ answers: { authLogin: 'never', authLoginCancel: { value: undefined } } })
  void store().startLogin('anthropic')
  // No event has named the flow yet, so this cancel sends nothing; the single call expected at the
  // end depends on that.
  store().cancelLogin()
  const prompt = {
    flowId: 'f',
    provider: 'anthropic',
    type: 'manual-input',
    message: '',
    placeholder: '',
  } as const
  store().handleAuthLoginEvent({ ...prompt, promptId: 'first' })
  store().handleAuthLoginEvent({ ...prompt, promptId: 'second' })
  store().removeFlowItem(store().flowItems[0]!.id)
  await store().loadModelProviders()
  assert.deepEqual(
    [store().authProvider, store().flowItems.map(({ promptId }) => promptId)],
    ['anthropic', ['second']],
  )
  store().cancelLogin()
  assert.deepEqual(host.callsOf('authLoginCancel'), [{ flowId: 'f' }])
})

test('a blank key is not sent, and a refused one stays in the form', async () => {
  const host = freshPage({
    answers: { authSetKey: { failure: { code: 'API_KEY_REQUIRED', message: 'No token.' } } },
  })
  for (const keyValue of ['  ', ' token ']) {
    store().setForm({ keyProvider: 'anthropic', keyValue })
    assert.equal(await store().saveApiKey(), false)
  }
  assert.deepEqual(host.callsOf('authSetKey'), [{ provider: 'anthropic', key: 'token' }])
  assert.deepEqual([store().keyValue, lastToast()?.title], [' token ', 'No token.'])
})

test('a key that is saved leaves the one that is typed for another provider meanwhile', async () => {
  const late = lateAnswer<Answer<{ status: AuthStatus }>>()
  freshPage({ answers: { authSetKey: late.answer } })
  store().setForm({ keyProvider: 'anthropic', keyValue: 'first' })
  const saved = store().saveApiKey()
  // The other provider is chosen while the first key is still on its way, because the answer is
  // given only afterwards.
  store().setForm({ keyProvider: 'openai', keyValue: 'second' })
  late.give({ value: { status: { providers: [] } } })
  assert.deepEqual([await saved, store().keyValue], [true, 'second'])
})
