import assert from 'node:assert/strict'
import { mkdtempDisposableSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { serveOnLoopback } from '../../../tests/support/loopback-server.ts'
import { until } from '../../../tests/support/until.ts'
import type { DiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import { RuntimeService } from '../runtime-service.ts'
import { ScriptedBackend } from '../testing/scripted-backend.ts'
import { ProjectLifecycle, type QuietAssistant } from './project-lifecycle.ts'
import { SourceWork } from './source-work.ts'

interface Given {
  assistant?: QuietAssistant
  answers?: () => boolean
}

async function openProject({ assistant, answers = () => true }: Given = {}) {
  const folder = mkdtempDisposableSync(join(tmpdir(), 'quorlin-lifecycle-'))
  const server = await serveOnLoopback((_, response) => response.writeHead(answers() ? 200 : 500).end())
  const backend = new ScriptedBackend(server.port)
  const sourceWork = new SourceWork()
  const refusals: string[] = []
  const runtime = new RuntimeService({
    paths: { sourceDir: folder.path, runtimeCacheDir: folder.path },
    backend,
    backendKind: 'microsandbox',
    sourceWork,
    assertStartAllowed: () => {
      const refusal = refusals.shift()
      if (refusal) throw new Error(refusal)
    },
  })
  const recorded: string[] = []
  const project = new ProjectLifecycle({
    paths: { sourceDir: folder.path, checkpointsDir: join(folder.path, 'checkpoints') },
    runtime,
    sourceWork,
    getAssistant: () => assistant ?? null,
    diagnostics: {
      record: ({ message }: { message: string }) => recorded.push(message),
    } as unknown as DiagnosticsRecorder,
  })
  return {
    runtime,
    project,
    refusals,
    recorded,
    backend,
    async [Symbol.asyncDispose]() {
      await runtime.disposeWorkloads()
      await sourceWork.dispose()
      await server.stop()
      folder.remove()
    },
  }
}

test('of two replacements the newer one runs, and the older one leaves the source alone', async () => {
  await using app = await openProject()
  const steps: string[] = []
  const replace = (name: string) =>
    app.project.replace(name, async () => {
      steps.push(name)
      return { name, dependenciesChanged: false }
    })
  const [older, newer] = await Promise.all([replace('older'), replace('newer')])
  assert.deepEqual(steps, ['newer'])
  assert.equal('name' in older, false)
  assert.ok('name' in newer && newer.name === 'newer' && newer.runtime.state === 'restarting')
  assert.equal(app.runtime.status().state, 'live')
})

test('when neither source starts, the person is told that, and both reasons are kept', async () => {
  await using app = await openProject()
  app.refusals.push('new source broken', 'old source broken')
  let restored = false
  const replaced = app.project.replace('x', async () => ({ rollback: () => (restored = true) }))
  await assert.rejects(replaced, {
    code: 'PROJECT_RECOVERY_FAILED',
    userMessage: 'Project activation failed and recovery could not be completed.',
  })
  assert.equal(restored, true)
  assert.match(app.recorded.join(), /Project activation and recovery both failed: old source broken/)
  assert.equal(app.runtime.status().state, 'crashed')
})

test('an agent that cannot be quieted stops the replacement, and commands run again', async () => {
  const assistant = { abort: async () => Promise.reject(new Error('stuck')), waitForIdle: async () => {} }
  await using app = await openProject({ assistant })
  const step = () => assert.fail('the source was touched')
  await assert.rejects(app.project.replace('x', step), /stuck/)
  const command = app.runtime.startForegroundBash({ command: 'true' })
  app.backend.handles.at(-1)?.end('succeeded')
  assert.equal((await command.result).status, 'succeeded')
})

test('a replacement that is superseded while the agent is being quieted leaves the app alone', async () => {
  const idle = Promise.withResolvers<void>()
  await using app = await openProject({
    assistant: { abort: async () => {}, waitForIdle: () => idle.promise },
  })
  const earlier = Promise.withResolvers<void>()
  const operations = [
    app.runtime.serialize(() => earlier.promise),
    app.project.replace('x', () => assert.fail('the source was touched')),
    app.runtime.start(),
  ]
  earlier.resolve()
  await Promise.all(operations)
  idle.resolve()
  await nextTurn()
  assert.equal(app.runtime.status().state, 'live')
  app.runtime.startForegroundBash({ command: 'true' })
  app.backend.handles.at(-1)?.end('succeeded')
})

test('a source is replaced at once while the agent waits for an app that does not answer', async () => {
  let answers = false
  let restarting: Promise<unknown> = Promise.resolve()
  const assistant = { abort: async () => {}, waitForIdle: () => restarting }
  await using app = await openProject({ assistant, answers: () => answers })
  restarting = app.runtime.restart().catch(() => {})
  await until('the app’s start', () => app.runtime.rawState() === 'starting')
  await app.project.replace('restore', async () => {
    answers = true
    return { dependenciesChanged: false }
  })
  assert.equal(app.runtime.status().state, 'live')
})
