/*
 * Runs a command handle against a fake backend whose exec start never settles, and checks that the
 * startup deadline fails the handle and has the whole guest stopped.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { validateCommandOptions } from '../contract/execution-contract.ts'
import { type HandleBackend, MicrosandboxExecutionHandle } from './execution-handle.ts'

test('a guest that answers no more is stopped whole', async () => {
  const sandbox = { execStreamWith: () => new Promise(() => {}) }
  const reasons: string[] = []
  const backend = {
    sandbox,
    // The handle compares its own sandbox with `backend.sandbox` before it forces a stop, so both
    // have to be this one object.
    sandboxFor: async () => sandbox,
    guestLayout: { environment: {} },
    limits: { operationTimeoutMs: 50 },
    forceStop: async (reason: string) => reasons.push(reason),
    handleFinished: () => {},
  } as unknown as HandleBackend
  const options = validateCommandOptions()
  const handle = new MicrosandboxExecutionHandle(backend, { kind: 'command', argv: ['true'], options })
  await handle.run()
  assert.equal((await handle.result).status, 'failed')
  assert.deepEqual(reasons, ['lost command: command exec startup timed out after 50ms'])
})
