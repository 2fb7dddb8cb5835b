/*
 * Measures the least time that a window and an app's server need without Quorlin, for comparison
 * with its own start. Preparation copies the app, installs its packages and writes two pages; the
 * function it returns can then be called repeatedly for new figures. Each figure starts its
 * programs, waits for a painted colour or an answering port, and ends them again.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { allocateLoopbackPort } from '../../host/runtime/backend/loopback-port.ts'
import { installAppPackages } from '../../scripts/starter-packages.ts'
import type { Installation } from '../support/closed-world.ts'
import { DIST, REGISTRY_NAME } from '../support/world/places.ts'
import { answering, cssColour, IN_THE_APP, type MarkedApp, painted } from './marked-app.ts'
import type { Screen } from './screen.ts'

/**
 * The screen is compared with exactly this value, so it must differ from what is visible before
 * the window is painted.
 */
const BARE_COLOUR = 0x123456

/** Gives the milliseconds until `reached`, and has ended the programs by then. */
async function timed(start: () => ChildProcess[], reached: () => Promise<number>): Promise<number> {
  // Taken before the programs are spawned, so that their own start counts. `reached` must give a
  // time on the same clock.
  const began = performance.now()
  const programs = start()
  try {
    return (await reached()) - began
  } finally {
    // kill gives false for a program that can't be signalled, and then its exit isn't waited for.
    // For the others the wait frees the port and the profile for the next figure.
    await Promise.all(programs.map((program) => program.kill() && once(program, 'exit')))
  }
}

/** What the parts take without Quorlin: a bare window (W), the app's server on the host (S), and both together (V). */
export async function prepareFloors(quorlin: Installation, screen: Screen, app: MarkedApp) {
  const { surroundings } = quorlin
  const folder = surroundings.path('bare-app')
  const data = surroundings.path('bare-data')
  cpSync(app.paths.sourceDir, folder, { recursive: true })
  // Done once ahead, so that no figure includes an installation.
  await installAppPackages(folder, {
    ...surroundings.environment,
    npm_config_registry: `http://${REGISTRY_NAME}/`,
  })
  mkdirSync(data)
  // The port goes into the waiting page as well as the server's environment, so it stays the same
  // for later calls.
  const port = await allocateLoopbackPort()
  const url = `http://127.0.0.1:${port}/`

  const server = () =>
    spawn(join(DIST, 'node'), ['server.mjs'], {
      cwd: folder,
      env: {
        ...surroundings.environment,
        PORT: String(port),
        QUORLIN_APP_DATA_DIR: data,
        QUORLIN_APP_SYNC_RUNTIME_ROOT: join(DIST, 'runtime', 'app-sync'),
      },
      stdio: 'ignore',
    })
  const window = (page: string) => {
    const profile = `--user-data-dir=${surroundings.path('bare-profile')}`
    const switches = ['--no-sandbox', '--test-type', '--no-first-run', '--password-store=basic']
    return spawn('chromium', [...switches, profile, '--window-size=1320,860', `--app=file://${page}`], {
      env: surroundings.environment,
      stdio: 'ignore',
    })
  }
  const bare = surroundings.write('bare.html', `<body style="background: ${cssColour(BARE_COLOUR)}">`)
  // Server and window start together, so the page asks every 15 ms until the server answers and
  // only then goes there. Opened directly, the address could fail before the server listens.
  const waiting = surroundings.write(
    'waiting.html',
    `<script>
      const go = () => fetch('${url}', { mode: 'no-cors' }).then(() => location = '${url}', () => setTimeout(go, 15))
      go()
    </script>`,
  )
  const barePainted = () => screen.shows('a bare window', IN_THE_APP, (seen) => seen === BARE_COLOUR)

  // The awaits run in order, so the three never compete for the processor, the port or the
  // profile.
  return async () => ({
    W: await timed(() => [window(bare)], barePainted),
    S: await timed(
      () => [server()],
      () => answering(port),
    ),
    V: await timed(
      () => [server(), window(waiting)],
      () => painted(screen, app),
    ),
  })
}
