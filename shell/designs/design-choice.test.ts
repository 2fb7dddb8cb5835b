/*
 * Checks what a person is told and shown when the app's design changes, fails to change or is put
 * back, and how the carousel finds its slides. The store tests run against a scripted host from
 * `freshPage`: they set its answers, call the same functions as the screen, then look at the
 * recorded calls, the last toast and the store's state.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { freshPage, lastToast } from '../testing/store-stage.ts'
import { nearestSlide, slideAfterKey } from './carousel.ts'
import { changeDesign, designFailureDescription, restorePreviousDesign } from './design-choice.ts'
import { useDesignPackStore } from './design-pack-store.ts'
import { chooserTexts } from './texts.ts'

test('a failed design change says what the app looks like now', () => {
  const untouched =
    'Design change could not start because Quorlin could not prepare a safe checkpoint. Your app and current design were left unchanged.'
  // The code alone doesn't settle the text: 'UNEXPECTED' appears twice, and its message decides
  // between "unchanged" and "put back". For a failed restore the host's own message is passed
  // through.
  const cases: [code: string, message: string, text: string][] = [
    ['CHECKPOINT_FAILED', 'x', chooserTexts.unchanged],
    ['UNEXPECTED', untouched, chooserTexts.unchanged],
    ['UNEXPECTED', 'x', chooserTexts.putBack],
    ['NO_MODEL_PROVIDER', 'x', chooserTexts.needsModel],
    ['DESIGN_RESTORE_FAILED', 'Your old design is in checkpoint 4.', 'Your old design is in checkpoint 4.'],
  ]
  for (const [code, message, text] of cases) assert.equal(designFailureDescription({ code, message }), text)
})

test('a chosen design is the app’s, and the one before it can come back once', async (context) => {
  const host = freshPage()
  await useDesignPackStore.getState().load()
  const mono = useDesignPackStore.getState().packs[1]!
  await changeDesign(mono)
  assert.equal(lastToast()?.title, 'Mono is now your app’s design')
  await changeDesign(mono)
  // Choosing the design that is already active must not reach the host again, so two changes make
  // one call.
  assert.equal(host.callsOf('designPackTransition').length, 1)

  // A newer wish for the app came first, and its design stays.
  host.answers.designPackTransition = { value: { state: 'stopped', active: { id: mono.id } } }
  // The first pack is asked for, but the host answers that Mono is still active, and the toast has
  // to name what the host says.
  await changeDesign(useDesignPackStore.getState().packs[0]!)
  assert.equal(lastToast()?.title, 'Mono is now your app’s design')

  // The catalog is what tells which checkpoint there is to go back to.
  useDesignPackStore.setState({ lastCheckpoint: 'checkpoint-000007' })
  // `mock.method` can replace only a method that exists, and Node has no `confirm` of its own.
  globalThis.confirm ??= () => true
  const agrees = [false, true, true]
  context.mock.method(globalThis as { confirm(): boolean }, 'confirm', () => agrees.shift())
  // Loops over a copy, because the mock takes answers out of `agrees`; over the array itself the
  // loop would end after two clicks. The first click is declined, and of the two agreed ones just
  // one may reach the host.
  for (const _click of [...agrees]) await restorePreviousDesign()
  assert.deepEqual(host.callsOf('designPackRollback'), [{ checkpointId: 'checkpoint-000007' }])
  assert.equal(lastToast()?.title, 'Couldn’t restore the previous design')
})

test('a design that was taken back is not shown as the app’s', async () => {
  const failure = { code: 'UNEXPECTED', message: 'Rolled back' }
  freshPage({
    answers: {
      designPackTransition: ({ id }) => {
        // Stands for the host announcing the new design before the call fails, so the store has
        // something to take back.
        useDesignPackStore.setState({ active: { id } })
        return { failure }
      },
    },
  })
  await assert.rejects(useDesignPackStore.getState().activate('theme.mono'), failure)
  // Compares just the named fields: the earlier design is active again, and the failure's message
  // is kept for display.
  assert.partialDeepStrictEqual(useDesignPackStore.getState(), {
    active: { id: 'theme.base' },
    error: failure.message,
  })
})

test('the carousel stays within its designs', () => {
  // With three slides the indexes run from 0 to 2. ArrowRight from 2 would lead to 3 and so stays,
  // as does a key without a meaning here.
  const moves: [key: string, from: number, to: number][] = [
    ['ArrowRight', 0, 1],
    ['ArrowLeft', 0, 0],
    ['End', 0, 2],
    ['ArrowRight', 2, 2],
    ['Home', 2, 0],
    ['a', 1, 1],
  ]
  for (const [key, from, to] of moves) assert.equal(slideAfterKey(key, from, 3), to, key)
  // The distances from 390 are 290, 90 and 110, so the second slide is nearest.
  assert.equal(nearestSlide([100, 300, 500], 390), 1)
})
