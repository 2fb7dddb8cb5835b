/*
 * Follows one run while the page is reloaded and other conversations are renamed and deleted, then
 * cuts a second run off with a Recovery point. Two gates hold the first run where the test needs
 * it: a promise in the middle of the answer, and a file for which the command waits. At the end,
 * what the page showed live must equal what it draws after a reload.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow, SMALL_APP } from './chat-window.ts'

const world = await enterClosedWorld()

for (const provider of PROVIDER_IDS) {
  test(`a run of ${ENGINES[provider].name} goes on while the person looks around`, async () => {
    await using chat = await ChatWindow.open(world, provider, { files: SMALL_APP })
    const { quorlin, model, log } = chat
    const { page } = quorlin
    const line = (text: string | RegExp) => log.getByText(text, { exact: true })
    // These become the two conversations that are renamed and deleted during the run. The list has
    // the newest first: the running one, 'Older', 'Old'.
    for (const text of ['Old', 'Older']) {
      model.script({ text: 'Noted.' })
      await chat.ask(text)
      await chat.newChat()
    }

    const readOn = Promise.withResolvers<void>()
    // The engine receives half an answer and waits, so the reload below falls in the middle of the
    // text.
    async function* answer() {
      yield 'I will '
      await readOn.promise
      yield 'look.'
    }
    const command = 'until test -e go-on; do sleep 0.1; done'
    model.script([{ text: answer() }, { tool: 'bash', args: { command } }], { text: 'All is well.' })
    await chat.send('Take your time')
    await line('I will').waitFor()
    await page.reload()
    // The half was sent before this page existed, so the page has to be given it anew.
    await line('I will').waitFor()
    await page.getByRole('timer').waitFor()
    readOn.resolve()
    await line('I will look.').waitFor()
    await chat.button('Running a command').waitFor()

    const [open, renamed, deleted] = await quorlin.call('conversation-list')
    await quorlin.call('conversation-rename', { id: renamed!.id, name: 'Newest' })
    await page.reload()
    await chat.button('Running a command').waitFor()
    // The reload has thrown away the page's listener and its events. Without a new one `done`
    // would find none.
    await chat.listen()
    await chat.button('Open conversations').click()
    await page.locator('[aria-current=true]').click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await quorlin.call('conversation-delete', { id: deleted!.id })

    // Lets the command's loop end, and with it the run.
    writeFileSync(join(chat.paths.sourceDir, 'go-on'), '')
    assert.deepEqual(await chat.done(), { type: 'done', outcome: 'finished' })
    await line('All is well.').waitFor()
    await chat.button(/^Worked for/).click()
    // The page and the host measure the time each for itself.
    const shown = async () =>
      (await log.locator('p, button').allInnerTexts()).filter((text) => !text.startsWith('Worked'))
    const live = await shown()
    // The prompt, the joined answer and the command, each once: a line drawn twice after rejoining
    // would make four.
    assert.equal(live.filter((text) => /^(Take your time|I will look\.|Ran a command)$/.test(text)).length, 3)
    await page.reload()
    await chat.button(/^Worked for/).click()
    assert.deepEqual(await shown(), live)
    assert.equal((await chat.stored()).id, open?.id)

    model.script('silence')
    await chat.send('Go on')
    await chat.requestArrived()
    await quorlin.call('recovery-create')
    assert.deepEqual(await chat.done(), { type: 'done', outcome: 'cut-off', by: 'recovery-point' })
    const cutOff = line(/^Stopped after .* to create a Recovery point$/)
    await cutOff.waitFor()
    await page.reload()
    await cutOff.waitFor()
  })
}
