/*
 * Tests the opening of Mesh databases, their transactions and the row checks against real SQLite
 * files. Each database gets a random name in one temporary folder, which is deleted after the
 * tests. Most tests prepare a file through `databaseAfter` and then open it again by its path.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { checkMeshRow, meshRow, meshTransaction, openMeshDatabase } from './mesh-store.ts'

const folder = mkdtempSync(join(tmpdir(), 'mesh-store-'))
after(() => rmSync(folder, { recursive: true }))

/**
 * `using` closes the connection on return, so the caller opens the file afresh.
 */
function databaseAfter(sql: string): string {
  const path = join(folder, `${randomUUID()}.sqlite`)
  using db = openMeshDatabase(path)
  db.exec(sql)
  return path
}

// The update makes the generation 2; a second opening that reset the row would show 1 again. The
// extra table shows that unknown tables are tolerated.
test('a new database is private and starts in generation 1; opening it again changes nothing', () => {
  const path = databaseAfter(
    'UPDATE mesh_generation SET generation = generation + 1; CREATE TABLE other (id)',
  )
  // The mask drops the file type bits from the mode.
  assert.equal(statSync(path).mode & 0o777, 0o600)
  using db = openMeshDatabase(path)
  assert.equal(
    meshRow(db.prepare('SELECT * FROM mesh_generation').get(), { generation: 'integer' }).generation,
    2,
  )
})

test('a database of another schema is refused and left as it is', () => {
  const newer = 'This app was last used with a newer Quorlin. Update Quorlin to open it.'
  // Version 0 is refused here because tables exist, and the dropped table because version 10 alone
  // isn't enough.
  const cases: [change: string, userMessage: string | null][] = [
    ['PRAGMA user_version=9', null],
    ['PRAGMA user_version=0', null],
    ['PRAGMA user_version=11', newer],
    ['DROP TABLE mesh_repairs', null],
  ]
  for (const [change, userMessage] of cases) {
    // Leaving WAL mode puts all content into the one file that is compared. It also exposes an
    // opener that switches to WAL before judging the schema, as that would change the file.
    const path = databaseAfter(`${change}; PRAGMA journal_mode=DELETE`)
    const before = readFileSync(path)
    assert.throws(() => openMeshDatabase(path), { code: 'MESH_SCHEMA_UNSUPPORTED', userMessage })
    assert(readFileSync(path).equals(before), change)
  }
})

test('a transaction holds the write lock from its start, and a failed one leaves nothing', () => {
  const path = databaseAfter('')
  using db = openMeshDatabase(path)
  using other = openMeshDatabase(path)
  const change = () => {
    // `db` has written nothing yet, so the lock can only come from the start of its transaction.
    assert.throws(() => other.exec('DELETE FROM mesh_generation'), /locked/)
    db.exec("INSERT INTO mesh_meta VALUES ('key', 'value')")
    throw new Error('half done')
  }
  assert.throws(() => meshTransaction(db, change), /half done/)
  // The insert was rolled back, so the table is empty and no row comes back.
  assert.equal(checkMeshRow(db.prepare('SELECT * FROM mesh_meta').get(), { key: 'text' }), undefined)
})

test('a row is read only when its columns have their declared types', () => {
  assert.deepEqual(meshRow({ due: null }, { due: 'integer?' }), { due: null })
  // A fraction, a text and a missing column: 'integer?' excuses null only.
  for (const due of [1.5, '1', undefined]) {
    assert.throws(() => meshRow({ due }, { due: 'integer?' }), {
      message: 'Mesh query column due is not integer?',
    })
  }
  assert.throws(() => meshRow({ id: null }, { id: 'text' }), /column id is not text/)
  assert.throws(() => meshRow(undefined, {}), /row is missing/)
})
