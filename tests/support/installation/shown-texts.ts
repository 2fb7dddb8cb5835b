import type { Page } from 'playwright-core'

/** For what is shown too briefly to be waited for. The answer tells every text that the page has had since. */
export async function recordShownTexts(page: Page): Promise<() => Promise<string>> {
  await page.evaluate(`
    var everShown = new Set()
    new MutationObserver(() => everShown.add(document.body.textContent))
      .observe(document.body, { childList: true, characterData: true, subtree: true })`)
  return () => page.evaluate<string>('[...everShown].join()')
}
