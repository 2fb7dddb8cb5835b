/*
 * Checks for each engine that a chat can turn a blank app into a working list of plants, and that
 * the conversation goes on after a restart of the application. A scripted model gives the answers,
 * but its tool calls act on the real app, so the test can look at the result in the preview. Some
 * answers are computed from the request, because they need what an earlier tool returned. The
 * second half uses the plants, the stored session and the window of the first, so the order of the
 * steps matters.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import type { ModelRequest } from '../stand-ins/model/scripted-model.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { ChatWindow } from './chat-window.ts'

const world = await enterClosedWorld()

const WISH = 'Make me a list of plants'

/**
 * The labels 'Plant' and 'Add' are what both the scripted model and the test look for. The page
 * adds nothing to its list by itself: a new plant shows up only once the store has it.
 */
const PAGE = `import { useState } from 'react'
import { useRecords } from '../quorlin/sync/client.js'

export function App() {
  const { data: plants } = useRecords<{ name: string }>('plants')
  const [name, setName] = useState('')
  const add = () => fetch('/api/plants', { method: 'POST', body: JSON.stringify({ name }) })
  return (
    <main className="flex flex-col items-start gap-4 p-8">
      <input aria-label="Plant" className="border" value={name} onChange={(event) => setName(event.target.value)} />
      <button type="button" onClick={add}>Add</button>
      <ul>{plants.map((plant) => <li key={plant.id}>{plant.name}</li>)}</ul>
    </main>
  )
}
`

/**
 * Puts an import above the routes and a first route inside them. It writes to the same 'plants'
 * that the page reads.
 */
const API_EDITS = [
  {
    oldText: 'export const routes = {',
    newText: `import { syncStore } from './quorlin/sync/server.mjs'

export const routes = {
  'POST /api/plants': async (request) => syncStore.create('plants', await request.json()),`,
  },
]

const lastResult = ({ results }: ModelRequest) => results.at(-1) ?? assert.fail('No tool has answered')

/**
 * Finds the reference of an element in what the tools have returned. A line such as `textbox
 * "Plant" [ref=e5]` gives 'e5'. The quotes keep 'Plant' from matching "Plants", and the search
 * runs from the end, so the latest look at the page wins. Without a match the result is undefined.
 */
function refOf(name: string, { results }: ModelRequest): string | undefined {
  const lines = results.flatMap(({ text }) => text.split('\n'))
  return lines.findLast((line) => line.includes(`"${name}"`) && /\be\d+\b/.test(line))?.match(/\be\d+\b/)?.[0]
}

for (const provider of PROVIDER_IDS) {
  test(`${ENGINES[provider].name} builds a list of plants, and goes on after a restart`, async () => {
    await using chat = await ChatWindow.open(world, provider, {})
    const { quorlin, model } = chat
    // One entry is used for each request, and the parts of the first, in an array, make up a
    // single answer. Entry 0 therefore answers `requests[0]`, and the result of its tool is found
    // in `requests[1]`.
    model.script(
      [
        { thinking: 'First the store.' },
        { text: 'I will look at the app.' },
        { tool: 'read', args: { path: 'quorlin/README.md' } },
      ],
      { tool: 'write', args: { path: 'src/App.tsx', content: PAGE } },
      { tool: 'edit', args: { path: 'api.mjs', edits: API_EDITS } },
      { tool: 'bash', args: { command: 'node --check api.mjs && echo sound' } },
      { tool: 'app_runtime', args: { action: 'restart' } },
      { tool: 'app_name', args: { name: 'Plants' } },
      { tool: 'preview', args: {} },
      (request) => ({
        tool: 'preview',
        args: { action: 'fill', ref: refOf('Plant', request), text: 'Fern' },
      }),
      (request) => ({ tool: 'preview', args: { action: 'click', ref: refOf('Add', request) } }),
      { text: 'Your **list of plants** is ready.' },
    )
    await chat.ask(WISH)

    const { messages, runs, nativeSessionId } = await chat.stored()
    // Comparing the failed messages with an empty list, instead of counting them, shows in the
    // error which ones failed.
    assert.deepEqual(
      messages.filter(({ ok }) => ok === false),
      [],
    )
    // One for each tool call in the script: read, write, edit, bash, restart, name and three of
    // the preview.
    assert.equal(messages.filter(({ ok }) => ok).length, 9)
    assert.equal(runs[0]?.status, 'completed')
    assert.match(model.requests[0]?.system ?? '', /Skill quorlin-docs: /)
    assert.match(lastResult(model.requests[1] ?? assert.fail()).text, /Where this app keeps its data/)
    // Entry 6 is the plain `preview`, so the request after it carries the picture.
    assert.equal(lastResult(model.requests[7] ?? assert.fail()).images.length, 1)

    // Fern was entered by the model through the preview, Ivy is entered here by hand. Both have to
    // make the whole way through the route and the store back to the list.
    await quorlin.app.getByText('Fern').waitFor()
    await quorlin.app.getByLabel('Plant').fill('Ivy')
    await quorlin.app.getByRole('button', { name: 'Add' }).click()
    await quorlin.app.getByRole('listitem').getByText('Ivy').waitFor()
    await chat.log.getByText('list of plants', { exact: true }).waitFor()
    await chat.log.getByRole('button', { name: /^Worked for/ }).waitFor()
    // `isVisible()` doesn't wait, so this has to follow the wait for the button, which shows that
    // the work has been folded away.
    assert.equal(await chat.log.getByText('I will look at the app.').isVisible(), false)
    await quorlin.until('the app to count as shaped', async () => {
      const [app] = await quorlin.call('workspace-list')
      return app?.name === 'Plants' && app.sourceState === 'shaped'
    })

    // The checkpoint bears the wish as its label but holds the app as it was before: its page is
    // still the blank one.
    const [checkpoint = assert.fail()] = await quorlin.call('checkpoints-list')
    assert.equal(checkpoint.label, WISH)
    const before = join(chat.paths.checkpointsDir, checkpoint.id, 'project', 'src', 'App.tsx')
    assert.match(readFileSync(before, 'utf8'), /blank canvas/)

    await quorlin.quit()
    // The engines of the first run must be gone before the second starts, so that what follows
    // can't come from one that lived on.
    await chat.enginesEnded()
    await chat.start()
    await chat.log.getByText('list of plants', { exact: true }).waitFor()
    await quorlin.app.getByText('Ivy').waitFor()
    await chat.button('Point at UI').click()
    await quorlin.until('an element to be chosen', async () => {
      // The page in the preview learns of the pointing a moment later. The field does nothing on a click.
      await quorlin.app.getByLabel('Plant').click({ force: true })
      return chat.button('Remove selected element').isVisible()
    })
    await chat.attachPictures(6)
    model.script({ text: 'It is wider, as in [the guide](https://plants.example/guide).' })
    await chat.ask('Make this wider')
    const { text, images } = model.requests[0]?.prompts.at(-1) ?? assert.fail()
    // The `s` flag lets the dots cross line breaks. The chosen element has to stand before the
    // question.
    assert.match(text, /<selected_element>.*"INPUT".*Make this wider/s)
    assert.equal(images.length, 6)
    assert.match(chat.heard(), /Make me a list of plants.*Make this wider/s)
    // The same `nativeSessionId` as before the restart shows that the engine's session was resumed
    // and not begun anew. The comparison is partial, so the earlier messages needn't be listed.
    assert.partialDeepStrictEqual(await chat.stored(), {
      nativeSessionId,
      messages: [{ text: 'Make this wider', pickedElement: { tagName: 'INPUT' } }],
    })
    await chat.log.getByRole('link', { name: 'the guide' }).click()
    assert.equal(await quorlin.nextOpenedAddress(), 'https://plants.example/guide')
  })
}
