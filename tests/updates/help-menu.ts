import type { Installation } from '../support/closed-world.ts'

const KEYS = { 'Check for updates…': ['End', 'Up'], 'Report a bug…': ['End'] }

/** By real keys: the menu lies in a closed shadow tree. */
export async function chooseFromHelpMenu(quorlin: Installation, item: keyof typeof KEYS): Promise<void> {
  await quorlin.xdotool('mousemove', '500', '30', 'click', '1', 'key', 'F10')
  await quorlin.page.locator('[popover]').waitFor({ state: 'attached' })
  await quorlin.xdotool('key', ...KEYS[item], 'Return')
}
