/*
 * Measures how long a launch takes to bring up the page and an app, and how long a switch to
 * another app takes, each as a multiple of a floor measured in the same round. Pixels on the
 * screen tell when something is painted, and the app's port tells when it is live. All of these
 * waits resolve with readings of one clock, so they can be subtracted from each other. A launch
 * that isn't timed comes first, and the idle load is taken during it.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { enterClosedWorld } from '../support/closed-world.ts'
import { prepareFloors } from './floors.ts'
import { addMarkedApp, answering, type MarkedApp, painted } from './marked-app.ts'
import { idlePercentOfACore } from './process-usage.ts'
import { type Point, Screen } from './screen.ts'
import { median } from './timing.ts'

const ROUNDS = 5
/** What a start or a switch has set going in the background is over by then. */
const SETTLE_MS = 2000
const IDLE_MS = 10_000
/** Dark while the start-up page shows, light once the window's own page has painted. */
const IN_THE_TITLE_BAR: Point = [700, 20]

/**
 * Each entry has its text, the key of a time from `startAndSwitch`, the key of the floor it is
 * divided by, and the highest ratio wanted. A live time of 3.0 s over an S of 1.0 s gives 3.00,
 * within its 3.4.
 */
const LINES = [
  ['start to a usable page', 'page', 'W', 2.4],
  ['start to the app live', 'live', 'S', 3.4],
  ['start to the app painted', 'painted', 'V', 2.2],
  ['switch to the other app live', 'otherLive', 'S', 2.5],
  ['switch to the other app painted', 'otherPainted', 'V', 1.8],
] as const

const world = await enterClosedWorld()
const quorlin = await world.install()
using screen = await Screen.open(quorlin.surroundings)
const plants = await addMarkedApp(quorlin, 'Plants', 0x88dd88)
const recipes = await addMarkedApp(quorlin, 'Recipes', 0xffcc88)
quorlin.registry.markOpened(plants.paths.localWorkspaceId)

/**
 * The ports are read at the moment of the call, so the file must already have an entry for the
 * app. The launch before the rounds sees to that for both.
 */
function live({ paths }: MarkedApp): Promise<number> {
  const { apps } = JSON.parse(readFileSync(quorlin.paths.appPortsPath, 'utf8'))
  return answering(apps[paths.localWorkspaceId][0])
}

/** By mouse and keys, as a person does it. Resolves with the time of the last key. */
async function switchTo({ name }: MarkedApp): Promise<number> {
  await sleep(SETTLE_MS)
  // Three letters tell the two apps apart: 'Pla' and 'Rec'.
  await quorlin.xdotool('mousemove', '110', '32', 'click', '1', 'sleep', '1', 'type', name.slice(0, 3))
  await quorlin.xdotool('sleep', '0.5', 'key', '--delay', '0', 'Return')
  return performance.now()
}

async function startAndSwitch(first: MarkedApp, other: MarkedApp) {
  const began = performance.now()
  quorlin.launch()
  // The shift leaves the red part: 0xf0f0f0 gives 240 and passes, 0x202020 gives 32 and doesn't.
  const pagePainted = screen.shows('the page', IN_THE_TITLE_BAR, (colour) => colour >> 16 > 200)
  // The three waits run side by side, since each takes its time when it notices the change. One
  // after the other, a later wait would report the end of the one before it.
  const started = await Promise.all([pagePainted, live(first), painted(screen, first)])
  const switchBegan = await switchTo(other)
  const switched = await Promise.all([live(other), painted(screen, other)])
  return {
    page: started[0] - began,
    live: started[1] - began,
    painted: started[2] - began,
    otherLive: switched[0] - switchBegan,
    otherPainted: switched[1] - switchBegan,
  }
}

// Both apps get their packages, and every cache is filled, before anything is measured.
quorlin.launch()
await painted(screen, plants)
await switchTo(recipes)
await painted(screen, recipes)
const idle = await idlePercentOfACore(quorlin.pid, IDLE_MS)
await quorlin.quit()
const measureFloors = await prepareFloors(quorlin, screen, plants)
// This result is dropped; only the floors of the rounds count.
await measureFloors()

const rounds: Record<string, number>[] = []
for (let round = 0; round < ROUNDS; round++) {
  const floors = await measureFloors()
  // Each round begins with the app that was open last. The warm-up ended on Recipes, so round 0
  // goes from Recipes to Plants and round 1 from Plants to Recipes.
  const [first, other] = round % 2 === 0 ? [recipes, plants] : [plants, recipes]
  rounds.push({ ...floors, ...(await startAndSwitch(first, other)) })
  await quorlin.quit()
}
await quorlin.dispose()

/**
 * The median of five rounds is the third value in order, so a single slow round doesn't move it
 * far.
 */
const usual = (name: string) => median(rounds.map((round) => round[name]!))
const seconds = (name: string) => `${(usual(name) / 1000).toFixed(2)} s`
console.log(
  `floors: a bare window W = ${seconds('W')}, the app's server on the host S = ${seconds('S')}, both until painted V = ${seconds('V')}`,
)
for (const [text, name, floor, limit] of LINES) {
  const ratio = (usual(name) / usual(floor)).toFixed(2)
  console.log(`${text}: ${seconds(name)} = ${ratio} ${floor} (at most ${limit})`)
}
console.log(`an idle window with the blank app: ${idle} % of a core (at most 2)`)
process.exit()
