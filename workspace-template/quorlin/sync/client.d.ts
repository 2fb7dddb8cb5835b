/** For pages: the app's records, always as they are now, here and on every other device. */

export type Fields = Record<string, unknown>

/** A record as the store keeps it: the fields it was given, and its id. */
export type Stored<T> = T & { id: string }

export interface Query<T> {
  /** Only records whose fields equal these values; one that is `undefined` is left out. There are no operators. */
  where?: Partial<Stored<T>>
  /** A field's name; with a minus before it, the highest value comes first. */
  orderBy?: string
  limit?: number
}

export interface Live<T> {
  /** An empty list, or null, until the first answer. */
  data: T
  error: (Error & { code?: string; status?: number }) | null
  isLoading: boolean
}

/** The records of a collection. The component renders again whenever one of them changes. */
export function useRecords<T = Fields>(collection: string, query?: Query<T>): Live<Stored<T>[]>

/** One record; its data is null when there is none, or when `id` is empty. */
export function useRecord<T = Fields>(
  collection: string,
  id: string | null | undefined,
): Live<Stored<T> | null>

/** The answer of a GET route of api.mjs, asked for again after every change of records. */
export function useLive<T>(url: string): Live<T | undefined>

/** The store of the server, from the page. A failed call says in its error's message what to do. */
export const syncStore: {
  /** With the id of a deleted record, it makes that anew: its other old fields are null. */
  create<T = Fields>(collection: string, fields: T & { id?: string }): Promise<Stored<T>>
  /** Changes these fields and keeps the others; `null` empties one. Shown at once, so it may be called at every key press. */
  patch<T = Fields>(collection: string, id: string, fields: Partial<T>): Promise<Stored<T>>
  /** False when there was no such record. */
  delete(collection: string, id: string): Promise<boolean>
  undelete<T = Fields>(collection: string, id: string): Promise<Stored<T>>
  get<T = Fields>(collection: string, id: string): Promise<Stored<T> | null>
  list<T = Fields>(collection: string): Promise<Stored<T>[]>
  query<T = Fields>(collection: string, query: Query<T>): Promise<Stored<T>[]>
}

export type Change = { collection: string; id: string | null } | { file: string }

/** Calls `listener` after every change; null stands for any number of them. Returns the function that ends it. */
export function subscribe(listener: (changes: Change[] | null) => void): () => void
