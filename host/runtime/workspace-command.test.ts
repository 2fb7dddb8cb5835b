/*
 * Checks how workspace commands end when an abort, a timeout, a cancel and the process itself can
 * each end them, and which input is refused before anything starts. The scripted backend hands out
 * handles that stay open until they are cancelled or ended by the test, so the test decides the
 * order of events. Each handle records the reasons it was cancelled with.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type CommandOptions,
  ExecutionBackend,
  ExecutionHandle,
  type ExecutionResult,
  type ExecutionStatus,
  type FinalHandleState,
  makeExecutionResult,
} from './execution-contract.ts'
import { ExecutionLogBuffer } from './execution-log-buffer.ts'
import { createWorkspaceCommands } from './workspace-commands.ts'

/** Work that ends only when it is told to. */
class OpenHandle extends ExecutionHandle {
  readonly id = 'handle'
  readonly kind = 'command'
  readonly state = 'running'
  readonly logs = new ExecutionLogBuffer()
  readonly publishedEndpoint = null
  /**
   * Stays pending for good, so nothing that waits for the start can go on.
   */
  readonly started = new Promise<ExecutionStatus>(() => {})
  readonly reasons: (string | undefined)[] = []
  readonly #result = Promise.withResolvers<ExecutionResult>()
  readonly result = this.#result.promise

  override getStatus(): ExecutionStatus {
    return { processId: 7 } as ExecutionStatus
  }

  /**
   * Ends as `succeeded` on purpose. The command must still report `timed_out` or `canceled`, so
   * its status can't simply be copied from the handle.
   */
  override async cancel({ reason }: { reason?: string } = {}): Promise<ExecutionResult> {
    this.reasons.push(reason)
    this.end('succeeded')
    return this.result
  }

  /**
   * A promise settles once, so a second call changes nothing.
   */
  end(status: FinalHandleState, exitCode = 0): void {
    const at = new Date().toISOString()
    this.#result.resolve(
      makeExecutionResult({ id: this.id, kind: this.kind, status, exitCode, startedAt: at }),
    )
  }
}

class ScriptedBackend extends ExecutionBackend {
  override readonly kind = 'microsandbox'
  readonly handles: OpenHandle[] = []
  override startShell(script: string, _options?: CommandOptions): OpenHandle {
    // Thrown before a handle is recorded, so a refused start takes no place in `handles`.
    if (script === 'refused') throw new Error('no room')
    const handle = new OpenHandle()
    this.handles.push(handle)
    return handle
  }
}

test('a command ends once, as whoever ended it first wanted', async () => {
  const backend = new ScriptedBackend()
  const commands = createWorkspaceCommands({ backend, readiness: { assertReady: () => true } })
  const run = commands.runWorkspaceShell

  // The signal is aborted before the call, so the backend must not be asked at all.
  const never = await run({ command: 'x', signal: AbortSignal.abort() })
  assert.deepEqual([never.status, backend.handles.length], ['canceled', 0])
  assert.ok(never.durationMs !== null && never.durationMs >= 0)

  const refused = await run({ command: 'refused' })
  assert.deepEqual([refused.status, refused.error], ['failed', 'no room'])

  // Neither earlier run left a handle, which makes this one `handles[0]`.
  const late = await run({ command: 'x', timeoutMs: 5 })
  assert.deepEqual(
    [late.status, late.timedOut, backend.handles[0]?.reasons],
    ['timed_out', true, ['timed_out']],
  )

  const command = commands.startWorkspaceShell({ command: 'x' })
  assert.equal(commands.listActive().length, 1)
  // Both callers must get the very same result object, and the handle must be cancelled once, not
  // twice.
  const [first, second] = await Promise.all([command.cancel(), command.cancel()])
  assert.equal(first, second)
  assert.deepEqual([first.cancelled, backend.handles[1]?.reasons], [true, ['canceled']])
  assert.deepEqual([commands.listActive(), await commands.cancelAll()], [[], { canceled: 0 }])

  // The handle at index 2 exists as soon as `run` returns its promise, so it can be ended before
  // the result is awaited.
  const failing = run({ command: 'x' })
  backend.handles[2]?.end('failed', 3)
  assert.deepEqual([(await failing).status, (await failing).exitCode], ['failed', 3])
})

test('what cannot be a command is refused before there is one', () => {
  const backend = new ScriptedBackend()
  const commands = createWorkspaceCommands({ backend, readiness: { assertReady: () => true } })
  assert.throws(() => commands.startWorkspaceShell({ command: ' \n' }), { code: 'INVALID_INPUT' })
  for (const command of [[], [''], 'npm test']) {
    assert.throws(() => commands.startWorkspaceCommand({ command }), { code: 'INVALID_CONFIG' })
  }
  assert.deepEqual(commands.listActive(), [])
})
