/*
 * Checks the life of an app in a guest from the outside: what it answers over HTTP, which steps it
 * reports, and what is left after a failure or a kill. The tests run in order on one shared `app`;
 * the first uses the template as opened, and those after it begin with `startOver`. `told` empties
 * the list of events, so where it is called decides which steps a later check sees. The last test
 * has its own data root and worker processes.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { commandLines } from '../../tests/support/installation/processes.ts'
import { PATIENCE_MS } from '../../tests/support/until.ts'
import { openAppInGuest, SMALL_APP } from './testing/app-in-guest.ts'

const PATIENCE = { interval: 2, timeout: PATIENCE_MS }
let app: Awaited<ReturnType<typeof openAppInGuest>>
before(async () => {
  app = await openAppInGuest({ template: true })
})
after(() => app[Symbol.asyncDispose]())

/**
 * The small app's server with another answer, so that a reply tells which source is running.
 */
const changedServer = (text: string) => ({ 'server.mjs': SMALL_APP['server.mjs'].replace('hello', text) })

/** What the window was told since the last look: each step once, in order. */
function told(): string[] {
  // Empties the list in place, so the next call returns only what came after this one.
  const steps = app.events
    .splice(0)
    .map(({ name, status }) => (name === 'app-runtime-status' ? (status.phase ?? status.state) : name))
  // Drops repeats in a row only: live, live, stopped, live becomes live, stopped, live.
  return steps.filter((step, index) => step !== steps[index - 1])
}

async function answer(url: string | null | undefined): Promise<string> {
  // A missing address becomes an empty text and fails here, before any request.
  assert.match(url ?? '', /^http:\/\/127\.0\.0\.1:\d+\/$/)
  return (await fetch(url!)).text()
}

test('the template installs, starts and answers; only a changed lock file brings the install back', async () => {
  const { life, paths } = app
  const steps = ['preparing app', 'checking dependencies', 'starting app process', 'live']
  // The install belongs after the check of dependencies, at index 2. `toSpliced` copies, so
  // `steps` stays without it.
  const stepsWithInstall = steps.toSpliced(2, 0, 'installing dependencies')
  const { url } = await life.start()
  assert.match(await answer(url), /<!doctype html>/i)
  assert.deepEqual(told(), stepsWithInstall)
  // The first round starts with an untouched lock file and expects no install. It ends by changing
  // the file, so the second round expects one.
  for (const expected of [steps, stepsWithInstall]) {
    assert.equal((await life.stop()).state, 'stopped')
    // Throws away the steps of the stop, so the check below sees those of the start alone.
    told()
    // The browser keeps the app's storage under this address.
    assert.partialDeepStrictEqual(await life.start(), { state: 'live', url })
    assert.deepEqual(told(), expected)
    const lock = join(paths.sourceDir, 'package-lock.json')
    // A line break at the end leaves the JSON's meaning as it was; the changed text alone has to
    // bring the install back.
    writeFileSync(lock, `${readFileSync(lock, 'utf8')}\n`)
  }
})

test('what keeps an app from starting is said, and nothing of it runs on', async () => {
  // The text on stderr is what must turn up in the app's status below, beside the general message
  // for the user.
  const failing = '{ "scripts": { "preinstall": "echo no such tool >&2; exit 7" } }'
  await app.startOver({ ...SMALL_APP, 'package.json': failing })
  const { life, paths, write } = app
  await assert.rejects(life.start(), {
    code: 'DEPENDENCIES_FAILED',
    userMessage: "Your app's dependencies could not be installed.",
  })
  assert.equal(life.status().state, 'crashed')
  assert.match(life.status().error ?? '', /no such tool/)

  // Takes the failing install away, so that the next start gets as far as waiting for the server.
  rmSync(join(paths.sourceDir, 'package.json'))
  // This command runs but never listens, so the 300 ms pass without an answer.
  const silent = { version: 2, app: { command: ['sleep', '71'], readyTimeoutMs: 300 } }
  write({ 'quorlin.json': JSON.stringify(silent) })
  await assert.rejects(life.start(), {
    message: /^App did not become ready at http:\S+ within 300ms$/,
    userMessage: 'Your app could not start.',
  })
  assert.equal(life.status().state, 'crashed')
  // The guest is gone as well, and the sleeping command with it.
  assert.equal(app.backend.sandbox, null)
})

test('a stop cuts an install short, and two starts at once are one', async ({ waitFor }) => {
  // Sleeps for a day, far past the test's patience, so only the stop can end the install.
  await app.startOver({ ...SMALL_APP, 'package.json': '{ "scripts": { "preinstall": "sleep 86400" } }' })
  const { life } = app
  // Left pending on purpose. It is awaited after the stop, where it must resolve with a state
  // other than live, not reject.
  const starting = life.start()
  await waitFor(() => assert.equal(life.status().phase, 'installing dependencies'), PATIENCE)
  assert.equal((await life.stop()).state, 'stopped')
  assert.notEqual((await starting).state, 'live')

  rmSync(join(app.paths.sourceDir, 'package.json'))
  told()
  await Promise.all([life.start(), life.start()])
  // Two separate starts would have reported these steps twice or failed. With package.json removed
  // there is no step for dependencies.
  assert.deepEqual(told(), ['preparing app', 'starting app process', 'live'])
})

test('a server that ends by itself is a crash, and starts again', async ({ waitFor }) => {
  // Two replacements: the handler first gets the request's `url`, then exits with code 6 for /end
  // before it answers.
  const ending = SMALL_APP['server.mjs'].replace('(_, answer)', '({ url }, answer)')
  const server = ending.replace('answer.end', "url === '/end' ? process.exit(6) : answer.end")
  await app.startOver({ ...SMALL_APP, 'server.mjs': server })
  const { life } = app
  const { url } = await life.start()
  await assert.rejects(fetch(`${url}end`))
  // The broken connection can reach the test before the exit is noticed, so the status is polled.
  await waitFor(() => assert.notEqual(life.status().state, 'live'), PATIENCE)
  const { state, error } = life.status()
  assert.deepEqual([state, error], ['crashed', 'App process exited unexpectedly (exit code 6)'])
  // Uses the address from the new start, not the earlier one.
  assert.equal(await answer((await life.start()).url), 'hello')
})

test('a live app restarts for its server, not for its page, and Bash waits meanwhile', async ({
  waitFor,
}) => {
  await app.startOver({ ...SMALL_APP, 'src/view.tsx': '1' })
  const { life, runtime, write } = app
  await life.start()
  write({ 'src/view.tsx': '22' })
  // Null means that nothing was restarted; the page's file isn't part of the server.
  assert.equal(await runtime.restartIfBackendChanged(), null)
  write(changedServer('changed'))
  // Not awaited yet, because Bash has to be tried while the restart is under way.
  const restarting = runtime.restartIfBackendChanged()
  await waitFor(() => assert.equal(life.status().state, 'restarting'), PATIENCE)
  // The refusal is thrown by the call itself, not through a promise.
  assert.throws(() => runtime.startForegroundBash({ command: 'true' }), {
    code: 'RUNTIME_TRANSITION_BUSY',
    message: 'Runtime is restarting; retry Bash when the app is live.',
  })
  assert.equal(await answer((await restarting)?.url), 'changed')
  const { stdout } = await runtime.runForegroundBash({ command: 'curl -s localhost:3000' })
  assert.equal(stdout, 'changed')
  // Running out of time is a result and not an error: the promise resolves and names the signal
  // that ended the command.
  const late = await runtime.runForegroundBash({ command: 'sleep 74', timeoutMs: 200 })
  assert.deepEqual([late.status, late.timedOut, late.signal], ['timed_out', true, 'SIGKILL'])
})

test('a restore brings back source that runs, or leaves the source that ran', async () => {
  await app.startOver({ ...SMALL_APP, '.env': 'KEY=old' })
  const { life, project, write, paths } = app
  await life.start()
  const { id } = await project.create('one')
  // Both files change after the checkpoint. The restore must bring back the server, which answers
  // 'hello' again, but leave .env with its new value.
  write({ ...changedServer('newer'), '.env': 'KEY=new' })
  told()
  await project.restore(id)
  assert.deepEqual(told(), [
    'waiting for active app work',
    'checkpointing and replacing project',
    'checkpoints-changed',
    'reinstalling project dependencies',
    'starting app process',
    'live',
  ])
  assert.equal(await answer(life.status().url), 'hello')
  assert.equal(readFileSync(join(paths.sourceDir, '.env'), 'utf8'), 'KEY=new')
  // The restore adds a checkpoint of the source that it replaces, so the newer server isn't lost.
  assert.deepEqual(
    (await project.list()).map(({ label }) => label),
    ['one', `before restoring source ${id}`],
  )

  // An unknown checkpoint is refused, and the app goes on answering as before.
  await assert.rejects(project.restore('checkpoint-000042'), { code: 'CHECKPOINT_MISSING' })
  assert.equal(await answer(life.status().url), 'hello')

  write({ 'server.mjs': 'process.exit(3)' })
  const broken = await project.create('broken')
  // Written after the broken checkpoint, whose server exits as soon as it starts. When that
  // restore fails, this source must be back in place and running, although it was never started
  // before.
  write(changedServer('still here'))
  await assert.rejects(project.restore(broken.id), { code: 'PROJECT_ACTIVATION_FAILED' })
  assert.equal(await answer(life.status().url), 'still here')
})

/** Whether a process on this computer has the text among its arguments; this one's own children aside. */
function isRunning(mark: string): boolean {
  // The worker gets the mark as an argument too, so its own command line is left out; what remains
  // would be a guest that outlived it.
  return commandLines().some((command) => command.includes(mark) && !command.includes('crash-worker'))
}

test('after a killed process the next opening finds no old guest, every volume and a whole source', async () => {
  const dataRoot = mkdtempSync(join(tmpdir(), 'quorlin-crash-'))
  const localWorkspaceId = crypto.randomUUID()
  const mark = `mark-${localWorkspaceId}`
  const worker = join(import.meta.dirname, 'testing/app-crash-worker.ts')
  // Both rounds share one data root, so the second begins with what the first kill left behind.
  for (const [action, moment] of [
    ['install', 'installing dependencies'],
    ['restore', 'checkpointing and replacing project'],
  ]) {
    const process_ = spawn(process.execPath, [worker, dataRoot, localWorkspaceId, action!, mark], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // Waits until the worker reports the chosen moment, so that the kill lands in the middle of
    // that step.
    for await (const said of process_.stdout) if (String(said).includes(moment!)) break
    process_.kill('SIGKILL')
    // An exit that has already happened won't be announced again, and waiting for it would hang.
    if (process_.exitCode === null && process_.signalCode === null) await once(process_, 'exit')
  }
  // Passes no files of its own, so the server.mjs found below has to come from before the kills.
  await using reopened = await openAppInGuest({ dataRoot, localWorkspaceId, files: {} })
  const { backend, paths } = reopened
  assert.equal(isRunning(mark), false)
  assert.ok(existsSync(join(paths.sourceDir, 'server.mjs')))
  const kept = backend.startShell('cat /state/kept')
  await kept.result
  // Exactly this one line must still be on the state volume after both kills.
  assert.equal(kept.logs.text('stdout'), 'install\n')
})
