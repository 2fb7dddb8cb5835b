/** For the backend: every call is done when it returns, without `await`. A failed one says what to do. */

import type { FileReference } from '../files/client.js'
import type { Change, Fields, Query, Stored } from './client.js'

export const syncStore: {
  /** With the id of a deleted record, it makes that anew: its other old fields are null. */
  create<T = Fields>(collection: string, fields: T & { id?: string }): Stored<T>
  /** Changes these fields and keeps the others; `null` empties one. */
  patch<T = Fields>(collection: string, id: string, fields: Partial<T>): Stored<T>
  /** False when there was no such record. */
  delete(collection: string, id: string): boolean
  /** The deleted records with the fields they had, for instance to find one that was deleted by mistake. */
  listDeleted<T = Fields>(collection: string): Stored<T>[]
  undelete<T = Fields>(collection: string, id: string): Stored<T>
  get<T = Fields>(collection: string, id: string): Stored<T> | null
  /** All records of a collection, oldest first. */
  list<T = Fields>(collection: string): Stored<T>[]
  /** Here `where` may also be a test, like `(task) => task.due < today`. */
  query<T = Fields>(
    collection: string,
    query: Omit<Query<T>, 'where'> & { where?: Query<T>['where'] | ((record: Stored<T>) => unknown) },
  ): Stored<T>[]
  /** All that `work` changes is saved at once, or nothing when it throws. It can't be async. */
  transaction<T>(work: () => T): T
  /** True while a shared app's data is still to come from another device. What is written meanwhile is gone then. */
  isWaiting(): boolean
  /** Calls `listener` after changes of records, here and from other devices. Returns the function that ends it. */
  subscribe(listener: (changes: Change[]) => void): () => void
}

export const files: {
  /** Stores a copy of a file, for example from a granted folder. */
  importPath(path: string): Promise<FileReference>
  /** Stores bytes that the backend has made or fetched. */
  save(
    bytes: Uint8Array | AsyncIterable<Uint8Array>,
    description: { name: string; mediaType?: string },
  ): Promise<FileReference>
  /** A Node stream of the bytes. */
  read(file: FileReference): AsyncIterable<Uint8Array>
  /** False while the bytes are still on another device. */
  has(file: FileReference): boolean
}
