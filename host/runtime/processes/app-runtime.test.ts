/*
 * Runs starts and a project preparation against a scripted backend and checks how each pending
 * call settles. In most tests the health check is the lever: it runs in the middle of a start,
 * where it calls the start off, ends the process, writes output or moves the clock.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeAppRuntimeConfig } from '../../core/app-config/app-runtime-config.ts'
import { openScriptedApp } from '../testing/scripted-app.ts'
import { ScriptedBackend } from '../testing/scripted-backend.ts'
import { AppRuntime, type AppRuntimeOptions } from './app-runtime.ts'

const patient = new AbortController().signal

function scriptedServer(app: object, healthCheck: NonNullable<AppRuntimeOptions['healthCheck']>) {
  const backend = new ScriptedBackend()
  const loadConfig = async () => normalizeAppRuntimeConfig({ app })
  return { backend, server: new AppRuntime({ backend, appRoot: '/nowhere', loadConfig, healthCheck }) }
}

test('a start that is called off leaves no server behind', async () => {
  const calledOff = new AbortController()
  // By the first probe the process is spawned, so there is a handle to stop. The abort must come
  // out unwrapped, not as `APP_START_FAILED`.
  const { server, backend } = scriptedServer({}, async () => {
    calledOff.abort()
    return false
  })
  await assert.rejects(server.start(calledOff.signal), { name: 'AbortError' })
  assert.deepEqual(backend.handles[0]?.reasons, ['stopped'])
})

test('a start that is called off does not wait until the source is read', async () => {
  const calledOff = new AbortController()
  const { promise: reading, resolve: begin } = Promise.withResolvers<void>()
  const sourceSignature = () => {
    begin()
    return new Promise<string>(() => {})
  }
  const server = new AppRuntime({ backend: new ScriptedBackend(), appRoot: '/nowhere', sourceSignature })
  const start = server.start(calledOff.signal)
  // Puts the abort inside the read, which never ends by itself.
  await reading
  calledOff.abort()
  await assert.rejects(start, { name: 'AbortError' })
})

test('quitting does not wait until a source is verified for its guest', async (t) => {
  await using app = await openScriptedApp()
  const quitting = new AbortController()
  // The promise never settles, so only the abort can end the call.
  t.mock.method(app.backend, 'prepareProject', () => new Promise(() => quitting.abort()))
  const preparing = app.runtime.prepareProject({ projectId: crypto.randomUUID(), signal: quitting.signal })
  await assert.rejects(preparing, { name: 'AbortError' })
})

test('a server that ends before it answers fails the start with its exit code', async () => {
  const { server, backend } = scriptedServer({}, async () => {
    backend.handles[0]?.end('failed', 3)
    return false
  })
  const message = 'App process exited unexpectedly (exit code 3)'
  await assert.rejects(server.start(patient), { code: 'APP_START_FAILED', message })
})

test('a server that logs every failed probe is probed early five times, then at the interval', async () => {
  let probes = 0
  const limits = { readyTimeoutMs: 1000, healthIntervalMs: 500 }
  const { server, backend } = scriptedServer(limits, async () => {
    probes++
    const process = backend.handles[0]!
    // Deferred until the check has returned, because the pause between probes starts to listen for
    // output only then.
    setImmediate(() => process.emit('log', process.logs.append('stderr', 'GET / 500\n')!))
    return false
  })
  await assert.rejects(server.start(patient), /did not become ready/)
  // At an interval of 500 ms, probes fall at 0, 500 and at most 1000 ms, which makes three; the
  // five early ones come on top.
  assert.ok(probes <= 3 + 5, `${probes} probes`)
})

test('a clock that is set forward does not end the wait for an app', async ({ mock }) => {
  const later = Date.now() + 3_600_000
  let probes = 0
  const { server } = scriptedServer({}, async () => {
    // The date jumps an hour after the deadline was set. The wait goes by `performance.now`, so a
    // second probe still comes and answers.
    mock.method(Date, 'now', () => later)
    return ++probes > 1
  })
  assert.match(await server.start(patient), /^http:/)
})
