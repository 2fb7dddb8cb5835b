/*
 * Exercises the lock through its files: other holders are imitated by writing their records by
 * hand, and ages by setting the file's time. The first tests cover one process taking, losing and
 * releasing a lock, and which leftovers may be taken over. The last one starts real processes,
 * because a race between two takeovers can't be shown within a single thread that blocks while it
 * waits.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { acquireFileLock, withFileLock } from './file-lock.ts'

const folder = mkdtempSync(join(tmpdir(), 'file-lock-'))
after(() => rmSync(folder, { recursive: true, force: true }))

/** No process has this number: the kernel's stay below 2 ** 22, and a busy machine soon gives a free one away again. */
const deadPid = 2 ** 31 - 1

function lockRecord(pid: number, acquiredAt = new Date().toISOString()): string {
  // The token never equals a random UUID, so the record counts as one that this thread doesn't
  // hold, even under its own process id.
  return JSON.stringify({ schemaVersion: 1, pid, token: 'other', acquiredAt })
}

test('a lock is one private file that is gone after the release', () => {
  const path = join(folder, 'made', 'state.json')
  const lock = acquireFileLock(path)
  const record = JSON.parse(readFileSync(lock.path, 'utf8'))
  assert.deepEqual(
    { ...record, acquiredAt: null },
    { schemaVersion: 1, pid: process.pid, token: lock.token, acquiredAt: null },
  )
  assert.equal(statSync(lock.path).mode & 0o777, 0o600)
  // The lock is not reentrant: a second attempt by its own holder waits out the timeout and fails.
  assert.throws(() => acquireFileLock(path, { timeoutMs: 30 }), {
    code: 'STATE_LOCK_TIMEOUT',
    retryable: true,
  })
  lock.release()
  // A repeated release does nothing. Without that rule it would find no record and throw as if the
  // lock had been lost.
  lock.release()
  assert.equal(existsSync(lock.path), false)
  assert.throws(() => withFileLock(path, () => assert.fail('inside')), /inside/)
  assert.equal(existsSync(lock.path), false)
})

test('only a lock whose holder is gone is taken over', () => {
  const old = new Date(Date.now() - 40_000)
  // The file's age decides only where no process id can be read: 40 seconds exceeds the default
  // limit of 30. The live holder's file is just as old, yet its lock stands because its process
  // exists and its record is recent.
  const cases: [name: string, content: string, modified: Date | null, taken: boolean][] = [
    ['dead holder', lockRecord(deadPid), null, true],
    ['live holder', lockRecord(process.ppid), old, false],
    ['live number, from before the computer started', lockRecord(process.ppid, '2020-01-01'), null, true],
    ['no holder, young', '', null, false],
    ['no holder, old', '{', old, true],
    ['our number, from before this process', lockRecord(process.pid, '2020-01-01T00:00:00.000Z'), null, true],
    ['our number, from a worker thread', lockRecord(process.pid), null, false],
  ]
  for (const [name, content, modified, taken] of cases) {
    const path = join(folder, name)
    writeFileSync(`${path}.lock`, content)
    if (modified) utimesSync(`${path}.lock`, modified, modified)
    // Even with no time to wait, a stale lock is taken, since removing it leads to another attempt
    // before the deadline is looked at.
    const take = () => acquireFileLock(path, { timeoutMs: 0 }).release()
    if (taken) assert.doesNotThrow(take, name)
    else assert.throws(take, { code: 'STATE_LOCK_TIMEOUT' }, name)
  }
})

test('a lock that another process took over is not released', () => {
  const lock = acquireFileLock(join(folder, 'lost'))
  // Overwriting the record stands for a takeover. The release compares token and process id before
  // it deletes, so the new holder's file stays.
  writeFileSync(lock.path, lockRecord(process.ppid))
  assert.throws(() => lock.release(), /Refusing to release a shared-state lock no longer owned/)
  assert.equal(existsSync(lock.path), true)
})

test('waiters that find the same dead lock never hold it together', async () => {
  // Opening `.inside` with `wx` fails if another process is there, which ends that child with an
  // error. The rename swaps in the dead record in one step, so waiters never see a half-written
  // one.
  const path = join(folder, 'contended')
  // Each process takes the lock, sees that it is alone, and leaves the lock as if it had died.
  const script = `
    import { closeSync, openSync, renameSync, unlinkSync, writeFileSync } from 'node:fs'
    import { acquireFileLock } from ${JSON.stringify(import.meta.resolve('./file-lock.ts'))}
    const path = ${JSON.stringify(path)}
    for (let round = 0; round < 40; round += 1) {
      const lock = acquireFileLock(path, { retryMinMs: 0, retryMaxMs: 1, timeoutMs: 60000 })
      closeSync(openSync(path + '.inside', 'wx'))
      unlinkSync(path + '.inside')
      const left = path + '.left-' + process.pid
      writeFileSync(left, ${JSON.stringify(lockRecord(deadPid))})
      renameSync(left, lock.path)
    }`
  const processes = Array.from({ length: 6 }, () =>
    spawn(process.execPath, ['--input-type=module', '--eval', script], {
      stdio: ['ignore', 'ignore', 'inherit'],
    }),
  )
  // A child killed by a signal has the exit code null, which fails the comparison as well.
  const statuses = await Promise.all(processes.map(async (child) => (await once(child, 'exit'))[0]))
  assert.deepEqual(statuses, Array(6).fill(0))
})
