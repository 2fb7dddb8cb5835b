/*
 * Looks for leaks by repeating one step many times in a running installation and comparing what it
 * holds at three points. A step is a chat turn with a tool call or a switch between two apps. At
 * each point the page and the main process collect garbage, and then processes, open files, heap
 * and memory are counted. Figures that grow from point to point suggest a leak; steady ones don't.
 */
import { readdirSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ProviderId } from '../../host/assistant/engines/engine.ts'
import { ENGINES, PROVIDER_IDS } from '../../host/assistant/engines/engine-catalog.ts'
import { ChatWindow, SMALL_APP } from '../chat/chat-window.ts'
import { type ClosedWorld, enterClosedWorld, type Installation } from '../support/closed-world.ts'
import { processesWithHome } from '../support/installation/processes.ts'
import { inOwnProcess } from './own-process.ts'
import { processTree, proportionalMemoryMib } from './process-usage.ts'

/** Caches are filled by then. */
const WARM_UP = 5
/**
 * Taken twice, which makes the fifty steps named in the report.
 */
const HALF = 25
/** Ended guests are cleared away, and the browser ends its unused renderers. */
const SETTLE_MS = 5000
/** Buffers and replaced pages go only with a later collection. Uncollected, they would look like a leak. */
const COLLECTIONS = 3

export function endurance(): string {
  return inOwnProcess(import.meta.filename)
}

/** Without compiled code: the JIT compiler goes on for dozens of turns, which would look like a leak. */
const probe = `import { getHeapSpaceStatistics } from 'node:v8'
  import { isMainThread } from 'node:worker_threads'
  if (isMainThread && process.argv.length === 2) process.on('SIGUSR2', async () => {
    for (let pass = 0; pass < ${COLLECTIONS}; pass++) await gc({ type: 'major', execution: 'async' })
    const spaces = getHeapSpaceStatistics().filter(({ space_name }) => !/code|trusted/.test(space_name))
    const used = spaces.reduce((sum, { space_used_size }) => sum + space_used_size, 0)
    console.log('[heap]', used + process.memoryUsage().external)
  })`
/**
 * In base64 the probe has no spaces, at which NODE_OPTIONS would be split. The other option
 * provides the gc function that the probe calls.
 */
const environment = { NODE_OPTIONS: `--expose-gc --import=data:text/javascript;base64,${btoa(probe)}` }

/**
 * The probe in the main process answers the signal with a line of output. Only text after `from`
 * is searched, so an earlier answer can't be taken for this one, and the line break in the pattern
 * makes sure that the number is complete. For example, 52428800 bytes give 50 MiB.
 */
async function heapMib(quorlin: Installation): Promise<number> {
  const from = quorlin.output.length
  process.kill(quorlin.pid, 'SIGUSR2')
  const [, bytes] = await quorlin.until('the size of the heap', () =>
    /\[heap\] (\d+)\n/.exec(quorlin.output.slice(from)),
  )
  return Number(bytes) / 1024 ** 2
}

async function holdings(quorlin: Installation) {
  for (let pass = 0; pass < COLLECTIONS; pass++) await quorlin.page.requestGC()
  await sleep(SETTLE_MS)
  // An orphan no longer descends from the main process, and a guest has another home.
  const orphans = processesWithHome(quorlin.surroundings.folder).map(({ pid }) => pid)
  // A process can be in both lists, and the set keeps it from being counted twice.
  const processes = [...new Set([...processTree(quorlin.pid), ...orphans])]
  return {
    processes: processes.length,
    'open files': readdirSync(`/proc/${quorlin.pid}/fd`).length,
    'heap in MiB': (await heapMib(quorlin)).toFixed(1),
    'all memory in MiB': Math.round(processes.reduce((sum, pid) => sum + proportionalMemoryMib(pid), 0)),
  }
}

/**
 * Samples after 5, 30 and 55 steps. The first sample is the baseline, since it already includes
 * what the warm-up filled.
 */
async function holdingsOver(quorlin: Installation, step: () => Promise<unknown>): Promise<string> {
  const samples: Record<string, unknown>[] = []
  for (const times of [WARM_UP, HALF, HALF]) {
    for (let time = 0; time < times; time++) await step()
    samples.push(await holdings(quorlin))
  }
  // Puts the three samples of a figure side by side, as in "processes 9, 9, 9; open files 80, 80,
  // 81".
  return Object.keys(samples[0]!)
    .map((name) => `${name} ${samples.map((sample) => sample[name]).join(', ')}`)
    .join('; ')
}

async function switchApps({ quorlin }: ChatWindow): Promise<void> {
  // Opening the second entry goes back and forth between the two apps only as long as the list
  // puts the open app first.
  const { localWorkspaceId } = quorlin.registry.list()[1]!
  const { page } = quorlin
  // Listens before the switch is asked for, since the navigation could otherwise be over before
  // anyone waits for it.
  const reloaded = page.waitForEvent('framenavigated', (frame) => frame === page.mainFrame())
  // The page that asks is replaced before it gets an answer.
  await page.evaluate(`void quorlin.workspaceOpen(${JSON.stringify({ localWorkspaceId })})`)
  await reloaded
  await quorlin.appIsLive()
  await quorlin.app.getByText('Hello').waitFor()
}

/**
 * The first reply calls a harmless command and the second ends the turn, so each turn also goes
 * through a tool.
 */
function takeTurn(window: ChatWindow): Promise<void> {
  window.model.script({ tool: 'bash', args: { command: 'true' } }, { text: 'Done.' })
  return window.ask('Run it')
}

async function measure(world: ClosedWorld, provider: ProviderId): Promise<void> {
  const app = { files: SMALL_APP }
  // The second app is there for the switches, which need something to switch to.
  await using window = await ChatWindow.open(world, provider, { ...app, others: [app], environment })
  const report = async (what: string, step: typeof takeTurn) =>
    console.log(`before, amid and after ${what}: ${await holdingsOver(window.quorlin, () => step(window))}`)
  await report(`fifty turns of ${ENGINES[provider].name}`, takeTurn)
  // Switching apps is measured with one provider only, in the same window and after its fifty
  // turns.
  if (provider === PROVIDER_IDS[0]) await report('fifty switches', switchApps)
}

if (import.meta.main) {
  const world = await enterClosedWorld()
  for (const provider of PROVIDER_IDS) await measure(world, provider)
  process.exit(0)
}
