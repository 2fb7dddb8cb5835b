/*
 * Runs source replacements against a scripted app, and checks what is left when they meet a newer
 * replacement, a failed start, an agent's run or a Stop. Each test sets through the `answers`,
 * `endAssistantRun` or `assertStartAllowed` hooks how the app behaves, then compares the answer of
 * `replace` with the state once the app has settled.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../../../tests/support/until.ts'
import { openScriptedApp } from '../testing/scripted-app.ts'

/**
 * Without this, `replace` takes the dependencies as changed and has them reinstalled.
 */
const sameDependencies = { dependenciesChanged: false }

test('of two replacements the newer one runs, and the older one leaves the source alone', async () => {
  await using app = await openScriptedApp()
  const steps: string[] = []
  const replace = (name: string) =>
    app.project.replace(name, async () => {
      steps.push(name)
      return { name, ...sameDependencies }
    })
  const [older, newer] = await Promise.all([replace('older'), replace('newer')])
  assert.deepEqual(steps, ['newer'])
  // An outdated replacement returns the bare status before its step runs, so nothing of the step's
  // answer is in it.
  assert.equal('name' in older, false)
  // The status in the answer is read while the app is still held, so it says `restarting` although
  // the start has succeeded.
  assert.ok('name' in newer && newer.name === 'newer' && newer.runtime.state === 'restarting')
  assert.equal(app.life.status().state, 'live')
})

test('when neither source starts, the person is told that, and both reasons are kept', async () => {
  const recorded: string[] = []
  const diagnostics = {
    record: ({ message }: { message?: unknown }) => recorded.push(String(message)) as never,
  }
  await using app = await openScriptedApp({ project: { diagnostics } })
  // One reason for each start: the trial of the new source takes the first, the start after the
  // rollback the second.
  const refusals = ['new source broken', 'old source broken']
  app.life.assertStartAllowed = () => {
    throw new Error(refusals.shift())
  }
  let restored = false
  const replaced = app.project.replace('x', async () => ({ rollback: () => (restored = true) }))
  await assert.rejects(replaced, {
    code: 'PROJECT_RECOVERY_FAILED',
    userMessage: 'Project activation failed and recovery could not be completed.',
  })
  assert.equal(restored, true)
  // The message names only why the recovery failed. Why the activation failed goes into `detail`,
  // which this recorder drops.
  assert.match(recorded.join(), /Project activation and recovery both failed: old source broken/)
  await app.life.settled()
  assert.partialDeepStrictEqual(app.life.status(), { state: 'crashed', error: 'old source broken' })
})

test('an agent that cannot be quieted stops the replacement, and commands run again', async () => {
  await using app = await openScriptedApp({ endAssistantRun: () => Promise.reject(new Error('stuck')) })
  // Were the step to run, its own failure would reject the replacement, and `/stuck/` would not
  // match.
  const step = () => assert.fail('the source was touched')
  await assert.rejects(app.project.replace('x', step), /stuck/)
  await app.life.settled()
  // This command can only finish if the failed replacement has let go of the app.
  const command = app.runtime.startForegroundBash({ command: 'true' })
  app.backend.handles.at(-1)?.end('succeeded')
  assert.equal((await command.result).status, 'succeeded')
})

test('a source is replaced at once while the agent waits for an app that does not answer', async () => {
  let answers = true
  let turn: Promise<unknown> = Promise.resolve()
  await using app = await openScriptedApp({ answers: () => answers, endAssistantRun: () => turn })
  await app.life.start()
  answers = false
  // The agent's turn waits for a restart that can't succeed before the step sets `answers`, while
  // the replacement waits for the turn to end. Unless the replacement breaks off that start, both
  // wait forever.
  turn = app.life.forAssistant('the restart', () => app.life.restart({ afterTurn: true })).catch(() => {})
  await until('the app’s start', () => app.life.state.name === 'starting')
  await app.project.replace('restore', async () => {
    answers = true
    return sameDependencies
  })
  await app.life.settled()
  assert.equal(app.life.state.name, 'live')
})

test('a Stop during a replacement is kept: the new source is there, and the app is stopped', async () => {
  let answers = true
  await using app = await openScriptedApp({ answers: () => answers })
  await app.life.start()
  const replaced = app.project.replace('restore', async () => {
    answers = false
    // A rollback would turn this failure into a rejection of `replaced`, so awaiting the answer
    // below also proves that none took place.
    return { restored: 'x', rollback: () => assert.fail('rolled back'), ...sameDependencies }
  })
  await until('the trial', () => app.life.state.name === 'starting')
  await app.life.stop()
  assert.partialDeepStrictEqual(await replaced, { restored: 'x' })
  await app.life.settled()
  // A trial that was stopped still counts as a replacement that took effect, hence revision 1.
  assert.deepEqual([app.life.state.name, app.project.revision], ['stopped', 1])
})
