import type { Installation } from '../support/closed-world.ts'

const KEYS = { 'Check for updates…': ['End', 'ArrowUp'], 'Report a bug…': ['End'] }

/** By keys: the menu lies in a closed shadow tree. */
export async function chooseFromHelpMenu({ page }: Installation, item: keyof typeof KEYS): Promise<void> {
  await page.keyboard.press('F10')
  await page.locator('[popover]').waitFor({ state: 'attached' })
  for (const key of [...KEYS[item], 'Enter']) await page.keyboard.press(key)
}
