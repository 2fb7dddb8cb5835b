/*
 * Checks the order in which quitting, updating and restarting call the outside world. Each test
 * builds a lifecycle whose callbacks write their names into one log, then compares that log with
 * the expected sequence.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AppLifecycle } from './app-lifecycle.ts'

function lifecycle({ busy = false, failed = false } = {}) {
  const log: string[] = []
  const note = (name: string) => () => {
    log.push(name)
  }
  // The type is written out because the quit callback refers to life inside its own initializer.
  const life: AppLifecycle = new AppLifecycle({
    isBusy: () => busy,
    blockWork: note('block'),
    disarm: note('disarm'),
    cleanup: async () => {
      log.push('cleanup')
      return { errors: failed ? [{ stage: 'stop-app', error: new Error('stuck') }] : [] }
    },
    onFailure: (error) => log.push(`failed ${(error as { code?: string }).code}`),
    relaunch: note('relaunch'),
    // Plays the desktop, where quitting raises a second quit request. After a successful clean-up
    // it passes, so no second "held back" is logged.
    quit: () => {
      log.push('quit')
      life.beforeQuit({ preventDefault: note('held back') })
    },
    exit: (status) => log.push(`exit ${status}`),
  })
  return { life, log }
}

test('every way to quit runs one clean-up, then lets the quit through', async () => {
  const { life, log } = lifecycle({ busy: true })
  life.beforeQuit({ preventDefault: () => log.push('held back') })
  // The held-back request has already begun quitting, so both calls return at once.
  await Promise.all([life.quit(), life.quit()])
  // Joins the clean-up under way even though busy is true, because prepare looks for a running
  // clean-up first.
  await life.prepare()
  assert.deepEqual(log, ['held back', 'block', 'disarm', 'cleanup', 'quit'])
  assert.deepEqual([life.blocked, life.cleaned], [true, true])
})

test('a failed clean-up asks each time, and never runs again', async () => {
  const { life, log } = lifecycle({ failed: true })
  await life.quit()
  await life.quit()
  // Blocking and disarming are repeated at each attempt, so they are filtered out to show the
  // single clean-up and the two reports.
  assert.deepEqual(
    log.filter((entry) => !['block', 'disarm'].includes(entry)),
    ['cleanup', 'failed CLEANUP_FAILED', 'failed CLEANUP_FAILED'],
  )
  assert.deepEqual([life.blocked, life.cleaned], [true, false])
  log.length = 0
  await life.restartNormally()
  assert.deepEqual(log, ['disarm', 'relaunch', 'exit 0'])
})

test('a restart into an update waits for work to end, a quit does not', async () => {
  const busy = lifecycle({ busy: true })
  await assert.rejects(busy.life.prepare(), {
    code: 'OPERATION_IN_PROGRESS',
    message: 'Finish or cancel the current operation before restarting to update.',
  })
  // The refusal comes before anything is blocked, so work can go on.
  assert.deepEqual([busy.log, busy.life.blocked], [[], false])
  await assert.rejects(busy.life.restartNormally(), { code: 'INVALID_STATE' })

  const { life, log } = lifecycle({ failed: true })
  await assert.rejects(life.prepare(), (error: AggregateError) => {
    assert.equal(error.message, 'Workspace cleanup failed. Restart normally before trying the update again.')
    assert.equal((error.errors[0] as Error).message, 'stuck')
    return true
  })
  assert.deepEqual(log, ['block', 'disarm', 'cleanup'])
})
