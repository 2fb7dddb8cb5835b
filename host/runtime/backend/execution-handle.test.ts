import assert from 'node:assert/strict'
import { test } from 'node:test'
import { validateCommandOptions } from '../contract/execution-contract.ts'
import { type HandleBackend, MicrosandboxExecutionHandle } from './execution-handle.ts'

test('a guest that neither starts a command nor lets one be ended is stopped whole', async () => {
  const silent = async () => Promise.reject(new Error('no answer'))
  const sandbox = { execStreamWith: silent, execWith: silent }
  const reasons: string[] = []
  const backend = {
    sandbox,
    sandboxFor: async () => sandbox,
    sourceMeter: { requireRoom: async () => {} },
    guestLayout: { environment: {} },
    limits: { operationTimeoutMs: 1000 },
    forceStop: async (reason: string) => reasons.push(reason),
    handleFinished: () => {},
  } as unknown as HandleBackend
  const options = validateCommandOptions()
  const handle = new MicrosandboxExecutionHandle(backend, { kind: 'command', argv: ['true'], options })
  await handle.run()
  assert.equal((await handle.result).status, 'failed')
  assert.deepEqual(reasons, ['scope cleanup failed for command: no answer'])
})
