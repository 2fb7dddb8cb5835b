import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { MIGRATIONS } from './schema.mts'
import { SyncStoreError, storageError } from './store-error.mts'

const SQLITE_IOERR = 10

// Long enough for another program's write, short enough for a page to notice.
const BUSY_TIMEOUT_MS = 3_000
const REST_AFTER_MS = 1_500

function connect(path: string): DatabaseSync {
  const connection = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })
  try {
    connection.prepare('PRAGMA user_version').get()
    return connection
  } catch (error) {
    connection.close()
    if (((error as { errcode?: number }).errcode ?? 0) % 256 !== SQLITE_IOERR) throw storageError(error)
    // A log was left behind, and a full disk has no room for its index: alone, SQLite keeps that in memory.
    const alone = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })
    alone.exec('PRAGMA locking_mode = EXCLUSIVE')
    return alone
  }
}

const open = new Set<StoreDatabase>()

// An app that ends by itself leaves its files as they are while nothing is written.
process.once('exit', () => {
  for (const database of open) database.close()
})

/**
 * The one SQLite connection of a store. It writes ahead (one flush for each change) while changes come, and
 * folds everything back into the one file when they stop: then the files are the same whether the app runs
 * or not, and the store can be read on a disk without a free byte.
 */
export class StoreDatabase {
  readonly path: string
  readonly #connection: DatabaseSync
  readonly #statements = new Map<string, StatementSync>()
  #writesAhead = false
  #depth = 0
  #failure: unknown
  #restTimer: NodeJS.Timeout | undefined
  #holds = 0

  constructor(path: string) {
    this.path = path
    this.#connection = connect(path)
    try {
      this.#connection.exec('PRAGMA synchronous = FULL')
      const version = this.#userVersion()
      if (version > MIGRATIONS.length) {
        throw new SyncStoreError(
          'STORE_TOO_NEW',
          'This app was last used with a newer Quorlin. Update Quorlin to open it.',
          500,
        )
      }
      if (version < MIGRATIONS.length) this.#migrate()
      else this.noticeLog()
    } catch (error) {
      this.#connection.close()
      throw storageError(error)
    }
    open.add(this)
  }

  #userVersion(): number {
    return this.get<{ user_version: number }>('PRAGMA user_version')?.user_version ?? 0
  }

  #migrate(): void {
    this.write(() => {
      // The version is read again: another program may have been faster.
      for (const migrate of MIGRATIONS.slice(this.#userVersion())) migrate(this)
      this.exec(`PRAGMA user_version = ${MIGRATIONS.length}`)
    })
  }

  /** Runs statements that change the schema. */
  exec(sql: string): void {
    this.#connection.exec(sql)
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = this.#connection.prepare(sql)
      this.#statements.set(sql, statement)
    }
    return statement
  }

  get<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.#statement(sql).get(...values) as Row | undefined
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#statement(sql).all(...values) as Row[]
  }

  /** Changes rows, inside of `write` only, and tells how many. */
  run(sql: string, ...values: SQLInputValue[]): number {
    try {
      return Number(this.#statement(sql).run(...values).changes)
    } catch (error) {
      // SQLite may have undone the whole transaction already: nothing may follow in it.
      this.#failure ??= storageError(error)
      throw this.#failure
    }
  }

  /** Changes whenever another program changes the store. */
  foreignVersion(): number {
    return this.get<{ data_version: number }>('PRAGMA data_version')?.data_version ?? 0
  }

  #keepsLog(pragma: string): boolean {
    return this.get<{ journal_mode: string }>(pragma)?.journal_mode === 'wal'
  }

  /** Another program that wrote, or was killed while it did, leaves its log for this one to fold back. */
  noticeLog(): void {
    this.#writesAhead = this.#keepsLog('PRAGMA journal_mode')
    if (this.#writesAhead) this.#restLater()
  }

  get isOpen(): boolean {
    return this.#connection.isOpen
  }

  get writing(): boolean {
    return this.#depth > 0
  }

  /** One transaction: all that `work` changes is durable when this returns, or nothing of it is. */
  write<Result>(work: () => Result): Result {
    if (this.#depth > 0) {
      if (this.#failure) throw this.#failure
      return work()
    }
    this.#begin()
    this.#depth = 1
    try {
      const result = work()
      if (this.#failure) throw this.#failure
      this.#statement('COMMIT').run()
      return result
    } catch (error) {
      if (this.#connection.isTransaction) this.#connection.exec('ROLLBACK')
      throw storageError(error)
    } finally {
      this.#depth = 0
      this.#failure = undefined
      this.#restLater()
    }
  }

  /** A part of the running transaction that is undone when it throws. */
  savepoint<Result>(work: () => Result): Result {
    if (this.#failure) throw this.#failure
    this.run('SAVEPOINT part')
    try {
      return work()
    } catch (error) {
      if (!this.#failure) this.run('ROLLBACK TO part')
      throw error
    } finally {
      // After a failure of the disk the whole transaction ends, and the savepoint may be gone already.
      if (!this.#failure) this.run('RELEASE part')
    }
  }

  #begin(): void {
    try {
      this.#writeAhead()
      this.#statement('BEGIN IMMEDIATE').run()
    } catch (error) {
      throw storageError(error)
    }
  }

  #writeAhead(): void {
    this.#writesAhead ||= this.#keepsLog('PRAGMA journal_mode = WAL')
  }

  /** A second connection that goes on seeing this moment while the store changes. */
  frozen<Result>(read: (moment: FrozenDatabase) => Promise<Result>): Promise<Result> {
    this.#writeAhead()
    const connection = new DatabaseSync(this.path, { readOnly: true, timeout: BUSY_TIMEOUT_MS })
    this.#holds += 1
    const end = () => {
      connection.close()
      this.#holds -= 1
      this.#restLater()
    }
    try {
      connection.exec('BEGIN')
      // The moment is taken by the first read, not by BEGIN.
      connection.prepare('SELECT one FROM replica').get()
      return read(new FrozenDatabase(connection)).finally(end)
    } catch (error) {
      end()
      throw error
    }
  }

  #restLater(): void {
    if (this.#restTimer) this.#restTimer.refresh()
    else this.#restTimer = setTimeout(() => this.#rest(), REST_AFTER_MS).unref()
  }

  #rest(): void {
    if (!this.#writesAhead || this.#holds > 0 || !this.#connection.isOpen) return
    try {
      this.#writesAhead = this.#keepsLog('PRAGMA journal_mode = DELETE')
      // Ends what `connect` began on a full disk: the lock goes with the next read.
      if (!this.#writesAhead) this.exec('PRAGMA locking_mode = NORMAL; PRAGMA user_version')
    } catch {
      // Another program has the store open, or the disk is full: all is safe as it stands, and a later try ends it.
    }
    if (this.#writesAhead) this.#restLater()
  }

  close(): void {
    clearTimeout(this.#restTimer)
    open.delete(this)
    if (!this.#connection.isOpen) return
    this.#rest()
    clearTimeout(this.#restTimer)
    this.#connection.close()
  }
}

/** Reads of one moment. */
export class FrozenDatabase {
  readonly #connection: DatabaseSync

  constructor(connection: DatabaseSync) {
    this.#connection = connection
  }

  get<Row>(sql: string, ...values: SQLInputValue[]): Row | undefined {
    return this.#connection.prepare(sql).get(...values) as Row | undefined
  }

  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#connection.prepare(sql).all(...values) as Row[]
  }
}
