/*
 * Measures the start of the application and the time of one bridge call from the page to the host.
 * The round trip runs a real desktop in a child process with a page that times its own calls. The
 * page sends the median back as the text of a prompt, whose handler prints it, and the parent
 * reads it from the child's output.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { TestSurroundings } from '../../platform/desktop/testing/test-surroundings.ts'
import { inOwnProcess } from './own-process.ts'

const root = join(import.meta.dirname, '../..')

export function startAndSwitch(): string {
  return inOwnProcess(join(import.meta.dirname, 'start-and-switch.ts'))
}

/**
 * An even number, since half of it is an index into the sorted times: with 500 calls, index 250 is
 * the 251st shortest.
 */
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
  const surroundings = new TestSurroundings()
  try {
    await surroundings.openDisplay()
    mkdirSync(surroundings.path('shell', 'dist'), { recursive: true })
    writeFileSync(surroundings.path('shell', 'dist', 'index.html'), PAGE)
    // Stringified, the path becomes a quoted literal that can stand in the script's import lines.
    const from = (path: string) => JSON.stringify(join(root, path))
    const script = `
      import { createDesktop } from ${from('platform/desktop/create-desktop.ts')}
      import { launch } from ${from('host/app/start/launch.ts')}
      import { locate } from ${from('host/app/start/locations.ts')}
      import { start } from ${from('host/app/start/start.ts')}
      import { scriptedServices } from ${from('host/app/testing/scripted-services.ts')}
      const locations = locate(${JSON.stringify(surroundings.path('host', 'main.mjs'))})
      const desktop = createDesktop({ name: 'Quorlin', version: '1', packaged: true, resourcesDirectory: '/' })
      await launch(desktop, locations, async () => (options) => start(options, { buildServices: ({ appIpc }) => {
        appIpc.handle('ui-state', () => ({ zen: false }))
        appIpc.handle('prompt', (_event, { text }) => console.log(text))
        return scriptedServices()
      } }))`
    // Errors go straight to the terminal, while standard output is piped because it carries the
    // result.
    const child = spawn(process.execPath, ['--input-type=module', '--eval', script], {
      env: { ...surroundings.environment, QUORLIN_DATA_DIR: surroundings.path('data') },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // The first output counts as the median, so nothing else may be printed to standard output
    // before it.
    const [median] = await once(child.stdout, 'data')
    child.kill('SIGTERM')
    await once(child, 'exit')
    return `call: ${Number(median).toFixed(2)} ms from the page to the host and back`
  } finally {
    // Runs after a failure too, so that the display and the folder don't outlive the measurement.
    await surroundings.close()
  }
}
