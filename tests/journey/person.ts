import type { FrameLocator, Locator } from 'playwright-core'
import type { Installation } from '../support/closed-world.ts'

/** Someone at one window, who has only its screen, mouse and keys. */
export class Person {
  readonly quorlin: Installation

  constructor(quorlin: Installation) {
    this.quorlin = quorlin
  }

  get page() {
    return this.quorlin.page
  }

  get dialog() {
    return this.page.getByRole('dialog')
  }

  button(name: string | RegExp): Locator {
    return this.page.getByRole('button', { name, exact: true })
  }

  menuItem(name: string): Locator {
    return this.page.getByRole('menuitem', { name })
  }

  press(name: string | RegExp): Promise<void> {
    return this.button(name).click()
  }

  sees(text: string | RegExp): Promise<void> {
    return this.page.getByText(text).first().waitFor()
  }

  /** Clicks, and answers the desktop's question that follows. The page may stand still for it, and the click too. */
  async confirm(target: Locator, answer = 'OK'): Promise<void> {
    await target.click({ trial: true })
    await Promise.all([target.click(), this.quorlin.nextDialog().then((question) => question.press(answer))])
  }

  /** The preview is loaded anew at each start of the app and loses what was done in it just before. */
  async inPreview(act: (app: FrameLocator) => Promise<unknown>, outcome: Locator): Promise<void> {
    const look = async () => {
      if (await outcome.isVisible()) return true
      await act(this.quorlin.app)
      return false
    }
    await this.quorlin.until(String(outcome), look, { every: 500 })
  }

  async openSettings(tab: string): Promise<void> {
    await this.press('Settings')
    await this.page.getByRole('tab', { name: tab }).click()
  }

  async chooseFromAppMenu(appName: string, item: string): Promise<void> {
    await this.press(appName)
    await this.menuItem(item).click()
  }

  /** By its button: Escape would be taken by a tooltip, or lost where the focus has gone with its element. */
  async closeDialog(): Promise<void> {
    await this.dialog.getByRole('button', { name: 'Close', exact: true }).click()
    await this.dialog.waitFor({ state: 'detached' })
  }
}
