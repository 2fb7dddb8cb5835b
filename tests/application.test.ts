import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { after, before, test } from 'node:test'
import { TestSurroundings } from '../platform/desktop/test-surroundings.ts'

/** The installed application as a person meets it: a process, a window, keys, and what lies on the disk. */

const dist = join(dirname(import.meta.dirname), 'dist')
const surroundings = new TestSurroundings()
const root = surroundings.path('data')
const running: ChildProcess[] = []

function start(environment: NodeJS.ProcessEnv = {}): ChildProcess & { output: () => string } {
  const child = spawn(join(dist, 'node'), [join(dist, 'host', 'main.mjs')], {
    cwd: surroundings.folder,
    env: { ...surroundings.environment, QUORLIN_DATA_DIR: 'data', ...environment },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  running.push(child)
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (output += chunk))
  return Object.assign(child, { output: () => output })
}

async function until<T>(what: string, look: () => T | Promise<T>, seconds = 60): Promise<NonNullable<T>> {
  const deadline = performance.now() + seconds * 1000
  for (;;) {
    const found = await look()
    if (found) return found as NonNullable<T>
    if (performance.now() > deadline) throw new Error(`Waited in vain: ${what}`)
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
}

const xdotool = (...args: string[]) =>
  execFileSync('xdotool', args, { env: surroundings.environment, encoding: 'utf8' }).trim()

function windowNamed(name: string): string | null {
  try {
    return xdotool('search', '--onlyvisible', '--name', `^${name}$`)
  } catch {
    // It answers with a failure when there is none.
    return null
  }
}

const registry = () => JSON.parse(readFileSync(join(root, 'workspace-registry.json'), 'utf8'))

/** Text of the running app's page, from the address that its guest publishes. */
async function appPage(): Promise<string | null> {
  const sandboxes = join(root, 'runtime', 'microsandbox-home', 'sandboxes')
  for (const name of readdirSync(sandboxes)) {
    try {
      const { processes } = JSON.parse(readFileSync(join(sandboxes, name, 'running.json'), 'utf8'))
      // The program that carries the guest's network was told which port of this computer is the app's.
      const network = readFileSync(`/proc/${processes.pasta.pid}/cmdline`, 'utf8')
      const port = /127\.0\.0\.1\/(\d+):/.exec(network)?.[1]
      const answer = await fetch(`http://127.0.0.1:${port}/`, { signal: AbortSignal.timeout(2000) })
      if (answer.ok) return await answer.text()
    } catch {
      // Not up yet.
    }
  }
  return null
}

before(() => surroundings.openDisplay())

after(async () => {
  for (const child of running) {
    if (child.exitCode !== null || child.signalCode !== null) continue
    child.kill('SIGTERM')
    await once(child, 'exit')
  }
  await surroundings.close()
})

test('a new person gets an app that runs, names it by keyboard, and finds it again', async () => {
  const first = start()
  const window = await until('the window', () => windowNamed('Untitled app'))
  assert.equal(statSync(root).mode & 0o777, 0o700)
  assert.match(await until('the app’s page', appPage), /<title>blank canvas<\/title>/)

  await until('the app to have its name', async () => {
    xdotool('windowfocus', window, 'key', '--window', '0', 'ctrl+a')
    xdotool('type', '--window', '0', 'Plants')
    xdotool('key', '--window', '0', 'Return')
    await new Promise((resolve) => setTimeout(resolve, 1500))
    return registry().workspaces[0].name === 'Plants'
  })
  await until('the title to follow', () => windowNamed('Plants'))

  const second = start()
  assert.deepEqual(await once(second, 'exit'), [0, null])
  assert.equal(first.exitCode, null)

  first.kill('SIGTERM')
  assert.deepEqual(await once(first, 'exit'), [0, null])
  const stages = [...first.output().matchAll(/\[workspace-shutdown\] (\S+) finished/g)].map(
    ([, stage]) => stage,
  )
  assert.equal(stages.length, 12)
  assert.equal(await appPage(), null)

  start()
  await until('the same app', () => windowNamed('Plants'))
  await until('its page', appPage)
})
