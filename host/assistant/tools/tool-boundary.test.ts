/*
 * Checks the boundary between an engine and its tools, and the short texts that the chat keeps of
 * calls. Most boundary tests put one fake `bash` tool behind a real `ToolBoundary` and look at the
 * results and the recorded events. They cover a normal call, refused calls, the text of a failure
 * and the way a stop holds back the next turn. The last test needs no boundary and checks the
 * summaries from a table.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { test } from 'node:test'
import { z } from 'zod'
import { defineTool, errorToolResult, type GuestTool, plainTextResult, toolResultText } from './guest-tool.ts'
import { ToolBoundary, type ToolEvent } from './tool-boundary.ts'
import { summarizeToolCall, toolErrorSummary } from './tool-summaries.ts'

/**
 * The turn has already begun when this returns. `run` is its outer signal, and `events` fills in
 * the order of reporting.
 */
function boundaryAround(execute: GuestTool['execute']) {
  const tool = defineTool({
    name: 'bash',
    description: '',
    schema: z.object({ command: z.string() }),
    execute,
  })
  const events: ToolEvent[] = []
  const run = new AbortController()
  const boundary = new ToolBoundary([tool], (event) => events.push(event))
  boundary.begin(run.signal)
  return { tool, boundary, run, events }
}

test('a call is reported from its start to its end, with only the arguments of its schema', async () => {
  const result = plainTextResult('done')
  const { boundary, events } = boundaryAround(async (_id, _args, _signal, onUpdate) => {
    onUpdate()
    return result
  })
  // The schema drops `cwd`, so neither the tool nor the chat sees it. The same result object comes
  // back, not a copy.
  assert.equal(await boundary.execute('1', 'bash', { command: 'ls', cwd: '/' }), result)
  assert.deepEqual(events, [
    { type: 'tool-start', id: '1', name: 'bash', args: { command: 'ls' } },
    { type: 'tool-update', id: '1', name: 'bash' },
    { type: 'tool-end', id: '1', result },
  ])
})

test('bad arguments, unknown tools and calls after a stop run nothing and leave no line in the chat', async () => {
  const { tool, boundary, events } = boundaryAround(() => assert.fail('ran'))
  const refusal = await boundary.execute('1', 'bash', { command: 7 })
  assert.equal(refusal.isError, true)
  assert.match(toolResultText(refusal), /^Invalid arguments for bash:\n.*command/s)
  await assert.rejects(boundary.execute('2', 'shell', {}), {
    code: 'TOOL_BOUNDARY',
    message: 'Unapproved tool: shell',
  })
  await boundary.stop()
  await assert.rejects(boundary.execute('3', 'bash', { command: 'ls' }), { name: 'AbortError' })
  // Only the bad arguments are reported. The unknown tool and the call after the stop reject
  // before any event is sent.
  assert.deepEqual(events, [{ type: 'tool-refused' }])
  assert.throws(() => new ToolBoundary([tool, tool], () => {}), { message: 'Duplicate tool names' })
})

test('a failure keeps its end and the paths of the guest, and loses its secrets', async () => {
  const { boundary } = boundaryAround(() => {
    throw new Error(
      `${'noise\n'.repeat(10_000)}see /tmp/build.log, Bearer abc123\n\nCommand exited with code 2`,
    )
  })
  const text = toolResultText(await boundary.execute('1', 'bash', { command: 'make' }))
  // The noise alone is 60,000 characters, so the text is cut from the front to exactly the limit,
  // with the ellipsis counted in.
  assert.equal(text.length, 52_200)
  assert.match(text, /^….*see \/tmp\/build\.log, Bearer \[redacted\]\n\nCommand exited with code 2$/s)
})

test('a stop reaches every running call, and no turn begins until they have ended', async () => {
  const mayEnd = Promise.withResolvers<void>()
  const { boundary, run } = boundaryAround(async (id, _args, signal) => {
    // `execute` reaches the tool synchronously, so both calls already listen when `stop` aborts; a
    // listener added after the abort would wait forever. `mayEnd` then keeps them running past the
    // abort.
    if (id !== 'next') await Promise.all([once(signal, 'abort'), mayEnd.promise])
    return plainTextResult(`aborted: ${signal.aborted}`)
  })
  const calls = ['1', '2'].map((id) => boundary.execute(id, 'bash', { command: 'sleep' }))
  const stopped = boundary.stop()
  assert.throws(() => boundary.begin(run.signal), { code: 'RUN_ACTIVE' })
  mayEnd.resolve()
  await stopped
  // Gives the turn a new controller, which is why the third call sees a signal that is not
  // aborted.
  boundary.begin(run.signal)
  calls.push(boundary.execute('next', 'bash', { command: 'ls' }))
  assert.deepEqual((await Promise.all(calls)).map(toolResultText), [
    'aborted: true',
    'aborted: true',
    'aborted: false',
  ])
})

test('the chat keeps a short line of each call, without the query of an address', () => {
  const cases: [string, unknown, string][] = [
    ['bash', { command: 'x'.repeat(200) }, 'x'.repeat(120)],
    ['edit', { path: 'src/App.tsx', edits: [] }, 'src/App.tsx'],
    ['web_fetch', { url: 'https://a.example/b?key=1#c' }, 'https://a.example/b'],
    ['web_search', { query: 'ferns' }, 'ferns'],
    ['connection_request', { connection: 'crm', method: 'post', url: '/people?key=1' }, 'POST /people · crm'],
    ['connection_request', { connection: 'crm' }, 'GET / · crm'],
    ['connection_request', {}, 'List connections'],
    ['preview', { action: 'click' }, '{"action":"click"}'],
    ['preview', 'no object', '{}'],
  ]
  for (const [name, args, summary] of cases) assert.equal(summarizeToolCall(name, args), summary)
  assert.equal(toolErrorSummary(errorToolResult(' ')), 'The tool failed without a message.')
  // 9001 characters become 500: the ellipsis and the last 499, which are 498 times "a" and the
  // "z".
  assert.equal(toolErrorSummary(errorToolResult(`${'a'.repeat(9000)}z`)), `…${'a'.repeat(498)}z`)
})
