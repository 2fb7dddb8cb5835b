import { closeSync, mkdirSync, openSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setAsideCorruptFile } from './json-file.ts'

const SQLITE_CORRUPT = 11
const SQLITE_NOT_A_DATABASE = 26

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

function openPrepared<T>(path: string, prepare: (db: DatabaseSync) => T) {
  const db = openSqliteDatabase(path)
  try {
    return { db, prepared: prepare(db) }
  } catch (error) {
    db.close()
    throw error
  }
}

function isDamage(error: unknown): boolean {
  // The higher bytes tell what exactly is damaged, such as an index.
  const code = ((error as { errcode?: number }).errcode ?? 0) & 0xff
  return code === SQLITE_CORRUPT || code === SQLITE_NOT_A_DATABASE
}

/** Opens and prepares a database. A damaged one is set aside for a new one: it must not keep anything from starting. */
export function openOrReplaceDatabase<T>(path: string, prepare: (db: DatabaseSync) => T) {
  try {
    return { ...openPrepared(path, prepare), damage: null }
  } catch (error) {
    if (!isDamage(error)) throw error
    const backupPath = setAsideCorruptFile(path)
    for (const companion of ['-wal', '-shm']) rmSync(path + companion, { force: true })
    return { ...openPrepared(path, prepare), damage: { backupPath, error } }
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
