/*
 * Runs sparse copies and disk restores on real files in a temporary folder. Each test starts with
 * a disk that says `old` in a folder of its own and a backup that says `new`, so the content tells
 * which one won. The backup lies outside that folder, so listing the folder shows whether a copy
 * or a transaction left anything beside the disk.
 */
import assert from 'node:assert/strict'
import {
  closeSync,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { truncate } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { createSparseSnapshot } from './sparse-snapshot.ts'
import {
  completeStateDiskRestore,
  finishStateDiskRestore,
  stageStateDiskRestore,
} from './state-disk-restore.ts'

const root = mkdtempSync(join(tmpdir(), 'state-disk-'))
after(() => rmSync(root, { recursive: true, force: true }))

let folder = ''
let disk = ''
let backup = ''
/**
 * Three bytes is the length of `new`. Staging looks at the form of the digest, so a repeated
 * letter will do.
 */
const size = { logicalBytes: 3, rawSha256: 'a'.repeat(64) }

beforeEach(() => {
  folder = mkdtempSync(join(root, 'volume-'))
  disk = join(folder, 'disk.raw')
  backup = join(root, 'backup')
  writeFileSync(disk, 'old')
  writeFileSync(backup, 'new')
})

test('a mostly empty disk stays mostly empty in its copy', async () => {
  const MIB = 1024 * 1024
  const data = Buffer.alloc(2 * MIB, 'data')
  const file = openSync(disk, 'w')
  // With chunks of 1 MiB the data touches those at 20, 21 and 22 MiB, the last with just 5 bytes.
  // So about 3 MiB are stored, within the 4 MiB allowed below.
  writeSync(file, data, 0, data.length, 20 * MIB + 5)
  closeSync(file)
  await truncate(disk, 64 * MIB + 7)

  // The folder `made` doesn't exist yet; the copy has to create it.
  const copy = join(folder, 'made', 'copy.raw')
  // Without the flag no file system clones, so the plain copy is what is tried here.
  const result = await createSparseSnapshot(disk, copy, { cloneFlag: 0 })
  assert.equal(result.method, 'sparse-copy')
  assert.equal(result.logicalBytes, 64 * MIB + 7)
  assert.ok(result.storedBytes <= 4 * MIB, `${result.storedBytes} bytes stored`)
  assert.ok(readFileSync(copy).equals(readFileSync(disk)))
})

test('a failed copy leaves nothing behind', async () => {
  const copy = join(folder, 'copy.raw')
  await assert.rejects(createSparseSnapshot(disk, disk), /distinct absolute paths/)
  // Claims 1 byte where the source has 3, so the failure comes after the copy is finished.
  const measure = async () => ({ logicalBytes: 1, storedBytes: 1 })
  await assert.rejects(createSparseSnapshot(disk, copy, { measure }), /does not match its source/)
  const closing = new AbortController()
  // `markSparse` runs once the destination exists and before the first chunk is read, so the abort
  // strikes with a file already there.
  const cutOff = { cloneFlag: 0, signal: closing.signal, markSparse: async () => closing.abort() }
  await assert.rejects(createSparseSnapshot(disk, copy, cutOff), { name: 'AbortError' })
  // Also shows that the refused copy of the disk onto itself did not remove it.
  assert.deepEqual(readdirSync(folder), ['disk.raw'])
})

test('a restore counts once it is complete, and until then the previous data wins', async () => {
  const first = await stageStateDiskRestore(disk, backup, size)
  assert.equal(readFileSync(disk, 'utf8'), 'new')
  // The record is still `pending`, so this puts the previous disk back.
  await finishStateDiskRestore(disk)
  assert.equal(readFileSync(disk, 'utf8'), 'old')

  // The disposable round must be last: it moves the backup itself into place, and nothing is left
  // to stage from.
  for (const disposable of [false, true]) {
    writeFileSync(disk, 'old')
    const second = await stageStateDiskRestore(disk, backup, { ...size, disposable })
    assert.notEqual(second.id, first.id)
    await completeStateDiskRestore(disk, second)
    assert.equal(readFileSync(disk, 'utf8'), 'new')
    assert.deepEqual([readdirSync(folder), existsSync(backup)], [['disk.raw'], !disposable])
  }
})

test('a crash at any step of a restore leaves one whole disk', async () => {
  const record = { version: 1, id: '0b1c2d3e-4f50-4a61-8b72-9c83ad94bea5', phase: 'pending' }
  const staged = `${disk}.restore-${record.id}`
  const previous = `${disk}.rollback-${record.id}`
  // The same steps as in staging, done by hand so that they can stop anywhere. `ne` stands for a
  // copy cut off halfway.
  const steps = [
    () => writeFileSync(staged, 'ne'),
    () => renameSync(disk, previous),
    () => renameSync(staged, disk),
  ]
  // After 0 or 1 steps the old disk is still in place, after 2 there is none under its name, and
  // after 3 the new one must give way. Each round ends with the old disk alone, which the next one
  // starts from.
  for (let done = 0; done <= steps.length; done++) {
    writeFileSync(`${disk}.transaction.json`, JSON.stringify(record))
    for (const step of steps.slice(0, done)) step()
    await finishStateDiskRestore(disk)
    assert.equal(readFileSync(disk, 'utf8'), 'old', `after ${done} steps`)
    assert.deepEqual(readdirSync(folder), ['disk.raw'])
  }
})

test('what cannot be judged is not touched', async () => {
  await assert.rejects(stageStateDiskRestore(disk, backup, { ...size, logicalBytes: 4 }), {
    code: 'EXECUTION_CONTRACT',
  })
  // The wrong length is refused before the record is written, so no transaction is open.
  assert.deepEqual(readdirSync(folder), ['disk.raw'])
  writeFileSync(`${disk}.transaction.json`, '{"version":1')
  await assert.rejects(finishStateDiskRestore(disk), /the disk was not mounted/)

  const record = { version: 1, id: '0b1c2d3e-4f50-4a61-8b72-9c83ad94bea5', phase: 'complete' }
  writeFileSync(`${disk}.transaction.json`, JSON.stringify(record))
  // A `complete` record doesn't bring the previous disk back, so with no disk in place the call
  // must throw before it deletes anything. The record and the previous disk are the two files that
  // remain.
  renameSync(disk, `${disk}.rollback-${record.id}`)
  await assert.rejects(finishStateDiskRestore(disk), /recovery files are retained/)
  assert.equal(readdirSync(folder).length, 2)
})
