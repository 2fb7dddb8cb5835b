/*
 * Pins the limits, defaults and exact error messages of the execution contract. Accepted values
 * stand beside refused ones, often one unit either side of a limit, and the shared helper compares
 * an error's name, code and message in full, so rewording a message breaks a test here. No real
 * backend runs: the class checks use bare objects and an empty subclass.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  ExecutionBackend,
  ExecutionContractError,
  makeExecutionResult,
  requireExecutionBackend,
  validateAppOptions,
  validateArgv,
  validateCommandOptions,
  validateCwd,
  validateEnv,
  validateProjectSpec,
  validatePublishedEndpoint,
} from './execution-contract.ts'

const refused = (check: () => unknown, message: string) =>
  assert.throws(check, (error) => {
    assert.ok(error instanceof ExecutionContractError)
    assert.deepEqual(
      [error.name, error.code, error.message],
      ['ExecutionContractError', 'EXECUTION_CONTRACT', message],
    )
    return true
  })

test('argv is judged to the byte', () => {
  // Each é takes two bytes in UTF-8, so this string is 65,536 characters but exactly 131,072
  // bytes, the 128 KiB limit. A limit counted in characters would let the longer case below
  // through.
  const full = 'é'.repeat(65_536)
  for (const argv of [['ls', ''], ['sh', full], Array(1024).fill('a')])
    assert.deepEqual(validateArgv(argv), argv)
  // The 1025 numbers would also fail the check of each element, so their message proves that the
  // count is judged first. In the last case eight full arguments make exactly 1 MiB and the two
  // bytes of "sh" tip it over.
  const cases: [unknown, string][] = [
    ['ls -l', ' must be a non-empty argv array; shell command strings are not supported'],
    [[], ' must be a non-empty argv array; shell command strings are not supported'],
    [Array(1025).fill(7), ' exceeds the 1024-argument limit'],
    [[''], '[0] must be a non-empty string without NUL bytes'],
    [['ls', 'a\0b'], '[1] must be a string without NUL bytes'],
    [['sh', `${full}x`], '[1] exceeds the 128 KiB limit'],
    [['sh', ...Array(8).fill(full)], ' exceeds the 1 MiB argv limit'],
  ]
  for (const [argv, message] of cases)
    refused(() => validateArgv(argv, 'App command'), `App command${message}`)
})

test('a working folder stays inside the project', () => {
  // The name "..a" only looks like a step upwards; it guards against a check that tests for two
  // leading dots without the slash.
  for (const [given, path] of [
    [undefined, '.'],
    ['./', '.'],
    ['a/../b/', 'b'],
    ['..a', '..a'],
  ]) {
    assert.equal(validateCwd(given), path)
  }
  for (const escaping of ['..', 'src/../..', '../x']) {
    refused(() => validateCwd(escaping), 'Execution cwd cannot escape the prepared project')
  }
  refused(() => validateCwd('/etc'), 'Execution cwd must be relative to the prepared project')
  for (const odd of ['', 'a\\b', 'a\0', 'a'.repeat(4097), 7]) {
    refused(() => validateCwd(odd), 'Execution cwd must be a project-relative POSIX path')
  }
})

test('an environment is bounded as a whole and by variable', () => {
  const value = 'v'.repeat(65_536)
  assert.deepEqual(validateEnv({ A: value, b_1: '' }), { A: value, b_1: '' })
  const many = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`V${i}`, '']))
  assert.equal(Object.keys(validateEnv(many(256))).length, 256)
  // The last case is one byte too large: four one-letter names, three values of 65,536 bytes and
  // one of 65,533 make 262,145, against a limit of 262,144. It passes if names are not counted.
  const cases: [unknown, string][] = [
    [new Map(), ' must be an object of string values'],
    [many(257), ' exceeds the 256-variable limit'],
    [{ 'A-B': '' }, ' has an invalid variable name: A-B'],
    [{ A: 1 }, '.A must be a string without NUL bytes'],
    [{ A: `${value}v` }, '.A exceeds the 64 KiB limit'],
    [{ A: value, B: value, C: value, D: value.slice(3) }, ' exceeds the 256 KiB limit'],
  ]
  for (const [env, message] of cases) refused(() => validateEnv(env), `Execution env${message}`)
})

test('projects, commands and apps get their defaults', () => {
  // The spaces around the id are trimmed, the host path is resolved, and a null guest path takes
  // the default just like an absent one.
  const spec = { projectId: ' p ', workspaceHostPath: '/data/app/../app', guestStatePath: null }
  assert.deepEqual(validateProjectSpec(spec), {
    projectId: 'p',
    workspaceHostPath: '/data/app',
    guestWorkspacePath: '/workspace',
    guestStatePath: '/state',
  })
  for (const guestStatePath of ['/', '/state/', 'state']) {
    refused(
      () => validateProjectSpec({ ...spec, guestStatePath }),
      'Project spec guestStatePath must be a normalized absolute guest path below /',
    )
  }
  // An empty string counts as no limit, and a fraction of a millisecond is kept, not rounded.
  const timeouts = [undefined, 0, '', 1.5].map((timeoutMs) => validateCommandOptions({ timeoutMs }).timeoutMs)
  assert.deepEqual(timeouts, [0, 0, 0, 1.5])
  for (const timeoutMs of [-1, 'soon']) {
    refused(
      () => validateCommandOptions({ timeoutMs }),
      'Command timeoutMs must be zero or a positive number',
    )
  }
  const { source, stopTimeoutMs } = validateAppOptions({ guestPort: 3000 })
  assert.deepEqual([source, stopTimeoutMs], ['app', 5000])
  refused(() => validateAppOptions({ guestPort: 65_536 }), 'App guestPort must be an integer from 1 to 65535')
})

test('an app is published on loopback literals only', () => {
  const ports = { port: 4000, guestPort: 3000 }
  // Brackets are accepted on input and stripped from the host, but put back in the origin, where a
  // URL needs them to tell the address from the port.
  const { host, origin } = validatePublishedEndpoint({ host: '[::1]', ...ports })
  assert.deepEqual([host, origin], ['::1', 'http://[::1]:4000'])
  for (const outside of ['localhost', '192.168.0.2', '0.0.0.0']) {
    refused(
      () => validatePublishedEndpoint({ host: outside, ...ports }),
      'Published endpoint host must be loopback',
    )
  }
})

test('a result is final and never took less than no time', () => {
  // The work ends one second before it starts, as after a clock correction, so the raw difference
  // of -1000 must come out as 0.
  const given = {
    id: 'x',
    kind: 'app',
    startedAt: '2026-01-01T00:00:01Z',
    finishedAt: '2026-01-01T00:00:00Z',
  }
  assert.equal(makeExecutionResult({ ...given, status: 'stopped' }).durationMs, 0)
  refused(
    () => makeExecutionResult({ ...given, status: 'running' }),
    'Execution result status must be final, received running',
  )
})

test('a backend that lacks operations is named for it', async () => {
  refused(() => requireExecutionBackend(null), 'Execution backend is required')
  const partial = { prepareProject() {}, startCommand() {}, startShell() {}, spawnApp() {}, stopApp() {} }
  refused(
    () => requireExecutionBackend(partial),
    'Execution backend is missing: status, stopProject, dispose',
  )
  // The empty subclass inherits every operation, so it passes the check for missing ones and fails
  // only when called. startShell throws at the call, while the async dispose gives a rejected
  // promise.
  class Unfinished extends ExecutionBackend {}
  const backend = requireExecutionBackend(new Unfinished())
  refused(() => backend.startShell('ls'), 'ExecutionBackend.startShell() is not implemented')
  await assert.rejects(backend.dispose(), /ExecutionBackend\.dispose\(\) is not implemented/)
  // Reflect.construct gets past the compiler's ban on creating an abstract class, which leaves the
  // check at run time to refuse it.
  refused(() => Reflect.construct(ExecutionBackend, []), 'ExecutionBackend is an abstract contract')
})
