import assert from 'node:assert/strict'
import { test } from 'node:test'
import { errorCode } from './coded-error.ts'
import { type ProgramOptions, runProgram } from './run-program.ts'

const cases: [string, string, Partial<ProgramOptions>, { status: number | null; code: string | null }][] = [
  ['an exit code is no error', 'cat; exit 3', {}, { status: 3, code: null }],
  [
    'one that ignores SIGTERM is killed',
    'trap "" TERM; exec sleep 60',
    { timeoutMs: 100, killAfterMs: 10 },
    { status: null, code: 'ETIMEDOUT' },
  ],
  [
    'endless output is cut off',
    'exec yes',
    { maxOutputBytes: 1000 },
    { status: null, code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' },
  ],
  ['one that cannot start resolves too', '\0', {}, { status: null, code: 'ERR_INVALID_ARG_VALUE' }],
]

for (const [name, script, options, expected] of cases) {
  test(`running a program: ${name}`, async () => {
    const { status, error } = await runProgram('sh', ['-c', script], { timeoutMs: 60_000, ...options })
    assert.deepEqual({ status, code: errorCode(error) }, expected)
  })
}

test('an abort ends the program and is given as the reason', async () => {
  const stop = new AbortController()
  const run = runProgram('sleep', ['60'], { timeoutMs: 60_000, signal: stop.signal })
  stop.abort()
  assert.equal((await run).error, stop.signal.reason)
})
