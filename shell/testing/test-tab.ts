import { after } from 'node:test'
import { openStage } from './browser.ts'
import type { Answers } from './scripted-bridge.ts'

/** Without animations, positions and colours don't depend on the moment at which they are measured. */
export const TEST_WINDOW = { viewport: { width: 1320, height: 860 }, reducedMotion: 'reduce' } as const

/** The tab that the tests of one file share. It is closed after the last of them. */
export async function openTestTab() {
  const stage = await openStage()
  const tab = await stage.openTab(TEST_WINDOW).catch(async (error) => {
    await stage.close()
    throw error
  })
  after(() => stage.close())
  const { page } = tab
  return {
    ...tab,
    stage,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    /** The arguments of one method's calls to the host, in order. */
    calls: (method: keyof Answers) => page.evaluate((method) => scriptedHost.callsOf(method), method),
  }
}
