/*
 * Tests the watchdog on real processes and its decision as a plain function. `runWatched` starts a
 * main process from an inline script, lets it end in a chosen way, waits until its watchdog has
 * ended and reads the marker left behind. The tests compare that marker with what they expect, and
 * look for the file that a relaunched process writes. The last two tests need no main process.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { PATIENCE_MS, until } from '../../../tests/support/until.ts'
import { mainWatchdogDecision, type WatchdogMoment } from './main-watchdog.ts'
import { isProcessAlive } from './process-tree.ts'
import { consumeMainRecoveryMarker } from './recovery-marker.ts'

const root = mkdtempSync(join(tmpdir(), 'watchdog-'))
after(() => rmSync(root, { recursive: true, force: true }))

/**
 * Each ending is code appended to a script in which `watchdog` exists. The long step blocks its
 * thread for 2500 ms, beyond the time-out of 1500 ms, so it passes only because the pause was
 * announced.
 */
const ENDINGS = {
  hangs: 'for (;;);',
  crashes: "process.kill(process.pid, 'SIGKILL')",
  quits: 'watchdog.disarm(); process.exit(0)',
  'works through a long announced step': `
    watchdog.whilePaused(() => {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2500)
      watchdog.disarm()
    })`,
}

/** Runs a main process that ends in one of these ways; answers when its watchdog has ended too. */
async function runWatched(folder: string, ending: keyof typeof ENDINGS, environment: NodeJS.ProcessEnv = {}) {
  // The name differs for each run, because the budget test runs twice in one folder and must not
  // take the first run's file for the second's.
  const relaunched = join(folder, `relaunched-${Math.random()}`)
  const options = {
    module: join(import.meta.dirname, 'main-watchdog.ts'),
    markerPath: join(folder, 'marker.json'),
    argv: ['--eval', `require('node:fs').writeFileSync(${JSON.stringify(relaunched)}, '')`],
    heartbeatMs: 100,
    // Where silence is not the subject, a process that waits for a processor must not count as hanging.
    timeoutMs: ending === 'crashes' || ending === 'quits' ? PATIENCE_MS : 1500,
    parentExitGraceMs: 200,
  }
  // The number is written synchronously: after it the script may loop forever or be killed, and a
  // buffered write might never go out.
  const script = `
    import { writeSync } from 'node:fs'
    import { startMainWatchdog } from ${JSON.stringify(import.meta.resolve('./start-main-watchdog.ts'))}
    const watchdog = startMainWatchdog(${JSON.stringify(options)})
    writeSync(1, watchdog.child.pid + '\\n')
    ${ENDINGS[ending]}`
  // A display inherited from whoever runs the tests could make the watchdog believe that the
  // session has ended. Only a case that sets the variable itself has it.
  const { WAYLAND_DISPLAY: _, ...inherited } = process.env
  const main = spawn(process.execPath, ['--input-type=module', '--eval', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...inherited, ...environment },
  })
  // Both events are awaited together, so that the exit is listened for from the start. Waiting for
  // the output first could miss the exit of a process that ends at once.
  const [[output]] = await Promise.all([once(main.stdout, 'data'), once(main, 'exit')])
  // The watchdog outlives the main process and writes its marker in that time, so the marker is
  // read only after both have ended.
  await until('the watchdog to end', () => !isProcessAlive(Number(output)))
  const marker = consumeMainRecoveryMarker(options.markerPath)
  return { reason: marker?.reason ?? null, attempt: marker?.relaunchAttempt, relaunched }
}

test('a main process that hangs or crashes comes back; one that ends on purpose does not', async () => {
  const cases: [ending: keyof typeof ENDINGS, reason: string | null, environment?: NodeJS.ProcessEnv][] = [
    ['hangs', 'heartbeat-timeout'],
    ['crashes', 'parent-exited'],
    ['quits', null],
    ['works through a long announced step', null],
    // The person has logged out: the socket of their session is gone.
    ['crashes', null, { WAYLAND_DISPLAY: join(root, 'gone') }],
  ]
  await Promise.all(
    cases.map(async ([ending, reason, environment]) => {
      // The cases run at the same time, and a folder for each keeps their markers and budgets
      // apart.
      const folder = mkdtempSync(join(root, 'case-'))
      const result = await runWatched(folder, ending, environment)
      assert.equal(result.reason, reason, ending)
      // The new process is detached and may write its file after the watchdog has ended. Where no
      // relaunch is expected there is nothing to wait for.
      if (reason) await until('the relaunch', () => existsSync(result.relaunched))
      assert.equal(
        readdirSync(folder).some((name) => name.startsWith('relaunched')),
        reason !== null,
        ending,
      )
    }),
  )
})

test('the third crash within five minutes is not followed by a start', async () => {
  const folder = mkdtempSync(join(root, 'budget-'))
  // The first entry is 1 ms older than five minutes and no longer counts; the second does. So the
  // next crash is attempt 2 and is allowed, and the one after it is refused with the attempt still
  // at 2.
  const earlier = { version: 1, timestamps: [Date.now() - 300_001, Date.now() - 10_000] }
  writeFileSync(join(folder, 'marker.json.budget'), JSON.stringify(earlier))
  const second = await runWatched(folder, 'crashes')
  assert.deepEqual([second.reason, second.attempt], ['parent-exited', 2])
  await until('the relaunch', () => existsSync(second.relaunched))
  const third = await runWatched(folder, 'crashes')
  assert.deepEqual([third.reason, third.attempt], ['restart-budget-exhausted', 2])
  assert.equal(existsSync(third.relaunched), false)
})

test('a worker without a complete configuration ends at once', async () => {
  const worker = spawn(process.execPath, [
    join(import.meta.dirname, 'main-watchdog.ts'),
    '--main-watchdog-worker',
    'e30',
  ])
  // The worker exits with 2 when its configuration can't be decoded; null says that no signal
  // ended it.
  assert.deepEqual(await once(worker, 'exit'), [2, null])
})

test('silence counts only when the watchdog itself was awake', () => {
  const moment: WatchdogMoment = {
    now: 100_000,
    lastTick: 99_000,
    lastHeartbeat: 99_000,
    timeoutMs: 20_000,
    parentAlive: true,
  }
  // Silence of exactly 20,000 ms still waits, and 20,001 does not. In the last row the heartbeat
  // is 20,100 ms old, but the watchdog's own gap of 19,600 ms exceeds half the time-out, so drift
  // wins.
  const cases: [change: Partial<WatchdogMoment>, decision: string][] = [
    [{}, 'wait'],
    [{ lastHeartbeat: 80_000 }, 'wait'],
    [{ lastHeartbeat: 79_999 }, 'heartbeat-timeout'],
    [{ parentAlive: false }, 'parent-exited'],
    [{ lastTick: 79_999, lastHeartbeat: 0, parentAlive: false }, 'timer-drift'],
    [{ lastTick: 80_400, lastHeartbeat: 79_900 }, 'timer-drift'],
  ]
  for (const [change, decision] of cases)
    assert.equal(mainWatchdogDecision({ ...moment, ...change }), decision)
})
