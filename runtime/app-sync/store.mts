import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { stableStringify } from './protocol/canonical.mts'
import {
  errorMessage,
  isBoundedText,
  isPlainObject,
  isSyncFieldName,
  isSyncRecordId,
  type PlainObject,
} from './protocol/values.mts'
import { nestedTooDeep } from './protocol.mts'
import { StoreDatabase } from './store/database.mts'
import { FileStore } from './store/file-store.mts'
import { identityFromEnvironment } from './store/identity.mts'
import { FILES_FOLDER, STORE_FILE, storeDirectory } from './store/layout.mts'
import { type RecordQuery, type SyncRecord, selectRecords } from './store/query.mts'
import type { RecordChange } from './store/record-changes.mts'
import { newRecordId } from './store/record-id.mts'
import { Replica } from './store/replica.mts'
import { SyncStoreError } from './store/store-error.mts'

export type { FileStore } from './store/file-store.mts'
export type { RecordQuery, SyncRecord } from './store/query.mts'
export type { RecordChange } from './store/record-changes.mts'
export { SyncStoreError } from './store/store-error.mts'

/** What the bridge needs of a store and an app doesn't. */
export type StoreInside = { replica: Replica; directory: string }

const insides = new WeakMap<SyncStore, StoreInside>()

export function insideOf(store: SyncStore): StoreInside {
  return insides.get(store) as StoreInside
}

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

  /** Makes a record. It gets an `id` unless the fields have one. */
  create<Fields extends object>(collection: string, fields: Fields & { id?: string }): SyncRecord<Fields> {
    checkPlain(fields)
    const { id = newRecordId(), ...others } = fields
    checkPlace(collection, id)
    const text = checkFields(others)
    const document = JSON.parse(text)
    if (this.#replica.insert(collection, id, document, text)) return { ...document, id }
    const present = this.#presence(collection, id)
    if (present === true) {
      throw new SyncStoreError(
        'RECORD_EXISTS',
        `"${collection}" has a record "${id}" already: use patch to change it`,
        409,
      )
    }
    if (present === false) throw deleted(collection, id)
    this.#write(collection, id, document, true)
    return this.get<Fields>(collection, id) as SyncRecord<Fields>
  }

  get<Fields extends object = PlainObject>(collection: string, id: string): SyncRecord<Fields> | null {
    const row = this.#replica.visibleRecords().row(collection, id)
    return row?.present === 1 ? { ...JSON.parse(row.document), id } : null
  }

  /** All records of a collection, oldest first. */
  list<Fields extends object = PlainObject>(collection: string): SyncRecord<Fields>[] {
    return this.#replica
      .visibleRecords()
      .list(collection)
      .map(({ id, document }) => ({ ...JSON.parse(document), id }))
  }

  query<Fields extends object = PlainObject>(
    collection: string,
    query: RecordQuery<Fields>,
  ): SyncRecord<Fields>[] {
    return selectRecords(this.list<Fields>(collection), query)
  }

  /** Changes the given fields and keeps the others. */
  patch<Fields extends object = PlainObject>(
    collection: string,
    id: string,
    fields: Partial<Fields>,
  ): SyncRecord<Fields> {
    const document = JSON.parse(checkFields(fields))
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

  /** Brings a deleted record back with all its fields. */
  undelete<Fields extends object = PlainObject>(collection: string, id: string): SyncRecord<Fields> {
    const present = this.#presence(collection, id)
    if (present === null) throw notFound(collection, id)
    if (!present) this.#write(collection, id, {}, true)
    return this.get<Fields>(collection, id) as SyncRecord<Fields>
  }

  #write(collection: string, id: string, patch: PlainObject, present: boolean | null): void {
    try {
      this.#replica.write(collection, id, patch, present)
    } catch (error) {
      const { code, message } = error as { code?: string; message: string }
      throw code === 'OVERSIZED_RECORD' ? new SyncStoreError(code, message, 413) : error
    }
  }

  /** Saves all that `work` changes at once, or nothing of it when it throws. */
  transaction<Result>(work: () => Result): Result {
    return this.#replica.change(() => {
      const result = work()
      if (result instanceof Promise) {
        result.catch(() => {})
        throw new SyncStoreError(
          'ASYNC_TRANSACTION',
          'The function of a transaction must not be async: fetch what it needs before it',
          500,
        )
      }
      return result
    })
  }

  /** Calls `listener` after every change, local or from another device, until the returned function is called. */
  subscribe(listener: (changes: RecordChange[]) => void): () => void {
    return this.#replica.subscribe(listener)
  }

  close(): void {
    this.#replica.close()
  }

  /** True or false for a record that exists or was deleted, null for one never heard of. */
  #presence(collection: string, id: string): boolean | null {
    const row = this.#replica.visibleRecords().row(collection, id)
    return (row?.present ?? null) === null ? null : row?.present === 1
  }

  #existing(collection: string, id: string): PlainObject {
    const record = this.get(collection, id)
    if (record) return record
    throw this.#presence(collection, id) === false ? deleted(collection, id) : notFound(collection, id)
  }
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

function checkPlace(collection: string, id: string): void {
  if (!isBoundedText(collection, 128) || collection.startsWith('$')) {
    throw new SyncStoreError(
      'INVALID_RECORD',
      'A collection has a name of 1 to 128 characters that doesn’t begin with "$"',
    )
  }
  if (!isSyncRecordId(id)) {
    throw new SyncStoreError('INVALID_RECORD', 'A record’s id is a text of 1 to 256 characters')
  }
}

function checkPlain(fields: unknown): asserts fields is PlainObject {
  if (!isPlainObject(fields)) {
    throw new SyncStoreError('INVALID_RECORD', 'A record’s fields are a plain object, like { title: "Milk" }')
  }
}

/** The canonical text of what JSON keeps of the fields. */
function checkFields(fields: object): string {
  checkPlain(fields)
  for (const name of Object.keys(fields)) {
    if (!isSyncFieldName(name)) {
      throw new SyncStoreError(
        'INVALID_RECORD',
        `"${String(name).slice(0, 80)}" can’t name a field: a name has 1 to 256 characters and doesn’t begin with "$"`,
      )
    }
    if (nestedTooDeep(fields[name])) {
      throw new SyncStoreError(
        'INVALID_RECORD',
        `The field "${name}" is nested too deeply, or contains itself`,
      )
    }
  }
  try {
    return stableStringify(fields)
  } catch (error) {
    throw new SyncStoreError(
      'INVALID_RECORD',
      `A record holds only what JSON can hold: ${errorMessage(error)}`,
    )
  }
}
