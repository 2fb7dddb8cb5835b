/*
 * Runs the tools of app-tools.ts against hand-made services, mostly through toolCalls, where
 * answer is used for calls that succeed and failure for those that report an error. The runtime
 * stubs hold just what a test touches, hence the casts, while the diagnostics come from a real
 * recorder. The expected texts also pin down helpers behind the tools, such as outputLines and
 * diagnosticsReport.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createDiagnosticsRecorder } from '../../workspaces/diagnostics/diagnostics-recorder.ts'
import {
  createAppDiagnosticsTool,
  createAppNameTool,
  createAppRuntimeTool,
  createGrantedFoldersTool,
} from './app-tools.ts'
import { toolCalls } from './testing/tool-calls.ts'
import type { ToolServices } from './tool-services.ts'

test('the agent names an app once, and never renames one', async () => {
  let name = 'Untitled app'
  const appName = { current: () => name, rename: (given: string) => (name = given) }
  const { answer, failure } = toolCalls([createAppNameTool({ appName })])
  // The space is trimmed to nothing, and 61 characters are one over the limit.
  for (const wrong of [' ', 'x'.repeat(61)]) {
    assert.equal(await failure('app_name', { name: wrong }), 'Use a name of 1 to 60 characters.')
  }
  assert.equal(await answer('app_name', { name: ' Plants ' }), 'The app is now called "Plants".')
  assert.match(await failure('app_name', { name: 'Ferns' }), /already called "Plants"/)
  assert.equal(name, 'Plants')
  assert.match(await toolCalls([createAppNameTool({})]).failure('app_name', { name: 'A' }), /not available/)
})

test('granted folders are told by their guest path alone', async () => {
  const guestPath = `/grants/${'a'.repeat(32)}`
  const folder = { label: '', guestPath, mode: 'read-only' as const, hostPath: '/home/someone/taxes' }
  // The second path has 31 digits where 32 are needed, so it is dropped. The first has an empty
  // label, which becomes `Folder`.
  const list = () => [folder, { ...folder, guestPath: guestPath.slice(0, -1) }]
  const { answer } = toolCalls([createGrantedFoldersTool({ grantedFolders: { list } })])
  assert.deepEqual(JSON.parse(await answer('granted_folders')), [
    { label: 'Folder', guestPath, mode: 'read-only' },
  ])
})

test('the logs come in whole lines, and a failed restart with the last of them', async () => {
  const pieces = [
    { stream: 'stderr', text: 'Mended since\n', at: '2026-03-01T09:00:00Z' },
    { stream: 'stdout', text: 'App rea' },
    { stream: 'stdout', text: 'dy\nWaiting\n' },
    { stream: 'stderr', text: 'Oops\nat api.mjs:1\n' },
  ]
  const runtime = {
    // The spread comes last, so the first piece keeps its own time, an hour before the start, and
    // the others get one second after it.
    logs: () => pieces.map((piece) => ({ at: '2026-03-01T10:00:01Z', ...piece })),
    status: () => ({ startedAt: '2026-03-01T10:00:00Z' }),
    restart: () => Promise.reject(new Error('exit code 1')),
  } as unknown as ToolServices['runtime']
  const { answer, failure } = toolCalls([createAppRuntimeTool({ runtime })])
  const logs = (limit?: number) => answer('app_runtime', { action: 'logs', limit })
  assert.equal(
    await logs(),
    '[stderr] Mended since\n[stdout] App ready\nWaiting\n[stderr] Oops\nat api.mjs:1',
  )
  // The stream is marked after the cut, so a lone last line still names it.
  assert.equal(await logs(1), '[stderr] at api.mjs:1')
  // The pattern wants `[stdout] App` right under the heading line: `Mended since` was printed
  // before the last start and must be left out.
  assert.match(
    await failure('app_runtime', { action: 'restart' }),
    /failed: exit code 1\n\n[^\n]*\n\[stdout\] App.*api\.mjs:1$/s,
  )
})

test('diagnostics tell of equal errors once, leave out the oldest, and can be placed in time', async () => {
  const diagnostics = createDiagnosticsRecorder({ max: 200 })
  const fail = (message: string, detail: object = {}) =>
    diagnostics.record({ kind: 'app-runtime', message, detail })
  // Ninety tails of about 2,000 characters make some 180,000, far over the 51,200 allowed, so old
  // records have to go.
  for (let at = 0; at < 90; at++)
    fail(`Crash ${at}`, { status: { pid: at }, outputTail: `${at} ${'x'.repeat(1990)}` })
  fail('Crashed', { status: { pid: 9 }, outputTail: 'Oops' })
  fail('Start failed', { state: { pid: 9 }, outputTail: 'Oops' })
  // Differing pids do not keep these apart: they merge into one record with a count of 3, which
  // makes 90 + 2 + 1 = 93 in all.
  for (const pid of [1, 2, 3]) fail('Again', { status: { pid } })
  const runtime = { status: () => ({ startedAt: '2026-03-01T10:00:00Z' }) } as ToolServices['runtime']
  const text = await toolCalls([createAppDiagnosticsTool({ diagnostics, runtime })]).answer(
    'app_diagnostics',
    { limit: 200 },
  )
  const { now, appStartedAt, olderLeftOut, records } = JSON.parse(text)
  assert.ok(
    text.length <= 51_200 && text.length > 45_000 && Date.parse(now) >= Date.parse(records.at(-1).lastAt),
  )
  assert.deepEqual([appStartedAt, olderLeftOut + records.length], ['2026-03-01T10:00:00Z', 93])
  // `Crashed` and `Start failed` have the same output tail, and the later one alone keeps it.
  assert.deepEqual([records.at(-3).detail, records.at(-2).detail], [{}, { outputTail: 'Oops' }])
  assert.deepEqual(
    [records.at(-2).message, records.at(-1).message, records.at(-1).count],
    ['Start failed', 'Again', 3],
  )
})

test('a stopped turn does not wait for the app to restart', async () => {
  const runtime = { restart: () => new Promise(() => {}) } as ToolServices['runtime']
  const stop = new AbortController()
  // The restart never settles, so the await below can end only through the abort.
  const call = createAppRuntimeTool({ runtime }).execute('call', { action: 'restart' }, stop.signal, () => {})
  stop.abort()
  assert.equal((await call).isError, true)
})
