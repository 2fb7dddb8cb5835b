import { closeSync, openSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { CodedError } from '../../core/coded-error.ts'
import { runInTransaction } from '../../core/files/sqlite.ts'
import { meshRow, meshRows } from './mesh-rows.ts'
import { MESH_ADDED_TABLES_SQL, MESH_SCHEMA_SQL, MESH_SCHEMA_VERSION } from './mesh-schema.ts'

const REQUIRED_TABLES = MESH_SCHEMA_SQL.match(/(?<=CREATE TABLE IF NOT EXISTS )\w+/g) ?? []

/**
 * Opens or creates a workspace's Mesh database; one of another schema is never migrated. There is no busy timeout:
 * every connection is on the main loop, where waiting for another's lock could only freeze the application.
 */
export function openMeshDatabase(path: string): DatabaseSync {
  // SQLite gives its companion files the mode of the database.
  closeSync(openSync(path, 'a', 0o600))
  const db = new DatabaseSync(path)
  try {
    const fresh = judgeSchema(db) === 'fresh'
    db.exec('PRAGMA journal_mode=WAL')
    if (fresh)
      meshTransaction(db, () => db.exec(`${MESH_SCHEMA_SQL} PRAGMA user_version=${MESH_SCHEMA_VERSION}`))
    db.exec(MESH_ADDED_TABLES_SQL)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/** Runs a synchronous change of several rows as one transaction that takes the write lock at its start. */
export function meshTransaction<T>(db: DatabaseSync, change: () => T): T {
  return runInTransaction(db, change, 'IMMEDIATE')
}

function judgeSchema(db: DatabaseSync): 'fresh' | 'current' {
  const version = meshRow(db.prepare('PRAGMA user_version').get(), { user_version: 'integer' }).user_version
  const rows = db
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT GLOB 'sqlite_*'")
    .all()
  const tables = meshRows(rows, { name: 'text' }).map(({ name }) => name)
  if (version === 0 && tables.length === 0) return 'fresh'
  if (version === MESH_SCHEMA_VERSION && REQUIRED_TABLES.every((name) => tables.includes(name)))
    return 'current'
  throw new CodedError(
    'MESH_SCHEMA_UNSUPPORTED',
    'Unsupported Mesh schema; preserve this database and use a fresh isolated workspace',
  )
}
