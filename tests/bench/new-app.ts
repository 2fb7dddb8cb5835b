/*
 * Times how long it takes until an app answers after it is chosen in the window: one that exists,
 * a new blank one and a new one with a design. The last two are also given as multiples of the
 * first, which makes the limits less dependent on the machine. One app of the design is created
 * while the registry is available; the timed rounds then run without it.
 */
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { enterClosedWorld } from '../support/closed-world.ts'
import { lockedPackages } from '../support/world/package-cache.ts'
import { PROJECT_ROOT } from '../support/world/places.ts'
import { inOwnProcess } from './own-process.ts'
import { median } from './timing.ts'

const ROUNDS = 5
/** What an opening has set going in the background is over by then. */
const SETTLE_MS = 3000
/** The one with by far the most files. */
const KNOWN_SYSTEM = 'Fluent UI'

export const newApp = () => inOwnProcess(import.meta.filename)

if (import.meta.main) {
  const starter = join(PROJECT_ROOT, 'design-packs/starters/fluent/package-lock.json')
  const world = await enterClosedWorld({ packages: lockedPackages(starter) })
  await using quorlin = await world.install()
  for (const name of ['Plants', 'Recipes']) await quorlin.addApp({ name })
  const page = await quorlin.start()
  page.setDefaultTimeout(30_000)
  const dialog = page.getByRole('dialog')
  const menuItem = (name: string) => page.getByRole('menuitem', { name, exact: true })

  /** From the last click to the moment at which the app answers, in seconds. */
  async function timed(openApp: string, choose: () => Promise<{ click(): Promise<void> }>): Promise<number> {
    // The app that is being left may still count as live just after the click, so only an address
    // other than this one ends the wait.
    const before = await quorlin.appIsLive()
    await sleep(SETTLE_MS)
    await page.getByRole('button', { name: openApp, exact: true }).click()
    // `choose` does all the steps but the final click, so opening the menu and filling in the
    // dialog stay out of the time.
    const last = await choose()
    const start = performance.now()
    await last.click()
    const look = async () => {
      // A call that fails during the change counts as not yet live, and is made again 20 ms later.
      const status = await quorlin.call('app-runtime-status').catch(() => null)
      return status?.state === 'live' && status.url !== before
    }
    await quorlin.until('the other app', look, { every: 20, seconds: 300 })
    return (performance.now() - start) / 1000
  }
  const open = (openApp: string, name: string) => timed(openApp, async () => menuItem(name))
  const create = (openApp: string, name: string, design?: string) =>
    timed(openApp, async () => {
      await menuItem('New app').click()
      await dialog.getByLabel('App name').fill(name)
      // Without `exact`, Playwright looks for the name anywhere in the button's label, so a label
      // that goes on after the comma still matches.
      if (design) await dialog.getByRole('button', { name: `${design}, ` }).click()
      return dialog.getByRole('button', { name: design ? 'Use this design' : 'Skip for now' })
    })

  const first = await create('Recipes', 'First of its design', KNOWN_SYSTEM)
  world.registry.available = false
  const times = { existing: [] as number[], blank: [] as number[], known: [] as number[] }
  await open('First of its design', 'Plants')
  // `openApp` must name the app that is open, because its button opens the menu. Round 0 goes from
  // Plants to Recipes, Blank 0, Known 0 and back to Plants, where round 1 begins. The way back
  // isn't recorded.
  for (let round = 0; round < ROUNDS; round++) {
    times.existing.push(await open('Plants', 'Recipes'))
    times.blank.push(await create('Recipes', `Blank ${round}`))
    times.known.push(await create(`Blank ${round}`, `Known ${round}`, KNOWN_SYSTEM))
    await open(`Known ${round}`, 'Plants')
  }
  const existing = median(times.existing)
  // With 0.80 s for an existing app, a new one that takes 1.60 s is reported as 2.00 openings.
  const line = (what: string, seconds: number, limit: number) =>
    `${what}: ${seconds.toFixed(2)} s = ${(seconds / existing).toFixed(2)} openings of another app (at most ${limit})`
  console.log(
    `an app that exists: ${existing.toFixed(2)} s; the first one in ${KNOWN_SYSTEM}: ${first.toFixed(1)} s`,
  )
  console.log(line('a new app, without a network', median(times.blank), 2.5))
  console.log(line(`a new app in ${KNOWN_SYSTEM}, without a network`, median(times.known), 5))
  await quorlin.dispose()
  process.exit()
}
