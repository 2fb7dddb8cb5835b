/*
 * Opens a real database file and checks its settings, file modes and rollback, then tries a file
 * that is no database. The steps of the single test share one connection and one table.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openSqliteDatabase, runInTransaction } from './sqlite.ts'

const folder = mkdtempSync(join(tmpdir(), 'sqlite-'))
after(() => rmSync(folder, { recursive: true, force: true }))

test('a database is private, journalled ahead and all-or-nothing', () => {
  const home = join(folder, 'made')
  const db = openSqliteDatabase(join(home, 'x.sqlite'), { autoVacuum: 'INCREMENTAL' })
  db.exec('CREATE TABLE t (id INTEGER PRIMARY KEY)')
  const setting = (name: string) => Object.values(db.prepare(`PRAGMA ${name}`).get() ?? {})[0]
  assert.deepEqual(['journal_mode', 'foreign_keys', 'busy_timeout', 'auto_vacuum'].map(setting), [
    'wal',
    1,
    5000,
    2,
  ])
  // The connection is still open, so the write-ahead companions are checked too.
  for (const file of readdirSync(home)) assert.equal(statSync(join(home, file)).mode & 0o777, 0o600, file)

  const add = db.prepare('INSERT INTO t VALUES (?)')
  assert.equal(
    runInTransaction(db, () => add.run(1).changes),
    1,
  )
  // The 2 goes in, then the 1 collides with the row from before; a count of 1 shows that the 2 was
  // rolled back.
  const addTwice = () => {
    add.run(2)
    add.run(1)
  }
  assert.throws(() => runInTransaction(db, addTwice), /UNIQUE/)
  assert.equal(db.prepare('SELECT count(*) AS n FROM t').get()?.n, 1)
  db.close()

  writeFileSync(join(folder, 'damaged'), 'not a database '.repeat(100))
  assert.throws(() => openSqliteDatabase(join(folder, 'damaged')), /not a database/)
})
