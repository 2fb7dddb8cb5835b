/*
 * Checks on real files that a JSON write replaces the whole file, and that a read gives null, an
 * error code or the validated value, depending on what it finds. All tests share one temporary
 * folder, removed at the end. Within a test the steps build on each other, so a later assertion
 * relies on what an earlier write or move left there.
 */
import assert from 'node:assert/strict'
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { after, test } from 'node:test'
import { z } from 'zod'
import { flushFolder, flushFolderSync } from './atomic-file.ts'
import { readJsonFile, setAsideCorruptFile, writeJsonAtomic } from './json-file.ts'

const folder = mkdtempSync(join(tmpdir(), 'json-file-'))
after(() => rmSync(folder, { recursive: true, force: true }))

test('a write replaces the whole file, or leaves the old one and nothing else', () => {
  const path = join(folder, 'made', 'state.json')
  writeJsonAtomic(path, { old: true })
  // Loosened so that the check below shows the next write bringing the mode back to 0600.
  chmodSync(path, 0o644)
  writeJsonAtomic(path, { b: 1, a: [2] })
  assert.equal(readFileSync(path, 'utf8'), '{\n  "b": 1,\n  "a": [\n    2\n  ]\n}\n')
  assert.equal(statSync(path).mode & 0o777, 0o600)

  // A bigint makes `JSON.stringify` throw and undefined gives no text, so both fail before the
  // writer gets the path.
  assert.throws(() => writeJsonAtomic(path, { big: 1n }))
  assert.throws(() => writeJsonAtomic(path, undefined))
  // A file can't take the place of a folder; the listing below then shows that the failed write
  // left nothing extra.
  mkdirSync(join(folder, 'made', 'occupied'))
  assert.throws(() => writeJsonAtomic(join(folder, 'made', 'occupied'), {}))
  assert.deepEqual(readdirSync(join(folder, 'made')), ['occupied', 'state.json'])
  assert.throws(() => writeJsonAtomic('state.json', {}), /must be absolute/)
})

test('a file system that can’t flush its folders fails no write', async () => {
  await flushFolder('/proc')
  flushFolderSync('/proc')
  await assert.rejects(flushFolder(join(folder, 'missing')), { code: 'ENOENT' })
})

test('a read tells a missing file from a damaged one', () => {
  const schema = z.object({ version: z.literal(1), list: z.array(z.object({ id: z.string() })) })
  const path = join(folder, 'config.json')
  assert.equal(readJsonFile(path, schema), null)
  // Reading a folder fails with something other than ENOENT, so it must not pass for a missing
  // file.
  assert.throws(() => readJsonFile(folder, schema), {
    code: 'FILE_UNREADABLE',
    message: `Could not read ${folder}`,
  })
  writeFileSync(path, '')
  assert.throws(() => readJsonFile(path, schema), {
    code: 'INVALID_FILE',
    message: `${path} is not valid JSON`,
  })
  // Two faults at once: the message names the version first, then the missing `id` of list item 0
  // on its own line.
  writeFileSync(path, '{"version": 2, "list": [{}]}')
  assert.throws(() => readJsonFile(path, schema), {
    code: 'INVALID_FILE',
    message: /is invalid: version: .+\nlist\.0\.id: /,
  })
  // Zod drops keys that the schema doesn't name, so `later` is absent from the result.
  writeFileSync(path, '{"version": 1, "list": [], "later": true}')
  assert.deepEqual(readJsonFile(path, schema), { version: 1, list: [] })

  assert.match(basename(setAsideCorruptFile(path)), /^config\.json\.corrupt-\d{13}$/)
  assert.throws(() => setAsideCorruptFile(path), { code: 'FILE_UNREADABLE' })
})
