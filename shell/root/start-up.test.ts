/*
 * Runs the page's start-up against a scripted host and checks what reaches the stores and the
 * toasts. A test sets up the host with freshPage, lets startPage or a store's load run, and then
 * reads the stores; answers that fail, come late or never come are set per test. Tests that follow
 * host events stop doing so at their end. The storage import stands first because modules run in
 * import order, so it takes effect before a store is created.
 */
import '../testing/without-storage.ts'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppRuntimeStatus } from '../../host/core/records/runtime-records.ts'
import { trashFromSettings } from '../apps/app-removal.ts'
import { followWorkspaceAccess, isRestricted, useWorkspaceAccess } from '../apps/workspace-access.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { storedChat } from '../chat/testing/chat-answers.ts'
import { message } from '../chat/testing/sample-messages.ts'
import type { Answer } from '../testing/scripted-bridge.ts'
import { activeAccess, appRecord, hostState, runtimeStatus } from '../testing/small-host.ts'
import { freshPage, lastToast, lateAnswer } from '../testing/store-stage.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { startUpSettled } from '../ui-state/start-up-gate.ts'
import { followHostEvents } from './host-events.ts'
import { startPage } from './start-up.ts'

test('a status event during the start-up is newer than the answer that comes after it', async () => {
  const late = lateAnswer<Answer<AppRuntimeStatus>>()
  const host = freshPage({ answers: { appRuntimeStatus: late.answer } })
  const stop = followHostEvents()
  const started = startPage()
  // The event has to come after loadRuntimeStatus has read the old status and made its call. Sent
  // earlier, it would itself be the status read as old, and the answer would then replace it.
  while (host.callsOf('appRuntimeStatus').length === 0) await new Promise(setImmediate)

  let open = false
  void startUpSettled.then(() => {
    open = true
  })
  // One turn of the event loop would let the callback above run if the gate were already open, so
  // false here means that the start-up still holds it closed.
  await new Promise(setImmediate)
  assert.equal(open, false)

  // The event puts a new status into the store while the answer is held back. The late 'starting'
  // then finds a status other than the one read before the call and is dropped, so the live
  // address stays.
  host.send('onAppRuntimeStatus', runtimeStatus('live', { url: 'http://127.0.0.1:4100/' }))
  late.give({ value: runtimeStatus('starting') })
  await started
  await startUpSettled
  assert.equal(useShellUiStore.getState().iframeUrl, 'http://127.0.0.1:4100/')
  stop()
  assert.equal(host.listenerCount(), 0)
})

test('a step that fails ends the start-up with a word about it', async () => {
  // The uiState call is the third step and the runtime status the sixth. The failure is thrown by
  // unwrapResult and ends the sequence, which is why no status call is counted below.
  const host = freshPage({ answers: { uiState: { failure: { code: 'PAUSED', message: '' } } } })
  await startPage()
  assert.equal(useChatStore.getState().messages[0]?.text, 'Quorlin is restarting. Try again in a moment.')
  assert.equal(host.callsOf('appRuntimeStatus').length, 0)

  // The same step fails, but startPage writes no message for this code.
  freshPage({ answers: { uiState: { failure: { code: 'WORKSPACE_SWITCHING', message: '' } } } })
  await startPage()
  assert.deepEqual(useChatStore.getState().messages, [], 'the page starts anew after a switch')
})

test('notices of the host are shown', async () => {
  // The first step asks for the notice without waiting for it. Its error tone is what gives the
  // toast an endless duration.
  freshPage({
    answers: {
      workspaceSwitchNotice: { value: { tone: 'error', message: 'The previous app is back.' } },
    },
  })
  await startPage()
  const staysUntilClosed = { type: 'error', title: 'The previous app is back.', duration: Infinity }
  assert.partialDeepStrictEqual(lastToast(), staysUntilClosed)
})

test('after an automatic restart only a request that it has cut off counts as interrupted', async () => {
  const answers = { hostRecoveryStatus: { value: { reason: 'unresponsive' } } }
  // Leaves out the first message, which is the person's own, so that only what was said after it
  // is compared.
  const told = () => useChatStore.getState().messages.slice(1)
  freshPage({ answers, chats: [storedChat('Recipes', [message('user', 'Delete the old recipes')])] })
  await startPage()
  // The last request has no cutOffBy, so the toast has the idle words and no action, and the chat
  // gets a message of its own.
  assert.deepEqual([lastToast()?.description, lastToast()?.action], ['Your saved work is intact.', undefined])
  const [word] = told()
  assert.deepEqual([word?.failedRequest, word?.text.includes('interrupted')], [undefined, false])

  // The request is marked as cut off by a crash and is the person's own, so its id becomes the one
  // to retry. The chat already holds a hint about it, and tellRecovery must not add a second
  // message.
  const cutOff = message('user', 'Add a list', { cutOffBy: 'crash' })
  const chats = [storedChat('Recipes', [cutOff, message('hint', 'The previous run was interrupted.')])]
  freshPage({ answers, chats })
  await startPage()
  assert.deepEqual(lastToast()?.action?.label, 'Try again')
  const review = { kind: 'hint', text: 'Review the app before continuing.', failedRequest: cutOff.id }
  assert.partialDeepStrictEqual(told(), [review])
  assert.equal(told().length, 1, 'the chat tells it once')

  freshPage({ answers, chats })
  await startPage()
  assert.partialDeepStrictEqual(told(), [review], 'also when the page is loaded again')

  // With no messages the toast still comes, but nothing is pushed into the chat.
  freshPage({ answers, chats: [storedChat('Recipes', [])] })
  await startPage()
  assert.equal(lastToast()?.title, 'Quorlin recovered automatically')
  assert.deepEqual(useChatStore.getState().messages, [], 'an empty chat still says how to begin')
})

test('after a restore the page shows the chat that the host has opened', async () => {
  const chats = [storedChat('Plants')]
  const host = freshPage({ chats })
  const stop = followHostEvents()
  await startPage()
  const restored = storedChat('Restored')
  // Added only after the start-up, so the id checked below cannot come from the first load.
  chats.unshift(restored)
  const about = { title: 'App restored', text: '', detail: '', createdAt: '', startsTurn: false }
  host.send('onAgentEvent', { type: 'activity', id: 'a', category: 'recovery', ...about })
  await new Promise(setImmediate)
  assert.equal(useChatStore.getState().conversationId, restored.info.id)
  stop()
})

test('an app runs only once its access is known', async () => {
  const host = freshPage()
  // Reads both stores anew at each call. As long as no access is known for the active app, the
  // answer is true.
  const restricted = () => isRestricted(useWorkspaceStore.getState().activeId, useWorkspaceAccess.getState())
  const stop = followWorkspaceAccess()
  assert.equal(restricted(), true)
  await useWorkspaceStore.getState().load()
  await new Promise(setImmediate)
  assert.equal(restricted(), false)

  // There is no wait between this event and the check: the restriction must hold at once.
  host.send('onWorkspaceAccessChanged', { ...activeAccess, state: 'detached', runtimeAllowed: false })
  assert.equal(restricted(), true)

  // The next question about access fails. Changing the active id makes the follower ask again, and
  // a failed answer must leave the app restricted.
  host.answers.workspaceAccessStatus = 'rejects'
  useWorkspaceStore.setState({ activeId: 'another' })
  await new Promise(setImmediate)
  assert.deepEqual(
    [useWorkspaceAccess.getState().access?.code, restricted()],
    ['WORKSPACE_ACCESS_STATUS_UNAVAILABLE', true],
  )
  stop()
})

test('the page after the reload says once that the app was moved to the Trash, if it was', async () => {
  const old = appRecord('Old', { lifecycle: 'trash' })
  const garden = appRecord('Garden')
  // Loads a page on which Old is in the Trash and Garden is not. lastToast still returns a toast
  // of an earlier page, so only a different object counts as new.
  const toastsOfNextPage = async () => {
    freshPage({ state: hostState([garden, old]) })
    const before = lastToast()
    await startPage()
    return lastToast() === before ? [] : [lastToast()?.title]
  }
  for (const [app, toasts] of [
    [garden, []],
    [old, ['Moved “Old” to Trash.']],
  ] as const) {
    // The call never settles, as for a page that is reloaded before its answer comes. Awaiting
    // trashFromSettings could therefore hang the test.
    freshPage({ answers: { workspaceTrash: () => new Promise(() => {}) } })
    void trashFromSettings(app.localWorkspaceId, app.name)
    assert.deepEqual(await toastsOfNextPage(), toasts)
    // A second load says nothing in either case: the word about the Trash is used up by the first.
    assert.deepEqual(await toastsOfNextPage(), [])
  }
})
