import { closeSync, openSync } from 'node:fs'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { CodedError } from '../../core/coded-error.ts'
import { runInTransaction } from '../../core/files/sqlite.ts'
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
    version > MESH_SCHEMA_VERSION
      ? { userMessage: 'This app was last used with a newer Quorlin. Update Quorlin to open it.' }
      : {},
  )
}

/** A connection to the Mesh database that keeps its statements and checks every row that it reads. */
export class MeshStore {
  readonly connection: DatabaseSync
  readonly #statements = new Map<string, StatementSync>()

  constructor(connection: DatabaseSync) {
    this.connection = connection
  }

  /** Returns the number of changed rows. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#statement(sql).run(...values).changes)
  }

  get<const Columns extends MeshColumns>(
    sql: string,
    columns: Columns,
    ...values: SQLInputValue[]
  ): MeshRow<Columns> | undefined {
    return checkMeshRow(this.#statement(sql).get(...values), columns)
  }

  one<const Columns extends MeshColumns>(
    sql: string,
    columns: Columns,
    ...values: SQLInputValue[]
  ): MeshRow<Columns> {
    return meshRow(this.#statement(sql).get(...values), columns)
  }

  all<const Columns extends MeshColumns>(
    sql: string,
    columns: Columns,
    ...values: SQLInputValue[]
  ): MeshRow<Columns>[] {
    return meshRows(this.#statement(sql).all(...values), columns)
  }

  /** Reads the columns that the names stand for: `peerId` is `peer_id`. `from` is a table with its condition. */
  select<const Columns extends MeshColumns>(
    from: string,
    columns: Columns,
    ...values: SQLInputValue[]
  ): MeshRow<Columns>[] {
    const list = Object.keys(columns).map(
      (name) => `${name.replace(/[A-Z]/g, '_$&').toLowerCase()} AS ${name}`,
    )
    return this.all(`SELECT ${list.join(', ')} FROM ${from}`, columns, ...values)
  }

  selectOne<const Columns extends MeshColumns>(
    from: string,
    columns: Columns,
    ...values: SQLInputValue[]
  ): MeshRow<Columns> | undefined {
    return this.select(from, columns, ...values)[0]
  }

  count(from: string, ...values: SQLInputValue[]): number {
    return this.one(`SELECT COUNT(*) AS n FROM ${from}`, { n: 'integer' }, ...values).n
  }

  has(from: string, ...values: SQLInputValue[]): boolean {
    return this.#statement(`SELECT 1 FROM ${from} LIMIT 1`).get(...values) !== undefined
  }

  /** Joins the caller's transaction when one is open. */
  transaction<T>(change: () => T): T {
    return this.connection.isTransaction ? change() : meshTransaction(this.connection, change)
  }

  /**
   * Commits without waiting for the disk; the next ordinary commit flushes this one too. Only for bookkeeping whose
   * loss in a power cut just makes a message travel again.
   */
  unsynced<T>(change: () => T): T {
    if (this.connection.isTransaction) return change()
    this.connection.exec('PRAGMA synchronous=NORMAL')
    try {
      return this.transaction(change)
    } finally {
      this.connection.exec('PRAGMA synchronous=FULL')
    }
  }

  meta(key: string): string | null {
    return this.get('SELECT value FROM mesh_meta WHERE key = ?', { value: 'text' }, key)?.value ?? null
  }

  /** Null deletes the key. */
  setMeta(key: string, value: string | null): void {
    if (value === null) this.run('DELETE FROM mesh_meta WHERE key = ?', key)
    else this.run('INSERT OR REPLACE INTO mesh_meta (key, value) VALUES (?, ?)', key, value)
  }

  close(): void {
    try {
      this.connection.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    } finally {
      this.connection.close()
    }
  }

  #statement(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.connection.prepare(sql)
    this.#statements.set(sql, statement)
    return statement
  }
}

/** As much of a failure's text as a `last_error` column keeps. */
export function lastErrorText(text: string): string {
  return text.slice(0, 500)
}

interface ColumnValues {
  text: string
  'text?': string | null
  integer: number
  'integer?': number | null
  bytes: Uint8Array
  'bytes?': Uint8Array | null
}

export type MeshColumns = Readonly<Record<string, keyof ColumnValues>>
export type MeshRow<Columns extends MeshColumns> = {
  -readonly [Name in keyof Columns]: ColumnValues[Columns[Name]]
}

type StoredRow = Readonly<Record<string, unknown>> | null | undefined

const COLUMN_CHECKS: Record<keyof ColumnValues, (value: unknown) => boolean> = {
  text: (value) => typeof value === 'string',
  'text?': (value) => value === null || typeof value === 'string',
  integer: Number.isSafeInteger,
  'integer?': (value) => value === null || Number.isSafeInteger(value),
  bytes: (value) => value instanceof Uint8Array,
  'bytes?': (value) => value === null || value instanceof Uint8Array,
}

/** The row, typed by the columns that its reader declares. SQLite itself stores any value in any column. */
export function checkMeshRow<const Columns extends MeshColumns>(
  row: StoredRow,
  columns: Columns,
): MeshRow<Columns> | undefined {
  if (!row) return undefined
  for (const [name, type] of Object.entries(columns)) {
    if (!COLUMN_CHECKS[type](row[name])) throw new Error(`Mesh query column ${name} is not ${type}`)
  }
  return row as MeshRow<Columns>
}

export function meshRow<const Columns extends MeshColumns>(
  row: StoredRow,
  columns: Columns,
): MeshRow<Columns> {
  const checked = checkMeshRow(row, columns)
  if (!checked) throw new Error('Mesh query row is missing')
  return checked
}

export function meshRows<const Columns extends MeshColumns>(
  rows: readonly StoredRow[],
  columns: Columns,
): MeshRow<Columns>[] {
  return rows.map((row) => {
    const checked = checkMeshRow(row, columns)
    if (!checked) throw new Error('Mesh query row is unavailable')
    return checked
  })
}

export function meshJson(column: string | null): unknown {
  return column === null ? null : JSON.parse(column)
}
