import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import type { ExecutionHandle, ExecutionResult } from '../contract/execution-contract.ts'
import { ScriptedBackend } from '../testing/scripted-backend.ts'
import { AppRuntime } from './app-runtime.ts'

test('an app that is stopped while its failed start is cleaned up has stopped, not crashed', async () => {
  const cleaning = Promise.withResolvers<void>()
  const cleaned = Promise.withResolvers<void>()
  const slowToStop = new (class extends ScriptedBackend {
    override async stopApp(handle: ExecutionHandle): Promise<ExecutionResult> {
      cleaning.resolve()
      await cleaned.promise
      return handle.stop()
    }
  })()
  const app = new AppRuntime({
    backend: slowToStop,
    appRoot: '/nowhere',
    loadConfig: async () => normalizeAppRuntimeConfig({ app: { readyTimeoutMs: 10 } }),
    healthCheck: async () => false,
  })
  const starting = app.start()
  await cleaning.promise
  const stopping = app.stop()
  cleaned.resolve()
  assert.equal((await stopping).state, 'stopped')
  await starting
  const { state, error } = app.status()
  assert.deepEqual([state, error], ['stopped', null])
})

test('a server that logs every failed probe is probed early five times, then at the interval', async () => {
  const backend = new ScriptedBackend()
  let probes = 0
  const app = new AppRuntime({
    backend,
    appRoot: '/nowhere',
    loadConfig: async () =>
      normalizeAppRuntimeConfig({ app: { readyTimeoutMs: 1000, healthIntervalMs: 500 } }),
    healthCheck: async () => {
      probes++
      const server = backend.handles[0]!
      setImmediate(() => server.emit('log', server.logs.append('stderr', 'GET / 500\n')!))
      return false
    },
  })
  await assert.rejects(app.start(), /did not become ready/)
  assert.ok(probes <= 3 + 5, `${probes} probes`)
})

test('a clock that is set forward does not end the wait for an app', async ({ mock }) => {
  const later = Date.now() + 3_600_000
  let probes = 0
  const app = new AppRuntime({
    backend: new ScriptedBackend(),
    appRoot: '/nowhere',
    loadConfig: async () => normalizeAppRuntimeConfig({}),
    healthCheck: async () => {
      mock.method(Date, 'now', () => later)
      return ++probes > 1
    },
  })
  assert.equal((await app.start()).state, 'running')
})
