/*
 * Feeds real and hand-made failures to the fault lookup, then checks the sentence built from its
 * result. The real ones come from a full device and a full SQLite database, so the codes and texts
 * matched are those that the system and SQLite produce. The negative cases matter as much: they
 * hold codes or phrases that resemble a fault but mean something else.
 */
import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { CodedError } from './coded-error.ts'
import { environmentFaultOf, explainFailure } from './environment-fault.ts'

/**
 * Hands back the error as a value, whether the step throws at once or rejects later.
 */
const failureOf = (step: () => unknown) => Promise.try(step).catch((error) => error) as Promise<Error>

function fillDatabase(): void {
  using database = new DatabaseSync(':memory:')
  // At SQLite's default page size of 4096 bytes, two pages hold 8192, so the blob of 100000 can't
  // fit. This failure is recognised by its text, as its `errcode` isn't among the listed codes.
  database.exec('PRAGMA max_page_count = 2; CREATE TABLE t (b); INSERT INTO t VALUES (zeroblob(100000))')
}

test('a fault is found by its code or its text, however deep it lies', async () => {
  const noSpace = await failureOf(() => writeFile('/dev/full', 'x'))
  const circular = new Error('again')
  // The walk through causes ends here only because it collects them in a set, which takes each
  // object once.
  circular.cause = circular
  const cases: [failure: unknown, kind: string | undefined][] = [
    [noSpace, 'full-disk'],
    [noSpace.message, 'full-disk'],
    [await failureOf(fillDatabase), 'full-disk'],
    [{ code: 'ERR_SQLITE_ERROR', errcode: 4874, message: 'disk I/O error' }, 'full-disk'],
    [{ code: 'EROFS', message: 'listen EROFS: read-only file system' }, 'read-only-disk'],
    ['touch: cannot touch /grants/a: Read-only file system', undefined],
    ["EACCES: permission denied, open '/home/ada/a'", 'no-permission'],
    [{ code: 'EACCES', message: 'listen EACCES: permission denied 0.0.0.0:80' }, undefined],
    [new AggregateError([new Error('first'), new Error('second', { cause: noSpace })]), 'full-disk'],
    [new TypeError('fetch failed', { cause: { code: 'EAI_AGAIN' } }), 'no-network'],
    [new Error('Install failed', { cause: new Error('npm error code ENOTFOUND') }), 'no-network'],
    [new CodedError('NO_KEYRING', 'technical'), 'locked-keyring'],
    ['This computer’s clock is wrong by more than five minutes.', 'wrong-clock'],
    ['ENOSPC: System limit for number of file watchers reached', undefined],
    [new CodedError('ECONNREFUSED', 'connect ECONNREFUSED 127.0.0.1:3000'), undefined],
    [circular, undefined],
    [null, undefined],
  ]
  for (const [failure, kind] of cases) assert.equal(environmentFaultOf(failure)?.kind, kind, String(failure))
})

test('the cause is told once, before what followed from it', () => {
  const [full, offline] = [{ code: 'ENOSPC' }, { code: 'ENOTFOUND' }]
  // In the third row the failure is a sentence explained earlier: it is recognised by its opening
  // cause, and its old ending is dropped for the new message.
  const cases: [failure: unknown, message: string | null, told: string | null][] = [
    [full, null, 'The disk is full. Free up some space and try again.'],
    [full, 'Nothing was saved.', 'The disk is full. Nothing was saved.'],
    ['The disk is full. Nothing was saved.', 'Try later.', 'The disk is full. Try later.'],
    [full, 'The disk is full. Nothing was saved.', 'The disk is full. Nothing was saved.'],
    [offline, 'Connect can’t be reached.', 'Connect can’t be reached.'],
    [new Error('other'), 'Nothing was saved.', 'Nothing was saved.'],
    [new Error('other'), null, null],
  ]
  for (const [failure, message, told] of cases) assert.equal(explainFailure(failure, message), told)
})
