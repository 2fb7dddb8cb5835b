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
