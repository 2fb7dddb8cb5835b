import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { endOf } from '../../../tests/support/until.ts'

const folder = mkdtempSync(join(tmpdir(), 'launch-'))
let display: ChildProcess
let environment: NodeJS.ProcessEnv

// The page tells what it sees through a channel that the script below serves.
const PAGE = `<!doctype html><script>
  quorlin.models().then(() => 'answered', () => 'rejected').then((unserved) =>
    quorlin.prompt({ text: JSON.stringify({ methods: Object.keys(quorlin).length, unserved }) }))
</script>`

const SCRIPT = `
  import { createDesktop } from ${JSON.stringify(import.meta.resolve('../../../platform/desktop/create-desktop.ts'))}
  import { launch } from ${JSON.stringify(import.meta.resolve('./launch.ts'))}
  import { locate } from ${JSON.stringify(import.meta.resolve('./locations.ts'))}
  import { start } from ${JSON.stringify(import.meta.resolve('./start.ts'))}
  import { scriptedServices } from ${JSON.stringify(import.meta.resolve('../testing/scripted-services.ts'))}

  const locations = locate(${JSON.stringify(join(folder, 'host', 'main.mjs'))})
  const desktop = createDesktop({ name: 'Quorlin', version: '1', packaged: true, resourcesDirectory: locations.resources })
  await launch(desktop, locations, async () => (options) => start(options, { buildServices: ({ appIpc }) => {
    appIpc.handle('prompt', (_event, { text }) => console.log(text))
    return scriptedServices()
  } }))`

function run(changes: NodeJS.ProcessEnv = {}): ChildProcess {
  return spawn(process.execPath, ['--input-type=module', '--eval', SCRIPT], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...environment, QUORLIN_DATA_DIR: 'root', ...changes },
  })
}

before(async () => {
  display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await once(display.stdio[3]!, 'data')
  mkdirSync(join(folder, 'shell', 'dist'), { recursive: true })
  writeFileSync(join(folder, 'shell', 'dist', 'index.html'), PAGE)
  // Stands in for the person's dialogs: it notes what it was to show, and closes.
  mkdirSync(join(folder, 'bin'))
  writeFileSync(join(folder, 'bin', 'zenity'), `#!/bin/sh\necho "$@" >> '${folder}/shown'\nexit 1\n`, {
    mode: 0o755,
  })
  environment = {
    ...process.env,
    DISPLAY: `:${String(number).trim()}`,
    PATH: `${join(folder, 'bin')}${delimiter}${process.env.PATH}`,
  }
})

after(async () => {
  display.kill()
  await once(display, 'exit')
  rmSync(folder, { recursive: true, force: true })
})

test('a real window opens once for each data root and ends with a signal', async (t) => {
  const first = run()
  t.after(() => first.kill('SIGKILL'))
  const [line] = await once(first.stdout!, 'data', { signal: endOf(first) })
  assert.deepEqual(JSON.parse(line), { methods: 124, unserved: 'rejected' })
  assert.ok(existsSync(join(folder, 'root')))
  assert.deepEqual(await once(run(), 'exit'), [0, null])
  assert.equal(first.exitCode, null)
  first.kill('SIGTERM')
  assert.deepEqual(await once(first, 'exit'), [0, null])
})

test('what is wrong before any window can open is said in a box', async () => {
  assert.deepEqual(await once(run({ QUORLIN_SHELL_DEV_PORT: '70000' }), 'exit'), [1, null])
  assert.match(readFileSync(join(folder, 'shown'), 'utf8'), /Quorlin could not start.*QUORLIN_SHELL_DEV_PORT/)
})
