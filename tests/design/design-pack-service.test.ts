/*
 * Tests the design service without a window, on a stage whose app has a scripted agent and a
 * build, an install and a runtime that a test can steer. A change takes a checkpoint first, and
 * then either the new design becomes active or the source is put back. Most tests keep
 * `app.tree()` from before, arrange a turn or a failure, and compare the tree, the runtime state,
 * the events in `told` and the entries in `audits` afterwards. Every test opens its own stage, so
 * checkpoint numbers start again at 1.
 */
import assert from 'node:assert/strict'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { type DesignStage, openDesignStage } from './design-stage.ts'

type App = DesignStage['app']

const FIRST_CHECKPOINT = 'checkpoint-000001'
const ROLLED_BACK = 'Design migration failed verification and was rolled back: '
const FAILED_BUILD = { exitCode: 2, status: 'failed', stderr: `${'x'.repeat(2000)}end\n` }
/**
 * Of the error output only the end is kept, without the line break: 1197 times x and "end" make
 * 1200 characters out of more than 2000.
 */
const BUILD_ERROR = `Design verification failed (2): ${'x'.repeat(1197)}end`

/**
 * Does all that verification asks of a move to Material 3: the old components and helper go, the
 * page imports Material, and neither the styles nor the Vite settings mention Tailwind. An agent's
 * turn that runs this leaves no findings.
 */
function rewriteInMaterial(app: App): void {
  app.remove('src/components/ui')
  app.remove('src/lib/utils.ts')
  app.write({
    'src/App.tsx': "import '@material/web/all.js'",
    'src/styles.css': '',
    'vite.config.mjs': 'export default {}',
  })
}

const diskFull = async () => {
  throw new Error('disk full')
}

test('a known system chosen at first is installed without the agent, and is no change to go back from', async (t) => {
  // `null` opens an app that has no design yet; without the argument it starts in `theme.base`.
  const { app, service } = await openDesignStage(t, null)
  const change = await service.initializeSelection('system.primer')
  assert.equal(change.recoveryCheckpointId, FIRST_CHECKPOINT)
  assert.deepEqual(change.active, service.catalog().active)
  // The checkpoint exists, but the active design records no migration, so there is no previous
  // design to offer.
  assert.equal(change.active?.migration, undefined)
  assert.match(app.read('package.json'), /@primer\/react/)
  assert.equal((await service.initializeSelection('system.primer')).noop, true)
  // Still one checkpoint: choosing the same design again did nothing, and the agent was never
  // used.
  assert.deepEqual([await app.checkpoints(), app.agent.actions], [['before selecting Primer'], []])

  // "Skip for now" after a first design that was tried.
  assert.equal((await service.rollback(FIRST_CHECKPOINT)).active, null)
  // Each real change tells two things, the new id and that the list changed; the repeated choice
  // told nothing.
  assert.deepEqual(app.told, ['system.primer', 'design-packs-changed', null, 'design-packs-changed'])
  // The rollback made this second checkpoint before it went back, so restoring it brings Primer
  // again.
  await app.project.restore('checkpoint-000002')
  assert.deepEqual(app.told.slice(4), ['system.primer', 'design-packs-changed'])
  app.onboardingCompletedAt = '2026-01-01T00:00:00.000Z'
  await assert.rejects(service.initializeSelection('theme.mono'), {
    message: 'Initial design selection is only available during first-app onboarding',
  })
})

test('a first design that cannot be applied or built leaves the source as it was', async (t) => {
  const { app, service } = await openDesignStage(t, null)
  // Without react-dom, Primer is refused for its dependency. The Mono attempt below gets as far as
  // the build, which fails.
  app.write({ 'package.json': '{ "dependencies": { "react": "19.2.7" } }' })
  const before = app.tree()
  await assert.rejects(service.initializeSelection('system.primer'), {
    message: 'Required starter dependency is missing: react-dom',
  })
  Object.assign(app.build, FAILED_BUILD)
  await assert.rejects(service.initializeSelection('theme.mono'), {
    message: `Initial design selection failed and was rolled back: ${BUILD_ERROR}`,
  })
  assert.deepEqual([app.tree(), app.told], [before, []])

  // Now putting the source back fails as well, and that error has to take precedence over the one
  // that caused it.
  t.mock.method(app.project, 'restoreSource', diskFull)
  for (const id of ['system.primer', 'theme.mono'])
    await assert.rejects(service.initializeSelection(id), { code: 'DESIGN_RESTORE_FAILED' })
})

/**
 * Between two Themes the agent is not essential, so all four cases must end alike. Two of these
 * arrangements return further down, where a move to a known system fails because of them.
 */
const companies: Record<string, (app: App) => unknown> = {
  'with an agent': () => {},
  'when the agent’s turn fails': (app) => app.agent.turns.push('fail'),
  'without a provider': (app) => Object.assign(app.agent, { connected: false }),
  'without an assistant': (app) => Object.assign(app, { hasAssistant: false }),
}
for (const [company, arrange] of Object.entries(companies)) {
  test(`a Theme takes another’s place ${company}`, async (t) => {
    const { app, service } = await openDesignStage(t)
    arrange(app)
    assert.partialDeepStrictEqual(await service.transition('theme.neo-brutalism'), {
      designPack: 'theme.neo-brutalism',
      previousDesignPack: 'theme.base',
      recoveryCheckpointId: FIRST_CHECKPOINT,
      transition: { action: 'apply-theme' },
      active: { id: 'theme.neo-brutalism', migration: { checkpointId: FIRST_CHECKPOINT } },
    })
    assert.match(app.read('src/theme.css'), /--radius: 0px/)
    assert.equal(app.life.status().state, 'live')
    assert.equal((await service.transition('theme.neo-brutalism')).noop, true)
    assert.deepEqual(await app.checkpoints(), ['before migrating Base to Neo Brutalism'])
    assert.deepEqual(app.told, ['theme.neo-brutalism', 'design-packs-changed'])
    // The audit names the same operation whether or not an agent took part.
    assert.partialDeepStrictEqual(app.audits, [{ subsystem: 'design-packs', operation: 'theme_applied' }])
  })
}

test('an agent that leaves findings is told them once, and may still finish', async (t) => {
  const { app, service } = await openDesignStage(t, null)
  // The first turn changes nothing, which leaves findings; the second does the whole rewrite in
  // answer to the correction.
  app.agent.turns = ['nothing', () => rewriteInMaterial(app)]
  await service.transition('system.material')
  const [first, correction] = app.agent.actions
  assert.match(first?.text ?? '', /then for quorlin-material\..*Unstructured app → Material 3/s)
  assert.equal(correction?.title, 'Quorlin is finishing Material 3')
  assert.match(correction.text, /^- Vite still loads the previous Tailwind plugin$/m)
  assert.partialDeepStrictEqual(app.audits, [
    { operation: 'design_migrated', message: 'Migrated Unstructured app to Material 3' },
  ])
})

/**
 * A string is the exact message after the rollback prefix; a pattern is matched as it stands.
 * `turns` counts what was asked of the agent: two when findings remain, because of the one
 * correction, one even without a provider, and none without an assistant.
 */
const failures: [what: string, arrange: (app: App) => unknown, error: string | RegExp, turns: number][] = [
  ['findings remain', () => {}, /: Migration checklist remained incomplete: frontend source does not/, 2],
  ['no provider is connected', companies['without a provider']!, 'No provider', 1],
  [
    'there is no assistant',
    companies['without an assistant']!,
    'Design migration assistant is unavailable',
    0,
  ],
  [
    'the build fails',
    (app) => {
      app.agent.turns.push(() => rewriteInMaterial(app))
      Object.assign(app.build, FAILED_BUILD)
    },
    BUILD_ERROR,
    1,
  ],
  [
    'the agent has damaged the manifest',
    (app) =>
      app.agent.turns.push(() => {
        // The rewrite is complete, so the damaged manifest is the only thing left that can fail.
        rewriteInMaterial(app)
        app.write({ '.quorlin/design-pack.json': '{' })
      }),
    /manifest is unreadable/,
    1,
  ],
  [
    'the person stops the agent',
    (app) => {
      app.agent.turns.push('until-stopped')
      // Aborts only once the agent is at work. `arrange` is not awaited, so this runs while the
      // change is under way.
      void app.agent.atWork().then(() => app.agent.abort())
    },
    'The agent was stopped',
    1,
  ],
]
for (const [what, arrange, error, turns] of failures) {
  test(`a migration is taken back when ${what}`, async (t) => {
    const { app, service } = await openDesignStage(t)
    const before = app.tree()
    arrange(app)
    const message = typeof error === 'string' ? ROLLED_BACK + error : error
    // Spreading `false` adds nothing, so the code is checked only where no provider is connected.
    const code = !app.agent.connected && { code: 'NO_MODEL_PROVIDER' }
    await assert.rejects(service.transition('system.material'), { message, ...code })
    // Nobody is told of a design that did not last, so `told` stays empty.
    assert.deepEqual([app.tree(), app.told, app.agent.actions.length], [before, [], turns])
    assert.equal(app.life.status().state, 'live')
    assert.partialDeepStrictEqual(app.audits, [
      { operation: 'migration_failed', detail: { id: 'system.material', sourceId: 'theme.base' } },
    ])
  })
}

test('a restore that fails too says so, and the checkpoint still brings the app back', async (t) => {
  const { app, service } = await openDesignStage(t)
  const before = app.tree()
  const restore = t.mock.method(app.project, 'restoreSource', diskFull)
  await assert.rejects(service.transition('system.material'), {
    code: 'DESIGN_RESTORE_FAILED',
    userMessage: /could not put the previous one back/,
  })
  // The audit entry keeps the error of the restore itself.
  assert.partialDeepStrictEqual(app.audits, [
    { operation: 'migration_recovery_failed', detail: { recoveryError: 'disk full' } },
  ])
  // With the disk working again, the checkpoint from before the change still holds the whole
  // source.
  restore.mock.restore()
  await service.rollback(FIRST_CHECKPOINT)
  assert.deepEqual(app.tree(), before)
})

test('a change that cannot begin leaves the source as it was', async (t) => {
  const { app, service } = await openDesignStage(t)
  const before = app.tree()
  // Each obstacle stops a different early step: taking the checkpoint, installing packages,
  // preparing the target folder. The first two fail once only. The link stays in place, so it has
  // to come last.
  const obstacles = [
    () => t.mock.method(app.project, 'create', diskFull, { times: 1 }),
    () => app.install.mockImplementationOnce(diskFull),
    () => symlinkSync('/etc', join(app.sourceDir, '.quorlin/design-migration-target')),
  ]
  for (const arrange of obstacles) {
    arrange()
    await assert.rejects(service.transition('system.material'), { code: 'CHECKPOINT_FAILED' })
    assert.deepEqual(app.read('package.json'), before['package.json'])
    assert.equal(service.catalog().active?.id, 'theme.base')
    // `splice(0)` empties the audits, so each round sees only its own entry.
    assert.partialDeepStrictEqual(app.audits.splice(0), [{ operation: 'checkpoint_failed' }])
    assert.equal(app.life.status().state, 'live')
  }
  assert.deepEqual([app.told, app.agent.actions], [[], []])
})

test('an app that is stopped during a change has its new design, and stays stopped', async (t) => {
  const { app, service } = await openDesignStage(t)
  await app.life.start()
  // Not awaited, so that the stop below falls into the middle of the change.
  const changing = service.transition('theme.mono')
  await app.life.stop()
  assert.partialDeepStrictEqual(await changing, { active: { id: 'theme.mono' } })
  // Waits for the runtime to come to rest, so a start that came late would still be noticed.
  await app.life.settled()
  assert.equal(app.life.state.name, 'stopped')
})

test('during a change no other is taken, and closing the app puts the source back without a start', async (t) => {
  const { app, service } = await openDesignStage(t)
  const before = app.tree()
  app.agent.turns = ['until-stopped']
  // The expectation is attached at once, because the change is rejected during `interrupt()` and
  // would otherwise go unhandled until the last line.
  const refused = assert.rejects(service.transition('system.material'), /rolled back/)
  await app.agent.atWork()
  for (const second of [service.transition('system.material'), service.rollback(FIRST_CHECKPOINT)])
    await assert.rejects(second, { code: 'OPERATION_IN_PROGRESS' })
  // Closing comes before the interruption, so that putting the source back cannot start the app
  // again.
  app.life.close()
  await service.interrupt()
  assert.deepEqual([app.tree(), app.life.status().state], [before, 'stopped'])
  await refused
})

test('a change that a kill has cut off can be taken back after the next start', async (t) => {
  const { app, service, nextService } = await openDesignStage(t)
  const before = app.tree()
  app.agent.turns = ['until-stopped']
  const cutOff = service.transition('system.material')
  await app.agent.atWork()
  // A second service on the same app stands for the next start, while the first is still waiting
  // for its agent. The way back therefore has to be on record before the agent finishes.
  const next = nextService()
  const { migration } = next.catalog().active ?? {}
  assert.deepEqual(migration, { checkpointId: FIRST_CHECKPOINT, previousDesignPackId: 'theme.base' })
  await next.rollback(migration.checkpointId)
  assert.deepEqual(app.tree(), before)
  // The first change ends without an error, although the source was restored beneath it.
  await cutOff
})

test('a checkpoint that the person restores during a change stays', async (t) => {
  const { app, service } = await openDesignStage(t)
  const { id } = await app.project.create('Early')
  const early = app.tree()
  // This file is newer than the person's checkpoint but older than the one the change takes. If
  // the change put its own back, the file would reappear and the last comparison would fail.
  app.write({ 'later.txt': '' })
  app.agent.turns = ['until-stopped']
  const changing = service.transition('system.material')
  await app.agent.atWork()
  const isCurrent = () => app.agent.actions[0]?.isCurrent?.()
  assert.equal(isCurrent(), true)
  await app.project.restore(id)
  // The restore makes the agent's action outdated, so the change ends with Base active and leaves
  // the restored source alone.
  assert.equal(isCurrent(), false)
  assert.partialDeepStrictEqual(await changing, { state: 'live', active: { id: 'theme.base' } })
  assert.deepEqual(app.tree(), early)
})
