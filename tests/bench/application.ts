import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { WorkspaceRegistry } from '../../host/workspaces/registry/workspace-registry.ts'
import { RunningApplication, until } from '../support/running-application.ts'

const root = join(import.meta.dirname, '../..')
const seconds = (since: number) => ((performance.now() - since) / 1000).toFixed(2)
const often = { every: 20, seconds: 120 }

/** A corner of the title bar: dark while the start-up page shows, light once the window's own page has painted. */
function pageHasPainted({ surroundings }: RunningApplication): boolean {
  const pixel = ['-window', 'root', '-crop', '1x1+700+20', '-depth', '8', 'rgb:-']
  return execFileSync('import', pixel, { env: surroundings.environment })[0]! > 200
}

async function switchTo(quorlin: RunningApplication, name: string): Promise<number> {
  quorlin.xdotool('mousemove', '110', '32', 'click', '1')
  await new Promise((resolve) => setTimeout(resolve, 500))
  quorlin.xdotool('type', name.slice(0, 3))
  const start = performance.now()
  quorlin.xdotool('key', 'Return')
  await until(`the window of ${name}`, () => quorlin.windowNamed(name), often)
  await until(`the page of ${name}`, () => quorlin.appPage(), often)
  return start
}

export async function startAndSwitch(): Promise<string> {
  const quorlin = await RunningApplication.open()
  try {
    const registry = new WorkspaceRegistry({
      globalRoot: quorlin.root,
      templateDir: join(root, 'workspace-template'),
    })
    await registry.create({ name: 'Plants' })
    await registry.create({ name: 'Recipes' })
    const first = quorlin.start()
    await until('an app', () => quorlin.appPage(), often)
    // Each app has its packages in place before anything is measured.
    const [opened, other] = quorlin.windowNamed('Plants') ? ['Plants', 'Recipes'] : ['Recipes', 'Plants']
    await switchTo(quorlin, other)
    first.kill('SIGTERM')
    await once(first, 'exit')

    const start = performance.now()
    quorlin.start()
    await until('the page', () => pageHasPainted(quorlin), often)
    const usable = seconds(start)
    await until('the app', () => quorlin.appPage(), often)
    const live = seconds(start)
    const switched = seconds(await switchTo(quorlin, opened))
    return `start: ${usable} s to a usable page, ${live} s to a live app; switching to another app: ${switched} s`
  } finally {
    await quorlin.close()
  }
}

const CALLS = 500
const PAGE = `<!doctype html><script>
  (async () => {
    const times = []
    for (let call = 0; call < ${CALLS}; call++) {
      const start = performance.now()
      await quorlin.uiState()
      times.push(performance.now() - start)
    }
    quorlin.prompt({ text: String(times.sort((a, b) => a - b)[${CALLS / 2}]) })
  })()
</script>`

export async function callRoundTrip(): Promise<string> {
  const quorlin = await RunningApplication.open()
  const { surroundings } = quorlin
  try {
    mkdirSync(surroundings.path('shell', 'dist'), { recursive: true })
    writeFileSync(surroundings.path('shell', 'dist', 'index.html'), PAGE)
    const from = (path: string) => JSON.stringify(join(root, path))
    const script = `
      import { createDesktop } from ${from('platform/desktop/create-desktop.ts')}
      import { launch } from ${from('host/app/start/launch.ts')}
      import { locate } from ${from('host/app/start/locations.ts')}
      import { startHost } from ${from('host/app/start/start-host.ts')}
      import { loadPage, openWindow } from ${from('host/app/start/start-steps.ts')}
      import { quitOnSignals } from ${from('host/app/termination-signals.ts')}
      const locations = locate(${JSON.stringify(surroundings.path('host', 'main.mjs'))})
      const desktop = createDesktop({ name: 'Quorlin', version: '1', packaged: true, resourcesDirectory: '/' })
      await launch(desktop, locations, async () => (options) => startHost(options, (host) => {
        host.appIpc.handle('ui-state', () => ({ zen: false }))
        host.appIpc.handle('prompt', (_event, { text }) => console.log(text))
        return [quitOnSignals, openWindow, loadPage]
      }))`
    const child = spawn(process.execPath, ['--input-type=module', '--eval', script], {
      env: { ...surroundings.environment, QUORLIN_DATA_DIR: quorlin.root },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const [median] = await once(child.stdout, 'data')
    child.kill('SIGTERM')
    await once(child, 'exit')
    return `call: ${Number(median).toFixed(2)} ms from the page to the host and back`
  } finally {
    await quorlin.close()
  }
}
