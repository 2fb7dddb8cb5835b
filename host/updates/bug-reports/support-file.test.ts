/*
 * Runs made-up diagnostics exports through `sanitizeSupportFile` and compares the result with what
 * may leave the computer. Three things are pinned: what is replaced in events, what is replaced in
 * the metadata, and which events remain when the journal is too big. Where the sanitizer has to
 * recognise another module's wording, that module builds the message here, so rewording a build or
 * sync failure there fails these tests instead of letting the app's text through.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { runDesignVerificationBuild } from '../../assistant/design/verification-build.ts'
import { errorMessage } from '../../core/coded-error.ts'
import { syncBridgeHttpError } from '../../mesh/app-bridge/sync-bridge-protocol.ts'
import type { WorkspaceCommandResult } from '../../runtime/processes/workspace-command.ts'
import { MAX_SUPPORT_BYTES } from './report-submission.ts'
import { sanitizeSupportFile, supportFileText } from './support-file.ts'

/**
 * Spelled out again because support-file.ts does not export its placeholders; a change of wording
 * there must be repeated here.
 */
const RAW = '[omitted: raw application content]'
const CRASHED = 'Generated app process crashed'
const sanitize = (metadata: object, events: object[] = []) =>
  sanitizeSupportFile({ format: 'quorlin-diagnostics', version: 1, metadata, events })

/**
 * Lets the real verification build fail on a stubbed shell result and returns the text of its
 * error, with `stderr` quoted in it. The caller passes a line break inside `stderr`, so the
 * replacement must reach past the first line.
 */
function failedBuildMessage(stderr: string): Promise<unknown> {
  const result = { status: 'failed', exitCode: 1, stderr } as WorkspaceCommandResult
  return runDesignVerificationBuild({ runWorkspaceShell: async () => result }).catch(errorMessage)
}

test('events lose what an app printed and what tells who the person is', async () => {
  // Each pair is one event before and after. Values that look harmless, such as `exitCode`, `line`
  // or the error "low", are there to show that the sanitizer leaves them alone.
  const cases: [before: object, after: object][] = [
    [
      { detail: { StdOut: 'hunter2', list: [{ body: { a: 1 } }], exitCode: 1 } },
      { detail: { StdOut: RAW, list: [{ body: RAW }], exitCode: 1 } },
    ],
    [{ 'ada@mail.example': 'To Bob@Mail.example' }, { '[redacted-email]': 'To [redacted-email]' }],
    [
      { message: 'Bearer abcdef123456 in /home/ada/x' },
      { message: 'Bearer [redacted] in [redacted-host-path]' },
    ],
    [
      { message: 'Opened “Ann (2)”, not JoAnn (2)' },
      { message: 'Opened “[omitted: app name]”, not JoAnn (2)' },
    ],
    [
      { operation: 'dependency-install', detail: { exitCode: 1, error: 'my diary' } },
      { operation: 'dependency-install', detail: { exitCode: 1, error: RAW } },
    ],
    ...[
      'DEPENDENCIES_FAILED',
      'PROJECT_ACTIVATION_FAILED',
      'PROJECT_RECOVERY_FAILED',
      'RECOVERY_ROLLED_BACK',
    ].map((code): [object, object] => [
      { detail: { code, error: 'my diary' } },
      { detail: { code, error: RAW } },
    ]),
    [
      { detail: { code: 'RECOVERY_DISK_LOW', error: 'low', state: { state: 'crashed', error: 'my diary' } } },
      { detail: { code: 'RECOVERY_DISK_LOW', error: 'low', state: { state: 'crashed', error: CRASHED } } },
    ],
    [
      { message: `Rolled back: ${await failedBuildMessage('my\ndiary')}` },
      { message: `Rolled back: Design verification failed (1): ${RAW}` },
    ],
    [
      {
        subsystem: 'mesh',
        message: syncBridgeHttpError('Sync frontier', 500, '{"error":"my diary"}').message,
      },
      { subsystem: 'mesh', message: `Sync frontier failed (500): ${RAW}` },
    ],
    [{ stack: 'Error: my diary' }, { stack: '[omitted: no stack locations]' }],
    [
      {
        stack:
          'Error: my diary\n    at save (http://127.0.0.1/a.js?entry=diary:3:14)\nrun@http://127.0.0.1/b.js#diary:1:2',
      },
      { stack: '    at save (http://127.0.0.1/a.js:3:14)\nrun@http://127.0.0.1/b.js:1:2' },
    ],
    [
      {
        subsystem: 'runtime',
        operation: 'diagnostic',
        message: 'my diary',
        detail: { message: 'my diary', source: '/a.js?entry=diary', line: 3 },
      },
      {
        subsystem: 'runtime',
        operation: 'diagnostic',
        message: 'Generated app reported an error or warning',
        detail: { source: '/a.js', line: 3 },
      },
    ],
    [
      {
        subsystem: 'app-runtime',
        operation: 'process-crash',
        message: 'my diary',
        detail: { status: { error: 'my diary' }, outputTail: 'my diary' },
      },
      {
        subsystem: 'app-runtime',
        operation: 'process-crash',
        message: CRASHED,
        detail: { status: { error: CRASHED }, outputTail: RAW },
      },
    ],
  ]
  // All cases share one export, so the name "Ann (2)" applies to each of them. Its parentheses
  // would form a group if the name went into the pattern unescaped, and "JoAnn (2)" must survive
  // because a letter precedes the name.
  const { events } = await sanitize(
    { workspace: { name: 'Ann (2)' } },
    cases.map(([before]) => before),
  )
  assert.deepEqual(
    events,
    cases.map(([, after]) => after),
  )
})

test('the metadata keeps neither the app’s name nor the words of its crash', async () => {
  // The name pattern is case-sensitive, so "diary" in the error would not match "Diary"; the words
  // go only because the whole error is replaced.
  const { metadata } = await sanitize({
    workspace: { name: 'Diary' },
    runtime: { status: { state: 'crashed', error: 'Dear diary' } },
  })
  assert.deepEqual(metadata, {
    workspace: { name: '[omitted: app name]' },
    runtime: { status: { state: 'crashed', error: CRASHED } },
  })
})

test('of a full journal the newest events are sent, as many as the support service takes', async () => {
  const texts = Array.from({ length: 100 }, (_, index) => [`text${index}`, '€'.repeat(2000)])
  // Each event carries 100 texts of 2000 euro signs. At three bytes each in UTF-8 that is about
  // 600 KB, though only 200,000 characters, so a limit counted in characters would let too much
  // in.
  const journal = Array.from({ length: 20 }, (_, id) => ({ id, detail: Object.fromEntries(texts) }))
  const file = await sanitize({}, journal)
  const ids = file.events.map((event) => (event as { id: number }).id)
  // Events 0, 1 and 2 are dropped as the oldest. The rest come back in journal order although the
  // sanitizer picks them from the newest backwards.
  assert.deepEqual([ids.length, ids[0], ids.at(-1)], [17, 3, 19])
  assert.ok(Buffer.byteLength(supportFileText(file)) <= MAX_SUPPORT_BYTES)
})
