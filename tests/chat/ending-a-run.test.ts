/*
 * Ends runs in different ways, by an error, Stop, a signal, a restored checkpoint, a kill or quit
 * of Quorlin and a switch of apps, and checks what the page is told, what is stored and whether
 * the engine is gone. The helpers bring a run into a known state, a test then ends it, and
 * `goesOn` shows that the chat still works. The tests of a provider share one window and build on
 * each other: some look for text or messages that an earlier one has left in the thread, so their
 * order matters.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, describe, test } from 'node:test'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import type { Reply } from '../stand-ins/model/scripted-model.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { isAlive } from '../support/installation/processes.ts'
import { until } from '../support/until.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

const HINT = 'The previous run was interrupted. Review the app before continuing.'

for (const provider of PROVIDER_IDS) {
  describe(ENGINES[provider].name, () => {
    let chat: ChatWindow
    before(async () => {
      // The names are needed by the last test, which finds the apps by them.
      chat = await ChatWindow.open(world, provider, {
        name: 'Plants',
        files: SMALL_APP,
        others: [{ name: 'Recipes', files: SMALL_APP }],
      })
    })
    after(() => chat?.[Symbol.asyncDispose]())

    // Read from the conversation's file, so it tells what has been stored and not what the page
    // shows.
    const lastRun = async () => (await chat.stored()).runs.at(-1)?.status

    // The model gets the request and never answers, so the engine stays in mid-turn until the test
    // ends the run.
    async function startSilentRun() {
      chat.model.script('silence')
      await chat.send('Take your time')
      await chat.requestArrived()
    }

    // The marker is new for each call, so a file from an earlier command can't end the wait too
    // soon. Once it exists the shell is running, and the sleep of nearly a day outlasts the test.
    async function startLongCommand() {
      const marker = crypto.randomUUID()
      chat.model.script({ tool: 'bash', args: { command: `touch ${marker}; sleep 86399` } }, 'silence')
      await chat.send('Run something long')
      await chat.quorlin.until('the command', () => existsSync(join(chat.paths.sourceDir, marker)))
    }

    // `ask` expects the outcome 'finished', so this fails if the ended run still blocks the chat.
    async function goesOn() {
      chat.model.script({ text: 'Here again.' })
      await chat.ask('Go on')
    }

    /** Three prompts during one run, whose first answer waits until all are queued. */
    async function promptThrice(reply: () => Reply): Promise<void> {
      const queued = Promise.withResolvers<void>()
      // `reply` is called only after the promise has resolved, so a count of requests is taken
      // when the answer is given. Later requests find the promise resolved and are answered
      // without a wait.
      chat.model.always(() => queued.promise.then(reply))
      await chat.send('One')
      await chat.requestArrived()
      // The calls are awaited one by one, which fixes the order of the queue before the first
      // answer is let go.
      for (const text of ['Two', 'Three'])
        await chat.quorlin.call('prompt', { text, streamingBehavior: 'followUp' })
      queued.resolve()
    }

    test('prompts during a run are worked in order, with one end', async () => {
      // The answer is the number of requests so far: '1' to the first prompt, then '2' and '3'. A
      // prompt that was merged with another or sent twice would change the numbers.
      await promptThrice(() => ({ text: String(chat.model.requests.length) }))
      assert.deepEqual(await chat.done(), { type: 'done', outcome: 'finished' })
      await chat.log.getByText('Three', { exact: true }).waitFor()
      assert.match(chat.heard(), /One.*Two.*Three/s)
      const { messages } = await chat.stored()
      assert.deepEqual(
        messages.map(({ text }) => text),
        ['One', '1', 'Two', '2', 'Three', '3'],
      )
    })

    test('when the first prompt fails, the others are dropped', async () => {
      await chat.newChat()
      await promptThrice(() => ({ status: 400, message: 'Too many ferns' }))
      const error = await chat.failure()
      assert.match(error, /Too many ferns/)
      assert.deepEqual(
        (await chat.stored()).messages.map(({ text }) => text),
        ['One', error, 'Not sent: Two', 'Not sent: Three'],
      )
      // The dropped prompts are kept in the chat for the person, but must not have entered the
      // model's thread.
      assert.doesNotMatch(chat.heard(), /Two|Three/)
    })

    test('Stop ends a long command, and the chat keeps what still waited', async () => {
      await startLongCommand()
      await chat.quorlin.call('prompt', { text: 'And a map', streamingBehavior: 'followUp' })
      await chat.button('Stop').click()
      assert.partialDeepStrictEqual(await chat.done(), {
        outcome: 'stopped',
        notSent: [{ text: 'And a map' }],
      })
      const notSent = chat.log.getByText('Not sent: And a map')
      await chat.log.getByText(/^You stopped/).waitFor()
      await notSent.waitFor()
      // After the reload the page has to draw the note from what was kept, not from the event it
      // received.
      await chat.quorlin.page.reload()
      await notSent.waitFor()

      // The brackets keep the search from finding itself: `8639[9]` matches 86399, but not the
      // pattern's own text in the command lines of the shell and `grep`. It runs through the same
      // tool as the sleeper, so it looks where that one ran.
      const count = "echo sleepers: $(grep -l '8639[9]' /proc/[0-9]*/cmdline | wc -l)"
      chat.model.script({ tool: 'bash', args: { command: count } }, { text: 'Gone.' })
      await chat.ask('Is it gone?')
      assert.match(chat.model.requests.at(-1)?.results.at(-1)?.text ?? '', /sleepers: 0/)
    })

    test('Stop ends the run of an engine that answers nothing any more', async () => {
      await startSilentRun()
      // A stopped process handles no message and no ordinary signal, so Stop can't depend on the
      // engine's help to end the run.
      process.kill(chat.runningEngine(), 'SIGSTOP')
      await chat.button('Stop').click()
      assert.deepEqual(await chat.done(), { type: 'done', outcome: 'stopped' })
      assert.equal(await lastRun(), 'cancelled')
      await goesOn()
    })

    test('an engine that is killed in mid-turn gives an error', async () => {
      await startSilentRun()
      process.kill(chat.runningEngine(), 'SIGKILL')
      assert.ok(await chat.failure())
      assert.equal(await lastRun(), 'failed')
      await goesOn()
      // The long command's prompt comes from an earlier test. Finding it here shows that the new
      // engine has taken up the old thread and not begun an empty one.
      assert.match(chat.heard(), /Run something long.*Go on/s)
    })

    test('restoring a checkpoint ends the run', async () => {
      await startLongCommand()
      // The default is evaluated only if the list is empty, and then fails the test at this line.
      const [checkpoint = assert.fail()] = await chat.quorlin.call('checkpoints-list')
      await chat.quorlin.call('checkpoint-restore', { id: checkpoint.id })
      assert.deepEqual(await chat.done(), { type: 'done', outcome: 'cut-off', by: 'checkpoint-restore' })
      await chat.log.getByText(/^Stopped after .* to restore a checkpoint$/).waitFor()
      // The stored status is the same as after Stop. Only the event tells 'cut-off' from
      // 'stopped', and what has cut the run off.
      assert.equal(await lastRun(), 'cancelled')
      await goesOn()
    })

    test('a kill of Quorlin leaves its hint, once; quitting ends the run and its engine', async () => {
      await startLongCommand()
      // A killed process can't store anything more, so the pending command must be in the file
      // before the kill. The failed `bash` message expected below is made from it.
      await until('the command to be stored', async () => (await chat.stored()).messages.at(-1)?.pending)
      await chat.quorlin.kill()
      await chat.enginesEnded()
      await chat.start()
      await chat.log.getByText('Review the app before continuing.').waitFor()
      await chat.log.getByRole('button', { name: 'Try again' }).last().waitFor()
      // The restart closes the command that was left pending as failed, and puts the hint after
      // it.
      assert.partialDeepStrictEqual((await chat.stored()).messages.slice(-2), [
        { toolName: 'bash', pending: false, ok: false },
        { text: HINT },
      ])
      await goesOn()

      await startSilentRun()
      const engine = chat.runningEngine()
      await chat.quorlin.quit()
      // Asked without waiting: the engine itself must be gone when `quit` returns. Only its
      // helpers get a moment longer.
      assert.equal(isAlive(engine), false)
      await chat.enginesEnded()
      await chat.start()
      assert.equal(await lastRun(), 'cancelled')
      // The one hint is that of the kill, so quitting has added none.
      assert.equal((await chat.stored()).messages.filter(({ text }) => text === HINT).length, 1)
    })

    test('switching apps ends the run and its engine', async () => {
      const { quorlin } = chat
      const apps = await quorlin.call('workspace-list')
      const open = async (name: string) => {
        const { localWorkspaceId } = apps.find((app) => app.name === name) ?? assert.fail()
        // The page is loaded anew, so the call may never be answered.
        await quorlin.call('workspace-open', { localWorkspaceId }).catch(() => {})
        // While the page is being replaced a call may fail. That counts as a name that doesn't
        // match yet, and is tried again.
        await quorlin.until(
          name,
          async () => (await quorlin.call('workspace-identity-get').catch(() => null))?.name === name,
        )
        await quorlin.appIsLive()
      }
      await startSilentRun()
      const engine = chat.runningEngine()
      await open('Recipes')
      assert.equal(isAlive(engine), false)
      await chat.enginesEnded()
      // `lastRun` takes the newest id from Quorlin's list but looks for its file in the folder of
      // Plants, so Plants must be open again.
      await open('Plants')
      assert.equal(await lastRun(), 'cancelled')
    })
  })
}
