import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { openStage, type Stage, type Tab } from './scripted-bridge/browser.ts'
import { scenes } from './scripted-bridge/scenes.ts'
import { appRecord, hostState } from './scripted-bridge/small-host.ts'

declare const axe: { run(context: object, options: object): Promise<AxeResults> }

const axeSource = readFileSync(new URL(import.meta.resolve('axe-core/axe.min.js')), 'utf8')

let stage: Stage
let tab: Tab
let page: Page

before(async () => {
  stage = await openStage()
  tab = await stage.openTab({ viewport: { width: 1320, height: 860 } })
  page = tab.page
})
after(() => stage?.close())

const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'))
const appIsShown = () => page.locator('iframe:not([inert])').waitFor()
const calls = (method: string) =>
  page.evaluate((method) => scriptedHost.callsOf(method as 'prompt') as unknown[], method)

test('every screen can be used by everyone, in light and dark', async (t) => {
  const colour = async (colorScheme: 'light' | 'dark') => {
    await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
    const { violations } = await page.evaluate(
      () => axe.run(document, { iframes: false, resultTypes: ['violations'] }),
      undefined,
    )
    return violations.flatMap(({ id, nodes }) =>
      nodes.map((node) => `${id}: ${node.html} ${node.failureSummary}`),
    )
  }
  for (const [name, scene] of Object.entries(scenes))
    await t.test(name, async () => {
      await tab.play(scene)
      await page.evaluate(axeSource)
      assert.deepEqual([...(await colour('light')), ...(await colour('dark'))], [])
    })
  await page.emulateMedia({ colorScheme: null, reducedMotion: null })
})
