/*
 * Makes the scripted model refuse, break off or vanish, and checks the sentence that the person
 * reads and what is kept in the conversation. `failsWith` sends a prompt, waits for the run to
 * fail and looks for the sentence in the log. The provider's tests share one window and one model,
 * and the last of them closes that model, so it has to stay last.
 */
import assert from 'node:assert/strict'
import { after, before, describe, test } from 'node:test'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { PIXEL } from '../stand-ins/model/sample-picture.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

const REFUSALS = [
  [401, "There's a problem with your subscription or API key — check Model providers in Settings."],
  [429, 'Rate limit reached. Wait a few seconds and try again.'],
  [500, 'The model is busy right now. Please try again in a moment.'],
] as const

for (const provider of PROVIDER_IDS) {
  describe(ENGINES[provider].name, () => {
    let chat: ChatWindow
    before(async () => {
      chat = await ChatWindow.open(world, provider, { files: SMALL_APP })
    })
    after(() => chat?.[Symbol.asyncDispose]())

    async function failsWith(sentence: string) {
      await chat.send('Hello')
      const error = await chat.failure()
      // The list is drawn a frame after the run's end is told.
      const shown = chat.log.getByText(sentence).waitFor()
      // If the sentence doesn't appear, the test fails with the error that did arrive, which says
      // more than a timeout.
      await shown.catch(() => assert.fail(error))
    }

    for (const [status, sentence] of REFUSALS) {
      test(`status ${status} reads as its sentence`, async () => {
        // `always` and not `script`, so the refusal holds however often the engine asks again.
        chat.model.always({ status, message: 'No' })
        await failsWith(sentence)
      })
    }

    test('an answer that breaks off and is given again is shown once', async () => {
      await chat.newChat()
      // Exact, since the whole answer begins with the same letters and would match too.
      const half = chat.log.getByText('A fern gr', { exact: true })
      async function* breakingOff() {
        yield 'A fern gr'
        // The connection breaks only once the half is on the page, so there is something shown
        // that the second answer must replace.
        await half.waitFor()
        throw new Error('The connection breaks')
      }
      chat.model.script({ text: breakingOff() }, { text: 'A fern grows in the shade.' })
      // `ask` expects a finished run, so the engine has to repeat the request without the person's
      // help.
      await chat.ask('Where does a fern grow?')
      await chat.log.getByText('A fern grows in the shade.', { exact: true }).waitFor()
      assert.equal((await chat.stored()).messages.at(-1)?.text, 'A fern grows in the shade.')
    })

    test('"Try again" sends the text and its picture again', async () => {
      const { model } = chat
      await chat.newChat()
      model.always({ status: 400, message: 'No' })
      await chat.attachPictures(1)
      await chat.send('Which plant is this?')
      await chat.done()

      model.script({ text: 'A fern.' })
      // The button doesn't go through `send`, which would do this. Without it `done` would find
      // the end of the failed run.
      await chat.listen()
      await chat.button('Try again').click()
      assert.deepEqual(await chat.done(), { type: 'done', outcome: 'finished' })
      await chat.log.getByText('A fern.').waitFor()
      const prompts = (await chat.stored()).messages.filter(({ kind }) => kind === 'user')
      // Both prompts stay in the conversation, the failed one and its repetition, with one picture
      // each.
      assert.deepEqual(
        prompts.map(({ images }) => images?.length),
        [1, 1],
      )
      const { text, images } = model.requests[0]?.prompts.at(-1) ?? assert.fail()
      assert.match(text, /Which plant is this\?/)
      assert.deepEqual(images.at(-1), PIXEL)
    })

    test('a model that cannot be reached reads as its sentence', async () => {
      await chat.model.close()
      await failsWith("Couldn't reach the model. Check your connection and try again.")
    })
  })
}
