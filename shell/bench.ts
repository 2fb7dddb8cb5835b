import { openStage } from './scripted-bridge/browser.ts'

// Each function measures one thing that people wait for and gives the line that tells it.

/** The page alone, with a host that answers at once: what the whole application adds comes on top. */
export async function pageToUse(): Promise<string> {
  const stage = await openStage()
  try {
    const { page, play } = await stage.openTab({ viewport: { width: 1320, height: 860 } })
    const usable = () => page.getByRole('button', { name: 'Point at UI' }).waitFor()
    const first = performance.now()
    await play({ app: '/' })
    await usable()
    const switched = performance.now()
    await page.reload()
    await usable()
    const done = performance.now()
    return `page: ${(switched - first).toFixed(0)} ms to a usable page in a new browser, ${(done - switched).toFixed(0)} ms after a switch`
  } finally {
    await stage.close()
  }
}
