import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'
import { meshTransaction } from './mesh-database.ts'
import { checkMeshRow, type MeshColumns, type MeshRow, meshRow, meshRows } from './mesh-rows.ts'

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
