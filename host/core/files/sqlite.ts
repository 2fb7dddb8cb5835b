import { closeSync, mkdirSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export interface SqliteOptions {
  /** Must be chosen before write-ahead logging creates the file; later it has no effect. */
  autoVacuum?: 'FULL' | 'INCREMENTAL'
}

export function openSqliteDatabase(path: string, { autoVacuum }: SqliteOptions = {}): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  // SQLite gives its companion files the mode of the database.
  closeSync(openSync(path, 'a', 0o600))
  const db = new DatabaseSync(path)
  try {
    db.exec('PRAGMA busy_timeout = 5000')
    if (autoVacuum) db.exec(`PRAGMA auto_vacuum = ${autoVacuum}`)
    db.exec('PRAGMA journal_mode = WAL')
    db.exec('PRAGMA foreign_keys = ON')
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Runs a synchronous function as one transaction. */
export function runInTransaction<T>(
  db: DatabaseSync,
  run: () => T,
  lock: 'DEFERRED' | 'IMMEDIATE' = 'DEFERRED',
): T {
  db.exec(`BEGIN ${lock}`)
  try {
    const result = run()
    db.exec('COMMIT')
    return result
  } catch (error) {
    try {
      db.exec('ROLLBACK')
    } catch {
      // SQLite has already rolled back by itself, for example on a full disk.
    }
    throw error
  }
}
