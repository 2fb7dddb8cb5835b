import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { findBrowser } from '../../../platform/desktop/browser/browser-launch.ts'
import { ExternalTools } from '../../../platform/desktop/system/external-tools.ts'
import type { TestSurroundings } from '../../../platform/desktop/testing/test-surroundings.ts'
import { PATIENCE_MS } from '../until.ts'
import type { SecondNetwork } from '../world/second-network.ts'

/** Puts a `chromium` first on the search path that is the real one with a debugging port beside the product's pipe. */
export function openDebuggingPort(surroundings: TestSurroundings): void {
  const real = findBrowser(new ExternalTools(process.env))
  surroundings.tool('chromium', `exec '${real}' --remote-debugging-port=0 "$@"`)
}

/** Null while no browser runs with this profile. */
export async function connectToBrowser(profile: string, network?: SecondNetwork): Promise<Browser | null> {
  try {
    const [port, path] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
    const host = (await network?.expose(Number(port))) ?? '127.0.0.1'
    // Without Playwright's defaults, downloads, focus and the colour scheme stay as the product has set them.
    const browser = await chromium.connectOverCDP(`ws://${host}:${port}${path}`, { noDefaults: true })
    browser.contexts()[0]!.setDefaultTimeout(PATIENCE_MS)
    return browser
  } catch {
    // The file is missing, half written, or that of an earlier browser.
    return null
  }
}

/** The window's page, once the start-up page has given way to the application's own. */
export async function loadedPage(browser: Browser): Promise<Page | null> {
  const [page] = browser.contexts()[0]?.pages() ?? []
  const question = `Boolean(globalThis.quorlin && document.querySelector('#root > *'))`
  // A page that is being replaced can't answer.
  return (await page?.evaluate(question).catch(() => false)) ? page! : null
}
