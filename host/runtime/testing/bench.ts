/*
 * Times what a user waits for in a real guest: opening and switching apps, commands, file access,
 * a disk capture and blocking of the main loop. Each exported function opens apps of its own,
 * disposes of them when it returns, and answers with one line of text.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, milliseconds, watchLoop } from '../../../tests/bench/timing.ts'
import { type AppInGuestOptions, openAppInGuest } from './app-in-guest.ts'

// Each function measures one thing that people wait for and gives the line that tells it.

async function usualTime(times: number, work: () => Promise<unknown>): Promise<number> {
  const measured: number[] = []
  for (let time = 0; time < times; time++) measured.push(await milliseconds(work))
  // The median keeps a single slow run from moving the result.
  return median(measured)
}

async function toLive(options: AppInGuestOptions) {
  const app = await openAppInGuest(options)
  await app.life.start()
  return app
}

export async function openingAnApp(): Promise<string> {
  const place = () => ({
    dataRoot: mkdtempSync(join(tmpdir(), 'quorlin-bench-')),
    localWorkspaceId: crypto.randomUUID(),
  })
  const [first, second] = [place(), place()]
  // Opens both apps once from the template, so their dependencies are installed. They are closed
  // and not disposed of, since disposal would delete the data that the timed openings need.
  for (const one of [first, second]) await (await toLive({ ...one, template: true })).close()

  const start = performance.now()
  // With no files given, the source from the first round stays as it was.
  await using one = await toLive({ ...first, files: {} })
  const opened = performance.now()
  await one.close()
  await using _other = await toLive({ ...second, files: {} })
  // Switching counts the closing of the first app as well as the opening of the second. Disposal
  // runs only after the return, so it is in neither time.
  const [opening, switching] = [opened - start, performance.now() - opened]
  return `app: ${opening.toFixed(0)} ms from closed to live with its dependencies in place, ${switching.toFixed(0)} ms to switch to another`
}

export async function commands(): Promise<string> {
  await using app = await openAppInGuest()
  const { backend } = app
  // The bare sandbox call is the baseline: what `whole` takes beyond it is the backend's own
  // share.
  const plain = await usualTime(30, () => backend.sandbox!.execWith('/bin/true'))
  const whole = await usualTime(30, () => backend.startCommand(['true']).result)
  return `command: ${whole.toFixed(1)} ms for \`true\`, of which the sandbox takes ${plain.toFixed(1)} ms`
}

export async function files(): Promise<string> {
  await using app = await openAppInGuest()
  const { backend, paths } = app
  mkdirSync(join(paths.sourceDir, 'many'))
  for (let file = 0; file < 5000; file++) writeFileSync(join(paths.sourceDir, 'many', `${file}`), 'x')
  const written = await usualTime(20, () => backend.files.writeGuestFile('many/77', 'x'.repeat(4000)))
  const read = await usualTime(20, () => backend.files.readGuestFile('many/77'))
  return `files: ${written.toFixed(1)} ms to write and ${read.toFixed(1)} ms to read one among 5,000`
}

export async function diskCapture(): Promise<string> {
  // The quota is in MiB, so 2048 gives the 2 GiB disk that the result line names.
  await using app = await openAppInGuest({ quotas: { volumesMib: { state: 2048 } } })
  await app.shell('head -c 10M /dev/urandom > /state/data')
  const image = join(app.paths.workspaceRoot, 'capture.raw')
  const time = await usualTime(3, () =>
    app.backend.withMaintenance('app-data capture', (lease) => lease.captureTo(image)),
  )
  return `data disk: the guest is away for ${time.toFixed(0)} ms while a disk of 2 GiB with 10 MiB of data is copied`
}

export async function longestBlock(): Promise<string> {
  await using app = await openAppInGuest()
  const { backend, paths, life, runtime, project } = app
  for (let folder = 0; folder < 500; folder++) {
    const path = join(paths.sourceDir, 'src', `${folder}`)
    mkdirSync(path, { recursive: true })
    // 500 folders of 100 files make the 50,000 that the result line names.
    for (let file = 0; file < 100; file++) writeFileSync(join(path, `${file}.ts`), 'export {}')
  }
  await life.start()
  // Watching begins once the app is live, so its start isn't counted.
  const longest = watchLoop()
  // Each command prints about 2.7 kB of text 40 times with short pauses, so output keeps arriving
  // while the source is read.
  const busy = 'for i in $(seq 40); do head -c 2000 /dev/urandom | base64; sleep 0.01; done'
  await Promise.all([
    ...Array.from({ length: 5 }, () => backend.startShell(busy).result),
    project.create('large'),
    runtime.restartIfBackendChanged(),
  ])
  return `main loop: blocked for ${longest()} ms at most, with 50,000 source files and five running commands`
}
