/*
 * Changes the design of one running app through the chat window and checks the page, the sources
 * and the installed packages after each change. The agent is scripted: a subtest queues its tool
 * calls and closing text, then chooses a design. The subtests run in order, because each starts
 * from the design that the last one left. The plant created at the start has to show after every
 * change, which proves that the app's data survives.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ChatWindow } from '../chat/chat-window.ts'
import { enterClosedWorld } from '../support/closed-world.ts'
import { lockedPackages } from '../support/world/package-cache.ts'
import { PROJECT_ROOT } from '../support/world/places.ts'

const world = await enterClosedWorld({
  packages: lockedPackages(join(PROJECT_ROOT, 'design-packs/starters/material/package-lock.json')),
})

const TARGET = '.quorlin/design-migration-target'
/**
 * A reply without a tool call ends the agent's turn, and the change is then verified.
 */
const HANDOFF = { text: 'Ready for Quorlin verification.' }

/**
 * Both pages read and create the same records and differ only in the import and the button's tag,
 * so a plant made under one design shows under the other.
 */
const plantsPage = (imports: string, button: string) => `${imports}
import { useRecords } from '../quorlin/sync/client.js'

export function App() {
  const { data: plants } = useRecords<{ name: string }>('plants')
  const add = () => fetch('/api/plants', { method: 'POST' })
  return <main><${button} onClick={add}>Add</${button}>{plants.map(({ id, name }) => <p key={id}>{name}</p>)}</main>
}
`
const THEMED_PAGE = plantsPage("import { Button } from './components/ui/button'", 'Button')
const MATERIAL_PAGE = plantsPage("import '@material/web/button/filled-button.js'", 'md-filled-button')
const API = `import { syncStore } from './quorlin/sync/server.mjs'
export const routes = {
  'GET /api/health': () => ({}),
  'POST /api/plants': () => syncStore.create('plants', { name: 'Fern' }),
}`

const write = (path: string, content: string) => ({ tool: 'write', args: { path, content } })
const bash = (command: string) => ({ tool: 'bash', args: { command } })

test('an app with data goes from design to design', async (t) => {
  await using chat = await ChatWindow.open(world, 'openai', { designPackId: 'theme.base' })
  const { quorlin, model } = chat
  const inSource = (path: string) => join(chat.paths.sourceDir, path)
  const packageJson = () => readFileSync(inSource('package.json'), 'utf8')
  const toast = (text: string) => quorlin.page.getByText(text, { exact: true }).waitFor()
  const designIs = (label: string) => chat.button(`Design: ${label}. Change design`).waitFor()

  // Returns once the change is under way, not when it is done. Callers wait for the outcome
  // themselves, or interrupt it.
  async function choose(label: string): Promise<void> {
    await chat.button(/Change design$/).click()
    await quorlin.page.getByRole('dialog').getByText(label, { exact: true }).first().click()
    await chat.button('Use this design').click()
    await chat.button('Updating app design').waitFor()
  }

  async function restorePrevious(): Promise<void> {
    await chat.button(/Change design$/).click()
    // The wait for the question starts before the click, and both are awaited together, since the
    // restore cannot go on until the question is answered.
    const agreed = quorlin.nextDialog().then((question) => question.press('OK'))
    await Promise.all([chat.button('Restore previous').click(), agreed])
    await toast('Previous design restored')
    await quorlin.page.keyboard.press('Escape')
  }

  // `primary` is the value of the CSS variable `--primary`. It is empty where no style defines it,
  // which is how a Material 3 page is told from a Theme. A failed read counts as "not yet", so the
  // polling goes on.
  async function showsFernWith(primary: string): Promise<void> {
    await quorlin.appIsLive()
    await quorlin.until(`the plant beside a button in ${primary}`, () =>
      quorlin.app
        .locator('main', { hasText: 'Fern' })
        .evaluate((main) => Reflect.get(globalThis, 'getComputedStyle')(main).getPropertyValue('--primary'))
        // The frame is replaced at each start of the app.
        .then(
          (found) => found === primary,
          () => false,
        ),
    )
  }

  model.script(write('src/App.tsx', THEMED_PAGE), write('api.mjs', API), { text: 'Done.' })
  await chat.ask('Make me a list of plants')
  // The routes are in an api.mjs that this turn has just written, so the app restarts before its
  // button is used.
  await quorlin.call('app-runtime-restart')
  // Every attempt clicks Add again, so there may be several plants; hence `first()`.
  await quorlin.until('a plant', async () => {
    await quorlin.app.getByRole('button', { name: 'Add' }).click()
    return quorlin.app.getByText('Fern').first().isVisible()
  })

  await t.test('to another Theme, which the open chat knows of', async () => {
    model.script(HANDOFF)
    await choose('Mono')
    await toast('Mono is now your app’s design')
    await designIs('Mono')
    await showsFernWith('#737373')
    assert.match(JSON.stringify(model.requests[0]?.body), /<design_pack>[^<]*theme\.mono/)
  })

  await t.test('to a known system, after one correction', async () => {
    // The first handoff comes while the old components and utils.ts are still there, so
    // verification sends the agent back once. The last two entries answer that correction: it
    // deletes the leftovers and hands off again.
    model.script(
      write('src/App.tsx', MATERIAL_PAGE),
      bash(
        `cp ${TARGET}/src/styles.css src/ && sed -i '/^import tailwind/d; s/, tailwindcss()//' vite.config.mjs`,
      ),
      HANDOFF,
      bash('rm -r src/components/ui src/lib/utils.ts'),
      HANDOFF,
    )
    await choose('Material 3')
    await toast('Material 3 is now your app’s design')
    await showsFernWith('')
    // The inner button lives in the element's shadow root, so finding it proves that the Material
    // component really loaded.
    await quorlin.app.locator('md-filled-button').getByRole('button').waitFor()
    await chat.log.getByText('Quorlin is finishing Material 3').waitFor()
    // The packages that only the earlier Theme needed are gone from the manifest.
    assert.doesNotMatch(packageJson(), /tailwind|clsx|lucide|radix/)
    assert.ok(!existsSync(inSource(TARGET)))
  })

  await t.test('Stop puts the design back', async () => {
    // The change is stuck halfway: the first request removes the page, and the second is never
    // answered.
    model.script(bash('rm src/App.tsx'), 'silence')
    await choose('Soft Pop')
    await chat.requestArrived(2)
    await chat.button('Stop').click()
    await toast('Couldn’t use Soft Pop')
    await designIs('Material 3')
    await showsFernWith('')
    // After Stop the agent must not have been asked again.
    assert.equal(model.requests.length, 2)
  })

  await t.test('back to a Theme, and "Restore previous"', async () => {
    // The page is written after the copy, because the copied sources could bring an App.tsx of
    // their own.
    model.script(
      bash(`cp -r ${TARGET}/src ${TARGET}/vite.config.mjs .`),
      write('src/App.tsx', THEMED_PAGE),
      HANDOFF,
    )
    await choose('Modern Minimal')
    await toast('Modern Minimal is now your app’s design')
    await showsFernWith('#3b82f6')
    assert.doesNotMatch(packageJson(), /material/)

    await restorePrevious()
    await designIs('Material 3')
    await showsFernWith('')
  })

  // Both rounds begin and end in Material 3, so the second can follow the first.
  for (const end of ['quit', 'kill'] as const) {
    await t.test(`after a ${end} in the middle of a change the app comes back`, async () => {
      model.script(bash('rm src/App.tsx'), 'silence')
      await choose('Base')
      await chat.requestArrived(2)
      await quorlin[end]()
      await chat.start()
      // Quitting puts the design back by itself. A kill leaves no time for that, so the person
      // restores it after the next start.
      if (end === 'kill') await restorePrevious()
      await designIs('Material 3')
      await showsFernWith('')
    })
  }
})
