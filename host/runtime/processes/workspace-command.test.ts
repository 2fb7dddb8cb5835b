/*
 * Drives commands against a scripted backend to show that a run ends in exactly one status,
 * whether by abort, refusal, timeout, cancel or its own exit. The backend keeps its handles in the
 * order they were made, and the first test reads them by index.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ScriptedBackend } from '../testing/scripted-backend.ts'
import { createWorkspaceCommands } from './workspace-commands.ts'

test('a command ends once, as whoever ended it first wanted', async () => {
  const backend = new ScriptedBackend()
  const commands = createWorkspaceCommands({ backend, readiness: { assertReady: () => true } })
  const run = commands.runWorkspaceShell

  const never = await run({ command: 'x', signal: AbortSignal.abort() })
  assert.deepEqual([never.status, backend.handles.length], ['canceled', 0])
  assert.ok(never.durationMs !== null && never.durationMs >= 0)

  const refused = await run({ command: 'refused' })
  assert.deepEqual([refused.status, refused.error], ['failed', 'no room'])

  const late = await run({ command: 'x', timeoutMs: 5 })
  // Neither the aborted run nor the refused one left a handle, so index 0 belongs to this run.
  assert.deepEqual(
    [late.status, late.timedOut, backend.handles[0]?.reasons],
    ['timed_out', true, ['timed_out']],
  )

  const command = commands.startWorkspaceShell({ command: 'x' })
  assert.equal(commands.listActive().length, 1)
  // The second cancel joins the first: the handle is told once, and both calls return the same
  // result object.
  const [first, second] = await Promise.all([command.cancel(), command.cancel()])
  assert.equal(first, second)
  assert.deepEqual([first.cancelled, backend.handles[1]?.reasons], [true, ['canceled']])
  assert.deepEqual([commands.listActive(), await commands.cancelAll()], [[], { canceled: 0 }])

  const failing = run({ command: 'x' })
  backend.handles[2]?.end('failed', 3)
  assert.deepEqual([(await failing).status, (await failing).exitCode], ['failed', 3])
})

test('what cannot be a command is refused before there is one', () => {
  const backend = new ScriptedBackend()
  const commands = createWorkspaceCommands({ backend, readiness: { assertReady: () => true } })
  assert.throws(() => commands.startWorkspaceShell({ command: ' \n' }), { code: 'INVALID_INPUT' })
  // A program needs a list with a non-empty name in front; a whole command line as one string is
  // for the shell only.
  for (const command of [[], [''], 'npm test']) {
    assert.throws(() => commands.startWorkspaceCommand({ command }), { code: 'INVALID_CONFIG' })
  }
  assert.deepEqual(commands.listActive(), [])
})
