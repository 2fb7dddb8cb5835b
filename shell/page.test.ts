/*
 * Runs the page in a browser against a scripted host and checks it as a person would use it: by
 * keyboard, by pointer, by what is on the screen and by the calls that reach the host. `play` sets
 * the scene and the host's answers, `settled` is awaited before what must not be measured or typed
 * too early, and `calls` reads what the host was asked. Most tests share one tab, so what one
 * leaves on it can reach the next; the accessibility tests have a pool of tabs of their own.
 * Several tests answer requests to the app's origin themselves, to make files fail or change.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, describe, test } from 'node:test'
import type { AxeResults } from 'axe-core'
import type { Dialog, Locator } from 'playwright-core'
import { transformWithOxc } from 'vite'
import { until } from '../tests/support/until.ts'
import { LACKS } from './preview-script/page-state.ts'
import type { Tab } from './testing/browser.ts'
import { sampleDesigns } from './testing/sample-designs.ts'
import { scenes } from './testing/scenes.ts'
import { runtimeStatus } from './testing/small-host.ts'
import { openTestTab, TEST_WINDOW } from './testing/test-tab.ts'

/**
 * Exists only inside the tested page, once `axeSource` has been evaluated there. Here it is a type
 * for the functions that are sent to the page.
 */
declare const axe: { run(context: object, options: object): Promise<AxeResults> }

const axeSource = readFileSync(new URL(import.meta.resolve('axe-core/axe.min.js')), 'utf8')
const { stage, page, play, settled, button, calls } = await openTestTab()

const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'))
/**
 * Matches the element only while it has the focus, so waiting for it is also waiting for the focus
 * to arrive.
 */
const focused = (element: Locator) => element.and(page.locator(':focus'))

/**
 * Returns the frame of the app itself, for tests that run code in it. The frame is looked up only
 * after the iframe has stopped being inert.
 */
async function showApp() {
  await play({ app: '/' })
  await page.locator('iframe:not([inert])').waitFor()
  return page.frames().find((frame) => frame.url().startsWith(stage.appOrigin))!
}

/** The browser routes the pointer into a frame only once it has drawn that frame, which the highlight proves. */
async function pick(element: Locator) {
  const highlight = page.frameLocator('iframe').locator('[popover=manual]:not(.idle)')
  const { x, y } = (await element.boundingBox())!
  // Two different points in each round make sure that the pointer really moves, even when it
  // already rests on the second one from the round before.
  await until('the highlight', async () => {
    await page.mouse.move(x + 8, y + 8)
    await page.mouse.move(x + 9, y + 9)
    return highlight.isVisible()
  })
  await page.mouse.click(x + 9, y + 9)
}

/** What a checker finds wrong with the screen, with the contrast seen in light and dark. */
async function faultsOf({ page: screen, settled }: Tab): Promise<string[]> {
  await screen.evaluate(axeSource)
  // A colour caught in the middle of a fade would give a wrong contrast.
  await screen.addStyleTag({ content: '* { animation: none !important }' })
  // Without `runOnly` all of the checker's default rules apply. The dark round repeats just the
  // contrast, since the colours are what the scheme changes.
  const check = async (colorScheme: 'light' | 'dark', runOnly?: string[]) => {
    await screen.emulateMedia({ colorScheme })
    // The class follows the emulated scheme with a delay, and a check before that would see the
    // old colours.
    await screen.locator(colorScheme === 'dark' ? 'html.dark' : 'html:not(.dark)').waitFor()
    await settled()
    const { violations } = await screen.evaluate(
      (runOnly) => axe.run(document, { iframes: false, resultTypes: ['violations'], runOnly }),
      runOnly,
    )
    return violations.flatMap(({ id, nodes }) =>
      nodes
        // Menus and tooltips float outside the landmarks, and a tooltip opens by the clock under a resting pointer.
        .filter((node) => id !== 'region' || !node.html.startsWith('<div data-radix-popper'))
        .map((node) => `${id}: ${node.html} ${node.failureSummary}`),
    )
  }
  return [...(await check('light')), ...(await check('dark', ['color-contrast']))]
}

// A test for each scene, since the time limit is each test's own.
describe('every screen can be used by everyone, in light and dark', { concurrency: 4 }, () => {
  // A tab returns to the pool only when its test is over, failed or not, so two running tests
  // never share one. With four tests at a time, no more than four tabs are opened.
  const idleTabs: Tab[] = []
  after(() => Promise.all(idleTabs.map((tab) => tab.close())))
  for (const [name, scene] of Object.entries(scenes)) {
    test(name, async (t) => {
      const tab = idleTabs.pop() ?? (await stage.openTab(TEST_WINDOW))
      t.after(() => idleTabs.push(tab))
      await tab.play(scene)
      assert.deepEqual(await faultsOf(tab), [])
    })
  }
})

test('the first app is named before anything else', async () => {
  await play(scenes.onboarding!)
  const dialog = page.getByRole('dialog', { name: 'Make it yours' })
  // Neither Escape nor a click beside the dialog may close it: the steps that follow still need
  // its fields.
  await page.keyboard.press('Escape')
  await page.mouse.click(5, 5)
  // A name of blanks counts as no name, so even skipping stays disabled.
  await page.getByLabel('App name').fill('   ')
  assert.equal(await dialog.getByRole('button', { name: 'Skip for now' }).isDisabled(), true)
  // The field cuts the 130 letters to its limit of 120.
  await page.getByLabel('App name').fill('x'.repeat(130))
  assert.equal((await page.getByLabel('App name').inputValue()).length, 120)
  await page.getByLabel('App name').fill('Garden diary')
  await dialog.getByRole('button', { name: 'Next design' }).click()
  await dialog.getByText('Mono 2 / 11').waitFor()
  await page.getByLabel('App name').press('Enter')
  await dialog.waitFor({ state: 'detached' })
  // Enter in the name field takes the design that was on show, and the host is asked for it
  // exactly once.
  assert.deepEqual(await calls('designPackInitialize'), [{ id: 'theme.mono' }])
  await page.getByRole('button', { name: 'Garden diary' }).waitFor()
})

test('apps come, go and come back without a mouse', async (t) => {
  const questions: string[] = []
  // Accepts each question of the browser and keeps its text for the comparison at the end. The
  // handler is taken off afterwards because the other tests use the same page.
  const agree = (dialog: Dialog) => {
    questions.push(dialog.message())
    void dialog.accept()
  }
  page.on('dialog', agree)
  t.after(() => page.off('dialog', agree))
  await play({ app: '/' })
  const items = page.getByRole('menuitem', { disabled: false })
  // Opens the menu from the button of the open app and walks down to the item one arrow key at a
  // time. Each step waits for the focus, so that no key press overtakes the menu: an item at index
  // 2 takes two presses.
  async function choose(openApp: string, item: string) {
    await button(openApp).press('Enter')
    await focused(items.first()).waitFor()
    const names = await items.evaluateAll((all) => all.map((each) => each.ariaLabel ?? each.textContent))
    assert.ok(names.includes(item), `${item} is not among ${names}`)
    for (let place = 1; place <= names.indexOf(item); place++) {
      await page.keyboard.press('ArrowDown')
      await focused(items.nth(place)).waitFor()
    }
    await page.keyboard.press('Enter')
  }
  async function typeName(name: string) {
    await focused(page.getByLabel('App name')).waitFor()
    await settled()
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
  }
  // Another app brings the page anew: what is typed before it is there gets lost.
  async function switching(act: () => Promise<void>) {
    // The wait for `load` starts before the action, as a quick load could otherwise be over before
    // anyone listens.
    await Promise.all([page.waitForEvent('load'), act()])
    await page.locator('textarea:focus').waitFor()
  }

  await choose('Recipe box', 'New app')
  await switching(() => typeName('Garden diary'))
  await choose('Garden diary', 'Rename current app…')
  await typeName('Orchard')
  // After the renaming the focus has to be back on the button, which by now bears the new name.
  await focused(button('Orchard')).waitFor()

  // Orchard goes to the Trash twice: once to be restored and opened again, and once to be deleted
  // for good.
  await switching(() => choose('Orchard', 'Move current app to Trash'))
  await choose('Recipe box', 'Restore Orchard')
  await focused(button('Recipe box')).waitFor()
  await switching(() => choose('Recipe box', 'Orchard'))
  await switching(() => choose('Orchard', 'Move current app to Trash'))
  await choose('Recipe box', 'Delete Orchard permanently')
  await page.waitForFunction(() => scriptedHost.callsOf('workspaceDelete').length === 1)
  await focused(button('Recipe box')).press('Enter')
  await items.first().waitFor()
  // `Reading list` is expected to match, which proves that the menu was filled when Orchard was
  // looked for.
  assert.deepEqual(await items.filter({ hasText: /Orchard|Reading/ }).allInnerTexts(), ['Reading list'])
  assert.deepEqual(questions, [
    'Move “Orchard” to Trash?',
    'Move “Orchard” to Trash?',
    'Permanently delete “Orchard”? This cannot be undone.',
  ])
})

test('the keyboard keeps its place when a dialog closes, and never lands on what undoes work', async () => {
  // The focus goes into the dialog's password field, and after Escape back to the very button that
  // opened the dialog.
  await play(scenes['recovery points']!)
  await button('Export').first().press('Enter')
  await focused(page.getByPlaceholder('Recovery password', { exact: true })).waitFor()
  await settled()
  await page.keyboard.press('Escape')
  await focused(button('Export').first()).waitFor()

  // An active design with a `migration` is what makes the chooser offer the way back in this
  // scene.
  const migration = { checkpointId: 'checkpoint-000001', previousDesignPackId: null, completedAt: '' }
  const active = { id: 'theme.mono', migration }
  await play({ answers: { designPacksCatalog: { value: { packs: sampleDesigns, active } } } })
  await button(/Change design$/).press('Enter')
  await button('Restore previous').waitFor()
  // The focus belongs on the active design. On `Restore previous`, a stray Enter would start to
  // undo the change.
  await focused(button('Mono')).waitFor()
})

test('the design chooser says that the previous design is on its way back', async () => {
  const migration = { checkpointId: 'checkpoint-000001', previousDesignPackId: null, completedAt: '' }
  const active = { id: 'theme.mono', migration }
  const designPacksCatalog = { value: { packs: sampleDesigns, active } }
  // The rollback never gets its answer, so the message about the running update stays long enough
  // to be seen.
  await play({ answers: { designPacksCatalog, designPackRollback: 'never' } })
  await button(/Change design$/).click()
  // The handler has to be there before the click, since the browser's question holds up the page
  // until it is answered.
  page.once('dialog', (question) => question.accept())
  await button('Restore previous').click()
  await page.getByRole('dialog').getByRole('status').getByText('Updating your app…').waitFor()
})

test('the window looks as it was left', async () => {
  // Runs ahead of the page's own scripts at every load. The first change of the ready state comes
  // before deferred scripts run, and `??=` keeps the class from that moment, so a theme that is
  // set only later would show up as a wrong first look.
  await page.addInitScript(() =>
    document.addEventListener('readystatechange', () => {
      document.documentElement.dataset.firstLook ??= document.documentElement.className
    }),
  )
  await play({ app: '/' })
  async function chatWidth() {
    const chat = page.getByRole('region', { name: 'Chat' })
    await chat.waitFor()
    await settled()
    return Math.round((await chat.boundingBox())!.width)
  }
  // Measured before anything is changed: the broken layouts at the end must lead back to this
  // width.
  const usual = await chatWidth()

  await page.keyboard.press('Control+k')
  await focused(page.getByRole('combobox')).fill('dark')
  await page.getByRole('option', { name: 'Theme: Dark', selected: true }).waitFor()
  await page.keyboard.press('Enter')
  assert.equal(await isDark(), true)
  await page.locator('textarea:focus').waitFor()
  await page.getByRole('separator').press('ArrowRight')
  const wide = await chatWidth()
  assert.ok(wide > usual)

  // Zen mode takes the chat off the page altogether, and its width has to survive that as well as
  // the reload below.
  await page.evaluate(() => scriptedHost.send('onZenChanged', { zen: true }))
  await page.getByRole('region', { name: 'Chat' }).waitFor({ state: 'detached' })
  await page.evaluate(() => scriptedHost.send('onZenChanged', { zen: false }))
  assert.equal(await chatWidth(), wide)

  await page.reload()
  assert.equal(await page.locator('html').getAttribute('data-first-look'), 'dark')
  assert.equal(await chatWidth(), wide)

  // The stored layouts are in turn no object, cut-off JSON, a list, a width that is no number, and
  // widths of zero. None of them may keep the page from showing its usual width.
  for (const broken of ['null', '{"chat"', '[1]', '{"chat":"wide","app":3}', '{"chat":0,"app":0}']) {
    await page.evaluate((layout) => localStorage.setItem('quorlin-panes', layout), broken)
    await page.reload()
    assert.equal(await chatWidth(), usual, broken)
  }
})

test('typing finds a command by each of its names, and by no letters that are merely in it', async () => {
  await showApp()
  // Zen mode is on so that the command reads `Show controls`.
  await page.evaluate(() => scriptedHost.send('onZenChanged', { zen: true }))
  await page.keyboard.press('Control+k')
  const found: Record<string, string> = {
    zen: 'Show controls',
    chats: 'Toggle conversations',
    'point at ui': 'Point at app element',
    checkpoints: 'Open Shapes & Recovery',
    trash: 'Open Delete',
    gpt: 'gpt-large',
  }
  for (const [typed, command] of Object.entries(found)) {
    await page.getByRole('combobox').fill(typed)
    // The selected option is the one that Enter would run, so it isn't enough that the command is
    // somewhere in the list.
    await page.getByRole('option', { name: command, selected: true }).waitFor()
  }
})

test('a control that its own action disables gets the focus back', async () => {
  // The host refuses the new name in this scene. A disabled control loses the focus, so the field
  // has to get it back once it can be used again.
  await play(scenes['rename refused']!)
  await focused(page.getByLabel('App name')).waitFor()
})

test('a click into the app closes the list of models', async () => {
  await showApp()
  await button(/^Select model/).click()
  const picker = page.getByRole('dialog', { name: 'Select model' })
  await picker.waitFor()
  // Pointer events inside a frame don't reach the document around it, so closing the list can't
  // rest on hearing the click there.
  const { x, y } = (await page.locator('iframe').boundingBox())!
  await page.mouse.click(x + 50, y + 50)
  await picker.waitFor({ state: 'detached' })
})

test('in the dark an app that paints no background can be read', async (t) => {
  // The scheme belongs to the shared tab and would carry over into the next tests.
  t.after(() => page.emulateMedia({ colorScheme: 'light' }))
  await page.emulateMedia({ colorScheme: 'dark' })
  const app = await showApp()
  const ink = await app.evaluate(() => {
    // The app declares that it knows both schemes but sets no colours, so the browser gives it
    // white text. The ground behind it then has to come from the iframe element.
    document.head.innerHTML = '<meta name="color-scheme" content="light dark">'
    return getComputedStyle(document.body).color
  })
  const paper = await page.locator('iframe').evaluate((frame) => getComputedStyle(frame).backgroundColor)
  assert.equal(ink, 'rgb(255, 255, 255)')
  assert.notEqual(paper, ink)
})

test('a person points at a part of the app, and only the app’s own page is heard', async () => {
  const app = await showApp()
  const toggle = page.getByRole('button', { name: 'Point at UI' })
  const cover = page.frameLocator('iframe').locator('div[popover]')

  // The script in the app's page must leave no global of this name for the app to find.
  assert.equal(await app.evaluate(() => typeof globalThis.quorlin), 'undefined')
  await toggle.click()
  await cover.waitFor()
  // Pointing ends with Escape in two places: here with the focus in the shell, and below with the
  // focus inside the app, where the shell's own page gets no key events.
  await page.keyboard.press('Escape')
  await cover.waitFor({ state: 'detached' })

  await toggle.click()
  await cover.waitFor()
  await app.locator('h1').focus()
  await page.frameLocator('iframe').locator('body').press('Escape')
  await cover.waitFor({ state: 'detached' })
  await toggle.and(page.locator('[aria-pressed=false]')).waitFor()

  // A frame nested in the app sends the shell the message of a finished selection. The second
  // message goes to the app's page, so the promise resolves only after the first has been posted.
  await app.evaluate(() => {
    const nested = document.body.appendChild(document.createElement('iframe'))
    nested.srcdoc = `<script>top.postMessage({ __quorlin: 'element-picker:selected', element: {} }, '*')
      parent.postMessage('posted', '*')</script>`
    return new Promise((posted) => addEventListener('message', posted, { once: true }))
  })
  await toggle.click()
  await pick(app.getByRole('button', { name: 'Add recipe' }))
  await page.getByText('Selected: button “Add recipe”').waitFor()
  await page.locator('textarea:focus').waitFor()
  // Escape in the palette may close only the palette. The selected element has to be there still,
  // as its remove button is clicked next.
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Command palette' }).waitFor()
  await settled()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove selected element' }).click()
  await page.getByText('Selected:').waitFor({ state: 'detached' })
})

test('while pointing the app hears nothing of the pointer, and what is seen is what is taken', async () => {
  const app = await showApp()
  await app.evaluate(() => {
    // The button is hard to reach for an ordinary hit test: it is disabled, ignores the pointer
    // and lies in an open popover under an invisible layer that covers the window.
    document.body.innerHTML = `
      <div popover style="padding: 20px"><button disabled style="pointer-events: none">Archive</button>
        <div style="position: fixed; inset: 0; pointer-events: none"></div></div><output></output>`
    document.querySelector<HTMLElement>('[popover]')!.showPopover()
  })
  await page.getByRole('button', { name: 'Point at UI' }).click()
  await app.locator('[popover=manual]').waitFor()
  // The app listens on window and document in the capture phase, where it would hear an event
  // before any element does. The output has to stay empty all the same.
  await app.evaluate(() => {
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
      for (const target of [window, document]) {
        target.addEventListener(type, () => document.querySelector('output')!.append(`${type} `), true)
      }
    }
  })
  await pick(app.getByRole('button', { name: 'Archive' }))
  await page.getByText('Selected: button “Archive”').waitFor()
  assert.equal(await app.locator('output').textContent(), '')
  // The popover that is left is the app's own: pointing has removed its layer and has not closed
  // what the app had open.
  assert.equal(await app.locator(':popover-open').count(), 1)
})

test('what fails in the app is reported with its place in the source', async () => {
  const app = await showApp()
  const written = `interface Recipe {
    name: string
  }
  console.error('Lost %s', 'recipe')
  throw new Error('Oops' as string)`
  const served = await transformWithOxc(written, 'broken.ts', { sourcemap: true })
  const map = Buffer.from(JSON.stringify(served.map)).toString('base64')
  // Reports name the file without the `?t=1` under which it is served.
  const source = `${stage.appOrigin}/broken.ts`
  await page.route(`${source}?t=1`, (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: `${served.code}\n//# sourceMappingURL=data:application/json;base64,${map}`,
    }),
  )
  const packages = `${stage.appOrigin}/node_modules/.vite/deps`
  await page.route(`${packages}/*`, (route) => route.fulfill({ contentType: 'text/javascript', body: '' }))
  const failInPackages = (message: string) =>
    app.evaluate((message) => {
      // The trace names two packages with different versions. That alone is no sign of a double
      // React, so the first failure is reported.
      const stack = `Error
      at exports.useState (${origin}/node_modules/.vite/deps/react.js?v=2d0a0d00:297:35)
      at renderWithHooks (${origin}/node_modules/.vite/deps/react-dom_client.js?v=79a3b85e:4212:19)`
      console.error(Object.assign(new Error(message), { stack }))
    }, message)
  await app.addScriptTag({ url: `${packages}/react.js?v=2d0a0d00` })
  await failInPackages('Each package has a version of its own')
  // Now the same package is loaded under a second version, and the failure that follows isn't
  // reported. That is why three reports are expected below: the first failure and the two from
  // `broken.ts`.
  await app.addScriptTag({ url: `${packages}/react.js?v=79a3b85e` })
  await failInPackages('Soon loaded anew, with one React')
  await app.addScriptTag({ url: `${source}?t=1` })
  await page.waitForFunction(() => scriptedHost.callsOf('reportDiag').length === 3)
  // A module that can't be loaded rejects here and also brings the fourth report, which has no
  // place in a source.
  await assert.rejects(app.addScriptTag({ url: `${stage.appOrigin}/lost.ts`, type: 'module' }))
  await page.waitForFunction(() => scriptedHost.callsOf('reportDiag').length === 4)
  const [inPackages, ...reports] = (await calls('reportDiag')) as { message: string; stack: string }[]
  assert.equal(inPackages!.message, 'Error: Each package has a version of its own')
  assert.deepEqual(
    reports.map(({ stack, ...report }) => report),
    [
      { kind: 'runtime', level: 'console.error', message: 'Lost recipe', source, line: 4, column: 11 },
      { kind: 'runtime', level: 'error', message: 'Uncaught Error: Oops', source, line: 5, column: 9 },
      { kind: 'runtime', level: 'error', message: 'Could not load /lost.ts, or a module that it imports' },
    ],
  )
  assert.match(reports[1]!.stack, /^Error: Oops/)
  // Half of this address looks like a place in a file. The app's own call must not fail over it.
  await app.evaluate(() => console.error(new Error('Nothing answers at http://[fd00:1:2::3]/')))
})

test('after the assistant’s turn, a page that lacks a part of the app is loaded anew, and a sound one is left alone', async () => {
  // This client hands the `on` of a hot context to `addEventListener`, so the test can play Vite's
  // events by dispatching them on the app's window.
  const body = `export const createHotContext = () => ({ on: (name, tell) => addEventListener(name, tell) })`
  const script = { contentType: 'text/javascript', body }
  await page.route(`${stage.appOrigin}/@vite/client`, (route) => route.fulfill(script))
  // Each new page of the app needs the client again. The frame is returned because the one before
  // it is gone after a reload.
  async function updatedApp() {
    await page.locator('iframe:not([inert])').waitFor()
    const frame = page.frames().find((other) => other.url().startsWith(stage.appOrigin))!
    await frame.addScriptTag({ type: 'module', url: `${stage.appOrigin}/@vite/client` })
    return frame
  }
  await play({ app: '/' })
  let app = await updatedApp()
  await page.route(`${stage.appOrigin}/lost*`, (route) => route.fulfill({ status: 404 }))
  // The date lies two seconds ahead, so the file counts as changed after the page fetched it.
  await page.route(`${stage.appOrigin}/changed.*`, (route) => {
    const changedAt = new Date(Date.now() + 2000).toUTCString()
    const headers = { 'content-type': 'image/svg+xml', 'last-modified': changedAt }
    return route.fulfill({ headers, body: '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>' })
  })
  await page.route(`${stage.appOrigin}/`, (route) =>
    route.request().method() === 'HEAD'
      ? route.fulfill({ headers: { 'last-modified': new Date().toUTCString() } })
      : route.fallback(),
  )
  // Ends a turn as the host does: the app is to be loaded anew only if it has missed something
  // since `turnBeganAt`.
  const turnEnds = (turnBeganAt = Date.now()) =>
    page.evaluate((turnBeganAt) => {
      scriptedHost.send('onReloadApp', { ifMissed: { turnBeganAt, changedAt: Date.now() } })
    }, turnBeganAt)
  await page.route(`${stage.appOrigin}/src/*`, (route) => route.fulfill({ ...script, body: '' }))
  let isBroken = true
  // While it is broken, the module fails together with Vite's own error event, as it does for code
  // that can't be built.
  await page.route(`${stage.appOrigin}/src/broken.ts`, async (route) => {
    if (isBroken) await app.evaluate(() => dispatchEvent(new Event('vite:error')))
    await route.fulfill({ ...script, status: isBroken ? 404 : 200, body: '' })
  })
  const update = (path: string) =>
    app.evaluate((path) => {
      for (const type of ['vite:beforeUpdate', 'vite:afterUpdate'])
        dispatchEvent(Object.assign(new Event(type), { updates: [{ path }] }))
    }, path)
  // Plays a turn with a proper update and checks that no further load is asked for. The listener
  // is set up before the turn ends, so the page's answer can't slip by. Its `setTimeout` lets the
  // shell's own handler deal with that answer first.
  async function staysAfterTurn() {
    const answered = page.evaluate(
      () =>
        new Promise<void>((resolve) =>
          addEventListener('message', ({ data }) => data.__quorlin === 'page-state' && setTimeout(resolve)),
        ),
    )
    const loads = (await calls('workspaceUrl')).length
    const beganAt = Date.now()
    await update('/src/App.tsx')
    await turnEnds(beganAt)
    await answered
    await settled()
    assert.equal((await calls('workspaceUrl')).length, loads)
  }
  // None of these is a reason to load anew: data that isn't there, a picture that was missing from
  // the start, and a picture that never came from the app's server.
  await app.evaluate(async () => {
    await fetch('/lost.json')
    const lost = Object.assign(new Image(), { src: '/lost.png' })
    document.body.append(lost)
    await lost.decode().catch(() => {})
    const foreign = new Image()
    document.body.append(foreign)
    await new Promise((failed) => Object.assign(foreign, { onerror: failed, src: 'data:image/png,lost' }))
    // All that can be seen lies inside a web component.
    const box = document.createElement('recipe-box')
    box.attachShadow({ mode: 'open' }).innerHTML = '<p>Six recipes for this week</p>'
    document.body.replaceChildren(box)
  })
  await staysAfterTurn()
  // A page without a word of text isn't empty either, as long as something in it can be seen.
  await app.evaluate(() => {
    document.body.innerHTML = '<div style="width: 9px; height: 9px; background: green"></div>'
  })
  await staysAfterTurn()
  // Another page could not show more of what can't be built.
  await app.evaluate(() => import(`${location.origin}/src/broken.ts`).catch(() => {}))
  await staysAfterTurn()

  // Each entry makes the page lack one thing and names the key of `LACKS` that the report must
  // give as the reason. In the `update` case with `vite:beforeUpdate`, an update begins and never
  // ends.
  const failures: [fail: () => unknown, reason: keyof typeof LACKS][] = [
    [() => import(`${origin}/lost.js`).catch(() => {}), 'script'],
    [() => document.body.style.setProperty('background', 'url(/changed.svg)'), 'file'],
    [() => fetch('/changed.md').then((answer) => answer.text()), 'file'],
    [
      () => console.error('[vite]', 'Failed to reload /src/App.tsx. This could be due to syntax errors'),
      'update',
    ],
    [() => document.querySelector('main')!.remove(), 'everything'],
    [() => dispatchEvent(new Event('vite:beforeUpdate')), 'update'],
    [
      () => {
        document.body.append(Object.assign(document.createElement('div'), { id: 'root' }))
        reportError(new Error('The app has crashed'))
      },
      'app',
    ],
    [() => {}, 'notice'],
  ]
  // From here on the module can be built, so a new page would help and has to come.
  isBroken = false
  for (const [fail, reason] of failures) {
    // Taken before the update, so that the update falls within the turn.
    const beganAt = Date.now()
    // Tailwind's style sheet comes also for a text that only the app's server reads.
    await update(reason === 'notice' ? '/src/styles.css' : '/src/App.tsx')
    await app.evaluate(fail)
    // Waits from before the turn's end, since the old frame may be detached at once.
    const replaced = page.waitForEvent('framedetached')
    await turnEnds(beganAt)
    await replaced
    const notes = (await calls('reportDiag')) as { message: string }[]
    assert.equal(notes.at(-1)!.message, `The app’s page is loaded anew: ${LACKS[reason]}`)
    // The route and `update` above use this variable, so it has to point to the new frame.
    app = await updatedApp()
  }
})

test('what a page has missed under a person who uses it is not forgotten when the next turn ends', async () => {
  await page.route(`${stage.appOrigin}/@vite/client`, (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: `export const createHotContext = () => ({ on: (name, tell) => addEventListener(name, tell) })`,
    }),
  )
  await play({ app: '/' })
  const app = page.frames().find((other) => other.url().startsWith(stage.appOrigin))!
  await app.addScriptTag({ type: 'module', url: `${stage.appOrigin}/@vite/client` })
  // A click marks the page as in use, so it is kept and only says what it lacks.
  await app.getByRole('heading').click()
  // Ends a turn and returns what the page says it lacks, or null for nothing.
  const turnEnds = (turnBeganAt: number) =>
    page.evaluate((turnBeganAt) => {
      const answered = new Promise<string | null>((done) =>
        addEventListener('message', ({ data }) => data.__quorlin === 'page-state' && done(data.lacks)),
      )
      scriptedHost.send('onReloadApp', { ifMissed: { turnBeganAt, changedAt: Date.now() } })
      return answered
    }, turnBeganAt)
  const update = () =>
    app.evaluate(() => {
      for (const type of ['vite:beforeUpdate', 'vite:afterUpdate'])
        dispatchEvent(Object.assign(new Event(type), { updates: [{ path: '/src/App.tsx' }] }))
    })
  // The update comes after the turn has ended and still makes up for it: the first answer is
  // `notice`, and the second, for the same turn, is null.
  const toldLate = Date.now()
  assert.equal(await turnEnds(toldLate), 'notice')
  await update()
  assert.equal(await turnEnds(toldLate), null)
  // This turn brings no update. The next one does, but that doesn't make up for the turn before,
  // so the last answer is still `notice`.
  assert.equal(await turnEnds(Date.now()), 'notice')
  const beganAt = Date.now()
  await update()
  assert.equal(await turnEnds(beganAt), 'notice')
})

/**
 * An app that gets in the way of any script beside it. Its constants hide built-in names from
 * every script in the page, its `fetch` only writes to the title, and it logs values that fail
 * when they are read, such as a revoked proxy. At the end it replaces its whole document, and with
 * it what was attached to the old one.
 */
const CARELESS_APP = `<!doctype html><main>Careless</main><script>
  const URL = '/api', Set = 1, performance = 2, setTimeout = 3
  class Map {}
  const hear = (what) => document.title += what
  for (const type of ['error', 'unhandledrejection']) addEventListener(type, () => hear(type))
  window.fetch = hear
  const { proxy, revoke } = Proxy.revocable({}, {})
  revoke()
  const oddError = Object.assign(new Error('Odd'), { stack: 7 })
  for (const value of [proxy, oddError, { toJSON() { throw oddError } }, Object.create(null)]) console.error(value)
  document.open()
  document.write('<main>Written anew</main><img src="/lost.png"><iframe sandbox="allow-scripts" srcdoc="Framed"></iframe>')
  document.close()
</script>`

test('an app feels nothing of the script in its page, and is heard whatever it does', async () => {
  // Counts how often the app is fetched, which shows a reload that nothing else here would.
  let visits = 0
  await page.route(`${stage.appOrigin}/careless`, (route) => {
    visits += 1
    return route.fulfill({ contentType: 'text/html', body: CARELESS_APP })
  })
  const errors: string[] = []
  page.on('pageerror', ({ message }) => errors.push(message))
  await play({ app: '/careless' })
  const app = page.frames().find((other) => other.url().startsWith(stage.appOrigin))!
  // A person who uses it keeps it.
  await app.getByText('Written anew').click()
  const messages = async () =>
    ((await calls('reportDiag')) as { message: string }[]).map(({ message }) => message)
  await page.waitForFunction(() => scriptedHost.callsOf('reportDiag').length === 4)
  // In the order of the logged values: the revoked proxy, the error whose stack is a number, the
  // object whose `toJSON` throws, and the object without a prototype.
  assert.deepEqual(await messages(), ['a value that can’t be read', 'Error: Odd', '[object Object]', '{}'])
  // The page must still answer after it has been written anew. The listener is there before the
  // question is sent.
  const answer = page.evaluate(
    () =>
      new Promise((done) =>
        addEventListener('message', ({ data }) => data.__quorlin === 'page-state' && done(data)),
      ),
  )
  await page.evaluate(() => {
    const now = Date.now()
    scriptedHost.send('onReloadApp', { ifMissed: { turnBeganAt: now, changedAt: now } })
  })
  await answer
  // A call to the app's own `fetch` after the rewriting would have left its argument in the title.
  assert.equal(await app.title(), '')
  await page.frameLocator('iframe').frameLocator('iframe').getByText('Framed').waitFor()
  assert.deepEqual(errors, [])
  assert.equal(visits, 1)
})

test('an app whose server bundled a package anew meanwhile is loaded once more, and no oftener', async () => {
  const app = await showApp()
  // Vite answers with 504 when a bundled package is out of date.
  await page.route(`${stage.appOrigin}/package.js`, (route) => route.fulfill({ status: 504 }))
  const importPackage = () =>
    app.evaluate(() => {
      const script = Object.assign(document.createElement('script'), { type: 'module', src: '/package.js' })
      document.head.append(script)
    })
  // The first failure loads the app anew. The second has to end in a report instead, or an app
  // whose package stays out of date would load for ever.
  const loadedAgain = page.waitForEvent('framenavigated')
  await importPackage()
  await loadedAgain
  await app.waitForLoadState()
  const reports = (await calls('reportDiag')).length
  await importPackage()
  await page.waitForFunction((before) => scriptedHost.callsOf('reportDiag').length > before, reports)
  // The script of the second try is still in the document, so no reload has followed; the first
  // one went with the old page.
  assert.equal(await app.locator('script[src="/package.js"]').count(), 1)
})

test('an app that floods the window with reports gets few of them through', async () => {
  const app = await showApp()
  await app.evaluate(() => {
    for (let count = 0; count < 1000; count++) parent.postMessage({ __quorlin: 'diag', message: 'Oops' }, '*')
    // Messages arrive in the order they were sent, so once this one has reached the host the
    // thousand before it have been dealt with. It also shows that a flood of reports doesn't hold
    // up other requests.
    parent.postMessage({ __quorlin: 'file:save-copy' }, '*')
  })
  await page.waitForFunction(() => scriptedHost.callsOf('fileSaveCopy').length === 1)
  assert.ok((await calls('reportDiag')).length < 500)
})

test('without a graphics card the flat mark stands in, and the 3D renderer is never evaluated', async () => {
  // With the app stopped and its start never answered, the screen with the mark stays.
  await play({
    answers: { appRuntimeStatus: { value: runtimeStatus('stopped') }, appRuntimeStart: 'never' },
  })
  await page.locator('section svg[data-quorlin-b02]').first().waitFor()
  // three.js sets this global as soon as it is evaluated.
  assert.equal(await page.evaluate(() => '__THREE__' in globalThis), false)
  // Two quick clicks may start the app only once.
  await page.getByRole('button', { name: 'Start app' }).dblclick()
  assert.equal((await calls('appRuntimeStart')).length, 1)
})
