/*
 * Drives `AppLife` against a fake app that keeps only a few flags and counters, so each scenario
 * can compare what the life says with what was done to the app. The fake spends event loop turns
 * on its work, which lets a test ask for something while an earlier action is still under way.
 * Most scenarios fix one order of starts, stops and holds and look at the state, the statuses
 * shown or the number of starts. The last one draws such orders from a seed and checks the outcome
 * against its own record of the latest wish.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AppRuntimeStatus } from '../core/records/runtime-records.ts'
import { AppLife, type AppLifeOptions } from './app-life.ts'

/** A life over an app that takes a few turns for everything, and breaks when it is used by two at once. */
function openLife({ turns = () => 1, ...options }: AppLifeOptions & { turns?: () => number } = {}) {
  const shown: AppRuntimeStatus[] = []
  const life = new AppLife({ ...options, sendEvent: (_name, status) => shown.push(status) })
  const app = { runs: false, broken: false, starts: 0, using: 0 }
  // `work` runs only after its turns have passed without an abort, so a start that is cut short
  // leaves the flags alone. With zero turns it runs at once and the signal isn't looked at.
  async function alone<T>(work: () => T, signal?: AbortSignal): Promise<T> {
    // Counted before the `try`: after a failed check the count stays raised, so later uses fail
    // too.
    assert.equal(++app.using, 1, 'two act on the app at once')
    try {
      for (let turn = turns(); turn > 0; turn--) {
        await nextTurn()
        signal?.throwIfAborted()
      }
      return work()
    } finally {
      app.using--
    }
  }
  life.attach({
    installPackages: ({ signal }) => alone(() => {}, signal),
    startServer: (signal) =>
      alone(() => {
        app.starts++
        if (app.broken) throw new Error('no such module')
        app.runs = true
        return 'http://127.0.0.1:1/'
      }, signal),
    stopAll: () => alone(() => (app.runs = false)),
    processStatus: () => ({}),
    outputTail: () => '',
  })
  // `steps` empties `shown`, so each call gives only what came since the last one. A phase hides
  // the state it belongs to.
  return { life, app, shown, steps: () => shown.splice(0).map(({ state, phase }) => phase ?? state) }
}

const busy = { code: 'RUNTIME_TRANSITION_BUSY' }

test('while somebody holds the app, a start waits, a stop is noted, and the assistant is refused', async () => {
  const { life, app, steps } = openLife()
  await life.start()
  steps()
  const saved = Promise.withResolvers<void>()
  const point = life.hold('recovery point', async (held) => {
    await held.stop()
    await saved.promise
  })
  assert.throws(() => life.assertFree('Bash'), {
    ...busy,
    message: 'Runtime is saving a recovery point; retry Bash when the app is live.',
  })
  await assert.rejects(
    life.forAssistant('the start', () => life.start()),
    busy,
  )
  // Answers although the hold can't end before `saved` resolves further down. A stop that waited
  // for the hold would hang here.
  assert.equal((await life.stop()).phase, 'saving a recovery point')
  const started = life.start()
  await nextTurn()
  assert.deepEqual([...new Set(steps())], ['saving a recovery point'])
  saved.resolve()
  await point
  assert.equal((await started).state, 'live')
  assert.equal(app.runs, true)
})

test('a held app becomes what the person asked for last, and stays crashed if it was', async () => {
  const { life, app } = openLife()
  const save = () => life.hold('recovery point', (held) => held.stop())
  const afterPoint = async () => {
    await save()
    await life.settled()
    return life.state
  }
  assert.deepEqual(await afterPoint(), { name: 'stopped' })
  await life.start()
  assert.equal((await afterPoint()).name, 'live')

  // A shared app has to run for its point. That is nobody's wish.
  await life.stop()
  await life.hold('recovery point', async (held) => {
    await held.start()
    assert.equal(app.runs, true)
  })
  // The hold's promise resolves when the stop that follows it has only begun, so the end of that
  // must be awaited as well.
  await life.settled()
  assert.deepEqual([life.state.name, app.runs], ['stopped', false])

  await life.start()
  // `serverEnded` only informs the life, so the fake's own flag is cleared by hand.
  app.runs = false
  life.serverEnded('out of memory')
  const { starts } = app
  // A held stop keeps the crash and its error, and what follows a hold starts only a stopped app,
  // never a crashed one.
  assert.deepEqual(await afterPoint(), { name: 'crashed', error: 'out of memory' })
  assert.equal(app.starts, starts)
  assert.equal((await life.start()).state, 'live')
})

test('a start that a hold interrupts begins again, and its caller hears only how that ended', async () => {
  // Five turns for each step keep the start inside its package install when the hold arrives one
  // turn later.
  const { life, app } = openLife({ turns: () => 5 })
  const started = life.start()
  await nextTurn()
  await life.hold('folder access', (held) => held.stop())
  // Set after the first attempt was aborted, so this error can come only from the second. The
  // caller's promise stayed pending in between.
  app.broken = true
  await assert.rejects(started, /no such module/)
  assert.partialDeepStrictEqual(life.status(), { state: 'crashed', error: 'no such module' })
})

test('a source that replaces the one that was to stop or restart comes up once', async () => {
  for (const ask of ['stop', 'restart'] as const) {
    const { life, app } = openLife({ turns: () => 3 })
    await life.start()
    void life.restart()
    await nextTurn()
    const asked = life[ask]()
    const { starts } = app
    await life.hold('replaced source', async (held) => {
      await held.stop()
      held.wantRunning()
      await held.start()
    })
    await asked
    await life.settled()
    // A waiting stop is dropped because `wantRunning` came after it. A waiting restart is dropped
    // because the app is live and was started since: it was asked for at one start, and the hold
    // made it two.
    assert.deepEqual([life.state.name, app.starts - starts], ['live', 1], ask)
  }
})

test('a stop of the chat stops an app that restarts for its turn, but not one that the person starts', async () => {
  const { life } = openLife()
  await life.start()
  void life.restart({ afterTurn: true })
  await life.cancelRestartAfterTurn()
  assert.equal(life.state.name, 'stopped')
  await life.start()
  void life.restart({ afterTurn: true })
  // This start joins the waiting restart instead of replacing it, and thereby clears its
  // `afterTurn`.
  void life.start()
  assert.equal(await life.cancelRestartAfterTurn(), null)
})

test('the assistant’s run ends before anybody holds the app, also one that waits for the app', async () => {
  let run: Promise<unknown> = Promise.resolve()
  const { life } = openLife({ endAssistantRun: () => run })
  await life.start()
  // The hold waits for this run, and the restart waits for the hold. Only the refusal that the
  // hold triggers lets the run end; without it both would wait forever.
  run = assert.rejects(
    life.forAssistant('the restart', () => life.restart({ afterTurn: true })),
    busy,
  )
  await life.hold('recovery point', (held) => held.stop())
  await life.settled()
  assert.equal(life.state.name, 'live')
})

test('an app that is being closed never starts; whoever has it finishes, and nobody waits for it', async () => {
  const { life, app, shown } = openLife()
  await life.start()
  const { starts } = app
  const closed = { code: 'APP_CLOSING' }
  const running = life.hold('recovery point', async (held) => {
    await held.stop()
    // `close()` below runs before the held stop has had its turn, so this start already finds the
    // app closing and isn't counted.
    await assert.rejects(held.start(), closed)
    return 'saved'
  })
  const waiting = assert.rejects(
    life.hold('folder access', async () => assert.fail('began')),
    closed,
  )
  const prompt = assert.rejects(life.releasedForPrompt(), closed)
  life.close()
  await Promise.all([waiting, prompt, life.start()])
  const closing = { url: null, error: null }
  const saving = { ...closing, state: 'restarting', phase: 'saving a recovery point' }
  assert.deepEqual(shown.at(-1), saving)
  assert.equal(await running, 'saved')
  await life.dispose()
  // Nothing that offers a start.
  assert.deepEqual(shown.at(-1), { ...closing, state: 'stopping', phase: null })
  assert.deepEqual([app.runs, app.starts], [false, starts])
})

test('a stopped app whose source is to be replaced next is not called stopped while its folders change', async () => {
  const { life, steps } = openLife({ turns: () => 3 })
  const folders = life.hold('folder access', (held) => held.stop())
  const replaced = life.hold('replaced source', async (held) => {
    held.wantRunning()
    await held.start()
  })
  // Drops the statuses from before the second hold was queued, when the folder hold was alone and
  // `stopped` was still shown.
  steps()
  await Promise.all([folders, replaced])
  assert.ok(!steps().includes('stopped'))
})

test('a restore refuses prompts in a sentence', async () => {
  const { life } = openLife()
  const restoring = life.hold('restore', () => nextTurn())
  await assert.rejects(life.releasedForPrompt(), { userMessage: /being restored\. Send your message again/ })
  await restoring
  await life.releasedForPrompt()
})

/** Always the same numbers for a seed. */
function numbersFrom(seed: number) {
  let state = seed
  return (below: number) => {
    // `>>> 0` keeps the state within 0 to 2 ** 32 - 1, so the result is always less than `below`.
    // Seed 1 gives 1015568748, about 0.236 of the range, hence 0 for `below` 4 and 1 for 8.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

/** Starts, stops and holds in any order and at any moment. The app must end as it was last wished, and never hang. */
async function liveThrough(seed: number): Promise<void> {
  const random = numbersFrom(seed)
  // The fake's delays draw from the same generator as the actions, so one seed settles both.
  const { life, app, shown } = openLife({ turns: () => random(4) })
  let wanted: 'live' | 'stopped' = 'stopped'
  const pending: Promise<unknown>[] = []
  const orders: string[] = []
  const wish = (state: typeof wanted, act: () => Promise<unknown>) => {
    wanted = state
    pending.push(act())
  }
  const actions: Record<string, () => void> = {
    start: () => wish('live', () => life.start()),
    stop: () => wish('stopped', () => life.stop()),
    restart: () => wish('live', () => life.restart()),
    replace() {
      const begun = wanted
      pending.push(
        life.hold('replaced source', async (held) => {
          await held.stop()
          if (held.outdated) return
          held.wantRunning()
          // Mirrors `wantRunning`, which does nothing after a newer wish. Comparing with `begun`
          // isn't enough: after a start and a stop `wanted` is `stopped` again, and only
          // `life.wanted` tells that the call had no effect.
          if (wanted === begun && life.wanted === 'running') wanted = 'live'
          // A Stop or another source aborts this start, which is no failure of the hold.
          await held.start({ signal: held.unwanted }).catch(() => {})
        }),
      )
    },
    point: () => pending.push(life.hold('recovery point', (held) => held.stop())),
    folders: () => pending.push(life.hold('folder access', (held) => held.stop())),
    // Starts the app without wishing it, so a stopped app has to be stopped again afterwards.
    identity: () => pending.push(life.hold('recovery point', (held) => held.start())),
  }
  const names = Object.keys(actions)
  for (let count = 2 + random(8); count > 0; count--) {
    const name = names[random(names.length)]!
    orders.push(name)
    actions[name]!()
    // Up to 11 turns pass between actions, so the next one may meet a step at its start, midway or
    // long finished.
    for (let turns = random(12); turns > 0; turns--) await nextTurn()
  }
  await Promise.all(pending)
  await life.settled()
  const story = `seed ${seed}: ${orders.join(', ')}`
  assert.equal(life.state.name, life.wanted === 'running' ? 'live' : 'stopped', story)
  assert.equal(app.runs, life.state.name === 'live', story)
  // `wanted` is this test's own record, so a life that is consistent with itself but forgot a wish
  // fails here.
  assert.equal(life.state.name, wanted, story)
  assert.equal(shown.at(-1)?.state, life.state.name, story)
}

test('whatever is asked for in whatever order, the app ends as it was last wished', async () => {
  // A failure names its seed; `SEED=17 HISTORIES=1` runs seed 17 alone.
  const first = Number(process.env.SEED ?? 1)
  const count = Number(process.env.HISTORIES ?? 100)
  for (let seed = first; seed < first + count; seed++) await liveThrough(seed)
})
