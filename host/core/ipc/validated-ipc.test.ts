/*
 * Drives `createValidatedIpc` through a fake of the unchecked IPC layer, without any window. One
 * test follows arguments through the schemas to the handler, the other follows failures to the
 * answer and the records.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CodedError } from '../coded-error.ts'
import type { IpcResult } from './ipc-result.ts'
import { createValidatedIpc, type IpcFailureRecord } from './validated-ipc.ts'

const GENERIC = 'Something went wrong. Please try again.'

/**
 * The controller isn't kept, so this signal never aborts.
 */
const event = { frameUrl: 'file:///shell', pageGone: new AbortController().signal }

/**
 * Plays both outer sides: it catches the wrapped handlers by channel, and `call` then acts as the
 * page.
 */
function bench() {
  const handlers = new Map<string, (argument: unknown) => Promise<IpcResult>>()
  // An object, because `blocked` reads it anew at each call and a test can flip it after handlers
  // are registered.
  const state = { blocked: false }
  const records: IpcFailureRecord[] = []
  const ipc = createValidatedIpc(
    {
      handle: (channel, handler) => handlers.set(channel, (argument) => handler(event, argument)),
    },
    { blocked: () => state.blocked, record: (failure) => records.push(failure) },
  )
  return {
    ipc,
    state,
    records,
    call: (channel: string, argument?: unknown) => handlers.get(channel)?.(argument),
  }
}

test('a handler sees only arguments that fit its channel', async () => {
  const { ipc, records, call } = bench()
  const seen: unknown[] = []
  const take = (_event: unknown, argument: unknown) => {
    seen.push(argument)
    // The cast lets one handler serve channels whose results differ.
    return undefined as never
  }
  for (const channel of [
    'ui-state',
    'workspace-trash',
    'workspace-open',
    'workspace-list',
    'prompt',
  ] as const) {
    ipc.handle(channel, take)
  }
  const id = 'a'
  // A pattern means refusal and must match the recorded message; an object means the handler ran
  // and shows what it received.
  const cases: [channel: string, argument: unknown, outcome: unknown][] = [
    ['ui-state', undefined, { reaches: undefined }],
    ['ui-state', {}, /^request: /],
    [
      'workspace-trash',
      { localWorkspaceId: id, deletePermanently: undefined, extra: 1 },
      { reaches: { localWorkspaceId: id } },
    ],
    ['workspace-list', undefined, { reaches: undefined }],
    ['workspace-open', { localWorkspaceId: '' }, /^localWorkspaceId: /],
    ['workspace-open', [id], /^request: /],
    ['prompt', { text: '', images: [{}, {}] }, /^images\.0\.data: [^\n]+$/],
  ]
  for (const [channel, argument, outcome] of cases) {
    const result = await call(channel, argument)
    if (outcome instanceof RegExp) {
      assert.deepEqual(result, { ok: false, code: 'INVALID_REQUEST', message: GENERIC })
      // Each case takes away its own trace, so the final check for two empty lists proves that no
      // refused call reached the handler and no accepted one was recorded.
      const record = records.pop()
      assert.equal(record?.channel, channel)
      assert.match(record?.message ?? '', outcome)
    } else {
      assert.deepEqual(result, { ok: true, value: undefined })
      assert.deepEqual({ reaches: seen.pop() }, outcome)
    }
  }
  assert.deepEqual([seen, records], [[], []])
})

test('a failure is answered, and recorded when the person learns nothing from it', async () => {
  const { ipc, state, records, call } = bench()
  ipc.handle('ui-state', async () => {
    throw new Error('no token=abc\nat x')
  })
  ipc.handle('workspace-url', () => {
    throw new CodedError('GONE', 'technical', { userMessage: 'It is gone.' })
  })
  // One handler rejects and the other throws at once; both become answers, but only the error
  // without a message for the person is recorded.
  assert.deepEqual(await call('ui-state'), { ok: false, code: 'UNEXPECTED', message: GENERIC })
  assert.deepEqual(await call('workspace-url'), { ok: false, code: 'GONE', message: 'It is gone.' })
  assert.deepEqual(records, [{ channel: 'ui-state', code: 'UNEXPECTED', message: 'no token=[redacted]' }])

  // The pause is checked before the argument, so even a wrong argument gets `PAUSED`, and nothing
  // is added to the records.
  state.blocked = true
  const paused = { ok: false, code: 'PAUSED', message: 'Quorlin is restarting. Try again in a moment.' }
  assert.deepEqual(await call('workspace-url', { wrong: true }), paused)
  assert.equal(records.length, 1)
})
