/*
 * Runs the design pack service on a real copy of the app template, with small fakes for the
 * project, the runtime and the registry around it. Source files really change, while the build
 * merely reports the result a test asks for. The fakes write each call they note to `app.log`, so
 * a test can compare the order of steps. Flags on `app` make a step stop or a restore fail.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { DesignPackService, type DesignPackServiceOptions } from './design-pack-service.ts'

/**
 * Serves twice: as the source that is copied for each app, and as the starter the service is
 * given.
 */
const TEMPLATE = join(import.meta.dirname, '../../../workspace-template')
const CHECKPOINT = 'checkpoint-000001'

/** An app in a real folder, whose neighbours do the least that the service asks of them. */
function openApp(context: TestContext, { build = { exitCode: 0, status: 'succeeded', stderr: '' } } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'design-service-'))
  context.after(() => rmSync(folder, { recursive: true, force: true }))
  const source = join(folder, 'source')
  const saved = join(folder, 'saved')
  cpSync(TEMPLATE, source, { recursive: true, filter: (path) => !path.endsWith('node_modules') })
  // The fakes read these flags when they are called, so a test can change them between two calls
  // on the same service.
  const app = {
    read: (path: string) => readFileSync(join(source, path), 'utf8'),
    write: (path: string, text: string) => writeFileSync(join(source, path), text),
    log: [] as unknown[],
    onboardingCompletedAt: null as string | null,
    superseded: false,
    diskFull: false,
  }
  // The call is logged before it can fail. The source is deleted before the copy, so files that a
  // design added vanish too; with `diskFull` the throw comes first and the source stays as it is.
  const putBack = async (id: string) => {
    app.log.push(['restore', id])
    if (app.diskFull) throw new Error('disk full')
    rmSync(source, { recursive: true })
    cpSync(saved, source, { recursive: true })
    return { restored: id }
  }
  const neighbours = {
    project: {
      paths: { sourceDir: source, checkpointsDir: folder },
      replace: async (name: string, step: () => Promise<{ rollback: unknown }>) => {
        app.log.push(name)
        // Returns without running `step`, so nothing is applied when a newer wish has taken over.
        if (app.superseded) return { state: 'stopped' }
        // `rollback` is taken out of the result and not called here, so a restore seen in the log
        // was asked for through `putBack`.
        const { rollback: _, ...result } = await step()
        return { ...result, runtime: { state: 'live' } }
      },
      coordinatedRecovery: async (label: string) => {
        app.log.push(label)
        // This copy is what `putBack` restores, so a checkpoint has to be made before any restore.
        cpSync(source, saved, { recursive: true })
        return { checkpoint: { id: CHECKPOINT } }
      },
      restoreSource: (_source: string, _checkpoints: string, id: string) => putBack(id),
      restore: putBack,
    },
    runtime: {
      restart: async () => app.log.push('restart'),
      workspaceCommands: { runWorkspaceShell: async () => ({ stdout: '', error: null, ...build }) },
    },
    registry: {
      get: () => ({ onboardingCompletedAt: app.onboardingCompletedAt }),
      setActiveDesignPack: (_id: string, pack: string | null) => app.log.push(['registry', pack]),
    },
    sendEvent: (name: string) => app.log.push(name),
  }
  const service = new DesignPackService({
    workspaceDir: source,
    workspaceId: 'app',
    starterDir: TEMPLATE,
    ...neighbours,
  } as unknown as DesignPackServiceOptions)
  return { app, service }
}

test('a known system chosen at first is installed, recorded, and can be undone', async (context) => {
  const { app, service } = openApp(context)
  const change = await service.initializeSelection('system.primer')
  assert.equal(change.recoveryCheckpointId, CHECKPOINT)
  // The change that is returned must match what the service then reads back from the app.
  assert.deepEqual(change.active, service.catalog().active)
  assert.equal(change.active?.migration?.checkpointId, CHECKPOINT)
  assert.match(app.read('package.json'), /@primer\/react/)
  // The order counts: the checkpoint is made inside the replacement, and the registry and the page
  // hear of the pack after the restart.
  assert.deepEqual(app.log, [
    'initialize-design-pack',
    'before selecting Primer',
    'restart',
    ['registry', 'system.primer'],
    'design-packs-changed',
  ])
  assert.equal((await service.initializeSelection('system.primer')).noop, true)

  // Emptied so that the comparison below covers the rollback alone.
  app.log.length = 0
  assert.equal((await service.rollback(CHECKPOINT)).active, null)
  assert.deepEqual(app.log, [['restore', CHECKPOINT], ['registry', null], 'design-packs-changed'])
})

test('a first design is refused after onboarding, and dropped for a newer wish', async (context) => {
  const { app, service } = openApp(context)
  // The replacement stops before its step, so no pack becomes active.
  app.superseded = true
  assert.deepEqual(await service.initializeSelection('theme.mono'), { state: 'stopped', active: null })
  app.onboardingCompletedAt = '2026-01-01T00:00:00.000Z'
  await assert.rejects(service.initializeSelection('theme.mono'), {
    message: 'Initial design selection is only available during first-app onboarding',
  })
})

test('a design that cannot be applied leaves the source as it was', async (context) => {
  const { app, service } = openApp(context)
  // `react` is there but `react-dom` is not, so `knownSystemPackage` throws before the first
  // write, and its message has to reach the caller unwrapped.
  app.write('package.json', '{ "dependencies": { "react": "19.2.7" } }')
  await assert.rejects(service.initializeSelection('system.primer'), {
    message: 'Required starter dependency is missing: react-dom',
  })
  app.write('src/main.tsx', 'changed')
  // The same refusal now meets a restore that fails too, and the failed restore is what the caller
  // must hear about.
  app.diskFull = true
  await assert.rejects(service.initializeSelection('system.primer'), { code: 'DESIGN_RESTORE_FAILED' })
})

test('a design that does not build is taken back', async (context) => {
  // The output has 2003 characters once the line break is trimmed. The message keeps the last
  // 1200, which are 1197 times `x` and `end`, because the end of the output is what counts.
  const build = { exitCode: 2, status: 'failed', stderr: `${'x'.repeat(2000)}end\n` }
  const { app, service } = openApp(context, { build })
  const before = app.read('src/theme.css')
  await assert.rejects(service.initializeSelection('theme.mono'), {
    message: `Initial design selection failed and was rolled back: Design verification failed (2): ${'x'.repeat(1197)}end`,
  })
  assert.equal(app.read('src/theme.css'), before)
  assert.equal(service.catalog().active, null)
  // The page must not be told of a change that did not last.
  assert.ok(!app.log.includes('design-packs-changed'))

  // The build still fails, but now the source cannot be put back, so the error needs its own code
  // and a text for the user.
  app.diskFull = true
  await assert.rejects(service.initializeSelection('theme.mono'), {
    code: 'DESIGN_RESTORE_FAILED',
    userMessage: /could not put the previous one back/,
  })
})
