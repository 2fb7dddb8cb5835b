/*
 * Checks AgentProcess against real child processes. `start` wraps each test's snippet in a line
 * reader that runs in the child, and collects what the two handlers receive. The tests then look
 * at both sides: how each request settles, and which messages and failures were reported.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { isAlive } from '../../../../tests/support/installation/processes.ts'
import { type AgentMessage, AgentProcess } from './agent-process.ts'

/** A child that runs `reaction` for each line, with `id`, `method` and `params` at hand. */
function start(t: TestContext, reaction: string, executable = process.execPath) {
  const script = `
    const send = (message) => console.log(JSON.stringify(message))
    require('node:readline').createInterface(process.stdin).on('line', (line) => {
      const { id, method, params } = JSON.parse(line)
      ${reaction}
    })`
  const messages: AgentMessage[] = []
  const failures: unknown[] = []
  const child = new AgentProcess({
    ...{ executable, args: ['--eval', script], cwd: '/', env: {} },
    onMessage: (message) => messages.push(message),
    onFailure: (error) => failures.push(error),
  })
  t.after(() => child.close())
  return { child, messages, failures }
}

test('answers find their requests in any order, and long lines with line separators stay whole', async (t) => {
  const { child, messages, failures } = start(
    t,
    `if (method !== 'second') return
     send({ id: 0, method: 'ask', params: 'é\\u2028'.repeat(100000) })
     send({ id: 99, result: 'unasked' })
     send({ id: 2, error: { code: 1, message: 'Refused' } })
     send({ id: 1, result: 'one' })`,
  )
  // Takes id 1 and gets no reaction until `second`, with id 2, arrives. The child then answers 2
  // before 1; its answer to 99 matches no open request and is dropped.
  const first = child.request('first', {})
  await assert.rejects(child.request('second', {}), { code: 'HARNESS_RPC', message: 'Refused' })
  assert.equal(await first, 'one')
  assert.deepEqual(messages, [{ id: 0, method: 'ask', params: 'é\u2028'.repeat(100_000) }])
  // The child ignores this method, so the 1 ms deadline ends it. A timeout fails just that
  // request: `failures` stays empty.
  await assert.rejects(child.request('ignored', {}, 1), { message: 'Agent request timed out: ignored' })
  assert.deepEqual(failures, [])
})

// The first case prints two bad lines, yet only one failure may be reported.
for (const [what, reaction, expected, executable] of [
  ['a line that is no JSON', 'console.log("Oops\\nOops")', { name: 'SyntaxError' }],
  ['a line of another shape', 'send({ id, error: "no" })', { name: 'ZodError' }],
  ['an exit', 'process.exit(3)', { code: 'HARNESS_EXITED', message: 'Agent process exited' }],
  ['a missing executable', '', { code: 'ENOENT' }, '/no/such/engine'],
] as const) {
  test(`${what} fails the open request and is reported once`, async (t) => {
    const { child, failures } = start(t, reaction, executable)
    await assert.rejects(child.request('any', {}), expected)
    // The first failure has already closed the process, so this is refused before anything is
    // written.
    await assert.rejects(child.request('later', {}), { message: 'Agent process is closed' })
    await child.close()
    assert.equal(failures.length, 1)
  })
}

test('closing waits until a child that ignores SIGTERM is gone, and is no failure', async (t) => {
  const { child, failures } = start(
    t,
    `process.on('SIGTERM', () => {})
     if (method === 'pid') send({ id, result: process.pid })`,
  )
  // The child sets its handler before it sends the pid, so from here on SIGTERM can't end it.
  const pid = (await child.request('pid', {})) as number
  // The request is registered before `close` runs, so it is among those that `close` rejects.
  await Promise.all([assert.rejects(child.request('never', {}), { code: 'HARNESS_CLOSED' }), child.close()])
  assert.equal(isAlive(pid), false)
  assert.deepEqual(failures, [])
})
