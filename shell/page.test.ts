import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'
import type { AxeResults } from 'axe-core'
import type { Dialog, Page } from 'playwright-core'
import { transformWithOxc } from 'vite'
import { openStage, type Stage, type Tab } from './testing/browser.ts'
import { scenes } from './testing/scenes.ts'
import { runtimeStatus } from './testing/small-host.ts'

declare const axe: { run(context: object, options: object): Promise<AxeResults> }

const axeSource = readFileSync(new URL(import.meta.resolve('axe-core/axe.min.js')), 'utf8')

let stage: Stage
let tab: Tab
let page: Page

before(async () => {
  stage = await openStage()
  tab = await stage.openTab({ viewport: { width: 1320, height: 860 } })
  page = tab.page
  page.setDefaultTimeout(10_000)
})
after(() => stage?.close())

const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'))
const appIsShown = () => page.locator('iframe:not([inert])').waitFor()
const calls = (method: string) =>
  page.evaluate((method) => scriptedHost.callsOf(method as 'prompt') as unknown[], method)

/** What a checker finds wrong with the screen, with the contrast seen in light and dark. */
async function faultsOf(screen: Page): Promise<string[]> {
  await screen.evaluate(axeSource)
  const check = async (colorScheme: 'light' | 'dark', runOnly?: string[]) => {
    await screen.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    const { violations } = await screen.evaluate(
      (runOnly) => axe.run(document, { iframes: false, resultTypes: ['violations'], runOnly }),
      runOnly,
    )
    return violations.flatMap(({ id, nodes }) =>
      nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`),
    )
  }
  return [...(await check('light')), ...(await check('dark', ['color-contrast']))]
}

test('every screen can be used by everyone, in light and dark', async () => {
  const waiting = Object.entries(scenes)
  const found: Record<string, string[]> = {}
  const work = async () => {
    const { page: screen, play, close } = await stage.openTab({ viewport: { width: 1320, height: 860 } })
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [name, scene] = next
      await play(scene)
      const faults = await faultsOf(screen)
      if (faults.length > 0) found[name] = faults
    }
    await close()
  }
  await Promise.all([work(), work(), work(), work()])
  assert.deepEqual(found, {})
})

test('the first app is named before anything else', async () => {
  await tab.play(scenes.onboarding!)
  const dialog = page.getByRole('dialog', { name: 'Make it yours' })
  await page.keyboard.press('Escape')
  await page.mouse.click(5, 5)
  await page.getByLabel('App name').fill('   ')
  assert.equal(await dialog.getByRole('button', { name: 'Skip for now' }).isDisabled(), true)
  await page.getByLabel('App name').fill('x'.repeat(130))
  assert.equal((await page.getByLabel('App name').inputValue()).length, 120)
  await page.getByLabel('App name').fill('Garden diary')
  await dialog.getByRole('button', { name: 'Next design' }).click()
  await dialog.getByText('Mono 2 / 11').waitFor()
  await page.getByLabel('App name').press('Enter')
  await dialog.waitFor({ state: 'detached' })
  assert.deepEqual(await calls('designPackInitialize'), [{ id: 'theme.mono' }])
  await page.getByRole('button', { name: 'Garden diary' }).waitFor()
})

test('apps come, go and come back without a mouse', async () => {
  const questions: string[] = []
  const agree = (dialog: Dialog) => {
    questions.push(dialog.message())
    void dialog.accept()
  }
  page.on('dialog', agree)
  await tab.play({ app: '/' })
  const highlighted = (hasText?: RegExp) => page.locator('[data-highlighted]', { hasText })
  async function find(open: string, item: string) {
    await page.getByRole('button', { name: open }).press('Enter')
    await highlighted().waitFor()
    // "Restore Orchard" stays for a moment after Orchard has been restored.
    const beginning = new RegExp(`^${item}`)
    await page.locator('[role=menuitem]', { hasText: beginning }).first().waitFor()
    await page.keyboard.type(item)
    await highlighted(beginning).waitFor()
  }
  async function choose(open: string, item: string) {
    await find(open, item)
    await highlighted(new RegExp(`^${item}`)).press('Enter')
  }
  // Another app brings the page anew: what is typed before it is there gets lost.
  const switching = (act: () => Promise<void>) => Promise.all([page.waitForEvent('load'), act()])

  await choose('Recipe box', 'New')
  await page.locator('[role=dialog] input:focus').waitFor()
  await page.keyboard.type('Garden diary')
  await switching(() => page.keyboard.press('Enter'))

  await choose('Garden diary', 'Rename')
  await page.locator('[role=dialog] input:focus').waitFor()
  await page.keyboard.type('Orchard')
  await page.keyboard.press('Enter')
  await page.locator('button:focus', { hasText: 'Orchard' }).waitFor()

  await switching(() => choose('Orchard', 'Move'))
  await choose('Recipe box', 'Restore')
  await switching(() => choose('Recipe box', 'Orchard'))
  await switching(() => choose('Orchard', 'Move'))
  await find('Recipe box', 'Restore')
  await page.keyboard.press('ArrowDown')
  await page.locator('[data-highlighted][aria-label^="Delete"]').press('Enter')
  await page.getByRole('button', { name: 'Recipe box' }).press('Enter')
  assert.deepEqual(await page.getByRole('menuitem').allInnerTexts(), [
    ...['Recipe box\nOpen', 'Reading list', 'New app', 'Rename current app…', 'Move current app to Trash'],
  ])
  assert.deepEqual(questions, [
    'Move “Orchard” to Trash?',
    'Move “Orchard” to Trash?',
    'Permanently delete “Orchard”? This cannot be undone.',
  ])
  page.off('dialog', agree)
})

test('the window looks as it was left', async () => {
  await page.addInitScript(() =>
    document.addEventListener('readystatechange', () => {
      document.documentElement.dataset.firstLook ??= document.documentElement.className
    }),
  )
  await tab.play({ app: '/' })
  const chatWidth = async () =>
    Math.round((await page.getByRole('region', { name: 'Chat' }).boundingBox())!.width)
  const usual = await chatWidth()

  await page.keyboard.press('Control+k')
  await page.keyboard.type('dark')
  await page.keyboard.press('Enter')
  assert.equal(await isDark(), true)
  await page.getByRole('separator').focus()
  await page.keyboard.press('ArrowRight')
  const wide = await chatWidth()
  assert.ok(wide > usual)

  await page.evaluate(() => scriptedHost.send('onZenChanged', { zen: true }))
  await page.getByRole('region', { name: 'Chat' }).waitFor({ state: 'detached' })
  await page.evaluate(() => scriptedHost.send('onZenChanged', { zen: false }))
  assert.equal(await chatWidth(), wide)

  await page.reload()
  assert.equal(await page.locator('html').getAttribute('data-first-look'), 'dark')
  assert.equal(await chatWidth(), wide)

  for (const broken of ['null', '{"chat"', '[1]', '{"chat":"wide","app":3}']) {
    await page.evaluate((layout) => localStorage.setItem('quorlin-panes', layout), broken)
    await page.reload()
    assert.equal(await chatWidth(), usual, broken)
  }
})

test('a person points at a part of the app, and only the app’s own page is heard', async () => {
  await tab.play({ app: '/' })
  await appIsShown()
  const app = page.frames().find((frame) => frame.url().startsWith(stage.appOrigin))!
  const toggle = page.getByRole('button', { name: 'Point at UI' })
  const pointing = () => toggle.getAttribute('aria-pressed')
  const cover = page.frameLocator('iframe').locator('div[popover]')

  assert.equal(await app.evaluate(() => typeof globalThis.quorlin), 'undefined')
  await toggle.click()
  await cover.waitFor()
  await page.keyboard.press('Escape')
  await cover.waitFor({ state: 'detached' })

  await toggle.click()
  await cover.waitFor()
  await app.locator('h1').focus()
  await page.frameLocator('iframe').locator('body').press('Escape')
  await cover.waitFor({ state: 'detached' })
  assert.equal(await pointing(), 'false')

  await app.evaluate(() => {
    const nested = document.body.appendChild(document.createElement('iframe'))
    nested.srcdoc = `<script>top.postMessage({ __quorlin: 'element-picker:selected', element: {} }, '*')
      parent.postMessage('posted', '*')</script>`
    return new Promise((posted) => addEventListener('message', posted, { once: true }))
  })
  await toggle.click()
  const button = (await app.getByRole('button', { name: 'Add recipe' }).boundingBox())!
  await page.mouse.click(button.x + 9, button.y + 9)
  await page.getByText('Selected: button “Add recipe”').waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Command palette' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove selected element' }).click()
  await page.getByText('Selected:').waitFor({ state: 'detached' })
})

test('while pointing the app hears nothing of the pointer, and what is seen is what is taken', async () => {
  await tab.play({ app: '/' })
  await appIsShown()
  const app = page.frames().find((frame) => frame.url().startsWith(stage.appOrigin))!
  await app.evaluate(() => {
    document.body.innerHTML = `
      <div popover style="padding: 20px"><button disabled style="pointer-events: none">Archive</button>
        <div style="position: fixed; inset: 0; pointer-events: none"></div></div><output></output>`
    document.querySelector<HTMLElement>('[popover]')!.showPopover()
  })
  await page.getByRole('button', { name: 'Point at UI' }).click()
  await app.locator('[popover=manual]').waitFor()
  const button = (await app.getByRole('button', { name: 'Archive' }).boundingBox())!
  await app.evaluate(() => {
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
      for (const target of [window, document]) {
        target.addEventListener(type, () => document.querySelector('output')!.append(`${type} `), true)
      }
    }
  })
  await page.mouse.click(button.x + 9, button.y + 9)
  await page.getByText('Selected: button “Archive”').waitFor()
  assert.equal(await app.locator('output').textContent(), '')
  assert.equal(await app.locator(':popover-open').count(), 1)
})

test('what fails in the app is reported with its place in the source', async () => {
  await tab.play({ app: '/' })
  await appIsShown()
  const app = page.frames().find((frame) => frame.url().startsWith(stage.appOrigin))!
  const written = `interface Recipe {
    name: string
  }
  console.error('Lost %s', 'recipe')
  throw new Error('Oops' as string)`
  const served = await transformWithOxc(written, 'broken.ts', { sourcemap: true })
  const map = Buffer.from(JSON.stringify(served.map)).toString('base64')
  const source = `${stage.appOrigin}/broken.ts`
  await page.route(`${source}?t=1`, (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: `${served.code}\n//# sourceMappingURL=data:application/json;base64,${map}`,
    }),
  )
  await app.addScriptTag({ url: `${source}?t=1` })
  await page.waitForFunction(() => scriptedHost.callsOf('reportDiag').length === 2)
  await assert.rejects(app.addScriptTag({ url: `${stage.appOrigin}/lost.ts`, type: 'module' }))
  await page.waitForFunction(() => scriptedHost.callsOf('reportDiag').length === 3)
  const reports = (await calls('reportDiag')) as { message: string; stack: string }[]
  assert.deepEqual(
    reports.map(({ stack, ...report }) => report),
    [
      { kind: 'runtime', level: 'console.error', message: 'Lost recipe', source, line: 4, column: 11 },
      { kind: 'runtime', level: 'error', message: 'Uncaught Error: Oops', source, line: 5, column: 9 },
      { kind: 'runtime', level: 'error', message: 'Could not load /lost.ts, or a module that it imports' },
    ],
  )
  assert.match(reports[1]!.stack, /^Error: Oops/)
})

test('without a graphics card the flat mark stands in, and the 3D renderer is never evaluated', async () => {
  await tab.play({
    answers: { appRuntimeStatus: { value: runtimeStatus('stopped') }, appRuntimeStart: 'never' },
  })
  await page.locator('section svg[data-quorlin-b02]').first().waitFor()
  assert.equal(await page.evaluate(() => '__THREE__' in globalThis), false)
  await page.getByRole('button', { name: 'Start app' }).dblclick()
  assert.equal((await calls('appRuntimeStart')).length, 1)
})
