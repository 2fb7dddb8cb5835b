// Installs, builds and opens a new app in each known system, or in the packs that are named:
//   dist/node scripts/check-starters.ts [--pictures FOLDER] [system.carbon theme.mono …]
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { parseArgs } from 'node:util'
import { type Browser, chromium } from 'playwright-core'
import { applyDesignPack } from '../host/assistant/design/apply-design-pack.ts'
import { designPackCatalog } from '../host/assistant/design/design-catalog.ts'
import { allocateLoopbackPort } from '../host/runtime/backend/loopback-port.ts'
import { signalIfAlive } from '../tests/support/installation/processes.ts'
import { npmEnvironment } from './setup/programs.mjs'

const REPOSITORY = join(import.meta.dirname, '..')
const TEMPLATE = join(REPOSITORY, 'workspace-template')

/**
 * Text, because it runs in the page, where `axe` exists only after its script has been added. Each
 * violation becomes one string, the rule's id followed by the elements at fault, so a failed
 * assertion shows what to look at.
 */
const ACCESSIBILITY_FAULTS = `axe.run().then(({ violations }) =>
  violations.map(({ id, nodes }) => id + ': ' + nodes.map((node) => node.html).join(' ')))`

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { pictures: { type: 'string' } },
})
const knownSystems = designPackCatalog().flatMap((pack) => (pack.kind === 'known-system' ? [pack.id] : []))
/**
 * With no pack named, the base theme and all known systems are checked.
 */
const packs = positionals.length > 0 ? positionals : ['theme.base', ...knownSystems]
if (values.pictures) mkdirSync(values.pictures, { recursive: true })

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
try {
  // One pack after another; the first that fails ends the run, and the browser is closed on the
  // way out.
  for (const pack of packs) {
    const started = performance.now()
    await checkPack(pack)
    console.log(`${pack}: works (${((performance.now() - started) / 1000).toFixed(0)} s)`)
  }
} finally {
  await browser.close()
}

async function checkPack(pack: string): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'starter-'))
  const source = join(folder, 'source')
  const port = await allocateLoopbackPort()
  const env = {
    ...npmEnvironment(),
    // npm runs the app's scripts with the same Node as this one.
    PATH: `${dirname(process.execPath)}${delimiter}${process.env.PATH}`,
    HOST: '127.0.0.1',
    PORT: String(port),
    APP_DATA_DIR: join(folder, 'state'),
    QUORLIN_APP_SYNC_RUNTIME_ROOT:
      process.env.QUORLIN_APP_SYNC_RUNTIME_ROOT ?? join(REPOSITORY, 'dist/runtime/app-sync'),
  }
  // Waits for npm to end and throws on an exit code other than 0, so a failed install or build
  // fails the pack.
  const npm = (...args: string[]) =>
    execFileSync('npm', args, { cwd: source, env, stdio: ['ignore', 'pipe', 'pipe'] })
  mkdirSync(env.APP_DATA_DIR)
  // Leaves out `node_modules` at every depth, so the new app has to install its own packages.
  cpSync(TEMPLATE, source, { recursive: true, filter: (path) => !path.endsWith('node_modules') })
  // Before the install and the build, so that both work on the app as the pack leaves it.
  applyDesignPack(source, pack, { starterDir: TEMPLATE })
  try {
    npm('install', '--no-audit', '--no-fund', '--prefer-offline')
    npm('run', 'build')
    // `detached` gives npm a process group of its own. The negative id below signals that whole
    // group, and so also the server that npm started; a signal to npm alone could leave it
    // running.
    const app = spawn('npm', ['run', 'dev'], {
      cwd: source,
      env,
      detached: true,
      stdio: ['ignore', 'ignore', 'inherit'],
    })
    try {
      await checkPage(browser, `http://127.0.0.1:${port}/`, pack)
    } finally {
      signalIfAlive(-app.pid!, 'SIGTERM')
    }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

async function checkPage(browser: Browser, url: string, pack: string): Promise<void> {
  // Two color schemes at two widths make four visits, each in a new page.
  for (const colorScheme of ['light', 'dark'] as const) {
    for (const width of [390, 1100]) {
      const page = await browser.newPage({ colorScheme, viewport: { width, height: 760 } })
      // Collected from before the first visit, so that faults during loading count too.
      const faults: string[] = []
      page.on('pageerror', (error) => faults.push(error.message))
      page.on('console', (message) => message.type() === 'error' && faults.push(message.text()))
      await openWhenReady(() => page.goto(url))
      await page.getByRole('heading', { name: 'blank canvas' }).waitFor()
      await page.getByRole('status').getByText('Local backend ready').waitFor()
      const overflow = await page.evaluate('document.documentElement.scrollWidth - innerWidth')
      // A page 410 wide in a window of 390 gives 20 and fails; 390 gives 0 and passes.
      assert.ok(Number(overflow) <= 0, `${pack} is wider than a window of ${width}`)
      // Has to come before the health check is made to fail below, since the browser reports a 503
      // as a console error.
      assert.deepEqual(faults, [])
      await page.addScriptTag({ path: join(REPOSITORY, 'node_modules/axe-core/axe.min.js') })
      assert.deepEqual(await page.evaluate(ACCESSIBILITY_FAULTS), [], pack)
      // A picture taken earlier could show the fallback fonts.
      await page.evaluate('document.fonts.ready')
      if (values.pictures)
        await page.screenshot({ path: join(values.pictures, `${pack}-${colorScheme}-${width}.png`) })

      // From here on the browser itself answers the health request with a 503. The backend keeps
      // running, and the reloaded page has to say that it is unavailable.
      await page.route('**/api/health', (route) => route.fulfill({ status: 503, json: {} }))
      await page.reload()
      await page.getByRole('status').getByText('Backend unavailable').waitFor()
      await page.close()
    }
  }
}

async function openWhenReady(open: () => Promise<unknown>): Promise<void> {
  // The deadline is looked at only after a failed try, so there is at least one, and the last
  // error is what the caller sees. While the server starts, the refused connections are tried
  // again every 100 ms.
  for (const deadline = Date.now() + 60_000; ; ) {
    try {
      await open()
      return
    } catch (error) {
      if (Date.now() > deadline) throw error
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
}
