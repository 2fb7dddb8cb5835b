import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isAsyncFunction } from 'node:util/types'
import { stableStringify } from './protocol/canonical.mts'
import type { PlainObject } from './protocol/values.mts'
import { StoreDatabase } from './store/database.mts'
import { assertFilesKept } from './store/files/file-mentions.mts'
import { FileStore } from './store/files/file-store.mts'
import { identityFromEnvironment } from './store/identity.mts'
import { FILES_FOLDER, STORE_FILE, storeDirectory } from './store/layout.mts'
import { checkQuery, type RecordQuery, type SyncRecord, selectRecords, textsWith } from './store/query.mts'
import type { RecordChange } from './store/record-changes.mts'
import { newRecordId } from './store/record-id.mts'
import { checkFields, checkId, checkPatch, checkPlace } from './store/record-input.mts'
import { insertRecord, writeRecord } from './store/record-writes.mts'
import { Replica } from './store/replica.mts'
import { SyncStoreError } from './store/store-error.mts'

export type { FileStore } from './store/files/file-store.mts'
export type { RecordQuery, SyncRecord } from './store/query.mts'
export type { RecordChange } from './store/record-changes.mts'
export { SyncStoreError } from './store/store-error.mts'

/** What the bridge needs of a store and an app doesn't. */
export type StoreInside = { replica: Replica; directory: string }

const insides = new WeakMap<SyncStore, StoreInside>()

export function insideOf(store: SyncStore): StoreInside {
  return insides.get(store) as StoreInside
}

/** Follows a transaction's function into whatever it goes on with after it has returned a promise. */
const currentTransaction = new AsyncLocalStorage<{ wasAsync: boolean }>()

/** Opens the app's store, or makes it. Call it once in a server. */
export function openSyncStore({ directory = storeDirectory(), environment = process.env } = {}): SyncStore {
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  const database = new StoreDatabase(join(directory, STORE_FILE))
  const replica = new Replica(database, identityFromEnvironment(environment))
  const store = new SyncStore(replica, new FileStore(join(directory, FILES_FOLDER), replica))
  insides.set(store, { replica, directory })
  return store
}

/** The records and files of an app. Every call is immediate, and durable when it returns. */
export class SyncStore {
  readonly files: FileStore
  readonly #replica: Replica

  constructor(replica: Replica, files: FileStore) {
    this.#replica = replica
    this.files = files
  }

  /**
   * True while the app's shared data is still to come from another device. What is written meanwhile can be
   * read back, reaches no other device, and is gone when the data is here.
   */
  isWaiting(): boolean {
    return this.#replica.memory.waiting
  }

  /** Makes a record. It gets an `id` unless the fields have one. A deleted one is made anew, its old fields null. */
  create<Fields extends object>(collection: string, fields: Fields & { id?: string }): SyncRecord<Fields> {
    assertMayWrite()
    checkFields(fields)
    const { id = newRecordId(), ...others } = fields
    checkPlace(collection, id)
    const text = stableStringify(others)
    const document = JSON.parse(text)
    this.#checkFiles(text)
    if (insertRecord(this.#replica, collection, id, document, text)) return { ...document, id }
    const row = this.#row(collection, id)
    if (row?.present === 1) {
      throw new SyncStoreError(
        'RECORD_EXISTS',
        `"${collection}" has a record "${id}" already: use patch to change it`,
        409,
      )
    }
    const oldFields = row?.present === 0 ? Object.keys(JSON.parse(row.document)) : []
    const emptied = Object.fromEntries(oldFields.map((name) => [name, null]))
    this.#write(collection, id, { ...emptied, ...document }, true)
    return this.get<Fields>(collection, id) as SyncRecord<Fields>
  }

  /** Null when there is no such record, or no id. */
  get<Fields extends object = PlainObject>(
    collection: string,
    id: string | null | undefined,
  ): SyncRecord<Fields> | null {
    const row = id === null || id === undefined ? undefined : this.#row(collection, id)
    return row?.present === 1 ? { ...JSON.parse(row.document), id } : null
  }

  /** All records of a collection, oldest first. */
  list<Fields extends object = PlainObject>(collection: string, query?: never): SyncRecord<Fields>[] {
    if (query !== undefined) {
      throw new SyncStoreError(
        'INVALID_QUERY',
        'list gives all records: write query(collection, { where }) to select',
      )
    }
    return this.#read(collection)
  }

  query<Fields extends object = PlainObject>(
    collection: string,
    query: RecordQuery<Fields> = {},
  ): SyncRecord<Fields>[] {
    checkQuery(query)
    const limit = query.where || query.orderBy ? undefined : query.limit
    return selectRecords(this.#read<Fields>(collection, { limit, texts: textsWith(query.where) }), query)
  }

  #read<Fields>(collection: string, selection?: { limit?: number; texts: string[] }): SyncRecord<Fields>[] {
    const rows = this.#replica.visibleRecords().list(collection, selection)
    return rows.map(recordOf<Fields>)
  }

  /** Changes the given fields and keeps the others. */
  patch<Fields extends object = PlainObject>(
    collection: string,
    id: string,
    fields: Partial<Fields>,
  ): SyncRecord<Fields> {
    checkPatch(fields)
    const document = JSON.parse(stableStringify(fields))
    if (Object.hasOwn(document, 'id') && document.id !== id) {
      throw new SyncStoreError(
        'INVALID_RECORD',
        'The id of a record never changes: create a new record instead',
      )
    }
    delete document.id
    const record = this.#existing(collection, id)
    for (const name of Object.keys(document)) {
      // What is so already needs no operation: an app that saves the same each time leaves its files alone.
      const same = Object.hasOwn(record, name) && isDeepStrictEqual(record[name], document[name])
      if (same) delete document[name]
    }
    if (Object.keys(document).length === 0) return record as SyncRecord<Fields>
    this.#write(collection, id, document, null)
    return this.get<Fields>(collection, id) as SyncRecord<Fields>
  }

  /** False when there is no such record. */
  delete(collection: string, id: string): boolean {
    if (this.#presence(collection, id) !== true) return false
    this.#write(collection, id, {}, false)
    return true
  }

  /** The deleted records of a collection with the fields that they had. */
  listDeleted<Fields extends object = PlainObject>(collection: string): SyncRecord<Fields>[] {
    const rows = this.#replica.visibleRecords().deleted(collection)
    return rows.map(recordOf<Fields>)
  }

  /** Brings a deleted record back with all its fields. */
  undelete<Fields extends object = PlainObject>(collection: string, id: string): SyncRecord<Fields> {
    const present = this.#presence(collection, id)
    if (present === null) throw notFound(collection, id)
    if (!present) this.#write(collection, id, {}, true)
    return this.get<Fields>(collection, id) as SyncRecord<Fields>
  }

  #write(collection: string, id: string, patch: PlainObject, present: boolean | null): void {
    assertMayWrite()
    try {
      writeRecord(this.#replica, collection, id, patch, present, (text, before) =>
        this.#checkFiles(text, before),
      )
    } catch (error) {
      const { code, message } = error as { code?: string; message: string }
      throw code === 'OVERSIZED_RECORD' ? new SyncStoreError(code, message, 413) : error
    }
  }

  #checkFiles(text: string, before = ''): void {
    assertFilesKept(text, before, (hash) => {
      const { state, referenced } = this.files.status(hash)
      return referenced || state === 'ready'
    })
  }

  /** Saves all that `work` changes at once, or nothing of it when it throws. */
  transaction<Result>(work: () => Result): Result {
    assertMayWrite()
    if (isAsyncFunction(work)) throw asyncTransaction()
    return this.#replica.changeApart(() => {
      const transaction = { wasAsync: false }
      const result = currentTransaction.run(transaction, work)
      if (!(result instanceof Promise)) return result
      transaction.wasAsync = true
      // Its next write fails with the same error that the caller gets now.
      result.catch(() => {})
      throw asyncTransaction()
    })
  }

  /** Calls `listener` after every change, local or from another device, until the returned function is called. */
  subscribe(listener: (changes: RecordChange[]) => void): () => void {
    return this.#replica.subscribe(listener)
  }

  close(): void {
    this.#replica.close()
  }

  #row(collection: string, id: string) {
    checkId(id)
    return this.#replica.visibleRecords().row(collection, id)
  }

  /** True or false for a record that exists or was deleted, null for one never heard of. */
  #presence(collection: string, id: string): boolean | null {
    const row = this.#row(collection, id)
    return (row?.present ?? null) === null ? null : row?.present === 1
  }

  #existing(collection: string, id: string): PlainObject {
    const record = this.get(collection, id)
    if (record) return record
    throw this.#presence(collection, id) === false ? deleted(collection, id) : notFound(collection, id)
  }
}

function recordOf<Fields>({ id, document }: { id: string; document: string }): SyncRecord<Fields> {
  return { ...JSON.parse(document), id }
}

/** Refuses the writes that follow an `await` in a transaction, which has failed by then. */
function assertMayWrite(): void {
  if (currentTransaction.getStore()?.wasAsync) throw asyncTransaction()
}

function asyncTransaction(): SyncStoreError {
  return new SyncStoreError(
    'ASYNC_TRANSACTION',
    'The function of a transaction must not be async: fetch what it needs before it',
    500,
  )
}

function notFound(collection: string, id: string): SyncStoreError {
  return new SyncStoreError('RECORD_NOT_FOUND', `"${collection}" has no record "${id}"`, 404)
}

function deleted(collection: string, id: string): SyncStoreError {
  return new SyncStoreError(
    'RECORD_DELETED',
    `The record "${id}" of "${collection}" was deleted: bring it back with undelete first`,
    409,
  )
}
