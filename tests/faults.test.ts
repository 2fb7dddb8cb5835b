/*
 * Puts a running installation through an endless loop in an app's page, a killed browser and a
 * missing app folder, and checks that it recovers or says what is wrong. One installation with two
 * apps serves the whole sequence, and the tests depend on their order. The second moves Plants to
 * the Trash, the third expects Recipes on the screen, and the last quits and deletes the folder of
 * Recipes.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { before, test } from 'node:test'
import type { WorkspacePaths } from '../host/workspaces/paths.ts'
import { enterClosedWorld, type Installation } from './support/closed-world.ts'

const world = await enterClosedWorld()

/** Counts its visits in `localStorage`, and goes into an endless loop when told to. */
const visitCounter = (name: string) => ({
  name,
  files: {
    'quorlin.json': JSON.stringify({ version: 2, app: { command: ['node', 'server.mjs'] } }),
    'index.html': `<!doctype html><h1></h1><script>
      localStorage.${name} = 'here'
      localStorage.visits = Number(localStorage.visits ?? 0) + 1
      document.querySelector('h1').textContent = '${name}'
      onbeforeunload = onpagehide = () => {}
      onmessage = ({ data }) => { if (data === 'loop') for (;;); }
    </script>`,
    'server.mjs': `
      import { readFileSync } from 'node:fs'
      import { createServer } from 'node:http'
      createServer((_, answer) => answer.setHeader('content-type', 'text/html').end(readFileSync('index.html')))
        .listen(process.env.PORT, process.env.HOST)`,
  },
})

let quorlin: Installation
let plants: WorkspacePaths
let recipes: WorkspacePaths

before(async () => {
  quorlin = await world.install()
  plants = await quorlin.addApp(visitCounter('Plants'))
  recipes = await quorlin.addApp(visitCounter('Recipes'))
  // The first test looks for the page of Plants right after the start, so Plants is marked as
  // opened before it.
  quorlin.registry.markOpened(plants.localWorkspaceId)
  await quorlin.start()
})

/** What the app's page finds in its storage, once it has been loaded more than `visits` times. */
function storageOf(name: string, visits = 0): Promise<Record<string, string>> {
  const look = async () => {
    const heading = quorlin.app.getByRole('heading', { name })
    // The frame, or the page around it, may be replaced at any moment.
    const stored = await heading
      .evaluate(() => JSON.stringify(localStorage), null, { timeout: 2000 })
      .catch(() => '{}')
    // A failed look yields `{}`, whose count becomes NaN; NaN is greater than nothing, so the next
    // look follows. With `visits` at 2, a stored count of 2 is still the old page and 3 is a new
    // load.
    return Number(JSON.parse(stored).visits) > visits && JSON.parse(stored)
  }
  return quorlin.until(`the page of ${name}`, look)
}

/**
 * `postMessage` only queues the message, so this call doesn't wait for the loop that the page's
 * `onmessage` enters.
 */
const sendIntoLoop = () => quorlin.page.evaluate(`frames[0].postMessage('loop', '*')`)

/** The page that asks is replaced before it gets an answer. */
const switchTo = ({ localWorkspaceId }: WorkspacePaths) =>
  quorlin.page.evaluate(`void quorlin.workspaceOpen(${JSON.stringify({ localWorkspaceId })})`)

test('what an app keeps in the browser stays with it, over a restart and a switch that end an endless loop', async () => {
  const first = await storageOf('Plants')
  await sendIntoLoop()
  await quorlin.call('app-runtime-restart')
  // A higher count shows two things: the page was loaded again, and its storage was kept. Emptied
  // storage would start again at 1.
  const restarted = await storageOf('Plants', Number(first.visits))
  await sendIntoLoop()
  await switchTo(recipes)
  // Each page stores a key with its own name, so a `Plants` key here would mean that the two apps
  // share their storage.
  assert.equal((await storageOf('Recipes')).Plants, undefined)
  await switchTo(plants)
  assert.equal((await storageOf('Plants', Number(restarted.visits))).Recipes, undefined)
})

test('the page after the switch says that the app was moved to the Trash', async () => {
  const { page } = quorlin
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Delete' }).click()
  await page.getByRole('button', { name: 'Move app to Trash' }).click()
  await page.getByLabel('App name').fill('Plants')
  // Listens before Enter is pressed, or the navigation could be over before anyone waits for it.
  // The app's own frame navigates too, hence the comparison with the main frame.
  const reloaded = page.waitForEvent('framenavigated', (frame) => frame === page.mainFrame())
  await page.keyboard.press('Enter')
  await reloaded
  await page.getByText('Moved “Plants” to Trash.').waitFor()
})

test('after its browser was killed, Quorlin comes back', async () => {
  await storageOf('Recipes')
  // Chromium's lock on its profile is a link to "<host name>-<process id>".
  const lock = readlinkSync(join(quorlin.paths.globalRoot, 'desktop', 'browser', 'SingletonLock'))
  // The host name may contain hyphens itself, so the last part counts: `my-host-4711` gives 4711.
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL')
  await quorlin.cameBack()
  await storageOf('Recipes')
})

test('a start that fails because an app’s folder is gone says so', async () => {
  await quorlin.quit()
  rmSync(recipes.workspaceRoot, { recursive: true })
  // Waits for `exit` from the launch on, so the event can't slip by while the dialog is answered.
  // Its arguments are the exit code and the signal, here 1 and none.
  const exit = once(quorlin.launch(), 'exit')
  const box = await quorlin.nextDialog()
  assert.match(
    box.text,
    /check for an update\.\n\nWorkspace storage is missing: Recipes\n+There is no folder /,
  )
  box.press('Quit')
  assert.deepEqual(await exit, [1, null])
})
